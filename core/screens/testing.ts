import { afterAll, beforeAll, beforeEach } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import { add_screen } from '../session/open-screens/add-screen';
import '../index';
import type { Connection } from '../session/connection/connection';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { signed_in } from '../session/testing';
import type { Screen } from './screen/screen';
import type { MaybeSearch, ViewDefinition, ViewId } from './types';

/** The development server of the test file that has called `with_server`. */
export let server: DevServer;
/** The session of the current test. The user is Ana, unless the test file names another one. */
export let connection: Connection;

/**
 * Starts a development server for a test file. Each test begins with the initial data and a new session. For Rita, the
 * server answers in the formats of other servers.
 */
export function with_server(email?: `${'ana' | 'rita'}@example.com`) {
  beforeAll(async () => {
    server = await start_server({ today: '2026-03-10' });
  });
  beforeEach(async () => {
    server.world.reset();
    connection = await signed_in(server.url, email);
  });
  afterAll(() => server.close());
}

export async function until(done: () => unknown, what = 'what the test waits for'): Promise<void> {
  for (let tries = 0; !done(); tries++) {
    if (tries > 10_000) throw new Error(`In vain: ${what}`);
    await new Promise(resolve => setTimeout(resolve, 5));
  }
}

/** Waits until the screen has finished loading. */
export async function settled(screen: Screen): Promise<void> {
  await until(() => screen.initialized && !screen.data.loading, `view ${screen.id} to settle`);
}

/** Opens a view like the app does, and waits for its fields, actions and first records. */
export async function open_view<T extends Screen = Screen>(
  connection: Connection,
  view_id: ViewId,
  search: MaybeSearch = [],
  changes: Partial<ViewDefinition> = {},
  group = (connection.main_screen_group || new ScreenGroup(connection)) as ScreenGroup,
): Promise<T> {
  const view = await connection.ensureRouteDefinition(view_id);
  let ready = false;
  const screen = add_screen(
    group,
    { ...(view as ViewDefinition), ...changes },
    {
      search,
      initialize_callback: () => {
        ready = true;
      },
    },
  );
  if (!screen) throw new Error(`View ${view_id} did not open`);
  let with_actions = screen.actions.length > 0;
  const { on_load_actions } = screen;
  screen.on_load_actions = loaded => {
    with_actions = true;
    if (on_load_actions) on_load_actions(loaded);
  };
  await until(() => ready && with_actions, `view ${view_id} to open`);
  await settled(screen);
  // Wait for the count too. It is the last request, and must not be taken for the first one of the test.
  await until(() => screen.data.count || !screen.data.show_records_count || !screen.data.records.length);
  return screen as T;
}
