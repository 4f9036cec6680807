/*
 * Tests how lists and forms find, page, group, reload and show records, run against the test
 * server with its own data. A test mostly opens a view by its number, changes the search or the
 * data of the server, waits until the screen has settled, and compares the rows with what it works
 * out from the server's tables. Faults hold, drop or spoil single answers, to check the order of
 * answers and that a failed load can be repeated. Spies collect promises and warnings where a test
 * must wait for late work or prove that nothing was reported.
 */
import { expect, test, vi } from 'vitest';
import { is, is_not } from '../../devserver/views/build';
import { views } from '../../devserver/views/index';
import { declare_environment } from '../expr/environment';
import type { Domain } from '../expr/types';
import type { Action } from '../records/action/action';
import type { Record } from '../records/record/record';
import { saved_somewhere } from '../records/record-ids';
import { add_screen } from '../session/open-screens/add-screen';
import type { ScreenGroup } from '../session/open-screens/screen-group';
import { snack_texts } from '../session/testing';
import { quiet } from '../testing';
import type { FormScreen } from './form';
import { Screen } from './screen/screen';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';
import type { SearchState } from './types';

with_server();

const parties = 10;
const sale_form = 21;
const read = (list: SpreadsheetScreen, name = 'name') =>
  list.data.records.map(row => String(row.get_value(name)));
/**
 * Counts the groups above a row by following `groupby_parent` upwards. In a list grouped by kind
 * and country, a kind has level 0, a country 1 and a party 2, which `outline` indents by four
 * spaces.
 */
const level = (list: SpreadsheetScreen, row: Record): number => {
  const above = row.groupby_parent && list.get_record_by_id(row.groupby_parent);
  return above ? level(list, above) + 1 : 0;
};
/** The rows as text, indented by their level. "-" marks open groups. */
const outline = (list: SpreadsheetScreen) =>
  list.data.records.map(row => {
    // The row of a group shows the value it is grouped by, since it stands for several records and
    // not for one name.
    const text = row.grouped_by ? row.get_value(row.grouped_by) : row.get_value('name');
    return `${'  '.repeat(level(list, row))}${row.groupby_expanded ? '- ' : ''}${text}`;
  });

test('a list that is reloaded keeps its filters, page and tab', async () => {
  const sales = await open_view<SpreadsheetScreen>(connection, 20);
  await sales.do_search({ current_search: [['date', '>=', '2026-01-01']], order: [['number', 'ASC']] });
  await settled(sales);
  const narrowed = server.world.db
    .all('sale')
    .filter(({ date, company }) => date >= '2026-01-01' && company === 1);
  const numbers = (states?: string[]) =>
    narrowed.filter(({ state }) => !states || states.includes(state)).map(({ number }) => number);
  await sales.data.nextPage();
  // A page has 20 rows unless the limit is changed, so the second one shows the rows 20 to 39 of
  // the filtered sales.
  expect(read(sales, 'number')).toEqual(numbers().slice(20, 40));
  // Without a search state, the list must repeat its current search and stay on page 2.
  await sales.do_search(undefined, false, { _preserve_groups: true });
  await settled(sales);
  expect(read(sales, 'number')).toEqual(numbers().slice(20, 40));

  // A tab filters the list further, starting from the first page.
  sales.apply_tab_domain(sales.tab_domains.find(({ name }) => name === 'Done'));
  await settled(sales);
  expect(read(sales, 'number')).toEqual(numbers(['done']).slice(0, 20));
  await until(() => sales.data.count === numbers(['done']).length, 'the count to follow the tab');
});

