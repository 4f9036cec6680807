/*
 * Defines parties with their contacts and addresses, and the countries, tags and employees that
 * they link to. Sample rows refer to each other by ids that count from 1 in the order of seeding,
 * so the length and order of the short lists matter to the ranges drawn further down. Contacts and
 * addresses are dealt out so that the first 64 of each carry the id of their own party, which the
 * seeds of the sales rely on. A party also reads the sales, to count the open ones and to refuse
 * deletion.
 */
import { add_days } from '../db/domain.ts';
import type { Model } from '../db/model.ts';
import * as f from './seeding.ts';

/** A name in the form of an e-mail address: lower case, without accents and spaces. */
const plain = (name: string) =>
  name
    .normalize('NFD')
    .replace(/[^a-z]/gi, '')
    .toLowerCase();

const country: Model = {
  name: 'country',
  label: 'Country',
  rec_name: 'name',
  fields: { name: f.char('Name', { required: true }), code: f.char('Code') },
  // Two letters of code, a space, then the name: 'DE Germany' is cut at 2 and 3. The ten entries
  // become the ids 1 to 10 that parties and addresses draw from.
  seed: () =>
    'DE Germany|ES Spain|FR France|IT Italy|NL Netherlands|PE Peru|PL Poland|PT Portugal|SE Sweden|TR Türkiye'
      .split('|')
      .map(entry => ({ code: entry.slice(0, 2), name: entry.slice(3) })),
};

const tag: Model = {
  name: 'tag',
  label: 'Tag',
  rec_name: 'name',
  fields: { name: f.char('Name', { required: true }), color: f.char('Colour') },
  // A seeded party draws one tag from ids 1 to 3 and one from 4 to 5, so moving a tag across that
  // border changes which ones can occur together.
  seed: () => [
    { name: 'Wholesale', color: '#1f6f78' },
    { name: 'Retail', color: '#c8553d' },
    { name: 'Export', color: '#7a4fa3' },
    { name: 'Pays late', color: '#b8860b' },
    { name: 'New', color: '#3b7d3b' },
  ],
};

const employee: Model = {
  name: 'employee',
  label: 'Employee',
  rec_name: 'name',
  fields: { name: f.char('Name', { required: true }), email: f.char('E-mail') },
  seed: () =>
    ['Ana Weller', 'Luis Ortega', 'Nora Blank', 'Ben Tanaka', 'Ingrid Holm', 'Tomás Rivera'].map(name => ({
      name,
      email: `${plain(name.split(' ')[0]!)}@example.com`,
    })),
};

/**
 * Names step through this list by 4. As 4 and the length 9 share no factor, nine parties in a row
 * get nine different trades; a length of 8 would use just two.
 */
const trades = [
  'Bakery',
  'Foods',
  'Hardware',
  'Logistics',
  'Market',
  'Paper',
  'Supplies',
  'Textiles',
  'Tools',
];

