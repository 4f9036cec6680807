/*
 * Defines the models for daily work: tasks, deliveries, stock movements, documents and a worklist
 * that joins tasks with sales. The first four seed their own rows, each with its own dice and with
 * dates counted from db.today, so the choices repeat while the days move along with the calendar.
 * The seeds of tasks, deliveries and documents read parties from the database, so parties must be
 * there first. The worklist stores nothing: its union builds the rows from the current tasks and
 * sales.
 */
import { add_days } from '../db/domain.ts';
import type { Model, Row } from '../db/model.ts';
import * as f from './seeding.ts';

/**
 * The end field takes its earliest value from the record's own start through the {start}
 * placeholder. That limit belongs to the field, while check below compares the two values
 * themselves.
 */
const task: Model = {
  name: 'task',
  label: 'Task',
  rec_name: 'title',
  by_company: true,
  fields: {
    title: f.char('Title', { required: true }),
    assignee: f.link('Assignee', 'employee', { group_by: true }),
    party: f.link('Party', 'party'),
    sale: f.link('Sale', 'sale', { key_fields: 'party' }),
    start: f.datetime('Start', { required: true, group_by: true }),
    end: f.datetime('End', { min_date: '{start}' }),
    due: f.date('Due', { group_by: true }),
    state: f.choice(
      'State',
      [
        ['open', 'Open', '#1f6f78'],
        ['blocked', 'Blocked', '#b3261e'],
        ['done', 'Done', '#3b7d3b'],
      ],
      { group_by: true, required: true },
    ),
    progress: f.integer('Progress %'),
    sequence: f.integer('Order', { searchable: false }),
    tags: f.links('Tags', 'tag'),
    description: f.text('Description'),
  },
  // Looks up an employee with the same id as the signed-in user. A user without such an employee,
  // like those with ids from 7 on, gets no assignee instead of an error. The times give a new task
  // one hour, from 09:00 to 10:00 today.
  defaults: ({ db, session }) => ({
    state: 'open',
    assignee: db.get('employee', session.user.id)?.id,
    start: `${db.today} 09:00:00`,
    end: `${db.today} 10:00:00`,
    due: add_days(db.today, 7),
    progress: 0,
  }),
  // Compares the values as text, which works because date and time have a fixed width with the
  // largest unit first. A night task passes, as its later day counts before the hour. Equal times
  // pass, and a missing start or end skips the check. The result maps a field to its message, and
  // an empty object means no complaint.
  check: row => (row.end && row.start && row.end < row.start ? { end: 'The end is before the start' } : {}),
  // Repeats the colors of the state options above, so a change must be made in both places. A
  // state without a color gives no style.
  row_style: row => {
    const color = { open: '#1f6f78', blocked: '#b3261e', done: '#3b7d3b' }[row.state as string];
    return color ? { backgroundColor: color, color } : undefined;
  },
  methods: {
    // Changes the given rows in place and returns nothing. It sets state and progress together, in
    // the same pairing as the seed, where done means 100.
    finish: rows => {
      for (const row of rows) Object.assign(row, { state: 'done', progress: 100 });
    },
  },
  seed: db => {
    const dice = new f.Dice(31);
    const verbs = [
      'Call',
      'Visit',
      'Send samples to',
      'Collect payment from',
      'Check stock for',
      'Write offer for',
    ];
    // Tasks are seeded for company 1, so only parties of that company may be linked to them.
    const parties = db.all('party').filter(row => row.company === 1);
    const tasks = f.times(96, index => {
      const party = dice.pick(parties);
      // The first eight tasks fall on today and are open, so today has work at each start. They
      // skip this draw and the one for the state, so changing the 8 shifts the random values of
      // the tasks that follow.
      const day = add_days(db.today, index < 8 ? 0 : dice.number(-30, 45));
      // The latest start is 16:00, and the end adds one to three hours and a half, so it is 19:30
      // at most and stays on the same day. A start at 7 with a draw of 2 ends at 09:30.
      const hour = dice.number(7, 16);
      // Open stands twice among four items, so about half of the later tasks are open and a
      // quarter each are blocked or done.
      const state = index < 8 ? 'open' : dice.pick(['open', 'open', 'blocked', 'done']);
      return {
        title: `${dice.pick(verbs)} ${party.name}`,
        company: 1,
        assignee: dice.number(1, 6),
        party: party.id,
        sale: null,
        start: `${day} ${String(hour).padStart(2, '0')}:00:00`,
        end: `${day} ${String(hour + dice.number(1, 3)).padStart(2, '0')}:30:00`,
        due: add_days(day, dice.number(0, 5)),
        state,
        progress: state === 'done' ? 100 : dice.pick([0, 10, 25, 50, 75]),
        sequence: index + 1,
        tags: [],
        description: '',
      };
    });
    // Tasks at night, which begin on one day and end on the next.
    const nights = [1, 8, 15].map((days, index) => ({
      title: 'Count the cold store',
      company: 1,
      assignee: 6,
      party: null,
      sale: null,
      start: `${add_days(db.today, days)} 21:30:00`,
      end: `${add_days(db.today, days + 1)} 02:00:00`,
      due: add_days(db.today, days + 1),
      state: 'open',
      progress: 0,
      sequence: tasks.length + index + 1,
      tags: [],
      description: '',
    }));
    // The night tasks come last and continue the numbering: after 96 tasks their sequences are 97,
    // 98 and 99.
    return [...tasks, ...nights];
  },
};

