/*
 * Puts list screens, dialogs and a form in front of a simulated server and checks what they show
 * once an action has run: selection, rows, group counts, pages and whether a button may be pressed
 * again. `sales_with` opens the list and swaps the server's method "mark_urgent" for a function of
 * the test, so each test decides what a press changes in the stored data. Writing to stored
 * records directly plays the part of a colleague, since the list isn't told. `server.world.faults`
 * refuses, drops, delays or holds requests. Where timing matters, a test arms the hold, starts the
 * action, waits for `ready`, changes something and only then releases.
 */
import { reaction } from 'mobx';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Button } from '../fields/button';
import { createField } from '../fields/create-field';
import { Action } from '../records/action/action';
import type { Record } from '../records/record/record';
import { messages, open_sale, sale_list, stored } from '../records/record/testing';
import { add_screen } from '../session/open-screens/add-screen';
import { remove_screen } from '../session/open-screens/screen-group';
import { ids_at_once } from '../session/requests/portions';
import { quiet } from '../testing';
import type { Screen } from './screen/screen';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';
import type { SearchState, ViewDefinition } from './types';

with_server();

/**
 * Has no id, so it can't be used as it stands: `sales_with` adds the id of the list's own action
 * of that name.
 */
const mark = { name: 'mark_urgent', type: 'classmethod', key_fields: 'ids', multiple_records: true };

/** Opens the sales by their numbers. The method "mark_urgent" does `work` on the server. */
async function sales_with(work: (ids: number[]) => void, page = 3) {
  // The default of three rows a page is small on purpose: one moved or inserted record is enough
  // to push another row off the page.
  const paged = { pagination_enabled: true, default_page_size: page };
  const list = await open_view<SpreadsheetScreen>(
    connection,
    sale_list,
    { order: [['number', 'ASC']] },
    paged,
  );
  const methods = server.world.db.model('sale')!.methods!;
  // The mock gives `work` only the ids of the rows and passes on what it returns. Callbacks
  // written as `([first]) => ...` therefore act on the first row alone, however many were sent.
  const method = vi.spyOn(methods, 'mark_urgent').mockImplementation(rows => work(rows.map(({ id }) => id)));
  // The methods belong to the server's model and not to this list, so the mock has to be taken
  // back or it could reach into the next test.
  onTestFinished(() => method.mockRestore());
  const { id } = list.actions.find(({ name }) => name === 'mark_urgent')!;
  return { list, button: new Action({ ...mark, id }, list) };
}
const ids = (records: readonly Record[]) => records.map(({ id }) => id);
/**
 * Changes the stored record in place. As the list is ordered by number, a sale with id 7 becomes
 * "Z-7" and sorts behind the first page.
 */
const move_to_end = (id: number) => Object.assign(stored(id), { number: `Z-${id}` });
/**
 * Takes over all other values, so a copy of a draft is a draft too and meets the same filters as
 * its source.
 */
const copy = (id: number, number: string) => server.world.db.insert('sale', { ...stored(id), number });

