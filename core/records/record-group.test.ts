/*
 * Runs record lists against requests that the tests settle by hand, and checks what the user would
 * see after each step. plain_screen supplies a screen, its list `data` and the sent requests in
 * `asked`, in the order of sending, so an index such as asked[2] depends on the calls made before
 * it. A test starts loads, page turns or group openings, mostly without waiting for them, and then
 * answers or loses the requests in an order of its choice to make them overlap. Awaiting `answer`
 * or `lose` lets the list take in the outcome before the next check. An additional request early
 * in a test shifts the later indexes.
 */
import { expect, test, vi } from 'vitest';
import { Failure } from '../session/requests/failures';
import { lacks_record } from './group/loading';
import { groups_above } from './record/group-row';
import { Record } from './record/record';
import { in_turn } from './record/runs';
import { plain_screen, settled } from './testing';

type Json = any;

const ids = (records: readonly { id: number }[]) => records.map(({ id }) => id);

// The list stays marked as loading until the older request is answered too, although its rows are
// no longer wanted. The overtaken load resolves to undefined instead of its rows, so its caller
// can tell that they were not shown.
test('of two searches, the list shows the rows of the newer one, even if it is answered first', async () => {
  const { data, asked } = plain_screen();
  const slow = data.loadData();
  const quick = data.loadData();
  await asked[1].answer([{ id: 2 }]);
  expect([ids(data.records), data.loading]).toEqual([[2], true]);
  await asked[0].answer([{ id: 1 }]);
  expect([ids(data.records), data.loading]).toEqual([[2], false]);
  expect([await slow, await quick]).toEqual([undefined, [{ id: 2 }]]);
});

// The second column is the raw answer. False, null and an object that is no list all have to end
// as 'refused', with one message and the old row still in place.
test.each([
  ['refused', false],
  ['empty answer', null],
  ['no list', { error: 'x' }],
])('a list that can not be read tells the user and keeps its rows: %s', async (_case, answer) => {
  const { data, asked, snacks } = plain_screen();
  void data.loadData();
  await asked[0].answer([{ id: 1, name: 'Ana' }]);
  void data.loadData();
  await asked[1].answer(answer);
  expect([data.records.length, data.loading, snacks.length, data.load_failure]).toEqual([
    1,
    false,
    1,
    'refused',
  ]);

  // A failed load also keeps what was typed.
  void data.loadData();
  // A readable answer clears the failure. The edit that follows is therefore made on a list in
  // good order, and the next failing load has something to lose.
  await asked[2].answer([{ id: 1, name: 'Ana' }]);
  expect(data.load_failure).toBe(false);
  data.records[0].set_value('name', 'Bea');
  void data.loadData();
  await asked[3].answer(answer);
  expect(data.records[0].get_value('name')).toBe('Bea');
});

test('a failed list can be read again although a search behind it is still running', async () => {
  const { data, asked } = plain_screen();
  // A lost request makes loadData reject, while a refused one resolves. The catch turns the
  // rejection into false, which the last line expects.
  const reading = data.loadData().catch(() => false);
  // This search is never answered. That `loading` is false at the end shows that a search running
  // `behind` does not count as loading.
  void data.loadData(false, false, { partial: true, behind: true });
  await settled();
  await asked[0].lose();
  expect([await reading, data.load_failure, data.loading]).toEqual([false, 'network', false]);
});

// The requests are the list (0), the rows of the opened group (1) and the reload that gets lost
// (2). After the connection has recovered, the new search has to wait for request 1, and then it
// must run exactly once.
test('a list that could not be read is read again as soon as the rows of a group have arrived', async () => {
  const do_search = vi.fn();
  const { data, asked } = plain_screen({ do_search });
  void data.loadData();
  await asked[0].answer([group_row(-10, 'a')]);
  data.records[0].set_groupby_expanded();
  data.loadData().catch(() => {});
  await asked[2].lose();
  data.connection.recovery.recover();
  await settled();
  expect(do_search).not.toHaveBeenCalled();
  await asked[1].answer([{ id: 1 }]);
  expect(do_search).toHaveBeenCalledOnce();
});

