/*
 * Checks make_plan in two ways: a table of hand-written cases with the plan expected for each, and
 * random histories played in a World that has a user, a device, a network and a server. In the
 * World, follow_plan describes the waiting saves to make_plan and carries out the answer, serve
 * stands for the server, and read brings the results back to the device. Errors thrown on the way
 * mark broken rules, and settle finally compares the server with what was typed last. A history
 * that fails is shortened before it is reported.
 */
import { expect, test } from 'vitest';
import { Dice } from '../../../../devserver/data/seeding';
import { largest_save, make_plan, type Plan, type Save, type State } from './plan';
import { small_save } from './values';

/**
 * The keys of lengths are short field names and get the record as a prefix, so { note: 9 } for
 * 'stop' becomes 'stop.note' with length 9. What is in more replaces a whole field instead of
 * adding to it: a case that gives its own values or copies has to list them completely.
 */
const save = (at: number, state: State, record: string, lengths: object, more?: Partial<Save>): Save => {
  const values = new Map(Object.entries(lengths).map(([name, length]) => [`${record}.${name}`, length]));
  return {
    id: `${at}`,
    state,
    at,
    saved_at: at,
    record,
    copies: [record],
    values,
    makes: [],
    names: [],
    links: [],
    owners: [],
    choices: new Map('closed' in lengths ? [[`${record}.closed`, record]] : []),
    is_photo: 'photo' in lengths,
    ...more,
  };
};
/**
 * Marks a save of a stop as belonging to a trip by a link alone. The trip is not among its copies,
 * because the save changes nothing in it.
 */
const of_trip = { links: ['trip'] };
const new_line = { makes: ['line'], copies: ['order', 'line'] };
/**
 * Replaces the values that save() derives, so the cases that use it pass {} as lengths. The line
 * is among the copies but not in makes, which is how a change differs from a creation.
 */
const of_line = { copies: ['order', 'line'], values: new Map([['line.note', 9]]) };
/**
 * One of these can leave as a save of its own, but the cases below expect two of them in one save
 * to be taken apart or kept apart.
 */
const photo = 4_000_000;
/**
 * Maps each value to the copy it belongs to, so 'line.kind' gives 'line'. Spread into a save, it
 * replaces the default choices, including the one that save() makes for 'closed'.
 */
const chosen = (...values: string[]) => ({
  choices: new Map(values.map(value => [value, value.split('.')[0]!])),
});

