/*
 * Checks how actions and saves behave when many records are chosen, answers are slow or lost, or a
 * chosen row has been deleted on the server. The first two tests open a list, then swap in a slow
 * fetch with a fake clock, and step that clock until the action ends. The others work on the
 * database of the test server directly: they remove a row behind the list's back, run the action,
 * then look at the messages, the requests sent and the rows left.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Values } from '../../../devserver/http';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { messages } from '../record/testing';
import type { ActionDefinition } from '../types';
import { Action } from './action';

with_server();
// The slow server replaces the timers and fetch globally. Left in place, they would stop the clock
// for the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const movements = 50;
/** Browsers open only so many connections at once. Other requests wait, and their time limit is running. */
const connections = 6;

/** A server that takes a second for each answer, with a fast clock. `loses` tells which saves get no answer. */
function slow_server(loses: (count: number) => boolean = () => false) {
  const saved: string[] = [];
  const marked: number[][] = [];
  // A count of free slots. With seven requests at once, six take a slot and the seventh waits in
  // `line`, so its answer comes after about two seconds, not one.
  let free = connections;
  const line: (() => void)[] = [];
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.stubGlobal('fetch', async (address: string, { body, signal }: RequestInit) => {
    if (!body) return Response.json([]);
    if (!free) await new Promise<void>(resolve => line.push(resolve));
    else free--;
    const { values } = JSON.parse(String(body));
    const is_save = address.endsWith('/data/save');
    // A request given up while it waited in line leaves no trace, as if it had never been sent.
    // One given up during its second is already recorded, though its sender sees a failure.
    if (!signal?.aborted) {
      if (is_save) saved.push(...Object.keys(values));
      else marked.push(values.ids);
      await new Promise(resolve => setTimeout(resolve, 1000));
    }
    // The slot passes straight to the next in line, so `free` rises only when nobody waits.
    const next = line.shift();
    if (next) next();
    else free++;
    // The count is taken when the answer is due, so it includes saves recorded since this one
    // began.
    if (signal?.aborted || (is_save && loses(saved.length))) throw new TypeError('Failed to fetch');
    return Response.json(is_save ? values : []);
  });
  return { saved, marked };
}

async function run(action: Action) {
  let result: unknown;
  const running = action.execute().then(answer => {
    // An action may end without a value. It becomes false here, because undefined means that it
    // still runs.
    result = answer ?? false;
  });
  const told = new Set<string>();
  while (result === undefined) {
    // Nothing moves the fake clock but this step. Messages are gathered after each second, since
    // progress may be gone by the end.
    await vi.advanceTimersByTimeAsync(1000);
    for (const message of messages()) told.add(message);
  }
  await running;
  return { result, told: [...told] };
}

/**
 * Call this before `slow_server`, which answers requests without a body with an empty list.
 */
async function choose(count: number) {
  const list = await open_view<SpreadsheetScreen>(connection, movements);
  const chosen = list.data.records.slice(0, count);
  list.set_selected_record(chosen);
  const mark = list.actions.find(({ name }) => name === 'check') as Action;
  return { mark, ids: chosen.map(({ id }) => id) };
}

test('an action on hundreds of records works with a slow server and shows its progress', async () => {
  const { mark, ids } = await choose(420);
  const { saved, marked } = slow_server();
  const { result, told } = await run(mark);
  expect([result && (result as []).length, saved.length, marked]).toEqual([420, 420, [ids]]);
  expect(told).toContain('Saving: 210 of 420');
});

