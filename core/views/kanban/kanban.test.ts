/*
 * Drives a board through the shared `connection` and compares what it shows with the rows in the
 * test server's database. A typical test opens a view, calls methods of the screen, and looks up
 * columns and cards by value or id, because a reload can replace the objects. Entries in
 * `server.world.faults` refuse, drop, delay or hold requests, to test what the board shows before
 * an answer comes and after one is lost. Checks that follow a call without `await` are about the
 * immediate display, and those after `until` are about work that goes on in the background.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { Record } from '../../records/record/record';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import type { MaybeSearch } from '../../screens/types';
import { snack_texts } from '../../session/testing';
import { reordered } from './columns';
import type { KanbanScreen } from './kanban';
import type { KanbanColumn } from './types';

with_server();

/**
 * Ids of three views. `tasks` has fixed columns for the field `state`, `people` makes a column for
 * each group of `assignee`, and `sales` moves its cards by workflow transitions.
 */
const [tasks, people, sales] = [46, 47, 26];
/** Opens a board, and waits for the numbers of cards, which come last. */
async function open_kanban(view_id = tasks, search?: MaybeSearch): Promise<KanbanScreen> {
  const kanban = await open_view<KanbanScreen>(connection, view_id, search);
  // `every` is true for an empty list, so a board without columns passes at once.
  await until(() => kanban.columns.every(({ data }) => data.count >= data.records.length));
  return kanban;
}
/**
 * Looks the column up at each call, since the board replaces its list of columns. A value without
 * a column gives undefined despite the `!`, and the test then fails at `.data`.
 */
const column = (kanban: KanbanScreen, value: unknown) =>
  kanban.columns.find(({ descriptor }) => descriptor.value === value)!;
const ids = (kanban: KanbanScreen, value: unknown) => column(kanban, value).data.records.map(({ id }) => id);
const requests = (path: string) => server.world.requests.filter(request => request.path === path);
/**
 * Reads the row in the database, not the card, so it tells what the server has really stored.
 */
const state_of = (card: Record, model = 'task') => server.world.db.get(model, card.id)!.state;

test('each column shows its own cards, also under a search with an "OR"', async () => {
  // A column's own condition must not be appended to this list. It would become a third
  // alternative there, and the column would show cards of other states.
  const search: any = ['OR', ['assignee', '=', 2], ['assignee', '=', 3]];
  const kanban = await open_kanban(tasks, { current_search: search });
  for (const { descriptor, data } of kanban.columns) {
    const states = new Set(data.records.map(card => card.get_value('state')));
    // This also fails for an empty column, whose set has no value at all.
    expect([...states]).toEqual([descriptor.value]);
    const wanted = server.world.db
      .all('task')
      .filter(({ state, assignee }) => state === descriptor.value && [2, 3].includes(assignee));
    // `count` is compared with all matching rows of the database, not with the cards that are
    // loaded so far.
    expect(data.count).toBe(wanted.length);
  }
});

test('a card moves to the chosen place in another column, and its field changes', async () => {
  const kanban = await open_kanban();
  const [open, blocked] = [column(kanban, 'open'), column(kanban, 'blocked')];
  const card = open.data.records[1]!;
  const [above, below] = ids(kanban, 'blocked');
  // Not awaited yet: the next line checks that the card shows in its new place before the server
  // has answered.
  const moving = kanban.moveCard(card, open, blocked, 1);
  expect(ids(kanban, 'blocked').slice(0, 3)).toEqual([above, card.id, below]);
  expect(await moving).toBe(true);
  expect(state_of(card)).toBe('blocked');
  expect(ids(kanban, 'blocked').slice(0, 3)).toEqual([above, card.id, below]);
  // The reload after the move may have put another record in the place of `card`, so it is looked
  // up by id. Nothing may be left to save.
  expect(kanban.get_record_by_id(card.id)!._changed).toEqual({});
  // A move within the same column needs a place.
  expect(await kanban.moveCard(kanban.get_record_by_id(card.id)!, blocked, blocked)).toBe(false);
  // The index counts the cards as they were before the move. The card is at 1, so 3 means before
  // the fourth card; once the card is taken out, that is place 2.
  await kanban.moveCard(kanban.get_record_by_id(card.id)!, blocked, blocked, 3);
  expect(ids(kanban, 'blocked').slice(0, 3)).toEqual([above, below, card.id]);
});

