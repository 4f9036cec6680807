import { expect, test, vi } from 'vitest';
import '../..';
import type { StoredRow } from '../../records/types';
import { phone, server, with_phone } from '../testing';

const patience = 60_000;
with_phone();

const board = 46;
const read = (view_id: number) =>
  phone.connection.dispatch('GET', '/data/get', { view_id, model: 'task', search: [] }) as Promise<
    StoredRow[]
  >;
const copy = async (id: number) => (await phone.store.copies([`task:${id}`]))[0];

test('a new task and a moved one are complete offline after another list has shown a part of them', async () => {
  const { db } = server.world;
  const { id: _, ...values } = db.get('task', 1)!;
  const made = db.insert('task', { ...values, title: 'Planned by the office' });
  Object.assign(db.get('task', 1)!, { due: '2026-04-01', progress: 77 });
  await read(board);
  await vi.waitFor(async () => {
    expect(await copy(made.id)).toMatchObject({ title: made.title, progress: made.progress });
    expect(await copy(1)).toMatchObject({ due: '2026-04-01', progress: 77 });
  });
});

test('a record that could not be read again is read when the network returns', async () => {
  server.world.db.get('task', 1)!.due = '2026-04-01';
  const answer = server.world.faults.hold('/data/get');
  const seen = read(board);
  await answer.ready;
  const failed = vi
    .spyOn(phone.store.pool.get('task'), 'refresh')
    .mockRejectedValueOnce(new Error('No network'));
  answer.release();
  await seen;
  await vi.waitFor(() => expect(failed).toHaveBeenCalled());
  phone.network(false);
  phone.network(true);
  await vi.waitFor(async () => expect(await copy(1)).toMatchObject({ due: '2026-04-01' }), patience);
});

test('a value that a view writes in its own way is not read again each time', async () => {
  server.world.db.get('task', 1)!.due = '2026-04-01';
  const model = phone.store.pool.get('task');
  const refresh = vi.spyOn(model, 'refresh').mockResolvedValue();
  const rows = await read(board);
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledTimes(1));
  await model.seen.read_again([], board);
  expect(await model.seen.differing(rows, board, model.pool.writes)).toEqual([]);
});

test('a line that was saved with its order is there offline', async () => {
  const line = { id: -1, product: 13, quantity: 7, price: 2, note: 'typed' };
  const args = { model: 'sale', values: { 1: { id: 1, lines: [line] } } };
  await phone.connection.dispatch('POST', '/data/save', args);
  const made = server.world.db.all('sale.line').find(({ note }) => note === 'typed')!;
  await vi.waitFor(async () =>
    expect(await phone.store.copies([`sale.line:${made.id}`])).toMatchObject([{ sale: 1, product: 13 }]),
  );
});
