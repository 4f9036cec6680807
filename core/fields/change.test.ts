/*
 * Checks what follows from an edit or a button press: the on-change script, the question to the
 * server, the notice to the embedding list and the save. Each test builds a record and its fields
 * with `sketch`, then replaces the outgoing calls with functions that push into an array, so order
 * and arguments can be compared. Scripts finish asynchronously, so tests that run or compile one
 * wait with `vi.waitFor`, `record.answered()`, `save` or a short timer before they compare.
 */
import { expect, test, vi } from 'vitest';
import type { Button } from './button';
import { sketch } from './testing';

type Json = any;

/**
 * A real timer of 5 ms outlasts pending promise callbacks, so code that fails to wait for a script
 * shows up as a wrong order or a missing value.
 */
const later = () => new Promise(resolve => setTimeout(resolve, 5));

test('runs the on-change script before asking the server, and tells the embedding list last', async () => {
  const steps: string[] = [];
  const { record, screen, field, snacks } = sketch([{ name: 'it', type: 'char' }]);
  Object.assign(screen, {
    needs_server_on_change: () => true,
    field_instance: { _notify_parent_on_change: () => steps.push('parent') },
  });
  record.server_on_change = async names => void steps.push(`server ${names}`);
  field('it').on_change = async ({ value }) => {
    await later();
    steps.push(`script ${value}`);
    // Thrown after the step is logged: a failing script must still let the server and parent steps
    // follow, and its error reaches the user only as a message.
    throw new Error('no such thing');
  };
  field('it').custom_on_change({ value: 'x', record });
  await vi.waitFor(() => expect(steps).toEqual(['script x', 'server it', 'parent']));
  expect(snacks).toEqual([
    'A problem ocurred with the custom on_change method of the field: it  =>  Error: no such thing',
  ]);
});

test('asks the server what follows from a choice, but not when the same is chosen again', () => {
  const selection_options = [{ value: 'new', label: 'New' }];
  const { record, field } = sketch([{ name: 'it', type: 'selection', selection_options }], { it: 'old' });
  const told: unknown[] = [];
  field('it').custom_on_change = ({ value }) => void told.push(value);
  // The record starts with "old", so the first round is a change. The second finds "new" already
  // stored and must not call the handler again.
  for (const _time of ['first', 'second']) field('it').choose(selection_options[0], record);
  expect(told).toEqual([expect.objectContaining({ value: 'new' })]);
});

test('a button runs its action, method, workflow or callback', async () => {
  const ran: Json[] = [];
  // Keeps both arguments, because an action gets the records and `false`, while a callback gets
  // the records and the button itself.
  const run = (name: string) => async (what: Json, records?: Json) => void ran.push([name, what, records]);
  const { record, field } = sketch(
    [
      { name: 'act', type: 'button', action: 4 },
      { name: 'text id', type: 'button', action: '4' },
      { name: 'method', type: 'button', action_type: 'method', method: 'add' },
      { name: 'workflow', type: 'button', action_type: 'workflow', workflow: 2 },
      { name: 'callback', type: 'button', action: 4, custom_action: run('callback') },
    ],
    {},
    {
      actions: [{ id: 4, execute: run('action') }],
      run_method: run('method'),
      run_actions_workflow: run('workflow'),
    },
  );
  for (const name of ['act', 'method', 'workflow', 'callback']) await field<Button>(name).execute(record);
  expect(ran).toEqual([
    ['action', [record], false],
    ['method', 'add', [record]],
    ['workflow', 2, [record]],
    ['callback', [record], field('callback')],
  ]);
  // Ids are compared strictly, so the text "4" doesn't find action 4. The button throws before
  // anything runs, which the async `execute` turns into a rejection.
  await expect(field<Button>('text id').execute(record)).rejects.toThrow('has no action');
});

test('the server is asked what follows from an edit, but not from the values that its script has set', async () => {
  const on_change = `
    const quantity = record.get_value('quantity');
    record.set_value('total', value * quantity);
    record.screen.get_field_by_name('note').set_value('at ' + value, record);`;
  const { record, field } = sketch(
    [
      { name: 'price', type: 'float', on_change },
      { name: 'quantity', type: 'integer' },
      { name: 'total', type: 'float' },
      { name: 'note', type: 'char' },
    ],
    { quantity: 3 },
    { needs_server_on_change: () => true },
  );
  const asked: string[] = [];
  record.server_on_change = async names => void asked.push(...names);
  // The value is passed without storing it first, so `price` stays out of `_changed` below. The
  // script computes 2.5 * 3 = 7.5.
  field('price').custom_on_change({ value: 2.5, record });
  // The first script takes longer, because it loads the engine.
  const shown = () => [record.get_value('total'), record.get_value('note')];
  await vi.waitFor(() => expect(shown()).toEqual([7.5, 'at 2.5']));
  expect(record._changed).toEqual({ total: true, note: true });
  // The stub says yes for every field, yet `total` and `note` must not appear here, since the
  // script wrote them.
  await vi.waitFor(() => expect(asked).toEqual(['price']));
});

test('an on-change script does not overwrite what the user typed after the edit that started it', async () => {
  const on_change = `
    const write = () => { record.set_value('state', 'done'); record.set_value('note', 'by script'); };
    if (value === 100) write();
    else return record.screen.pause().then(write);`;
  const { record, field } = sketch(
    [
      { name: 'progress', type: 'integer', on_change },
      { name: 'state', type: 'char' },
      { name: 'note', type: 'char' },
    ],
    {},
    { pause: later },
  );
  // Does what an edit by the user does: it stores the value first and then announces it.
  const type = (name: string, value: Json) => {
    field(name).set_value(value, record);
    field(name).custom_on_change({ value, record });
  };
  // With 100 the script writes without a pause, with 101 only after it. In both rounds `state` is
  // typed after `progress`, so "blocked" must win over "done", while the untouched `note` takes
  // the script's text.
  for (const progress of [100, 101]) {
    // Without this reset, the second round could pass on the text left by the first.
    record.set_value('note', '');
    type('progress', progress);
    type('state', 'blocked');
    await record.answered();
    expect([record.get_value('state'), record.get_value('note')]).toEqual(['blocked', 'by script']);
  }
});

test('a save waits for the on-change script of the last edit', async () => {
  const { record, field, screen } = sketch([
    { name: 'price', type: 'float' },
    { name: 'total', type: 'float' },
  ]);
  const sent: Json[] = [];
  screen.connection.dispatch = async (_method, _path, body: Json) => void sent.push(body.values);
  field('price').on_change = async ({ value, record: changed }: Json) => {
    await later();
    changed.set_value('total', value * 3);
  };
  field('price').set_value(2, record);
  field('price').custom_on_change({ value: 2, record });
  // The script is still in its delay here. A save that didn't wait would send `price` without the
  // total of 2 * 3 = 6.
  await record.save();
  expect(sent).toEqual([{ 7: { id: 7, price: 2, total: 6 } }]);
});

test('reports an on-change script with a syntax error once, and never runs it', async () => {
  const { record, field, snacks } = sketch([
    { name: 'it', type: 'char', description: 'Price', on_change: 'if (' },
  ]);
  // The message appears before any edit, so the script is checked when the field is set up, not
  // when it is first needed.
  await vi.waitFor(() =>
    expect(snacks).toEqual(['A problem ocurred with on_change method for field: Price']),
  );
  field('it').custom_on_change({ value: 'x', record });
  // Gives a second message time to appear before the count is checked.
  await later();
  expect(snacks).toHaveLength(1);
});
