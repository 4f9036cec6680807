import { auth_routes } from './auth.ts';
import { notification_routes } from './notifications.ts';
import { theme_routes } from './theme.ts';
import { user_routes } from './user.ts';

export { dev_routes } from './dev.ts';

/** Everything below `/app/v1`. A new path prefix gets a file of its own and a line here. */
export const api_routes = [...auth_routes, ...user_routes, ...theme_routes, ...notification_routes];
