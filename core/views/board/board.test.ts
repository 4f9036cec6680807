/*
 * Checks dashboards end to end against a simulated server, from opening a board to the requests
 * its tiles send and the rows they end up showing. Helpers open a board, either with the server's
 * own tiles or with tiles a test supplies, and wait until the tile screens have settled. Tests
 * share `connection` and `server`, and script failures through `server.world.faults`. Board
 * searches resolve before their tiles have answered, so tests wait with `until` or `settled`
 * before they look at rows. Many compare a request count or record id with one taken earlier,
 * rather than expecting fixed totals.
 */
import { expect, test } from 'vitest';
import type { Field } from '../../fields/field/field';
import { Action } from '../../records/action/action';
import type { Record } from '../../records/record/record';
import type { Filters, SentFilter } from '../../screens/filters';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import type { FilterDefinition, SearchState } from '../../screens/types';
import { add_screen } from '../../session/open-screens/add-screen';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import type { CalendarScreen } from '../calendar/calendar';
import type { BoardScreen } from './board';
import type { SupersetDashboardWidget } from './dashboard';
import type { IndicatorWidget } from './indicator';
import { map_search } from './mapped-search';

with_server();

/**
 * Keys are the board's field names and values are the tile's. A field without an entry, such as
 * `total` below, can't be translated for this tile.
 */
const map = { party: 'customer', state: 'stage' };

// An unknown field is handled differently under AND and OR. Dropping one AND clause only widens
// the result, so the other clauses stay. For `state = a OR total > 1`, keeping just the first
// branch would hide rows that match only the total, so the whole OR goes. The `constructor` case
// matters because a plain object inherits that name: a lookup that isn't limited to the map's own
// keys would find a function there.
test.each([
  ['a clause', [['party', '=', 5]], [['customer', '=', 5]]],
  [
    'an unknown field',
    [
      ['party', '=', 5],
      ['total', '>', 1],
    ],
    [['customer', '=', 5]],
  ],
  ['a field named like a built-in member', [['constructor', '=', 5]], []],
  [
    'an OR',
    ['OR', ['party', '=', 5], ['state', '=', 'done']],
    [['OR', ['customer', '=', 5], ['stage', '=', 'done']]],
  ],
  [
    'an OR as one clause',
    [
      ['party', '=', 5],
      [
        'OR',
        ['state', '=', 'a'],
        [
          ['party', '=', 6],
          ['state', '=', 'b'],
        ],
      ],
    ],
    [
      ['customer', '=', 5],
      [
        'OR',
        ['stage', '=', 'a'],
        [
          ['customer', '=', 6],
          ['stage', '=', 'b'],
        ],
      ],
    ],
  ],
  [
    'an OR with an unknown branch',
    [
      ['party', '=', 5],
      ['OR', ['state', '=', 'a'], ['total', '>', 1]],
    ],
    [['customer', '=', 5]],
  ],
  ['an AND with an unknown field', [['AND', ['party', '=', 5], ['total', '>', 1]]], [['customer', '=', 5]]],
])("translates the board's search for a tile: %s", (_case, search, mapped) => {
  expect(map_search(search as any, map)).toEqual(mapped);
});

const tiles = async (board: BoardScreen) => {
  // `widgets_loaded` turns true with the first set of tiles and a reload of the board doesn't
  // reset it. After `reinitialize` this line therefore passes at once, and a test needs a further
  // condition, such as a request count.
  await until(() => board.widgets_loaded, 'the tiles');
  // Tiles without a screen, which hold an empty string, and tiles whose load failed are skipped,
  // so one broken tile doesn't block the wait for the others.
  for (const { screen } of board.view_widgets) if (screen && !screen.load_failed) await settled(screen);
};
/** Requests for rows of a view. Lists also ask for the number of rows, which doesn't count here. */
const searches = (view_id: number) =>
  server.world.requests.filter(
    ({ path, query }) =>
      path === '/data/get' && query.includes(`view_id=${view_id}&`) && !query.includes('count='),
  );

