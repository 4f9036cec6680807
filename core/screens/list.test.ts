/*
 * Drives list screens against a test server whose tables the tests change directly, and checks
 * which rows stay selected, which page is shown and what is read again. A test opens a view by
 * number, selects rows by index or id, then pages, saves or reloads. Reading a page again can
 * create new record objects, so expectations compare ids or look the rows up afresh. Because much
 * of the work goes on after a call returns, the tests wait with `until` or `settled` for the state
 * they are about to check.
 */
import { expect, test, vi } from 'vitest';
import type { Values } from '../../devserver/http';
import type { One2ManyField } from '../fields/one2many/one2many';
import type { Record } from '../records/record/record';
import { a_draft, active, open_sale } from '../records/record/testing';
import type { UserContext } from '../session/user-context';
import { quiet } from '../testing';
import { reload_parent } from './screen/after-work';
import type { Screen } from './screen/screen';
import type { SelectionGesture } from './selection';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';
import type { MaybeSearch } from './types';

type Json = any;

with_server();

const deliver = (sale: Values) => Object.assign(sale, { state: 'delivered' });

test('clicks and keys select rows', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const { records } = list.data;
  const selected = () => list.selected_records.map(record => records.indexOf(record));
  // The gestures build on each other, so their order matters. A range with nothing selected before
  // takes just row 5. After row 2 is added, a range to row 4 adds 3 and 4. Naming a selected row
  // by id takes it out. `toogle` on row 4 while [5, 2, 4] are selected leaves it alone, and a
  // second time empties the selection. Index 900 has no row and changes nothing.
  const steps: [SelectionGesture, number[]][] = [
    [{ index: 5, range: true }, [5]],
    [{ index: 2 }, [5, 2]],
    [{ index: 4, range: true }, [5, 2, 3, 4]],
    [{ id: records[3]!.id }, [5, 2, 4]],
    [{ index: 4, toogle: true }, [4]],
    [{ index: 4, toogle: true }, []],
    [{ index: 1, toogle: true }, [1]],
    [{ index: 900 }, [1]],
  ];
  for (const [gesture, expected] of steps) {
    list.changeSelection(gesture);
    expect(selected()).toEqual(expected);
  }
  expect(list.active_record).toBe(records[1]);
  list.toogleSelectAll(true);
  expect([list.all_records_selected, list.metadata_record_ids.length]).toEqual([true, 20]);
  // Searching again, even with the same search state, has to drop the selection and the active
  // record. The latter becomes `false`, not `undefined`.
  await list.do_search(list.search_state);
  expect([list.selected_records, list.active_record]).toEqual([[], false]);
});

test('rows that are saved before an action stay selected, and can be deselected', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const [first, second] = list.data.records;
  list.set_selected_record([first!, second!]);
  for (const row of list.selected_records) row.set_value('priority', 'urgent');
  await list.default_save_action!.execute_and_wait(list.selected_records);
  expect(list.selected_records.map(record => record.get_value('priority'))).toEqual(['urgent', 'urgent']);
  // The id has to find the row in the selection although the save lies between, so the selection
  // may hold neither a stale copy nor a second one.
  list.changeSelection({ id: first!.id });
  expect(list.selected_records.map(({ id }) => id)).toEqual([second!.id]);
});

test('a selected row stays selected after paging forth and back, and can be deselected', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const [first] = list.data.records;
  list.changeSelection({ id: first!.id });
  await list.data.nextPage();
  await list.data.prevPage();
  // Paging back gives a new object for the same row. The selection therefore has to follow the id;
  // holding on to the old object would leave a tick that the shown row could not take off.
  expect(list.data.records[0]).not.toBe(first);
  expect(list.selected_records).toEqual([list.data.records[0]]);
  list.changeSelection({ id: first!.id });
  expect(list.selected_records).toEqual([]);
});

