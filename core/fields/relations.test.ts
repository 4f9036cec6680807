/*
 * Checks how link and reference fields read, store, search and name the records they point to. The
 * first tests build a record with `sketch`, whose last argument answers the requests and whose
 * `requests` logs them. The later ones open views on the test server and inject faults there. Many
 * cases concern the companion, the value under the field name plus a dot, such as `party.`, which
 * holds the linked records with their names. Since names arrive after the ids, much depends on the
 * order of reads, writes and answers.
 */
import { autorun } from 'mobx';
import { expect, test, vi } from 'vitest';
import { Record } from '../records/record/record';
import { replace_record } from '../records/record/replacing';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, until, with_server } from '../screens/testing';
import type { Many2OneField } from './many2one';
import type { MultiLinkField } from './multi-link';
import type { MultiReferenceField } from './multi-reference';
import type { ReferenceField } from './reference';
import type { PickerHooks } from './relation-picker';
import { sketch } from './testing';

type Json = any;

const option = (id: number, rec_name = `Row ${id}`) => ({ id, rec_name });
/**
 * Gives requests that are put off until after a draw the time to start and be answered.
 */
const later = () => new Promise(resolve => setTimeout(resolve, 5));

test('loads a missing companion once, after the draw, without marking the record as edited', async () => {
  const { record, requests, field } = sketch(
    [{ name: 'party', type: 'many2one' }],
    { party: 5 },
    {},
    (_path, { ids }) => [option(ids)],
  );
  const drawn: Json[] = [];
  // The autorun stands for a component that draws the name. It runs again when the companion
  // arrives, hence the two entries in `drawn`.
  const stop = autorun(() => drawn.push(field('party').get_string_value(record)));
  field('party').get_value(record);
  expect(requests).toEqual([]);
  await later();
  expect(drawn).toEqual([null, 'Row 5']);
  // The autorun and the direct read both lacked the name, yet they share one request.
  expect(requests).toEqual([['GET /field/get_option_values', { ids: 5, id: 1, view_id: 1 }]]);
  expect(record._changed).toEqual({});
  stop();
});

test('does not request a companion again on every draw after a failure', async () => {
  const { screen, record, requests, field } = sketch(
    [{ name: 'party', type: 'many2one' }],
    { party: 5 },
    {},
    () => {
      throw new Error('No network');
    },
  );
  const { recovery } = screen.connection;
  // Each round reads the value again after the failed answer has come in, as a redraw would.
  // Without a memory of the failure there would be three requests.
  for (let draws = 0; draws < 3; draws++) {
    field('party').get_value(record);
    await later();
  }
  expect(requests).toHaveLength(1);
  // A new connection is a reason to try again, and so is another value.
  recovery.read_now();
  await later();
  expect(requests).toHaveLength(2);
  // Brings the log back to one entry, so a length of 2 below means exactly one new request, made
  // for the new value 6.
  requests.pop();
  field('party').set_value(6, record);
  field('party').get_value(record);
  await later();
  expect(requests).toHaveLength(2);
});

test('ignores the answer for a linked record that is no longer chosen', async () => {
  const waiting: ((rows: Json) => void)[] = [];
  const { record, field } = sketch([{ name: 'party', type: 'many2one' }], { party: 5 }, {}, () => {
    return new Promise(done => waiting.push(done));
  });
  const party = field<Many2OneField>('party');
  const reading = party.extend_value(record);
  party.set_value(option(6, 'Chosen'), record);
  // Answers the request for 5 after 6 has been chosen. Awaiting `reading` makes sure that the late
  // answer was handled before the name is checked.
  waiting[0]([option(5, 'Former')]);
  await reading;
  expect(party.get_string_value(record)).toBe('Chosen');
});

