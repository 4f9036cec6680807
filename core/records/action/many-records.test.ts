import { afterEach, expect, test, vi } from 'vitest';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { messages } from '../record/testing';
import type { Action } from './action';

with_server();
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const movements = 50;
/** As browsers have it: the others wait in line, with their time running. */
const connections = 6;

/** A server that takes a second for each answer, on a clock that runs ahead. `loses` says which save gets none. */
function slow_server(loses: (count: number) => boolean = () => false) {
  const saved: string[] = [];
  const marked: number[][] = [];
  let free = connections;
  const line: (() => void)[] = [];
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.stubGlobal('fetch', async (address: string, { body, signal }: RequestInit) => {
    if (!body) return Response.json([]);
    if (!free) await new Promise<void>(resolve => line.push(resolve));
    else free--;
    const { values } = JSON.parse(String(body));
    const is_save = address.endsWith('/data/save');
    if (!signal?.aborted) {
      if (is_save) saved.push(...Object.keys(values));
      else marked.push(values.ids);
      await new Promise(resolve => setTimeout(resolve, 1000));
    }
    const next = line.shift();
    if (next) next();
    else free++;
    if (signal?.aborted || (is_save && loses(saved.length))) throw new TypeError('Failed to fetch');
    return Response.json(is_save ? values : []);
  });
  return { saved, marked };
}

async function run(action: Action) {
  let result: unknown;
  const running = action.execute().then(answer => {
    result = answer ?? false;
  });
  const told = new Set<string>();
  while (result === undefined) {
    await vi.advanceTimersByTimeAsync(1000);
    for (const message of messages()) told.add(message);
  }
  await running;
  return { result, told: [...told] };
}

async function choose(count: number) {
  const list = await open_view<SpreadsheetScreen>(connection, movements);
  const chosen = list.data.records.slice(0, count);
  list.set_selected_record(chosen);
  const mark = list.actions.find(({ name }) => name === 'check') as Action;
  return { mark, ids: chosen.map(({ id }) => id) };
}

test('an action on hundreds of records reaches a slow server, and people see how far it is', async () => {
  const { mark, ids } = await choose(420);
  const { saved, marked } = slow_server();
  const { result, told } = await run(mark);
  expect([result && (result as []).length, saved.length, marked]).toEqual([420, 420, [ids]]);
  expect(told).toContain('Saving: 210 of 420');
});

test('after a failure half way only what was not saved is sent again, and the action runs once', async () => {
  const { mark, ids } = await choose(420);
  let is_lost = true;
  const { saved, marked } = slow_server(count => is_lost && count > 200);
  const { result, told } = await run(mark);
  expect([result, marked]).toEqual([false, []]);
  expect(told).toContainEqual(expect.stringMatching(/Can't reach the server/));
  expect(saved.length).toBeLessThan(210);

  is_lost = false;
  const first = new Set(saved.slice(0, 196));
  const second = saved.length;
  await run(mark);
  expect(saved.slice(second).filter(id => first.has(id))).toEqual([]);
  expect([new Set(saved).size, marked.map(each => [...each].sort((a, b) => a - b))]).toEqual([420, [ids]]);
});

test('what a colleague has deleted leaves the selection: the others get the action by the next press', async () => {
  const { mark, ids } = await choose(30);
  const { db } = server.world;
  const [first, gone, ...others] = ids;
  const { reference } = db.get('movement', gone!)!;
  db.remove('movement', gone!);
  expect(await mark.execute()).toBe(false);
  await until(() => messages().some(message => message.includes(reference)), 'its name');
  expect(await mark.execute()).toBeTruthy();
  expect([first!, ...others].every(id => db.get('movement', id)!.checked)).toBe(true);
});