/** Deliveries last whole days, so they have dates without a time zone. */
const delivery: Model = {
  name: 'delivery',
  label: 'Delivery',
  rec_name: 'name',
  order: [['first_day', 'ASC']],
  by_company: true,
  fields: {
    name: f.char('Name', { required: true }),
    party: f.link('Party', 'party'),
    first_day: f.date('First day', { required: true }),
    last_day: f.date('Last day', { min_date: '{first_day}' }),
    carrier: f.choice(
      'Carrier',
      [
        ['own', 'Own van', '#1f6f78'],
        ['road', 'Haulier', '#8a5a00'],
        ['sea', 'Ship', '#2b5fa8'],
      ],
      { required: true, group_by: true },
    ),
  },
  // Both days are today, so a new delivery passes the check below and lasts one day.
  defaults: ({ db }) => ({ first_day: db.today, last_day: db.today, carrier: 'own' }),
  // Dates compare correctly as text because the year comes first. Equal days are fine, as both
  // days count as part of the delivery.
  check: row =>
    row.last_day && row.first_day && row.last_day < row.first_day
      ? { last_day: 'The last day is before the first' }
      : {},
  // Deliveries by ship can't be moved: they show how the app treats locked records.
  status: row => (row.carrier === 'sea' ? { _readonly: true } : undefined),
  // Uses the same colors as the carrier options, which have to be kept in step by hand. An unknown
  // or empty carrier gets no style.
  row_style: row => {
    const color = { own: '#1f6f78', road: '#8a5a00', sea: '#2b5fa8' }[row.carrier as string];
    return color ? { backgroundColor: color } : undefined;
  },
  // Parties come from company 1 only, because the deliveries are seeded for that company.
  seed: db => {
    const dice = new f.Dice(34);
    const parties = db.all('party').filter(row => row.company === 1);
    return f.times(40, index => {
      // The first delivery is fixed to the own van and to today, so there is one today whatever
      // the dice give.
      const carrier = index === 0 ? 'own' : dice.pick(['own', 'own', 'road', 'sea']);
      // Days to add to the first day, so 0 means a delivery of one day and a ship with 5 covers
      // six days. Both numbers are drawn for each row, whichever carrier is chosen, so the carrier
      // doesn't affect how many draws a row uses.
      const days = { own: 0, road: dice.number(0, 2), sea: dice.number(5, 12) }[carrier]!;
      const first_day = add_days(db.today, index === 0 ? 0 : dice.number(-40, 50));
      const party = dice.pick(parties);
      return {
        name: `Goods for ${party.name}`,
        company: 1,
        party: party.id,
        first_day,
        last_day: add_days(first_day, days),
        carrier,
      };
    });
  },
};

/**
 * Time and photo are written out as plain objects because the seeding helpers have none for these
 * types.
 */
const movement: Model = {
  name: 'movement',
  label: 'Stock movement',
  rec_name: 'reference',
  by_company: true,
  fields: {
    reference: f.char('Reference', { required: true }),
    date: f.date('Date', { group_by: true }),
    time: { type: 'time', description: 'Time' },
    // Products on pallets can't be chosen here.
    product: f.link('Product', 'product', { group_by: true, domain: "[['unit','!=','pallet']]" }),
    quantity: f.integer('Quantity'),
    direction: f.choice(
      'Direction',
      [
        ['in', 'In', '#3b7d3b'],
        ['out', 'Out', '#c8553d'],
      ],
      { group_by: true },
    ),
    shelf: f.char('Shelf'),
    employee: f.link('By', 'employee', { group_by: true }),
    cost: f.float('Cost'),
    weight: f.float('Weight kg', { decimals: 3 }),
    checked: f.flag('Checked', { group_by: true }),
    remark: f.char('Remark'),
    photo: { type: 'binary', description: 'Photo' },
    others: f.links('Packed with', 'product'),
  },
  defaults: ({ db }) => ({ date: db.today, direction: 'in', quantity: 1, checked: false }),
  methods: {
    // This is an action on chosen rows, unlike the check of tasks and deliveries, which validates
    // one row and returns messages. It sets the flag in place, and repeating it changes nothing.
    check: rows => {
      for (const row of rows) row.checked = true;
    },
  },
  // Makes 14 movements for each day, going backwards: indexes 0 to 13 are today, 14 to 27
  // yesterday, and the last, 4999, is 357 days ago. So M-00001 is among the newest. Cost and
  // weight are drawn as whole numbers and then divided, which limits them to two and three
  // decimals: 1 to 900 and 0.001 to 99.999. Products and employees are drawn as bare ids, so
  // products 1 to 64 and employees 1 to 6 have to exist.
  seed: db => {
    const dice = new f.Dice(32);
    return f.times(5000, index => ({
      reference: `M-${String(index + 1).padStart(5, '0')}`,
      company: 1,
      date: add_days(db.today, -Math.floor(index / 14)),
      time: `${String(dice.number(6, 19)).padStart(2, '0')}:${String(dice.number(0, 59)).padStart(2, '0')}:00`,
      product: dice.number(1, 64),
      quantity: dice.number(1, 400),
      direction: dice.pick(['in', 'out']),
      shelf: `${dice.pick(['A', 'B', 'C', 'D'])}${dice.number(1, 40)}`,
      employee: dice.number(1, 6),
      cost: dice.number(100, 90000) / 100,
      weight: dice.number(1, 99999) / 1000,
      checked: dice.chance(0.5),
      remark: dice.chance(0.1) ? 'Counted twice, one box was damaged on arrival' : '',
    }));
  },
};