// The last column holds the ids still selected at the end. Row 1 is missing from the second answer
// in both cases, so only the changed search decides whether it is deselected.
test.each([
  ['another search is deselected', [['state', '=', 'draft']], []],
  ['the next page stays selected', [], [1]],
])('a row that is selected while the list loads %s', async (_case, current_search, selected) => {
  const { screen, data, asked } = plain_screen({
    selected_records: [],
    // The function uses `screen`, which has no value until plain_screen has returned. It works
    // because it is not called during the setup.
    set_selected_record: (records: Json) => Object.assign(screen, { selected_records: records }),
  });
  void data.loadData();
  await asked[0].answer([{ id: 1 }]);
  screen.current_search = current_search as Json;
  void data.loadData();
  // The selection is made after the second request was sent, so a selection remembered at the
  // start of the load would miss it.
  Object.assign(screen, { selected_records: [data.records[0]] });
  await asked[1].answer([{ id: 2 }]);
  expect(ids(screen.selected_records!)).toEqual(selected);
});

test('a page that can not be loaded leaves the former page and its rows', async () => {
  const { data, asked, snacks } = plain_screen({}, { pagination_enabled: true, default_page_size: 1 });
  void data.loadData();
  await asked[0].answer([{ id: 1 }]);
  await asked[1].answer(3);
  const next = data.nextPage();
  // Page 2 begins at offset 1, but the request starts one row earlier and asks for one row more:
  // limit 1 + 1 = 2, offset 1 - 1 = 0. The additional row is the last one of the page being left.
  expect(asked[2].args).toMatchObject({ limit: 2, offset: 0 });
  await asked[2].lose();
  await next;
  expect([ids(data.records), data.loading, data.current_page, snacks.length]).toEqual([[1], false, 1, 1]);
});

test('lets users turn the pages although the records could not be counted', async () => {
  const { data, asked } = plain_screen({}, { pagination_enabled: true, default_page_size: 2 });
  void data.loadData();
  await asked[0].answer([{ id: 1 }, { id: 2 }]);
  await asked[1].lose();
  // Without a count, page_qty takes a full page to have another one after it: 2 rows reach the
  // limit of 2, which gives 1 + 1 = 2 pages. Otherwise nextPage would do nothing.
  expect(data.page_qty).toBe(2);
  const next = data.nextPage();
  // Row 2 is the overlap with page 1 and is not shown again. That leaves one row on page 2, fewer
  // than the limit of 2, so page_qty stays 2 and there is no further page to turn to.
  await asked[2].answer([{ id: 2 }, { id: 3 }]);
  await asked[3].lose();
  await next;
  expect([ids(data.records), data.page_qty]).toEqual([[3], 2]);
});

test('stays on the former page when the server refuses the next one', async () => {
  const { data, asked } = plain_screen({}, { pagination_enabled: true, default_page_size: 1 });
  void data.loadData();
  await asked[0].answer([{ id: 1 }]);
  await asked[1].answer(3);
  const next = data.nextPage();
  // A refusal resolves where a lost request rejects, so the way back to page 1 needs a test for
  // each.
  await asked[2].answer(false);
  await next;
  expect([ids(data.records), data.current_page]).toEqual([[1], 1]);
});

test.each([
  ['read', [{ id: 3 }], [3], 3],
  ['refused', false, [1], 1],
])('two quick turns skip a page; the last page is %s', async (_case, answer, shown, page) => {
  const { data, asked } = plain_screen({}, { pagination_enabled: true, default_page_size: 1 });
  void data.loadData();
  await asked[0].answer([{ id: 1 }]);
  await asked[1].answer(4);
  // nextPage aims at current_page + 1. The second call reaches page 3 only because the first one
  // has already moved current_page to 2, before its rows are there.
  const turns = [data.nextPage(), data.nextPage()];
  // Page 3 begins at (3 - 1) * 1 = 2. No overlapping row is asked for here, unlike in a single
  // turn.
  expect(asked[3].args).toMatchObject({ limit: 1, offset: 2 });
  await asked[3].answer(answer);
  // The answer for the skipped page comes last and must change nothing. If page 3 was refused, the
  // list goes back to page 1, whose rows it still shows, and not to page 2, which was never shown.
  await asked[2].answer([{ id: 2 }]);
  await Promise.all(turns);
  expect([ids(data.records), data.current_page]).toEqual([shown, page]);
});

