/*
 * Checks what becomes of unfinished work when a user leaves the session, against the simulated
 * server from `./testing`. Both tests hold a server path, so that work is still open at the moment
 * of signing out, and release it afterwards. The first signs in another user in between and looks
 * for leftovers of the former one. The second lets the action end, well or with an error, and
 * compares the connection and the stored row.
 */
import { expect, test } from 'vitest';
import type { Action } from '../records/action/action';
import type { Record } from '../records/record/record';
import { snack_texts } from '../session/testing';
import { sign_out } from '../session/unsaved-work';
import type { SpreadsheetScreen } from './spreadsheet';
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
  // `execute` has resolved although the deletion is still waiting for the answer to this question.
  const [question] = connection.notifications.dialog_queue;
  expect(question).toBeTruthy();

  await on_change.ready;
  connection.logout();
  expect(connection.notifications.dialog_queue).toEqual([]);
  await until(() => connection.status === false);
  await connection.login({ email: 'ben@example.com', password: 'demo' });
  // Counted after the new login, so that `slice(asked)` below leaves out the requests made before.
  const asked = server.world.requests.length;
  // The test kept the question from before the logout, so its last button can still be pressed
  // although the queue is empty.
  await question!.actions.at(-1)!.callback!();
  on_change.release();
  expect(await save).toBe(false);
  const writes = server.world.requests.slice(asked).filter(({ method }) => method !== 'GET');
  expect(writes).toEqual([]);
  expect([sale.comment, sale.party]).not.toContain('Typed by Ana');
  expect(snack_texts(connection)).toEqual([]);
});

test.each([
  ['signs out once a running action is done', '', false],
  ['stays signed in if the running action fails', 'Not now', true],
])('%s', async (_case, error, stays) => {
  const list = await open_view<SpreadsheetScreen>(connection, 20);
  // The row must not be urgent yet, or its priority at the end couldn't tell whether the action
  // took effect.
  const row = list.data.records.find(record => record.get_value('priority') !== 'urgent')!;
  list.set_selected_record([row]);
  const save = server.world.faults.hold('/data/save');
  if (error) server.world.faults.add({ path: '/actions/classmethod', error });
  const mark = list.actions.find(({ name }) => name === 'mark_urgent')!;
  const running = mark.execute(undefined, false, true);
  await save.ready;
  sign_out(connection);
  const [question] = connection.notifications.dialog_queue;
  expect(question!.message).toMatch(/still running/);
  expect(connection.status).toBe(true);
  save.release();
  await running;
  await until(() => !question!.is_open, 'the end of the question');
  // `stays` gives both expectations: after 'Not now' [true, false], still signed in and not
  // urgent, otherwise [false, true].
  expect([connection.status, server.world.db.get('sale', row.id)!.priority === 'urgent']).toEqual([
    stays,
    !stays,
  ]);
  expect(snack_texts(connection)).toEqual(error ? [error] : []);
});
