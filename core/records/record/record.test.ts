/*
 * Drives a record through edits, on-change questions, defaults, saves and reloads, and checks what
 * it keeps, what it sends and what it ignores. The screen from `plain_screen` collects requests in
 * `asked` and messages in `snacks`; nothing is answered until a test calls `answer`, so a test
 * decides which reply comes first or late. Order therefore matters throughout: the index into
 * `asked` is the order of sending, and a request that follows from an answer exists only after
 * that answer was awaited. `with_record` adds one record to such a screen, and `with_lines` links
 * a second screen to it whose rows belong to that record.
 */
import { autorun } from 'mobx';
import { expect, test } from 'vitest';
import { createField } from '../../fields/create-field';
import { plain_screen, settled } from '../testing';
import { Record } from './record';
import { map_new_records } from './replacing';

type Json = any;

/** A screen with one record. */
function with_record(values: Json = { id: 3, name: 'Ana' }, members: Json = {}) {
  // `members` configures the screen, for example its fields, type or record style, while `values`
  // fills the record alone.
  const setting = plain_screen(members);
  return { ...setting, record: setting.data.addRecord({ values }) };
}

// An id of 0 counts as missing, just like no id at all. Provisional ids count down within a list,
// here -1 and then -2, while a record built without a list starts at -1 again. The last check
// makes sure that the provisional id is written to a copy and not into the caller's object.
test('a record copies its values, and gets a provisional id if it has none', () => {
  const { data, screen } = plain_screen();
  const given = { id: 0, name: 'Ana' };
  expect([data.addRecord({ values: given }).id, data.addRecord({ values: {} }).id]).toEqual([-1, -2]);
  expect(new Record({}, screen).id).toBe(-1);
  expect(given).toEqual({ id: 0, name: 'Ana' });
});

test('a changed value only updates the components that show it', () => {
  const { record } = with_record();
  const seen: string[] = [];
  const stops = [
    autorun(() => seen.push(`name ${record.get_value('name')}`)),
    autorun(() => seen.push(`price ${record.get_value('price')}`)),
    autorun(() => seen.push(`changed ${Object.keys(record._changed)}`)),
  ];
  // Each autorun has already run once when it was created. Emptying the list leaves just the runs
  // that the edit causes, so a needless run for `price` would show up.
  seen.length = 0;
  record.set_value('name', 'Bea');
  // Sorting keeps the check independent of the order in which the reactions run.
  expect(seen.sort()).toEqual(['changed name', 'name Bea']);
  for (const stop of stops) stop();
});

// A name with a dot at its end, such as `party.`, holds data about the related object of a field.
// Setting it tells the callback, but marks neither the record nor its list as changed.
test('only fields count as changed, but callbacks run for every value', () => {
  const { record, data } = with_record();
  const told: string[][] = [];
  record.set_on_change_callback((_record, names) => told.push(names));
  record.set_value('party.', { rec_name: 'X' });
  expect([record._changed, data._changed]).toEqual([{}, false]);
  record.set_value('name', 'Bea');
  record.set_values({ anything: 1 }, false, true);
  expect(Object.keys(record._changed)).toEqual(['name', 'anything']);
  // Discarding an edit removes the mark without telling the callback: `told` ends with `anything`
  // and has no further entry for `name`.
  record.discard_field_edit('name', 'Ana');
  expect(record._changed.name).toBeUndefined();
  expect(told).toEqual([['party.'], ['name'], ['anything']]);
});

// The second question repeats `name` because the first one is still open, so its answer covers
// both edits. That makes the first answer obsolete, and `Old` must not overwrite `New` although it
// arrives later.
test('a second on-change request includes the fields of the open one, whose answer is ignored', async () => {
  const { record, asked } = with_record();
  void record.server_on_change(['name'], { silent: true });
  void record.server_on_change(['price']);
  expect(asked[1].args.changed_fields).toEqual(['name', 'price']);
  await asked[1].answer({ name: 'New' });
  await asked[0].answer({ name: 'Old' });
  expect(record.get_value('name')).toBe('New');
});

// After a refusal the first edit is asked about alone, then the rest together, and a refused rest
// is divided again. If `name` was accepted, the rest continues with `price` and then `total`. If
// `name` was refused, too, it continues with `total`, and `price` follows only if `total` was
// accepted. An answer of `false` is a refusal, `{}` an acceptance without new values.
test.each([
  [
    'the first one and the others',
    [false, false, false, {}, false],
    ['name price total', 'name', 'price total', 'total', 'price'],
  ],
  ['everything', [false, false, false, false], ['name price total', 'name', 'price total', 'total']],
  [
    'one of the others',
    [false, {}, false, {}, false],
    ['name price total', 'name', 'price total', 'price', 'total'],
  ],
])(
  'a refused question about several edits is divided if the server refuses %s',
  async (_which, answers, expected) => {
    const { record, asked } = with_record();
    const done = record.server_on_change(['name', 'price', 'total'], { silent: true });
    // Each answer has to be awaited before the next one, since the next question is sent in
    // reaction to it.
    for (const [at, answer] of answers.entries()) await asked[at].answer(answer);
    await done;
    expect(asked.map(({ args }: Json) => args.changed_fields.join(' '))).toEqual(expected);
  },
);