test.each<[string, (list: Screen) => unknown]>([
  ['the user returns to it', list => list.do_search(undefined, false, { _preserve_groups: true })],
  ['a background step ends', list => list.reload_workflow_result()],
  ['a dialog closes', list => reload_parent({ parent: list } as Screen)],
])('a list that is read again because %s stays on its page and keeps its ticks', async (_case, read) => {
  const list = await open_view<SpreadsheetScreen>(connection, 10, { order: [['name', 'ASC']] });
  await list.data.nextPage();
  // Both ids come from the second page, so a reload that fell back to the first page would show up
  // in the page number as well as in the missing rows.
  const [gone, kept] = list.data.records.map(({ id }) => id) as [number, number];
  for (const id of [gone, kept]) list.changeSelection({ id });
  // The row is deleted behind the list's back. Nothing but the following read can tell the list
  // that this tick has to go while the other stays.
  server.world.db.remove('party', gone);
  await read(list);
  await until(() => !list.get_record_by_id(gone), 'the new rows');
  await until(() => list.selected_records.length < 2, 'the selection');
  expect([list.data.current_page, list.selected_records]).toEqual([2, [list.get_record_by_id(kept)]]);
});

test.each<[string, number, MaybeSearch, (sale: Values) => unknown]>([
  ['its search', 20, { current_search: [['state', '=', 'draft']] }, deliver],
  ['its filter', 20, { custom_filter: [['state', '=', 'draft']] }, deliver],
  ['a list of several models', 43, {}, ({ id }) => server.world.db.remove('sale', id)],
])('a list that is read again deselects rows of other pages that %s no longer finds', async (...given) => {
  const [, view, search, change] = given;
  const paged = { pagination_enabled: true, default_page_size: 20 };
  const list = await open_view<SpreadsheetScreen>(connection, view, search, paged);
  // Rows of the list of several models carry the id of their sale in `real_id`. In the other view
  // that value is missing and the row's own id is used. The model falls back to `sale` in the same
  // way.
  const real_id = (row: Record) => Number(row.get_value('real_id') ?? row.id);
  const are_sales = list.data.records.filter(row => (row.get_value('model') ?? 'sale') === 'sale');
  const [gone, kept] = are_sales as [Record, Record];
  list.set_selected_record([gone, kept]);
  // With one row to a page, at least one of the two selected rows is off the shown page. Reading
  // that page alone can't settle whether both still belong to the list.
  await list.data.setLimit(1);
  await list.data.nextPage();
  change(server.world.db.get('sale', real_id(gone))!);
  // The first question about the selected rows gets no answer.
  const dispatch = connection.dispatch.bind(connection);
  const is_lost = vi.fn();
  connection.dispatch = async (...request) => {
    // The question about selected rows is recognised by the operator "in" within its request. The
    // mock also serves as a counter: once it has been called, later requests pass through, so just
    // the first question fails.
    if (is_lost.mock.calls.length || !JSON.stringify(request[2]).includes('"in"'))
      return dispatch(...request);
    is_lost();
    throw new TypeError('Failed to fetch');
  };
  await list.reload_data();
  await until(() => is_lost.mock.calls.length, 'the question');
  await settled(list);
  connection.recovery.recover();
  // The lost answer must not be taken as "nothing found", which would drop both rows. After the
  // recovery one row goes and the other stays.
  await until(() => list.selected_records.length < 2, 'the selection');
  expect(list.selected_records.map(({ id }) => id)).toEqual([kept.id]);
});

test('a list that is read again after its last page has emptied shows the page before', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10, { order: [['name', 'ASC']] });
  const { data } = list;
  while (data.has_more_pages) await data.nextPage();
  const last = data.current_page;
  for (const { id } of data.records) server.world.db.remove('party', id);
  await list.reload_data();
  // Both conditions are needed, as the page number could change before the rows have come. If the
  // last page was 3, the list has to end on page 2 with rows, not on an empty page 3.
  await until(() => data.current_page < last && data.records.length, 'the page before');
  expect(data.current_page).toBe(last - 1);
});

test('no rows stay ticked when the user changes the company', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  list.changeSelection({ index: 0 });
  // The ticked row is now off the shown page, so clearing the ticks of visible rows would not be
  // enough when the company changes.
  await list.data.nextPage();
  await open_view(connection, 20);
  await (connection.user_context as UserContext).updateUserContext({ portal_company: 2 });
  expect(list.selected_records).toEqual([]);
});

test('a row that is selected after its save stays selected when the user turns the page and refreshes', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const [row] = list.data.records as [Record];
  row.set_value('priority', 'urgent');
  await list.default_save_action!.execute([row]);
  list.changeSelection({ id: row.id });
  await list.data.nextPage();
  const [other] = list.data.records as [Record];
  list.changeSelection({ id: other.id });
  await list.reload_data();
  await quiet(server);
  // The expected ids are in the order in which the rows were ticked. The first is from page 1 and
  // has to survive both the turn of the page and the reload.
  expect(list.selected_records.map(({ id }) => id)).toEqual([row.id, other.id]);
});

