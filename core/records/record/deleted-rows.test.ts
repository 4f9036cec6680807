import { expect, test } from 'vitest';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, with_server } from '../../screens/testing';
import { drop_deleted_rows } from './deleted-rows';
import { sale_list } from './testing';

with_server();

test('finds deleted rows among thousands with requests whose addresses are not too long', async () => {
  const list = await open_view<Screen>(connection, sale_list);
  const { data } = list;
  const kept = data.records.map(({ id }) => id);
  const gone = Array.from({ length: 3000 }, (_, at) => ({ id: 100_000 + at }));
  data.insertRows(gone, 0);
  server.world.requests.length = 0;
  await drop_deleted_rows(data);
  expect(data.records.map(({ id }) => id)).toEqual(kept);
  const lengths = server.world.requests.map(({ path, query }) => path.length + query.length);
  expect(Math.max(...lengths)).toBeLessThan(8000);
});