// The joint question about `name` and `price` is refused and divided: `name` passes, `price` is
// refused again. Whether the user gets a message depends on the `silent` flags of all the edits
// involved. If a message is due, it appears once, although the server has refused twice, and the
// promise gives `false`.
test.each([
  ['each of them was', true, []],
  ['one of them was not', false, ['Only 50 in stock']],
])('the refusal of several edits is silent if %s made by the app itself', async (_case, silent, expected) => {
  const { record, asked, snacks } = with_record();
  void record.server_on_change(['name'], { silent: true });
  const done = record.server_on_change(['price'], { silent });
  const refusal = { error: 'Only 50 in stock' };
  await asked[1].answer(refusal);
  await asked[2].answer({});
  await asked[3].answer(refusal);
  expect([await done, snacks]).toEqual([silent, expected]);
});

// What counts is whether a field was edited after the question was sent. `name` was part of the
// question and may be corrected by the answer, but `price` was typed afterwards and keeps 12.
test('late answers and defaults do not replace what the user has typed meanwhile', async () => {
  const fields = [
    { name: 'name' },
    { name: 'price', type: 'float' },
    { name: 'total', type: 'float', readonly: true },
  ];
  const { record, asked } = with_record(undefined, { fields });
  void record.server_on_change(['name']);
  record.set_value('price', 12);
  // `price.` describes the related object of the proposed price, so it has to be dropped together
  // with that price. `total` is readonly: it takes the 5, but does not count as changed.
  await asked[0].answer({ price: 1, 'price.': {}, total: 5, name: 'Ana Maria' });
  expect(record._values).toEqual({ id: 3, name: 'Ana Maria', price: 12, total: 5 });
  expect(Object.keys(record._changed)).toEqual(['price', 'name']);

  const blank = plain_screen({ fields });
  // Adding a record without values makes it ask the server for defaults, which is `asked[0]` here.
  // The typed name wins over the default, and the untouched price gets its 3.
  const fresh = blank.data.addRecord();
  fresh.set_value('name', 'Typed');
  await blank.asked[0].answer([{ name: 'Default', price: 3 }]);
  expect(fresh._values).toEqual({ id: -1, name: 'Typed', price: 3 });
});

const product_and_price = [
  { name: 'product', type: 'integer' },
  { name: 'price', type: 'float' },
  { name: 'note' },
];
/**
 * `is_asked` tells whether the step also sends an on-change question; without it the value is
 * typed and the server does not hear of it yet.
 */
type Step = [name: string, value: Json, is_asked?: boolean];

// The order of the edits decides. A price typed after the product was chosen is the user's
// correction, so 80.25 stays; the joint question is then followed by one for each edit, in the
// order of editing. A price typed before the choice is outdated by it, so 92.5 from the joint
// answer is taken at once and no further question follows.
test.each<[string, Step[], Json, number, string[][]]>([
  [
    'typed after the choice of a product stays',
    [
      ['product', 2, true],
      ['price', 80.25, true],
    ],
    { price: 92.5 },
    80.25,
    [['product'], ['product', 'price'], ['product'], ['price']],
  ],
  [
    'that the server is not asked about stays when it answers about another field',
    [
      ['product', 2, true],
      ['price', 80.25],
      ['note', 'x', true],
    ],
    { price: 92.5 },
    80.25,
    [['product'], ['product', 'note'], ['product'], ['note']],
  ],
  [
    'typed before the choice of a product is replaced',
    [
      ['price', 80.25, true],
      ['product', 2, true],
    ],
    { price: 92.5 },
    92.5,
    [['price'], ['price', 'product']],
  ],
])('a price %s', async (_case, steps, of_product, expected, questions) => {
  const { record, asked } = with_record({ id: 3 }, { fields: product_and_price });
  for (const [name, value, is_asked] of steps) {
    record.set_value(name, value);
    if (is_asked) void record.server_on_change([name]);
  }
  // The save starts while questions are still open. It has to wait for them, which is why its
  // request is the last one in `asked`.
  const save = record.save();
  const is_question = ({ path }: Json) => path === '/data/on_change';
  // Answer the oldest question last.
  for (let at = 1; at < asked.filter(is_question).length; at++) {
    const names = asked[at]!.args.changed_fields;
    await asked[at]!.answer(names.includes('product') ? of_product : { amount: 1 });
  }
  // This question was replaced by later ones, so its price of 1 must not show up in the saved
  // values.
  await asked[0]!.answer({ price: 1 });
  expect(asked.filter(is_question).map(({ args }) => args.changed_fields)).toEqual(questions);
  expect(asked.at(-1)!.args.values[3]).toMatchObject({ product: 2, price: expected });
  await asked.at(-1)!.answer({ 3: { id: 3 } });
  await save;
});

