/*
 * Defines products, sales with their lines, the states of a sale and the approval form, along with
 * the rules that run when records change. Choosing a customer fills in the contact, address and
 * salesperson of a sale, and choosing a product fills in the price of a line. Line amounts are
 * worked out from quantity, price and discount, and the sale's total adds them up. Seeds run in
 * the order of the exported list, because sales draw on the stored parties and lines on the stored
 * products and sales.
 */
import type { Db } from '../db/db.ts';
import { add_days } from '../db/domain.ts';
import type { Model, Row } from '../db/model.ts';
import type { Values } from '../http.ts';
import * as f from './seeding.ts';

const category: Model = {
  name: 'product.category',
  label: 'Product category',
  rec_name: 'name',
  fields: { name: f.char('Name', { required: true }) },
  // The position counts: `goods` refers to these by number, 1 for Coffee up to 6 for Tools.
  seed: () => ['Coffee', 'Tea', 'Spices', 'Grains', 'Packaging', 'Tools'].map(name => ({ name })),
};

const goods: [name: string, category: number, price: number][] = [
  ['Coffee beans, dark roast', 1, 14.5],
  ['Coffee beans, light roast', 1, 15.2],
  ['Decaf coffee', 1, 16.9],
  ['Black tea', 2, 7.4],
  ['Green tea', 2, 8.1],
  ['Rooibos', 2, 6.3],
  ['Cinnamon', 3, 3.9],
  ['Cardamom', 3, 12.8],
  ['Smoked paprika', 3, 4.6],
  ['Basmati rice', 4, 2.7],
  ['Quinoa', 4, 5.9],
  ['Rolled oats', 4, 1.9],
  ['Paper bags', 5, 0.12],
  ['Shipping boxes', 5, 1.35],
  ['Label printer', 6, 189],
  ['Hand truck', 6, 92.5],
];
const sizes = ['250 g', '1 kg', '5 kg', '25 kg'];

const product: Model = {
  name: 'product',
  label: 'Product',
  rec_name: 'name',
  by_company: true,
  fields: {
    name: f.char('Name', { required: true }),
    code: f.char('Code', { required: true }),
    category: f.link('Category', 'product.category', { group_by: true }),
    price: f.float('Price', { required: true, prefix: '€ ' }),
    stock: f.integer('In stock'),
    unit: f.choice('Unit', [
      ['piece', 'Piece'],
      ['pack', 'Pack'],
      ['pallet', 'Pallet'],
    ]),
    active: f.flag('Active'),
    picture: { type: 'attachment', description: 'Picture', widget: 'image', target_model: 'attachment' },
    description: { type: 'html', description: 'Description' },
  },
  defaults: () => ({ active: true, unit: 'piece', stock: 0 }),
  // A price of exactly 0 passes, and so does an empty one, since null is not below 0.
  check: row => (row.price < 0 ? { price: 'A price is never below 0' } : {}),
  // One sale line is enough to block deletion, whatever the state of its sale.
  keep: (row, db) =>
    db.all('sale.line').some(line => line.product === row.id)
      ? `${row.name} has been sold already`
      : undefined,
  // Styles the stock cell alone through `_fields`, and just for a stock of exactly 0; an empty
  // stock stays plain.
  row_style: row =>
    row.stock === 0 ? { _fields: { stock: { color: '#b3261e', fontWeight: 'bold' } } } : undefined,
  methods: {
    // An empty stock counts as 0, so it becomes 100.
    restock: rows => {
      for (const row of rows) row.stock = (row.stock ?? 0) + 100;
    },
  },
  seed: () => {
    const dice = new f.Dice(21);
    // One pass over the 16 goods covers one size, so products 1 to 64 hold each of the goods in 4
    // sizes for company 1, and the last 20 start over for company 2. Goods of categories 1 to 4
    // are sold by weight and the price climbs steeply: product 17 is dark roast at 1 kg, 14.5 *
    // 3.6 = 52.2. Categories 5 and 6 use S to XL and smaller steps: product 31 is a label printer
    // M, 189 * 1.2 = 226.8.
    return f.times(84, index => {
      const [name, category, price] = goods[index % goods.length]!;
      const size = Math.floor(index / goods.length) % sizes.length;
      return {
        name: category < 5 ? `${name} ${sizes[size]}` : `${name} ${['S', 'M', 'L', 'XL'][size]}`,
        code: `G${String(1000 + index)}`,
        company: index < 64 ? 1 : 2,
        category,
        price: Math.round(price * (category < 5 ? [1, 3.6, 16, 75] : [1, 1.2, 1.5, 2])[size]! * 100) / 100,
        stock: dice.chance(0.12) ? 0 : dice.number(1, 900),
        unit: dice.pick(['piece', 'pack', 'pallet']),
        active: true,
        description: `<p><b>${name}</b> from small farms. Keep <i>dry and cool</i>.</p>`,
      };
    });
  },
};

