import { expect, test } from 'vitest';
import { type Change, make_plan, type Plan, type Save, type State } from './plan';

/** A save of a stop, unless `more` says something else. `values` are the lengths of what it writes, by field. */
const save = (at: number, state: State, record: string, values: object, more?: Partial<Save>): Save => ({
  id: `${at}`,
  state,
  at,
  saved_at: at,
  record,
  copies: [record],
  values: new Map(Object.entries(values).map(([name, length]) => [`${record}.${name}`, length])),
  makes: [],
  names: new Map(),
  links: record === 'stop' ? ['trip'] : [],
  owners: record === 'stop' ? ['trip'] : [],
  closing: new Map('end' in values ? [[`${record}.end`, { copy: record, is_sure: true }]] : []),
  is_photo: 'photo' in values && Object.keys(values).length === 1,
  ...more,
});
const photo = 4_000_000;
const creates = (...makes: string[]) => ({ makes, copies: makes });
const names = (copy: string, value: string) => ({ names: new Map([[copy, value]]) });
/** A choice of which nothing tells whether it closes its record. */
const unsure = (copy: string) => ({ closing: new Map([[`${copy}.state`, { copy, is_sure: false }]]) });

test.each<[string, Save[], Partial<Plan>]>([
  // Rule 1
  [
    'saves of one record leave one after the other',
    [save(1, 'held', 'stop', { note: 9 }), save(2, 'held', 'stop', { amount: 9 })],
    { send: ['1'] },
  ],
  [
    'the next saves leave while the device reads the result of the last one',
    [
      save(1, 'done', 'stop', { note: 9 }),
      save(2, 'held', 'stop', { note: 9 }),
      save(3, 'held', 'trip', { note: 9 }),
    ],
    { send: ['2'] },
  ],
  [
    'a stop waits for its new customer, and its trip for the stop',
    [
      save(1, 'held', 'stop', { customer: 9 }, names('customer', 'stop.customer')),
      save(2, 'held', 'trip', { note: 9 }),
      save(3, 'held', 'customer', { name: 9 }, creates('customer')),
    ],
    { send: ['3'] },
  ],
  [
    'a stop and its new trip, which wait for each other, do not wait for a photo of another record',
    [
      save(1, 'broken', 'customer', { photo }),
      save(2, 'held', 'stop', { trip: 9 }, names('trip', 'stop.trip')),
      save(3, 'held', 'trip', { name: 9 }, creates('trip')),
    ],
    { send: ['3', '1'] },
  ],
  // Rule 2
  [
    'the end of a trip waits for the note of its stop, and for what is saved later',
    [
      save(1, 'held', 'trip', { end: 1 }),
      save(2, 'held', 'stop', { note: 9 }),
      save(3, 'held', 'stop', { photo }),
    ],
    { send: ['2'] },
  ],
  [
    'the end of a trip waits for that of its stop',
    [save(1, 'held', 'trip', { end: 1 }), save(2, 'held', 'stop', { end: 1 })],
    { send: ['2'] },
  ],
  [
    'the end of a trip waits for its stop, though the form of the trip has no list of stops',
    [save(1, 'broken', 'stop', { photo }, { owners: [] }), save(2, 'held', 'trip', { end: 1 })],
    { send: ['1'] },
  ],
  [
    'the end of a trip waits for a stop that the user keeps though it is refused',
    [save(1, 'refused', 'stop', { note: 9 }, { is_kept: true }), save(2, 'held', 'trip', { end: 1 })],
    { ask: ['1'] },
  ],
  [
    'a choice that may close a trip waits for earlier stops only',
    [
      save(1, 'sent', 'stop', { note: 9 }),
      save(2, 'held', 'trip', { state: 9 }, unsure('trip')),
      save(3, 'held', 'other stop', { note: 9 }, { links: ['trip'] }),
    ],
    { send: ['3'] },
  ],
  [
    'a choice that may close a stop waits for the photo of an earlier delivery that only names the stop',
    [
      save(1, 'broken', 'delivery', { photo }, { links: ['stop'] }),
      save(2, 'held', 'stop', { state: 9 }, unsure('stop')),
    ],
    { send: ['1'] },
  ],
  [
    'a choice that may close a trip goes ahead of a stop that the user keeps',
    [
      save(1, 'refused', 'stop', { note: 9 }, { is_kept: true }),
      save(2, 'held', 'trip', { state: 9 }, unsure('trip')),
    ],
    { send: ['2'] },
  ],
  // Rule 3
  [
    'a text goes ahead of a photo that broke off, and the ends of its stop and trip wait',
    [
      save(1, 'broken', 'stop', { photo }),
      save(2, 'held', 'stop', { note: 9 }),
      save(3, 'held', 'stop', { end: 1 }),
      save(4, 'held', 'trip', { end: 1 }),
    ],
    { send: ['2'] },
  ],
  [
    'other records go ahead of a refused one',
    [save(1, 'refused', 'stop', { note: 9 }), save(2, 'held', 'trip', { note: 9 })],
    { send: ['2'] },
  ],
  // Rule 5
  [
    'a refused save waits for the answer to a later one of its record',
    [save(1, 'refused', 'stop', { note: 9 }), save(2, 'sent', 'stop', { note: 9 })],
    {},
  ],
  [
    'a refused save leaves out what is too large for one request together with it',
    [
      save(1, 'refused', 'stop', { photo, note: 9 }, creates('stop')),
      save(2, 'held', 'stop', { other_photo: photo }, { is_photo: true }),
    ],
    { ask: ['1'] },
  ],
  [
    'what is saved after a refused stop has got through as a whole leaves by itself',
    [save(1, 'done', 'stop', { note: 9, photo }, { is_whole: true }), save(2, 'held', 'stop', { amount: 9 })],
    { send: ['2'] },
  ],
  // Rule 6
  [
    'the user is asked about a refused stop, but not about its end, which needs a photo that is on its way',
    [
      save(1, 'refused', 'stop', { note: 9 }),
      save(2, 'refused', 'other stop', { end: 1 }, { only_chooses: true }),
      save(3, 'broken', 'other stop', { photo }),
    ],
    { send: ['3'], ask: ['1'] },
  ],
  [
    'the user is not asked about a stop while the start of its trip is on its way',
    [save(1, 'refused', 'stop', { note: 9 }), save(2, 'sent', 'trip', { state: 9 })],
    {},
  ],
  [
    'the user is not asked again while the photo leaves that they have added after the question',
    [save(1, 'refused', 'stop', { note: 9 }, { asked_at: 1 }), save(2, 'broken', 'stop', { photo })],
    { send: ['2'] },
  ],
])('%s', (_case, saves, expected) => {
  const { change, send, ask } = make_plan(saves);
  expect({ change, send, ask }).toEqual({ send: [], ask: [], ...expected });
});

