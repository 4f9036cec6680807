import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import '../index';
import { signed_in } from '../session/testing';
import type { UserContext } from '../session/user-context';
import { Phone } from './testing';
import { unsent_files } from './unsent-files';

type Json = any;

let server: DevServer;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
});
afterAll(() => server.close());

const photo = (name: string) => ({
  name,
  path: '/attachment/add/21/1',
  body: { view: 21, related_field: false, name, type: 'image/jpeg', data: 'data:image/jpeg;base64,AAAA' },
  list_path: '/attachment/list/21/[1]',
  is_lost: false,
});

test('sends a photo that is put aside while another one is being sent', async () => {
  const connection = await signed_in(server.url);
  const unsent = unsent_files(connection);
  const dispatch = connection.dispatch.bind(connection);
  let second: Promise<void> | undefined;
  vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) => {
    second ??= unsent.add(photo('second.jpg'));
    await second;
    return dispatch(...request);
  });
  await unsent.add(photo('first.jpg'));
  await vi.waitFor(() => expect(unsent.files).toHaveLength(0));
  const stored = server.world.db.all('attachment').map(({ filename }) => filename);
  expect(stored).toEqual(expect.arrayContaining(['first.jpg', 'second.jpg']));
});

test('a photo goes to the company for which it was taken, even if the user has switched since', async () => {
  const connection = await signed_in(server.url);
  const unsent = unsent_files(connection);
  const user_context = connection.user_context as UserContext;
  await vi.waitFor(() => expect(user_context.initialized).toBe(true));
  const companies: unknown[] = [];
  const fetch = globalThis.fetch;
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, options) => {
    const { pathname, searchParams } = new URL(String(address));
    if (!pathname.includes('/attachment/')) return fetch(address, options);
    const body = options?.body ? JSON.parse(String(options.body)) : Object.fromEntries(searchParams);
    companies.push(JSON.parse(body._user_context).portal_company);
    if (companies.length === 1) throw new TypeError('No network');
    return fetch(address, options);
  });
  await unsent.add(photo('company.jpg'));
  await vi.waitFor(() => expect(companies).toHaveLength(1));
  await user_context.updateUserContext({ portal_company: 2 });
  await vi.waitFor(() => {
    unsent.send();
    expect(unsent.files).toHaveLength(0);
  });
  spy.mockRestore();
  expect(companies).toEqual([1, 1, 1]);
});

const other_photo = (name: string) => {
  const taken = photo(name);
  return { ...taken, body: { ...taken.body, data: 'data:image/jpeg;base64,BBBBBBBB' }, is_lost: true };
};
const photos = (name: string) =>
  server.world.db.all('attachment').filter(({ filename }) => filename === name).length;

test('tells photos of the same name apart, and sends only those that have not arrived', async () => {
  const connection = await signed_in(server.url);
  const unsent = unsent_files(connection);
  for (const file of [
    photo('attachment.jpeg'),
    other_photo('attachment.jpeg'),
    other_photo('attachment.jpeg'),
  ]) {
    await unsent.add(file);
    await vi.waitFor(() => expect(unsent.files).toHaveLength(0));
  }
  expect([photos('attachment.jpeg'), connection.notifications.dialog_queue]).toEqual([2, []]);
});

test('shows the photo in the question when the server tells nothing but file names', async () => {
  const connection = await signed_in(server.url, 'rita@example.com');
  const unsent = unsent_files(connection);
  await unsent.add(photo('unsure.jpeg'));
  await vi.waitFor(() => expect(unsent.files).toHaveLength(0));
  await unsent.add({ ...other_photo('unsure.jpeg'), place: 'Café Ola · Photo' });
  const { dialog_queue } = connection.notifications;
  await vi.waitFor(() => expect(dialog_queue).toHaveLength(1));
  expect(dialog_queue[0]!.message).toMatch(
    /unsure\.jpeg.*Café Ola · Photo.*<img src="data:image\/jpeg;base64,BBBB/,
  );
});

test('the next session reads the files that the device could not read before', async () => {
  const connection = await signed_in(server.url);
  const unsent = unsent_files(connection);
  await connection.storage.setItem((unsent as Json).name, 'yes');
  (unsent as Json).loaded = undefined;
  let tries = 0;
  connection.db_adapter = async () => {
    if (++tries === 1) throw new Error('locked');
    const doc = { _id: 'a', key: 'a', ...photo('kept.jpg') };
    return class {
      allDocs = async () => ({ rows: [{ id: 'a', doc }] });
      get = async () => doc;
      put = async () => ({});
    } as Json;
  };
  unsent.go_on();
  await vi.waitFor(() => expect(tries).toBe(1));
  await vi.waitFor(() => expect((unsent as Json).loaded).toBeUndefined());
  unsent.go_on();
  const stored = () => server.world.db.all('attachment').some(({ filename }) => filename === 'kept.jpg');
  await vi.waitFor(() => expect(stored()).toBe(true));
});

test('a photo that is sent while it is being stored is stored as one that may have arrived', async () => {
  const connection = await signed_in(server.url);
  connection.db_adapter = async () => new Phone(server.url).Database;
  connection.setOfflineMode(true);
  const unsent = unsent_files(connection);
  const dispatch = connection.dispatch.bind(connection);
  const kept: unknown[] = [];
  vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) => {
    const { rows } = await (await (unsent as Json).documents.open()).allDocs({ include_docs: true });
    kept.push(...rows.map(({ doc }: Json) => doc.is_lost));
    return dispatch(...request);
  });
  const adding = unsent.add(photo('soon.jpg'));
  connection.setOfflineMode(false);
  await adding;
  await vi.waitFor(() => expect(unsent.files).toHaveLength(0));
  expect(kept).toEqual([true]);
});