// A case lists just the parts of the plan that matter to it, and the check at the end of the table
// fills in the rest. The first one reads: the photo in save 1 is too large, so the user is asked
// about '1', while the note in save 2 leaves, and moving has to be exactly '2'.
test.each<[string, Save[], Partial<Plan>]>([
  [
    'small saves pass a photo that is too large',
    [save(1, 'too large', 'stop', { photo }), save(2, 'held', 'stop', { note: 9 })],
    { send: ['2'], ask: ['1'] },
  ],
  [
    'a smaller photo takes the place of one that is too large, before the end of its record',
    [
      save(1, 'too large', 'stop', { photo: 2 * photo }),
      save(2, 'held', 'stop', { closed: 1 }),
      save(3, 'held', 'stop', { photo }),
    ],
    { join: ['1', '3'] },
  ],
  [
    'a new line that is corrected before it leaves arrives as corrected',
    [save(1, 'held', 'order', { note: 9 }, new_line), save(2, 'held', 'order', {}, of_line)],
    { join: ['1', '2'] },
  ],
  [
    'a new line is not corrected in a save that its order has followed since',
    [
      save(1, 'held', 'order', { note: 9 }, new_line),
      save(2, 'held', 'order', { closed: 1 }),
      save(3, 'held', 'order', {}, of_line),
    ],
    { send: ['1'], moving: new Set(['1', '2', '3']) },
  ],
  [
    'a trip waits until the user has decided about its stop',
    [
      save(1, 'refused', 'stop', { note: 9 }, of_trip),
      save(2, 'held', 'trip', { closed: 1 }),
      save(3, 'held', 'other trip', { note: 9 }),
    ],
    { send: ['3'], ask: ['1'], undecided: new Set(['1', '2']) },
  ],
  [
    'a trip passes a stop that the user keeps as it is',
    [
      save(1, 'refused', 'stop', { note: 9 }, { ...of_trip, is_kept: true }),
      save(2, 'held', 'trip', { closed: 1 }),
    ],
    { send: ['2'], ask: ['1'] },
  ],
  [
    'a trip waits for a stop whose new product was refused',
    [
      save(1, 'refused', 'product', { name: 9 }, { makes: ['product'] }),
      save(2, 'held', 'stop', { product: 9 }, { names: ['product'], links: ['trip', 'product'] }),
      save(3, 'held', 'trip', { closed: 1 }),
    ],
    { ask: ['1'], undecided: new Set(['1', '2', '3']) },
  ],
  [
    'photos that no server takes together are taken apart at once',
    [save(1, 'held', 'stop', { photo, other_photo: photo }, { has_parts: true })],
    { apart: '1' },
  ],
  [
    'a new record with its photos leaves as a whole',
    [save(1, 'held', 'stop', { finished: 1, photo }, { makes: ['stop'], has_parts: true })],
    { send: ['1'] },
  ],
  [
    'text passes a photo that was cut off, and the end of its record and of its trip waits',
    [
      save(1, 'broken', 'stop', { photo }, of_trip),
      save(2, 'held', 'stop', { note: 9 }),
      save(3, 'held', 'stop', { closed: 1 }),
      save(4, 'held', 'trip', { closed: 1 }),
    ],
    { send: ['2'], moving: new Set(['1', '2', '3', '4']) },
  ],
  [
    'the end of a record passes a photo that is too large after "Keep"',
    [save(1, 'too large', 'stop', { photo }, { is_kept: true }), save(2, 'held', 'stop', { closed: 1 })],
    { send: ['2'], ask: ['1'] },
  ],
  [
    'text leaves without the end of its record that was saved with it, if that has to wait for a photo',
    [save(1, 'broken', 'stop', { photo }), save(2, 'held', 'stop', { note: 9, closed: 1 })],
    { split: { save: '2', values: ['stop.closed'] } },
  ],
  [
    'a photo that was cut off is replaced by the next one',
    [save(1, 'broken', 'stop', { photo }), save(2, 'held', 'stop', { photo })],
    { replaced: { save: '1', values: ['stop.photo'] } },
  ],
  [
    'nobody is asked about the end of a record that the server refused before a photo was added',
    [save(1, 'refused', 'stop', { closed: 1 }), save(2, 'broken', 'stop', { photo })],
    { send: ['2'], undecided: new Set(['1']) },
  ],
  [
    'nobody is asked about a text that went ahead of its own choice, while that waits for a photo',
    [
      save(1, 'broken', 'stop', { photo }),
      save(2, 'refused', 'stop', { note: 9 }, { saved_at: 2 }),
      save(3, 'held', 'stop', { state: 9 }, { ...chosen('stop.state'), saved_at: 2 }),
    ],
    { send: ['1'], moving: new Set(['1', '2', '3']) },
  ],
  [
    'nobody is asked about a text that went ahead of the start of its trip, while that waits for a photo',
    [
      save(1, 'broken', 'trip', { photo }),
      save(2, 'held', 'trip', { state: 9 }, chosen('trip.state')),
      save(3, 'refused', 'stop', { note: 9 }, of_trip),
    ],
    { send: ['1'], moving: new Set(['1', '2']), undecided: new Set(['3']) },
  ],
  [
    'a photo that was added to a new line does not make its save large',
    [
      save(1, 'held', 'trip', { note: 9 }, { copies: ['trip', 'line'], makes: ['line'] }),
      save(2, 'held', 'trip', { photo }, { copies: ['trip', 'line'] }),
    ],
    { send: ['1'], moving: new Set(['1', '2']) },
  ],
  [
    'the next saves leave while the device reads the result of the last one',
    [
      save(1, 'done', 'stop', { note: 9 }, of_trip),
      save(2, 'held', 'stop', { note: 9 }),
      save(3, 'held', 'trip', { note: 9 }),
    ],
    { send: ['2', '3'], moving: new Set(['1', '2', '3']) },
  ],
  [
    'a save that names a refused record is passed by later ones of other values if the user keeps it',
    [
      save(1, 'refused', 'product', { name: 9 }, { makes: ['product'], is_kept: true }),
      save(2, 'held', 'stop', { product: 9 }, { names: ['product'] }),
      save(3, 'held', 'stop', { note: 9 }),
    ],
    { send: ['3'], ask: ['1'] },
  ],
  [
    'photos that are too large for one save stay apart',
    [save(1, 'refused', 'stop', { photo }), save(2, 'held', 'stop', { other_photo: photo })],
    { send: ['2'] },
  ],
  [
    'a photo that gets lost on a weak line is not joined with a refused save',
    [save(1, 'refused', 'stop', { note: 9 }), save(2, 'too large', 'stop', { photo })],
    { ask: ['1', '2'] },
  ],
  [
    'a refused save waits for the answer to later ones, which may help',
    [save(1, 'refused', 'stop', { note: 9 }), save(2, 'sent', 'stop', { note: 9 })],
    { moving: new Set(['2']) },
  ],
  [
    'a stop that was moved to a new trip waits for that, and its former trip for the stop',
    [
      save(1, 'held', 'stop', { trip: 9 }, { names: ['new trip'], links: ['trip', 'new trip'] }),
      save(2, 'held', 'trip', { closed: 1 }),
      save(3, 'held', 'new trip', { note: 9 }, { makes: ['new trip'] }),
    ],
    { send: ['3'], moving: new Set(['1', '2', '3']) },
  ],
  [
    'a refused stop waits for the line that was corrected in its own list',
    [
      save(1, 'refused', 'stop', {}, { copies: ['stop', 'line'], values: new Map([['line.amount', 9]]) }),
      save(2, 'held', 'line', { amount: 9 }),
    ],
    { send: ['2'] },
  ],
  [
    'a refused stop waits for the row that was added in the form of its trip',
    [
      save(1, 'refused', 'stop', { note: 9 }, of_trip),
      save(
        2,
        'held',
        'trip',
        {},
        { copies: ['trip', 'line'], makes: ['line'], links: ['stop'], owners: ['stop'] },
      ),
    ],
    { send: ['2'] },
  ],
  [
    'a trip can be reopened for a refused stop',
    [
      save(1, 'refused', 'stop', { note: 9 }, of_trip),
      save(2, 'held', 'trip', { closed: 5 }, { choices: new Map() }),
    ],
    { send: ['2'], ask: ['1'] },
  ],
  [
    'a new product is corrected at once, and ticked after the stop that names it',
    [
      save(1, 'refused', 'product', { price: 9 }, { makes: ['product'] }),
      save(2, 'held', 'stop', { product: 9 }, { names: ['product'], links: ['product'] }),
      save(3, 'held', 'product', { price: 9, closed: 1 }),
    ],
    { split: { save: '3', values: ['product.closed'] } },
  ],
  [
    'a later choice is tried with a refused record that others need, because that may lack it',
    [
      save(1, 'refused', 'product', { price: 9 }, { makes: ['product'] }),
      save(2, 'held', 'stop', { product: 9 }, { names: ['product'], links: ['product'] }),
      save(3, 'held', 'product', { unit: 9 }, chosen('product.unit')),
    ],
    { tried: ['1', '3'] },
  ],
  [
    'a choice that was tried with a refused record and did not help is taken out again',
    [
      save(
        1,
        'refused',
        'product',
        { price: 9, unit: 9 },
        { makes: ['product'], tried: { at: 3, values: new Set(['product.unit']) } },
      ),
      save(2, 'held', 'stop', { product: 9 }, { names: ['product'], links: ['product'] }),
    ],
    { out: '1' },
  ],
  [
    'the user is asked once each later choice was tried',
    [
      save(1, 'refused', 'product', { price: 9 }, { makes: ['product'] }),
      save(2, 'held', 'stop', { product: 9 }, { names: ['product'], links: ['product'] }),
      save(3, 'held', 'product', { unit: 9 }, { ...chosen('product.unit'), was_tried: true }),
    ],
    { ask: ['1'], undecided: new Set(['1', '2', '3']) },
  ],
  [
    'a photo is tried with a refused new record after the later choices',
    [
      save(1, 'refused', 'stop', { note: 9 }, { makes: ['stop'] }),
      save(2, 'held', 'stop', { photo }),
      save(3, 'held', 'stop', { closed: 1 }, { was_tried: true }),
    ],
    { tried: ['1', '2'] },
  ],
  [
    'states that follow a refused one reach the server one after the other',
    [
      save(1, 'refused', 'stop', { note: 9, state: 9 }, chosen('stop.state')),
      save(2, 'held', 'stop', { note: 9, state: 9 }, chosen('stop.state')),
    ],
    { split: { save: '2', values: ['stop.state'] } },
  ],
  [
    'a refused save is not joined with a state that waits for an earlier photo',
    [
      save(1, 'broken', 'stop', { photo }),
      save(2, 'refused', 'stop', { note: 9 }),
      save(3, 'held', 'stop', { state: 9 }, chosen('stop.state')),
    ],
    { send: ['1'], ask: ['2'], moving: new Set(['1']), undecided: new Set(['2', '3']) },
  ],
  [
    'states that wait for a photo reach the server one after the other',
    [
      save(1, 'broken', 'stop', { photo }),
      save(2, 'held', 'stop', { state: 9 }, chosen('stop.state')),
      save(3, 'held', 'stop', { state: 9 }, chosen('stop.state')),
    ],
    { send: ['1'], moving: new Set(['1', '2', '3']) },
  ],
  [
    'a new line keeps its kind, though the state of its order waits for a photo',
    [
      save(1, 'broken', 'order', { photo }),
      save(
        2,
        'held',
        'order',
        {},
        {
          ...new_line,
          ...chosen('order.state', 'line.kind'),
          values: new Map([
            ['order.state', 9],
            ['line.kind', 9],
          ]),
        },
      ),
    ],
    { split: { save: '2', values: ['order.state'] } },
  ],
  [
    'a correction replaces what was typed before it in another form',
    [
      save(1, 'refused', 'trip', { note: 9 }),
      save(2, 'refused', 'stop', { amount: 9 }),
      save(3, 'held', 'trip', {}, { copies: ['trip', 'stop'], values: new Map([['stop.amount', 9]]) }),
    ],
    { replaced: { save: '2', values: ['stop.amount'] } },
  ],
  [
    'a new stop that is refused does not wait for a photo that needs it',
    [
      save(1, 'refused', 'stop', { note: 9, closed: 1 }, { makes: ['stop'] }),
      save(2, 'broken', 'stop', { photo }),
      save(3, 'held', 'stop', { note: 9 }),
    ],
    { join: ['1', '3'] },
  ],
  [
    'a stop keeps its place before its trip when it is corrected',
    [
      save(1, 'refused', 'stop', { note: 9 }, of_trip),
      save(2, 'held', 'trip', { closed: 1 }),
      save(3, 'held', 'stop', { note: 9 }, of_trip),
    ],
    { join: ['1', '3'] },
  ],
  [
    'a trip that is closed while it is refused does not overtake its stops',
    [
      save(1, 'refused', 'trip', { note: 9 }, { copies: ['trip', 'stop'] }),
      save(2, 'held', 'stop', { note: 9 }, of_trip),
      save(3, 'held', 'trip', { closed: 1 }),
    ],
    { send: ['2'] },
  ],
])('%s', (_case, saves, expected) => {
  // Unless a case says otherwise, what moves is exactly what is sent. A case without send gets an
  // empty set here.
  const moving = new Set(expected.send);
  // A case that doesn't list the undecided saves accepts any set. The other parts are strict:
  // toEqual ignores undefined properties, but a split or join that no case expected makes the test
  // fail.
  const undecided = expect.any(Set);
  expect(make_plan(saves)).toEqual({ send: [], ask: [], moving, undecided, ...expected });
});

