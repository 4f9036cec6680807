/**
 * Measures a list of 10,000 rows with 30 fields: load, select a row, sort, change a cell. The same rows as plain objects
 * are the baseline.
 */
import { autorun } from 'mobx';
import { Connection, ScreenGroup } from '../core';
import type { Json } from '../core/expr/types';
import type { Record } from '../core/records/record/record';
import type { SpreadsheetScreen } from '../core/screens/spreadsheet';
import { NotificationManager } from '../core/session/notices/snacks';
import { median, print } from './common/figures';

const row_count = 10_000;
const types = ['char', 'integer', 'float', 'date', 'boolean', 'selection'];
/**
 * Six types repeat over 30 fields, so each type occurs five times.
 */
const definitions = Array.from({ length: 30 }, (_, at) => {
  const type = types[at % types.length];
  // Only `field_3` carries a condition. It asks for `field_4`, a boolean that is true in every
  // other row, so both outcomes occur.
  const states = at === 3 ? '{"readonly": [["{field_4}", "=", true]]}' : undefined;
  return { id: at + 1, name: `field_${at}`, type, description: `Field ${at}`, visible: true, states };
});

function value_of(type: string, row: number): Json {
  if (type === 'char') return `Text of row ${row}`;
  // 7919 shares no factor with 10,000, so each number from 0 to 9,999 occurs once, in scattered
  // order: 0, 7919, 5838 and so on.
  if (type === 'integer') return (row * 7919) % row_count;
  if (type === 'float') return row * 1.21;
  if (type === 'date') return `2026-0${(row % 9) + 1}-1${row % 10}`;
  if (type === 'boolean') return row % 2 === 0;
  return ['draft', 'confirmed', 'done'][row % 3];
}

/**
 * Kept as text, so that the list and the plain baseline both pay for parsing the same answer.
 */
const answer_text = JSON.stringify(
  Array.from({ length: row_count }, (_, row) => ({
    id: row + 1,
    ...Object.fromEntries(definitions.map(({ name, type }) => [name, value_of(type, row)])),
  })),
);

const connection = new Connection(new NotificationManager());
connection.status = true;
// Answers in memory, so no network time is measured. The rows are parsed anew for each request,
// and no two loads share objects; paths other than these two get an empty list.
connection.dispatch = async (_type, path) => {
  if (path === '/view/fields') return definitions;
  return path === '/data/get' ? JSON.parse(answer_text) : [];
};

async function open_list(): Promise<SpreadsheetScreen> {
  const group = new ScreenGroup(connection);
  return new Promise(resolve => {
    const view = { id: 1, type: 'list', model: 'sale', title: 'Sales' };
    group.addScreen(view, false, {}, {}, true, false, false, true, true, true, screen =>
      resolve(screen as SpreadsheetScreen),
    );
  });
}

/** The median time of the runs, in milliseconds. */
async function timed(work: () => unknown, runs = 15): Promise<number> {
  const times: number[] = [];
  // Runs follow one another, each awaited, so work that returns a promise is timed until it
  // settles.
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return median(times);
}

/**
 * Holds on to what was made; otherwise the second collection could free it before the heap is
 * read.
 */
const kept: unknown[] = [];
async function megabytes_of(make: () => unknown): Promise<number> {
  // Garbage of the previous measurement must not count.
  await new Promise(resolve => setTimeout(resolve, 50));
  // `gc` exists only when Node.js is started with `--expose-gc`.
  globalThis.gc?.();
  const before = process.memoryUsage().heapUsed;
  kept.push(await make());
  globalThis.gc?.();
  return (process.memoryUsage().heapUsed - before) / 2 ** 20;
}

const parsing = await timed(() => JSON.parse(answer_text));
const list = await open_list();
/** `do_search` resolves when the search has begun, so the rows are awaited apart. */
const search = async () => {
  await list.do_search();
  await list.running_search;
};
const loading = await timed(search);
print('plain objects: JSON.parse', parsing);
print('list: parse and load', loading);
print('list / plain objects (aim: below 5)', loading / parsing, '×');
if (globalThis.gc) {
  print('plain objects: memory', await megabytes_of(() => JSON.parse(answer_text)), 'MB');
  print('list: memory', await megabytes_of(open_list), 'MB');
}

const { fields, data } = list;
let cells = 0;
/**
 * Each cell gets its own autorun, so MobX repeats only the cells that read a changed value. An
 * autorun also runs at once, which makes the first drawing count in `cells`. The result is one
 * stop function for each field.
 */
const draw = (row: Record) =>
  fields.map(field =>
    autorun(() => {
      cells++;
      field.get_state_attrs(row);
      field.get_string_value(row);
    }),
  );
/**
 * The first run draws rows 0 to 29, the next 30 to 59. After 15 runs 450 rows are drawn, and their
 * 13,500 autoruns stay active during the measurements that follow.
 */
let rows_drawn = 0;
const stops: (() => void)[] = [];
// Each run draws the next 30 rows, as scrolling does.
const draw_rows = () => stops.push(...data.records.slice(rows_drawn, (rows_drawn += 30)).flatMap(draw));
print('draw 30 rows, each cell on its own', await timed(draw_rows));
/**
 * One of the first 30 rows, so its cells are already being watched when its value changes below.
 */
const drawn = data.records[7];

let at = 0;
// Steps of 97 select another row in each run: 97, 194, up to 1455.
print('select a row', await timed(() => list.set_selected_record([data.records[(at += 97) % row_count]])));
print(
  'sort by a column: the server answers all rows anew',
  await timed(() => list.set_order('field_1', undefined, false).then(search)),
);
// Drops the count of the drawing so far, so that only the changes below are counted.
cells = 0;
const runs = 15;
// `at` grows with each run, so the typed text is new each time and the value really changes.
print('change one cell', await timed(() => drawn.set_value('field_0', `Typed ${at++}`), runs));
// 15 cells drawn over 15 changes would print 1, meaning that only the changed cell was drawn
// again.
print('cells drawn again for it', cells / runs, '');
for (const stop of stops) stop();
