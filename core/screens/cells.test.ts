/*
 * Exercises bulk edits of spreadsheet cells, namely pasting, filling and copying, from the list
 * down to the rows that the simulated server stores. A test opens the list, changes cells through
 * it and compares the server's specimen table with what the list shows. Where timing matters,
 * faults.hold keeps requests to a path waiting, the test changes the list meanwhile, and release
 * lets them go on. Work that the list does in the background has no promise to await, so those
 * tests poll with until or wait with settled.
 */
import { autorun } from 'mobx';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { declare_environment } from '../expr/environment';
import type { BinaryField } from '../fields/binary';
import type { Record } from '../records/record/record';
import { NodeFileReader, snack_texts } from '../session/testing';
import { read_cells } from './cells/clipboard-text';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';

type Json = any;

with_server();
// The web environment is declared before each test and native is put back afterwards. Global stubs
// are removed too, so a replaced navigator or FileReader can't leak into the next test.
beforeEach(() => declare_environment('web'));
afterEach(() => {
  declare_environment('native');
  vi.unstubAllGlobals();
});

const specimens = 80;
const open = () => open_view<SpreadsheetScreen>(connection, specimens);
/**
 * Gives the position among the visible fields, because a paste counts its columns from there. The
 * result is -1 for a field that isn't visible.
 */
const column = (list: SpreadsheetScreen, name: string) =>
  list.visible_fields.findIndex(field => (field as Json).name === name);
const stored = () => server.world.db.all('specimen');
/**
 * The least a paste event needs here: a way to cancel it and a clipboard that returns the same
 * text for whatever format is asked.
 */
const copied = (text: string): Json => ({ preventDefault() {}, clipboardData: { getData: () => text } });

// An empty line in the middle stays as a row with one empty cell, so the rows after it keep their
// distance from the first. A quote counts as quoting only at the start of a cell, so 5" pipe keeps
// its quote. A lone line break gives no rows rather than one empty row.
test.each([
  [
    'a table',
    'a\tb\r\nc\td\r\n',
    [
      ['a', 'b'],
      ['c', 'd'],
    ],
  ],
  ['an empty cell and an empty row', 'a\t\tb\n\nc', [['a', '', 'b'], [''], ['c']]],
  ['quotes', '"one\ntwo"\t"say ""hi"""\t5" pipe\n', [['one\ntwo', 'say "hi"', '5" pipe']]],
  ['nothing', '\r\n', []],
])('splits copied text into cells: %s', (_case, text, cells) => {
  expect(read_cells(text)).toEqual(cells);
});

// The paste starts at the row just below the last record, so each of the ten lines has to add a
// record. The two empty texts before the party name skip two columns, which keeps the name lined
// up with the relation.
test('pasting ten rows into a list creates records and converts each cell', async () => {
  const list = await open();
  const before = stored().length;
  const first = list.data.records.length;
  const party = server.world.db.all('party')[2]!;
  const lines = Array.from({ length: 10 }, (_, row) =>
    [`Row ${row}`, '1.000', '2,50', 'yes', '3/9/2026', '03/09/2026 14:30', '7:05', '', '', party.name].join(
      '\t',
    ),
  );
  await list.pasteValuesFromClipboard({
    columnIndex: column(list, 'name'),
    rowIndex: first,
    event: copied(`${lines.join('\r\n')}\r\n`),
  });
  const added = stored().slice(before);
  expect([added.length, added.map(({ name }) => name)]).toEqual([10, lines.map(line => line.split('\t')[0])]);
  // Moments are stored in UTC without a zone. Building the expected text from a local date makes
  // the test pass in whatever time zone it runs. Month 2 is March, as months count from 0.
  const moment = new Date(2026, 2, 9, 14, 30).toISOString().slice(0, 19).replace('T', ' ');
  for (const row of added)
    expect(row).toMatchObject({
      whole: 1000,
      decimal: 2.5,
      yes: true,
      day: '2026-03-09',
      moment,
      clock: '07:05:00',
      party: party.id,
    });
  expect(snack_texts(connection)).toEqual([]);
});