test('after a failure half way, only the unsaved records are sent again, and the action runs once', async () => {
  const { mark, ids } = await choose(420);
  let is_lost = true;
  const { saved, marked } = slow_server(count => is_lost && count > 200);
  const { result, told } = await run(mark);
  expect([result, marked]).toEqual([false, []]);
  expect(told).toContainEqual(expect.stringMatching(/Can't reach the server/));
  // Losses start above 200, so a run that went on regardless would come close to 420.
  expect(saved.length).toBeLessThan(210);

  is_lost = false;
  // Stops short of 200: a save recorded just below the limit can still lose its answer.
  const first = new Set(saved.slice(0, 196));
  const second = saved.length;
  await run(mark);
  expect(saved.slice(second).filter(id => first.has(id))).toEqual([]);
  // Lost saves may be sent twice, so distinct ids are counted. The sort is numeric, as the default
  // would put 10 before 9.
  expect([new Set(saved).size, marked.map(each => [...each].sort((a, b) => a - b))]).toEqual([420, [ids]]);
});

test.each([
  ['one model', movements, 'check', 'movement', (row: Values) => row.checked],
  ['which another page is shown', movements, 'check', 'movement', (row: Values) => row.checked],
  ['several', 43, 'put_off', 'sale', (row: Values) => row.date !== '2026-03-10'],
])(
  'an action leaves out a row that a colleague has deleted, and says so, in a list of %s',
  async (of, view, name, model, is_done) => {
    const { db } = server.world;
    // Resets the rows, so that `is_done` can hold only through the action.
    for (const row of db.all(model)) Object.assign(row, { checked: false, date: '2026-03-10' });
    const list = await open_view<SpreadsheetScreen>(connection, view, [], {
      pagination_enabled: true,
      default_page_size: 50,
    });
    // A list of several models names the model in the row and keeps the record's own id in
    // `real_id`. Other rows fall back to `model` and `row.id`.
    const chosen = list.data.records.filter(row => (row.get_value('model') ?? model) === model).slice(0, 9);
    list.set_selected_record(chosen);
    // The rows were chosen before this, so the action has to work on records of a page no longer
    // shown.
    if (of.includes('page')) await list.data.nextPage();
    const action = list.actions.find(each => each.name === name) as Action;
    const [gone, ...others] = chosen.map(row => Number(row.get_value('real_id') ?? row.id));
    db.remove(model, gone!);
    expect(await action.execute()).toBeTruthy();
    expect(messages()).toContain(
      `Left out, because it was deleted meanwhile: ${chosen[0]!.get_value('rec_name')}`,
    );
    expect(others.every(id => is_done(db.get(model, id)!))).toBe(true);
    // Nine rows saved one by one, plus a single repeat, would already make ten.
    expect(server.world.requests.filter(({ path }) => path === '/data/save').length).toBeLessThan(10);
  },
);

test('an edited row that a colleague has deleted leaves the list, also after a lost save', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, movements);
  const [row] = list.data.records;
  list.get_field_by_name('reference')!.set_value('Changed', row!);
  server.world.faults.add({ path: '/data/save', drop: 'before', times: 1 });
  const save = list.default_save_action!;
  expect(await save.execute([row!])).toBe(false);
  server.world.db.remove('movement', row!.id);
  // Takes the row from the list again, as the list may hold another object for it by now.
  expect(await save.execute([list.data.records[0]!])).toBe(false);
  await until(() => list.data.records.every(({ id }) => id !== row!.id), 'the list without the row');
});

test.each<[string, ActionDefinition]>([
  ['a deletion', { type: 'delete_record' }],
  ['a method with values', { type: 'custom_method', custom_method_op: 'POST', multiple_records: true }],
])('%s leaves out a row that a colleague has deleted', async (_case, definition) => {
  const list = await open_view<SpreadsheetScreen>(connection, movements);
  const chosen = list.data.records.slice(0, 3);
  list.set_selected_record(chosen);
  const { id } = list.actions.find(({ name }) => name === 'check')!;
  server.world.db.remove('movement', chosen[0]!.id);
  const path = definition.type === 'delete_record' ? '/data/delete' : '/actions/custom_action';
  // The fault strikes once, so the two requests counted below are the refused one and its repeat.
  server.world.faults.add({ path, error: 'One of them has been deleted', times: 1 });
  const action = new Action({ id, name: 'it', multiple_records: true, ...definition }, list);
  expect(await action.execute()).toBeTruthy();
  expect(messages()).toContain(
    `Left out, because it was deleted meanwhile: ${chosen[0]!.get_value('rec_name')}`,
  );
  expect(server.world.requests.filter(each => each.path === path)).toHaveLength(2);
  expect(list.selected_records).toEqual([]);
});