test('stops showing a linked record that a script or the server has removed', async () => {
  const companions = { 'party.': option(5), 'tags.': [option(1), option(2)] };
  const { record, requests, field } = sketch(
    [
      { name: 'party', type: 'many2one' },
      { name: 'tags', type: 'multi_link' },
    ],
    { party: 5, tags: [1, 2], ...companions },
    {},
    (_path, { ids }) => ids.map((id: number) => option(id)),
  );
  // The companions still describe the old links. Tag 1 must vanish at once, and tag 3 has no name
  // until its row is loaded, so "Row 2" stands alone at first.
  record.set_values({ party: null, tags: [2, 3] });
  record.set_value('party', 6);
  // The companion still holds row 5 while the stored id is 6, so there is no matching record to
  // show.
  expect(field('party').get_value(record)).toBeNull();
  record.set_value('party', null);
  const shown = () => ['party', 'tags'].map(name => field(name).get_string_value(record));
  expect(shown()).toEqual([null, 'Row 2']);
  await later();
  // The party is null again before any request goes out. The one request is therefore for the
  // tags, whose third row now has a name.
  expect([shown(), requests.length]).toEqual([[null, 'Row 2,Row 3'], 1]);
  record.set_value('tags', null);
  expect(shown()).toEqual([null, '']);
});

test('loads the companion for the reloaded record too, while that of the former one is on its way', async () => {
  const waiting: ((rows: Json) => void)[] = [];
  const { record, screen, field } = sketch([{ name: 'party', type: 'many2one' }], { party: 5 }, {}, () => {
    return new Promise(done => waiting.push(done));
  });
  // Has the same id as `record` but is another object. If pending loads were tracked by id alone,
  // this one would never get its name.
  const reloaded = new Record({ id: record.id, party: 5 }, screen);
  for (const each of [record, reloaded]) {
    field('party').get_value(each);
    await later();
  }
  for (const answer of waiting) answer([option(5)]);
  await later();
  expect(field('party').get_string_value(reloaded)).toBe('Row 5');
});

test('filters the options by other values of the record, and offers each target once', async () => {
  // The parent has a company but no party, which covers both a filled and an unset
  // `_parent_record` key.
  const parent_record = sketch([{ name: 'party', type: 'many2one' }], { company: 2 }).record;
  // With `value_field` set to `party`, the rows are told apart by their party. Rows 1 and 2 share
  // party 3, so the first one is offered and the second is dropped. Rows 4 and 5 have equal names
  // but different targets, and both stay.
  const rows = [
    { id: 1, party: 3, name: 'Ana', color: 'red', style: '{"fontWeight": "bold", "color": "blue"}' },
    { id: 2, party: 3, name: 'Ana again' },
    { id: 3, party: 4, name: 'Bo', style: '{no' },
    { id: 4, party: 6, rec_name: 'Named by the server' },
    { id: 5, party: 7, rec_name: 'Named by the server' },
  ];
  const { record, requests, field } = sketch(
    [
      { name: 'party', type: 'many2one' },
      { name: 'note', type: 'char' },
      { name: 'kinds', type: 'multi_selection' },
      {
        name: 'contact',
        type: 'many2one',
        key_fields: 'party;party.country;note;kinds;_model;_parent_record.company;_parent_record.party',
        rec_name_field: 'name',
        value_field: 'party',
        group_options: 'address',
      },
    ],
    { party: 5, 'party.': { id: 5, country: 'PE' }, kinds: ['a', ['b']] },
    { root_screen: {}, parent_record },
    () => rows,
  );
  const contact = field<Many2OneField>('contact');
  const options = await contact.getOptions(record, '');
  // Unset values are sent as -1, so they still take part in the filter. The nested kinds ['a',
  // ['b']] are flattened to ['a', 'b'].
  expect(requests[0][1].search).toEqual([
    ['party', '=', 5],
    ['party.country', '=', 'PE'],
    ['note', '=', -1],
    ['kinds', '=', ['a', 'b']],
    ['_model', '=', 'thing'],
    ['_parent_record.company', '=', 2],
    ['_parent_record.party', '=', -1],
  ]);
  // The row's own `color` wins over the one in its style, so blue becomes red. The unreadable
  // style of row 3 gives an empty object instead of an error, and rows without `name` fall back to
  // `rec_name`.
  expect(options.map(({ id, rec_name, style }) => [id, rec_name, style])).toEqual([
    [3, 'Ana', { fontWeight: 'bold', color: 'red' }],
    [4, 'Bo', {}],
    [6, 'Named by the server', {}],
    [7, 'Named by the server', {}],
  ]);
  contact.set_value(options[0], record);
  expect([record.get_value('contact'), contact.get_string_value(record)]).toEqual([3, 'Ana']);
});

