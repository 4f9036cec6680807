import { autorun } from 'mobx';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Button } from '../fields/button';
import { createField } from '../fields/create-field';
import { Action } from '../records/action/action';
import { busy_of, press } from '../records/action/execute';
import type { Record } from '../records/record/record';
import { active, open_sale, sale_list, stored } from '../records/record/testing';
import { quiet } from '../testing';
import type { Screen } from './screen/screen';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';

with_server();

const method = '/actions/method/mark_urgent';
const party_form = 11;

/** A button whose method does `work` on the server. */
function button_on(screen: Screen, work: (id: number) => unknown) {
  const methods = server.world.db.model('sale')!.methods!;
  const calls = vi
    .spyOn(methods, 'mark_urgent')
    .mockImplementation(rows => rows.forEach(({ id }) => void work(id)));
  onTestFinished(() => calls.mockRestore());
  const definition = { id: 900, name: 'ship', type: 'button', action_type: 'method', method: 'mark_urgent' };
  return { button: createField(definition, screen) as Button, calls };
}

/** The sales without pages. */
async function open_long_list(): Promise<SpreadsheetScreen> {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list, [], { pagination_enabled: false });
  expect(list.data.records.length).toBeGreaterThan(50);
  return list;
}

test.each([
  ['list', 'answer', method],
  ['list', 'row', '/data/get'],
  ['form', 'record', '/data/get'],
])(
  'a second press on "Ship" in a %s ships nothing while the %s is on its way',
  async (place, _what, path) => {
    const list = await open_view<SpreadsheetScreen>(connection, sale_list);
    const { id } = list.data.records[0] as Record;
    const screen = place === 'list' ? list : await open_sale(id);
    const row = () => screen.get_record_by_id(id)!;
    let day = 10;
    const { button, calls } = button_on(screen, () =>
      Object.assign(stored(id), { delivery: `2026-05-${++day} 10:00:00` }),
    );
    await quiet(server);
    const answer = server.world.faults.hold(path);
    const press = button.execute(row());
    await answer.ready;
    const again = button.execute(row());
    answer.release();
    await Promise.all([press, again]);
    await quiet(server);
    expect(calls).toHaveBeenCalledTimes(1);
    // The record shows the new date now, so another press is meant.
    await button.execute(row());
    expect(calls).toHaveBeenCalledTimes(2);
  },
);

test.each([
  ['was refused', { error: 'Not now' }],
  ['got no answer', { drop: 'after' as const }],
])('a button whose press %s can be pressed again once its row was read', async (_case, fault) => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [row] = list.data.records as [Record];
  const { button, calls } = button_on(list, () => {});
  server.world.faults.add({ path: method, times: 1, ...fault });
  await button.execute(row);
  await quiet(server);
  const before = calls.mock.calls.length;
  await button.execute(list.get_record_by_id(row.id)!);
  expect(calls).toHaveBeenCalledTimes(before + 1);
});

test('while a row is read after a press, its other buttons and those of other rows work', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [row, other] = list.data.records.filter(each => each.get_value('priority') !== 'urgent') as [
    Record,
    Record,
  ];
  const { button, calls } = button_on(list, id => Object.assign(stored(id), { priority: 'urgent' }));
  const print = vi.fn();
  const definition = { id: 901, name: 'print', type: 'button', custom_action: print };
  await quiet(server);
  const reading = server.world.faults.hold('/data/get');
  await button.execute(row);
  await reading.ready;
  await (createField(definition, list) as Button).execute(row);
  await button.execute(other);
  reading.release();
  await quiet(server);
  expect([print.mock.calls.length, calls.mock.calls.length]).toEqual([1, 2]);
});

test('a row shows what was done to it although others are pressed all the time', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [first, second] = list.data.records as [Record, Record];
  const { button } = button_on(list, id => Object.assign(stored(id), { delivery: '2026-05-11 10:00:00' }));
  await quiet(server);
  const reading = server.world.faults.hold('/data/get');
  await button.execute(first);
  await reading.ready;
  const next = server.world.faults.hold('/data/get');
  await button.execute(second);
  reading.release();
  await next.ready;
  expect([first, second].map(row => button.is_running(list.get_record_by_id(row.id)!))).toEqual([
    false,
    true,
  ]);
  next.release();
});

test('each press that "+1" takes counts, and the row shows the number of the server, while a long list is on its way', async () => {
  const list = await open_long_list();
  const { id } = list.data.records[0] as Record;
  const row = () => list.get_record_by_id(id)!;
  const { button, calls } = button_on(list, () => {
    stored(id).number = `${calls.mock.calls.length} presses`;
  });
  await quiet(server);
  // The line is so weak that no long answer arrives.
  const dispatch = connection.dispatch.bind(connection);
  const asked = vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) => {
    const answer = await dispatch(...request);
    return Array.isArray(answer) && answer.length > 50 ? new Promise(() => {}) : answer;
  });
  onTestFinished(() => asked.mockRestore());
  for (const number of ['1 presses', '2 presses', '3 presses']) {
    await button.execute(row());
    await until(() => !button.is_running(row()), 'the button');
    expect([row().get_value('number'), stored(id).number]).toEqual([number, number]);
  }
});

