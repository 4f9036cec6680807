import { action_routes } from './actions.ts';
import { ai_routes } from './ai.ts';
import { app_center_routes } from './app-center.ts';
import { attachment_routes } from './attachment.ts';
import { auth_routes } from './auth.ts';
import { chat_routes } from './chat.ts';
import { computed_view_routes } from './computed-views.ts';
import { custom_view_routes } from './custom-views.ts';
import { data_routes } from './data.ts';
import { dev_workspace_routes } from './dev-workspace.ts';
import { field_routes } from './field.ts';
import { formula_routes } from './formulas.ts';
import { notification_routes } from './notifications.ts';
import { code_routes, common_package_routes } from './packages.ts';
import { public_routes } from './public.ts';
import { report_routes } from './reports.ts';
import { role_routes } from './roles.ts';
import { team_routes } from './teams.ts';
import { theme_routes } from './theme.ts';
import { user_routes } from './user.ts';
import { view_routes } from './view.ts';
import { design_routes } from './view-handler.ts';
import { workflow_routes } from './workflow.ts';

export { dev_routes } from './dev.ts';

/** All routes below `/app/v1`. A new path prefix gets its own file, and a line here. */
export const api_routes = [
  ...auth_routes,
  ...public_routes,
  ...user_routes,
  ...theme_routes,
  ...notification_routes,
  ...view_routes,
  ...data_routes,
  ...field_routes,
  ...action_routes,
  ...formula_routes,
  ...attachment_routes,
  ...workflow_routes,
  ...ai_routes,
  ...team_routes,
  ...role_routes,
  ...code_routes,
  ...report_routes,
  ...custom_view_routes,
  ...computed_view_routes,
  ...design_routes,
  ...common_package_routes,
  ...dev_workspace_routes,
  ...app_center_routes,
  ...chat_routes,
];