test('stores several links as ids, with the names as companion', async () => {
  const { record, requests, field } = sketch(
    [{ name: 'tags', type: 'multi_link' }],
    {},
    {},
    (_path, { ids }) => ids.map((id: number) => option(id)),
  );
  const tags = field<MultiLinkField>('tags');
  // Whole records bring their names along, so these can be shown without a request.
  tags.set_value([option(1, 'One'), option(2, 'Two')], record);
  expect([record.get_value('tags'), tags.get_string_value(record)]).toEqual([[1, 2], 'One,Two']);
  // Bare ids come without names. Both are fetched together, which makes this the one request of
  // the test.
  tags.set_value([5, 7], record);
  await later();
  expect([requests.length, tags.get_string_value(record)]).toEqual([1, 'Row 5,Row 7']);
  expect(tags.get_domain(record)).toEqual({ current_search: [['id', 'in', [5, 7]]] });
  tags.set_value(null, record);
  // The search for no links is still a filter that matches nothing, rather than no filter, and
  // `empty` marks the case.
  expect(tags.get_domain(record)).toEqual({ current_search: [['id', 'in', []]], empty: true });
});

test('reads, stores and searches references to records of several models', async () => {
  // The stored value is a text that looks like a list with single quotes, which the field must
  // split into models and ids.
  const { record, field } = sketch(
    [{ name: 'about', type: 'multi_reference' }],
    { about: "['party,1', 'sale,2']" },
    {},
    () => [option(5)],
  );
  const about = field<MultiReferenceField>('about');
  expect(about.get_value(record)).toEqual([
    { model: 'party', id: 1 },
    { model: 'sale', id: 2 },
  ]);
  // An id has a meaning only together with its model, so each reference contributes a pair of
  // conditions, and the pairs are joined by OR.
  const pair = (model: string, id: number) => [
    ['model', '=', model],
    ['real_id', 'in', [id]],
  ];
  expect(about.get_domain(record)).toEqual({ custom_filter: [['OR', pair('party', 1), pair('sale', 2)]] });
  // The second entry repeats the first in text form, and the third names no model. Neither is
  // stored, which leaves ['party,1'].
  about.set_value([{ model: 'party', id: 1, rec_name: 'Ana' }, 'party,1', { id: 3 }], record);
  expect([record.get_value('about'), about.get_string_value(record)]).toEqual([['party,1'], 'Ana']);
  // Pasting a name must not remove the references.
  expect(await about.read_text('Row 5')).toBeUndefined();
});

test('offers the records of the model that the reference names', async () => {
  const { record, field } = sketch([{ name: 'about', type: 'reference' }], {}, {}, path => [
    option(path.includes('party') ? 4 : 7),
  ]);
  const about = field<ReferenceField>('about');
  about.set_model({ id: 'party' }, record);
  expect(await about.getRecords(record)).toEqual([option(4)]);
  // The same field serves a second record with another model. Going back to the first record must
  // offer the party rows again, not the ones loaded last.
  const other = new Record({ id: 2, about: 'sale,1' }, record.screen);
  expect(await about.getRecords(other)).toEqual([option(7)]);
  expect(await about.getRecords(record)).toEqual([option(4)]);
});