/*
 * The rest is a small world to try the plan in. Trips have stops, and both have lines. A user saves them at random, and
 * the network comes and goes. The line and the server don't take large requests. The server refuses empty values, all
 * changes of what is closed, and to close some records without their photo. When everything has settled, it must have what
 * was typed last.
 */

interface Value {
  /**
   * The size that counts against the limits of the line and the server. Typed text has 9 here, and
   * anything above 99 is treated as a photo.
   */
  length: number;
  /**
   * The server refuses a request with such a value, and the user corrects it by typing a new one
   * with length 9.
   */
  is_empty?: boolean;
  /** True for a record that can't be closed without its photo. */
  needs_photo?: boolean;
  /** The record or line that it names. */
  link?: string;
}
/** By copy and field, such as "stop 2.note". The field "id" stands for the creation of the copy. */
type Values = Map<string, Value>;
/**
 * Cuts at the first dot, so 'stop 2.note' gives 'stop 2'. Names of copies must not contain a dot.
 */
const copy_of = (key: string) => key.split('.')[0]!;
const length_of = (values: Values) => [...values.values()].reduce((sum, { length }) => sum + length, 0);
const text_of = (values: Values) =>
  [...values]
    .map(([key, { is_empty, link, length }]) => {
      // Used for the log alone. A large photo reads as 'stop 2.photo (4 MB)', and a plain text as
      // its key without brackets.
      const more = [is_empty && 'empty', link, length > 99 && `${length / 1e6} MB`].filter(Boolean);
      return more.length ? `${key} (${more})` : key;
    })
    .join(', ');

/**
 * A save as the device keeps it. Its Value objects are the same ones that the book, the requests
 * and the server hold, and several checks compare them by identity, so a Value must be replaced
 * and never changed in place.
 */