/**
 * Returns as soon as the board is added, possibly before its tiles exist. Tests that look at the
 * waiting or failed state use this directly; `open_board` also waits for the tiles.
 */
async function add_board(id: number, search?: SearchState): Promise<BoardScreen> {
  const view = await connection.ensureRouteDefinition(id);
  const group = (connection.main_screen_group || new ScreenGroup(connection)) as ScreenGroup;
  return add_screen(group, view as any, { search }) as unknown as BoardScreen;
}

/** Opens the server's own board, or one with these tiles. */
async function open_board(widgets?: any[]): Promise<BoardScreen> {
  // This has to be in place before the board opens, because `initialize` requests the tiles
  // straight away. It answers a single request, so a later reload of the same board gets the
  // server's own tiles.
  if (widgets) server.world.faults.add({ path: '/view/widgets', status: 200, body: widgets, times: 1 });
  const board = await add_board(70);
  await tiles(board);
  return board;
}

test('the search of a board applies to the tiles that are connected to it', async () => {
  const board = await open_board();
  const [tasks, sales, news] = board.view_widgets.map(({ screen }) => screen as any);
  await until(() => tasks.data.records.length && sales.data.records.length && news.content);
  expect(sales.data.records.every((record: any) => record.get_value('state') === 'draft')).toBe(true);
  // Taken after the opening searches, so that the check below counts only what the new search
  // causes: exactly one more request for the tasks, not one per changed field or a repeat.
  const before = searches(40).length;
  await board.do_search({ current_search: [['assignee', '=', 2]] });
  await until(() => tasks.data.records.every((record: any) => record.get_value('assignee') === 2));
  await until(() => sales.data.records.every((record: any) => record.get_value('salesperson') === 2));
  expect(searches(40).length).toBe(before + 1);
  // The news tile isn't connected to the search. The board still calls its `search`, but the
  // clause must not reach its `current_search`.
  expect([news.current_search, tasks.filterable]).toEqual([[], false]);
});

test('the tiles keep their ticks when the user returns to the board', async () => {
  const board = await open_board();
  const [tasks, sales] = board.view_widgets.map(({ screen }) => screen as SpreadsheetScreen);
  for (const list of [tasks!, sales!]) {
    await until(() => list.data.records.length && !list.data.loading, 'the rows');
    list.changeSelection({ index: 1 });
  }
  const before = searches(40).length;
  // No search is passed, so the clauses of the board stay as they are and the tiles merely load
  // their rows again.
  await board.do_search(undefined, false, { _preserve_groups: true });
  // `do_search` resolves without waiting for the tiles. Without this wait, `settled` could look at
  // a list whose new search hasn't begun, and the test would pass on the old rows.
  await until(() => searches(40).length > before, 'the search');
  for (const list of [tasks!, sales!]) {
    await settled(list);
    // The tick must point to the record object that is now in the list, not to one left over from
    // before the reload.
    expect(list.selected_records).toEqual([list.data.records[1]]);
  }
});

test('the filter of a link and a smart filter of the board apply to its tiles', async () => {
  const filter = [['assignee', '=', 2]] as any;
  const board = await add_board(70, { custom_filter: filter, custom_filter_name: 'Of Luis' });
  await tiles(board);
  const [list, sales] = board.view_widgets.map(({ screen }) => screen as any);
  const people = (screen: any, name: string) =>
    new Set(screen.data.records.map((record: any) => record.get_value(name)));
  await until(() => list.data.records.length && sales.data.records.length);
  // One filter on `assignee` reaches both tiles: in the sales tile it is applied to `salesperson`,
  // the matching field there.
  expect([[...people(list, 'assignee')], [...people(sales, 'salesperson')]]).toEqual([[2], [2]]);
  board.apply_smart_filter({ id: 1, name: 'Of Ana', domain: "[['assignee','=',1]]" });
  await until(() => [...people(list, 'assignee')].join() === '1');
  board.apply_smart_filter();
  await until(() => people(list, 'assignee').size > 1);
  // A filter that can't be read applies to no tile, so it doesn't show as active.
  board.apply_smart_filter({ id: 2, name: 'Mine', domain: "[['assignee','=',{me}]]" });
  // `filter_domain` can't turn `{me}` into clauses, so `do_search` switches the flag off.
  // Otherwise the board would claim a filter while its tiles show unfiltered rows.
  expect(board.active_smart_filter).toBe(false);
});

