import { expect, test } from 'vitest';
import type { Record } from '../records/record/record';
import { add_screen } from '../session/add-screen';
import { ScreenGroup } from '../session/screen-group';
import { sign_out, unsaved_in } from '../session/unsaved-work';
import type { BoardScreen } from '../views/board/board';
import type { Screen } from './screen/screen';
import { connection, open_view, server, until, with_server } from './testing';
import type { ViewDefinition } from './types';

with_server();

const party = () => server.world.db.all('party')[0]!;
const shown = (form: Screen) => form.active_record as Record;
const type = (form: Screen, phone: string) => form.get_field_by_name('phone')!.set_value(phone, shown(form));

/** A form in a dialog, as an action of the screen opens it. */
const open_dialog = (over: Screen) =>
  open_view(connection, 11, { current_search: [['id', '=', party().id]] }, {}, over.modal_childs);

/** The host makes a new, empty group whenever somebody signs in or out. */
async function come_back(email: string) {
  await until(() => connection.status === false);
  const group = new ScreenGroup(connection);
  await connection.login({ email, password: 'demo' });
  return group;
}

test.each([
  ['ana@example.com', 'the same person', true],
  ['ben@example.com', 'somebody else', false],
])(
  '%s: a dialog that the end of a session interrupted is there for %s: %s',
  async (email, _who, is_there) => {
    const list = await open_view(connection, 10);
    const dialog = await open_dialog(list);
    type(dialog, '555');
    connection.logout(true);

    const group = await come_back(email);
    expect(group.getScreen(10)).toBe(is_there ? list : undefined);
    expect(list.modal_childs.getScreen(11)).toBe(dialog);
    expect(!!(await dialog.save_active_record())).toBe(is_there);
    expect(party().phone === '555').toBe(is_there);
  },
);

test('signing out asks about a dialog over the tile of a board, and saves it', async () => {
  const view = (await connection.ensureRouteDefinition(70)) as ViewDefinition;
  const board = add_screen(new ScreenGroup(connection), view, {}) as BoardScreen;
  await until(() => board.child_screens.screens.size);
  const [tile] = board.child_screens.screens.values();
  type(await open_dialog(tile!), '555');

  sign_out(connection);
  const [question] = connection.notifications.dialog_queue;
  expect([connection.status, party().phone === '555']).toEqual([true, false]);
  await question!.actions.find(({ name }) => name === 'Save')!.callback!();
  expect([connection.token, party().phone]).toEqual(['', '555']);
});

test('the defaults of a new form are no loss; what is typed there is', async () => {
  const form = await open_view(connection, 21);
  expect(unsaved_in(form)).toEqual([]);
  form.get_field_by_name('comment')!.set_value('Typed', shown(form));
  expect(unsaved_in(form)).toEqual([form]);
});