interface Waiting {
  id: string;
  state: State;
  /**
   * Gives the order of the saves. Parts of a save get fractions, so that they stay between their
   * neighbours: save 5 can become 5, 5.001 and 5.002.
   */
  at: number;
  record: string;
  values: Values;
  /** The fields that were refused first. "Discard" gives up only these. */
  refused?: Set<string>;
  /** The user knows of the refusal, and lets other records go on. */
  is_kept?: boolean;
  is_part?: boolean;
  /** The first part of a save has the same. */
  saved_at?: number;
  /** A later save that is sent with it, because it was refused, and its values before that. */
  tried?: { later: Waiting; values: Values };
  /**
   * Set when a later save is taken out of a refused one again, so that the plan doesn't try the
   * same pair for ever. Any join clears it.
   */
  was_tried?: boolean;
}

/**
 * Plays user, device, network and server in one object. A value goes from the book and the saves
 * into a request, from there to the server, and its answer waits until the device reads it. The
 * device may learn about the server only through answers and known; the checks look at both sides.
 */
class World {
  /**
   * Explains a failure, and also shows settle whether a round has changed anything. A step that
   * makes progress therefore has to write a line here.
   */
  readonly log: string[] = [];
  private time = 0;
  /**
   * Counts the parts of all saves together, so that a part which is cut again can't get an id that
   * is already in use.
   */
  private parts = 0;
  private is_online = false;
  /** The longest save that the server takes, and the longest request that gets over the line. */
  private largest = 4_500_000;
  /**
   * Smaller than the limit of the server, so until settle lifts it, a photo of 4 MB breaks off on
   * the way. Two photos of 1 MB with one text make 2,000,009 and break off too.
   */
  private line = 2_000_000;

  /** What was typed last, without what was discarded. */
  private readonly book: Values = new Map();
  /**
   * These three exist from the start and are known to the server, so no save has to create them.
   */
  private copies = ['trip 1', 'stop 1', 'line 1'];
  /**
   * Shared by all kinds, and raised before use. The first new copy gets 2, and a stop that follows
   * 'trip 2' is called 'stop 3'.
   */
  private count = 1;
  /** The trip of each stop, and the stop or trip of each line. */
  private readonly owners = new Map(Object.entries({ 'stop 1': 'trip 1', 'line 1': 'stop 1' }));

  /**
   * Not sorted by time, since a save that is taken out of another one goes to the end. Whoever
   * needs the order has to compare at.
   */
  private saves: Waiting[] = [];
  /** The copies whose ids on the server are known to the device. */
  private readonly known = new Set(this.copies);
  /**
   * The ids of saves that the user has corrected once. The second decision about the same save
   * discards it, which keeps settle from going round in circles.
   */
  private readonly corrected = new Set<string>();

  private readonly server: Values = new Map();
  /**
   * What is on its way. A request leaves this list when the server handles it or when it gets
   * lost.
   */
  private requests: { id: string; values: Values }[] = [];
  /**
   * Answers that the device has not read yet, by the id of the save. They outlast a lost
   * connection, so a save in doubt can still find out what became of it.
   */
  private readonly answers = new Map<string, State>();

  /** The user saves a trip, a stop with a line, or a line in a list of its own. */
  private save_some(dice: Dice) {
    const values: Values = new Map();
    const type = (key: string, more?: Partial<Value>) => values.set(key, { length: 9, ...more });
    // The user doesn't change what is closed. is_closed looks at the copy and its direct owner,
    // and the server uses the same test, so both agree on what is open.
    const open = this.copies.filter(copy => !this.is_closed(copy, this.book));
    const some = (kind: string, fits: (copy: string) => boolean = () => true) =>
      dice.pick(open.filter(copy => copy.startsWith(kind) && fits(copy)));
    // Registers the copy and its owner at once, but the server learns of it through the typed 'id'
    // field. Discarding that field later undoes the creation.
    const create = (kind: string, owner?: string) => {
      const copy = `${kind} ${++this.count}`;
      this.copies.push(copy);
      if (owner) this.owners.set(copy, owner);
      type(`${copy}.id`);
      return copy;
    };
    // Until the server has a new line, the app changes it only where it was created.
    const can_change = (line: string, record: string) =>
      this.known.has(line) ||
      this.saves.some(each => each.record === record && each.values.has(`${line}.id`));

    const kind = dice.pick(['trip', 'stop', 'stop', 'line']);
    // Both picks are made whatever the kind is, because the object is built before it is indexed.
    // A trip has no owner, and without an open one a new stop or line can't be created.
    const owner = { trip: undefined, stop: some('trip'), line: some('stop') }[kind];
    // In about 7 of 10 cases an existing record is changed, if there is one that fits. A line in a
    // list of its own has to be known to the server or created by a waiting save of that same
    // list.
    let record = dice.chance(0.7) && some(kind, copy => kind !== 'line' || can_change(copy, copy));
    if (!record) {
      if (kind !== 'trip' && !owner) return;
      record = create(kind, owner);
      // Names the owner as a link, so that the plan sees that the owner must reach the server
      // first. A line made in the form of its record needs no such link, as both are in one save.
      if (owner) type(`${record}.of`, { link: owner });
    }
    for (const name of ['note', 'amount'])
      if (dice.chance(0.5)) type(`${record}.${name}`, { is_empty: dice.chance(0.15) });
    // The list holds 1 twice, so half of the photos have 1 MB and get over the line alone. Those
    // of 4 and 8 MB don't before settle.
    for (const name of ['photo', 'other_photo'])
      if (dice.chance(0.15)) type(`${record}.${name}`, { length: dice.pick([1, 1, 4, 8]) * 1_000_000 });
    const link = dice.pick(this.copies);
    // Links to any copy, also a closed one, but not to the record that this save creates, since a
    // save can't name what it makes itself.
    if (dice.chance(0.1) && !values.has(`${link}.id`)) type(`${record}.other`, { link });
    if (kind !== 'line' && dice.chance(0.3)) {
      const line = some(
        'line',
        copy => this.owners.get(copy) === record && can_change(copy, record as string),
      );
      // The line is used if the chance comes up and there is one, and otherwise a new one is made.
      // A new record has no lines yet, so it gets a new one in either case.
      const changed = dice.chance(0.5) && line ? line : create('line', record);
      type(`${changed}.note`, { is_empty: dice.chance(0.15) });
      if (dice.chance(0.3)) type(`${changed}.photo`, { length: 1_000_000 });
    }
    if (dice.chance(0.15)) type(`${record}.state`);
    if (values.size) this.save(record, values);
    if (kind !== 'line' && dice.chance(0.15)) {
      // A record gets this condition only if a photo was typed for it. The closing then depends on
      // that photo arriving before it or with it.
      const needs_photo = this.book.has(`${record}.photo`) && dice.chance(0.5);
      this.save(record, new Map([[`${record}.closed`, { length: 9, needs_photo }]]));
    }
  }