test('a form on a board keeps typed text while the board searches again', async () => {
  const board = await add_board(76);
  await tiles(board);
  const [calendar, form] = board.view_widgets.map(({ screen }) => screen as Screen);
  await until(() => form!.active_record && form!.active_record.get_value('state'));
  expect(searches(42).at(-1)!.query).toContain('done');
  (form!.active_record as Record).set_value('title', 'Half written');
  // Searches the tiles again with unchanged clauses. The form is one of them, and loading its
  // record again must not overwrite the unsaved title.
  await board.do_search();
  await settled(calendar!);
  await settled(form!);
  expect((form!.active_record as Record).get_value('title')).toBe('Half written');
});

test('a form on a board follows its filter once the unsaved text is saved', async () => {
  const widget_view = { model: 'task', title: 'Task', id: 41, type: 'form' };
  // `filters` maps the board's field to the tile's, so a board search on `id` picks the task that
  // the form shows.
  const tile = { id: 1, type: 'view', search_connected: true, filters: { id: 'id' }, widget_view };
  const board = await open_board([tile]);
  const form = board.view_widgets[0]!.screen as Screen;
  const record = () => form.active_record as Record;
  const shown = (id: number) => until(() => form.active_record && record().id === id, `task ${id}`);
  await until(() => form.default_save_action);
  await board.do_search({ current_search: [['id', '=', 1]] });
  await shown(1);
  record().set_value('title', 'Typed');
  // The filter now asks for task 2 while task 1 has unsaved text. The form stays on task 1, since
  // moving on would lose the title.
  await board.do_search({ current_search: [['id', '=', 2]] });
  await settled(form);
  expect([record().id, record().get_value('title')]).toEqual([1, 'Typed']);
  // Holds back the read that follows the save. That opens a gap in which the user types again,
  // after the save was stored but before the form has moved to the other task.
  const answer = server.world.faults.hold('/data/get');
  await form.default_save_action!.execute();
  await answer.ready;
  record().set_value('title', 'Typed after "Save"');
  answer.release();
  await settled(form);
  expect([record().id, record().get_value('title')]).toEqual([1, 'Typed after "Save"']);
  // Nothing is unsaved after this second save, so the form can at last follow the filter to task
  // 2.
  await form.default_save_action!.execute();
  await shown(2);
  expect(server.world.db.get('task', 1)!.title).toBe('Typed after "Save"');
});

/** Opens a board with a list of tasks, and beside it a form for a new task, or for the one with this id. */
async function open_task_form(id?: number) {
  const task = { model: 'task', title: 'Task' };
  const board = await open_board([
    { id: 1, type: 'view', widget_view: { ...task, id: 40, type: 'list' } },
    { id: 2, type: 'view', widget_view: { ...task, id: 41, type: 'form' } },
  ]);
  const [list, form] = board.view_widgets.map(({ screen }) => screen as Screen) as [Screen, Screen];
  await until(() => form.default_save_action);
  // Searches in the form alone and not through the board, so the list beside it keeps all its
  // rows.
  if (id) await form.do_search({ current_search: [['id', '=', id]] });
  // A function, because the form replaces its active record after storing a new one. A record kept
  // in a variable would go on pointing to the one already saved.
  const record = () => form.active_record as Record;
  await until(() => record().get_value('state'), 'the defaults');
  return {
    list,
    record,
    type: (title: string) => record().set_value('title', title),
    save: () => form.default_save_action!.execute(),
  };
}
/**
 * Ids above `from` belong to records added since that id was read. This leaves out the tasks the
 * server starts with and keeps any duplicate visible.
 */
const stored_titles = (from: number) =>
  server.world.db
    .all('task')
    .filter(({ id }) => id > from)
    .map(({ title }) => title);