/**
 * The order fixes the ids of `sale.state`: draft is 1 and cancelled is 6. Both the computed
 * `state_` and the default `state_: 1` count on it.
 */
export const sale_states: [value: string, label: string, color: string][] = [
  ['draft', 'Draft', '#6b7680'],
  ['checking', 'In credit check', '#b8860b'],
  ['waiting', 'Waits for approval', '#c8553d'],
  ['confirmed', 'Confirmed', '#1f6f78'],
  ['done', 'Done', '#3b7d3b'],
  ['cancelled', 'Cancelled', '#6b7280'],
];

const state: Model = {
  name: 'sale.state',
  label: 'State of a sale',
  rec_name: 'label',
  fields: { label: f.char('Label'), color: f.char('Colour') },
  seed: () => sale_states.map(([value, label, color]) => ({ value, label, color })),
};

const round = (value: number) => Math.round(value * 100) / 100;
/**
 * Four pieces at 14.5 with 5 % off give 58 * 0.95 = 55.1. Missing numbers count as 0, so a
 * half-filled line is worth 0 and not NaN. Each line is rounded by itself, so the total matches
 * the sum of the amounts shown; the total is rounded again because adding decimals leaves tiny
 * binary remainders.
 */
const amount = (line: Values) =>
  round((line.quantity ?? 0) * (line.price ?? 0) * (1 - (line.discount ?? 0) / 100));