/**
 * The file field takes its file name from the record's name through filename_field, which is why
 * the seeded names end in .txt.
 */
const document: Model = {
  name: 'document',
  label: 'Document',
  rec_name: 'name',
  by_company: true,
  fields: {
    name: f.char('Name', { required: true }),
    kind: f.choice(
      'Kind',
      [
        ['contract', 'Contract'],
        ['certificate', 'Certificate'],
        ['other', 'Other'],
      ],
      { group_by: true },
    ),
    party: f.link('Party', 'party', { group_by: true }),
    date: f.date('Date'),
    file: { type: 'binary', description: 'File', filename_field: 'name' },
  },
  defaults: ({ db }) => ({ date: db.today, kind: 'other' }),
  // Takes each third party, with ids 1, 4, 7 and so on up to 40. All of these must exist, as the !
  // only quiets the type checker and a missing one would fail at party.name. The company is copied
  // from the party, so the two can't disagree. The content is a short text in base64, with the
  // document's number and its party.
  seed: db => {
    const dice = new f.Dice(33);
    return f.times(14, index => {
      const party = db.get('party', index * 3 + 1)!;
      return {
        name: `${dice.pick(['Supply contract', 'Organic certificate', 'Price list'])} ${party.name}.txt`,
        company: party.company,
        kind: dice.pick(['contract', 'certificate', 'other']),
        party: party.id,
        date: add_days(db.today, -dice.number(1, 900)),
        file: {
          name: `document-${index + 1}.txt`,
          type: 'text/plain',
          data: Buffer.from(`Document ${index + 1} of ${party.name}\n`).toString('base64'),
        },
      };
    });
  },
};

/** Open tasks and drafts of sales in one list. Each row names its real record and the form that opens it. */
const worklist: Model = {
  name: 'worklist',
  label: 'Worklist',
  rec_name: 'name',
  by_company: true,
  fields: {
    name: f.char('Name', { readonly: true }),
    day: f.date('Day', { readonly: true, group_by: true }),
    model: f.char('Kind', { readonly: true, group_by: true }),
    real_id: f.integer('Record', { readonly: true }),
    real_model: f.char('Model', { readonly: true }),
    type: f.integer('Form', { readonly: true, searchable: false }),
  },
  // Nothing to store, as union below supplies the rows.
  seed: () => [],
  methods: {
    // Works on rows that keep their day in due, as tasks do, or in date, as sales do. The test
    // asks whether the key exists, not whether it has a value, so a task with an empty due date
    // still counts as a task. An empty day is taken as today and becomes a week from now.
    put_off: (rows, { db }) => {
      for (const row of rows) {
        const day = 'due' in row ? 'due' : 'date';
        row[day] = add_days(row[day] ?? db.today, 7);
      }
    },
  },
  // Ids must be unique across both sources, so each record id is doubled and place is added: task
  // 5 becomes 10 and sale 5 becomes 11. Tasks are thus even and sales odd. A third source would
  // need a factor of 3 and a place of 2. The original id stays available in real_id.
  union: db => {
    const row = (
      model: string,
      type: number,
      place: number,
      record: Row,
      name: string,
      day: string,
    ): Row => ({
      id: record.id * 2 + place,
      company: record.company,
      name,
      day,
      model,
      real_model: model,
      real_id: record.id,
      type,
    });
    // Blocked and done tasks are left out, so a finished task is missing the next time the list is
    // built.
    const tasks = db.all('task').filter(each => each.state === 'open');
    const sales = db.all('sale').filter(each => each.state === 'draft');
    // Sorts by day, earliest first, which works on the text of the dates. Rows of the same day are
    // ordered by their combined id, so the order is the same each time.
    return [
      ...tasks.map(each => row('task', 41, 0, each, each.title, each.due)),
      ...sales.map(each => row('sale', 21, 1, each, `${each.number} is a draft`, each.date)),
    ].sort((a, b) => a.day.localeCompare(b.day) || a.id - b.id);
  },
};

/**
 * The only export here: a model defined above reaches the rest of the program through this list
 * alone.
 */
export const work_models: Model[] = [task, movement, document, worklist, delivery];