test('rows that the server proposes after an earlier edit do not replace what was typed into them since', async () => {
  const { record, asked, lines } = with_lines();
  const row = lines.addRecord({ values: { id: 1, name: 'a', price: 5 } });
  record.set_value('lines_of', 1);
  void record.server_on_change(['party']);
  // The cell is edited between the two questions. The second one asks about `party` and `lines`
  // together, so its answer alone does not tell which edit a proposed price follows from.
  row.set_value('price', 8);
  void record.server_on_change(['lines']);
  const proposed = { lines: [{ id: 1, name: 'by party', price: 6 }] };
  await asked[1]!.answer(proposed);
  expect(asked[2]!.args.changed_fields).toEqual(['party']);
  await asked[2]!.answer(proposed);
  // The rule for single fields holds for each cell of a row, too: the untouched name takes `by
  // party`, while the price typed after the question about the party stays 8 instead of 6.
  expect([row.get_value('name'), row.get_value('price')]).toEqual(['by party', 8]);
});

// `asked[0]` is the request for defaults, still open when the party is chosen. The seller that
// follows from the party has to win over the default `nobody`, but `date`, which the on-change
// answer does not mention, keeps its default.
test('late defaults do not replace values that followed from a choice', async () => {
  const { data, asked } = plain_screen({ fields: [{ name: 'party' }, { name: 'seller' }, { name: 'date' }] });
  const record = data.addRecord();
  record.set_value('party', 'Ana');
  void record.server_on_change(['party']);
  await asked[0]!.answer([{ seller: 'nobody', date: 'today' }]);
  await asked[1]!.answer({ seller: 'Bea' });
  expect(record._values).toMatchObject({ party: 'Ana', seller: 'Bea', date: 'today' });
});

// An error of `retry` stands for an answer that was lost, unlike an error with a text of its own,
// which is a refusal. A lost answer may have contained values that belong into the save, so the
// save gives up once instead of sending incomplete values.
test('a lost on-change answer stops the save once; the next save asks again and then goes on', async () => {
  const { record, asked, snacks } = with_record({ id: 3 }, { fields: product_and_price });
  record.set_value('product', 2);
  void record.server_on_change(['product']);
  const first = record.save();
  await asked[0]!.answer({ error: 'retry' });
  // Still one request: the failed save has neither repeated the question nor sent the record, but
  // it has shown a message.
  expect([await first, asked.length, snacks.length]).toEqual([false, 1, 1]);
  const second = record.save();
  await asked[1]!.answer({ price: 92.5 });
  // The save has repeated the question first, so the price from its answer is sent along with the
  // product.
  expect(asked[2]!.args.values[3]).toEqual({ id: 3, product: 2, price: 92.5 });
  await asked[2]!.answer({ error: 'Not now' });
  await second;

  // If the answer is lost again, the save goes on without it.
  record.set_value('product', 4);
  void record.server_on_change(['product']);
  await asked[3]!.answer({ error: 'retry' });
  // This time the answer was lost before the save began, so the save repeats the question right
  // away. Giving up after a second loss would block saving for as long as the question fails.
  const third = record.save();
  await asked[4]!.answer({ error: 'retry' });
  expect(asked[5]!.path).toBe('/data/save');
  await asked[5]!.answer({ 3: { id: 3 } });
  expect(await third).toBeTruthy();
});