test('keeps what was typed while the list was reloading, still unsaved', async () => {
  const { data, asked } = plain_screen();
  void data.loadData();
  await asked[0].answer([{ id: 1, name: 'Ana', price: 1 }]);
  // This edit is older than the reload, so the answer overwrites it: the price ends as 3, not 2,
  // and is no longer marked as changed.
  data.records[0].set_value('price', 2);
  void data.loadData();
  data.records[0].set_value('name', 'Bea');
  // The new row has the provisional id -1 and can't be in the answer. It stays because it was
  // added after the request was sent.
  data.addRecord({ values: { name: 'New' } }).set_changed(['name']);
  await asked[1].answer([{ id: 1, name: 'Ana', price: 3 }]);
  expect(
    data.records.map(({ id, _values, _changed }) => [id, _values.name, _values.price, _changed]),
  ).toEqual([
    [1, 'Bea', 3, { name: true }],
    [-1, 'New', undefined, { name: true }],
  ]);
  expect(data._changed).toBe(true);
  // Nothing is typed during this reload, so the earlier edit and the new row are both given up and
  // the list counts as unchanged.
  void data.loadData();
  await asked[2].answer([{ id: 1, name: 'Ana', price: 3 }]);
  expect([data.records.length, data._changed]).toEqual([1, false]);
});

// The last column names the fields still marked as changed on rows 2 and 3, which are edited
// before and during the load. Row 1 is only edited before it.
test.each([
  ['reloaded by the app', false, ['quantity', 'name']],
  ['searched by the user, which discards earlier edits', true, ['name']],
])(
  'keeps rows that were edited while the list was being %s, even if the answer lacks them',
  async (_case, gives_up, typed) => {
    const fields = ['name', 'quantity'].map(name => ({ name }));
    const { data, asked } = plain_screen({ fields });
    void data.loadData();
    await asked[0].answer([{ id: 1 }, { id: 2 }, { id: 3 }]);
    const rows = [...data.records];
    for (const row of rows) row.set_value('quantity', 'before');
    void data.loadData();
    // This is set after the request has gone out and still takes effect, so it has to be read when
    // the answer is handled.
    data.loads.latest!.keeps_edits = !gives_up;
    for (const row of rows.slice(1)) row.set_value('name', 'since');
    // Row 3 is missing from the answer and stays only because of the edit made since. Row 2
    // arrives with quantity 5, which may replace 'before' only if earlier edits are discarded.
    await asked[1].answer([{ id: 1 }, { id: 2, quantity: 5 }]);
    expect(data.records.map(({ id, _changed }) => [id, Object.keys(_changed)])).toEqual([
      [1, gives_up ? [] : ['quantity']],
      [2, typed],
      [3, typed],
    ]);
    expect(data.records[1]!.get_value('quantity')).toBe(gives_up ? 5 : 'before');
  },
);

test('a reload creates no work objects for rows that nobody has edited', async () => {
  const { data, asked } = plain_screen();
  void data.loadData();
  await asked[0].answer([{ id: 1 }]);
  const [row] = data.records as Json[];
  void data.loadData();
  await asked[1].answer([{ id: 1 }]);
  expect(row.running).toBeUndefined();
});

test('a row that was deleted during a load does not come back', async () => {
  const { data, asked } = plain_screen();
  void data.loadData();
  // removeStored makes the same call for each stored row it removes. The server may have read its
  // rows before the deletion, so the answer can still contain row 1.
  data.loads.note_deleted(1);
  await asked[0].answer([{ id: 1 }, { id: 2 }]);
  expect(ids(data.records)).toEqual([2]);
});

test('a late answer to a save does not replace the next new record, which has the same provisional id', () => {
  const { screen, data } = plain_screen({ type: 'form' });
  const saved = data.addRecord({ values: { name: 'first' } });
  // Clearing sets next_new_id back to 0, so the next new record counts down to the same id again.
  data.clearRecords();
  const next = data.addRecord({ values: { name: 'next' } });
  screen.active_record = next;
  expect(saved.id).toBe(next.id);
  // replaceRecords looks for the active record among the replaced ones with is_same_record.
  // Comparing ids alone would match `next` here and put the saved record into the form in its
  // place.
  data.replaceRecord(saved, new Record({ id: 5 }, screen, data));
  expect(screen.active_record).toBe(next);
});