const told = (text: string) => connection.notifications.snack_queue.some(({ message }) => message === text);

// Each case enters "First" and "Second" under different timing or failures, and all share one
// outcome: exactly these two records in this order. A double press or a lost answer must neither
// store a record twice nor swallow the second one.
test.each<[string, (form: Awaited<ReturnType<typeof open_task_form>>) => Promise<unknown>]>([
  [
    'each save is answered before the next begins',
    async ({ type, save }) => {
      type('First');
      await save();
      type('Second');
      await save();
    },
  ],
  [
    'the next one is typed and saved before that answer, with two presses each',
    async ({ type, save }) => {
      const answer = server.world.faults.hold('/data/save');
      type('First');
      // Two presses before any answer. Together they may create only one record.
      const saves = [save(), save()];
      await answer.ready;
      type('Second');
      // Four saves are now pending: two for "First" and two for "Second", which was typed before
      // the server answered for "First".
      saves.push(save(), save());
      answer.release();
      await Promise.all(saves);
    },
  ],
  [
    'a second press during the first save, which had waited for a photo',
    async ({ type, save, record }) => {
      const answer = server.world.faults.hold('/data/save');
      type('First');
      let done = () => {};
      // Makes the save wait for an upload that ends when `done` is called. The promise runs its
      // function at once, so `done` is already the real resolver when it's used below.
      record().note_coming('uploads', new Promise<void>(resolve => (done = resolve)));
      const saves = [save()];
      record().set_value('description', 'With a photo');
      done();
      await answer.ready;
      // This press comes while the first save is under way. It must not count as a save of the
      // empty record that follows, which would complain about the missing title.
      saves.push(save());
      answer.release();
      await Promise.all(saves);
      expect(told('Please complete the required fields. Title')).toBe(false);
      type('Second');
      await save();
    },
  ],
  [
    'the first save is refused, then its answer is lost',
    async ({ type, save, record }) => {
      server.world.faults.add({ path: '/data/save', status: 400, error: 'Closed', times: 1 });
      type('First');
      expect([await save(), record().get_value('title')]).toEqual([false, 'First']);
      // With `drop: 'after'` the server stores the record and only the answer is lost. The form
      // can't know this, so it reports false and keeps the text.
      server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
      expect([await save(), record().get_value('title')]).toEqual([false, 'First']);
      // Saving again blindly could store "First" twice, so a question comes up instead. Its last
      // action accepts the stored record and the form goes on to an empty one.
      await save();
      const [question] = connection.notifications.dialog_queue;
      await question!.actions.at(-1)!.callback!();
      await until(() => !record().get_value('title'), 'the next record');
      type('Second');
      await save();
    },
  ],
  [
    'the first answer is lost, then that of a correction',
    async ({ type, save, record }) => {
      server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
      type('Frist');
      await save();
      type('First');
      await save();
      const [question] = connection.notifications.dialog_queue;
      // The server holds "Frist" while the form says "First". This time the request is lost before
      // it arrives, so the correction isn't stored yet. The form must now hold the found record,
      // with an id above 0 and the corrected title, so that the next save changes it instead of
      // adding another.
      server.world.faults.add({ path: '/data/save', drop: 'before', times: 1 });
      await question!.actions.at(-1)!.callback!();
      await until(() => record().id > 0, 'the record that was found');
      expect(record().get_value('title')).toBe('First');
      await save();
      type('Second');
      await save();
    },
  ],
])('a form tile stores two new records, one after the other: %s', async (_case, enter) => {
  // Read before anything is typed. It relies on the last task having the highest id.
  const newest = server.world.db.all('task').at(-1)!.id;
  const form = await open_task_form();
  await enter(form);
  expect(stored_titles(newest)).toEqual(['First', 'Second']);
  await until(() => form.record().get_value('state'), 'the defaults of the next one');
  expect([form.record().get_value('title') ?? '', told('Saved')]).toEqual(['', true]);
  const shown = () => form.list.data.records.map(record => record.get_value('title'));
  // The list tile isn't searched by the test: the saves in the form have to bring it up to date.
  await until(() => ['First', 'Second'].every(title => shown().includes(title)), 'both in the list beside');
});

