/*
 * Defines machines and their parts, with sample rows for both. A part points to a machine through
 * one of two links, `machine` or `spare_of`, and these feed the separate lists `parts` and
 * `spares` on the machine. The sample rows name suppliers, contacts, employees, attachments and
 * products by bare ids, so they depend on the order in which those models seed their own rows.
 */
import { add_days } from '../db/domain.ts';
import type { Model } from '../db/model.ts';
import * as f from './seeding.ts';

/** The shop's machines: their views use settings that few other views need. */
const machine: Model = {
  name: 'machine',
  label: 'Machine',
  rec_name: 'name',
  fields: {
    name: f.char('Name', { required: true }),
    serial: f.char('Serial number'),
    kind: f.choice(
      'Kind',
      [
        ['scale', 'Scale', '#1f6f78'],
        ['oven', 'Oven', '#c8553d'],
        ['truck', 'Truck', '#2b5fa8'],
      ],
      { group_by: true, required: true },
    ),
    running: f.flag('Running'),
    power: f.float('Power'),
    hours: f.integer('Hours run'),
    bought: f.date('Bought on'),
    note: f.text('Note'),
    supplier: f.link('Supplier', 'party'),
    // The user chooses a contact, and the field stores the contact's party.
    maker: f.link('Maker', 'contact', {
      value_field: 'party',
      rec_name_field: 'name',
      group_options: 'party',
      read_fields: 'party',
    }),
    grade: f.link('Grade', 'tag'),
    users: f.links('Who may use it', 'employee'),
    manuals: { type: 'attachments', description: 'Manuals', target: 'attachment' },
    record: { type: 'reference', description: 'Used for' },
    parts: f.children('Parts', 'machine.part', 'machine'),
    spares: f.children('Spare parts', 'machine.part', 'spare_of'),
    /** Id of the view that lists the spare parts. */
    spares_view: f.integer('View of spare parts', { searchable: false }),
    years: f.formula('Hours a day', 'float', 'hours', row => (row.hours ?? 0) / 365, { decimals: 1 }),
  },
  defaults: ({ db }) => ({ kind: 'scale', bought: db.today, running: true, hours: 0, spares_view: 502 }),
  // A machine whose `running` is empty is greyed like one that is switched off.
  row_style: row => (row.running ? undefined : { color: '#6b7280', fontStyle: 'italic' }),
  methods: {
    // Changes the given rows in place and returns nothing.
    switch_off: rows => {
      for (const row of rows) row.running = false;
    },
  },
  // The third machine, at index 2, gets serial X-1074, power 5, 1460 hours and a purchase 800 days
  // back. Hours grow in steps of 730, twice 365, so `years` comes out whole: 0, 2, 4 and 6.
  seed: db =>
    (
      [
        ['Scale at the door', 'scale', true],
        ['Bread oven', 'oven', true],
        ['Small oven', 'oven', false],
        ['Old truck', 'truck', true],
      ] as const
    ).map(([name, kind, running], index) => ({
      name,
      kind,
      running,
      serial: `X-${1000 + index * 37}`,
      power: 0.5 + index * 2.25,
      hours: index * 730,
      bought: add_days(db.today, -400 * index),
      note: 'Clean it on Fridays',
      supplier: 2 + index,
      maker: 1 + index,
      grade: 1,
      users: [1, 2],
      manuals: [2],
      record: `product,${index + 1}`,
      spares_view: 502,
    })),
};

const part: Model = {
  name: 'machine.part',
  label: 'Part',
  rec_name: 'name',
  fields: {
    name: f.char('Name', { required: true }),
    price: f.float('Price'),
    replaced: f.date('Replaced on'),
    remark: f.char('Remark'),
    machine: f.link('Machine', 'machine'),
    spare_of: f.link('Spare of', 'machine'),
  },
  defaults: ({ db }) => ({ replaced: db.today, price: 1 }),
  // The first 8 parts are built in, two for each of the 4 machines, and the last 4 are spares, one
  // for each. The unused link is null, so no sample part turns up in both lists.
  seed: db =>
    f.times(12, index => ({
      name: ['Belt', 'Lamp', 'Filter'][index % 3],
      price: 4.5 + index,
      replaced: add_days(db.today, -30 * index),
      remark: '',
      machine: index < 8 ? 1 + (index % 4) : null,
      spare_of: index < 8 ? null : 1 + (index % 4),
    })),
};

export const machine_models: Model[] = [machine, part];