test("pasting reports cells that can't be converted, and skips empty ones", async () => {
  const list = await open();
  const [record] = list.data.records as Json;
  const [row] = stored();
  const { whole, day, yes } = row!;
  // The texts land in name, whole, decimal, yes and day. Three of them can't be converted, the
  // empty one is passed over, and the name before them is still written.
  await list.pasteValues(0, column(list, 'name'), [['Renamed', 'many', '', 'perhaps', '31/31/2026']]);
  expect(stored()[0]).toMatchObject({ name: 'Renamed', whole, yes, day });
  // Unreadable text is never set on the record, so it leaves no validation error behind that would
  // block the save.
  expect(record._errors).toEqual({});
  expect(snack_texts(connection)).toEqual([
    expect.stringMatching(/^These cells.*: many; .*: perhaps; .*: 31\/31\/2026$/),
  ]);
});

test('fills a column down, up and by dragging, and asks before it replaces values', async () => {
  const list = await open();
  const field = list.get_field_by_name('name')!;
  const names = () => list.data.records.slice(0, 3).map(row => row.get_value('name'));
  const [one, two, three] = names();
  const columnIndex = column(list, 'name');
  // Dragging from row 1 to row 2 covers both rows, but the source is left out of the fill, so the
  // names go from one, two, three to one, two, two.
  list.start_fill_drag({ columnIndex, source_row: 1 });
  list.update_fill_drag(2);
  list.end_fill_drag();
  expect([names(), list.fill_drag]).toEqual([[one, two, two], false]);
  // Ending a drag returns nothing to wait for, because the save runs in the background. Two stored
  // rows must end up with the name: the source and its copy.
  await until(() => stored().filter(({ name }) => name === two).length === 2);
  expect(three).not.toBe(two);

  // Row 0 already has a name, so copying up has to ask first. The test calls both answers of the
  // same dialog in turn: the first must leave the name alone and the second must replace it.
  list.copy_fill_menu({ field, source_row: 1, direction: 'up' });
  const [dialog] = connection.notifications.dialog_queue as Json[];
  dialog.actions.find((each: Json) => each.name === 'Only empty cells').callback();
  expect(names()[0]).toBe(one);
  dialog.actions.find((each: Json) => each.name === 'Replace all values').callback();
  expect(names()[0]).toBe(two);
  const labels = list.get_context_menu_options({
    field,
    columnIndex,
    rowIndex: 0,
    record: list.data.records[0]!,
  });
  expect(labels.map(({ label }) => label).slice(0, 3)).toEqual(['Copy up', 'Copy down', 'Copy']);
});

test('filling a column with a file stores a copy on each record', async () => {
  vi.stubGlobal('FileReader', NodeFileReader);
  const list = await open();
  const file = list.get_field_by_name('file') as BinaryField;
  const data = `data:text/plain;base64,${Buffer.from('hello').toString('base64')}`;
  // The file is given as a data URL, while the stored row holds just its base64 part, which is
  // what the last expectation compares.
  file.set_value({ name: 'a.txt', type: 'text/plain', data }, list.data.records[0]!);
  await list.persist_filled_records(list.data.records);
  const [source, second, third] = list.data.records as [Record, Record, Record];
  expect(source.get_value('file')).toBeTruthy();

  // The changed records come back unsaved, in the order of the target rows. Clearing the third one
  // before the save must win over the copy and leave the second one's file untouched, hence the
  // null at the end.
  const changed = list.fill_column({ field: file, source_row: 0, target_rows: [1, 2] });
  expect(changed).toEqual([second, third]);
  file.set_value(false, third);
  await list.persist_filled_records(changed);
  const files = stored().map(row => (row.file as Json)?.data ?? null);
  expect(files.slice(0, 3)).toEqual([Buffer.from('hello').toString('base64'), files[0], null]);
});

