import { createField } from '../fields/create-field';
import { register_field_types } from '../fields/field-types';
import type { Screen } from '../screens/screen/screen';
import { Recovery } from '../session/connection/recovery';
import { Reactions } from '../session/requests/reactions';
import { RecordGroup } from './record-group';
import type { RecordGroupOptions } from './types';

register_field_types();

type Json = any;

/** A request that the test answers when it wants to. */
export interface Asked {
  path: string;
  args: Json;
  options: Json;
  answer(value: Json): Promise<void>;
  lose(): Promise<void>;
}

/**
 * A timer fires after the queued promise callbacks, including those that they queue in turn. Work
 * that waits for a later timer or another unanswered request is still pending.
 */
export const settled = () => new Promise<void>(resolve => setTimeout(resolve));

/** A screen with just the members that records need. The test plays the server. */
export function plain_screen(members: Json = {}, options: RecordGroupOptions = {}) {
  const asked: Asked[] = [];
  const snacks: string[] = [];
  const notifications = { snack_queue: [], addSnack: ({ message }: Json) => snacks.push(message) };
  const connection: Json = {
    status: true,
    notifications,
    recovery: new Recovery(),
    reactions: new Reactions(),
    // `rest[4]` is the eighth argument of the call. Requests are never removed from `asked`, so
    // its indexes stay stable after an answer.
    dispatch: (_method: string, path: string, args: Json, ...rest: Json[]) =>
      new Promise((resolve, reject) => {
        const after = (act: () => void) => {
          act();
          return settled();
        };
        asked.push({
          path,
          args,
          options: rest[4],
          answer: value => after(() => resolve(value)),
          lose: () => after(() => reject(new Error('Network request failed'))),
        });
      }),
  };
  const screen: Json = {
    id: 7,
    group: {},
    type: 'list',
    model: 'sale',
    connection,
    notifications,
    active_record: false,
    current_search: [],
    order: [],
    action_params: [],
    parent_selected_records: [],
    current_modals: [],
    acted_on: new Set(),
    actions: [],
    record_style: '',
    get_search_args: () => ({ search: screen.current_search, action_params: screen.action_params }),
    set_active_record(record: Json) {
      screen.active_record = record;
    },
    needs_server_on_change: () => false,
    group_of: () => screen.data,
    get_record_by_id: (id: number) => screen.data.get_record_by_id(id),
    get loaded_records() {
      return screen.data.records;
    },
    get field_names() {
      return screen.fields.map(({ name }: Json) => name);
    },
    get records_screen() {
      return screen;
    },
    get parent_record() {
      return screen.parent ? screen.parent.active_record : false;
    },
    // Climbs through `parent`, which only `members` or the test can set. Without one, the screen
    // is its own root.
    get root_screen() {
      return screen.parent ? screen.parent.root_screen : screen;
    },
    get first_root_screen() {
      return screen.root_screen;
    },
  };
  // Copies descriptors, not values: getters in `members` stay live, and they can replace getters
  // above, where a plain assignment would throw.
  Object.defineProperties(screen, Object.getOwnPropertyDescriptors(members));
  // Ids follow the position unless a definition has its own: by default, `name` gets 1 and type
  // `char`, `price` gets 2 and `float`.
  screen.fields = (members.fields ?? [{ name: 'name' }, { name: 'price', type: 'float' }]).map(
    (definition: Json, at: number) =>
      createField({ id: at + 1, type: 'char', visible: true, ...definition }, screen as Screen),
  );
  screen.data = new RecordGroup(connection, options, screen);
  const paths = () => asked.map(({ path }) => path);
  return { screen: screen as Screen, data: screen.data as RecordGroup, asked, snacks, paths };
}