test("a refused card returns to its place, even if the columns can't be read", async () => {
  const kanban = await open_kanban();
  const former = [ids(kanban, 'open'), ids(kanban, 'done')];
  const card = column(kanban, 'open').data.records[2]!;
  // A function, so that each move starts from the card and columns as the board has them at that
  // time.
  const move = () =>
    kanban.moveCard(kanban.get_record_by_id(card.id)!, column(kanban, 'open'), column(kanban, 'done'), 0);
  // Only the save is refused. The reload after it works and confirms the former order.
  server.world.faults.add({ path: '/data/save', error: 'Closed', times: 1 });
  await move();
  expect([ids(kanban, 'open'), ids(kanban, 'done')]).toEqual(former);
  // The first message is the error of the save. The second comes from `move_now`, once the
  // reloaded target column turns out to lack the card.
  expect(snack_texts(connection)).toEqual(['Closed', 'The move was undone.']);
  // Now the reload gets no answer either, so only `take_back` can restore the order, with the
  // place that was noted before the move.
  server.world.faults.add({ path: '*', drop: 'before' });
  await move();
  expect([ids(kanban, 'open'), ids(kanban, 'done')]).toEqual(former);
  // The change is taken back, so no message may say that it is kept, and the board must not count
  // as changed.
  expect(snack_texts(connection).join()).not.toContain('kept');
  expect(kanban.is_dirty).toBe(false);
  // The server moves the card, and only its answer is lost.
  server.world.faults.clear();
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await move();
  // `take_back` first returns the card to "open", as the save seems to have failed. The reload
  // then finds it in "done", and there it stays.
  expect([state_of(card), ids(kanban, 'open').includes(card.id)]).toEqual(['done', false]);
  // A place is stored only after a move with the outcome "moved". None of these three moves had
  // it, although each was given index 0.
  expect(requests('/data/reorder')).toEqual([]);
});

test('a moved card takes what the server fills in for its new column, and a refused move takes it back', async () => {
  server.world.designs.edit(tasks).fields.find(({ name }) => name === 'state')!.on_change_method = true;
  const model = server.world.db.model('task')!;
  model.on_change = ({ state }) => ({ title: `Now ${state}` });
  // Runs also when an expectation fails, so the handler can't stay on the model.
  onTestFinished(() => {
    model.on_change = undefined;
  });
  const kanban = await open_kanban();
  // Relies on the configured order of the columns: "open", "blocked", "done".
  const [open, , done] = kanban.columns as [KanbanColumn, KanbanColumn, KanbanColumn];
  const { id } = open.data.records[0]!;
  const title = () => kanban.get_record_by_id(id)!.get_value('title');
  const former = title();
  server.world.faults.add({ path: '/data/save', error: 'Closed', times: 1 });
  // With the reads lost, a reload can't bring the title back. The former title must come from the
  // values that `move_now` copied before the move.
  server.world.faults.add({ path: '/data/get', drop: true });
  await kanban.moveCard(kanban.get_record_by_id(id)!, open, done);
  expect(title()).toBe(former);
  server.world.faults.clear();
  await kanban.moveCard(kanban.get_record_by_id(id)!, open, done);
  // The title that was filled in for the new column is saved together with the state.
  expect(server.world.db.get('task', id)!.title).toBe('Now done');
});

test('a card that is moved again before the server answers ends at its last place', async () => {
  const kanban = await open_kanban();
  const [open, blocked, done] = kanban.columns as [KanbanColumn, KanbanColumn, KanbanColumn];
  const card = open.data.records[0]!;
  // The second call names `blocked` as its source, because the first one has already put the card
  // there when it returns its promise. The second shows the card in `done` at once, and then waits
  // for the first.
  const moves = [kanban.moveCard(card, open, blocked, 0), kanban.moveCard(card, blocked, done, 1)];
  // Checked before any answer has come.
  expect(ids(kanban, 'done')[1]).toBe(card.id);
  expect(await Promise.all(moves)).toEqual([true, true]);
  expect([state_of(card), ids(kanban, 'done')[1]]).toEqual(['done', card.id]);
  expect([...ids(kanban, 'open'), ...ids(kanban, 'blocked')]).not.toContain(card.id);
});

