/** The public names of the core, and the one place that fills its class registries. */
export type * from './expr/types';
export type * from './fields/types';
export type * from './records/types';
export type * from './screens/types';
export type * from './session/types';

import { FormScreen } from './screens/form';
import { Screen } from './screens/screen/screen';
import { SpreadsheetScreen } from './screens/spreadsheet';
import { registerBaseScreen, screen_type_registry } from './session/screen-types';

registerBaseScreen(Screen);
screen_type_registry.set('form', FormScreen);
screen_type_registry.set('list', SpreadsheetScreen);
screen_type_registry.set('spreadsheet', SpreadsheetScreen);

export { Menu } from './session/menu';
export { EventPoller } from './session/notification-poller';
export { EmailValidation } from './session/sign-in/email-validation';
export { Login } from './session/sign-in/login';
export { PreLogin } from './session/sign-in/pre-login';
export { ResetPassword } from './session/sign-in/reset-password';