  private save(record: string, values: Values) {
    const at = ++this.time;
    // The book takes the same Value objects as the save. That lets settle tell the last typed note
    // from an earlier one, even if both have length 9.
    for (const [key, value] of values) this.book.set(key, value);
    this.saves.push({ id: `save ${at}`, state: 'held', at, record, values });
    this.log.push(`save ${at} of ${record}: ${text_of(values)}`);
  }

  /** The user corrects a save. If that didn't help, the user discards it. */
  private decide(about: Waiting) {
    // Covers empty values and photos of 4 and 8 MB. A refusal for another reason, such as a
    // missing photo, leaves this list empty, and the save is discarded at once.
    const wrong = [...about.values].filter(([, { is_empty, length }]) => is_empty || length > 2_000_000);
    const is_corrected = wrong.length > 0 && !this.corrected.has(about.id);
    this.corrected.add(about.id);
    // A correction is a new save with a later time. It is left to the plan to join it with the
    // refused one or to let it replace the old values.
    if (is_corrected) this.save(about.record, new Map(wrong.map(([key]) => [key, { length: 9 }])));
    else this.discard(about, about.refused ?? new Set(wrong.map(([key]) => key)));
  }

  private keep(about: Waiting) {
    this.log.push(`keeps ${about.id}`);
    about.is_kept = true;
  }

  private discard(about: Waiting, refused: ReadonlySet<string>) {
    this.log.push(`discards ${[...refused]} of ${about.id}`);
    // Giving up the 'id' of a copy gives up the copy itself, and through the loop below also what
    // belongs to it: without 'trip 2', its stops and their lines go too.
    const gone = new Set([...refused].filter(key => key.endsWith('.id')).map(copy_of));
    // Owners are older than what belongs to them.
    for (const copy of this.copies) if (gone.has(this.owners.get(copy)!)) gone.add(copy);
    this.copies = this.copies.filter(copy => !gone.has(copy));
    for (const { id, values } of this.saves)
      for (const [key, value] of values) {
        // A value is lost if its copy is gone or if it names one that is gone. Without this,
        // another save would wait for a record that nobody creates any more.
        const is_lost = gone.has(copy_of(key)) || gone.has(value.link!);
        // In other saves just the lost values go. The refused fields are given up in the save in
        // question alone, so the same field typed again later stays.
        if (!is_lost && !(id === about.id && refused.has(key))) continue;
        values.delete(key);
        // Removes the entry only if it is this very value. If save 1 is discarded and save 3 has
        // typed the same note since, the book keeps the note of save 3.
        if (this.book.get(key) === value) this.book.delete(key);
      }
    // What is left of the save was not what the user gave up, so it gets a new attempt. If nothing
    // is left, the next line drops it.
    Object.assign(about, { state: 'held', refused: undefined, is_kept: false });
    this.saves = this.saves.filter(({ values }) => values.size);
  }

  /** Tells the plan what waits on the device. */
  private described(): Save[] {
    return this.saves.map(({ values, ...each }) => {
      // The record comes first even if the save has no value of its own for it, as with a save
      // that changes just a line.
      const copies = [...new Set([each.record, ...[...values.keys()].map(copy_of)])];
      const makes = copies.filter(copy => values.has(`${copy}.id`) && !this.known.has(copy));
      const lengths = new Map([...values].map(([key, { length }]) => [key, length]));
      const links = [...values.values()].flatMap(({ link }) => link ?? []);
      // Has to come before the owner is added to the links. The owner orders the saves, but it is
      // not something that this save names to the server.
      const names = links.filter(copy => !this.known.has(copy));
      links.push(...[this.owners.get(each.record) ?? []].flat());
      // Closing and state are the values whose order counts, so they are reported as choices.
      // Texts and photos are not.
      const chosen = [...values.keys()].filter(key => /\.(closed|state)$/.test(key));
      const has_parts =
        !(each.is_part && each.refused) && length_of(values) > small_save && this.parts_of(values).length > 1;
      // The time, the choices and what was tried are converted here because the plan knows saves
      // by time and key, not as objects of this class.
      const more = {
        choices: new Map(chosen.map(key => [key, copy_of(key)])),
        is_photo: [...values.values()].every(({ length }) => length > 99),
        owners: this.owners_of(each.record),
        saved_at: each.saved_at ?? each.at,
        tried: each.tried && { at: each.tried.later.at, values: new Set(each.tried.later.values.keys()) },
      };
      return { ...each, copies, values: lengths, makes, names, links, has_parts, ...more };
    });
  }

  /** First what is new, then each photo by itself, and then what may close the record. */
  private parts_of(values: Values): Values[] {
    const is_new = (key: string) => values.has(`${copy_of(key)}.id`);
    const all = [...values];
    const photos = all.filter(([, { length }]) => length > 99);
    const others = all.filter(each => !photos.includes(each));
    const [made, known] = [true, false].map(wanted => others.filter(([key]) => is_new(key) === wanted));
    return [made!, ...photos.map(each => [each]), known!].flatMap(part => (part.length ? new Map(part) : []));
  }