// Each case is run twice on the same list, first refused and then successful, so it has to work
// from the list's present state and leave nothing behind that the second run would trip over.
test.each<[string, (list: SpreadsheetScreen, button: Action) => Promise<unknown>]>([
  ['a button', (_, button) => button.execute()],
  [
    'a button with a method of its own',
    (list, button) => {
      const send = { type: 'custom_method', custom_method_op: 'POST', multiple_records: true, id: button.id };
      return new Action(send, list).execute();
    },
  ],
  [
    'a dialog',
    async (list, button) => {
      const link = {
        type: 'link',
        target_view: 25,
        modal: true,
        inline_loading: true,
        multiple_records: true,
      };
      await new Action(link, list).execute();
      await until(() => list.current_modals[0]?.active_record, 'the dialog');
      // Opening the dialog must not use up the selection, because the action that works on the
      // rows is only sent from inside it.
      expect(list.selected_records).toHaveLength(2);
      const [dialog] = list.current_modals;
      (dialog!.active_record as Record).set_value('reason', 'Late');
      const send = { type: 'custom_method', custom_method_op: 'POST', post_action: 'close_reload' };
      await new Action({ ...send, id: button.id }, dialog!).execute();
    },
  ],
])('%s deselects its rows once it has worked, and no others', async (_case, act) => {
  const { list, button } = await sales_with(() => {});
  const [first, second, third] = ids(list.data.records) as [number, number, number];
  for (const id of [first, second]) list.changeSelection({ id });
  // With `times: 1` only the first run is refused. The second run further down meets no error and
  // can show the deselection.
  server.world.faults.add({ path: '/actions/*', error: 'Not now', times: 1 });
  await act(list, button);
  expect(ids(list.selected_records)).toEqual([first, second]);
  // A refused action leaves its dialog open. The next run takes `current_modals[0]` for its own
  // dialog, so the old one has to go first.
  for (const dialog of list.current_modals) remove_screen(dialog);

  const work = server.world.faults.hold('/actions/*');
  const running = act(list, button);
  await work.ready;
  list.changeSelection({ id: third });
  // The first two rows are with the server and the third is ticked meanwhile. Without a dialog the
  // selection is already just the third row, and the answer must not clear this new tick. With a
  // dialog, only the end result is checked.
  if (!list.current_modals.length) expect(ids(list.selected_records)).toEqual([third]);
  work.release();
  await running;
  expect(ids(list.selected_records)).toEqual([third]);
});

test('printing and exporting leave the rows selected for the next action', async () => {
  const { list } = await sales_with(() => {});
  list.set_selected_record(list.data.records.slice(0, 2));
  const chosen = ids(list.selected_records);
  list.set_file_handler(() => true);
  // Both actions run one after the other in the same list, so the export starts from the selection
  // that printing has left.
  for (const name of ['print', 'export']) {
    const action = list.actions.find(each => each.name === name)!;
    expect(await action.execute()).toBeTruthy();
    expect(ids(list.selected_records)).toEqual(chosen);
  }
});

test('a row that an action moves to another page is deselected although its answer got lost, but not one that a colleague moves', async () => {
  const { list, button } = await sales_with(([first]) => move_to_end(first!));
  const [first, second, third] = ids(list.data.records) as [number, number, number];
  list.set_selected_record(list.data.records.slice(0, 2));
  // The server does the work and only the answer is lost. The press counts as failed, yet the row
  // has moved, and the list can learn this only by reading again.
  server.world.faults.add({ path: '/actions/classmethod', drop: 'after', times: 1 });
  expect(await button.execute()).toBe(false);
  await until(() => list.selected_records.length < 2, 'the selection');
  expect([ids(list.selected_records), list.get_record_by_id(first)]).toEqual([[second], undefined]);

  list.changeSelection({ id: third });
  // The two copies sort to the front. The page of three then holds "A-1", "A-2" and the second
  // row, which pushes the third row off the page. It stays selected, because no action of this
  // user moved it.
  copy(first, 'A-1');
  copy(first, 'A-2');
  await list.reload_data();
  await settled(list);
  expect([list.get_record_by_id(third), ids(list.selected_records)]).toEqual([undefined, [second, third]]);
});