test('a form tile stays on its stored record after a save, and the list beside it shows the change', async () => {
  const { id } = server.world.db.all('task').find(({ company, state }) => company === 1 && state === 'open')!;
  const { list, record, type, save } = await open_task_form(id);
  // Ticks two rows first, to show that the refresh caused by the other tile's save doesn't clear
  // the selection.
  (list as SpreadsheetScreen).set_selected_record(list.data.records.slice(0, 2));
  type('Changed');
  await save();
  expect([record().id, record().get_value('title')]).toEqual([id, 'Changed']);
  await until(() => list.get_record_by_id(id)?.get_value('title') === 'Changed', 'the list beside');
  // The selected rows of the list stay selected.
  expect(list.selected_records).toEqual(list.data.records.slice(0, 2));
});

// The second value is the state expected in the other tile. For a deleted task it is undefined,
// because `get_record_by_id` then finds no record to read it from.
test.each<[string, string | undefined, (list: Screen, task: Record) => unknown]>([
  ['finished', 'done', (list, task) => list.actions.find(({ name }) => name === 'finish')!.execute([task])],
  ['deleted', undefined, (list, task) => (list.delete_action as Action).executeDeleteRecord([task])],
])('a record that is %s in one tile is so in the others', async (_what, state, change) => {
  // Both tiles show the same view but have different widget ids, so each has a screen and rows of
  // its own that must be updated.
  const widget_view = { id: 40, model: 'task', title: 'Tasks', type: 'list' };
  const board = await open_board([
    { id: 1, type: 'view', widget_view },
    { id: 2, type: 'view', widget_view },
  ]);
  const [list, other] = board.view_widgets.map(({ screen }) => screen) as [Screen, Screen];
  await until(() => list.delete_action && other.data.records.length);
  const task = list.data.records.find(row => row.get_value('state') === 'open')!;
  await change(list, task);
  await until(() => other.get_record_by_id(task.id)?.get_value('state') === state);
});

test('a save in a form tile deselects rows that leave the list beside it, and keeps its groups open', async () => {
  const board = await open_board([
    { id: 1, type: 'view', widget_view: { id: 41, model: 'task', title: 'Task', type: 'form' } },
    { id: 2, type: 'view', widget_view: { id: 40, model: 'task', title: 'Tasks', type: 'list' } },
  ]);
  const [form, list] = board.view_widgets.map(({ screen }) => screen) as [Screen, SpreadsheetScreen];
  await until(() => form.default_save_action && list.data.records.length);
  await list.do_search({ current_search: [['state', '=', 'open']], group_by: ['assignee'] });
  await settled(list);
  list.data.records[0]!.set_groupby_expanded();
  // With the first group open, row 0 is the group itself and rows 1 and 2 are tasks in it. Waiting
  // for an ungrouped row 2 makes sure both tasks are there.
  await until(() => list.data.records[2] && !list.data.records[2].grouped_by, 'the rows of the group');
  const [, leaves, stays] = list.data.records as [Record, Record, Record];
  list.set_selected_record([leaves, stays]);

  await form.do_search({ current_search: [['id', '=', leaves.id]] });
  // The list only shows open tasks, so this change makes the first ticked row leave it. A tick
  // left on it would let an action run on a row that the user no longer sees.
  (form.active_record as Record).set_value('state', 'blocked');
  await form.default_save_action!.execute();
  await until(() => list.selected_records.length === 1, 'the tick to go');
  expect(list.selected_records.map(({ id }) => id)).toEqual([stays.id]);
  // A parent group shows that the row is still listed inside its opened group, and that the
  // refresh didn't fold the list up.
  expect(list.get_record_by_id(stays.id)?.groupby_parent).toBeTruthy();
});