  /** Follows the plan, step by step. Returns the saves about which it asks the user. */
  private follow_plan(): Waiting[] {
    // Each change to the saves makes this description out of date. The branches below therefore
    // carry out one step and start again with a new plan, and sending or asking happens only when
    // no such step is left.
    const described = this.described();
    const { send, apart, split, join, tried, out, replaced, ask } = make_plan(described);
    const found = (ids: readonly string[]) => ids.map(id => this.saves.find(each => each.id === id)!);
    if (apart || split) {
      const [whole] = found([apart ?? split!.save]) as [Waiting];
      // The first part is what stays, the second is what the plan wants to send later. The time of
      // the parts follows this order.
      const without_choices = [false, true].map(
        is_later => new Map([...whole.values].filter(([key]) => split?.values.includes(key) === is_later)),
      );
      const parts = (split ? without_choices : this.parts_of(whole.values)).map((values, at): Waiting => {
        // The first part keeps the id, so that what refers to the save still finds it. The others
        // get ids such as 'save 5.1'.
        const id = at ? `${whole.id}.${++this.parts}` : whole.id;
        // A part that is cut again takes smaller steps. From 5.001 come 5.001 and 5.00101, which
        // is still before the next part at 5.002, so the order survives a second cut.
        return {
          ...whole,
          id,
          state: 'held',
          refused: undefined,
          at: whole.at + at / (whole.is_part ? 1e5 : 1000),
          saved_at: whole.saved_at ?? whole.at,
          values,
          is_part: true,
        };
      });
      const [large, ...others] = parts.filter(({ values }) => length_of(values) > small_save);
      // If just one part is large, it takes over the state of the whole, such as 'broken'. With
      // several large parts, each starts as 'held'.
      if (large && !others.length) large.state = whole.state;
      this.log.push(`takes ${whole.id} apart: ${parts.map(({ id, values }) => `${id} ${text_of(values)}`)}`);
      this.saves.splice(this.saves.indexOf(whole), 1, ...parts);
      return this.follow_plan();
    }
    if (tried) {
      this.log.push(`tries ${tried}`);
      const [refused, later] = found(tried) as [Waiting, Waiting];
      // Copies the values before the loop below adds to the same map. Without the copy, there
      // would be nothing to go back to when the attempt doesn't help.
      refused.tried = { later, values: new Map(refused.values) };
      for (const [key, value] of later.values) refused.values.set(key, value);
      Object.assign(refused, { state: 'held', is_kept: false });
      // From here on, the later save exists only inside tried. If the joint save is accepted, it
      // has arrived as well; if not, the branch for out puts it back.
      this.saves = this.saves.filter(each => each !== later);
      return this.follow_plan();
    }
    if (out) {
      this.log.push(`takes it out of ${out}`);
      const [refused] = found([out]) as [Waiting];
      const { later, values } = refused.tried!;
      Object.assign(refused, { state: 'held', tried: undefined, values });
      // Returns with its old id and time, so it takes its old place in the order. The mark tells
      // the plan that this attempt was made.
      this.saves.push({ ...later, was_tried: true });
      return this.follow_plan();
    }
    if (replaced) {
      this.log.push(`leaves ${replaced.values} out of ${replaced.save}`);
      const [changed] = found([replaced.save]) as [Waiting];
      // Takes away just the values that a later save has too. The rest is sent as a changed save,
      // so its earlier refusal no longer counts.
      for (const key of replaced.values) changed.values.delete(key);
      Object.assign(changed, { state: 'held', refused: undefined, is_kept: false });
      this.saves = this.saves.filter(({ values }) => values.size);
      return this.follow_plan();
    }
    if (join) {
      this.log.push(`joins ${join}`);
      const [first, ...others] = found(join) as [Waiting, ...Waiting[]];
      // Collects what was refused in any of the joined saves, so that a later discard still gives
      // up just those fields and not the corrections of others.
      const refused = [first, ...others].flatMap(each => [...(each.refused ?? [])]);
      // Later saves overwrite earlier ones, so the ids in join have to be in order of time. The
      // result keeps the id and time of the first, and with them its place before other records.
      for (const { values } of others) for (const [key, value] of values) first.values.set(key, value);
      Object.assign(first, {
        state: 'held',
        refused: refused.length ? new Set(refused) : undefined,
        is_kept: false,
      });
      this.saves = this.saves.filter(each => !others.includes(each));
      // The joined save has other values than before, so a later choice that didn't help the old
      // one may help now.
      for (const each of this.saves) each.was_tried = false;
      return this.follow_plan();
    }
    // The user may be asked only about a record that the server wouldn't take even with its
    // waiting saves joined. Otherwise the plan had a way to get on by itself.
    for (const { id, record } of found(ask))
      if (!this.needs_user(record)) throw new Error(`The user was asked in vain about ${id}`);
    // Without a network nothing leaves, but the steps above and the questions to the user go on.
    for (const each of this.is_online ? found(send) : []) this.send(each, described);
    return found(ask);
  }

  private send(sent: Waiting, described: readonly Save[]) {
    const { id, values } = sent;
    const about = (each: Waiting) => described.find(other => other.id === each.id)!;
    // A copy must be known to the server or created by this very save. Being created here is not
    // enough for one that is named as a link.
    for (const copy of [...about(sent).names, ...about(sent).copies])
      if (!this.known.has(copy) && (!values.has(`${copy}.id`) || about(sent).names.includes(copy)))
        throw new Error(`${id} names ${copy}, which the server doesn't know`);
    for (const other of this.saves) {
      const [first, last] = [sent, other].sort((one, two) => one.at - two.at).map(about) as [Save, Save];
      // The links of the earlier save count, those of the later one don't. A stop holds back a
      // later save of its trip, while a later stop need not wait because of its link to a trip
      // that is already known.
      const is_related = [...first.copies, ...first.links].some(copy => last.copies.includes(copy));
      if (other.state === 'sent' && is_related) throw new Error(`${id} was sent together with ${other.id}`);
      const is_part = [...other.values.keys()].some(
        key => copy_of(key) === sent.record || this.owners.get(copy_of(key)) === sent.record,
      );
      const is_late = is_part && other.at < sent.at && other.state !== 'done';
      // An older part may be left behind if the user has decided to keep it as it is and joining
      // the saves up to now wouldn't help either.
      const may_pass = this.needs_user(other.record, sent.at) && !this.is_undecided(other);
      // Checked only for a save that closes its record, because the server refuses changes to the
      // record, its stops and its lines after that.
      if (values.has(`${sent.record}.closed`) && is_late && !may_pass)
        throw new Error(`${sent.record} was closed before ${other.id}`);
    }
    this.log.push(`sends ${id}`);
    sent.state = 'sent';
    // The request gets a map of its own, because discard can delete values from the save while the
    // request is on its way.
    this.requests.push({ id, values: new Map(values) });
  }