test.each([
  ['refused', (request: Json) => request.answer(false)],
  ['lost', (request: Json) => request.lose()],
])('never shows the lines of one record in another one when a load is %s', async (_case, fail) => {
  // With a field_instance the rows are the lines of one record, which the search names. After a
  // failure they may stay while the search is the same, but must go once it names another record.
  const { screen, data, asked } = plain_screen({ field_instance: {}, current_search: [['sale', '=', 1]] });
  void data.loadData();
  await asked[0].answer([{ id: 1 }]);
  data.loadData().catch(() => {});
  await fail(asked[1]);
  expect(data.records.length).toBe(1);
  screen.current_search = [['sale', '=', 2]];
  data.loadData().catch(() => {});
  await fail(asked[2]);
  expect(data.records.length).toBe(0);
});

// The last two columns are the paths requested and the number of rows before any answer. Only the
// form without a search gets a blank record at once, along with a request for default values.
test.each<[string, Json, Json[], number]>([
  ['a form without a search', { type: 'form' }, ['/view/default_values'], 1],
  ['a form of the one record of its model', { type: 'form', singleton: true }, ['/data/get'], 0],
  ['a form opened by id', { type: 'form', current_search: [['id', '=', 3]] }, ['/data/get'], 0],
  ['a list without a data source', { data_origin: 'none' }, [], 0],
])('which request a load sends: %s', async (_case, members, paths, records) => {
  const setting = plain_screen(members);
  void setting.data.loadData();
  await settled();
  expect([setting.paths(), setting.data.records.length]).toEqual([paths, records]);
});

// An empty answer means 'gone' only if the search names an id. For any other clause here it means
// that there is no record yet, so the form offers a blank one.
test.each<[string, Json, Json, string | false]>([
  ['refused', ['id', '=', 3], false, 'refused'],
  ['gone', ['id', '=', 3], [], 'gone'],
  ['without a record yet', ['party', '=', 3], [], false],
])('a form whose record is %s', async (_case, clause, answer, failure) => {
  const { screen, data, asked } = plain_screen({ type: 'form', current_search: [clause] });
  void data.loadData();
  await asked[0].answer(answer);
  expect(data.load_failure).toBe(failure);
  // Saving a blank record would create a second one.
  if (failure) expect(screen.active_record).toBe(false);
  else expect(screen.active_record).toMatchObject({ id: -1 });
});

test.each([
  [3, true],
  [4, false],
])(
  'with the server out of reach, a form with record 3 that should show record %i has the right one: %s',
  async (id, shows) => {
    const { screen, data, asked } = plain_screen({ type: 'form', current_search: [['id', '=', id]] });
    // Record 3 is in the form before the load. After the loss it may stay only if the search asks
    // for id 3; lacks_record must be true for id 4.
    screen.set_active_record(data.addRecord({ values: { id: 3 } }));
    const load = data.loadData().catch(() => 'lost');
    await asked[0].lose();
    expect([await load, lacks_record(data)]).toEqual(['lost', !shows]);
  },
);

test('tells why the server refused to load a record', async () => {
  const { data, asked, snacks } = plain_screen({ type: 'form', current_search: [['id', '=', 3]] });
  void data.loadData();
  await asked[0].answer(new Failure('refused', 'Not yours'));
  expect([data.load_failure, data.records, snacks]).toEqual(['refused', [], ['Not yours']]);
});

test('adds "Results" to short page sizes without changing the definition of the view', () => {
  const sizes = [{ label: '20' }, { label: 'Everything' }];
  const { data } = plain_screen({}, { pagination_enabled: true, page_size_options: sizes });
  // with_unit leaves labels of more than 5 characters alone: '20' has 2 and gets the word,
  // 'Everything' has 10 and doesn't. It returns a copy, which keeps `sizes` as it was.
  expect(data.page_size_options.map(({ label }) => label)).toEqual(['20 Results', 'Everything']);
  expect(sizes[0].label).toBe('20');
});