test.each(['blocked', 'done'])(
  'a card that is moved again to "%s" while its column is loading arrives there',
  async to => {
    const kanban = await open_kanban();
    // The first page of "open" is too short to show this card.
    const card = column(kanban, 'blocked').data.records.at(-1)!;
    // The first read takes 50 ms and the following ones 150, so for a while one column has been
    // read again and another is still loading.
    server.world.faults.add({ path: '/data/get', delay: 50, times: 1 });
    server.world.faults.add({ path: '/data/get', delay: 150 });
    // Without an index the card goes to the top of the column, and no place is stored.
    const move = (from: string, next: string) =>
      kanban.moveCard(kanban.get_record_by_id(card.id)!, column(kanban, from), column(kanban, next));
    const first = move('blocked', 'open');
    // The server has the first move, but `first` is still waiting for its reload. The second move
    // therefore goes through `move_again`.
    await until(() => state_of(card) === 'open');
    const second = move('open', to);
    await until(() => !column(kanban, 'blocked').data.loading);
    // In the case of "blocked", the reload answers without the card, since the server has it in
    // "open" by then. The column keeps it because `relocate` has noted it as placed.
    expect(ids(kanban, to)).toContain(card.id);
    await Promise.all([first, second]);
    // The card must be loaded exactly once: neither lost nor left behind in a second column.
    expect([state_of(card), kanban.loaded_records.filter(({ id }) => id === card.id).length]).toEqual([
      to,
      1,
    ]);
  },
);

/**
 * Waits until the form has both its record and its workflow, which the tests use next. It takes
 * the first modal screen, so no other one may be open.
 */
async function question(kanban: KanbanScreen): Promise<Screen> {
  await until(() => kanban.modal_childs.screens.size, 'the question');
  const [form] = kanban.modal_childs.screens.values();
  await until(() => form!.active_record && form!.workflow);
  return form!;
}

test('a card moves after the question of its workflow step is answered', async () => {
  const kanban = await open_kanban(sales);
  const [draft, cancelled] = [column(kanban, 'draft'), column(kanban, 'cancelled')];
  const card = draft.data.records[0]!;
  const targets = (of: Record) => kanban.allowed_target_columns(of).map(({ descriptor }) => descriptor.value);
  // The order is that of the board's columns, because `allowed_columns` filters them by the
  // targets of the transitions.
  expect(targets(card)).toEqual(['checking', 'cancelled']);
  expect(targets(column(kanban, 'confirmed').data.records[0]!)).toEqual(['done', 'cancelled']);
  // No transition leads from "draft" to "done", so the move ends before the card is shown anywhere
  // else.
  expect(await kanban.moveCard(card, draft, column(kanban, 'done'))).toBe(false);

  // This resolves although the card hasn't moved: the server's answer has a next action, so the
  // outcome is "asks" and the card goes back until the question is answered.
  await kanban.moveCard(card, draft, cancelled, 0);
  let form = await question(kanban);
  expect(ids(kanban, 'draft')).toContain(card.id);
  // Holds the request that closes the step, so that the next checks run before the server has
  // dealt with it.
  const cancel = server.world.faults.hold('*/cancel');
  form.back_to_list();
  expect([state_of(card, 'sale'), ids(kanban, 'draft').includes(card.id)]).toEqual(['draft', true]);
  // Until the server has closed the step, it would ask the same one again.
  await cancel.ready;
  cancel.release();

  await kanban.moveCard(kanban.get_record_by_id(card.id)!, draft, cancelled);
  form = await question(kanban);
  (form.active_record as Record).set_value('reason', 'Too late');
  // Answers the question with the first button of the step. Only this moves the card, not the call
  // of `moveCard` above.
  await (form.workflow as any).buttons[0].custom_action.execute();
  expect(state_of(card, 'sale')).toBe('cancelled');
  expect(ids(kanban, 'draft')).not.toContain(card.id);
});