test('paging after a deletion skips no record', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  // The spy keeps the promises of the reloads that follow each deletion, so that the test can wait
  // for them at its end.
  const reloads = vi.spyOn(list, 'reload_behind');
  await list.do_search({ current_search: [['state', '=', 'draft']] });
  await list.set_limit(7);
  const drafts = server.world.db.all('sale').filter(each => each.state === 'draft' && each.company === 1);
  const everyone = drafts.length;
  await until(() => list.data.count === everyone, 'the count');
  const remove = (rows: readonly Record[]) => (list.delete_action as Action).executeDeleteRecord(rows);
  const seen = new Set<number>();
  const note = () => {
    for (const { id } of list.data.records) seen.add(id);
  };
  note();
  // Deleting three of the seven rows moves the later ones up by three. A next page that simply
  // started at row 7 would miss the three that have moved onto the first page.
  const gone = list.data.records.slice(2, 5);
  await remove(gone);
  while (list.data.has_more_pages) {
    await list.data.nextPage();
    await settled(list);
    note();
  }
  // The deleted rows were noted before they went, so the set must reach the full number of drafts
  // from before the deletion.
  expect(seen.size).toBe(everyone);

  // Going back to the first page skips no record either, and a page that was emptied is filled again.
  while (list.data.current_page > 1) await list.data.prevPage();
  expect(list.data.get_pagination_status().offset).toBe(0);
  // Counts what is left once the whole page is gone. The emptied page must fill up with these
  // records, but with no more than its seven rows.
  const others = list.data.count - list.data.records.length;
  await remove(list.data.records);
  await until(() => list.data.records.length === Math.min(7, others), 'the records after the deleted ones');
  // After each deletion, the list is read once more. The server would not answer that during the next test.
  await Promise.all(reloads.mock.results.map(({ value }) => value));
});

test.each([
  ['five of this page', (page: number[]) => page.slice(3, 8)],
  ['all of this page', (page: number[]) => page],
])('the next pages skip no record when colleagues finish %s', async (_case, finished) => {
  const search: SearchState = { current_search: [['state', '=', 'draft']], order: [['number', 'ASC']] };
  const list = await open_view<SpreadsheetScreen>(connection, 20, search);
  await list.set_limit(10);
  const drafts = server.world.db.all('sale').filter(each => each.state === 'draft' && each.company === 1);
  const page = list.data.records.map(({ id }) => id);
  const seen = [...page];
  // Changes the table of the server directly, so the list is not told. If five of the ten rows are
  // done, the next five drafts move up to the places 5 to 9, and a page read from place 10 would
  // skip them.
  for (const id of finished(page)) server.world.db.get('sale', id)!.state = 'done';
  while (list.data.has_more_pages) {
    await list.data.nextPage();
    // The loop goes on by `has_more_pages`, so both the rows and the new count must be there
    // before it is asked again.
    await until(() => list.data.is_counted && !list.data.loading);
    seen.push(...list.data.records.map(({ id }) => id));
  }
  // Compares the ids in order, so a record that is shown twice fails the test just as a skipped
  // one does.
  expect(seen).toEqual(drafts.map(({ id }) => id));
});

test.each([
  ['the page', false],
  ['its place', true],
])(
  'the next page skips no record that has moved up, though the first answer with %s is lost',
  async (_case, is_place) => {
    const search: SearchState = { current_search: [['state', '=', 'draft']], order: [['number', 'ASC']] };
    const list = await open_view<SpreadsheetScreen>(connection, 20, search);
    await list.set_limit(4);
    const drafts = server.world.db.all('sale').filter(each => each.state === 'draft' && each.company === 1);
    for (const sale of drafts.slice(0, 2)) sale.state = 'done';
    // The drop below hits a single request. A request still under way from opening the list could
    // use it up.
    await quiet(server);
    const { faults } = server.world;
    // Turning the page asks for the rows and for their place. To lose the place, the request for
    // the rows is held back first, so that the drop falls on the other one.
    const page = is_place ? faults.hold('/data/get') : undefined;
    faults.add({ path: '/data/get', drop: true, times: 1 });
    const turning = list.data.nextPage();
    page?.release();
    await turning;
    // A failed turn must leave the list on its page, so that the same step can be repeated.
    expect(list.data.current_page).toBe(1);
    await list.data.nextPage();
    // Two of the first four drafts are done, so on the server the fifth draft now stands at place
    // 2. Reading from place 4 would begin with the seventh draft and lose two.
    expect(list.data.records.map(({ id }) => id)).toEqual(drafts.slice(4, 8).map(({ id }) => id));
  },
);