test('keeps the markers of a chart apart from its records', async () => {
  const { data, asked } = plain_screen();
  void data.loadData();
  // _create_record puts the markers into `markers` and returns false, so the first row yields no
  // record.
  await asked[0].answer([{ _data_markers: ['x'] }, { id: 4 }]);
  expect([data.markers, ids(data.records)]).toEqual([['x'], [4]]);
});

/**
 * Builds the answer row for a group. `_childs_domain` is the search that finds its rows, and it
 * also identifies the group when a reload gives it a new id.
 */
const group_row = (id: number, kind: string) => ({
  id,
  _childs_domain: [['kind', '=', kind]],
  _grouped_by: 'kind',
});

/**
 * Uses up asked[0], so the requests of the tests that call this start at asked[1].
 */
async function grouped_list() {
  const setting = plain_screen();
  void setting.data.loadData();
  await setting.asked[0].answer([group_row(-10, 'a'), group_row(-11, 'b')]);
  return setting;
}

test('a group that arrives open without its rows reads them once it is opened', async () => {
  const { data, asked } = plain_screen();
  const open = { _groupby_expanded: true };
  void data.loadData();
  await asked[0].answer([
    { ...group_row(-10, 'a'), ...open },
    { ...group_row(-11, 'b'), ...open },
    { id: 2, _groupby_parent: -11 },
  ]);
  // Both groups claim to be open, but only -11 came with a row. Group -10 is shown closed, so that
  // opening it sends a request instead of closing it.
  expect(data.records.map(row => row.groupby_expanded)).toEqual([false, true, false]);
  data.records[0].set_groupby_expanded();
  await asked[1].answer([{ ...group_row(-20, 'c'), ...open }]);
  data.records[1].set_groupby_expanded();
  await asked[2].answer([{ id: 1 }]);
  expect(ids(data.records)).toEqual([-10, -20, 1, -11, 2]);
});

test('ignores rows that arrive after their group was closed or replaced', async () => {
  const { data, asked } = await grouped_list();
  const [first] = data.records;
  first.set_groupby_expanded();
  // The second call closes the group again while its request is still running.
  first.set_groupby_expanded();
  await asked[1].answer([{ id: 1 }]);
  expect(ids(data.records)).toEqual([-10, -11]);

  first.set_groupby_expanded();
  void data.loadData();
  // The new group row has the same id, -10, as the one that was opened. The late rows must still
  // be dropped, because they were read for the replaced row.
  await asked[3].answer([group_row(-10, 'a')]);
  await asked[2].answer([{ id: 1 }]);
  expect(ids(data.records)).toEqual([-10]);
});

test.each([
  ['itself', -10, -11],
  ['the group that contains it', -11, -10],
])('a group that a script has put into %s does not freeze the list', async (_case, parent, other_parent) => {
  const { data } = await grouped_list();
  const [first, second] = data.records;
  first.groupby_parent = parent;
  second.groupby_parent = other_parent;
  first.groupby_expanded = second.groupby_expanded = true;
  // Following the parents would never end here, so the walk has to stop at a group it has already
  // met, including the row it started from.
  expect(groups_above(first)).toEqual(parent === first.id ? [] : [second]);
  expect(await first.get_leaf_records()).toEqual([]);
  expect(first.get_group_by_domain()).toContainEqual(['kind', '=', 'a']);
});

test('an action on a group that is being opened waits for its rows', async () => {
  const { data, asked } = await grouped_list();
  data.records[0].set_groupby_expanded();
  const leaves = data.records[0].get_leaf_records();
  // This one answer also settles get_leaf_records, which waits for the running request instead of
  // returning an empty list.
  await asked[1].answer([{ id: 1 }, { id: 2 }]);
  expect(ids(await leaves)).toEqual([1, 2]);
});

test('closes a group that can not be read, and runs no action on a part of it', async () => {
  const { data, asked, snacks } = await grouped_list();
  const [first] = data.records;
  first.set_groupby_expanded();
  await asked[1].lose();
  expect([first.groupby_expanded, snacks]).toEqual([
    false,
    [expect.stringContaining("Can't reach the server")],
  ]);
  // The group is closed now, so its rows are read by a request of their own. A refusal has to
  // reject: an empty list would look like a group without rows.
  const leaves = first.get_leaf_records().catch(() => 'unread');
  await asked[2].answer(new Failure('refused'));
  expect(await leaves).toBe('unread');
  first.set_groupby_expanded();
  await asked[3].answer([{ id: 1 }]);
  expect([first.groupby_expanded, ids(data.records)]).toEqual([true, [-10, 1, -11]]);
});