  private owners_of(copy: string): string[] {
    const owner = this.owners.get(copy);
    return owner ? [owner, ...this.owners_of(owner)] : [];
  }

  /** Whether the user has yet to decide about a save, or about one that creates what it names or changes. */
  private is_undecided({ state, is_kept, values }: Waiting): boolean {
    // A refused or too large save is undecided until the user keeps it. One that was sent, is done
    // or is in doubt is not. One that is held or broken depends on the saves that create what it
    // needs.
    if (!['held', 'broken'].includes(state)) return ['refused', 'too large'].includes(state) && !is_kept;
    const copies = [...values].flatMap(([key, { link }]) => [copy_of(key), link ?? []].flat());
    const is_needed = (copy: string) => !this.known.has(copy) && !values.has(`${copy}.id`);
    return copies
      .filter(is_needed)
      .some(copy => this.saves.some(each => each.values.has(`${copy}.id`) && this.is_undecided(each)));
  }

  /** Whether the server wouldn't take the waiting saves of a record, up to some time, even as a single one. */
  private needs_user(record: string, until = Infinity, seen: readonly string[] = []): boolean {
    const saves = this.saves.filter(each => each.record === record && each.at <= until);
    // Keeps values that a later save overwrites, while the map below keeps the last ones. Size and
    // faults are judged by the last values, links by all of them.
    const typed = saves.flatMap(({ values }) => [...values]);
    const values: Values = new Map(typed);
    const copies = [...values].flatMap(([key, { link }]) => [copy_of(key), link ?? []].flat());
    // Another save matters if it has one of the same values, or if it creates a copy that these
    // saves change or name and the server doesn't know yet.
    const is_needed = (key: string) =>
      values.has(key) ||
      (key.endsWith('.id') && !this.known.has(copy_of(key)) && copies.includes(copy_of(key)));
    // Coming back to a record that is already being looked at means that the records wait for each
    // other. That counts as needing the user, and it ends the recursion.
    return (
      seen.includes(record) ||
      saves.some(({ state }) => state === 'too large' || state === 'in doubt') ||
      length_of(values) > this.largest ||
      this.has_fault(values) ||
      // A save can't name a line that it creates.
      typed.some(([, { link }]) => values.has(`${link}.id`)) ||
      // Nor can a save that creates a record name a line of it that was made in a list of its own.
      typed.some(([, { link }]) =>
        this.saves.some(
          each => each.values.has(`${link}.id`) && [...each.values.values()].some(one => one.link === record),
        ),
      ) ||
      // Saves that will leave sooner or later aren't joined, also if what they name is in doubt.
      typed.some(([, { link }]) =>
        this.saves.some(each => each.state === 'in doubt' && each.values.has(`${link}.id`)),
      ) ||
      this.saves.some(
        each =>
          each.record !== record &&
          [...each.values.keys()].some(is_needed) &&
          // A trip waits for its refused stop, also if the correction of the stop names a new line of the trip.
          (this.owners_of(record).includes(each.record) ||
            this.needs_user(each.record, Infinity, [...seen, record])),
      )
    );
  }

  /** Whether the server refuses these values. */
  private has_fault(values: Values): boolean {
    // A photo in the same request is as good as one that the server has, which is why joining a
    // photo with a refused closing can help.
    const lacks_photo = (key: string) => {
      const photo = `${copy_of(key)}.photo`;
      return !values.has(photo) && !this.server.has(photo);
    };
    // Looks at what was closed before this request. A note and the closing in one request pass
    // together, but a second closing of the same record is refused.
    return [...values].some(
      ([key, { is_empty, needs_photo }]) =>
        is_empty || this.is_closed(copy_of(key)) || (needs_photo && lacks_photo(key)),
    );
  }

  private is_closed(copy: string, values = this.server): boolean {
    // Looks one level up, so a stop is closed with its trip. A trip has no owner, and the key made
    // for it then matches nothing.
    return values.has(`${copy}.closed`) || values.has(`${this.owners.get(copy)}.closed`);
  }

  /** The server carries out a request. */
  private serve({ id, values }: { id: string; values: Values }) {
    // Taken off the list first, so that a request is carried out once. This makes a new array,
    // which lets settle loop over the old one in the meantime.
    this.requests = this.requests.filter(each => each.id !== id);
    const length = length_of(values);
    // The line is tested before the server. A request of 4,000,000 is 'broken' while the line
    // takes 2,000,000, and whether the server finds it too large shows only after settle lifts
    // that limit.
    const answer =
      length > this.line
        ? 'broken'
        : length > this.largest
          ? 'too large'
          : this.has_fault(values)
            ? 'refused'
            : 'done';
    this.answers.set(id, answer);
    // All values are stored or none. A refused request leaves the server as it was, so it can be
    // sent again under the same id.
    for (const [key, value] of answer === 'done' ? values : []) {
      // Catches a save that is sent again although its first request arrived and just the answer
      // was lost.
      if (key.endsWith('.id') && this.server.has(key)) throw new Error(`${copy_of(key)} was created twice`);
      this.server.set(key, value);
    }
  }

  /** The device reads an answer or, after that, the ids of what was created. */
  private read(about: Waiting) {
    const { id, state, values } = about;
    // An accepted save is read twice: first its answer, and then the ids, which takes it off the
    // device. In between it is 'done', and its new copies aren't known yet.
    if (state === 'done') {
      for (const key of values.keys()) this.known.add(copy_of(key));
      this.saves = this.saves.filter(each => each !== about);
      this.follow_up(about);
    } else if (!this.requests.some(each => each.id === id)) {
      // The server doesn't know a request that got lost.
      about.state = this.answers.get(id) ?? 'held';
      // The same id can be sent again. An old answer left here would be taken for the answer to
      // the new request if that one got lost.
      this.answers.delete(id);
      // Keeps the fields of the first refusal, so what is joined or tried later isn't given up
      // with them.
      if (about.state === 'refused') about.refused ??= new Set(values.keys());
      this.log.push(`${id} is ${about.state}`);
    }
  }