test("sorting a list while cells are being pasted or filled doesn't mix up the records", async () => {
  const list = await open();
  const party = server.world.db.all('party')[5]!;
  const [first, second, third] = stored().map(({ id, name }) => ({ id, name }));
  const sort = async (direction: 'ASC' | 'DESC') => {
    await list.set_order('id', direction, true, false);
    await list.running_search;
    await settled(list);
  };
  // Holding the options stops the paste at its first relation cell, which leaves time to reverse
  // the list. The party must still reach the two records that were in rows 0 and 1 when the paste
  // began.
  const options = server.world.faults.hold('/field/field_options');
  const pasting = list.pasteValues(0, column(list, 'party'), [[party.name], [party.name]]);
  await sort('DESC');
  expect(list.data.records[0]!.id).not.toBe(first!.id);
  options.release();
  await pasting;
  expect(
    stored()
      .filter(row => row.party === party.id)
      .map(({ id }) => id),
  ).toEqual([first!.id, second!.id]);

  // In descending order the first record lies below the second and the third lies above it. After
  // the list is sorted back, the third is below instead. Filling down must still change the first
  // and spare the third, since the targets were chosen when the question was asked.
  const source_row = list.data.records.findIndex(({ id }) => id === second!.id);
  list.copy_fill_menu({ field: list.get_field_by_name('name')!, source_row, direction: 'down' });
  const [dialog] = connection.notifications.dialog_queue as Json[];
  await sort('ASC');
  dialog.actions.find((each: Json) => each.name === 'Replace all values').callback();
  await until(() => server.world.db.get('specimen', first!.id)!.name === second!.name, 'the filled name');
  expect(server.world.db.get('specimen', third!.id)!.name).toBe(third!.name);
});

// Each case gives the path to hold, the pasted lines and what happens during the wait. The last
// line always carries the name old, and its row is the one checked. In the first case the word
// party stands in the tenth cell and is replaced by a real party name before pasting.
test.each<[string, string, string[][], (list: SpreadsheetScreen) => unknown]>([
  [
    'while the options of a relation are loading',
    '/field/field_options',
    [['old', ...Array(8).fill(''), 'party']],
    list => list.save_before_reload(),
  ],
  [
    'after the waiting rows were discarded',
    '/data/save',
    [['other'], ['old']],
    list => list.do_search(list.search_state),
  ],
])('a slow paste does not overwrite what was saved meanwhile: %s', async (_case, path, lines, go_on) => {
  const list = await open();
  const party = server.world.db.all('party')[5]!;
  const row = () => list.data.records[lines.length - 1]!;
  const held = server.world.faults.hold(path);
  const texts = lines.map(line => line.map(text => (text === 'party' ? party.name : text)));
  const pasting = list.pasteValues(0, column(list, 'name'), texts);
  await until(() => row().get_value('name') === 'old', 'the pasted name');
  await go_on(list);
  await settled(list);
  // The record is looked up again because the list may have replaced it during the reload.
  const record = row();
  record.set_value('name', 'new');
  // The newer save starts before the held request is released, so the rest of the paste runs while
  // it is under way and gets its chance to overwrite the name.
  const saving = list.default_save_action!.execute([record]);
  held.release();
  await Promise.all([saving, pasting]);
  expect(server.world.db.get('specimen', record.id)!.name).toBe('new');
});

test.each([true, false])(
  'tells a new row whose save got no response from another one with the same text: stored %s',
  async is_stored => {
    const list = await open();
    const before = stored().length;
    const [first, second] = [1, 2].map(whole => {
      const row = list.data.addRecord();
      row.set_values({ name: 'Twin', whole });
      return row;
    }) as [Record, Record];
    // The response is lost once, either after the server has stored the row or before. The client
    // sees the same failure both times and must find out which it was when it saves again.
    server.world.faults.add({ path: '/data/save', drop: is_stored ? 'after' : 'before', times: 1 });
    const save = list.default_save_action!;
    expect(await save.execute([first])).toBe(false);
    expect(await save.execute([second])).toBeTruthy();
    // A colleague has already edited the row that was stored.
    if (is_stored) stored()[before]!.whole = 3;
    // If the row was stored, trying again must not create a second one, so the save doesn't
    // succeed and a dialog is left to answer. Otherwise it simply stores the row.
    expect(!!(await save.execute([first]))).toBe(!is_stored);
    for (const { actions } of connection.notifications.dialog_queue) await actions.at(-1)!.callback!();
    await until(() => list.data.records.every(({ id }) => id > 0), 'both rows to be stored');
    const shown = list.data.records.slice(-2).map(row => row.get_value('whole'));
    const rows = stored().slice(before);
    // A stored first row takes over the colleague's 3 and comes before its twin. One that never
    // arrived is saved after its twin, so the server holds 2 before 1 while the list still shows 1
    // before 2.
    expect([shown, rows.map(row => row.whole)]).toEqual(
      is_stored
        ? [
            [3, 2],
            [3, 2],
          ]
        : [
            [1, 2],
            [2, 1],
          ],
    );
  },
);