test('opening an open group reloads its rows, and closing it removes nested rows, too', async () => {
  const { data, asked } = await grouped_list();
  const [first] = data.records;
  // Passing true keeps the group open and reads it again, where a call without it would close an
  // open group.
  first.set_groupby_expanded(true);
  await asked[1].answer([{ ...group_row(-20, 'c'), _grouped_by: 'country' }, { id: 1 }]);
  data.records[1].set_groupby_expanded(true);
  // The rows of a nested group must match its own clause and those of the groups around it, or
  // rows of other kinds would appear.
  expect(asked[2].args.search).toEqual([
    ['kind', '=', 'c'],
    ['kind', '=', 'a'],
  ]);
  await asked[2].answer([{ id: 5 }]);
  expect(ids(data.records)).toEqual([-10, -20, 5, 1, -11]);

  first.set_groupby_expanded(true);
  await asked[3].answer([{ id: 1 }]);
  expect(ids(data.records)).toEqual([-10, 1, -11]);
  first.set_groupby_expanded();
  expect(ids(data.records)).toEqual([-10, -11]);
});

test('an edited row returns to its group when the list is reloaded', async () => {
  const { data, asked } = await grouped_list();
  data.records[0]!.set_groupby_expanded();
  await asked[1].answer([{ id: 1, price: 1 }, { id: 2 }]);
  // The rows of the open group are requested first (2), the groups themselves second (3). The rows
  // already in the list are renewed while the old groups are still shown.
  void data.reloadPreservingGroups();
  data.records[1]!.set_value('name', 'Typed');
  await asked[2].answer([{ id: 1, price: 2 }, { id: 2 }]);
  expect(ids(data.records)).toEqual([-10, 1, 2, -11]);
  await asked[3].answer([group_row(-30, 'a'), group_row(-31, 'b')]);
  expect(ids(data.records)).toEqual([-30, 1, 2, -31]);
  const [group, row] = data.records;
  expect([row!._changed, row!.get_value('price'), group!.groupby_childs.length]).toEqual([
    { name: true },
    2,
    2,
  ]);
});

test('a reload keeps groups open, also those that were opened or reloaded meanwhile', async () => {
  const { data, asked } = await grouped_list();
  const [first, second] = data.records;
  first.set_groupby_expanded();
  await asked[1].answer([{ id: 1 }]);

  // This sends requests 2 and 3, and opening the second group sends 4. The next reload sends 5 and
  // 6 for the rows of both groups and 7 for the groups.
  void data.reloadPreservingGroups();
  await asked[2].answer([{ id: 1 }]);
  second.set_groupby_expanded();
  await asked[4].answer([{ id: 2 }]);
  // The rows of both groups stay in sight during both reloads, or the list would jump.
  void data.reloadPreservingGroups();
  // The answer to the overtaken reload must not replace the groups, so the ids stay -10 and -11.
  await asked[3].answer([group_row(-30, 'a'), group_row(-31, 'b')]);
  expect(ids(data.records)).toEqual([-10, 1, -11, 2]);
  await asked[5].answer([{ id: 1 }]);
  await asked[6].answer([{ id: 2 }]);
  // The user closes a group just before the rows arrive.
  second.set_groupby_expanded();
  await asked[7].answer([group_row(-40, 'a'), group_row(-41, 'b')]);
  expect(ids(data.records)).toEqual([-40, 1, -41]);
  expect(data.records.map(({ groupby_expanded }) => groupby_expanded)).toEqual([true, false, false]);

  // A group that was opened during a reload is opened again afterwards.
  void data.reloadPreservingGroups();
  await asked[8].answer([{ id: 1 }]);
  data.records[2]!.set_groupby_expanded();
  await asked[9].answer([group_row(-50, 'a'), group_row(-51, 'b')]);
  // Request 10 was sent for the group row that the reload has since replaced. The new row -51
  // reads its rows again with request 11.
  await asked[11].answer([{ id: 2 }]);
  expect(ids(data.records)).toEqual([-50, 1, -51, 2]);
});

