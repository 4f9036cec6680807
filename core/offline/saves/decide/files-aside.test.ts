import { beforeEach, expect, test, vi } from 'vitest';
import { models } from '../../../../devserver/data/models';
import '../../..';
import type { Record } from '../../../records/record/record';
import type { RecordValues, StoredRow } from '../../../records/types';
import { open_view } from '../../../screens/testing';
import { quiet } from '../../../testing';
import { phone, server, with_phone } from '../../testing';
import { unsent_files } from '../../unsent-files';

const patience = 60_000;
with_phone();

/** The row of a record on the server. */
const stored = (model: string): RecordValues => server.world.db.get(model, 1)!;
const has_photo = () => server.world.db.all('attachment').some(({ filename }) => filename === 'damage.jpg');
const save = (model: string, values: StoredRow) =>
  phone.connection.dispatch('POST', '/data/save', { model, values: { [values.id]: values } });

/** The server can be reached for photos again. */
function let_photos_through() {
  server.world.faults.clear();
  unsent_files(phone.connection).send();
}

/** Puts a photo aside, as by "Send later". It reaches the server once the faults are over. */
function put_aside(model: string, view: number) {
  server.world.faults.add({ path: '/attachment/add/*', drop: 'before' });
  const [name, type, data] = ['damage.jpg', 'image/jpeg', 'data:image/jpeg;base64,AAAA'];
  return unsent_files(phone.connection).add({
    name,
    path: `/attachment/add/${view}/1`,
    body: { view, related_field: false, name, type, data },
    list_path: `/attachment/list/${view}/[1]`,
    record: { model, id: 1 },
    is_lost: false,
  });
}

async function start_anew_with_network() {
  await phone.close_app();
  phone.connected = true;
  await phone.open_app();
}

beforeEach(() => {
  Object.assign(stored('product'), { unit: 'piece', stock: 5 });
  Object.assign(stored('sale'), { state: 'draft', comment: '' });
});

// The server may take no more files once a record is closed.
test.each([
  ['a choice made without a network', false, false],
  ['a choice made with a network', true, false],
  ['a choice made before the app started anew', false, true],
])(
  '%s waits for a photo that was put aside, and other values do not',
  async (_case, is_connected, has_ended) => {
    phone.network(false);
    await put_aside('product', 31);
    phone.network(is_connected);
    await save('product', { id: 1, unit: 'pallet', stock: 77 });
    if (has_ended) await start_anew_with_network();
    else phone.network(true);
    await vi.waitFor(() => expect(stored('product').stock).toBe(77), patience);
    await phone.store.getDoneTransactions();
    expect([stored('product').unit, has_photo()]).toEqual(['piece', false]);
    let_photos_through();
    await vi.waitFor(() => expect([stored('product').unit, has_photo()]).toEqual(['pallet', true]), patience);
  },
);

test('the end of a sale waits for a photo of its line that was put aside before the app started anew', async () => {
  phone.network(false);
  await put_aside('sale.line', 51);
  await save('sale', { id: 1, state: 'cancelled', comment: 'by the back door' });
  await start_anew_with_network();
  await vi.waitFor(() => expect(stored('sale').comment).toBe('by the back door'), patience);
  await phone.store.getDoneTransactions();
  expect([stored('sale').state, has_photo()]).toEqual(['draft', false]);
  let_photos_through();
  await vi.waitFor(() => expect([stored('sale').state, has_photo()]).toEqual(['cancelled', true]), patience);
});

test('a choice that was refused for lack of a photo is sent again after it, without another question', async () => {
  const model = models.get('product')!;
  const check = vi.spyOn(model, 'check');
  const refused = vi.fn();
  check.mockImplementation(row => {
    if (row.unit !== 'pallet' || has_photo()) return {};
    refused();
    return { unit: 'A pallet needs a photo' };
  });
  phone.network(false);
  await save('product', { id: 1, unit: 'pallet' });
  phone.network(true);
  const { dialog_queue } = phone.connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
  await put_aside('product', 31);
  let_photos_through();
  await vi.waitFor(() => expect(stored('product').unit).toBe('pallet'), patience);
  expect([refused.mock.calls.length, dialog_queue]).toEqual([1, []]);
});

test('a button waits for a photo of its record that was put aside in the form', async () => {
  const form = await open_view(phone.connection, 31, { current_search: [['id', '=', 1]] });
  const product = form.active_record as Record;
  server.world.faults.add({ path: '/attachment/add/*', drop: 'before' });
  const photo = { name: 'damage.jpg', type: 'image/jpeg', size: 4, data: 'data:image/jpeg;base64,AAAA' };
  await form.attachment_handler.put_aside(photo, product, 1);
  const press = form.run_method('restock', product);
  await quiet(server);
  expect([stored('product').stock, has_photo()]).toEqual([5, false]);
  let_photos_through();
  await press;
  expect([stored('product').stock, has_photo()]).toEqual([105, true]);
});

test('a photo is sent though the offline store, which closes with its session, never tells of its record', async () => {
  vi.spyOn(phone.store, 'note_links').mockReturnValue(new Promise(() => {}));
  await put_aside('product', 31);
  let_photos_through();
  await vi.waitFor(() => expect(has_photo()).toBe(true), patience);
});
