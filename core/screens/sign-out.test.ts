import { expect, test } from 'vitest';
import type { Action } from '../records/action/action';
import type { Record } from '../records/record/record';
import { snack_texts } from '../session/testing';
import { connection, open_view, server, until, with_server } from './testing';

with_server();

test('work that a user started stops when another user signs in', async () => {
  const form = await open_view(connection, 21, { current_search: [['id', '=', 2]] });
  const list = await open_view(connection, 20);
  const sale = server.world.db.get('sale', 2)!;
  const record = form.active_record as Record;
  const { party } = sale;

  const on_change = server.world.faults.hold('/data/on_change');
  const customer = form.get_field_by_name('party')!;
  customer.set_value({ id: party + 1, rec_name: 'Other' }, record);
  customer.custom_on_change({ value: party + 1, record });
  form.get_field_by_name('comment')!.set_value('Typed by Ana', record);
  const save = form.default_save_action!.execute([record]);
  const remove = list.delete_action as Action;
  remove.requires_confirmation = true;
  await remove.execute([list.data.records[0]!]);
  const [question] = connection.notifications.dialog_queue;
  expect(question).toBeTruthy();

  connection.logout();
  expect(connection.notifications.dialog_queue).toEqual([]);
  await until(() => connection.status === false);
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  const asked = server.world.requests.length;
  await question!.actions.at(-1)!.callback!();
  on_change.release();
  expect(await save).toBe(false);
  const writes = server.world.requests.slice(asked).filter(({ method }) => method !== 'GET');
  expect(writes).toEqual([]);
  expect([sale.comment, sale.party]).not.toContain('Typed by Ana');
  expect(snack_texts(connection)).toEqual([]);
});