  /** Refused saves of the same records are sent again, without what this one has replaced. */
  private follow_up(done: Waiting) {
    const copies = (each: Waiting) => [each.record, ...[...each.values.keys()].map(copy_of)];
    // Includes the owners, so that a trip that was refused gets another attempt when one of its
    // stops arrives.
    const changed = [...copies(done), ...this.owners_of(done.record)];
    for (const each of this.saves) {
      if (each.state !== 'refused' || !copies(each).some(copy => changed.includes(copy))) continue;
      // An older refused save would otherwise overwrite what is newer: if save 3 has brought a
      // note, the note in save 1 goes. Values of a refused save that is later than this one stay.
      for (const key of each.at < done.at ? done.values.keys() : []) each.values.delete(key);
      Object.assign(each, { state: 'held', is_kept: false });
    }
    this.saves = this.saves.filter(({ values }) => values.size);
    this.follow_plan();
  }

  /** The network fails, or the app ends, before an answer arrives. */
  private lose_answer(about: Waiting, has_arrived: boolean) {
    this.log.push(`${about.id} gets no answer`);
    // There may be no request left, if the server has already handled it. Then its answer is
    // waiting, and losing the connection doesn't change it.
    const request = this.requests.find(({ id }) => id === about.id);
    if (request && has_arrived) this.serve(request);
    this.requests = this.requests.filter(each => each !== request);
    // The device can't tell whether the request arrived. read finds out later: without an answer
    // the save goes back to 'held' and is sent again.
    about.state = 'in doubt';
  }

  private change_network() {
    this.is_online = !this.is_online;
    this.log.push(this.is_online ? 'online' : 'offline');
    // The plan asks the user about a save that is 'too large' but sends a 'broken' one again, so
    // each change of the network gives these saves a new attempt.
    for (const each of this.saves) if (each.state === 'too large') each.state = 'broken';
  }

  /** Something happens. The same number always stands for the same act, so that others can be left out. */
  act(number: number) {
    const dice = new Dice(number);
    // Looks at the saves when an act calls it, so that it sees the states as they are then.
    const one_of = (...states: State[]) => this.saves.filter(({ state }) => states.includes(state));
    const with_one = <T>(list: readonly T[], act: (one: T) => void) => list.length && act(dice.pick(list));
    // The numbers are weights that add up to 14. Saving something has 3 chances in 14, a change of
    // the network has 1.
    const acts: [chance: number, act: () => unknown][] = [
      [3, () => this.save_some(dice)],
      [1, () => this.change_network()],
      [3, () => this.follow_plan()],
      [2, () => with_one(this.requests, each => this.serve(each))],
      [3, () => this.is_online && with_one(one_of('sent', 'done', 'in doubt'), each => this.read(each))],
      [1, () => with_one(one_of('sent'), each => this.lose_answer(each, dice.chance(0.5)))],
      [
        1,
        () => with_one(this.follow_plan(), each => (dice.chance(0.3) ? this.keep(each) : this.decide(each))),
      ],
    ];
    // Repeats each act as often as its weight says and picks one entry from that list.
    dice.pick(acts.flatMap(([chance, act]) => Array.from({ length: chance }, () => act)))();
  }

  /** The network stays, and the user decides about what doesn't get on. */
  settle() {
    // Takes the real limit that the plan counts on, so a save that the plan considers small enough
    // can't fail here for its size.
    this.largest = largest_save;
    this.line = Number.POSITIVE_INFINITY;
    // Set to offline first, because change_network switches over. The world ends up online
    // whatever it was before, and saves that were too large get a new attempt.
    this.is_online = false;
    this.change_network();
    // The bound turns saves that wait for each other into an error below instead of an endless
    // loop.
    for (let round = 0; round < 300 && this.saves.length; round++) {
      const { length } = this.log;
      for (const each of this.requests) this.serve(each);
      // The loop stays on the list as it was at the start, though read replaces it and may send
      // more. An accepted save needs a second round before it leaves the device.
      for (const each of this.saves) if (['sent', 'done', 'in doubt'].includes(each.state)) this.read(each);
      const [asked = this.saves.find(({ state }) => state === 'too large')] = this.follow_plan();
      // The user decides only after a round in which nothing was logged. While something still
      // moves, its answer may help a refused save without the user.
      if (asked && this.log.length === length) this.decide(asked);
    }
    if (this.saves.length) throw new Error(`${this.saves.map(({ id }) => id)} wait for ever`);
    for (const [key, value] of this.book)
      if (this.server.get(key) !== value) throw new Error(`The server doesn't have the last ${key}`);
  }
}

/** What went wrong in a history, and what happened until then. */
function fault_of(history: readonly number[]): string | undefined {
  // Each run starts with a new world, so the same numbers lead to the same result. The shortening
  // relies on that.
  const world = new World();
  try {
    for (const number of history) world.act(number);
    world.settle();
    return undefined;
  } catch (error) {
    // The message comes first and the log after it. A history without a fault gives undefined,
    // which the callers use as a test.
    return [(error as Error).message, ...world.log].join('\n');
  }
}

/** Leaves out all acts that a fault doesn't need. */
function shortened(history: readonly number[]): readonly number[] {
  // Tries the history without each act in turn, and goes on with the first one that still fails,
  // with whatever fault. It ends when leaving out any single act makes the fault disappear.
  const rest = history.map(number => history.filter(each => each !== number)).find(fault_of);
  return rest ? shortened(rest) : history;
}

/** `HISTORIES=100000` tries more. */
test('whatever happens, the server gets what was typed last, once and in order', () => {
  for (let seed = 1; seed <= Number(process.env.HISTORIES ?? 2000); seed++) {
    // The seed alone determines the history, so the number in the error message is enough to play
    // it again.
    const dice = new Dice(seed);
    // The range is wide so that two equal numbers are unlikely. The shortening leaves out acts by
    // number and would drop both at once.
    const history = Array.from({ length: 40 }, () => dice.number(1, 1e9));
    // The shortened history is played once more to get its own message and log, which are much
    // easier to follow than those of 40 acts.
    if (fault_of(history)) throw new Error(`History ${seed}: ${fault_of(shortened(history))}`);
  }
});