test('after a button and after a deletion, groups are up to date, and the list never jumps', async () => {
  // Reads `id`, which is declared further down, so calling this before that line would throw.
  const state = () => stored(id).state;
  const { list, button } = await sales_with(
    ([each]) => Object.assign(stored(each!), { state: 'cancelled' }),
    20,
  );
  await list.set_group_by(['state'], true, false);
  await settled(list);
  // Searches the present rows at each call, so the waiting conditions below see new counts. The
  // check of `grouped_by` keeps out plain rows, which have a state as well.
  const group = (name: string) =>
    list.data.records.find(row => row.grouped_by && row.get_value('state') === name)!;
  group('draft').set_groupby_expanded();
  await until(() => group('draft').groupby_childs.length, 'the rows of the group');
  await settled(list);
  const [moved, gone] = group('draft').groupby_childs as [Record, Record];
  const { id } = moved;
  const count = Number(group('draft').get_value('_group_count'));
  const all = list.data.records.length;
  const seen = new Set<unknown>();
  // The first function returns a new array each time, and mobx compares by identity, so the effect
  // runs on every change of what was read, even if length and flag are the same as before.
  const watching = reaction(
    () => [list.data.records.length, list.data.loading],
    ([length, loading]) => seen.add(length).add(loading),
  );
  // `reaction` returns its own disposer, which ends the watching together with the test.
  onTestFinished(watching);

  list.set_selected_record([moved]);
  await button.execute();
  await until(() => group('draft').get_value('_group_count') === count - 1, 'the number of drafts');
  expect([state(), list.get_record_by_id(id), list.selected_records]).toEqual(['cancelled', undefined, []]);
  // The row is fetched by its id once more, since the read after the button may have put another
  // object in its place.
  await (list.delete_action as Action).executeDeleteRecord([list.get_record_by_id(gone.id)!]);
  await until(() => group('draft').get_value('_group_count') === count - 2, 'the number of drafts');
  // The set keeps each value once, in the order of first appearance. A list that was emptied or
  // collapsed for a moment would leave another length here, and a visible loading state would
  // leave `true`. With 12 rows at first, only 12, 11 and 10 may turn up.
  expect([...seen]).toEqual([all, false, all - 1, all - 2]);
});

test('a button that has worked reports no failure if the list can not be read again, and this is made up for', async () => {
  const { list, button } = await sales_with(([first]) => copy(first!, 'A-1'));
  list.set_selected_record([list.data.records[0]!]);
  const shown = ids(list.data.records);
  // Without `times` the fault lasts until `clear`, so repeated reads fail as well and the old rows
  // stay in view for the checks.
  server.world.faults.add({ path: '/data/get', drop: true });
  const reading = vi.spyOn(list.data, 'loadData');
  expect(await button.execute()).toHaveLength(1);
  // Waits for the read itself to fail. The button's result comes back independently of it, so
  // checking for messages earlier would prove nothing.
  await until(() => reading.mock.settledResults[0]?.type === 'rejected', 'the failed read');
  expect([messages(), list.data.load_failure, ids(list.data.records)]).toEqual([[], false, shown]);
  server.world.faults.clear();
  // Asks for the outstanding reads at every try, so the test doesn't depend on when the connection
  // would repeat them by itself.
  await until(() => {
    connection.recovery.read_now();
    return list.data.records[0]!.get_value('number') === 'A-1';
  }, 'the copy');
});

test('after a press in a row, totals, new rows and changes of other rows appear, and moved rows are where they belong', async () => {
  // The callback uses `third`, which is declared below. This works because it runs only when a row
  // is pressed.
  const { list } = await sales_with(([id]) => {
    copy(id!, 'Copy');
    move_to_end(id!);
    stored(third).priority = 'urgent';
  });
  const press = (row: Record) => list.run_method('mark_urgent', [row]);
  const [first, second, third] = ids(list.data.records) as [number, number, number];
  stored(third).priority = 'low';
  await press(list.data.records[0]!);
  await until(() => !list.get_record_by_id(first), 'the row to move');
  // The page still has three rows: the copy has come in at the front, and the pressed row has left
  // for the end.
  expect(list.data.records.map(row => row.get_value('number'))).toEqual([
    'Copy',
    stored(second).number,
    stored(third).number,
  ]);
  expect(list.get_record_by_id(third)!.get_value('priority')).toBe('urgent');

  await list.set_group_by(['state', 'priority'], true, false);
  await settled(list);
  // The records form one flat list. Index 0 is a state group, and once it is open, index 1 is its
  // first priority group. Opening that one puts plain rows at index 2 and 3.
  for (const at of [0, 1]) {
    list.data.records[at]!.set_groupby_expanded();
    await until(() => list.data.records[at]!.groupby_childs.length, 'the rows of the group');
    await settled(list);
  }
  const count = (at: number) => Number(list.data.records[at]!.get_value('_group_count'));
  const before = [count(0), count(1)] as const;
  const [, , row, next] = ids(list.data.records);
  await press(list.get_record_by_id(row!)!);
  await until(() => count(1) > before[1], 'the number of records in the group');
  // The copy has the same state and priority as the pressed row, so both the outer and the inner
  // group grow by one. The pressed row changes only its number and stays in its group.
  expect([count(0), count(1)]).toEqual([before[0] + 1, before[1] + 1]);
  expect(ids(list.data.records)).toEqual(expect.arrayContaining([row, next]));
});

