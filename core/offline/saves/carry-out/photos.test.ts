import { when } from 'mobx';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { models } from '../../../../devserver/data/models';
import '../../..';
import type { RecordValues, StoredRow } from '../../../records/types';
import type { PendingTransaction } from '../../documents';
import { phone, server, with_phone } from '../../testing';
import { denied } from '../outbox';

/** Characters that get over the line in one request, and that the server takes. */
let line: number;
let largest: number;
/** The lengths of the requests with saves. */
let sent: number[];
const patience = 60_000;
with_phone();

beforeEach(async () => {
  phone.network(false);
  [line, largest, sent] = [Number.POSITIVE_INFINITY, 8_000_000, []];
  const send = fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
    const { length } = String(init?.body ?? '');
    if (String(address).endsWith('/_bulk_docs')) sent.push(length);
    if (length > line) throw new TypeError('The connection failed');
    return length > largest ? Response.json({}, { status: 413 }) : send(address, init);
  });
});
afterEach(async () => {
  vi.restoreAllMocks();
});

async function save(values: StoredRow, model = 'sale'): Promise<StoredRow> {
  const args = { model, values: { [values.id]: values } };
  const answer = (await phone.connection.dispatch('POST', '/data/save', args)) as { [id: string]: StoredRow };
  return answer[values.id]!;
}
const all_sent = () => when(() => !phone.store.pending.own.length);
const questions = () => phone.connection.notifications.dialog_queue.map(({ message }) => message);
async function press(name: string) {
  const [dialog] = phone.connection.notifications.dialog_queue;
  await dialog!.callbackWrapper(dialog!.actions.find(each => each.name === name)!.callback);
}
const photo = (mark: string, length: number) => mark.padEnd(length, 'x');
const line_with = (mark: string, length: number) => ({
  id: -mark.charCodeAt(0),
  product: 3,
  quantity: 2,
  price: 5,
  note: photo(mark, length),
});
/** The first letter of each photo in the lines of a sale. */
const photos_of = (sale: number) =>
  server.world.db
    .all('sale.line')
    .flatMap(row => (row.sale === sale && row.note ? row.note[0] : []))
    .sort()
    .join('');

test.each([
  ['the server takes no documents of that size', 2_000_000, {}],
  ['the line takes one photo at a time', 600_000, { line: 1_000_000 }],
  ['a gateway takes one photo at a time', 600_000, { largest: 1_000_000 }],
  ['a gateway takes only few small photos at a time', 200_000, { largest: 700_000 }],
])('all photos of a record and its lines arrive, though %s', async (_case, length, limits) => {
  const lines = ['a', 'b', 'c', 'd', 'e'].map(mark => line_with(mark, length));
  const made = await save({ id: -1, party: 1, date: '2026-03-10', comment: photo('own', length), lines });
  await save({ id: made.id, priority: 'urgent' });
  ({ line = line, largest = largest } = limits as { line?: number; largest?: number });
  phone.network(true);
  await all_sent();
  const id = phone.store.pending.created.get(made.id)!;
  expect(photos_of(id)).toBe('abcde');
  const { comment, priority } = server.world.db.get('sale', id)!;
  expect([comment.length, priority]).toEqual([length, 'urgent']);
  expect(questions()).toEqual([]);
});

/** The server takes these values only together with a text in the other field. Returns what it refuses. */
function need_text(name: string, values: RecordValues, other: string): string[] {
  const model = models.get(name)!;
  const { check } = model;
  const refused: string[] = [];
  model.check = (row, before, db) => {
    const [field] = Object.keys(values);
    if (row[field!] !== values[field!] || row[other]) return check!(row, before, db);
    refused.push(`${field} needs ${other}`);
    return { [field!]: refused[0]! };
  };
  onTestFinished(() => {
    model.check = check;
  });
  return refused;
}

test.each([
  ['ticked', { active: true }, { active: false }],
  ['given its state', { unit: 'pallet' }, { unit: 'piece' }],
])('a record is %s after its photo, though the upload of that breaks', async (_case, last, former) => {
  const refused = need_text('product', last, 'description');
  const stored = server.world.db.get('product', 1)!;
  Object.assign(stored, { description: '', ...former });
  await save({ id: 1, description: photo('own', 600_000) }, 'product');
  await save({ id: 1, ...last, stock: 77 }, 'product');
  line = 550_000;
  phone.network(true);
  // However often the photo breaks, what is chosen waits for it, and other values don't.
  const { uploads } = phone.store;
  const has_broken = () => {
    uploads.go_on();
    expect([stored.stock, Math.max(...uploads.breaks.values()) > 4]).toEqual([77, true]);
  };
  await vi.waitFor(has_broken, patience);
  line = Number.POSITIVE_INFINITY;
  await all_sent();
  expect([stored, refused]).toMatchObject([last, []]);
});

test('the parts of a save that is taken apart twice keep their order', async () => {
  await save({ id: 1, lines: [line_with('a', 600_000), line_with('b', 600_000)] });
  line = 500;
  phone.network(true);
  const { pending, uploads } = phone.store;
  const parts = () => {
    uploads.go_on();
    const notes = pending.own.map(id => pending.note_of(id)!);
    return notes.sort((one, other) => one.order! - other.order!);
  };
  await vi.waitFor(() => expect(parts()).toHaveLength(4), patience);
  const lines = parts().map(note => Object.keys(note.lines!)[0]);
  expect(new Set(parts().map(({ order }) => order)).size).toBe(4);
  expect([lines[0] === lines[1], lines[2] === lines[3]]).toEqual([true, true]);
});

