/*
 * Checks which record a form shows and saves after a server method has answered a different record
 * under the id of the one it ran on. Each test opens a draft sale, queues or holds an answer on
 * the test server, runs an action and then saves or inspects the form. The results are mostly
 * compared with the rows in the server's database, so lines that end up under the wrong sale are
 * noticed.
 */
import { expect, test } from 'vitest';
import { Action } from '../records/action/action';
import { active, messages, open_sale, sales, type } from '../records/record/testing';
import type { RecordValues, StoredRow } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { server, settled, until, with_server } from '../screens/testing';
import type { One2ManyField } from './one2many/one2many';

with_server();

// Methods that answer another record under the id of the given one, such as its copy.

const lines_of = (sale: number) => server.world.db.all('sale.line').filter(line => line.sale === sale);
/**
 * Read from the database, not from the screen, so it changes when a save arrives.
 */
const quantities = (sale: number) => lines_of(sale).map(({ quantity }) => quantity);
/**
 * Tests that take an original and a copy need two such sales in the test data.
 */
const drafts = () => sales().filter(({ id, state }) => state === 'draft' && lines_of(id).length > 1);

/** Shows the lines as the form's widget does. */
async function show_lines(form: Screen): Promise<One2ManyField> {
  const field = form.get_field_by_name('lines') as One2ManyField;
  // Binds the list to the record that is active now. After a method has switched the form to a
  // copy, call this again to get the copy's lines.
  field.initialize(active(form));
  await until(() => field.list_screen?.initialized && field.list_screen.actions.length, 'the list of lines');
  await settled(field.list_screen!);
  return field;
}

async function run_method(screen: Screen, row: RecordValues) {
  // A classmethod answers with an array of maps from id to row. The key is the id of the active
  // record, while `row` carries its own, different id.
  const body = [{ [active(screen).id]: row }];
  server.world.faults.add({ path: '/actions/classmethod', times: 1, body });
  await new Action({ type: 'classmethod', key_fields: 'ids' }, screen).execute([active(screen)]);
}

test.each([
  ['are read', false],
  ["can't be read", true],
])('a copied sale leaves the original its lines, if those of the copy %s', async (_case, is_cut_off) => {
  const [original, copy] = drafts();
  const before = [quantities(original!.id), quantities(copy!.id)];
  const form = await open_sale(original!.id);
  await show_lines(form);
  if (is_cut_off) server.world.faults.add({ path: '/data/get', status: 503 });
  await run_method(form, { ...copy });
  const lines = await show_lines(form);
  // After a failed read the list is empty, yet the line added next must still join the copy's
  // stored lines instead of replacing them.
  expect(lines.getRecords().map(row => row.get_value('quantity'))).toEqual(is_cut_off ? [] : before[1]);
  lines.addRecord({ values: { product: 1, quantity: 77, price: 1 } });
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect([quantities(original!.id), quantities(copy!.id)]).toEqual([before[0], [...before[1]!, 77]]);
});

test.each([
  ['has', false],
  ['lacks', true],
])('the form of a split line edits the half that it shows, if the list %s it', async (_case, is_cut_off) => {
  const [{ id }] = drafts() as [{ id: number }];
  const form = await open_sale(id);
  const lines = await show_lines(form);
  const [line] = lines.getRecords();
  const before = quantities(id);
  const member = lines.openMemberForm(line) as Screen;
  await until(() => member.initialized && member.default_save_action && member.active_record, 'the line');
  // Drops the id so that the half becomes a row of its own. The rest includes the sale, so
  // `lines_of` counts the half too.
  const { id: _, ...values } = lines_of(id)[0]!;
  const half = server.world.db.insert('sale.line', { ...values, quantity: 1 });
  if (is_cut_off) server.world.faults.add({ path: '/data/get', status: 503 });
  await run_method(member, { ...half });
  expect(active(member).get_value('quantity')).toBe(1);
  // The list may still be reading the half, so typing waits until that has ended or failed.
  await settled(lines.list_screen!);
  member.get_field_by_name('quantity')!.set_value('55', active(member));
  await member.default_save_action!.execute([active(member)]);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  // The half goes from 1 to 55 and the line that was opened first keeps its quantity.
  expect(quantities(id)).toEqual([...before, 55]);
});

test('a method that gets the values of a form unsaved can answer a copy, which leaves the original as it is', async () => {
  const [original, copy] = drafts();
  const form = await open_sale(original!.id);
  // Here the answer is the bare map, without the array around it that `run_method` sends.
  server.world.faults.add({
    path: '/actions/custom_action',
    times: 1,
    body: { [original!.id]: { ...copy } },
  });
  const method = { type: 'custom_method', custom_method_op: 'POST', post_action: 'update_record' };
  await new Action(method, form).execute([active(form)]);
  expect([active(form).id, form.is_dirty]).toEqual([copy!.id, false]);
});

/**
 * Compared by identity below to pick the shape of the answer, so the test case must use this very
 * object.
 */
const saves_first = { type: 'classmethod', key_fields: 'ids' };

test.each<[string, { definition?: object; during?: true }, (form: Screen) => unknown]>([
  [
    'text that the method did not get',
    { definition: { custom_method_args: ['id'] } },
    form => type(form, 'comment', 'Typed'),
  ],
  ['text that was typed meanwhile', { during: true }, form => type(form, 'comment', 'Typed')],
  [
    'text that was typed after the save',
    { during: true, definition: saves_first },
    form => type(form, 'comment', 'Typed'),
  ],
  [
    'a line that the method did not get',
    { definition: { custom_method_args: ['id'] } },
    async form => (await show_lines(form)).addRecord({ values: { product: 1, quantity: 77, price: 1 } }),
  ],
])('a copy does not take %s: the original stays open', async (_case, { definition, during }, edit) => {
  const [original, copy] = drafts() as [StoredRow, StoredRow];
  const before = [copy.comment, quantities(copy.id)];
  const form = await open_sale(original.id);
  if (!during) await edit(form);
  const body = { [original.id]: { id: copy.id, rec_name: 'The copy' } };
  // Holds the answer back, so that an edit can happen between the request and its reply.
  const answer = server.world.faults.hold({
    path: '/actions/*',
    body: definition === saves_first ? [body] : body,
  });
  const method = { type: 'custom_method', custom_method_op: 'POST', post_action: 'update_record' };
  const running = new Action({ ...method, ...definition }, form).execute([active(form)]);
  await answer.ready;
  if (during) await edit(form);
  answer.release();
  await running;
  expect([active(form).id, form.is_dirty]).toEqual([original.id, true]);
  expect(messages()).toEqual([expect.stringContaining('"The copy" is not shown')]);
  expect(await form.save_active_record({ with_childs: true })).toBeTruthy();
  expect([copy.comment, quantities(copy.id)]).toEqual(before);
  // Three cases type a comment and the last adds a line of 77, so either one proves that the edit
  // reached the original.
  expect(original.comment === 'Typed' || quantities(original.id).includes(77)).toBe(true);
});
