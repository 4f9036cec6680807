/*
 * Checks that an action keeps to the records it was executed on, whatever the list has selected,
 * sorted or paged, and that the questions shown before work name the right records. The dialog
 * tests execute `in_dialog` on a row, get the filled dialog from `dialog_over`, and in some cases
 * let `told_by` read what it knows of that row. Other tests spy on `connection.dispatch` and look
 * at the arguments of its calls, or read `dialog_queue` after `execute`.
 */
import { expect, test, vi } from 'vitest';
import { createField } from '../../fields/create-field';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { connection, open_view, settled, until, with_server } from '../../screens/testing';
import { active, sale_list } from '../record/testing';
import type { ActionDefinition } from '../types';
import { Action } from './action';

with_server();

/** Two forms that ask for a reason. Their records aren't stored. */
const [approval, cancellation] = [24, 25];
const specimen_form = 81;
const in_dialog: ActionDefinition = {
  id: 910,
  name: 'refuse',
  type: 'link',
  target_view: cancellation,
  modal: true,
  inline_loading: true,
};

/** What a dialog takes from the record around it, and what it tells the server about it. */
async function told_by(dialog: Screen) {
  // `get_parent_defaults` fills this placeholder from the parent record, so `about` shows which
  // row the dialog takes as its parent.
  const number = { id: 990, name: 'about', type: 'char', default_value: '{_parent_record.number}' };
  dialog.extend_fields([createField(number, dialog)]);
  const asked = vi.spyOn(connection, 'dispatch').mockResolvedValue({ done: true });
  const send = { id: 911, name: 'send', type: 'custom_method', custom_method_op: 'POST' };
  const call = { id: 912, name: 'call', type: 'classmethod', key_fields: 'note' };
  // The order counts, because `parents` is compared as a list. `send` is a custom method, whose
  // body has the view and its active record, and `call` is a class method, whose body has the
  // model and id of the saved parent.
  for (const definition of [send, call]) await new Action(definition, dialog).execute([active(dialog)]);
  // Read before `mockRestore`, which also forgets the calls.
  const parents = asked.mock.calls.map(([, , args]) => (args as { _parent?: object })._parent);
  asked.mockRestore();
  return {
    ...active(dialog).get_parent_defaults(),
    root: active(dialog).keywords._root_parent_record_id!(),
    selected: dialog.parent_selected_records.map(({ id }) => id),
    parents: parents.filter(Boolean),
  };
}

async function dialog_over(list: Screen): Promise<Screen> {
  // A dialog may be listed before it has a record, and `set_value` below needs one.
  await until(() => list.current_modals[0]?.active_record, 'the dialog');
  const [dialog] = list.current_modals as [Screen];
  await settled(dialog);
  // `custom_method` sends nothing for a record that doesn't validate, so the reason is filled in
  // before a test executes an action in the dialog.
  active(dialog).set_value('reason', 'Too late');
  return dialog;
}

// Each case has a step before the press and may have another while the dialog is open.
test.each<[string, (list: SpreadsheetScreen) => unknown, ((list: SpreadsheetScreen) => unknown)?]>([
  ['another one was opened before', list => list.set_active_record(list.data.records[0]!)],
  ['others are selected', list => list.set_selected_record(list.data.records.slice(3, 5))],
  ['the list is sorted meanwhile', () => {}, list => list.set_order('number', 'DESC', true, false)],
  ['the list shows another page by then', () => {}, list => list.data.nextPage()],
])('a dialog that a row has opened is about this row, although %s', async (_case, before, meanwhile) => {
  const paged = { pagination_enabled: true, default_page_size: 10 };
  const list = await open_view<SpreadsheetScreen>(connection, sale_list, [], paged);
  // The row at index 1 is neither the one made active (index 0) nor one of those selected (3 and
  // 4), so a dialog that went by either would fail.
  const row = list.data.records[1]!;
  await before(list);
  await new Action(in_dialog, list).execute([row]);
  const dialog = await dialog_over(list);
  await meanwhile?.(list);
  // The new order or page must have arrived, or the check would still see the rows of before.
  await settled(list);
  expect(await told_by(dialog)).toEqual({
    about: row.get_value('number'),
    root: row.id,
    selected: [row.id],
    parents: [
      { view_id: sale_list, active_record: row.id },
      { model: 'sale', id: row.id },
    ],
  });
});