// Gives six cases: each of the three request paths from a list and from a form. The last value
// replaces the server's answer and contains no row, so the new priority can't come from there.
test.each(
  ['list', 'form'].flatMap(place => [
    [place, 'method/mark_urgent', {}],
    [place, 'classmethod', []],
    [place, 'custom_action', { done: true }],
  ]),
)(
  "a %s shows what a button has done, also if the answer to %s doesn't hold the row",
  async (place, path, body) => {
    const { list, button } = await sales_with(() => {});
    const [, { id }] = list.data.records as [Record, Record];
    const screen = place === 'list' ? list : await open_sale(id);
    const row = () => screen.get_record_by_id(id)!;
    const call = server.world.faults.hold({ path: `/actions/${path}`, body });
    const type = path === 'classmethod' ? path : 'custom_method';
    const running =
      path === 'method/mark_urgent'
        ? screen.run_method('mark_urgent', row())
        : new Action({ type, custom_method_op: 'POST', key_fields: 'ids', id: button.id }, screen).execute([
            row(),
          ]);
    await call.ready;
    // The mocked method does nothing. The change is made here, while the answer is held, and so
    // stands for the button's work.
    stored(id).priority = 'low';
    call.release();
    await running;
    await until(() => row().get_value('priority') === 'low', 'the new priority');
    // Reading a single row again must not change its place: it was second and has to remain
    // second.
    if (screen === list) expect(ids(list.data.records)[1]).toBe(id);
  },
);

test('after a button, a long list without pages reads only the ticked row and new records, which it shows below it', async () => {
  const { list, button } = await sales_with(([first]) => copy(first!, 'Copy'));
  const [sale] = server.world.db.all('sale');
  // Makes `ids_at_once` + 1 copies, because of the `<=`, so the list is longer than that limit.
  for (let at = 0; at <= ids_at_once; at++) copy(sale!.id, `S-${at}`);
  list.data.pagination_enabled = false;
  await list.do_search();
  await settled(list);
  list.set_selected_record([list.data.records[1]!]);
  const answers = vi.spyOn(list.data, 'loadData');
  await button.execute();
  // The ticked row is at index 1, so the copy belongs at index 2, whatever place its number would
  // give it.
  await until(() => list.data.records[2]!.get_value('number') === 'Copy', 'the copy');
  const read = await Promise.all(answers.mock.results.map(({ value }) => value));
  // Counts the records of all reads since the button: the ticked row and its copy. Reading the
  // long list anew would give far more.
  expect(read.flat()).toHaveLength(2);
});