test('records that colleagues create at the top of a list are on its first page after the next one', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20, { order: [['number', 'DESC']] });
  const [sale] = server.world.db.all('sale');
  const made = ['Z-1', 'Z-2'].map(number => server.world.db.insert('sale', { ...sale, number }).id);
  await list.data.nextPage();
  await list.data.prevPage();
  // Numbers are sorted downwards, so "Z-2" comes before "Z-1", the reverse of the order in which
  // the two were made.
  expect(list.data.records.slice(0, 2).map(({ id }) => id)).toEqual(made.reverse());
});

test('a list can be paged and sorted, and its page size changed', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, parties);
  await until(() => list.data.count);
  const { count, page_qty } = list.data;
  expect(page_qty).toBe(Math.ceil(count / 20));

  const first_page = read(list);
  await list.data.nextPage();
  const seen = [...first_page, ...read(list)];
  // Two pages of 20 give 40 different names only if no row appears on both.
  expect(new Set(seen).size).toBe(40);

  // Sorting starts from the first page. Sorting by the same column again reverses the order.
  const all = server.world.db.all('party').filter(({ company }) => !company || company === 1);
  const sorted = all.map(({ name }) => name).sort();
  // No direction is given, so the list chooses it: ascending at first, and descending when the
  // same column is chosen again.
  await list.set_order('name', undefined, true, false);
  await settled(list);
  expect([list.data.current_page, read(list)]).toEqual([1, sorted.slice(0, 20)]);
  await list.set_order('name', undefined, true, false);
  await settled(list);
  expect(read(list)).toEqual(sorted.reverse().slice(0, 20));

  // The limit is far above the number of parties, so a single page must hold them all.
  await list.set_limit(1000);
  expect(read(list)).toHaveLength(count);
});

test('an order that is chosen for the next search also applies when the user groups the list instead', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, parties, { order: [['name', 'ASC']] });
  // The third argument tells whether to search at once. With false, the order is only noted, and
  // the grouping that follows must pick it up.
  await list.set_order('name', 'DESC', false, false);
  await list.set_group_by(['kind'], true, false);
  await settled(list);
  expect([list.group_by, list.order]).toEqual([['kind'], [['name', 'DESC']]]);
});

test('an order that is chosen for the next search leaves the pages of the current one alone', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, parties, { order: [['name', 'ASC']] });
  const all = server.world.db.all('party').filter(({ company }) => !company || company === 1);
  const names = all.map(({ name }) => name).sort();
  expect(list.ordered_column).toEqual({ name: 'name', order: 'ASC' });
  await list.set_order('name', 'DESC', false, false);
  expect(list.ordered_column).toEqual({ name: 'name', order: 'DESC' });
  await list.data.nextPage();
  // The column already shows the new direction, but the rows still belong to the old search. Page
  // 2 must go on in ascending order, or it would repeat some names and leave out others.
  expect(read(list)).toEqual(names.slice(20, 40));
  // This search is the first to use the chosen order, and it starts again from page 1.
  list.filters && list.filters.search(false);
  await settled(list);
  expect([list.data.current_page, read(list)]).toEqual([1, names.reverse().slice(0, 20)]);
});