test.each<[string, Save[], Change]>([
  // Rule 2
  [
    'a note leaves without the end of its stop, if that has to wait',
    [save(1, 'held', 'stop', { note: 9, end: 1 }), save(2, 'held', 'stop', { photo })],
    { kind: 'split off', save: '1', values: ['stop.end'] },
  ],
  [
    'what may close a new stop waits for its photo, if the two were taken apart',
    [
      save(1, 'held', 'stop', { note: 9, state: 9 }, { ...creates('stop'), ...unsure('stop') }),
      save(2, 'held', 'stop', { photo }, { saved_at: 1 }),
    ],
    { kind: 'split off', save: '1', values: ['stop.state'] },
  ],
  [
    'of two ends that were chosen one after the other, the server gets the last one',
    [save(1, 'held', 'stop', { end: 1 }), save(2, 'held', 'stop', { end: 2 })],
    { kind: 'join', saves: ['1', '2'], is_whole: false },
  ],
  // Rule 3
  [
    'an end that was taken back is not sent',
    [save(1, 'held', 'stop', { end: 1 }), save(2, 'held', 'stop', { end: 5 }, { closing: new Map() })],
    { kind: 'leave out', save: '1', values: ['stop.end'] },
  ],
  [
    'a photo that broke off is not sent after the next one',
    [save(1, 'broken', 'stop', { photo }), save(2, 'sent', 'stop', { photo })],
    { kind: 'leave out', save: '1', values: ['stop.photo'] },
  ],
  [
    'a new customer holds up no stop that has got another one since',
    [
      save(1, 'refused', 'customer', { name: 9 }, creates('customer')),
      save(2, 'held', 'stop', { customer: 9 }, { ...creates('stop'), ...names('customer', 'stop.customer') }),
      save(3, 'held', 'stop', { customer: 2 }),
    ],
    { kind: 'join', saves: ['2', '3'], is_whole: false },
  ],
  // Rule 4
  [
    'photos that no server takes together are taken apart before they leave',
    [save(1, 'held', 'stop', { photo, other_photo: photo }, { has_parts: true })],
    { kind: 'take apart', save: '1' },
  ],
  // Rule 5
  [
    'a refused stop takes in the texts of its record first',
    [
      save(1, 'refused', 'stop', { note: 9 }, creates('stop')),
      save(2, 'held', 'stop', { photo }),
      save(3, 'held', 'stop', { amount: 9 }),
      save(4, 'held', 'stop', { end: 1 }),
    ],
    { kind: 'join', saves: ['1', '3'], is_whole: false },
  ],
  [
    'a refused end is corrected together with the text that is typed beside the new one',
    [save(1, 'refused', 'stop', { amount: 9, end: 1 }), save(2, 'held', 'stop', { amount: 9, end: 2 })],
    { kind: 'join', saves: ['1', '2'], is_whole: false },
  ],
  [
    'a refused new stop takes in its photo and its end when no text is left',
    [
      save(1, 'refused', 'stop', { note: 9 }, creates('stop')),
      save(2, 'held', 'stop', { photo }),
      save(3, 'held', 'stop', { end: 1 }),
    ],
    { kind: 'join', saves: ['1', '2', '3'], is_whole: true },
  ],
  [
    'a refused trip does not take in its end while a stop waits that would be lost',
    [
      save(1, 'refused', 'trip', { note: 9 }, creates('trip')),
      save(2, 'held', 'stop', { note: 9 }, names('trip', 'stop.trip')),
      save(3, 'held', 'trip', { photo }),
      save(4, 'held', 'trip', { end: 1 }),
    ],
    { kind: 'join', saves: ['1', '3'], is_whole: true },
  ],
  [
    'a correction is joined with a whole record whose photo does not get over the line',
    [
      save(1, 'broken', 'stop', { note: 9, photo }, { ...creates('stop'), is_whole: true }),
      save(2, 'held', 'stop', { note: 9 }),
    ],
    { kind: 'join', saves: ['1', '2'], is_whole: false },
  ],
  [
    'a refused stop loses its older values before a later one of the same row goes ahead of it',
    [
      save(1, 'refused', 'stop', { note: 9 }),
      save(2, 'held', 'trip', {}, { copies: ['trip', 'stop'], values: new Map([['stop.amount', 9]]) }),
      save(3, 'held', 'stop', { amount: 9 }),
    ],
    { kind: 'leave out', save: '2', values: ['stop.amount'] },
  ],
])('%s', (_case, saves, change) => {
  expect(make_plan(saves).change).toEqual(change);
});