test.each<[string, (id: number) => unknown, object, number]>([
  [
    '"+1" count once',
    id => Object.assign(stored(id), { number: `${stored(id).number}+1` }),
    { delay: 20 },
    1,
  ],
  ['"Invoice", which changes nothing in the row, make one invoice', () => {}, { delay: 20 }, 1],
  ['"Confirm" confirm once', id => Object.assign(stored(id), { state: 'confirmed' }), { delay: 20 }, 1],
  ['a button are refused once', () => {}, { error: 'Not now' }, 0],
])('quick presses in a row on %s', async (_case, work, fault, times) => {
  const { list } = await sales_with(([id]) => void work(id!));
  const { id } = list.data.records.find(each => each.get_value('state') === 'draft')!;
  const button = createField(
    { id: 900, name: 'add', type: 'button', action_type: 'method', method: 'mark_urgent' },
    list,
  ) as Button;
  // The fault meets the first request only. In the refused case, a second press that got through
  // would find no error and run the method, and the count would be 1 instead of 0.
  server.world.faults.add({ path: '/actions/method/mark_urgent', times: 1, ...fault });
  // The four presses start together, without waiting for each other, while the first request is
  // still delayed or about to be refused.
  await Promise.all([1, 2, 3, 4].map(() => button.execute(list.get_record_by_id(id)!)));
  await until(() => !button.is_running(list.get_record_by_id(id)!), 'the last press');
  expect(server.world.db.model('sale')!.methods!.mark_urgent).toHaveBeenCalledTimes(times);
});

test.each([
  ['the first one has changed the state of the row', 'confirmed', false],
  ['the row can not be read', 'draft', true],
])('a second press on "Next" does nothing if %s', async (_case, state, drop) => {
  const { list } = await sales_with(() => {});
  const next = { id: 900, name: 'next', type: 'button', action_type: 'method', method: 'mark_urgent' };
  const button = createField(next, list) as Button;
  const row = list.data.records.find(each => each.get_value('state') === 'draft')!;
  const reading = server.world.faults.hold({ path: '/data/get', drop }, 'request');
  // Lets the later reads fail too. Otherwise a repeated read would bring the row up to date, and
  // the button would no longer be busy at the end.
  if (drop) server.world.faults.add({ path: '/data/get', drop });
  await button.execute(row);
  await reading.ready;
  Object.assign(stored(row.id), { state });
  // Pressed while the read after the first press is still held, when the list doesn't know yet
  // what the first press has done.
  await button.execute(row);
  reading.release();
  await quiet(server);
  // While the row may be outdated, the button stays busy.
  expect(button.is_running(row)).toBe(drop);
  expect(server.world.db.model('sale')!.methods!.mark_urgent).toHaveBeenCalledTimes(1);
});

test('a row that no longer belongs to a long list without pages leaves it after a button, also if the first check fails', async () => {
  const { list, button } = await sales_with(rows => {
    for (const id of rows) stored(id).state = 'done';
  });
  const [sale] = server.world.db.all('sale');
  // All copies are made from this sale, so it has to be a draft before the loop for them to match
  // the search below.
  sale!.state = 'draft';
  for (let at = 0; at <= ids_at_once; at++) copy(sale!.id, `S-${at}`);
  list.data.pagination_enabled = false;
  await list.do_search({ current_search: [['state', '=', 'draft']] });
  await settled(list);
  const all = ids(list.data.records);
  // The faults armed next apply to a limited number of requests. A late read from the search would
  // use one up.
  await quiet(server);
  const new_rows = server.world.faults.hold('/data/get');
  server.world.faults.add({ path: '/data/get', drop: true, times: 2 });
  await list.run_method('mark_urgent', [list.data.records[0]!]);
  new_rows.release();
  await quiet(server);
  await until(() => {
    connection.recovery.read_now();
    return list.data.records.length < all.length;
  }, 'the list without the row');
  expect(ids(list.data.records)).toEqual(all.slice(1));
  list.set_selected_record(list.data.records.slice(0, 2));
  await button.execute();
  await until(() => list.data.records.length < all.length - 1, 'the shorter list');
  // One row has left after the first press and two more after the second, so the list starts at
  // the fourth of the original rows.
  expect(ids(list.data.records)).toEqual(all.slice(3));
});

