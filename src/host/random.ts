/** Adds `crypto.getRandomValues`, which the phone's JavaScript engine lacks. Ids and keys are made with it. */
import 'react-native-get-random-values';