test('reloading a list with two levels of groups keeps the groups open', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, parties);
  // "kind" is given twice on purpose. The second one must be dropped, since a group cannot be
  // divided again by its own value.
  await list.set_group_by(['kind', 'country', 'kind'], true, false);
  await settled(list);
  expect(list.group_by).toEqual(['kind', 'country']);
  expect(list.fields.slice(0, 2).map(({ name }) => name)).toEqual(['kind', 'country']);

  list.data.records[0]?.set_groupby_expanded();
  // The rows of an opened group arrive later, so the test waits for the first country before it
  // opens that one too.
  await until(() => list.data.records[1]?.grouped_by === 'country');
  await settled(list);
  list.data.records[1]?.set_groupby_expanded();
  await until(() => list.data.records[2]?.get_value('name'));
  await settled(list);
  const open = outline(list);
  expect(open[0]).toMatch(/^- \w/);
  expect(open[1]).toMatch(/^ {2}- \w/);
  expect(open[2]).toMatch(/^ {4}\w/);

  // The new name exists only on the server. It can appear in the list only if the reload reads the
  // rows of the open groups again, instead of just keeping the old ones.
  server.world.db.get('party', list.data.records[2]?.id)!.name = 'AAA renamed meanwhile';
  await list.do_search(list.search_state, false, { _preserve_groups: true });
  await settled(list);
  await until(() => list.data.records.length >= open.length);
  await settled(list);
  expect(outline(list)).toEqual([...open.slice(0, 2), '    AAA renamed meanwhile', ...open.slice(3)]);
});

test('search text, tabs and links filter a list', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, parties);
  // The spaces around the word must be removed, both for the search and for the text that the list
  // remembers.
  list.quick_search('  bakery ');
  await settled(list);
  expect(read(list).every(name => /bakery/i.test(name))).toBe(true);
  expect(list.search_text).toBe('bakery');

  const [customers] = list.tab_domains;
  // The tab narrows the search for "bakery" further. The check for customers alone also fails on
  // an empty list.
  list.apply_tab_domain(customers);
  await settled(list);
  expect(new Set(read(list, 'kind'))).toEqual(new Set(['customer']));
  expect(read(list).length).toBeGreaterThan(0);

  // An apostrophe in the searched text must not break the search.
  list.quick_search('');
  await list.do_search({ current_search: [['name', '=', "O'Brien Hardware"]] });
  await settled(list);
  expect(read(list)).toEqual(["O'Brien Hardware"]);
});

test('shows the result of the latest quick search, even if it arrives first', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, parties);
  const first = server.world.faults.hold('/data/get');
  const searching = vi.spyOn(connection, 'dispatch');
  list.quick_search('tools');
  await first.ready;
  // The first answer is still held, so this later search overtakes it and fills the list.
  list.quick_search('bakery');
  await settled(list);
  first.release();
  // Waits until the overtaken search has ended too, whether it succeeds or fails. Checking earlier
  // would miss a late answer that replaces the newer rows.
  await Promise.allSettled(searching.mock.results.map(({ value }) => value));
  const names = read(list);
  expect(names.length).toBeGreaterThan(0);
  expect(names.filter(name => !/bakery/i.test(name))).toEqual([]);
});

test('a failed search is reported, keeps the rows and can be repeated', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, parties);
  const before = read(list);
  server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
  list.quick_search('bakery');
  await until(() => connection.notifications.snack_queue.length);
  // The lost answer must end the loading state and leave the old rows in place, not an empty list.
  expect([list.data.loading, read(list)]).toEqual([false, before]);
  // The same text is searched once more. The list must not take it for a search that is already
  // done.
  list.quick_search('bakery');
  await until(() => read(list).every(name => /bakery/i.test(name)));
});

// The last three answers name no error status, but their bodies are no list of fields. They must
// count as failures just like the refused requests.
test.each([
  { status: 500 },
  { status: 400, error: 'Not now' },
  { body: [null] },
  { body: 7 },
  { body: { error: 'Full' } },
])('a view whose fields fail to load can be loaded again: %j', async answer => {
  server.world.faults.add({ path: '/view/fields', ...answer, times: 1 });
  // Not awaited here, because opening cannot finish before the fields are loaded. The failed
  // screen is reached through its group, and the same promise is awaited after the retry.
  const opened = open_view<SpreadsheetScreen>(connection, parties);
  const group = connection.main_screen_group;
  await until(() => group && group.getScreen(parties)?.load_failed);
  const list = group && (group.getScreen(parties) as SpreadsheetScreen);
  if (!list) throw new Error('There is no list');
  expect(list.loadingFields).toBe(true);
  await list.retry_load();
  await opened;
  expect([list.load_failed, list.data.records.length]).toEqual([false, 20]);
});