test("an event that is created in a board's calendar shows in the list beside it", async () => {
  const task = { model: 'task', title: 'Task' };
  const board = await open_board([
    { id: 1, type: 'view', widget_view: { ...task, id: 40, type: 'list' } },
    { id: 2, type: 'view', widget_view: (await connection.ensureRouteDefinition(42)) as any },
  ]);
  const [list, calendar] = board.view_widgets.map(({ screen }) => screen) as [Screen, CalendarScreen];
  await until(() => calendar.default_action && list.data.records.length);
  await calendar.new_event({ start: '2026-03-18 08:00:00' });
  // The calendar opens the form for a new event among its own modal screens, not as a tile of the
  // board.
  const [form] = [...calendar.modal_childs.screens.values()] as [Screen];
  await until(() => form.default_save_action && form.active_record && form.active_record.get_value('state'));
  (form.active_record as Record).set_value('title', 'From the calendar');
  await form.default_save_action!.execute();
  await until(() => list.data.records.some(row => row.get_value('title') === 'From the calendar'));
});

test("unknown or broken tiles leave the others usable, and tiles with each other's ids keep apart", async () => {
  const list = { id: 40, type: 'list', model: 'task', title: 'Tasks' };
  // The ids cross on purpose: widget 40 shows view 20, and widget 20 shows view 40. A lookup that
  // mixes up widget ids and view ids would swap the two models.
  const sales = { ...list, id: 20, model: 'sale' };
  const board = await open_board([
    { id: 1, type: 'hologram', name: 'News' },
    { id: 40, type: 'view', colspan: '3', height: '0.5', widget_view: sales },
    { id: 20, type: 'view', widget_view: list },
  ]);
  const models = () => board.view_widgets.map(({ screen }) => screen && screen.model);
  expect(models()).toEqual(['sale', 'task']);
  // Sizes sent as text become numbers, so `'3'` gives 3 and `'0.5'` gives 0.5. Without them, a
  // view tile gets a colspan of 4 and a height of 0.4, while the unknown type has no colspan.
  expect(board.widgets.map(({ colspan, height }) => [colspan, height])).toEqual([
    [false, 0.4],
    [3, 0.5],
    [4, 0.4],
  ]);
  const [first] = board.widgets.slice(1);
  // Widget id 40 is used again, now for tasks instead of sales. `createWidgets` empties the group
  // first; otherwise the new tile could be given the old sales screen.
  board.createWidgets([{ id: 40, type: 'view', widget_view: list }]);
  expect(board.widgets[0]!.screen).not.toBe(first!.screen);
  expect(board.widgets[0]!.screen && board.widgets[0]!.screen.model).toBe('task');

  // Makes every view tile fail while it is being built. `create_widget` catches the error and puts
  // a plain `BoardWidget` in its place, which keeps its name but has no screen.
  board.child_screens.addScreen = () => {
    throw new Error('This view needs a newer app');
  };
  board.createWidgets([
    { id: 1, type: 'view', name: 'Newer', widget_view: list },
    { id: 2, type: 'action' },
  ]);
  expect(board.widgets.map(({ name, screen }) => [name, screen])).toEqual([
    ['Newer', ''],
    [undefined, ''],
  ]);
});

test('a board waits for its default filter values, and loads its tiles again after a failure', async () => {
  server.world.faults.add({ path: '/view/widgets', status: 500, times: 1 });
  const board = await add_board(73);
  await until(() => board.load_failed);
  await board.retry_load();
  await tiles(board);
  // The tiles are loaded but none has searched: `do_search` returned early to wait for the filter
  // bar. Searching at once would load unfiltered rows, only to replace them a moment later.
  expect([board.load_failed, board.awaits_filters, searches(20)]).toEqual([false, true, []]);
  if (board.filters) board.filters.search_defaults();
  await until(() => searches(20).length === 1);
  expect([board.awaits_filters, board.current_search]).toEqual([false, [['state', 'in', ['confirmed']]]]);

  // Default values only apply once: a filter that the user removes stays away.
  const bar = board.filters as Filters;
  const said = () => bar.sent.map(part => [part.label, bar.sent_text(part)]);
  expect(said()).toEqual([['State', 'Confirmed']]);
  // A typed value only applies after a search.
  const [{ row }] = bar.sent as [SentFilter];
  // Changes the value in the bar without searching. The old text "Confirmed" would no longer match
  // the input, and "Draft" isn't applied yet, so the text is empty.
  (row.field as Field).set_value(['draft'], bar.record);
  expect(said()).toEqual([['State', '']]);
  bar.remove_sent(bar.sent[0]!);
  await until(() => searches(20).length === 2);
  expect([board.awaits_filters, board.current_search, bar.sent, bar.some_applied]).toEqual([
    false,
    [],
    [],
    false,
  ]);
  // `has_opened` survives a reload, so the board neither waits for the bar nor brings back the
  // default that the user removed. The third request goes out by itself.
  await board.reinitialize();
  await tiles(board);
  await until(() => searches(20).length === 3);
  expect(board.awaits_filters).toBe(false);
});

