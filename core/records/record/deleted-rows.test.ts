/*
 * Runs `drop_deleted_rows` against the test server's `world`, whose request log and database the
 * tests read and change directly. One test covers the size of the lookups, the other the case
 * where the surrounding record is gone too.
 */
import { expect, test } from 'vitest';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import { drop_deleted_rows } from './deleted-rows';
import { a_draft, active, messages, open_sale, sale_list } from './testing';

with_server();

test('finds deleted rows among thousands with requests whose addresses are not too long', async () => {
  const list = await open_view<Screen>(connection, sale_list);
  const { data } = list;
  const kept = data.records.map(({ id }) => id);
  // Six digits each make at least 18,000 characters, so one address with all ids would break the
  // limit of 8000 below.
  const gone = Array.from({ length: 3000 }, (_, at) => ({ id: 100_000 + at }));
  data.insertRows(gone, 0);
  // Requests from opening the list must not count.
  server.world.requests.length = 0;
  await drop_deleted_rows(data);
  expect(data.records.map(({ id }) => id)).toEqual(kept);
  const lengths = server.world.requests.map(({ path, query }) => path.length + query.length);
  expect(Math.max(...lengths)).toBeLessThan(8000);
});

test('does not say that a record is still there if a colleague has deleted it with its lines', async () => {
  const { db } = server.world;
  const { id } = a_draft();
  const form = await open_sale(id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  await settled(lines.list_screen!);
  const before = lines.getRecords();
  for (const line of before) db.remove('sale.line', line.id);
  // With the sale gone too, `find_deleted` returns no rows, so no message appears and the lines
  // stay listed.
  db.remove('sale', id);
  await drop_deleted_rows(lines.list_screen!.data);
  expect([messages(), lines.getRecords().length]).toEqual([[], before.length]);
});
