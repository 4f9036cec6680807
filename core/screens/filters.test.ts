/*
 * Checks how the rows of a list's filter bar turn typed, default and restored values into search
 * clauses, and how clauses become rows again. Most tests open a view on the test server, fill rows
 * whose values live in the bar's record under the row's id, call search and wait for settled
 * before they read the clauses or the found records. Several search twice, because a repeated
 * search must neither change the result nor add rows.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { declare_environment } from '../expr/environment';
import { moment } from '../expr/temporal';
import type { Clause } from '../expr/types';
import { createField } from '../fields/create-field';
import { getOperator } from '../fields/filter-operators';
import { Action } from '../records/action/action';
import { plain_screen } from '../records/testing';
import { snack_texts } from '../session/testing';
import { Filter } from './filter';
import type { Filters } from './filters';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, with_server } from './testing';

type Json = any;

with_server();
// One test declares the browser environment, which would otherwise stay in force for the tests
// after it.
afterEach(() => declare_environment('native'));

// Each case gives the field's definition, the type of the row's input, the operator after setField
// and the operators on offer. The first operator need not be on offer: an amount starts with
// "ilike" but offers "=", ">" and "<".
test.each<[string, Json, string, string, string[]]>([
  ['a text', { type: 'char' }, 'char', 'ilike', ['=', 'ilike']],
  ['a choice', { type: 'selection' }, 'multi_selection', 'in', ['in', 'not in']],
  ['a relation', { type: 'many2one' }, 'multi_link', 'in', ['in', 'not in']],
  [
    'a relation that is searched by name',
    { type: 'many2one', char_search: true },
    'char',
    'ilike',
    ['=', 'ilike'],
  ],
  ['a flag', { type: 'boolean' }, 'selection', '=', ['=', '!=']],
  ['a day', { type: 'date' }, 'date', '=', ['=', '>', '<']],
  ['an amount', { type: 'float' }, 'float', 'ilike', ['=', '>', '<']],
  ['a long text', { type: 'text' }, 'char', 'ilike', ['=', 'ilike']],
  ['a formatted text', { type: 'html' }, 'char', 'ilike', ['=', 'ilike']],
  ['a day with limits', { type: 'date', min_date: '{_today}' }, 'date', '=', ['=', '>', '<']],
  [
    'a relation with a widget',
    { type: 'many2one', widget: 'link_radio_selection' },
    'multi_link',
    'in',
    ['in', 'not in'],
  ],
  ['a computed flag', { type: 'formula', underlying_field_type: 'boolean' }, 'selection', '=', ['=', '!=']],
])(
  'the filter row for %s has a suitable input and operators',
  (_case, definition, type, operator, offered) => {
    // The field is read-only on records, so that the test shows that the row's own field can be
    // edited all the same.
    const fields = [{ name: 'searched', readonly: true, ...definition }];
    const { screen, data } = plain_screen({ fields, get_widget: () => false });
    // A group with just a screen and a record is enough here, because setField only clears the
    // value in the record and creates the field.
    const row = new Filter({}, { screen, record: data.addRecord({ values: { id: -1 } }) } as Json);
    row.setField(screen.fields[0]!);
    const field = row.field as Json;
    expect([field.type, row.operator && row.operator.value]).toEqual([type, operator]);
    expect([field.name, row.field_name, field.readonly]).toEqual([row.id, 'searched', false]);
    expect(row.operator_options.map(({ value }) => value)).toEqual(offered);
    // Limits and widgets belong to records. The row drops them, so a search can go beyond the
    // field's earliest date.
    expect([field.widget, field.min_date || false]).toEqual([undefined, false]);
    // Among these cases, only flags get a plain selection. Choices become a multi_selection and
    // keep their own options.
    if (type === 'selection')
      expect(field.attributes.selection_options).toEqual([
        { value: '1', label: 'True' },
        { value: '0', label: 'False' },
      ]);
  },
);

test('shows a default filter of the view, and applies it with the first search', async () => {
  const default_filters = [{ field: 10001, operator: 'ilike', default_value: 'bakery', quick_filter: true }];
  const list = await open_view<SpreadsheetScreen>(connection, 10, [], { default_filters });
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  const names = () => list.data.records.map(row => String(row.get_value('name')));
  const [row] = bar.active_filters;
  // On opening, the row already shows "bakery", but the list is still unfiltered, hence the false.
  expect([
    row!.field && row!.field.get_value(bar.record),
    names().every(name => /bakery/i.test(name)),
  ]).toEqual(['bakery', false]);

  // An empty filter row is not part of the search, and disappears after it.
  bar.addFilter();
  bar.search(false);
  await settled(list);
  expect(list.current_search).toEqual([['name', 'ilike', 'bakery']]);
  expect([bar.active_filters.length, names().every(name => /bakery/i.test(name))]).toEqual([1, true]);
});

// Definitions hold values as texts, which the row converts: "500.5" becomes 500.5, "true" becomes
// "1" and "5" for a relation becomes [5]. A single choice becomes a list, and its "=" becomes
// "in". A 0 counts as a value, and a relation compared with "ilike" keeps its text.
test.each<[string, string, Json, Clause]>([
  ['total', '=', 0, ['total', '=', 0]],
  ['total', '>', '500.5', ['total', '>', 500.5]],
  ['active', '=', 'true', ['active', '=', '1']],
  ['state', '=', 'draft', ['state', 'in', ['draft']]],
  ['state', 'not in', '["draft", "done"]', ['state', 'not in', ['draft', 'done']]],
  ['party', 'in', '5', ['party', 'in', [5]]],
  ['party', 'ilike', 'bakery', ['party', 'ilike', 'bakery']],
])(
  'a default filter of the view becomes a clause of the search: %s %s %j',
  async (name, operator, default_value, clause) => {
    const view = name === 'active' ? 10 : 20;
    // Default filters refer to a field by its id, so it is looked up by name first.
    const field = server.world.designs.view(view)!.fields.find(each => each.name === name)!.id;
    const default_filters = [{ field, operator, default_value }];
    const list = await open_view<SpreadsheetScreen>(connection, view, [], { default_filters });
    const bar = list.filters;
    if (!bar) throw new Error('There is no filter bar');
    bar.search(false);
    await settled(list);
    // A single row afterwards means that the clause went back into the view's own row and did not
    // add a second one.
    expect([list.current_search, bar.active_filters.length]).toEqual([[clause], 1]);
  },
);

test("a relation's filter offers all targets until the filter that it depends on has a value", async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  // The definition comes from another view, but the field is created on this list, so that it
  // looks for the party in this list's filter bar.
  const contact = server.world.designs.view(21)!.fields.find(({ name }) => name === 'contact') as Json;
  bar.addFilter();
  const row = bar.active_filters.at(-1)!;
  row.setField(createField(contact, list));
  const offered = async () => (await (row.field as Json).getOptions(bar.record)).length;
  const all = server.world.db.all('contact');
  expect(await offered()).toBe(all.length);
  // The party is set in its own row, not on a record. The next call must then offer only the
  // contacts of that party.
  bar.get_filter_fname('party')!.set_value(all[0]!.party);
  expect(await offered()).toBe(all.filter(({ party }) => party === all[0]!.party).length);
});

test('changing the field of a filter row clears its value, and empty rows are not searched for', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  // One valid value for each type, in the form that the row's input stores. The keys also serve as
  // the types of the fields below.
  const typed: Json = {
    char: 'a',
    integer: 1,
    float: 1.5,
    date: '2026-03-10',
    datetime: '2026-03-10 10:00:00',
    time: '10:00:00',
    boolean: '1',
    selection: ['a'],
    multi_selection: ['a'],
    many2one: [{ id: 1, rec_name: 'One' }],
    multi_link: [{ id: 1, rec_name: 'One' }],
  };
  const selection_options = [{ value: 'a', label: 'A' }];
  const fields = Object.keys(typed).map((type, at) =>
    createField({ id: 900 + at, name: type, type, selection_options }, list),
  );
  // Collects a description of each mismatch instead of stopping at the first, so that a failure
  // names all the wrong pairs among the 121 combinations of 11 types.
  const sent: string[] = [];
  for (const from of fields)
    for (const to of fields) {
      // Without the cleaning, the first row could be one from the previous pair.
      bar.clean();
      bar.addFilter();
      const [row] = bar.active_filters as [Filter];
      row.setField(from);
      if (row.has_value) sent.push(`${from.type} at first`);
      if (row.field) row.field.set_value(typed[from.type], bar.record);
      if (!row.has_value) sent.push(`${from.type} is not`);
      row.setField(to);
      // A leftover from the former type would count as a value here, as an empty list would in a
      // number field.
      if (row.has_value) sent.push(`${from.type} as ${to.type}`);
      if (row.field) row.field.set_value(typed[to.type], bar.record);
      for (const nothing of ['', null, undefined]) {
        if (row.field) row.field.set_value(nothing, bar.record);
        if (row.has_value) sent.push(`${to.type} with ${JSON.stringify(nothing)}`);
      }
    }
  // The checks with empty values repeat for each former type, so duplicates are removed to keep
  // the report short.
  expect([...new Set(sent)]).toEqual([]);
});

test('keeps unsent input in the filter rows when the list is grouped or reloaded', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  bar.addFilter();
  const row = bar.active_filters.at(-1)!;
  row.setField(list.get_field_by_name('total')!);
  row.field && row.field.set_value(500, bar.record);
  // Grouping and reloading both happen before the row is sent, and neither may discard the row or
  // its 500.
  await list.set_group_by(['party'], true, false);
  await settled(list);
  await list.do_search();
  await settled(list);
  expect([bar.active_filters.at(-1), bar.record.get_value(row.id), list.group_by]).toEqual([
    row,
    500,
    ['party'],
  ]);
  bar.search(false);
  await settled(list);
  // Only now does the row become a clause. It has the "ilike" that setField chose for a float, and
  // the grouping stays.
  expect([list.current_search, list.group_by]).toEqual([[['total', 'ilike', 500]], ['party']]);
});

// "1,250" can mean 1250 or 1.25, so the user is asked to choose instead of getting a guess. The
// whole-number case uses an integer field.
test.each([
  ['total', '1,250', /Total: Write 1250 or 1,25/],
  ['total', 'about 500', /Total: This number can't be read/],
  ['id', '7.5', /Write a whole number/],
])("does not search for a number that can't be read: %s %s", async (name, typed, message) => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  bar.addFilter();
  const row = bar.active_filters.at(-1)!;
  row.setField(
    createField({ id: 1, type: name === 'id' ? 'integer' : 'float', name, description: 'Total' }, list),
  );
  row.field && row.field.set_value(typed, bar.record);
  // A refused search returns false and starts no loading, and the row keeps the typed text so that
  // the user can correct it.
  expect([bar.search(false), list.data.loading, row.has_value]).toEqual([false, false, true]);
  expect(snack_texts(connection)).toEqual([expect.stringMatching(message)]);
  expect(bar.record._errors[row.id]).toMatch(/read|Write/);
  row.field && row.field.set_value('1250', bar.record);
  expect(bar.search(false)).toBe(true);
  await settled(list);
  // The corrected text is sent as a number, not as "1250".
  expect(list.current_search.map(([, , value]) => value)).toEqual([1250]);
});

test('a single filter can be removed from a restored list', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  await list.do_search({ current_search: [['total', '>', 500]] });
  await settled(list);
  const session = connection.ensureNavigationSession('any');
  // Capturing and restoring puts the list through the same steps as a return to it, so `sent` must
  // afterwards still hold parts that can be removed.
  session.capture(list);
  await session.restore_into(list);
  bar.remove_sent(bar.sent[0]!);
  await settled(list);
  expect(list.current_search).toEqual([]);
});

/** Adds a filter, as a user does in the sheet, and searches. */
async function filter_by(list: SpreadsheetScreen, name: string, value: unknown, operator?: string) {
  const bar = list.filters as Filters;
  bar.addFilter();
  const row = bar.active_filters.at(-1)!;
  // The order matters: setField clears the value and resets the operator, so both are set after
  // it.
  row.setField(list.get_field_by_name(name)!);
  if (operator) row.setOperator(getOperator(operator));
  row.field && row.field.set_value(value, bar.record);
  bar.search(false);
  await settled(list);
  return bar;
}
// The typed and the stored names differ in straight and curly apostrophes, and some texts end with
// a blank. Both operators must find the name regardless.
test.each([
  ['Bakery ', 'ilike', 'Almeida Bakery'],
  ["O'Brien", 'ilike', "O'Brien Foods"],
  ['O’Brien ', 'ilike', "O'Brien Foods"],
  ["D'Angelo", 'ilike', 'D’Angelo Shoes'],
  ["D'Angelo Shoes", '=', 'D’Angelo Shoes'],
])('a search for "%s" (%s) finds %s, and again', async (typed, operator, found) => {
  for (const name of ["O'Brien Foods", 'D’Angelo Shoes'])
    server.world.db.insert('party', { name, company: 1, active: true });
  const list = await open_view<SpreadsheetScreen>(connection, 10);
  const bar = await filter_by(list, 'name', typed, operator);
  const names = () => list.data.records.map(row => row.get_value('name'));
  // Other names may match as well. The exact list is only compared with that of the second search.
  expect(names()).toContain(found);
  const all = names();
  bar.search(false);
  await settled(list);
  expect([names(), bar.active_filters.length]).toEqual([all, 1]);
  // The bar shows the user's own operator and text, whatever was done to them in order to match
  // both apostrophes.
  expect(bar.sent.map(part => [part.clause[1], bar.sent_text(part).trim()])).toEqual([
    [operator, typed.trim()],
  ]);
  bar.remove_sent(bar.sent[0]!);
  await settled(list);
  expect(list.current_search).toEqual([]);
});