test('a board applies its default filter values while a required filter has none', async () => {
  const { definition } = server.world.designs.edit(73);
  const [state] = definition.default_filters as [FilterDefinition];
  // Adds a required filter without a value beside the one that has a default. The empty filter
  // must not hold back the default of the other.
  definition.default_filters = [state, { ...state, filter_id: 999, required: true, default_value: null }];
  const board = await add_board(73);
  await until(() => board.awaits_filters);
  if (board.filters) board.filters.search_defaults();
  await until(() => searches(20).length === 1);
  expect(board.current_search).toEqual([['state', 'in', ['confirmed']]]);
});

// The field's own format gives "€ " and two decimals, and a tile's `prefix` replaces that symbol.
// Invalid decimals fall back to the field's, so 1 shows as "€ 1.00". A count is no amount, so 0
// stays a bare "0". The prefix goes before the sign, as in "$-2.5M", and is left out for text and
// empty values.
test.each<[string, object, unknown, string]>([
  ['the decimals of its field', {}, 234.5, '€ 234.50'],
  ['a count', { indicator_metric: 'count' }, 0, '0'],
  ['decimals of its own', { decimals: 1, prefix: '$', suffix: ' net' }, '1234.5', '$1,234.5 net'],
  ['no valid decimals', { decimals: -1 }, 1, '€ 1.00'],
  ['compact numbers', { compact_numbers: true, prefix: '$' }, -2_500_000, '$-2.5M'],
  ['a text that is no number', { prefix: '$' }, 'many', 'many'],
  ['an empty value', { prefix: '$' }, null, ''],
])('an indicator shows %s', async (_case, members, value, shown) => {
  const definition = { id: 5, type: 'indicator', metric_key: 'total', indicator_field: 'total', ...members };
  const sales = { id: 20, type: 'list', model: 'sale' };
  const board = await open_board([{ ...definition, widget_view: sales }]);
  const widget = board.widgets[0] as IndicatorWidget;
  await until(() => !widget.loading);
  // Puts the value straight into the loaded record, so the case depends only on the formatting and
  // not on the server's total.
  if (widget.screen) widget.screen.data.records[0]!.store({ total: value });
  expect(widget.display_content).toBe(shown);
});

test('the token of an embedded dashboard is reused until it expires', async () => {
  const board = await open_board([{ id: 1, type: 'superset_dashboard', superset_dashboard_uuid: 'a' }]);
  const widget = board.widgets[0] as SupersetDashboardWidget;
  // Builds a token of three parts joined by dots, with the expiry in the middle one as base64
  // JSON. `exp` counts seconds, hence the division of `Date.now()` by 1000.
  const token = (seconds: number) =>
    `x.${btoa(JSON.stringify({ exp: Math.floor(Date.now() / 1000) + seconds }))}.y`;
  const asked = [];
  // Each round offers a new token and notes whether the widget took it. Five seconds left is too
  // short to reuse, and an unreadable token has no known expiry, so both are replaced. The one
  // with 600 seconds is kept, so the fourth is never fetched.
  for (const given of [token(5), 'unreadable', token(600), 'never asked for']) {
    server.world.faults.clear();
    server.world.faults.add({ path: '/superset/guest_token', status: 200, body: given });
    asked.push((await widget.getGuestToken()) === given);
  }
  expect(asked).toEqual([true, true, true, false]);
});