test('a group that the user closes while a reload opens it again stays closed', async () => {
  const { data, asked } = await grouped_list();
  void data.reloadPreservingGroups();
  data.records[1].set_groupby_expanded();
  await asked[1].answer([group_row(-30, 'a'), group_row(-31, 'b')]);
  const [, group] = data.records;
  expect(group.groupby_expanded).toBe(true);
  group.set_groupby_expanded();
  // Request 2 belonged to the old group row and 3 to the new one. The group is closed before 3 is
  // answered, so those rows must not appear.
  await asked[3].answer([{ id: 2 }]);
  expect([group.groupby_expanded, ids(data.records)]).toEqual([false, [-30, -31]]);
});

test('a reload shows the rows of groups that have no ids only once', async () => {
  const { data, asked } = plain_screen();
  // Takes the ids away, so that neither group can be recognised by its id.
  const { id: _, ...group } = group_row(0, 'a');
  const { id: __, ...inner } = group_row(0, 'b');
  void data.loadData();
  await asked[0].answer([group]);
  data.records[0].set_groupby_expanded();
  await asked[1].answer([inner]);
  data.records[1].set_groupby_expanded();
  await asked[2].answer([{ id: 1 }]);
  void data.reloadPreservingGroups();
  await asked[3].answer([inner]);
  await asked[4].answer([{ id: 1 }]);
  await asked[5].answer([group]);
  // The numbers are the depths of the outer group, the inner group and the row. A row shown twice
  // would add a fourth entry.
  expect(data.records.map(row => groups_above(row).length)).toEqual([0, 1, 2]);
});

test('a row that its own button has moved to another group is only there once this group is opened', async () => {
  const { data, asked } = await grouped_list();
  const [first, second] = data.records;
  first.set_groupby_expanded();
  await asked[1].answer([{ id: 1 }, { id: 2 }]);
  second.set_groupby_expanded();
  await asked[2].answer([{ id: 1 }, { id: 3 }]);
  expect(ids(data.records)).toEqual([-10, 2, -11, 1, 3]);
});

test('a row that has moved out of a group that can not be read is only in its new group', async () => {
  const { data, asked } = await grouped_list();
  const [first, second] = data.records;
  first.set_groupby_expanded();
  await asked[1].answer([{ id: 1 }, { id: 2 }]);
  second.set_groupby_expanded();
  await asked[2].answer([{ id: 3 }]);
  void data.reloadPreservingGroups(false, false, { behind: true });
  await asked[3].lose();
  // The first group could not be read and keeps its old rows, 1 and 2. Row 1 now arrives in the
  // second group and has to leave the first, or it would be listed twice.
  await asked[4].answer([{ id: 1 }, { id: 3 }]);
  await asked[5].answer([group_row(-10, 'a'), group_row(-11, 'b')]);
  expect(ids(data.records)).toEqual([-10, 2, -11, 1, 3]);
});

// In the first case the promise never settles, so the work on the row is still going on when both
// answers arrive. In the second, the replacement is made without any group, so replacing has to
// pass on the place of the row it replaces.
test.each<[string, (row: Record) => unknown, (row: Record, latest: Record) => unknown]>([
  ['is being saved', row => in_turn(row, () => new Promise(() => {})), () => {}],
  [
    'was saved',
    () => {},
    (row, latest) => row.group && row.group.replaceRecord(latest, new Record({ id: 1 }, row.screen)),
  ],
])('a row that %s during a reload stays in its group', async (_case, before, after) => {
  const { data, asked } = await grouped_list();
  data.records[0].set_groupby_expanded();
  await asked[1].answer([{ id: 1 }]);
  const [, row] = data.records;
  void before(row);
  void data.reloadPreservingGroups();
  await asked[2].answer([{ id: 1, name: 'New' }]);
  await asked[3].answer([group_row(-30, 'a'), group_row(-31, 'b')]);
  after(row, data.records[1]);
  // Compares with the group row now in the list, since the reload has replaced -10 with -30.
  expect(groups_above(data.records[1])).toEqual([data.records[0]]);
});