test('a new record gets defaults from the server, its parent, keywords and the context', async () => {
  const parent = plain_screen({ id: 2 });
  parent.screen.active_record = parent.data.addRecord({ values: { id: 9, name: 'Order 9' } });
  // A template fills its field if the server sends nothing or null for it: `order` becomes 9 from
  // the parent's active record. `given` keeps the text of the server although its template would
  // yield `sale`. `gone` and `no_place` point to something that does not exist and stay without a
  // value, so the raw template must not end up in the field.
  const fields = [
    { name: 'order', default_value: '{_parent_record.id}' },
    { name: 'gone', default_value: '{_parent_record.nothing}' },
    { name: 'model', default_value: '{_model}' },
    { name: 'given', default_value: '{_model}' },
    { name: 'place', default_value: '{_screen_context.place}' },
    { name: 'no_place', default_value: '{_screen_context.other}' },
  ];
  const { data, asked } = plain_screen({ fields, parent: parent.screen, context: { place: 'Lima' } });
  const record = data.addRecord();
  // Some servers also name the fields whose defaults come from templates.
  await asked[0].answer([{ given: 'by the server', order: null, model: null, place: null }]);
  expect(record._values).toEqual({ id: -1, given: 'by the server', order: 9, model: 'sale', place: 'Lima' });
  // The record will be saved with its list, although nobody typed into it.
  expect(data._changed).toBe(true);
});

// Every plain object inherits these names from its prototype. A lookup that does not check for own
// properties would find a function there and take it for a value, a style or a state of the field.
test.each(['constructor', 'toString', 'valueOf', 'hasOwnProperty'])(
  'a field may be called "%s"',
  async name => {
    const fields = [{ name, conditional_style: 'x' }, { name: 'other' }];
    const { record, asked } = with_record({ id: 3 }, { fields });
    expect([
      record.get_value(name),
      record.get_style(name),
      record.state_attrs[name]!.get_value().required,
    ]).toEqual([undefined, {}, false]);
    record.get_field(name)!.set_value('Obras Lima', record);
    void record.save();
    expect(asked.at(-1)!.args.values[3]).toEqual({ id: 3, [name]: 'Obras Lima' });
  },
);

// The check runs before anything is sent, so `asked` stays empty. The reason is kept in `_errors`
// under the name of the field; `price` is empty as well, but not required.
test('a missing required value stops the save, and a message names the field', async () => {
  const fields = [
    { name: 'name', required: true },
    { name: 'price', type: 'float' },
  ];
  const { record, asked, snacks } = with_record({ id: 3 }, { fields });
  expect(await record.save()).toBe(false);
  expect([asked.length, snacks, record._errors]).toEqual([
    0,
    ['Please complete the required fields. name'],
    { name: 'required' },
  ]);
});

test('defaults that arrive during the save of a new record do not count as unsaved', () => {
  const { data } = plain_screen();
  const record = data.addRecord({ values: { name: 'New' } });
  record.set_value('name', 'Typed');
  // From here on, `changed_since_sent` starts afresh: the name typed before is part of what was
  // sent. Values taken from the server do not count, but a later edit by `set_value` does, even
  // for the same field.
  record.note_sent();
  record.take_values({ price: 1 });
  expect(record.changed_since_sent()).toEqual([]);
  record.set_value('price', 2);
  expect(record.changed_since_sent()).toEqual(['price']);
});

// The second call joins the save that is already running, and both promises give the same answer.
// Two requests could store the edit twice. `price` was not edited and is not sent; the id always
// has to be there to identify the record.
test('two saves at once send one request, with only the changed values', async () => {
  const { record, asked } = with_record();
  record.set_value('name', 'Bea');
  const saves = [record.save(), record.save()];
  expect(asked.map(({ path, args }) => [path, args])).toEqual([
    ['/data/save', { action_id: undefined, model: 'sale', values: { 3: { id: 3, name: 'Bea' } } }],
  ]);
  await asked[0].answer({ 3: { id: 3 } });
  expect(await Promise.all(saves)).toEqual([{ 3: { id: 3 } }, { 3: { id: 3 } }]);
});

// A lost answer shows a message and changes nothing else. A refusal can bring errors for single
// fields, listed by record id, and a new status. The status may come as JSON text or as an object,
// and `invalid_fields` may be null, which leaves no errors.
test.each<[string, Json, Json]>([
  ['lost answer', { error: 'retry' }, { errors: {}, readonly: false, snacks: 1 }],
  [
    'refusal',
    { error: 'No', invalid_fields: { 3: { name: 'taken' } }, record_status: '{"_readonly": true}' },
    { errors: { name: 'taken' }, readonly: true, snacks: 0 },
  ],
  [
    'refusal with its status as an object',
    { error: 'No', invalid_fields: null, record_status: { _readonly: true } },
    { errors: {}, readonly: true, snacks: 0 },
  ],
])('a failed save keeps what was typed: %s', async (_case, answer, expected) => {
  const { record, asked, snacks } = with_record();
  record.set_value('name', 'Bea');
  const save = record.save();
  await asked[0].answer(answer);
  expect(await save).toBe(false);
  // The mark has to survive along with the value, since a save sends just the marked fields.
  expect([record.get_value('name'), record._changed.name]).toEqual(['Bea', true]);
  expect({ errors: record._errors, readonly: record._readonly, snacks: snacks.length }).toEqual(expected);
  // The refusal has locked the record, including fields that were drawn before.
  expect(record.state_attrs.name.get_value().readonly).toBe(expected.readonly);
});