test('a card is locked while its workflow runs, in any column', async () => {
  const kanban = await open_kanban(sales);
  const card = column(kanban, 'draft').data.records.find(({ id }) => id === 1)!;
  await kanban.moveCard(card, column(kanban, 'draft'), column(kanban, 'checking'));
  const moved = kanban.get_record_by_id(1)!;
  expect([ids(kanban, 'checking'), moved._readonly]).toEqual([[1], true]);
  // With an empty list of waits, the card is free again.
  kanban.set_record_workflow_waits(1, []);
  expect(moved._readonly).toBe(false);
  // This workflow began elsewhere.
  server.world.workflows.check(server.world.db.get('sale', 2)!);
  await kanban.do_search();
  // The lock may arrive after the search itself is over, hence the wait.
  await until(() => kanban.get_record_by_id(2)!._readonly);
});

test('each further card shows once, also after a failed page', async () => {
  const kanban = await open_kanban();
  const open = column(kanban, 'open');
  // The same data object must still serve the column after the search below: the last checks read
  // it again.
  const { data } = open;
  const first = ids(kanban, 'open');
  server.world.faults.add({ path: '/data/get', status: 500, times: 1 });
  await kanban.load_more(open);
  // A failed page adds nothing and doesn't count as the last one, so it can be requested again.
  expect([data.records.length, kanban.column_has_more(open)]).toEqual([10, true]);
  // Two calls at the same time share one page: 10 cards become 20, not 30.
  await Promise.all([kanban.load_more(open), kanban.load_more(open)]);
  expect(data.records).toHaveLength(20);
  // A reload drops the requested page and begins again with the first one.
  const page = kanban.load_more(open);
  await Promise.all([kanban.do_search(), page]);
  expect(ids(kanban, 'open')).toEqual(first);
  while (kanban.column_has_more(open)) await kanban.load_more(open);
  const all = server.world.db.all('task').filter(({ state }) => state === 'open');
  // The number of different ids shows that no card is missing, and the length below shows that
  // none is there twice.
  expect(new Set(ids(kanban, 'open')).size).toBe(all.length);
  expect(data.records).toHaveLength(all.length);
});

test('the columns of a read-only board are the groups of the server', async () => {
  const [task] = server.world.db.all('task');
  // A card without an assignee must not add a column: the labels below are those of the employees
  // and no others.
  task!.assignee = null;
  const kanban = await open_kanban(people);
  expect(kanban.group_field).toBe('assignee');
  const employees = server.world.db.all('employee');
  const labels = kanban.columns.map(({ descriptor }) => descriptor.label).sort();
  // Both lists are sorted, as the order of the groups doesn't matter here.
  expect(labels).toEqual(employees.map(row => server.world.db.rec_name('employee', row)).sort());
  for (const { descriptor, data } of kanban.columns)
    expect(data.records.every(card => card.get_value('assignee') === descriptor.value)).toBe(true);
  expect(kanban.allowed_target_columns(kanban.loaded_records[0]!)).toEqual([]);
  expect(kanban.can_add_in_column).toBe(false);
});