const sale: Model = {
  name: 'sale',
  label: 'Sale',
  // A sale has no number until `created` has run, hence the fallback.
  rec_name: row => row.number ?? 'New sale',
  order: [['date', 'DESC']],
  by_company: true,
  fields: {
    number: f.char('Number', { readonly: true }),
    party: f.link('Customer', 'party', {
      required: true,
      group_by: true,
      on_change_method: true,
      domain: "[['kind','=','customer']]",
    }),
    contact: f.link('Contact', 'contact', { key_fields: 'party' }),
    address: f.link('Deliver to', 'address', { key_fields: 'party' }),
    date: f.date('Date', { required: true, group_by: true }),
    delivery: f.datetime('Delivery', { min_date: '{date}' }),
    state: f.choice('State', sale_states, { readonly: true, group_by: true }),
    state_: f.link('State', 'sale.state', {
      readonly: true,
      searchable: false,
      // Turns the state into the id of its row in `sale.state`: 'confirmed' is at index 3, so 4.
      // An unknown state gives -1 + 1 = 0, which becomes null because no row has the id 0.
      compute: row => sale_states.findIndex(([value]) => value === row.state) + 1 || null,
    }),
    priority: f.choice(
      'Priority',
      [
        ['low', 'Low'],
        ['normal', 'Normal'],
        ['urgent', 'Urgent', '#b3261e'],
      ],
      { group_by: true },
    ),
    salesperson: f.link('Salesperson', 'employee', { group_by: true }),
    lines: f.children('Lines', 'sale.line', 'sale'),
    total: f.formula(
      'Total',
      'float',
      'lines',
      (row, db) => round(db.children('sale', row, 'lines').reduce((sum, line) => sum + amount(line), 0)),
      { decimals: 2, prefix: '€ ', searchable: true },
    ),
    phone: {
      type: 'lookup',
      description: 'Customer phone',
      lookup_expression: 'party.phone',
      underlying_field_type: 'char',
      readonly: true,
      compute: (row, db) => db.get('party', row.party)?.phone ?? null,
    },
    reason: f.char('Reason of approval', { readonly: true }),
    comment: f.text('Comment'),
    documents: {
      type: 'attachments',
      description: 'Documents',
      target: 'attachment',
      upload_rules: { accept: ['pdf', 'png', 'jpg', 'jpeg', 'txt'], max_file_size: 5, max_files: 4 },
    },
  },
  defaults: ({ db, session }) => ({
    date: db.today,
    state: 'draft',
    state_: 1,
    reason: '',
    priority: 'normal',
    salesperson: db.get('employee', session.user.id)?.id,
  }),
  // Returns just the fields to overwrite. The contact is the first of the party's contacts and the
  // address its first one for deliveries, or null if there is none. The salesperson falls back to
  // the one already on the sale when the party has none.
  on_change: (values, changed, db) => {
    // Without this test, an edit of another field would reset a contact or address that the user
    // had picked.
    if (!changed.includes('party')) return {};
    const of_party = (model: string) => db.all(model).filter(row => row.party === values.party);
    return {
      contact: of_party('contact')[0]?.id ?? null,
      address: of_party('address').find(row => row.delivery)?.id ?? null,
      salesperson: db.get('party', values.party)?.salesperson ?? values.salesperson ?? null,
    };
  },
  // Looks at the state before the change, so a sale can still be moved to done or cancelled, but
  // not altered afterwards. A new sale has no `before` and skips this test.
  check: (row, before) => {
    if (before && ['done', 'cancelled'].includes(before.state))
      return { state: `${before.number} is closed and can't be changed` };
    // Compares the date part as text, which works because year, month and day stand in that order
    // with fixed lengths. Delivery on the day of the sale is allowed.
    if (row.delivery && row.date && row.delivery.slice(0, 10) < row.date)
      return { delivery: 'Delivery is before the date of the sale' };
    return {};
  },
  // The number is derived from the id, so it can't be set before the row has one: 141 becomes
  // S-0141. From 10000 on, the number simply gets longer.
  created: row => {
    row.number = `S-${String(row.id).padStart(4, '0')}`;
  },
  keep: row => (row.state === 'draft' ? undefined : `${row.number} is no draft any more`),
  // Closed comes before urgent: an urgent sale that is done is read-only and shows no warning.
  status: row =>
    ['done', 'cancelled'].includes(row.state)
      ? { _readonly: true }
      : row.priority === 'urgent'
        ? { urgent: 'This sale is urgent' }
        : undefined,
  row_style: row => (row.priority === 'urgent' ? { backgroundColor: '#fdf0ee' } : undefined),
  methods: {
    mark_urgent: rows => {
      for (const row of rows) row.priority = 'urgent';
    },
    // Writes to the lines, not to the sale, whose total follows as a formula. A missing discount
    // means 10, while a given 0 stays 0 and clears the discounts.
    apply_discount: (rows, { db }, values) => {
      for (const row of rows)
        for (const line of db.children('sale', row, 'lines')) line.discount = Number(values.discount ?? 10);
    },
  },
  seed: db => {
    const dice = new f.Dice(22);
    const customers = db.all('party').filter(row => row.kind === 'customer');
    // Every seventh sale belongs to company 2, and its customer is picked from the same company.
    // The first 12 sales run from today back to 11 days ago and are still open; older ones may be
    // done or cancelled.
    return f.times(140, index => {
      const company = index % 7 === 6 ? 2 : 1;
      const party = dice.pick(customers.filter(row => row.company === company));
      const date = add_days(db.today, index < 12 ? -index : -dice.number(10, 400));
      const states =
        index < 12 ? ['draft', 'confirmed'] : ['draft', 'confirmed', 'done', 'done', 'cancelled'];
      // The party's id serves for the contact and the address too, since the first 64 of each
      // belong to the party with the same number.
      return {
        number: `S-${String(index + 1).padStart(4, '0')}`,
        company,
        party: party.id,
        contact: party.id,
        address: party.id,
        date,
        delivery: `${add_days(date, dice.number(1, 14))} ${dice.pick(['07:30:00', '10:00:00', '14:15:00'])}`,
        state: index < 3 ? ['draft', 'draft', 'confirmed'][index] : dice.pick(states),
        priority: dice.pick(['low', 'normal', 'normal', 'normal', 'urgent']),
        salesperson: party.salesperson,
        comment: dice.chance(0.2) ? 'Please deliver to the back entrance.' : '',
        reason: '',
      };
    });
  },
};