test('a failed request keeps the known models, but not the records of another model', async () => {
  // The handler calls whatever `answer` holds at the time, so the test can switch between good and
  // failed answers.
  let answer: Json = () => [{ id: 'party', rec_name: 'Party' }];
  const { record, field, requests } = sketch([{ name: 'about', type: 'reference' }], {}, {}, () => answer());
  const about = field<ReferenceField>('about');
  await later();
  answer = () => false;
  expect(await about.loadAvailableModels()).toEqual([{ id: 'party', rec_name: 'Party' }]);
  answer = () => [option(4)];
  await about.loadRecords(record, 'party');
  answer = () => false;
  await about.loadRecords(record, 'sale');
  // Records of the former model must not be offered.
  expect(about.available_records).toEqual([]);
  // One request for the models when the field is set up, one for the repeated load, and one for
  // each of the two models' records.
  expect(requests).toHaveLength(4);
});

test('copying a link without a target copies nothing, not the word "null"', async () => {
  const writeText = vi.fn();
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  const { record, field } = sketch([{ name: 'party', type: 'many2one' }]);
  await field('party').copy_to_clipboard(record);
  // Restored before the expectation, so a failing one doesn't leave the stub behind for the next
  // tests.
  vi.unstubAllGlobals();
  expect(writeText).toHaveBeenCalledWith('');
});

test('a reference takes a model first, then one of its records', async () => {
  const { record, field } = sketch([{ name: 'about', type: 'reference' }], {}, {}, path =>
    path === '/data/available_models' ? [{ id: 'party', rec_name: 'Party' }] : [option(4, 'Ana')],
  );
  const about = field<ReferenceField>('about');
  await later();
  about.set_model({ id: 'party' }, record);
  // A model without a record is a state in between. It is stored as "party,null" so that the
  // choice isn't lost, but it doesn't pass validation.
  expect([record.get_value('about'), about.validate(record)]).toEqual(['party,null', false]);
  const [ana] = await about.getRecords(record);
  about.set_record(ana, record);
  expect([record.get_value('about'), about.validate(record)]).toEqual(['party,4', true]);
  expect(about.get_string_value(record)).toBe('Party - Ana');
  about.set_value('party,9', record);
  expect(record.get_value('about')).toBe('party,9');
  about.set_model(null, record);
  expect(record.get_value('about')).toBeNull();
});

with_server();

test('offers the contacts of the chosen customer', async () => {
  const form: Screen = await open_view(connection, 21, { current_search: [['id', '=', 3]] });
  const record = form.active_record as Record;
  const contact = form.get_field_by_name('contact') as Many2OneField;
  const party = form.get_field_by_name('party')!;
  const offered = async () => (await contact.getOptions(record)).map(({ id }) => id);
  // Takes the expected ids straight from the server's table. Both sides are sorted in the same way
  // below, so the order of the answer doesn't matter.
  const of = (id: number) =>
    server.world.db.all('contact').flatMap(row => (row.party === id ? [row.id] : []));
  expect((await offered()).sort()).toEqual(of(Number(record.get_value('party'))).sort());
  party.set_value(option(2), record);
  expect((await offered()).sort()).toEqual(of(2).sort());
  party.set_value(null, record);
  expect(await offered()).toEqual([]);
});

test('offers a customer that was created a moment ago when the options are requested anew', async () => {
  const form: Screen = await open_view(connection, 21, { current_search: [['id', '=', 1]] });
  const party = form.get_field_by_name('party') as Many2OneField;
  const offered = async (anew?: boolean) =>
    (await party.getOptions(form.active_record as Record, '', anew)).map(({ rec_name }) => rec_name);
  // Makes the options known first, so the row inserted next is one that the field has not seen.
  await offered();
  server.world.db.insert('party', { company: 1, name: 'Brand new', kind: 'customer', active: true });
  expect(await offered(true)).toContain('Brand new');
  // The fresh answer must also replace the kept options, or this plain call would lose the new
  // customer again.
  expect(await offered()).toContain('Brand new');
});

test('still offers the known options when a new request fails', async () => {
  const form: Screen = await open_view(connection, 21, { current_search: [['id', '=', 1]] });
  const party = form.get_field_by_name('party') as Many2OneField;
  const record = form.active_record as Record;
  const known = await party.getOptions(record);
  // The request is dropped before it takes effect. The caller sees the error, but the options from
  // the first call must survive it.
  server.world.faults.add({ path: '/field/field_options', drop: 'before' });
  await expect(party.getOptions(record, '', true)).rejects.toThrow();
  expect(await party.getOptions(record)).toEqual(known);
});

