import { declare_environment } from '../core/expr/environment';

// The core reads the environment when its modules load, so this import comes first.
declare_environment('web');