/** A record with a list field that shows `lines`. */
function with_lines() {
  const lines = plain_screen({ id: 8, model: 'line' });
  const setting = with_record(undefined, { fields: [{ name: 'lines', type: 'one2many' }] });
  const shown = { list_screen: lines.screen, current_record: setting.record };
  // The link goes both ways: the field knows the screen of its rows and the record they belong to,
  // and that screen knows its field and its parent.
  Object.assign(setting.screen.fields[0], shown);
  Object.assign(lines.screen, { field_instance: setting.screen.fields[0], parent: setting.screen });
  // Requests of the rows' own screen have a separate queue, so a test can tell them from those of
  // the record.
  return { ...setting, lines: lines.data, asked_of_lines: lines.asked };
}

test('a changed list is sent with its record: all its rows, but only their changed values', async () => {
  const { record, asked, lines } = with_lines();
  lines.addRecord({ values: { id: 1, name: 'a' } });
  lines.addRecord({ values: { id: 2, name: 'b' } }).set_value('name', 'c');

  // Starts a save and reads the lines from its request. The returned `answer` waits for the save
  // as well, so that the next `send` starts a new save instead of joining this one.
  const send = () => {
    const save = record.save();
    const { args, answer } = asked.at(-1)!;
    return { sent: args.values[3].lines, answer: () => Promise.all([answer({ 3: {} }), save]) };
  };
  const first = send();
  expect(first.sent).toEqual([{ id: 1 }, { id: 2, name: 'c' }]);
  // This edit is made after sending but before the answer, so the answer must not clear its mark.
  // The second save therefore sends the list again, and the third has nothing left to send.
  lines.records[0].set_value('name', 'typed meanwhile');
  await first.answer();
  const second = send();
  expect(second.sent).toHaveLength(2);
  await second.answer();
  expect(send().sent).toBeUndefined();
});

// The server computes 7 × 21 = 147 for `amount`. The value is sent although the field is readonly,
// because it differs from the stored 42. `price` and `rank` have not changed and are left out.
test('a changed line is sent with the values that the server has computed for it', async () => {
  const fields = [
    { name: 'quantity', type: 'integer' },
    { name: 'price', type: 'float' },
    { name: 'amount', type: 'float', readonly: true },
    { name: 'rank', type: 'integer', readonly: true },
  ];
  const rows = plain_screen({ id: 8, model: 'line', fields });
  const { record, asked, screen } = with_lines();
  Object.assign(screen.fields[0]!, { list_screen: rows.screen });
  const row = rows.data.addRecord({ values: { id: 1, quantity: 2, price: 21, amount: 42, rank: 1 } });
  row.set_value('quantity', 7);
  void row.server_on_change(['quantity']);
  await rows.asked[0]!.answer({ amount: 147 });
  void record.save();
  expect(asked[0]!.args.values[3].lines).toEqual([{ id: 1, quantity: 7, amount: 147 }]);
});

const of_server = [
  { id: 4, name: 'c' },
  { id: 7, name: 'd' },
  { id: 8, name: 'a' },
  { id: 9, name: 'b' },
];

// New rows have provisional ids until the save. Of the ids 4, 7, 8 and 9 the list already knows 4
// and 7, so 8 and 9 belong to the new rows `a` and `b`, in that order. With a fifth id, or with
// none, this does not work out, and the rows are looked up by the values that were sent.
test.each<[string, Json, Json]>([
  ['whose ids are in the answer', [4, 7, 8, 9], undefined],
  ['whose ids are in the answer as text', ['4', '7', '8', '9'], undefined],
  ['that the answer contains in full', of_server, undefined],
  ['that the answer mixes with rows of a colleague', [4, 7, 8, 9, 10], { id: 10, name: 'a' }],
  ['that are missing from the answer', undefined, undefined],
])('the next save does not create rows again %s', async (_case, saved, other) => {
  const { record, asked, lines, asked_of_lines } = with_lines();
  // The known rows stand in another order than on the server, so a match by position alone would
  // give wrong ids.
  lines.insertRows([{ id: 7 }, { id: 4 }], 0);
  // Values passed to `addRecord` do not count as edits, so the name has to be marked as changed to
  // be sent.
  for (const name of ['a', 'b']) lines.addRecord({ values: { name } }).set_changed(['name']);
  const save = record.save();
  // The user edits a new row before the answer arrives.
  lines.records[2].set_value('name', 'typed meanwhile');
  await asked[0].answer({ 3: { id: 3, lines: saved } });
  await save;
  void record.save();
  await settled();
  // Where the answer has not told the ids, the server is asked.
  expect(asked_of_lines).toHaveLength(saved?.length === 4 ? 0 : 1);
  await asked_of_lines[0]?.answer([...of_server, ...(other ? [other] : [])]);
  // `a` is sent under its stored id with the later edit, `b` with its id alone because its name is
  // already saved. In the mixed case both 8 and 10 have the name `a`, and 8 is taken.
  expect(asked[1].args.values[3].lines).toEqual([
    { id: 7 },
    { id: 4 },
    { id: 8, name: 'typed meanwhile' },
    { id: 9 },
  ]);
});

