export { declareEnvironment, environment } from '../expr/environment';
