/*
 * Checks which links a list offers to the other views of its group and what arrives in a view
 * opened from it. The tests open the same list with variations of one group description, each time
 * with a ScreenGroup of its own.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Action } from '../records/action/action';
import { ScreenGroup } from '../session/open-screens/screen-group';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, settled, with_server } from './testing';
import type { ViewGroupInfo } from './types';

with_server();
beforeEach(() => connection.setRouter({ routes: connection.routes, navigate: false }));

/**
 * The last id is a member of the group as well, but no link to it is expected and opening it
 * answers false.
 */
const [list, form, board, hidden] = [10, 11, 20, 999];
const info: ViewGroupInfo = {
  id: 1,
  linked_navigation: true,
  navigation_mode: 'modal',
  members: [
    { id: list, type: 'list' },
    { id: form, type: 'form' },
    { id: board, type: 'kanban' },
    { id: hidden, type: 'board' },
  ],
};
const open_list = (changes: Partial<ViewGroupInfo> = {}) =>
  open_view<SpreadsheetScreen>(
    connection,
    list,
    [],
    { view_group: [form, hidden, board], view_group_info: { ...info, ...changes } },
    new ScreenGroup(connection),
  );
const link = ({ target_view, modal, include_current_search }: Action) => [
  target_view,
  !!modal,
  !!include_current_search,
];

test('a list links to the other views of its group, and passes its search to other lists', async () => {
  const screen = await open_list();
  // The order follows view_group, with 999 dropped. In modal mode only the form opens as a dialog,
  // while the board gets the search.
  expect(screen.view_group_actions.map(link)).toEqual([
    [form, true, false],
    [board, false, true],
  ]);
  const inline = await open_list({ navigation_mode: 'inline', linked_navigation: false });
  expect(inline.view_group_actions.map(link)).toEqual([
    [form, false, false],
    [board, false, false],
  ]);
});

test('opens one saved record by its id, but not several or a new one', async () => {
  const screen = await open_list();
  const [one, two] = screen.data.records;
  const opened = async (...records: typeof screen.data.records) => {
    const dialog = (await screen.open_in_view(form, records)) as typeof screen;
    await settled(dialog);
    // Takes the dialog away again, so that the next call starts without it.
    screen.modal_childs.removeScreen(dialog.id);
    return dialog.current_search;
  };
  const way = screen._switch_action(form)!;
  way.multiple_records = true;
  expect(await opened(one!)).toEqual([['id', '=', one!.id]]);
  expect(await opened(one!, two!)).toEqual([]);
  // A search for id -1 would find nothing on the server, so an unsaved record must not become an
  // id clause.
  expect(await opened(screen.data.addRecord({ values: { id: -1 } }))).toEqual([]);
  expect(await screen.open_in_view(hidden, [one!])).toBe(false);
});

test("a list whose view doesn't name its group can still open records", async () => {
  const info_alone = { view_group: undefined, view_group_info: { ...info, default_open_view: form } };
  const screen = await open_view(connection, list, [], info_alone, new ScreenGroup(connection));
  // Without link actions, open_record has only default_open_view to lead it to the form.
  screen.actions = screen.actions.filter(({ type }) => type !== 'link');
  const [one] = screen.data.records;
  const dialog = (await screen.open_record(one)) as typeof screen;
  await settled(dialog);
  expect([dialog.id, dialog.active_record && dialog.active_record.id]).toEqual([form, one!.id]);
});