test("a row leaves the list after its own button, whose next press waits for that, and the last page doesn't stay empty", async () => {
  const { list } = await sales_with(rows => {
    for (const id of rows) stored(id).state = 'done';
  });
  // Leaves exactly four drafts. With three rows a page, this gives a full first page and a second
  // page with one row.
  for (const sale of server.world.db.all('sale')) sale.state = sale.id <= 4 ? 'draft' : 'done';
  await list.do_search({ current_search: [['state', '=', 'draft']], order: [['id', 'ASC']] });
  await until(() => list.data.count === 4, 'the drafts');
  const approve = { id: 900, name: 'approve', type: 'button', action_type: 'method', method: 'mark_urgent' };
  const button = createField(approve, list) as Button;
  const [first, second, third] = list.data.records as [Record, Record, Record];

  const reading = server.world.faults.hold('/data/get');
  await button.execute(second);
  await reading.ready;
  // Being busy belongs to the row and not to the button: while the second row waits to be read,
  // the first can be pressed.
  expect([button.is_running(second), button.is_running(first)]).toEqual([true, false]);
  await button.execute(second);
  reading.release();
  // The pressed row is gone and the fourth draft has moved up, so the page is full again.
  await until(() => !list.get_record_by_id(second.id) && list.data.records.length === 3, 'the next row');
  expect(ids(list.data.records).slice(0, 2)).toEqual([first.id, third.id]);
  expect(server.world.db.model('sale')!.methods!.mark_urgent).toHaveBeenCalledTimes(1);
  expect(button.is_running(second)).toBe(false);

  stored(second.id).state = 'draft';
  await list.do_search();
  await until(() => list.data.count === 4, 'all drafts');
  await list.data.nextPage();
  await until(() => list.data.records.length === 1, 'the last page');
  // This is the only row of the second page. Once it is done, the page would be empty, so the list
  // has to go back to the three remaining drafts.
  await button.execute(list.data.records[0]!);
  await until(() => list.data.records.length === 3, 'the former page');
});

test('a row can be worked on again if the list is read in vain for long', async () => {
  const { list } = await sales_with(() => {});
  await quiet(server);
  const approve = { id: 900, name: 'approve', type: 'button', action_type: 'method', method: 'mark_urgent' };
  const button = createField(approve, list) as Button;
  const [row] = list.data.records as [Record];
  const reading = server.world.faults.hold('/data/get');
  // Has to come before the press, so that the timer that ends the waiting is a fake one. Only the
  // two timeout functions are replaced.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await button.execute(row);
  await reading.ready;
  await vi.advanceTimersByTimeAsync(5000);
  expect(button.is_running(row)).toBe(true);
  // Makes 15 seconds in all. The row is still busy after 5 and free after 15, although the read is
  // never answered in between.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(button.is_running(row)).toBe(false);
  reading.release();
});

test('a row shows what its button has done, although it is still being printed', async () => {
  const { list } = await sales_with(() => {});
  const [row] = list.data.records as [Record];
  list.set_file_handler(() => true);
  const report = server.world.faults.hold('*report*');
  const printing = list.actions.find(({ name }) => name === 'print')!.execute([row]);
  await report.ready;
  // The empty answer brings no row along, so the new priority has to come from a read that takes
  // place while the report is still held.
  const call = server.world.faults.hold({ path: '/actions/method/mark_urgent', body: [] });
  const running = list.run_method('mark_urgent', [row]);
  await call.ready;
  stored(row.id).priority = 'low';
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  call.release();
  await running;
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  await until(() => list.get_record_by_id(row.id)!.get_value('priority') === 'low', 'the new priority');
  // Released only after the check. If printing had ended earlier, the test couldn't tell whether
  // the read had waited for it.
  report.release();
  await printing;
});

test('the message after an action does not count a row that a colleague has deleted meanwhile', async () => {
  const { list } = await sales_with(() => {});
  const chosen = list.data.records.slice(0, 3);
  server.world.db.remove('sale', chosen[0]!.id);
  // Hides the `mark` at the top of the module. This one is the list's own action, whose success
  // message is looked up below.
  const mark = list.actions.find(({ name }) => name === 'mark_urgent')!;
  await mark.execute(chosen, false, true);
  const done = connection.notifications.snack_queue.find(({ message }) => message === mark.success_message)!;
  // Three rows were sent and one was already deleted on the server, so the message speaks of two.
  expect(done.about).toBe('2 records');
});