test('columns of groups follow each search, and a card that is created in a new group', async () => {
  const [ana, luis, ben] = server.world.db.all('employee');
  // Odd ids go to the first employee and even ids to the second. The third has no card, and so no
  // column yet.
  for (const task of server.world.db.all('task')) task.assignee = task.id % 2 ? ana!.id : luis!.id;
  const kanban = await open_kanban(people);
  const values = () => kanban.columns.map(({ descriptor }) => descriptor.value);
  const shown = [...values()];
  expect([...shown].sort()).toEqual([ana!.id, luis!.id].sort());
  // Swaps the two columns, to see whether the user's order outlasts the next search.
  kanban.reorder_columns(1, 0);
  const kept = kanban.columns[0]!.data;

  const task = server.world.db.get('task', kanban.loaded_records[0]!.id)!;
  task.assignee = ben!.id;
  server.world.db.get('employee', kanban.columns[0]!.descriptor.value as number)!.name = 'A new name';
  await kanban.do_search();
  expect(kanban.columns[0]!.descriptor.label).toContain('A new name');
  // `shown` was noted before the swap, so its reverse is the user's order. The new group comes
  // after it.
  expect([values(), ids(kanban, ben!.id)]).toEqual([[...shown.reverse(), ben!.id], [task.id]]);
  // A group that is found again keeps its data object; only its descriptor is renewed.
  expect(kanban.columns[0]!.data).toBe(kept);

  // If the groups can't be read, the columns stay.
  server.world.faults.add({ path: '/data/get', status: 500, times: 1 });
  await kanban.do_search();
  expect(values()).toHaveLength(3);
  await kanban.do_search({ current_search: [['assignee', '=', ben!.id]] });
  expect(values()).toEqual([ben!.id]);
  // Ana has no column under this search, so the board searches again instead of reloading single
  // columns.
  await kanban._reload_affected(kanban.columns[0], { assignee: ana!.id });
  await kanban.do_search({ current_search: [] });
  expect(values()).toHaveLength(3);
});

test('a card moves even if the cards lack the group field', async () => {
  const view = server.world.designs.view(tasks)!;
  const { fields } = view;
  // Puts the field back after the test, whatever its result.
  onTestFinished(() => void (view.fields = fields));
  view.fields = fields.filter(({ name }) => name !== 'state');
  const kanban = await open_kanban();
  const [open, blocked] = [column(kanban, 'open'), column(kanban, 'blocked')];
  const card = open.data.records[0]!;
  expect(card.get_value('state')).toBe(undefined);
  // The value of the card is undefined, which differs from "open". Only the comparison of record
  // groups shows that this is its own column.
  expect(kanban.can_drop(card, open)).toBe(false);
  await kanban.moveCard(card, open, blocked);
  expect([state_of(card), ids(kanban, 'blocked').includes(card.id)]).toEqual(['blocked', true]);
});

// Each row sets a lock at another level, and each one alone must leave the card without target
// columns.
test.each<[string, (kanban: KanbanScreen, card: Record) => void]>([
  ['board', kanban => kanban.set_readonly(true)],
  ['field', kanban => kanban.get_field_by_name('state')!.set_readonly(true)],
  ['card', (_kanban, card) => card.store({ record_status: '{"_readonly": true}' })],
])('a locked %s keeps the card where it is', async (_case, lock) => {
  const kanban = await open_kanban();
  const [open, done] = [column(kanban, 'open'), column(kanban, 'done')];
  const card = open.data.records[0]!;
  lock(kanban, card);
  card.set_record_status();
  expect(kanban.allowed_target_columns(card)).toEqual([]);
  expect(await kanban.moveCard(card, open, done, 0)).toBe(false);
  expect([ids(kanban, 'open')[0], state_of(card)]).toEqual([card.id, 'open']);
});

test('two quick moves of a card leave a single card', async () => {
  const kanban = await open_kanban();
  const [open, blocked, done] = kanban.columns as [KanbanColumn, KanbanColumn, KanbanColumn];
  const card = open.data.records[0]!;
  // The source of the second move is the column in which the first has just shown the card.
  await Promise.all([kanban.moveCard(card, open, done), kanban.moveCard(card, done, blocked)]);
  expect(state_of(card)).toBe('blocked');
  // Each move reloads its source and target, so the card could otherwise come back in a column
  // that it has left.
  expect(kanban.loaded_records.filter(({ id }) => id === card.id)).toHaveLength(1);
});

/**
 * Like `question`, takes the first modal screen, so the former form must be closed before.
 */
async function opened(kanban: KanbanScreen): Promise<[Screen, Record]> {
  await until(() => kanban.modal_childs.screens.size, 'the form');
  const [form] = kanban.modal_childs.screens.values();
  await until(() => form!.default_save_action && form!.active_record);
  await settled(form!);
  return [form!, form!.active_record as Record];
}

