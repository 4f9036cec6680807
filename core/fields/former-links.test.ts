/*
 * Tests what happens to a task's sale when its customer changes, since the sale is chosen from
 * options that depend on the customer. Each test changes the customer and controls when, or with
 * what, the request for options is answered.
 */
import { expect, test } from 'vitest';
import { active, type } from '../records/record/testing';
import { connection, open_view, server, until, with_server } from '../screens/testing';

with_server();

/** A task for a customer, with one of their sales. `correct` chooses another customer. */
async function with_sale() {
  // The task is changed in the server's database before the form opens, so the form loads it with
  // a matching customer and sale. `other` is a sale of a different customer, so its party serves
  // as the correction.
  const { db } = server.world;
  const [sale, ...others] = db.all('sale').filter(({ company }) => company === 1);
  const other = others.find(({ party }) => party !== sale!.party)!;
  const task = db.all('task').find(({ state }) => state === 'open')!;
  Object.assign(task, { party: sale!.party, sale: sale!.id });
  const form = await open_view(connection, 41, { current_search: [['id', '=', task.id]] });
  const correct = (id = other.party) => type(form, 'party', { id, rec_name: 'Customer' });
  return { form, task, sale: sale!, other, correct, chosen: () => active(form).get_value('sale') };
}

test('a task whose customer is corrected loses the sale of the former one, even if the options come late', async () => {
  const { form, task, other, correct } = await with_sale();
  const options = server.world.faults.hold('/field/field_options');
  correct();
  // The save starts while the options are held back, so it has to wait for them to store an empty
  // sale.
  const saved = form.save_active_record();
  await options.ready;
  options.release();
  expect(await saved).toBeTruthy();
  expect(task).toMatchObject({ party: other.party, sale: null });
});

test('the sale stays if the first correction is undone before its options arrive', async () => {
  const { form, sale, correct, chosen } = await with_sale();
  const options = server.world.faults.hold('/field/field_options');
  correct();
  await options.ready;
  correct(sale.party);
  options.release();
  await active(form).answered();
  expect(chosen()).toBe(sale.id);
});

test('the sale returns with its customer, but not if the user has removed it', async () => {
  const { form, sale, correct, chosen } = await with_sale();
  // Without an argument, `correct` falls back to the other customer.
  const choose = async (party?: number) => {
    correct(party);
    await active(form).answered();
    return chosen();
  };
  expect([await choose(), await choose(sale.party)]).toEqual([null, sale.id]);
  await choose();
  // The user's own removal counts as a choice, so returning to the customer must not undo it.
  type(form, 'sale', null);
  expect(await choose(sale.party)).toBe(null);
});

test('a sale that is chosen while the options are loading stays', async () => {
  const { form, other, correct, chosen } = await with_sale();
  const options = server.world.faults.hold('/field/field_options');
  correct();
  await options.ready;
  type(form, 'sale', { id: other.id, rec_name: 'Sale' });
  options.release();
  await active(form).answered();
  expect(chosen()).toBe(other.id);
});

test('the sale of the former customer goes once the options can be read', async () => {
  const { form, sale, correct, chosen } = await with_sale();
  // Only the first request fails. An unread list proves nothing about the sale, so it stays until
  // a later request succeeds.
  server.world.faults.add({ path: '/field/field_options', drop: 'before', times: 1 });
  correct();
  await active(form).answered();
  expect(chosen()).toBe(sale.id);
  await until(() => chosen() === null, 'the empty link');
});

test('a sale that is no option any more stays when its customer is only chosen once more', async () => {
  const { form, sale, correct, chosen } = await with_sale();
  // The empty list would rule out any sale, but the customer is the same as before, so the link is
  // kept.
  server.world.faults.add({ path: '/field/field_options', body: [] });
  correct(sale.party);
  type(form, 'title', 'Ring');
  await active(form).answered();
  expect(chosen()).toBe(sale.id);
});

test('after a correction, the options are read once, not after each further edit', async () => {
  const { form, sale, correct, chosen } = await with_sale();
  // Only the first answer lists the sale. A second request would get the server's real options and
  // clear it, so a sale that stays shows that there was no second one.
  server.world.faults.add({ path: '/field/field_options', body: [{ id: sale.id }], times: 1 });
  correct();
  await active(form).answered();
  type(form, 'title', 'Ring');
  await active(form).answered();
  expect(chosen()).toBe(sale.id);
});
