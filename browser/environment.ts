import { declareEnvironment } from '../core/expr/environment';

// Before anything of the core is loaded.
declareEnvironment('web');