test('a card that is saved in its form shows in its column', async () => {
  const kanban = await open_kanban();
  await kanban.add_in_column(column(kanban, 'blocked'));
  let [form, record] = await opened(kanban);
  // The server's own default is "open".
  await until(() => record.get_value('assignee'));
  expect(record.get_value('state')).toBe('blocked');
  record.set_value('title', 'Made here');
  await form.default_save_action!.execute([record]);
  const made = server.world.db.all('task').at(-1)!;
  expect(made).toMatchObject({ title: 'Made here', state: 'blocked' });
  expect(kanban.modal_childs.screens.size).toBe(0);

  const card = column(kanban, 'open').data.records[0]!;
  await kanban.open_card(card);
  [form, record] = await opened(kanban);
  expect(record.id).toBe(card.id);
  record.set_value('state', 'done');
  await form.default_save_action!.execute([record]);
  // The save doesn't wait for the columns that are read again after it, so the test has to.
  await until(() => !ids(kanban, 'open').includes(card.id));

  const other = column(kanban, 'open').data.records[0]!;
  await kanban.open_card(other);
  [form] = await opened(kanban);
  // The row disappears while its form is open. Closing the form without a save must still read the
  // column again.
  server.world.db.remove('task', other.id);
  form.back_to_list();
  await until(() => !kanban.get_record_by_id(other.id));
});

test('a card that was changed by its form is read again once the server answers', async () => {
  const kanban = await open_kanban();
  const { id } = column(kanban, 'open').data.records[0]!;
  // The form repeats its first request, which gets lost.
  server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
  await kanban.open_card(kanban.get_record_by_id(id)!);
  const [form] = await opened(kanban);
  server.world.db.get('task', id)!.title = 'By a button';
  server.world.faults.add({ path: '/data/get', drop: true });
  // The number of requests so far. More of them and a column that isn't loading mean that a read
  // was tried and has failed.
  const before = requests('/data/get').length;
  form.back_to_list();
  await until(() => requests('/data/get').length > before && !column(kanban, 'open').data.loading);
  server.world.faults.clear();
  // Repeats the lost reads now that they can succeed.
  connection.recovery.read_now();
  await until(() => kanban.get_record_by_id(id)!.get_value('title') === 'By a button');
});

// `to` counts places before the move. From 0 to 1 or from 2 to 3 changes nothing, so there is no
// result. A `to` beyond the end means after the last column, and a `from` outside the list gives
// no result.
test.each<[from: number, to: number, result: string | undefined]>([
  [0, 1, undefined],
  [2, 3, undefined],
  [0, 3, 'bcad'],
  [3, 0, 'dabc'],
  [1, 99, 'acdb'],
  [4, 0, undefined],
])('moves a column from %i to before %i', (from, to, result) => {
  expect(reordered([...'abcd'], from, to)?.join('')).toBe(result);
});

test('the order and colours of columns, and the order of fields, are stored', async () => {
  const kanban = await open_kanban();
  kanban.set_column_color('blocked', '#123456');
  // The colour above was changed in memory only. This call saves the columns, and the colour with
  // them.
  kanban.reorder_columns(2, 0);
  const definition = () => server.world.designs.view(tasks)!.definition;
  await until(() => definition().kanban_columns);
  const saved = definition().kanban.columns.map(({ value, color }: any) => [value, color]);
  expect(saved).toEqual([
    ['done', '#3b7d3b'],
    ['open', '#1f6f78'],
    ['blocked', '#123456'],
  ]);
  // The next user who opens the board sees the same columns.
  await until(() => !connection.full_definitions?.has(String(tasks)));
  const names = () => kanban.visible_fields.map(({ name }) => name);
  const [first, second, third, ...others] = names();
  // Here `to` is the field's final index: the first field ends at 2. For columns, 0 to 2 would
  // mean before the third one, at index 1.
  kanban.move_field({ from: 0, to: 2 });
  expect(names()).toEqual([second, third, first, ...others]);
  await until(() => server.world.designs.view(tasks)!.fields[0]!.name === second);
  expect(snack_texts(connection)).toEqual([]);
});