test('finds the same again if there are two filters for one field of the view', async () => {
  const default_filters = [{ field: 10001, operator: 'ilike', description: 'Name' }];
  const list = await open_view<SpreadsheetScreen>(connection, 10, [], { default_filters });
  await filter_by(list, 'name', 'bakery');
  const bar = await filter_by(list, 'name', 'al');
  const names = () => list.data.records.map(row => row.get_value('name'));
  const found = names();
  // All the names found with "al" still contain "bakery", so the second filter narrows the first
  // and does not replace it.
  expect(found.filter(name => !/bakery/i.test(String(name)))).toEqual([]);
  bar.search(false);
  await settled(list);
  // The view's row for the name had no value at first, so there are two clauses and not three.
  expect([list.current_search.length, names()]).toEqual([2, found]);
});

// The zones differ in where a local day lies in UTC: Kathmandu is 5:45 ahead, so its 6 September
// begins at 18:15 UTC on the 5th, and Kiritimati is 14 hours ahead.
describe.each(['UTC', 'America/Santiago', 'Asia/Kathmandu', 'Pacific/Kiritimati'])('in %s', zone => {
  // In Chile, this day begins at 1:00.
  const day = '2026-09-06';
  // Reads the text in the current zone and gives the UTC text that the server stores. It must be
  // called inside a test, after the zone has been set.
  const local = (text: string) => moment(text).utc().format('YYYY-MM-DD HH:mm:ss');
  // In order of time, so that slice(1, 4) gives the three tasks within the day.
  const titles = ['Day before', 'First', 'Noon', 'Last', 'Day after'];
  let list: SpreadsheetScreen;
  // Goes through the titles, not the records, so the result is in order of time and leaves out any
  // other tasks.
  const found = () => titles.filter(title => list.data.records.some(row => row.get_value('title') === title));
  async function open_tasks(default_filters: Json[] = []) {
    // The first task is at 1:00 because midnight does not exist on this day in Chile. Its
    // neighbours are one minute before the day and exactly at the start of the next.
    const times = ['2026-09-05 23:59', `${day} 01:00`, `${day} 12:00`, `${day} 23:59:59`, '2026-09-07 00:00'];
    for (const [at, title] of titles.entries()) {
      const start = local(times[at]!);
      server.world.db.insert('task', { company: 1, title, state: 'open', start, end: start });
    }
    const order = [['title', 'ASC']];
    // Without pages, all tasks are loaded at once, so a missing title means that the filter left
    // it out.
    const view = { pagination_enabled: false, smart_filters: [], default_filters };
    list = await open_view<SpreadsheetScreen>(connection, 40, { order } as Json, view);
  }
  // Read while the tests are being collected, before any of them has changed the zone.
  const { TZ } = process.env;
  beforeEach(() => {
    process.env.TZ = zone;
  });
  afterEach(() => {
    process.env.TZ = TZ;
  });

  // A value at the start of a day stands for the whole day, so ">" skips the rest of it and finds
  // only the day after. Noon is a moment, so ">" still finds the last task of the same day. The
  // shown text has a time only in the second case.
  test.each([
    ['=', `${day} 00:00`, titles.slice(1, 4), '09/06/2026'],
    ['>', `${day} 00:00`, ['Day after'], '09/06/2026'],
    ['<', `${day} 00:00`, ['Day before'], '09/06/2026'],
    ['=', `${day} 12:00`, ['Noon'], '09/06/2026 12:00:00'],
    ['>', `${day} 12:00`, titles.slice(3), '09/06/2026 12:00:00'],
  ])('a filter for a day means the whole day: %s %s', async (operator, time, wanted, text) => {
    // The tasks are created anew in each case, because their UTC times depend on the zone.
    await open_tasks();
    const bar = await filter_by(list, 'start', local(time), operator);
    expect(found()).toEqual(wanted);
    expect(bar.sent.map(part => [part.clause[1], bar.sent_text(part)])).toEqual([[operator, text]]);
    bar.search(false);
    await settled(list);
    expect([found(), bar.active_filters.length]).toEqual([wanted, 1]);
  });

  test('filters from one day to another include both days, and stay in their rows', async () => {
    const field = server.world.designs.view(40)!.fields.find(({ name }) => name === 'start')!.id;
    // Two required rows for the same field, told apart only by their operators.
    await open_tasks(['>=', '<='].map(operator => ({ field, operator, required: true })));
    const bar = list.filters as Filters;
    // Both rows get the start of the same day. For "<=", this must reach to the end of the day, or
    // only the first moment would be found.
    for (const row of bar.active_filters) row.set_value(local(`${day} 00:00`));
    bar.search(false);
    await settled(list);
    expect(found()).toEqual(titles.slice(1, 4));
    const texts = bar.active_filters.map(row => row.field && row.field.get_string_value(bar.record));
    // Neither row may show the end of the day, or the next day, that the search may have used as
    // its limit.
    expect(texts).toEqual(['09/06/2026', '09/06/2026']);
  });
});

