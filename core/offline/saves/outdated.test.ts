import { beforeEach, expect, test, vi } from 'vitest';
import '../..';
import { compile_change_script } from '../../fields/field/change';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Record } from '../../records/record/record';
import type { RecordValues } from '../../records/types';
import { reload_data } from '../../screens/screen/reload';
import type { Screen } from '../../screens/screen/screen';
import type { ViewDefinition } from '../../screens/types';
import { ScreenGroup } from '../../session/open-screens/screen-group';
import { phone, server, with_phone } from '../testing';
import { without_outdated } from './outdated';

const patience = 60_000;
with_phone();

beforeEach(async () => {
  phone.connection.main_screen_group = new ScreenGroup(phone.connection);
});
const all_sent = () => vi.waitFor(() => expect(phone.store.pending.waiting.size).toBe(0), patience);

async function open_sale(id: number) {
  const { connection } = phone;
  const view = (await connection.ensureRouteDefinition(21)) as ViewDefinition;
  const group = connection.main_screen_group as ScreenGroup;
  const screen = group.addScreen(view, false, { current_search: [['id', '=', id]] }) as Screen;
  const sale = () => screen.active_record as Record;
  await vi.waitFor(() => expect(sale()?.id).toBe(id), patience);
  const lines = screen.get_field_by_name('lines') as One2ManyField;
  lines.initialize(sale());
  await vi.waitFor(() => expect(lines.getRecords().length).toBeGreaterThan(0), patience);
  const line = () => lines.getRecords()[0]!;
  return {
    sale,
    total: () => sale().get_value('total'),
    amounts: () => lines.getRecords().map(row => row.get_value('amount')),
    /** Types into a cell of the first line. */
    type: (name: string, value: unknown) => line().get_field(name)!.choose(value, line()),
    line,
    save: () => screen.default_save_action!.execute([sale()]),
  };
}
/** What the list of all sales shows as the total of the first two. */
async function listed(): Promise<unknown[]> {
  const search = [['id', 'in', [1, 2]]];
  const args = { model: 'sale', view_id: 20, search, order: [['id', 'ASC']] };
  const rows = (await phone.connection.dispatch('GET', '/data/get', args)) as RecordValues[];
  return rows.map(({ total }) => total);
}

test('amounts and totals are empty from an offline change until the server has computed them again', async () => {
  const { total, amounts, type, save } = await open_sale(1);
  const [, ...others] = amounts();
  const [, of_second] = await listed();
  phone.network(false);
  type('note', 'Wrapped');
  type('quantity', 7);
  await vi.waitFor(() => expect(total()).toBe(undefined), patience);
  expect(amounts()).toEqual([undefined, ...others]);
  expect(await listed()).toEqual([expect.any(Number), of_second]);
  await save();
  expect([total(), ...amounts()]).toEqual([undefined, undefined, ...others]);
  expect(await listed()).toEqual([undefined, of_second]);
  const [sent] = await phone.store.outbox.all();
  expect(JSON.stringify(sent!.args)).not.toMatch(/amount|total/);

  phone.network(true);
  await all_sent();
  await vi.waitFor(() => expect([total(), ...amounts()]).not.toContain(undefined), patience);
  phone.network(false);
  expect(await listed()).toEqual([total(), of_second]);
});

test('what the server has filled in after a change of lines is empty while another change of them waits', async () => {
  const { connection, store } = phone;
  const former = { lines: [{ id: 1, quantity: 1 }], comment: '1 piece' };
  connection.reactions.note('sale', ['lines'], { comment: '2 pieces' }, former);
  const comment = async () => (await without_outdated(store, 'sale', [{ id: 1, ...former }]))[0]!.comment;
  phone.network(false);
  expect(await comment()).toBe('1 piece');
  const values = { 1: { id: 1, lines: [{ id: 1, quantity: 3 }] } };
  await connection.dispatch('POST', '/data/save', { model: 'sale', values });
  expect(await comment()).toBe(undefined);
});

test('values that an unsaved change has emptied come back with the network, or when the change is discarded', async () => {
  const { sale, total, amounts, type } = await open_sale(1);
  const before = [total(), ...amounts()];
  phone.network(false);
  type('quantity', 7);
  await vi.waitFor(() => expect(total()).toBe(undefined), patience);
  phone.network(true);
  await vi.waitFor(() => expect([total(), ...amounts()]).not.toContain(undefined), patience);
  expect(total()).not.toBe(before[0]);

  phone.network(false);
  type('quantity', 8);
  await vi.waitFor(() => expect(total()).toBe(undefined), patience);
  const { screen } = sale();
  await reload_data(screen);
  expect([total(), amounts()[0]]).toEqual([undefined, undefined]);
  await reload_data(screen, true);
  expect([total(), ...amounts()]).toEqual(before);
});

test('a script that changes a quantity offline empties the amount, too, but not one that it has computed', async () => {
  const { amounts, type, line } = await open_sale(1);
  const scripts = ["record.set_value('quantity', 9)", 'record.set_values({ quantity: 2, amount: 18 })'];
  phone.network(false);
  for (const [script, amount] of [
    [scripts[0]!, undefined],
    [scripts[1]!, 18],
  ] as const) {
    compile_change_script(line().get_field('note')!, script);
    type('note', script);
    await vi.waitFor(() => expect(amounts()[0]).toBe(amount), patience);
    await line().answered();
    expect(amounts()[0]).toBe(amount);
  }
});

test.each([
  ['with a network', true],
  ['without one', false],
])(
  'a total is empty while lines from another list wait, and comes back if they are discarded %s',
  async (_when, connected) => {
    const [of_first, of_second] = await listed();
    const [line] = server.world.db.all('sale.line').filter(({ sale }) => sale === 1);
    const save_line = (values: RecordValues) =>
      phone.connection.dispatch('POST', '/data/save', {
        model: 'sale.line',
        values: { [values.id as number]: values },
      });
    phone.network(false);
    await save_line({ id: line!.id, quantity: 0 });
    expect(await listed()).toEqual([undefined, of_second]);
    await save_line({ id: -1, sale: 2, product: 1, quantity: 3, price: 10 });
    expect(await listed()).toEqual([undefined, undefined]);

    phone.network(true);
    const { dialog_queue } = phone.connection.notifications;
    await vi.waitFor(() => expect(dialog_queue).toHaveLength(1), patience);
    await vi.waitFor(async () => expect(await listed()).toEqual([undefined, expect.any(Number)]), patience);
    const { total } = await open_sale(1);
    expect(total()).toBe(undefined);
    const discard = dialog_queue[0]!.actions.find(({ name }) => name === 'Discard')!;
    phone.network(connected);
    await dialog_queue[0]!.callbackWrapper(discard.callback);
    if (!connected) expect((await listed())[0]).toBe(undefined);
    phone.network(true);
    await vi.waitFor(() => expect(total()).toBe(of_first), patience);
    expect((await listed())[1]).toBeGreaterThan(of_second as number);
  },
);
