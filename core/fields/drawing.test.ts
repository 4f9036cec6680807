/*
 * Checks that drawing fields has no side effects and that an edit redraws no more than it must. An
 * autorun plays the part of a component: it reads what a component would read, and MobX runs it
 * again when any of that changes. The tests share one development server and one signed-in
 * connection, and the last test saves to that server.
 */
import { autorun } from 'mobx';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import type { Record } from '../records/record/record';
import { open_view, settled, until } from '../screens/testing';
import type { Connection } from '../session/connection/connection';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { signed_in } from '../session/testing';
import type { One2ManyField } from './one2many/one2many';

let server: DevServer;
let connection: Connection;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
  connection = await signed_in(server.url);
});
// The connection outlives each test, so a spy left on it would carry over into the next one.
afterEach(() => void vi.restoreAllMocks());
afterAll(() => server.close());

test.each([
  ['a form with every kind of field', 81],
  ['a list of them', 80],
  ['a form with sections, lines and buttons', 21],
])('drawing %s sends no request and changes no record', async (_case, view) => {
  const screen = await open_view(connection, view, { current_search: [['id', 'in', [1, 2]]] });
  const { records } = screen.data;
  // Spied on only after the view is open, so the requests that load it don't count.
  const dispatch = vi.spyOn(connection, 'dispatch');
  const problems = vi.spyOn(console, 'warn');
  const texts: string[] = [];
  const stop = autorun(() => {
    for (const record of records) {
      for (const field of screen.fields) {
        const { invisible, readonly } = field.get_state_attrs(record);
        const { color = '' } = field.get_style(record);
        field.get_value(record);
        field.has_value(record);
        texts.push(`${field.name}: ${field.get_string_value(record)} ${invisible} ${readonly} ${color}`);
      }
    }
    expect(dispatch).not.toHaveBeenCalled();
  });
  stop();
  // MobX catches errors thrown inside an autorun, so a field that fails to draw shows up here as
  // missing texts. A second run would give too many.
  expect(texts).toHaveLength(records.length * screen.fields.length);
  // These would show that an object or a failed calculation was turned into text unformatted.
  expect(texts.filter(text => /\[object|NaN/.test(text))).toEqual([]);
  expect(records.map(record => record._changed)).toEqual(records.map(() => ({})));
  expect(problems).not.toHaveBeenCalled();
});

test('typing into a field redraws only fields that depend on it', async () => {
  const screen = await open_view(
    connection,
    21,
    { current_search: [['id', '=', 1]] },
    {},
    new ScreenGroup(connection, true),
  );
  const [record] = screen.data.records;
  const drawn = new Set<string>();
  // One autorun for each field, so that `drawn` tells exactly which fields ran again.
  const stops = screen.fields.map(field =>
    autorun(() => {
      drawn.add(field.name);
      field.get_state_attrs(record!);
      field.get_string_value(record!);
      // Only some field types have these methods. They can read other fields, which makes this
      // field depend on them.
      (field as any).get_min_value?.(record);
      (field as any).get_key_fields_values?.(record);
    }),
  );
  const drawn_by = (name: string, value: unknown) => {
    // Drops the names from the first run or the previous edit. The autoruns have finished when
    // `set_value` returns.
    drawn.clear();
    screen.get_field_by_name(name)!.set_value(value, record!);
    return [...drawn];
  };
  expect(drawn_by('comment', 'Typed')).toEqual(['comment']);
  // Other fields may depend on the party too, so only these two are required.
  expect(drawn_by('party', { id: 2, rec_name: 'Other' })).toEqual(
    expect.arrayContaining(['contact', 'address']),
  );
  for (const stop of stops) stop();
});

test('typing into an order redraws none of its lines, and a save redraws only the changed line', async () => {
  const group = new ScreenGroup(connection, true);
  const form = await open_view(connection, 21, { current_search: [['id', '=', 1]] }, {}, group);
  // Looked up at each use, so it is still right if the form holds another record object after the
  // save.
  const order = () => form.active_record as Record;
  const field = form.get_field_by_name('lines') as One2ManyField;
  field.initialize(order());
  await until(() => field.getRecords().length === 3, 'the lines');
  // Answers that arrive late would otherwise count as redraws.
  await settled(field.list_screen!);

  const drawn: string[] = [];
  const stops = new Map<Record, () => void>();
  /** Draws a card for each new line, as a list on the screen does. */
  const draw_new_rows = () => {
    // Rows are told apart by object, so a line that a reload replaces with a new object is drawn
    // again and counted.
    for (const row of field.getRecords().filter(row => !stops.has(row)))
      stops.set(
        row,
        autorun(() => {
          drawn.push(`${row.mobile_record_title} ${row.get_value('quantity')} ${Object.keys(row._errors)}`);
        }),
      );
  };
  draw_new_rows();
  // The first drawing of each line doesn't count.
  drawn.length = 0;
  form.get_field_by_name('comment')!.set_value('a', order());
  expect(drawn).toEqual([]);

  field.list_screen!.get_field_by_name('quantity')!.set_value('30', field.getRecords()[1]!);
  // Typing redraws the edited line itself, so count only from the save on.
  drawn.length = 0;
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  field.initialize(order());
  await field.reload(order());
  await settled(field.list_screen!);
  draw_new_rows();
  expect(field.getRecords().map(row => row.get_value('quantity'))).toContain(30);
  // Counts both a kept line that ran again and a new object for a line, so the two unchanged lines
  // must stay the same objects.
  expect(drawn).toHaveLength(1);
  for (const stop of stops.values()) stop();
});