/** Pastes names into the first rows. Returns while the first one is being saved. */
async function begin_paste(names: string[], pages = {}) {
  const list = await open_view<SpreadsheetScreen>(connection, specimens, [], pages);
  const ids = list.data.records.slice(0, names.length).map(({ id }) => id);
  // The hold must be in place before the paste starts, or the first save could slip through.
  const save = server.world.faults.hold('/data/save');
  const pasting = list.pasteValues(
    0,
    column(list, 'name'),
    names.map(name => [name]),
  );
  await save.ready;
  const stored_names = () => ids.map(id => server.world.db.get('specimen', id)!.name);
  // The last record is looked up by id at each call, since a reload may put another object in its
  // place.
  return { list, pasting, save, stored_names, last: () => list.get_record_by_id(ids.at(-1)!)! };
}

test.each<[string, (list: SpreadsheetScreen) => unknown]>([
  ['sorted', list => list.set_order('name', 'DESC', true, false)],
  ['moved to the next page', ({ data }) => data.nextPage()],
  ['moved to the next page and back', ({ data }) => data.nextPage().then(() => data.prevPage())],
])('stores all pasted rows even if the list is %s meanwhile', async (_case, go) => {
  // With two rows to a page, the pasted rows fill the first page, so moving on takes both out of
  // view while the second still waits for its save.
  const pages = { pagination_enabled: true, default_page_size: 2, page_size_options: [] };
  const { list, pasting, save, stored_names } = await begin_paste(['one', 'two'], pages);
  const going = go(list);
  save.release();
  await Promise.all([going, pasting]);
  expect(stored_names()).toEqual(['one', 'two']);
});

// The first row is already being saved and can't be taken back. The second is dropped and keeps
// its stored name. The third is dropped too, but then gets a new text while the refresh is still
// reading, and that text must survive.
test('"Discard" drops pasted rows that are not saved yet, but nothing that is typed afterwards', async () => {
  const { list, pasting, save, stored_names, last } = await begin_paste(['one', 'two', 'three']);
  const [, second] = stored_names();
  const read = server.world.faults.hold('/data/get');
  await list.request_reload();
  const question = connection.notifications.dialog_queue.at(-1)!;
  const reading = question.actions.find(({ name }) => name === 'Discard & refresh')!.callback!();
  await read.ready;
  last().set_value('name', 'typed');
  read.release();
  save.release();
  await reading;
  await settled(list);
  await list.default_save_action!.execute([last()]);
  await pasting;
  expect(stored_names()).toEqual(['one', second, 'typed']);
});

test('copied cells can be pasted again', async () => {
  const list = await open();
  let text = '';
  vi.stubGlobal('navigator', { clipboard: { writeText: async (given: string) => (text = given) } });
  const names = ['name', 'whole', 'decimal', 'day', 'moment', 'clock', 'one', 'party'];
  const fields = names.map(name => list.get_field_by_name(name)!);
  const [source] = list.data.records;
  await list.copy_to_clipboard([source!], fields);
  const cells = read_cells(text)[0]!;
  for (const [index, field] of fields.entries()) {
    // Empty text stands for no value and would be skipped by a paste as well.
    if (!cells[index]) continue;
    const value: Json = await field.read_text(cells[index], source!);
    // A relation is read back as an object with an id, which is what has to match the value of the
    // record.
    const plain = value?.id ?? value;
    expect([field.name, plain]).toEqual([field.name, source!.get_value(field.name)]);
  }
});

test('filling a column redraws the rows only once', async () => {
  const list = await open();
  const field = list.get_field_by_name('name')!;
  // Emptying the other names lets the fill run at once, as no question is asked when no target has
  // a value.
  for (const row of list.data.records.slice(1)) row.set_value('name', '');
  const draw = vi.fn(() => list.data.records.map(row => row.get_value('name')));
  const stop = autorun(draw);
  list.copy_fill_menu({ field, source_row: 0, direction: 'down' });
  stop();
  expect(new Set(draw.mock.results.at(-1)!.value).size).toBe(1);
  // One run comes from autorun itself and one from the whole fill. Stopping right after the fill
  // keeps redraws from the later saves out of the count.
  expect(draw).toHaveBeenCalledTimes(2);
});