test('"Start" in a list without pages shows that it has stopped the row that was running', async () => {
  const list = await open_long_list();
  const [running, next] = [list.data.records[0]!.id, list.data.records.at(-1)!.id];
  Object.assign(stored(running), { priority: 'urgent' });
  Object.assign(stored(next), { priority: 'low' });
  await list.do_search();
  await settled(list);
  const { button } = button_on(list, () => {
    Object.assign(stored(running), { priority: 'low' });
    Object.assign(stored(next), { priority: 'urgent' });
  });
  await button.execute(list.get_record_by_id(next)!);
  const shown = () => [running, next].map(id => list.get_record_by_id(id)!.get_value('priority')).join();
  await until(() => shown() === 'low,urgent', 'the row that has stopped');
});

test.each([
  ['"Approve" is being sent', method],
  ['the form still shows the sale as it was before "Approve"', '/data/get'],
])('"Reject" does nothing while %s', async (_case, path) => {
  const form = await open_sale(1);
  const approve = button_on(form, id => Object.assign(stored(id), { priority: 'urgent' }));
  const reject = vi.fn();
  const definition = { id: 901, name: 'reject', type: 'button', custom_action: reject };
  const press_reject = () => (createField(definition, form) as Button).execute(active(form));
  await quiet(server);
  const answer = server.world.faults.hold(path);
  const press = approve.button.execute(active(form));
  await answer.ready;
  await press_reject();
  answer.release();
  await press;
  await quiet(server);
  expect(reject).not.toHaveBeenCalled();
  await press_reject();
  expect(reject).toHaveBeenCalledOnce();
});

test('from a press until the form shows what it has done, the other buttons wait for it without a break', async () => {
  const form = await open_sale(1);
  const { button } = button_on(form, id => Object.assign(stored(id), { priority: 'urgent' }));
  const { fields, actions } = form;
  const other = fields.find(({ type }) => type === 'button') as Button;
  const remove = actions.find(({ type }) => type === 'delete_record')!;
  const noted: string[] = [];
  const note = () => {
    const busy = [button.busy_on(active(form)), other.busy_on(active(form)), busy_of(remove)];
    const looks = busy.map(each => (each ? (each.by_other ? 'waits' : 'works') : 'free')).join();
    if (noted.at(-1) !== looks) noted.push(looks);
  };
  active(form).set_value('comment', 'Typed');
  await quiet(server);
  onTestFinished(autorun(note));
  const answer = server.world.faults.hold(method);
  const press = button.execute(active(form));
  await answer.ready;
  // The app may read the form at any time.
  await form.reload_behind();
  answer.release();
  await press;
  await quiet(server);
  expect(noted).toEqual(['free,free,free', 'works,free,free', 'works,waits,waits', 'free,free,free']);
});

test('what a script presses runs although the form still shows former work', async () => {
  const form = await open_sale(1);
  const { button, calls } = button_on(form, () => {});
  form.fields = [...form.fields, button];
  const press = "action.screen.get_field_by_name('ship').execute(records)";
  const script = { id: 901, name: 'both', type: 'custom_frontend_method' };
  const custom_frontend_function = `return (async () => { await ${press}; await ${press} })()`;
  await quiet(server);
  await new Action({ ...script, custom_frontend_function }, form).execute([active(form)]);
  await quiet(server);
  expect(calls).toHaveBeenCalledTimes(2);
});

test('a second press on an action whose script presses "Ship" ships nothing while the row is read', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const { id } = list.data.records[0] as Record;
  const { button, calls } = button_on(list, () => {});
  list.fields = [...list.fields, button];
  // The script doesn't wait for the button, so the action ends before the server answers.
  const custom_frontend_function = "action.screen.get_field_by_name('ship').execute(records)";
  const script = { id: 901, name: 'both', type: 'custom_frontend_method', custom_frontend_function };
  const action = new Action(script, list);
  await quiet(server);
  const reading = server.world.faults.hold('/data/get');
  await press(action, [list.get_record_by_id(id)!]);
  await reading.ready;
  await press(action, [list.get_record_by_id(id)!]);
  reading.release();
  await quiet(server);
  expect(calls).toHaveBeenCalledOnce();
});

test('a wizard and the form behind it can be worked with as soon as the server has answered', async () => {
  const form = await open_sale(1);
  const { button } = button_on(form, () => {});
  const open = { type: 'link', target_view: party_form, modal: true, inline_loading: true };
  await new Action(open, form).execute([active(form)]);
  const wizard = form.current_modals[0]!;
  await until(() => wizard.active_record && wizard.actions.length, 'the wizard');
  const definition = { id: 901, name: 'calculate', type: 'custom_method', custom_method_op: 'POST' };
  const calculate = new Action(definition, wizard);
  for (const name of ['name', 'code']) active(wizard).set_value(name, 'New');
  server.world.faults.add({ path: '/actions/custom_action', body: [], times: 1 });
  expect(await calculate.execute()).toBeTruthy();
  await quiet(server);
  expect([calculate.is_running(), button.is_running(active(form))]).toEqual([false, false]);
});

test('a list takes note at once of all rows that were worked on in a dialog, and does not redraw for each', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const open = { type: 'link', target_view: sale_list, modal: true, inline_loading: true };
  const dialog = (await new Action(open, list).execute([])) as Screen;
  await settled(dialog);
  const noted: number[] = [];
  onTestFinished(autorun(() => noted.push(list.acted_on.size)));
  dialog.show_work(dialog.data.records);
  await until(() => noted.length > 1, 'the rows');
  // The list may have been read again by now, which ends the note.
  expect(noted.slice(0, 2)).toEqual([0, list.data.records.length]);
});
