/*
 * Defines models that exercise the app: a specimen with many types of field, its items and their
 * parts, attachments, notes and a large inspection form. The specimen carries formulas, looked-up
 * values and a check that can refuse a save, so one form covers many cases. Attachments are
 * referred to by their place in the seed, here and in the machines. The inspection builds its
 * fields in a loop instead of listing them.
 */
import { add_days } from '../db/domain.ts';
import type { Model, ModelField } from '../db/model.ts';
import * as f from './seeding.ts';

/**
 * A complete data URL. The attachment below stores just the part after the comma, the bare base64
 * text.
 */
export const dot =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAgAAAAICAIAAABLbSncAAAAEklEQVR4nGOQz6/AihiGlgQAzqVYAQBZ6rEAAAAASUVORK5CYII=';

/** A picture of a shop front. */
const shop = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1200 360"><rect width="1200" height="360" fill="#e4f0f1"/>
<circle cx="1020" cy="90" r="46" fill="#f2c14e"/><rect x="140" y="120" width="640" height="240" fill="#fff"/>
<rect x="190" y="190" width="250" height="120" fill="#bcd9dc"/><rect x="520" y="180" width="120" height="180" fill="#1f6f78"/>
${Array.from({ length: 8 }, (_, stripe) => `<rect x="${120 + stripe * 85}" y="96" width="85" height="64" fill="${stripe % 2 ? '#fff' : '#c8553d'}"/>`).join('')}
<rect y="350" width="1200" height="10" fill="#15484e"/></svg>`;

const attachment: Model = {
  name: 'attachment',
  label: 'Attachment',
  rec_name: 'filename',
  fields: { filename: f.char('File name'), type: f.char('Type') },
  // The order gives the ids: the specimens show 1 as their picture and list 2 among their files,
  // so `sample.png` must stay first and `terms.txt` second. The contents go into `data` as base64,
  // which isn't listed among the fields.
  seed: () => [
    { filename: 'sample.png', type: 'image/png', data: dot.split(',')[1] },
    {
      filename: 'terms.txt',
      type: 'text/plain',
      data: Buffer.from('Delivery within 14 days.\n').toString('base64'),
    },
    { filename: 'shop.svg', type: 'image/svg+xml', data: Buffer.from(shop).toString('base64') },
  ],
};

const note: Model = {
  name: 'note',
  label: 'Note',
  rec_name: 'name',
  fields: { name: f.char('Title'), description: f.text('Text') },
  seed: () => [],
};

const item: Model = {
  name: 'specimen.item',
  label: 'Specimen item',
  rec_name: 'name',
  fields: {
    name: f.char('Name', { required: true }),
    amount: f.float('Amount'),
    done: f.flag('Done'),
    specimen: f.link('Specimen', 'specimen'),
    remark: f.char('Remark'),
    parts: f.children('Parts', 'specimen.part', 'item'),
  },
  defaults: () => ({ amount: 1, done: false }),
  // Items are dealt out in turn: specimen 1 gets items 1, 4 and 7. Those with an odd number are
  // done.
  seed: () =>
    f.times(9, index => ({
      name: `Item ${index + 1}`,
      amount: index + 0.5,
      done: index % 2 === 0,
      specimen: 1 + (index % 3),
      remark: `Remark ${index + 1}`,
    })),
};

const part: Model = {
  name: 'specimen.part',
  label: 'Part of an item',
  rec_name: 'name',
  fields: { name: f.char('Name', { required: true }), item: f.link('Item', 'specimen.item') },
  // One part for each of the nine items, so part 5 belongs to item 5.
  seed: () => f.times(9, index => ({ name: `Part ${index + 1}`, item: index + 1 })),
};

/** A model with a field of every type that holds a value. */
const specimen: Model = {
  name: 'specimen',
  label: 'Specimen',
  rec_name: 'name',
  fields: {
    name: f.char('Text line', { required: true }),
    memo: f.text('Text area'),
    whole: f.integer('Whole number'),
    decimal: f.float('Decimal number', { decimals: 3 }),
    yes: f.flag('Yes or no'),
    day: f.date('Day', { min_date: '{_today}' }),
    moment: f.datetime('Day and time'),
    clock: { type: 'time', description: 'Time' },
    one: f.choice('One of several', [
      ['red', 'Red', '#b3261e'],
      ['green', 'Green', '#3b7d3b'],
      ['blue', 'Blue', '#1f5fa8'],
    ]),
    several: f.choice(
      'Some of several',
      [
        ['mon', 'Monday'],
        ['wed', 'Wednesday'],
        ['fri', 'Friday'],
      ],
      { type: 'multi_selection' },
    ),
    party: f.link('Linked record', 'party'),
    contact: f.link('Linked record that depends', 'contact', {
      key_fields: 'party',
      widget: 'link_radio_selection',
      // A style in the form that browsers accept: numbers as text, and a relative weight.
      label_style: { fontSize: '15', fontWeight: 'bolder' },
    }),
    tags: f.links('Linked records', 'tag'),
    files: {
      type: 'attachments',
      description: 'Files',
      target: 'attachment',
      upload_rules: { max_file_size: 5 },
    },
    reference: { type: 'reference', description: 'Record of any model' },
    references: { type: 'multi_reference', description: 'Records of several models' },
    items: f.children('Child records', 'specimen.item', 'specimen'),
    extra: { type: 'dynamic_one2many', description: 'Fields that depend on the record' },
    extra_1: f.char('Extra 1', { part_of: 'extra' }),
    extra_2: f.char(
      'Extra 2, with a label of its own because the question is long. Required once extra 1 is filled in',
      {
        part_of: 'extra',
        external_label: true,
        states: JSON.stringify({ required: [['{extra_1}', 'is_not_empty', null]] }),
      },
    ),
    measures: { type: 'dict', description: 'Keys and values' },
    page: { type: 'html', description: 'Formatted text' },
    file: { type: 'binary', description: 'File', filename_field: 'file_name' },
    file_name: f.char('File name'),
    picture: { type: 'attachment', description: 'Picture', widget: 'image', target_model: 'attachment' },
    double: f.formula('Decimal number times two', 'float', 'decimal', row => (row.decimal ?? 0) * 2, {
      decimals: 3,
    }),
    day_after: f.formula('The day after', 'date', 'day', row => row.day && add_days(row.day, 1)),
    summary: {
      type: 'function_classmethod',
      description: 'Worked out by the server',
      underlying_field_type: 'char',
      backend_method_name: 'summarise',
      formula_dependencies: 'name;whole;yes;moment;one;several;tags;contact;page;file',
      readonly: true,
      // The first specimen gives 'Specimen 1 × 7, yes, green'. The texts fall back to nothing and
      // the number to 0, so an empty form still yields a readable line.
      compute: row => `${row.name ?? ''} × ${row.whole ?? 0}${row.yes ? ', yes' : ''}, ${row.one ?? ''}`,
    },
    email: {
      type: 'lookup',
      description: 'Looked up',
      lookup_expression: 'party.email',
      underlying_field_type: 'char',
      readonly: true,
      // Null if no party is chosen or it has no e-mail address.
      compute: (row, db) => db.get('party', row.party)?.email ?? null,
    },
    since: {
      type: 'lookup',
      description: 'Looked up day',
      lookup_expression: 'party.since',
      underlying_field_type: 'date',
      readonly: true,
      compute: (row, db) => db.get('party', row.party)?.since ?? null,
    },
    secret: f.char('Hidden text', { hide_value: true, searchable: false }),
  },
  // The day starts at today, the earliest that the field's `min_date` accepts.
  defaults: ({ db }) => ({ yes: true, one: 'green', day: db.today, whole: 1 }),
  // The two tests are independent and their messages are merged, so one save can be refused for
  // both. 1000 itself still passes. The name 'refuse me' reports two fields at once, which shows
  // how a form copes with several messages.
  check: row => ({
    ...(row.whole > 1000 ? { whole: 'At most 1000' } : {}),
    ...(row.name === 'refuse me' ? { name: 'This name is refused', memo: 'And so is this text' } : {}),
  }),
  methods: {
    // Works on the rows in place; an empty number counts as 0 and becomes 1.
    add_one: rows => {
      for (const row of rows) row.whole = (row.whole ?? 0) + 1;
    },
  },
  // Contact and party share a number because contact n belongs to party n for the first 64, which
  // suits a contact field that depends on the party. The days start tomorrow, so they respect the
  // field's `min_date`. A reference is written as the model's name, a comma and the id, such as
  // 'product,3'.
  seed: db =>
    f.times(3, index => ({
      name: `Specimen ${index + 1}`,
      memo: 'First line\nSecond line',
      whole: 7 + index,
      decimal: 3.125,
      yes: index % 2 === 0,
      day: add_days(db.today, index + 1),
      moment: `${add_days(db.today, 2)} 14:30:00`,
      clock: '08:15:00',
      one: 'green',
      several: ['mon', 'fri'],
      party: index + 1,
      contact: index + 1,
      tags: [1, 4],
      files: [2],
      reference: 'product,3',
      references: ['party,1', 'product,2'],
      measures: { width: 12, height: 30 },
      page: '<h3>Formatted</h3><p>Some <b>bold</b> text and a <a href="https://example.com">link</a>.</p>',
      file: { name: 'hello.txt', type: 'text/plain', data: Buffer.from('Hello\n').toString('base64') },
      file_name: 'hello.txt',
      picture: 1,
      secret: 'hidden',
    })),
};

/** Sections of the inspection form. It has 150 fields, to measure how the app copes with large forms. */
export const inspection_sections = ['Hall', 'Cooling', 'Vehicles', 'Fire safety', 'Hygiene', 'Office'];
/**
 * Six sections of 25 make the 150 fields; a change here or in the list of sections changes the
 * size of the form.
 */
const per_section = 25;

/**
 * Builds the fields in two passes: the loop fills in all sections by one pattern, then a few
 * fields of the first section are adjusted. The adjustments must come last, or the loop would
 * overwrite them.
 */
function inspection_fields(): { [name: string]: ModelField } {
  const fields: { [name: string]: ModelField } = {};
  for (const [section, title] of inspection_sections.entries())
    for (let index = 0; index < per_section; index++) {
      // Both numbers count from 1: the third field of 'Cooling' is s2_f3, with the label 'Cooling
      // 3'.
      const name = `s${section + 1}_f${index + 1}`;
      const label = `${title} ${index + 1}`;
      // The kinds repeat every five fields: text, whole number, flag, choice, date. They are
      // wrapped in functions so that just the picked one is built.
      fields[name] = [
        () => f.char(label),
        () => f.integer(label),
        () => f.flag(label),
        () =>
          f.choice(label, [
            ['good', 'Good', '#3b7d3b'],
            ['poor', 'Poor', '#b3261e'],
          ]),
        () => f.date(label),
      ][index % 5]!();
    }
  // The first field names the record, as `rec_name` points to it, so it gets a telling label and
  // must be filled in.
  fields['s1_f1']!.description = 'Title';
  fields['s1_f1']!.required = true;
  // Replaces the text field that the loop put here, so the count stays at 150. The title goes
  // through `String` with an empty fallback, so a missing title has the length 0.
  fields['s1_f6'] = f.formula(
    'Length of the title',
    'integer',
    's1_f1',
    row => String(row.s1_f1 ?? '').length,
  );
  return fields;
}

const inspection: Model = {
  name: 'inspection',
  label: 'Inspection',
  rec_name: 's1_f1',
  fields: inspection_fields(),
  // The values must suit the kinds that the loop gave these fields: f1 is text, f2 a whole number,
  // f3 a flag and f4 a choice that knows 'good'. The other fields stay unset.
  seed: () =>
    f.times(4, index => ({ s1_f1: `Inspection ${index + 1}`, s1_f2: index, s1_f3: true, s1_f4: 'good' })),
};

/**
 * Items name their specimen by id although specimens come later in this list. That works because
 * their seed writes plain numbers and reads no other model.
 */
export const sample_models: Model[] = [attachment, note, item, specimen, inspection, part];