test('a refused save in a dialog shows in the list behind it that a colleague has deleted the record', async () => {
  const { list } = await sales_with(() => {});
  const [row] = list.data.records as [Record];
  const open = { type: 'link', target_view: 21, modal: true, inline_loading: true };
  await new Action(open, list).execute([row]);
  // Looks up the dialog at each call. It is undefined until the dialog has opened, hence the `?.`
  // in the first condition.
  const dialog = () => list.current_modals[0]!;
  await until(() => dialog()?.active_record && dialog().default_save_action, 'the dialog');
  (dialog().active_record as Record).set_value('comment', 'Call first');
  server.world.db.remove('sale', row.id);
  expect(await dialog().default_save_action!.execute()).toBeFalsy();
  await until(() => !ids(list.data.records).includes(row.id), 'the list without the record');
  // The list drops the record, but the dialog keeps what was typed, so the user doesn't lose it.
  expect((dialog().active_record as Record).get_value('comment')).toBe('Call first');
});

test.each([
  ['a button that saves, works and closes its dialog', { type: 'classmethod', key_fields: 'ids' }, 1],
  ['a save that closes its dialog', { type: 'create_update' }, 0],
  ['a refused button in a dialog', { type: 'classmethod', key_fields: 'ids' }, 1],
])('%s reads the list below once, and not before it has ended', async (name, definition, calls) => {
  const { list, button } = await sales_with(([id]) => Object.assign(stored(id!), { priority: 'low' }));
  const [row] = list.data.records as [Record];
  const view = (await connection.ensureRouteDefinition(21)) as ViewDefinition;
  const search = { current_search: [['id', '=', row.id]] } as SearchState;
  const dialog = add_screen(list.modal_childs, view, { search, modal: true, parent: list }) as Screen;
  await until(() => dialog.active_record && dialog.actions.length, 'the dialog');
  (dialog.active_record as Record).set_value('priority', 'urgent');
  await quiet(server);
  // Depends on the word "refused" in the title of the case: rewording that title changes what is
  // tested.
  const is_refused = name.includes('refused');
  if (is_refused) server.world.faults.add({ path: '/actions/classmethod', error: 'Not now', times: 1 });
  const before = server.world.requests.length;
  await new Action({ ...definition, id: button.id, post_action: 'close_reload' }, dialog).execute();
  await quiet(server);
  // Marks requests for the list's own view, so reads by the dialog aren't counted. Requests with
  // `count` ask for a total and not for rows, and remain unmarked.
  const asked = server.world.requests.slice(before).map(({ path, query }) => {
    const args = new URLSearchParams(query);
    return args.get('view_id') === String(sale_list) && !args.has('count') ? `list ${path}` : path;
  });
  const reads = asked.filter(path => path === 'list /data/get');
  expect(asked.filter(path => path === '/actions/classmethod')).toHaveLength(calls);
  expect(reads).toHaveLength(1);
  // `indexOf` finds the first read of the list, so none may come before the button's request. For
  // the plain save, which sends no such request, the right side is -1 and any read will do.
  expect(asked.indexOf('list /data/get')).toBeGreaterThan(asked.indexOf('/actions/classmethod'));
  // The dialog saves "urgent" first. A button that works then sets "low". With the plain save or a
  // refused button, "urgent" remains, and the list has to show it although the dialog's button
  // failed.
  expect(list.get_record_by_id(row.id)!.get_value('priority')).toBe(calls && !is_refused ? 'low' : 'urgent');
  expect(list.current_modals).toHaveLength(Number(is_refused));
});

/**
 * Groups the list by state, opens the drafts and gives back their group row. The list must have
 * settled before the search for it, since a plain row with the state "draft" would match as well.
 * It needs at least one draft.
 */