const line: Model = {
  name: 'sale.line',
  label: 'Sale line',
  rec_name: (row, db) => `${row.quantity ?? 0} × ${db.rec_name('product', db.get('product', row.product))}`,
  fields: {
    sale: f.link('Sale', 'sale', { default_value: '{_parent_record.id}' }),
    product: f.link('Product', 'product', { required: true, on_change_method: true }),
    quantity: f.float('Quantity', { required: true, decimals: 0 }),
    price: f.float('Price', { required: true }),
    discount: f.float('Discount %', { decimals: 1 }),
    amount: f.formula('Amount', 'float', 'quantity;price;discount', amount, { decimals: 2 }),
    note: f.char('Note'),
  },
  defaults: () => ({ quantity: 1, discount: 0 }),
  // An empty result leaves the price alone, so changing the quantity doesn't undo a price typed by
  // hand. The same goes for a product that isn't found.
  on_change: (values, changed, db) => {
    const chosen = changed.includes('product') && db.get('product', values.product);
    return chosen ? { price: chosen.price } : {};
  },
  check: row => (row.quantity <= 0 ? { quantity: 'At least 1' } : {}),
  seed: db => {
    const dice = new f.Dice(23);
    const products = db.all('product');
    return db.all('sale').flatMap((sale: Row) => {
      const own = products.filter(row => row.company === sale.company);
      // The first sale is cheap and passes its credit check. The second is far above any limit.
      const cheap = own.filter(row => row.price < 20);
      const dear = own.filter(row => row.price >= 20);
      // Sale 1 has 3 lines of at most 5 pieces below 20, so it stays under 300, while the lowest
      // seeded credit limit is 500. For sale 2 one line is already at least 900 * 20 = 18000, or
      // 17100 with 5 % off, above the highest limit of 10000.
      return f.times(sale.id === 1 ? 3 : dice.number(1, 5), () => {
        const chosen = dice.pick(sale.id === 1 ? cheap : sale.id === 2 ? dear : own);
        return {
          sale: sale.id,
          product: chosen.id,
          quantity: sale.id === 2 ? 900 : dice.number(1, sale.id === 1 ? 5 : 12),
          price: chosen.price,
          discount: dice.chance(0.2) ? 5 : 0,
          note: '',
        };
      });
    });
  },
};

/** What many servers do to a new line: they round its price, give a discount, and add a line for the delivery. */
export function rework_line(row: Row, db: Db) {
  // Changes the given row itself: a price of 15.2 becomes 15, and a discount that was there is
  // replaced.
  Object.assign(row, { price: Math.round(row.price), discount: 3 });
  const note = 'Delivery';
  // The note marks the delivery line, so a sale gets one at most, however many lines are added
  // later.
  if (db.all('sale.line').some(other => other.sale === row.sale && other.note === note)) return;
  db.insert('sale.line', { sale: row.sale, product: 14, quantity: 1, price: 9, discount: 0, note });
}

/** The form that a user fills in when a sale waits for approval. It is never stored. */
const approval: Model = {
  name: 'sale.approval',
  label: 'Approval',
  rec_name: 'reason',
  fields: {
    reason: f.char('Reason', { required: true }),
    valid_until: f.date('Valid until'),
    comment: f.text('Comment'),
  },
  seed: () => [],
};

export const sale_models: Model[] = [category, product, state, sale, line, approval];