test('ticked lines stay ticked when a background step of their record ends', async () => {
  const form = await open_sale(a_draft().id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  const list = lines.list_screen as SpreadsheetScreen;
  list.changeSelection({ index: 0 });
  const [line] = lines.getRecords() as [Record];
  // The note is written straight to the table, as a step on the server would do it. Its arrival in
  // the line proves that the lines were really read again before the tick is checked.
  server.world.db.get('sale.line', line.id)!.note = 'By the step';
  await form.reload_workflow_result();
  await until(() => lines.getRecords()[0]!.get_value('note') === 'By the step', 'the line');
  expect(list.selected_records).toEqual([lines.getRecords()[0]]);
});

test('a dragged row keeps its new position on the server', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 40);
  const titles = () => list.data.records.map(record => record.get_value('title'));
  const before = titles();
  expect(list.can_reorder_records).toBe(true);
  // Rows lie 40 apart, so row 3 starts at 120. The move with a `lastY` of -90 has to put it at
  // index 1: [a, b, c, d] becomes [a, d, b, c].
  list.onRowMoveStart(3, Object.fromEntries(before.map((_, row) => [row, { top: row * 40 }])));
  list.onRowMove(3, { lastY: -90 });
  list.onRowMoveEnd({ rowIndex: 3 });
  const [first, second, third, dragged] = before;
  expect(titles().slice(0, 4)).toEqual([first, dragged, second, third]);
  // The search below may start only after the reorder request was sent. Otherwise it could read
  // the former order and say nothing about what the server stored.
  await until(() => server.world.requests.some(({ path }) => path === '/data/reorder'));

  await list.do_search(list.search_state);
  await settled(list);
  await until(() => titles()[1] === dragged);
  list.set_ordered_column('title', 'ASC');
  expect(list.can_reorder_records).toBe(false);
});

test('an embedded list shows the records that its field names', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const [one, two] = list.data.records.map(({ id }) => id);
  // `get_domain` reads this variable at each call, so the assignments further down change what the
  // field names without setting the field instance again.
  let domain: Json = { current_search: [['id', 'in', [one, two]]] };
  list.set_field_instance({ type: 'multi_link', get_domain: () => domain } as Json);
  expect([list.tab_domains, list.show_free_text_search, list.can_reload]).toEqual([[], false, false]);
  await list.do_search({ current_search: [['id', '=', 999]] });
  await settled(list);
  expect(list.data.records.map(({ id }) => id)).toEqual([one, two]);

  // All pages must have the filter of the field.
  domain = { custom_filter: [['id', '=', two]] };
  await list.do_search();
  await settled(list);
  await list.data.loadData();
  expect(list.data.records.map(({ id }) => id)).toEqual([two]);

  domain = { empty: true };
  // An `empty` domain has to clear the rows without asking the server, hence the number of
  // requests is compared before and after.
  const asked = server.world.requests.length;
  await list.do_search();
  expect([list.data.records, server.world.requests.length]).toEqual([[], asked]);
});

test('shows cards on phones and a grid on wider screens', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 60);
  list.set_current_breakpoint('mobile');
  expect([list.list_type, list.current_breakpoint]).toEqual(['card_list', 'mobile']);
  expect(list.view_layout!.layouts['mobile']!.map(({ i }) => i)).toEqual(
    list.visible_fields.map(f => f.original_name),
  );
  list.set_current_breakpoint('default');
  expect([list.list_type, list.view_layout]).toEqual([undefined, undefined]);
  // The definition is shared with other screens, so it must not be changed.
  expect(await connection.ensureRouteDefinition(10)).not.toHaveProperty('use_view_layout');
});

test('ignores the sign-in page of a network when it counts records', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  await until(() => list.data.count, 'the count');
  const { count } = list.data;
  // The HTML page is answered once, to the count below. The list has to keep the count it had
  // instead of reading one from that answer.
  server.world.faults.add({ path: '/data/get', html: '<title>Hotel</title>', times: 1 });
  await list.data.getRecordsCount();
  expect(list.data.count).toBe(count);
});
