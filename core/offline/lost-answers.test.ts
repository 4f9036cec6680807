import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DevServer, start_server } from '../../devserver/server';
import '..';
import { deaths, Line } from '../testing';
import { Phone } from './testing';

let server: DevServer;
let phone: Phone;
let line: Line;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
  line = new Line(server);
  for (const { id } of server.world.db.all('movement')) if (id > 40) server.world.db.remove('movement', id);
  line.breath = 5;
  line.open();
  phone = new Phone(server.url);
  void phone.sign_in('eva@example.com');
  await line.until(() => phone.connection?.db_handler?.last_sync?.includes('GMT'));
});
afterAll(async () => {
  await phone.close_app();
  line.close();
  await server.close();
});

const requests = ['_changes', '_bulk_docs'];
const cases = deaths.flatMap(death => requests.map(request => [request, death] as const));

test.each(cases)('offline work reaches the server although %s gets %s', async (request, death) => {
  const set_network = (connected: boolean) => {
    line.is_cut = !connected;
    phone.network(connected);
  };
  const remark = `${request}, ${death}`;
  set_network(false);
  const body = { values: { 1: { id: 1, remark } }, model: 'movement' };
  void phone.connection.dispatch('POST', '/data/save', body);
  expect(await line.until(() => phone.store.pending_transaction_qty)).toBe(true);
  line.lose(asked => asked.endsWith(request), death);
  set_network(true);
  const is_sent = () =>
    server.world.db.get('movement', 1)!.remark === remark && !phone.store.pending_transaction_qty;
  expect(await line.until(is_sent)).toBe(true);
});