test('editing a linked record in a dialog updates its name in the form', async () => {
  const form: Screen = await open_view(connection, 21, { current_search: [['id', '=', 1]] });
  const record = form.active_record as Record;
  // `store` sets the state without counting it as an edit, which the empty `_changed` at the end
  // relies on.
  record.store({ state: 'draft' });
  const party = form.get_field_by_name('party') as Many2OneField;
  await party.edit_record(record);
  const [dialog] = form.current_modals;
  // The save hook is installed when the dialog's actions load, so the test has to wait for the
  // save action and not just for the record.
  await until(() => dialog.active_record && dialog.default_save_action, 'the dialog');
  dialog.get_field_by_name('name')!.set_value('Renamed here', dialog.active_record as Record);
  expect(await dialog.default_save_action!.execute([dialog.active_record as Record])).toBeTruthy();
  await until(() => party.get_string_value(record) === 'Renamed here', 'the new name');
  expect(form.current_modals).toEqual([]);
  // The id is the same after the save, so the form takes over the new name without becoming edited
  // itself.
  expect(record._changed).toEqual({});
});

test('a picked record is written into the order even if a save has replaced the record object', async () => {
  const form: Screen = await open_view(connection, 21, { current_search: [['id', '=', 1]] });
  const record = form.active_record as Record;
  const party = form.get_field_by_name('party') as Many2OneField;
  const list = connection.routes.find(({ name }) => name === 'Parties')!;
  // Without a selection view, `open_search_view` would report an error and return false.
  party.selection_view = list.id;
  const picker = (await party.open_search_view(record)) as Screen;
  // Swaps the record object while the picker is open. The hooks still hold the former one and must
  // find its successor.
  const saved = replace_record(form, record, { ...record._values });
  const other = picker.data.records.find(({ id }) => id !== record.get_value('party'))!;
  (picker._picker as PickerHooks).on_confirm([other]);
  expect(saved.get_value('party')).toBe(other.id);
});

test.each([
  ['party', 5, [[5]]],
  ['party', 5, [[6], [5]]],
  ['tags', [1, 2], [[2, 1]]],
  ['tags', [1, 2], [[1], [2, 1]]],
] as const)('only a different choice counts as an edit: %s, %j, then %j', (name, linked, choices) => {
  const { record, field } = sketch(
    [
      { name: 'party', type: 'many2one' },
      { name: 'tags', type: 'multi_link' },
    ],
    { [name]: linked },
  );
  const changed = vi.fn();
  const relation = field(name) as Many2OneField;
  relation.on_change = changed;
  // No `add` is passed, so each choice replaces the links. The empty picker is enough because the
  // rows are given.
  for (const ids of choices) relation._confirm_picker(record, ids.map(id => ({ id })) as Json, {} as Json);
  // A single choice equals the present links, even in another order, and changes nothing. Of two
  // choices, each differs from the value before it. Going from 5 to 6 and back gives two changes,
  // and the record stays marked as edited.
  expect(changed).toHaveBeenCalledTimes(choices.length === 1 ? 0 : 2);
  expect(record._changed).toEqual(choices.length === 1 ? {} : { [name]: true });
});

test("a picker whose rows can't be loaded stays open and shows the failure", async () => {
  const form: Screen = await open_view(connection, 21, { current_search: [['id', '=', 1]] });
  const party = form.get_field_by_name('party') as Many2OneField;
  party.selection_view = connection.routes.find(({ name }) => name === 'Parties')!.id;
  // The form has its data already, so this single fault hits the picker's own load.
  server.world.faults.add({ path: '/data/get', drop: true, times: 1 });
  const picker = (await party.open_search_view(form.active_record)) as Screen;
  expect(picker.data.load_failure).toBe('network');
});