// An empty search begins a new record. Its id is not a saved one, so the expected id is undefined
// in that case.
test.each([
  ['another record', [['id', '=', 1]], [['id', '=', 2]], 2],
  ['a new record', [['id', '=', 1]], [], undefined],
  ['a record after a new one', [], [['id', '=', 2]], 2],
] satisfies [string, Domain, Domain, unknown][])(
  'a form shows the record that was pressed last while its fields were loading: %s',
  async (_case, first, last, id) => {
    const fields = server.world.faults.hold('/view/fields');
    const opened = open_view(connection, sale_form, { current_search: first });
    await fields.ready;
    const group = connection.main_screen_group as ScreenGroup;
    const { view } = group.getScreen(sale_form)!;
    // The view is asked for again while its fields are still held. The waiting screen must take
    // over the later search and forget the first one.
    add_screen(group, view, { search: { current_search: last } });
    fields.release();
    const { active_record } = await opened;
    expect(active_record && saved_somewhere(active_record.id) ? active_record.id : undefined).toBe(id);
  },
);

test('a form tells when its actions failed to load, and can load them again', async () => {
  server.world.faults.add({ path: '/view/actions', status: 400, error: 'Not now' });
  const form = await open_view(connection, 21, { current_search: [['id', '=', 1]] });
  // The form opens in spite of the failure, but has no action to save with until the actions are
  // loaded again.
  expect([form.actions_failed, form.default_save_action]).toEqual([true, undefined]);
  server.world.faults.clear();
  await form.loadActions(false);
  expect([form.actions_failed, form.default_save_action?.name]).toEqual([false, 'save']);
});

test.each([{ status: 500 }, { status: 502 }, { html: '<title>Hotel</title>' }, { drop: 'before' as const }])(
  'reports missing default values of a new record, and loads them later: %j',
  async answer => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    server.world.faults.add({ path: '/view/default_values', ...answer, times: 1 });
    const form = await open_view(connection, 21, { current_search: [] });
    const record = form.active_record as Record;
    await until(() => record.work.lacks_defaults, 'the failure');
    expect([snack_texts(connection).length, record.get_value('date')]).toEqual([1, undefined]);
    // Typed while the defaults are missing. When they arrive later, they must fill in the date but
    // leave this value alone.
    record.set_value('priority', 'urgent');
    connection.recovery.read_now();
    await until(() => !record.work.lacks_defaults, 'another try');
    expect([record.get_value('date'), record.get_value('priority')]).toEqual(['2026-03-10', 'urgent']);
  },
);

test('a subclass with its own way of loading can be retried, and works without a group', async () => {
  let tries = 0;
  class OwnScreen extends Screen {
    override async initialize() {
      // Fails on the first try and works from the second on. There is no await in here, so the
      // result is set as soon as the method has been called.
      this.load_failed = ++tries === 1;
    }
  }
  // The group is an empty object, so building and starting the screen must not depend on anything
  // in it.
  const bare = {} as ScreenGroup;
  const screen = new OwnScreen(bare, { id: 1, type: 'own' }, connection, false, [], {}, false, false);
  screen.start();
  expect([screen.load_failed, screen.current_modals, screen.field_childs]).toEqual([true, [], []]);
  await screen.retry_load();
  expect([screen.load_failed, tries]).toEqual([false, 2]);
});

test("the view's rule makes a form read-only, and an invalid rule changes nothing", async () => {
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const [done, draft] = ['done', 'draft'].map(wanted =>
    server.world.db.all('sale').find(({ state }) => state === wanted),
  );
  const search = { current_search: [['id', '=', done!.id] as [string, string, number]] };
  const form = await open_view<FormScreen>(connection, sale_form, search, {
    view_states: is('state', 'done'),
  });
  expect(form.readonly).toBe(true);

  const rule = form.view_states;
  // Cut off in the middle, so it cannot be parsed. The form must then stay as the last valid rule
  // left it: read-only, although it now shows a draft.
  form.view_states = '{"__class__": ';
  await form.do_search({ current_search: [['id', '=', draft!.id]] });
  expect([form.readonly, form.active_record && form.active_record.id]).toEqual([true, draft!.id]);
  expect(warnings).toHaveBeenCalledWith(expect.stringContaining('state rule'), expect.anything());

  form.view_states = rule;
  // Setting the same record again is enough to have the restored rule evaluated. The draft does
  // not match it, so the form can be edited.
  form.set_active_record(form.active_record);
  expect(form.readonly).toBe(false);
});