test('in a browser, a quick filter searches once the user stops typing', async () => {
  const default_filters = [{ field: 10001, operator: 'ilike', quick_filter: true, debounce_time: 20 }];
  const list = await open_view<SpreadsheetScreen>(connection, 10, [], { default_filters });
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  // Replaced so that calls can be counted without a request to the server.
  const searches = vi.spyOn(bar, 'search').mockReturnValue(true);
  const [row] = bar.active_filters;
  const type = async (...texts: string[]) => {
    for (const text of texts) row!.field && row!.field.set_value(text, bar.record);
    // Three times the row's delay of 20 ms, so a pending search has had time to start.
    await new Promise(resolve => setTimeout(resolve, 60));
  };
  await type('b');
  // Outside a browser, typing alone starts no search.
  expect(searches).not.toHaveBeenCalled();
  declare_environment('web');
  await type('ba', 'bak');
  // Both texts are set within one delay, so the second restarts the wait and only one search
  // follows.
  expect(searches).toHaveBeenCalledTimes(1);
});

test('keeps a search for a part of a name, and can filter by hidden and read-only columns', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  const bar = list.filters;
  if (!bar) throw new Error('There is no filter bar');
  // A relation searched by a part of its name needs a text row, because its usual row compares
  // ids.
  const search: Clause[] = [['party', 'ilike', '%Bakery%']];
  await list.do_search({ current_search: search });
  await settled(list);
  const party = list.get_field_by_name('party')!;
  // On a record, these would hide the field, lock it and run a script. The rows are then built
  // again, to show that they take over none of this.
  Object.assign(party.attributes, { states: '{"invisible": true}', readonly_if: 'true', on_change: 'x = 1' });
  bar.setInitialFilters();
  const row = bar.get_filter_fname('party')!;
  const rows = bar.active_filters.filter(({ field_name }) => field_name === 'party');
  // The bar can have more than one row for the party. The one made for the text clause is the
  // last.
  const text = rows.at(-1)!;
  expect([text.field && text.field.get_value(bar.record), text.operator && text.operator.value]).toEqual([
    '%Bakery%',
    'ilike',
  ]);
  expect(text.field && text.field.get_state_attrs(bar.record)).toMatchObject({
    invisible: false,
    readonly: false,
  });
  expect([text.field && text.field.on_change, row.field_options.length > 3]).toEqual([false, true]);
  bar.search(false);
  await settled(list);
  // The same clause comes back, so the percent signs were not added a second time.
  expect(list.current_search).toEqual(search);
});

