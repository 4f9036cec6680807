/**
 * 10,000 rows of 30 fields in one list: load them, select one, sort, change one cell. Printed beside the same
 * rows as plain objects, which is the least that any client pays.
 */
import { autorun } from 'mobx';
import '../core';
import type { Json } from '../core/expr/types';
import { createField } from '../core/fields/create-field';
import type { Field } from '../core/fields/field/field';
import { RecordGroup } from '../core/records/record-group';

const row_count = 10_000;
const types = ['char', 'integer', 'float', 'date', 'boolean', 'selection'];
const definitions = Array.from({ length: 30 }, (_, at) => {
  const type = types[at % types.length];
  const states = at === 3 ? '{"readonly": [["{field_4}", "=", true]]}' : undefined;
  return { id: at + 1, name: `field_${at}`, type, description: `Field ${at}`, visible: true, states };
});

function value_of(type: string, row: number): Json {
  if (type === 'char') return `Text of row ${row}`;
  if (type === 'integer') return (row * 7919) % row_count;
  if (type === 'float') return row * 1.21;
  if (type === 'date') return `2026-0${(row % 9) + 1}-1${row % 10}`;
  if (type === 'boolean') return row % 2 === 0;
  return ['draft', 'confirmed', 'done'][row % 3];
}

const answer_text = JSON.stringify(
  Array.from({ length: row_count }, (_, row) => ({
    id: row + 1,
    ...Object.fromEntries(definitions.map(({ name, type }) => [name, value_of(type, row)])),
  })),
);

function make_list(): RecordGroup {
  const connection: Json = {
    status: true,
    notifications: { addSnack() {} },
    dispatch: async () => JSON.parse(answer_text),
  };
  const screen: Json = {
    id: 1,
    type: 'list',
    model: 'sale',
    connection,
    active_record: false,
    get_search_args: () => ({ search: [], order: [] }),
    set_active_record(record: Json) {
      screen.active_record = record;
    },
  };
  screen.fields = definitions.map(definition => createField(definition, screen));
  return new RecordGroup(connection, {}, screen);
}

/** The middle one of some runs, in milliseconds. */
async function timed(work: () => unknown, runs = 15): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((one, other) => one - other)[runs >> 1];
}

async function megabytes_of(make: () => unknown): Promise<number> {
  globalThis.gc?.();
  const before = process.memoryUsage().heapUsed;
  const kept = await make();
  globalThis.gc?.();
  const used = (process.memoryUsage().heapUsed - before) / 2 ** 20;
  return kept ? used : 0;
}

const print = (what: string, took: number, unit = 'ms') =>
  console.log(`${what.padEnd(52)} ${took.toFixed(took < 1 ? 3 : 1).padStart(9)} ${unit}`);

const parsing = await timed(() => JSON.parse(answer_text));
const loading = await timed(async () => {
  await make_list().loadData();
});
print('plain objects: JSON.parse', parsing);
print('list: parse and load', loading);
print('list / plain objects (aim: below 5)', loading / parsing, '×');
if (globalThis.gc) {
  print('plain objects: memory', await megabytes_of(() => JSON.parse(answer_text)), 'MB');
  const load = async () => {
    const list = make_list();
    await list.loadData();
    return list;
  };
  print('list: memory', await megabytes_of(load), 'MB');
}

const list = make_list();
await list.loadData();
const { fields } = list.screen;
const drawn = list.records.slice(0, 30);
const draw = (field: Field, row: number) => {
  field.get_state_attrs(drawn[row]);
  return field.get_string_value(drawn[row]);
};
let cells = 0;
const drawing = performance.now();
const stops = drawn.flatMap((_, row) =>
  fields.map(field =>
    autorun(() => {
      cells++;
      draw(field, row);
    }),
  ),
);
print('draw 30 rows, each cell on its own', performance.now() - drawing);

let at = 0;
print('select a row', await timed(() => list.screen.set_active_record(list.records[(at += 97) % row_count])));
print(
  'sort by a column',
  await timed(() => {
    const name = `field_${at++ % 2 ? 1 : 2}`;
    list.records = [...list.records].sort((one, other) => one.get_value(name) - other.get_value(name));
  }),
);
cells = 0;
const runs = 15;
print('change one cell', await timed(() => drawn[7].set_value('field_0', `Typed ${at++}`), runs));
print('cells drawn again for it', cells / runs, '');
for (const stop of stops) stop();