test('a photo that the line never takes holds up only what the server refuses without it', async () => {
  need_text('sale', { priority: 'urgent' }, 'comment');
  Object.assign(server.world.db.get('sale', 1)!, { comment: '', priority: 'low' });
  await save({ id: 1, comment: photo('own', 600_000) });
  await save({ id: 1, lines: [line_with('a', 9)] });
  await save({ id: 1, priority: 'urgent' });
  line = 550_000;
  phone.network(true);
  const photos = () => {
    phone.store.uploads.go_on();
    return photos_of(1);
  };
  await vi.waitFor(() => expect(photos()).toBe('a'), patience);
  expect(questions()).toEqual([]);
  line = Number.POSITIVE_INFINITY;
  await all_sent();
  expect(server.world.db.get('sale', 1)).toMatchObject({ priority: 'urgent' });
});

test('asks once about a photo that the server refuses as too large, and gives up nothing else', async () => {
  await save({
    id: 1,
    delivery: '2030-01-01 10:00:00',
    priority: 'urgent',
    lines: [line_with('a', 600_000)],
  });
  largest = 550_000;
  const returns = async () => {
    phone.network(false);
    phone.network(true);
    await vi.waitFor(() => expect(phone.store.plan.ask).toHaveLength(1), patience);
    await phone.store.getDoneTransactions();
  };
  await returns();
  const has = (values: object) =>
    vi.waitFor(() => expect(server.world.db.get('sale', 1)).toMatchObject(values), patience);
  await has({ delivery: '2030-01-01 10:00:00' });
  await vi.waitFor(() => expect(questions()).toEqual([expect.stringContaining(denied)]), patience);
  const uploads = () => sent.filter(length => length > largest).length;
  const before = uploads();
  await press('Keep');
  await returns();
  expect([uploads(), questions()]).toEqual([before, []]);
  await has({ priority: 'urgent' });
  await phone.connection.reSync();
  await vi.waitFor(() => expect(questions()).toHaveLength(1), patience);
  expect(uploads()).toBe(before + 1);
  const count = sent.length;
  await press('Discard');
  await all_sent();
  // The device tells the server that the save is over, without its photo.
  await vi.waitFor(() => expect(sent.length).toBeGreaterThan(count), patience);
  expect(uploads()).toBe(before + 1);
  expect(
    server.world.db.all('sale.line').filter(({ sale, quantity }) => sale === 1 && quantity === 2),
  ).toHaveLength(2);
});

test('a refused record that the user keeps is not sent again before the photos of others when the network returns', async () => {
  const wrong = { ...line_with('a', 9), quantity: 0 };
  const { id } = await save({ id: -1, party: 1, date: '2026-03-10', lines: [wrong] });
  await save({ id, comment: photo('own', 600_000) });
  phone.network(true);
  await vi.waitFor(() => expect(questions()).toHaveLength(1), patience);
  await press('Keep');
  phone.network(false);
  await save({ id: 1, lines: [line_with('b', 700_000)] });
  sent = [];
  phone.network(true);
  await vi.waitFor(() => expect(photos_of(1)).toBe('b'), patience);
  expect(sent.filter(length => length > 500_000)).toHaveLength(1);
});

test('a record with many photos can be deleted offline, and loses only its refused line when that is discarded', async () => {
  const lines = ['a', 'b', 'c', 'd'].map(mark => line_with(mark, 2_000_000));
  const gone = await save({ id: -1, party: 1, date: '2026-03-10', lines });
  const wrong = { ...line_with('e', 2_000_000), quantity: 0 };
  const kept = await save({ id: -1, party: 1, date: '2026-03-10', lines: [wrong, ...lines] });
  expect(await phone.store.waiting_records()).toHaveLength(2);
  await phone.connection.dispatch('POST', '/data/delete', { ids: [gone.id], view: 20 });
  phone.network(true);
  await vi.waitFor(() => expect(questions()).toHaveLength(1), patience);
  await press('Discard');
  await vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);
  const { created } = phone.store.pending;
  expect([photos_of(created.get(kept.id)!), created.has(gone.id)]).toEqual(['abcd', false]);
});

test('saves that an older version has marked as too large arrive after the update', async () => {
  await save({
    id: 1,
    priority: 'urgent',
    lines: ['a', 'b', 'c', 'd'].map(mark => line_with(mark, 600_000)),
  });
  const { store } = phone;
  const [waiting] = await Promise.all(store.pending.own.map(id => store.outbox.read(id)));
  await store.structure.put({ ...waiting, is_too_large: true } as PendingTransaction);
  await phone.close_app();
  largest = 1_000_000;
  await phone.open_app();
  phone.network(true);
  await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
  await all_sent();
  expect([photos_of(1), server.world.db.get('sale', 1)!.priority]).toEqual(['abcd', 'urgent']);
});

test.each([6, 7, 8, 9, 10])(
  'loses and doubles nothing when the app ends at write %i while a save is taken apart',
  async at => {
    await save({ id: 1, lines: ['a', 'b', 'c', 'd'].map(mark => line_with(mark, 600_000)) });
    largest = 1_000_000;
    phone.end_after(at);
    phone.network(true);
    await vi.waitFor(() => expect(phone.has_ended || !phone.store.pending.own.length).toBe(true), patience);
    await phone.close_app().catch(() => {});
    await phone.open_app();
    await vi.waitFor(() => expect(phone.connection.routes.length).toBeGreaterThan(0), patience);
    await all_sent();
    expect(photos_of(1)).toBe('abcd');
  },
);
