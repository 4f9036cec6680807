/** Imported before anything else: the app is the phone app, also when a browser shows it. */
import { declareEnvironment } from '../../core/expr/environment';

declareEnvironment('native');