// The server has stored `A` where `a` was sent, so no row can be matched for certain. The line is
// then left out altogether: sent with its provisional id it would be created twice, and with a
// guessed id it could overwrite the row of the colleague.
test('does not create a row again that the server has stored with other values', async () => {
  const { record, asked, lines, asked_of_lines } = with_lines();
  lines.addRecord({ values: { name: 'a' } }).set_changed(['name']);
  const save = record.save();
  lines.records[0].set_value('name', 'typed meanwhile');
  await asked[0].answer({ 3: { id: 3 } });
  await save;
  void record.save();
  await settled();
  const of_colleague = { id: 9, name: 'b' };
  await asked_of_lines[0].answer([{ id: 8, name: 'A' }, of_colleague]);
  expect(asked[1].args.values[3].lines).toEqual([]);
});

// `b` now comes first and was stored first, as 8. Its name has been edited since, so the lookup
// has to compare with the values as they were sent, not with the current ones.
test('new rows that were moved before a save get their own ids', async () => {
  const { record, asked, lines, asked_of_lines } = with_lines();
  for (const name of ['a', 'b']) lines.addRecord({ values: { name } }).set_changed(['name']);
  lines.moveRecord(1, 0);
  const save = record.save();
  lines.records[0].set_value('name', 'typed meanwhile');
  await asked[0].answer({ 3: { id: 3 } });
  await save;
  void record.save();
  await settled();
  await asked_of_lines[0].answer([
    { id: 8, name: 'b' },
    { id: 9, name: 'a' },
  ]);
  expect(asked[1].args.values[3].lines).toEqual([{ id: 8, name: 'typed meanwhile' }, { id: 9 }]);
});

// After a lost answer nobody knows whether the server has stored the line. The next save finds out
// first: a new row with the name `a` means that it has, and its id is used. Otherwise the line
// keeps its provisional id and is created. A row with another name is not taken for it.
test.each<[string, Json[], number | undefined]>([
  ['done', [{ id: 8, name: 'a' }], 8],
  ['not done', [], undefined],
  [
    'done, and a colleague has added a line, too',
    [
      { id: 8, name: 'b' },
      { id: 9, name: 'a' },
    ],
    9,
  ],
  ['not done, but a colleague has added a line', [{ id: 8, name: 'b' }], undefined],
])(
  'sends a new line with the right id after a save whose answer was lost: %s',
  async (_case, rows, expected) => {
    const { record, asked, lines, asked_of_lines } = with_lines();
    lines.insertRows([{ id: 7 }], 0);
    const added = lines.addRecord({ values: { name: 'a' } });
    added.set_changed(['name']);
    // Kept from before the saves, since the id of the row may be replaced by the one from the
    // server.
    const { id } = added;
    const save = record.save();
    await asked[0].answer({ error: 'retry' });
    expect(await save).toBe(false);

    const cut = record.save();
    await settled();
    await asked_of_lines[0].lose();
    // If the lookup itself fails, the save stops without sending the record, because it still can
    // not tell whether the line exists.
    expect([await cut, asked.length]).toEqual([false, 1]);
    void record.save();
    await settled();
    // Row 7 has the same name as the new line, but its id is already in use in the list, so it
    // must not be taken as the match.
    await asked_of_lines[1].answer([{ id: 7, name: 'a' }, ...rows]);
    expect(asked.at(-1)!.args.values[3].lines.map((line: Json) => line.id)).toEqual([7, expected ?? id]);
  },
);

test('a new record in a list that mixes models stays there when the answer to its save is lost', async () => {
  const { screen, data, asked } = plain_screen({ data_origin: 'model_mixin' });
  const record = data.addRecord({ values: { name: 'a', type: 4, model: 'sale' } });
  record.set_changed(['name']);
  const save = record.save();
  await settled();
  await asked[0].answer({ error: 'retry' });
  // The promise alone would not show a loss: the record has to stay in the list, or the user could
  // not save it again.
  expect([await save, screen.data.records.includes(record)]).toEqual([false, true]);
});