test.each([
  ['its definition', { readonly: true }],
  ['its rule', { view_states: is_not('id', 0) }],
])('a script can open a view that %s makes read-only', async (_what, view) => {
  const form = await open_view<FormScreen>(connection, sale_form, { current_search: [['id', '=', 1]] }, view);
  expect(form.readonly).toBe(true);
  // The choice of the script must win over the definition and the rule, and it must reach the
  // single fields as well.
  form.set_readonly(false);
  const comment = form.get_field_by_name('comment')!;
  expect([form.readonly, comment.is_readonly(form.active_record as Record)]).toEqual([false, false]);
});

test('the rule of a view is evaluated after the defaults of a new record arrive, and after a reload', async () => {
  const view_states = is_not('state', 'draft');
  // For a moment the new record has no state at all. Taken literally, "is not draft" would be true
  // then, and the form would be locked before its defaults arrive.
  server.world.faults.add({ path: '/view/default_values', delay: 50, times: 1 });
  const form = await open_view<FormScreen>(connection, sale_form, [], { view_states });
  expect(form.readonly).toBe(false);
  await until(() => form.active_record && form.active_record.get_value('state'));
  expect(form.readonly).toBe(false);

  const draft = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  await form.do_search({ current_search: [['id', '=', draft.id]] });
  // Only the server knows of this change, so the form can become read-only only through the values
  // that the reload brings.
  draft.state = 'done';
  await form.request_reload();
  expect(form.readonly).toBe(true);
});

test('the rule of a view looks at what is stored, not at what is typed', async () => {
  const draft = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const search = { current_search: [['id', '=', draft.id] as [string, string, number]] };
  const view_states = is('comment', 'Finished');
  const form = await open_view<FormScreen>(connection, sale_form, search, { view_states });
  const sale = () => form.active_record as Record;
  sale().set_value('comment', 'Finished');
  // The reload brings the stored values but keeps the typed comment. The rule would match the
  // typed one, so a form that stays editable shows that it looks at the stored one.
  await sale().reload_values({ keep_changes: true });
  expect(form.readonly).toBe(false);
  await form.default_save_action!.execute([sale()]);
  expect([form.readonly, draft.comment]).toEqual([true, 'Finished']);
});

test.each([
  ['a form', sale_form],
  ['a page', 71],
  ['a calendar', 42],
])('%s loads its records although its view starts empty', async (_kind, id) => {
  const screen = await open_view(connection, id, [], { start_empty: true });
  // Starting empty is meant for lists that wait for a search. These views have to start one by
  // themselves.
  expect(screen.running_search).toBeDefined();
});

test('two new records with the same id count as different records', async () => {
  const form = await open_view<FormScreen>(connection, sale_form);
  const opened = vi.spyOn(form, 'on_set_active_record');
  const [first, second] = [form.new_record({ id: -1 }), form.new_record({ id: -1 })];
  form.set_active_record(second);
  // Both records have the id -1, so a comparison by id would take the second for the first and not
  // report it.
  expect(opened.mock.calls).toEqual([[first], [second]]);
});

