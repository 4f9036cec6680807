/** What `bench/scripts.ts` measures, in a process that interprets JavaScript as phones do. */
import { Connection, ScreenGroup } from '../../core';
import { compile_script } from '../../core/expr/scripts';
import { limits } from '../../core/expr/scripts/realm';
import type { Screen } from '../../core/screens/screen/screen';
import { NotificationManager } from '../../core/session/notices/snacks';
import { median, print } from '../common/figures';

// Node's own need WebAssembly, which this process lacks.
Object.assign(globalThis, { Headers: class {}, Response: class {} });
// Set before anything is compiled or run, so it holds for each measurement below.
limits.time = 60_000;
/**
 * Names have 9 to 11 characters and quantities cycle from 0 to 8, so the sum checked below depends
 * on both columns.
 */
const rows = Array.from({ length: 500 }, (_, row) => ({ id: row + 1, name: `Product ${row}`, qty: row % 9 }));
const fields = [
  { id: 1, name: 'name', type: 'char', description: 'Name', visible: true },
  { id: 2, name: 'qty', type: 'integer', description: 'Quantity', visible: true },
];

async function open_list(): Promise<Screen> {
  const connection = new Connection(new NotificationManager());
  connection.status = true;
  // Stands in for the server. The rows are cloned because `expected` and the last measurement read
  // the originals, which a screen must not change. Other paths get an empty list.
  connection.dispatch = async (_type, path) => {
    if (path === '/view/fields') return fields;
    return path === '/data/get' ? structuredClone(rows) : [];
  };
  const screen = await new Promise<Screen>(resolve => {
    const view = { id: 1, type: 'list', model: 'sale', title: 'Sales' };
    const group = new ScreenGroup(connection);
    group.addScreen(view, false, {}, {}, true, false, false, true, true, true, resolve);
  });
  await screen.do_search();
  await screen.running_search;
  return screen;
}

/**
 * Runs go one after another, so they don't compete for the processor. The median keeps a single
 * slow run from shifting the figure.
 */
async function timed(what: string, work: (run: number) => Promise<unknown>, runs = 7) {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await work(run);
    times.push(performance.now() - start);
  }
  print(what, median(times));
}

/**
 * The name becomes part of the source, so each name gives a different script text.
 */
const change_script = (name: string) => `
  if (value && record.get_value('${name}') !== value) {
    record.set_value('total', record.get_value('qty') * record.get_value('price'));
  }`;
const check = (name: string) => compile_script(change_script(name), ['{ value, record }']).check();

// Has one run, as a second would no longer be the first.
await timed('the first script of the app is checked', () => check('first'), 1);
// Seven runs of 10 names, `field_0_0` to `field_6_9`, give 70 different texts, so no run repeats a
// script.
await timed('a form with 10 scripts opens', run =>
  Promise.all(Array.from({ length: 10 }, (_, field) => check(`field_${run}_${field}`))),
);
await timed('a script runs for the first time', async run => {
  await compile_script(`return ${run}`, []).run();
});

const { records } = (await open_list()).data;
/**
 * Row 0 adds 9 * 0 = 0 and row 1 adds 9 * 1 = 9. A script that reads wrong values therefore stops
 * the benchmark instead of printing a figure.
 */
const expected = rows.reduce((sum, { name, qty }) => sum + name.length * qty, 0);
async function reads(text: string, given: unknown) {
  const script = compile_script(`let sum = 0; for (const row of rows) ${text} return sum;`, ['rows']);
  const sum = await script.run(given);
  if (sum !== expected) throw new Error(`The script has read ${sum}, not ${expected}`);
}
await timed('a script reads two values from each of 500 rows', () =>
  reads("sum += row.get_value('name').length * row.get_value('qty');", records),
);
// Does the same sum without `get_value`, for comparison with the records above.
await timed('a script reads two members of 500 plain rows', () =>
  reads('sum += row.name.length * row.qty;', rows),
);