const party: Model = {
  name: 'party',
  label: 'Party',
  rec_name: 'name',
  by_company: true,
  fields: {
    name: f.char('Name', { required: true }),
    code: f.char('Code', { required: true }),
    kind: f.choice(
      'Kind',
      [
        ['customer', 'Customer', '#1f6f78'],
        ['supplier', 'Supplier', '#7a4fa3'],
      ],
      { required: true, group_by: true },
    ),
    active: f.flag('Active'),
    email: f.char('E-mail'),
    phone: f.char('Phone'),
    country: f.link('Country', 'country', { group_by: true }),
    salesperson: f.link('Salesperson', 'employee', { group_by: true }),
    tags: f.links('Tags', 'tag'),
    since: f.date('Customer since', { max_date: '{_today}' }),
    credit_limit: f.float('Credit limit', { prefix: '€ ' }),
    logo: { type: 'attachment', description: 'Logo', widget: 'image', target_model: 'attachment' },
    notes: f.text('Notes'),
    contacts: f.children('Contacts', 'contact', 'party'),
    addresses: f.children('Addresses', 'address', 'party'),
    card: { type: 'integer', description: 'Form', readonly: true, compute: () => 11 },
    open_sales: f.formula('Open sales', 'integer', '', (row, db) =>
      row.id > 0
        ? db.all('sale').filter(sale => sale.party === row.id && !['done', 'cancelled'].includes(sale.state))
            .length
        : 0,
    ),
  },
  // The salesperson is the employee whose id equals that of the signed-in user, or undefined if
  // there is none.
  defaults: ({ db, session }) => ({
    kind: 'customer',
    active: true,
    since: db.today,
    salesperson: db.get('employee', session.user.id)?.id,
    credit_limit: 1000,
  }),
  // The row itself is left out of the search, or saving it unchanged would report its own code as
  // taken. An empty code or e-mail passes here. Both problems can be reported at once, each under
  // the name of its field.
  check: (row, _before, db) => {
    const twin = db.all('party').find(each => each.code === row.code && each.id !== row.id);
    return {
      ...(twin && row.code ? { code: `${twin.name} has this code` } : {}),
      ...(row.email && !/^\S+@\S+$/.test(row.email) ? { email: 'This is no e-mail address' } : {}),
    };
  },
  // A returned text is the reason for refusing the deletion; undefined lets it go ahead.
  keep: (row, db) =>
    db.all('sale').some(sale => sale.party === row.id)
      ? `${row.name} has sales and can't be deleted`
      : undefined,
  // The strict comparison leaves a row without a value for `active` unstyled.
  row_style: row => (row.active === false ? { color: '#6b7280', fontStyle: 'italic' } : undefined),
  seed: db => {
    const dice = new f.Dice(11);
    // Parties 1 to 48 belong to company 1 and 49 to 64 to company 2, and every fourth is a
    // supplier, so both companies have customers to sell to. Party 8 gets a very long name, but
    // its e-mail address is built from the short one.
    return f.times(64, index => {
      const name = `${f.last_names[index % f.last_names.length]} ${trades[(index * 4) % trades.length]}`;
      return {
        name: index === 7 ? `${name} and Partners International Trading Company (Rotterdam branch)` : name,
        code: `P-${String(index + 1).padStart(3, '0')}`,
        company: index < 48 ? 1 : 2,
        kind: index % 4 === 3 ? 'supplier' : 'customer',
        active: !dice.chance(0.1),
        email: `office@${plain(name)}.example`,
        phone: `+49 30 ${dice.number(100, 999)} ${dice.number(1000, 9999)}`,
        country: dice.number(1, 10),
        salesperson: dice.number(1, 6),
        tags: dice.chance(0.6) ? [dice.number(1, 3), dice.number(4, 5)] : [],
        since: add_days(db.today, -dice.number(20, 2000)),
        credit_limit: dice.pick([500, 1000, 2500, 5000, 10000]),
        notes: dice.chance(0.3) ? 'Calls before each delivery.\nPrefers mornings.' : '',
      };
    });
  },
};

const contact: Model = {
  name: 'contact',
  label: 'Contact',
  rec_name: 'name',
  fields: {
    name: f.char('Name', { required: true }),
    party: f.link('Party', 'party'),
    role: f.choice('Role', [
      ['purchasing', 'Purchasing'],
      ['accounting', 'Accounting'],
      ['warehouse', 'Warehouse'],
    ]),
    email: f.char('E-mail'),
    phone: f.char('Phone'),
  },
  seed: () => {
    const dice = new f.Dice(12);
    // Two rounds over the 64 parties: contacts 1 and 65 both belong to party 1.
    return f.times(128, index => {
      const name = `${dice.pick(f.first_names)} ${dice.pick(f.last_names)}`;
      return {
        name,
        party: (index % 64) + 1,
        role: dice.pick(['purchasing', 'accounting', 'warehouse']),
        email: `${name.split(' ').map(plain).join('.')}@example.com`,
        phone: `+49 170 ${dice.number(100000, 999999)}`,
      };
    });
  },
};

const address: Model = {
  name: 'address',
  label: 'Address',
  // Empty parts are dropped first, so an address without a street shows its city with no stray
  // comma.
  rec_name: row => [row.street, row.city].filter(Boolean).join(', '),
  fields: {
    street: f.char('Street', { required: true }),
    zip: f.char('ZIP code'),
    city: f.char('City', { required: true }),
    country: f.link('Country', 'country'),
    party: f.link('Party', 'party'),
    delivery: f.flag('For deliveries'),
  },
  seed: () => {
    const dice = new f.Dice(13);
    // In the order of the seeded countries: country 4 is Italy and takes `cities[3]`, Torino.
    const cities = [
      'Hamburg',
      'Valencia',
      'Lyon',
      'Torino',
      'Utrecht',
      'Lima',
      'Gdańsk',
      'Porto',
      'Malmö',
      'İzmir',
    ];
    // Addresses 1 to 64 give each party one for deliveries. The other 32 are second addresses, not
    // for deliveries, of parties 1 to 32.
    return f.times(96, index => {
      const country = dice.number(1, 10);
      return {
        street: `${dice.pick(['Harbour Road', 'Mill Street', 'Station Square', 'Long Lane'])} ${dice.number(1, 180)}`,
        zip: String(dice.number(10000, 99999)),
        city: cities[country - 1],
        country,
        party: (index % 64) + 1,
        delivery: index < 64,
      };
    });
  },
};

export const party_models = [country, tag, employee, party, contact, address];