async function open_group(list: SpreadsheetScreen) {
  await list.set_group_by(['state'], true, false);
  await settled(list);
  const group = list.data.records.find(row => row.get_value('state') === 'draft')!;
  group.set_groupby_expanded();
  await until(() => group.groupby_childs.length, 'the rows of the group');
  await settled(list);
  return group;
}

test.each<[string, (list: SpreadsheetScreen) => Promise<unknown>]>([
  ['in a group', open_group],
  [
    'on a dashboard',
    async list => {
      list.set_context({ board_widget_id: 1, board_widget_domain: [['state', '=', 'draft']] });
      // Searches again with the unchanged search state, so that the domain of the context set
      // above takes effect.
      await list.do_search(list.search_state);
      await settled(list);
    },
  ],
])('after a refused button, a row %s stays, and shows what a colleague has changed', async (_case, show) => {
  const { list, button } = await sales_with(() => {});
  await show(list);
  const { id } = list.data.records.find(row => !row.grouped_by)!;
  // The row no longer fits the group or the domain, both of which hold drafts. As the button was
  // refused, it must stay in view all the same.
  stored(id).state = 'confirmed';
  server.world.faults.add({ path: '/actions/classmethod', error: 'Not now', times: 1 });
  expect(await button.execute([list.get_record_by_id(id)!])).toBe(false);
  await until(() => list.get_record_by_id(id)?.get_value('state') === 'confirmed', 'the new state');
  // Gives late reads the time to arrive, as one of them could still remove the row or add a second
  // message.
  await quiet(server);
  expect([messages(), ids(list.data.records)]).toEqual([['Not now'], expect.arrayContaining([id])]);
});

test('a row that is selected during a search, and is in a closed group after it, is deselected', async () => {
  const { list } = await sales_with(() => {});
  await open_group(list);
  const search = server.world.faults.hold('/data/get');
  // Resolves while the read is held, so the old rows are still there and one of them can be ticked
  // before the answer arrives.
  await list.do_search(list.search_state);
  await search.ready;
  list.set_selected_record([list.data.records.find(row => !row.grouped_by)!]);
  search.release();
  await until(() => !list.selected_records.length, 'the selection');
});

test('a button in a list whose next search got lost does not keep this search from being repeated', async () => {
  const { list } = await sales_with(() => {});
  // A row that the next search leaves out. It stays in view when that search fails, so a list with
  // nothing but confirmed sales proves that the search was repeated.
  const row = list.data.records.find(each => each.get_value('state') !== 'confirmed')!;
  server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
  await list.do_search({ current_search: [['state', '=', 'confirmed']] });
  await until(() => list.data.load_failure, 'the failure');
  await list.run_method('mark_urgent', [row]);
  await until(() => !list.data.load_failure, 'the new rows');
  expect(new Set(list.data.records.map(each => each.get_value('state')))).toEqual(new Set(['confirmed']));
});

test('a row whose group is closed and opened again while its button works shows what the button has done', async () => {
  const { list, button } = await sales_with(([id]) => Object.assign(stored(id!), { priority: 'low' }));
  const group = await open_group(list);
  const [row] = group.groupby_childs as [Record];
  // Makes sure that the store doesn't hold "low" before the button has worked.
  stored(row.id).priority = 'urgent';
  const work = server.world.faults.hold('/actions/classmethod', 'request');
  const press = button.execute([row]);
  await work.ready;
  group.set_groupby_expanded();
  // Armed between closing and opening the group, so it catches the read that opening causes. These
  // rows are asked for before the button has worked and arrive after its answer, and the list must
  // still end up with "low".
  const rows = server.world.faults.hold('/data/get');
  group.set_groupby_expanded();
  await rows.ready;
  work.release();
  await press;
  rows.release();
  await until(() => list.get_record_by_id(row.id)?.get_value('priority') === 'low', 'the new priority');
});