test.each(['native', 'web'] as const)('a form applies states and styles to its record: %s', async host => {
  declare_environment(host);
  const sales = server.world.db.all('sale');
  const sale = sales.find(({ state }) => state === 'done')!;
  // The draft must not be urgent yet, because the test later sets that priority and expects the
  // states to change.
  const draft = sales.find(({ state, priority }) => state === 'draft' && priority !== 'urgent')!;
  const search = { current_search: [['id', '=', sale.id] as [string, string, number]] };
  const form = await open_view<FormScreen>(connection, sale_form, search);
  const shown = () => form.active_record as Record;
  expect(shown().id).toBe(sale.id);
  const state = (name: string) => form.get_field_by_name(name)!.get_state_attrs(shown());
  expect(state('party').readonly).toBe(true);
  expect(state('discount').invisible).toBe(true);

  await form.do_search({ current_search: [['id', '=', draft.id]] });
  expect(shown().id).toBe(draft.id);
  expect(state('party').readonly).toBe(false);
  expect([state('urgent_note').invisible, state('delivery').required]).toEqual([true, false]);
  // The field's states follow what the user types.
  form.get_field_by_name('priority')!.set_value('urgent', shown());
  expect([state('urgent_note').invisible, state('delivery').required]).toEqual([false, true]);
  expect(form.currently_visible_fields.map(({ name }) => name)).toContain('urgent_note');
});

test.each(['native', 'web'] as const)(
  'combines the styles of rows, fields and conditions: %s',
  async host => {
    declare_environment(host);
    const products = await open_view<SpreadsheetScreen>(connection, 30);
    const sold_out = products.data.records.find(row => row.get_value('stock') === 0)!;
    expect(products.get_field_by_name('stock')!.get_style(sold_out)).toMatchObject({ fontWeight: 'bold' });
    // The bold type belongs to the field "stock" alone and must not spread to the other fields of
    // the same row.
    expect(products.get_field_by_name('name')!.get_style(sold_out)).not.toHaveProperty('fontWeight');

    const specimen = server.world.db.all('specimen')[0]!;
    const form = await open_view<FormScreen>(connection, 81, { current_search: [['id', '=', specimen.id]] });
    const record = form.active_record as Record;
    const whole = form.get_field_by_name('whole')!;
    // The colour depends on the value: -5 turns the field red, and 5 must take the colour away
    // again.
    whole.set_value(-5, record);
    await until(() => whole.get_style(record).color === '#b3261e');
    whole.set_value(5, record);
    await until(() => !whole.get_style(record).color);
  },
);

test.each(['native', 'web'] as const)(
  'every view of the server opens and shows its first record: %s',
  async host => {
    declare_environment(host);
    // Collects the warnings of all views, so that one check after the loop shows everything that
    // went wrong.
    const faults: unknown[] = [];
    vi.spyOn(console, 'warn').mockImplementation((...told) => {
      // The server leaves late requests of earlier tests unanswered. They may fail only now.
      if (!told.includes('No answer came in time')) faults.push(told);
    });
    for (const { id, definition, model, fields } of views.values()) {
      if (!fields.length || definition.data_origin === 'none') continue;
      // A form without a search would begin a new record, so it is given the first stored one. The
      // other views load with an empty search.
      const [first] = definition.type === 'form' ? server.world.db.all(model) : [];
      const search: [string, string, number][] = first ? [['id', '=', first.id]] : [];
      // A calendar loads the current month, but the test data belongs to another one.
      const month = definition.type === 'calendar' ? { event_start_date: '' } : {};
      const changes = { ...month, start_empty: false };
      const screen = await open_view(connection, id, { current_search: search }, changes);
      // Lists without data, or that wait for a search, are empty.
      const is_empty = definition.start_empty || !server.world.db.all(model).length;
      if (definition.type === 'list' && is_empty) continue;
      const [record] = screen.loaded_records;
      // The id stands in both arrays so that a failure tells which view showed no record.
      expect([id, !!record], model).toEqual([id, true]);
      for (const field of screen.fields) {
        // The results do not matter here. The calls only have to get through each field of the
        // view without an error or a warning.
        field.get_string_value(record!);
        field.get_state_attrs(record!);
        field.get_style(record!);
      }
      // A new record may have its defaults by now, which count as changes.
      if (record!.id > 0) expect(screen.is_dirty, `Opening view ${id} changes nothing`).toBe(false);
    }
    expect(faults).toEqual([]);
  },
);
