/** The phone's engine lacks `crypto.getRandomValues`, which ids and keys are made from. */
import 'react-native-get-random-values';