// The edit may change other fields, so the save holds back until the answer is there and sends the
// price of 7 along with the name.
test('a save waits for the on-change answer to the latest edit', async () => {
  const { record, asked } = with_record();
  record.set_value('name', 'Tea');
  void record.server_on_change(['name']);
  const save = record.save();
  await settled();
  expect(asked).toHaveLength(1);
  await asked[0].answer({ price: 7 });
  expect(asked[1].args.values[3]).toEqual({ id: 3, name: 'Tea', price: 7 });
  await asked[1].answer({ 3: { id: 3 } });
  await save;
});

test('the on-change answer reaches the record that has replaced the edited one', async () => {
  const { record, data, asked } = with_record();
  record.set_value('name', 'Tea');
  void record.server_on_change(['name']);
  const saved = new Record({ id: 3, name: 'Coffee', price: 1 }, record.screen, data);
  // The new object takes over the typed name and the question that is still open. The answers
  // reach it although the question was asked by the old object, and the later one decides the
  // price.
  saved.adopt_edits(record);
  await asked[0].answer({ price: 6 });
  await asked[1].answer({ price: 7 });
  expect([saved.get_value('name'), saved.get_value('price')]).toEqual(['Tea', 7]);
});

// The field names `record` as the owner of the rows now shown. Without that check, a save of the
// other record would send these rows as its own.
test('a record is not sent with lines that belong to another record', () => {
  const { record, data, lines } = with_lines();
  const other = data.addRecord({ values: { id: 4 } });
  lines.addRecord({ values: { id: 1 } }).set_value('name', 'a');
  expect(Object.keys(record.get_changed_childs_records())).toEqual(['lines']);
  expect(other.get_changed_childs_records()).toEqual({});
});

// Either way the untouched price is refreshed to 2. `keep_changes` just decides about edited
// fields, which then keep both their value and their mark.
test.each([
  ['discards unsaved edits', false, 'Server', {}],
  ['keeps unsaved edits with `keep_changes`', true, 'Typed', { name: true }],
])('reloading a record %s', async (_case, keep_changes, name, changed) => {
  const { record, asked } = with_record(undefined, { type: 'form' });
  record.set_value('name', 'Typed');
  const reload = record.reload_values({ keep_changes });
  expect(asked[0].args).toMatchObject({ search: [['id', '=', 3]], action_id: false });
  await asked[0].answer([{ id: 3, name: 'Server', price: 2 }]);
  await reload;
  expect([record.get_value('name'), record.get_value('price'), record._changed]).toEqual([name, 2, changed]);
});

test('a reloaded record has the colours that the server sends now', async () => {
  const { record, asked } = with_record(
    { id: 3, name: 'Late', _styles: { name: { color: 'red' } } },
    { type: 'form' },
  );
  expect(record.get_style('name')).toEqual({ color: 'red' });
  for (const [_styles, style] of [
    [{ name: { color: 'green' } }, { color: 'green' }],
    [undefined, {}],
  ]) {
    const reload = record.reload_values();
    // Without styles the key is missing from the answer altogether. The green of the previous
    // round must then disappear and not remain as a leftover.
    await asked.at(-1)!.answer([{ id: 3, name: 'Paid', ...(_styles && { _styles }) }]);
    await reload;
    expect(record.get_style('name')).toEqual(style);
  }
});

test('a late on-change answer does not change a record whose edits were discarded', async () => {
  const { record, asked } = with_record(
    { id: 3, product: 1, price: 5 },
    { fields: product_and_price, type: 'form' },
  );
  record.set_value('product', 2);
  void record.server_on_change(['product']);
  const reload = record.reload_values();
  await asked[1]!.answer([{ id: 3, product: 1, price: 5 }]);
  await reload;
  // The question belongs to an edit that no longer exists. Its price of 92.5 fits product 2, while
  // the record is back at product 1, so the answer is dropped and the record no longer waits for
  // one.
  await asked[0]!.answer({ price: 92.5 });
  expect([record.get_value('price'), record._changed, record.is_answer_due]).toEqual([5, {}, false]);
});

test('a record that can not be reloaded keeps what was typed', async () => {
  const { record, data, asked } = with_record(undefined, { type: 'form' });
  record.set_value('name', 'Typed');
  // Neither `false` nor an empty list contains the record, and neither may remove it from the
  // list, as its edits would be lost with it.
  for (const answer of [false, []]) {
    void record.reload_values();
    await asked.at(-1)!.answer(answer);
    expect(data.records).toEqual([record]);
  }
});

