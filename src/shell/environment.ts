/** Imported before anything else: the app is the phone app, also when a browser shows it. */
import { declare_environment } from '../../core/expr/environment';

declare_environment('native');
