import { afterAll, beforeAll, beforeEach } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import { add_screen } from '../session/add-screen';
import '../index';
import type { Connection } from '../session/connection/connection';
import { ScreenGroup } from '../session/screen-group';
import { signed_in } from '../session/testing';
import type { Screen } from './screen/screen';
import type { MaybeSearch, ViewDefinition, ViewId } from './types';

/** Of the test file that called `with_server`. */
export let server: DevServer;
/** Ana's, unless the test file names somebody else; new for each test. */
export let connection: Connection;

/**
 * Gives a test file a development server. Each test begins with the seeded data and a new session. Rita gets her answers
 * as other servers give them.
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

/** Nothing is being loaded, and what loads brought has been taken over. */
export async function settled(screen: Screen): Promise<void> {
  await until(() => screen.initialized && !screen.data.loading, `view ${screen.id} to settle`);
}

/** Opens a view as the app does: through a group, with its fields, actions and first records loaded. */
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
  // The count comes last. A test that disturbs the next request means a later one.
  await until(() => screen.data.count || !screen.data.show_records_count || !screen.data.records.length);
  return screen as T;
}

/** The server does the next request of this kind at once; its answer stays on the way until the test calls it. */
export function hold_answer(path: string) {
  // A late request of this session must not change the next one.
  const own = connection;
  const dispatch = own.dispatch.bind(own);
  let arrive = () => {};
  const called = new Promise<void>(resolve => {
    arrive = resolve;
  });
  let is_done = false;
  own.dispatch = async (...request) => {
    const is_held = String(request[1]).startsWith(path);
    if (is_held) own.dispatch = dispatch;
    const answer = await dispatch(...request);
    if (is_held) {
      is_done = true;
      await called;
    }
    return answer;
  };
  return { arrive, done: () => until(() => is_done, `${path} to be done`) };
}