test('combines the styles of a row, of its cells and of the conditions that the server evaluates', async () => {
  const fields = [
    { name: 'name', conditional_style: true, conditional_style_dependencies: 'price' },
    { name: 'price', type: 'float' },
  ];
  // `look` is the value that `record_style` names: JSON text with the style of the row and, under
  // `_fields`, styles of single cells. `_styles` holds cell styles that the server has sent.
  const values = {
    id: 3,
    price: 5,
    look: '{"color": "red", "_fields": {"name": {"size": 2}}}',
    _styles: { price: { size: 1 } },
  };
  const { record, asked } = with_record(values, { fields, record_style: 'look' });
  const drawn: Json[] = [];
  const stop = autorun(() => drawn.push(record.get_style('name')));
  expect(record.get_style('price')).toMatchObject({ color: 'red', size: 1 });
  await settled();
  await asked[0].answer({ color: 'blue' });
  // The cell is drawn in the red of its row first, since the condition is evaluated by the server
  // and answered later. The blue from the answer then wins over the red, while the size from
  // `_fields` stays.
  expect([drawn[0].color, drawn.at(-1)]).toMatchObject(['red', { color: 'blue', size: 2 }]);
  expect(asked).toHaveLength(1);
  // `name` lists `price` as a dependency of its condition, so this edit has to ask the server
  // again; the answer before it did not.
  record.set_value('price', 6);
  await settled();
  expect(asked).toHaveLength(2);
  stop();
  expect(with_record({ id: 3, look: '{' }, { record_style: 'look' }).record.base_style).toEqual({});
});

test('conditions read the related object of a field as `_parent_` and its name', () => {
  const { record } = with_record({ id: 3, party: 8, 'party.': { rec_name: 'Ana' } });
  const get = (name: string) => JSON.stringify({ __class__: 'Eval', v: name, d: null });
  expect(record.eval_pyson_expr(get('party'))).toBe(8);
  expect(record.eval_pyson_expr(get('_parent_party'))).toEqual({ rec_name: 'Ana' });
  expect(record.eval_pyson_expr(get('active_id'))).toBe(3);
  const without = with_record({ id: 4, party: null, 'party.': null }).record;
  const other = JSON.stringify({ __class__: 'Eval', v: '_parent_party', d: 'missing' });
  // The default applies to a name that is unknown. Here `party.` exists and is null, so the result
  // is null and not `missing`.
  expect(without.eval_pyson_expr(other)).toBe(null);
  expect(['{}', '', 4].map(text => record.eval_pyson_expr(text))).toEqual([false, undefined, 4]);
});

// The element without a value comes first in the list. If the type were taken from it, the text
// `2026-05-05` would not be read as a date and could not be compared with 1 January 2026.
test.each(['button', 'divider'])('a condition compares a date whose %s has the same name', type => {
  const { record } = with_record(
    { id: 3, finish: '2026-05-05' },
    { fields: [type, 'date'].map(each => createField({ name: 'finish', type: each } as Json)) },
  );
  const s1 = { __class__: 'Eval', v: 'finish', d: '' };
  const s2 = { __class__: 'Date', y: 2026, M: 1, d: 1 };
  expect(record.eval_pyson_expr(JSON.stringify({ __class__: 'Greater', s1, s2, e: false }))).toBe(true);
});

// The answer of the server contains neither of the two, so they have to be carried over from the
// old object to the one that replaces it.
test('a record that a save or an action replaces keeps its sign for unread chat and its number of comments', () => {
  const { record, screen } = with_record();
  record.set_chat_unread(true);
  record.set_resources_count({ notes: { total: 2 } });
  const [saved] = map_new_records(screen, [record], [{ 3: { id: 3, name: 'Eva' } }]);
  expect(saved).toMatchObject({ chat_unread: true, notes_count: 2 });
});

test('a status of the record keeps the context that a script has set, unless the server sends one', () => {
  const { record } = with_record();
  const next_status = (values: Json) => {
    record.store(values);
    record.set_record_status();
    return record._context;
  };
  // A status without `record_context` leaves this context alone. One that is sent replaces it as a
  // whole, so `readonly_fields` is gone afterwards, and an explicit null empties it.
  record.set_context({ readonly_fields: ['name'] });
  expect(next_status({ record_status: { late: true } })).toEqual({ readonly_fields: ['name'] });
  expect(next_status({ record_context: '{"visible_fields": ["price"]}' })).toEqual({
    visible_fields: ['price'],
  });
  expect(next_status({ record_context: null })).toEqual({});
});

// The cell is put in quotes and each quote inside it is doubled, so a tab in the text does not
// start a new cell when the row is pasted.
test('copying a row quotes cells with tabs or quotes', () => {
  const { record } = with_record({ id: 3, name: 'a\t"b"' });
  expect(record.get_string_value()).toBe('"a\t""b"""\t');
});