test('a tile is reported as deleted only when the server has deleted it', async () => {
  const board = await open_board();
  const path = '/view_handler/board/widget/delete';
  const told = () => connection.notifications.snack_queue.some(({ message }) => message === 'Widget Deleted');
  server.world.faults.add({ path, drop: 'before', times: 1 });
  // Calls the step behind the confirmation directly. The lost request gives a `Failure`, and the
  // method returns before it reloads the board or shows the message.
  await board._delete_widget([7001]);
  expect(told()).toBe(false);
  server.world.faults.add({ path, status: 200, body: { done: true }, times: 1 });
  await board._delete_widget([7001]);
  expect(told()).toBe(true);
  expect(await open_view(connection, 40)).toBeTruthy();
});

test("a tile that can't open offline opens once the network is back", async () => {
  const board = await open_board();
  connection.setOfflineMode(true);
  board.createWidgets([{ id: 1, type: 'view', widget_view: { id: 20, type: 'list', model: 'sale' } }]);
  const [tile] = board.view_widgets;
  // The tile is still listed, because `view_widgets` goes by type and not by whether there is a
  // screen.
  expect(tile!.screen).toBe('');
  connection.setOfflineMode(false);
  // The same tile object gets its screen later; the test doesn't build the tiles again.
  await until(() => tile!.screen && tile!.screen.data.records.length, 'the rows of the tile');
});

test("a dashboard's script reaches the records in its tiles, but not the token of an embedded dashboard", async () => {
  const board = await open_board([
    { id: 1, type: 'view', widget_view: { id: 40, model: 'task', title: 'Tasks', type: 'list' } },
    { id: 2, type: 'superset_dashboard', superset_dashboard_uuid: 'u' },
  ]);
  const [list, embedded] = board.widgets;
  (embedded as SupersetDashboardWidget).set_guest_token('secret');
  // Runs the code as a custom action with the board as its screen, which is how
  // `action.screen.widgets` leads to the tiles.
  const run = (code: string) =>
    new Action({ type: 'custom_frontend_method', custom_frontend_function: code }, board).execute([]);
  expect(await run('return action.screen.widgets[0].screen.data.records.length')).toBe(
    (list!.screen as Screen).data.records.length,
  );
  // The token was set above, so "none" shows that the script is given an empty value for it.
  expect(await run('return action.screen.widgets[1].guest_token || "none"')).toBe('none');
});

test('after a lost answer to a form tile without a data source, the tile beside it shows what was done', async () => {
  const board = await open_board([
    { id: 1, type: 'view', widget_view: { id: 40, model: 'task', title: 'Tasks', type: 'list' } },
    { id: 2, type: 'view', widget_view: { id: 41, title: 'New', type: 'form', data_origin: 'none' } },
  ]);
  const [list, form] = board.view_widgets.map(({ screen }) => screen) as [Screen, Screen];
  // The call is held on the server and its answer is then dropped, which leaves time to add the
  // task that the method would have created.
  const call = server.world.faults.hold({ path: '/actions/custom_action', drop: 'after' });
  const action = new Action({ name: 'enter', type: 'custom_method', custom_method_op: 'POST' }, form);
  (form.active_record as Record).set_value('title', 'Entered');
  const running = action.execute([form.active_record as Record]);
  await call.ready;
  // Copies a task of company 1 without its id, so that the insert gives the copy a new one.
  const { id: _, ...task } = server.world.db.all('task').find(({ company }) => company === 1)!;
  const { id } = server.world.db.insert('task', { ...task, title: 'Entered' });
  call.release();
  expect(await running).toBe(false);
  // The action reports false because its answer was lost, yet the work may have been done. The
  // list therefore has to load again, even though the form has no model that links it to tasks.
  await until(() => list.get_record_by_id(id), 'the new task');
});