// The row gets back a value that suits its input: true becomes "1" and false becomes "0", which
// still counts as a value. A number searched with "ilike" stays a number and offers the number
// operators.
test.each<[string, Clause, Json, string[]]>([
  ['a number that was searched as a part of a text', ['total', 'ilike', 500], 500, ['=', '>', '<']],
  ['a number', ['total', '>', 500], 500, ['=', '>', '<']],
  ['a flag from a link', ['active', '=', true], '1', ['=', '!=']],
  ['a flag that is off', ['active', '=', false], '0', ['=', '!=']],
])('a filter opened again shows %s', async (_case, clause, value, offered) => {
  const list = await open_view<SpreadsheetScreen>(connection, clause[0] === 'active' ? 10 : 20);
  await list.do_search({ current_search: [clause] });
  const bar = list.filters;
  const row = bar && bar.get_filter_fname(clause[0]);
  if (!row) throw new Error('There is no such row');
  expect([bar.record.get_value(row.id), row.operator_options.map(option => option.value)]).toEqual([
    value,
    offered,
  ]);
  // The row must also show a readable text, even for a flag that is off.
  expect(row.field && row.field.get_string_value(bar.record)).toBeTruthy();
});

test('"Clear filters" in a dialog with the sales of one customer does not show those of others', async () => {
  const party = await open_view(connection, 11, { current_search: [['id', '=', 1]] });
  const { id } = party.actions.find(({ name }) => name === 'sales')!;
  // Opens the sales as a dialog whose link to the party is its id, which limits the list to this
  // customer.
  const link = { type: 'link', target_view: 20, key_fields: 'id', modal: true, inline_loading: true };
  await new Action({ ...link, id }, party).execute();
  const dialog = party.current_modals[0] as SpreadsheetScreen;
  await settled(dialog);
  // What the dialog shows before any search of the user, for comparison at the end.
  const own = dialog.data.records.map(({ id }) => id);
  await dialog.do_search({ ...dialog.search_state, current_search: [['number', '=', 'None']] });
  await settled(dialog);
  // The customer must have sales, or the last comparison would hold for two empty lists. The
  // search for "None" must find nothing, so that clearing it has a visible effect.
  expect([own.length > 0, dialog.data.records]).toEqual([true, []]);
  dialog.filters && dialog.filters.show_all();
  await settled(dialog);
  // Clearing removes the user's search but keeps the limit to the customer, so exactly the first
  // rows return.
  expect(dialog.data.records.map(({ id }) => id)).toEqual(own);
});