test('a dialog that follows a closed one is about the same row', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [other, row] = list.data.records;
  list.set_selected_record([other!]);
  await new Action(in_dialog, list).execute([row!]);
  const first = await dialog_over(list);
  const next = { ...in_dialog, id: 913, target_view: approval };
  const save = new Action(
    {
      id: 914,
      name: 'go_on',
      type: 'custom_method',
      custom_method_op: 'POST',
      return_action: next,
      post_action: 'close_dialog',
    },
    first,
  );
  // Bound before the spy replaces it. Otherwise the mock would call itself without end.
  const dispatch = connection.dispatch.bind(connection);
  // Only the custom action gets a made-up answer. Other requests pass through, because the next
  // dialog still has to load.
  vi.spyOn(connection, 'dispatch').mockImplementation(async (...request) =>
    request[1] === '/actions/custom_action' ? { done: true } : dispatch(...request),
  );
  await save.execute([active(first)]);
  // Without the comparison with `first`, the wait could end at once on the dialog that is about to
  // close.
  await until(
    () => list.current_modals[0] !== first && list.current_modals[0]?.active_record,
    'the next one',
  );
  // `toBe` asks for the very same record object, not just one with an equal id.
  expect(list.current_modals[0]!.parent_record).toBe(row);
});

test('what follows from an action on a row takes the same row, although others are selected', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [other, row] = list.data.records;
  list.set_selected_record([other!]);
  const asked = vi.spyOn(connection, 'dispatch').mockResolvedValue({ queued: true });
  const print = { id: 915, name: 'print', type: 'report', report_ids: 'id', send_to_queue: true };
  const pack = {
    id: 916,
    name: 'pack',
    type: 'custom_method',
    custom_method_op: 'POST',
    return_action: print,
  };
  await new Action(pack, list).execute([row!]);
  // The report follows from the answer of `pack`, so it may be sent only after `execute` has
  // returned.
  await until(() => asked.mock.calls.some(([, path]) => path === '/actions/report'), 'the report');
  const [, , sent] = asked.mock.calls.find(([, path]) => path === '/actions/report')!;
  expect(sent).toMatchObject({ ids: [row!.id] });
});

test('the menu of a row exports this row, not the selected ones', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [other, row] = list.data.records;
  list.set_selected_record([other!]);
  // The spy has no answer of its own, so requests still go through and are only recorded.
  const asked = vi.spyOn(connection, 'dispatch');
  await new Action({ id: 917, name: 'export', type: 'export_data' }, list).execute([row!]);
  expect(asked.mock.calls.map(([, , args]) => args)).toContainEqual(
    expect.objectContaining({ active_ids: [row!.id] }),
  );
});

test('the question before a deletion names the records, of many the first ones', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const names = list.data.records.map(record => String(record.get_value('rec_name')));
  // One record is named in bold, two are counted and both named, and of six only the first five
  // names appear, followed by an ellipsis.
  for (const [count, named] of [
    [1, `<b>${names[0]}</b>`],
    [2, `<b>2 records</b></p><p>${names[0]}, ${names[1]}</p>`],
    [6, `<b>6 records</b></p><p>${names.slice(0, 5).join(', ')}, ...</p>`],
  ] as const) {
    await (list.delete_action as Action).execute(list.data.records.slice(0, count));
    expect(connection.notifications.dialog_queue[0]!.message).toContain(named);
  }
});

// The second case expects the value of `name` in place of `rec_name`.
test.each([
  ['Specimen 1', 'Specimen 1'],
  ['Specimen: #1', 'Quartz'],
])('before a record with the name "%s" is deleted, the question says "%s"', async (rec_name, named) => {
  const form = await open_view(connection, specimen_form, { current_search: [['id', '=', 1]] });
  active(form).store({ rec_name, name: 'Quartz' });
  await (form.delete_action as Action).execute();
  expect(connection.notifications.dialog_queue[0]!.message).toContain(`<b>${named}</b>`);
});

test('a question in a list says what it is about, and the latest press replaces it', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [one, two] = list.data.records;
  const definition = { id: 918, name: 'remind', description: 'Remind', type: 'custom_method' };
  // The confirmation stops each press at its question, so no request needs an answer here.
  const remind = new Action({ ...definition, multiple_records: true, requires_confirmation: true }, list);
  for (const [records, about] of [
    [[one!], `<p><b>${one!.get_value('rec_name')}</b></p>`],
    [[one!, two!], '<p><b>2 records</b></p>'],
    [[], ''],
  ] as const) {
    await remind.execute(records);
    // The whole queue is compared, so a question left over from an earlier press would fail.
    // Without records, only the description remains.
    expect(connection.notifications.dialog_queue.map(({ message }) => message)).toEqual([`Remind${about}`]);
  }
});
