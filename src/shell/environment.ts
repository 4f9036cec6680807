/** Must be the first import. It declares this build as the phone app, also when it runs in a browser. */
import { declare_environment } from '../../core/expr/environment';

declare_environment('native');
