/*
 * Runs actions, record methods, deletions, reports and exports against a test server, and checks
 * what the user then has: values and unsaved marks, messages, dialogs, open screens. Many tests
 * open a screen, start work whose request is held back, change something meanwhile, release the
 * answer and compare the screen with the server's database. Their order matters: `ready` is
 * awaited before the change, so that the request has already left, and `release` comes before the
 * work is awaited, or the test would hang. The tests share `connection` and `server`, and records
 * are looked up again after an answer because it may have replaced the object.
 */
import { autorun } from 'mobx';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Fault } from '../../../devserver/faults';
import { SessionAttachmentHandler } from '../../agents/attachments';
import { declare_environment } from '../../expr/environment';
import type { Domain } from '../../expr/types';
import type { One2ManyField } from '../../fields/one2many/one2many';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { connection, open_view, server, settled, until, with_server } from '../../screens/testing';
import { remove_screen } from '../../session/open-screens/screen-group';
import { NodeFileReader, signed_in } from '../../session/testing';
import { ask_before_leaving, holds_unsaved, unsaved_in } from '../../session/unsaved-work';
import { quiet } from '../../testing';
import type { Record } from '../record/record';
import { latest_record } from '../record/replacing';
import {
  a_draft,
  active,
  messages,
  new_sale,
  open_sale,
  sale_form,
  sale_list,
  sales,
  stored,
  type,
} from '../record/testing';
import type { ActionDefinition } from '../types';
import { Action } from './action';
import { press } from './execute';
import { open_server_link } from './external-link';

type Json = any;

with_server();

/**
 * The cast hides a failed search: if the screen has no action of that name, the result is
 * undefined and the test breaks where it first uses it.
 */
const named = (screen: Screen, name: string) => screen.actions.find(each => each.name === name) as Action;

test('a row stays in the list until the server has deleted it, and a message tells what went wrong', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const draft = list.data.records.find(record => record.get_value('state') === 'draft')!;
  const remove = list.delete_action as Action;
  // Four ways to fail, each with the message it must lead to: no connection, an error from the
  // server, a result that is a text, and a plain status 500. In all four the row has to stay and
  // the result is exactly `false`.
  for (const [fault, words] of [
    // The server may still be deleting the record.
    [{ drop: true }, /^Can't reach the server. Check/],
    [{ error: 'Locked' }, /^Locked$/],
    [{ body: { result: 'It was invoiced' } }, /^It was invoiced$/],
    [{ status: 500 }, /^Algo ha salido mal/],
  ] as const) {
    // `times: 1` uses the fault up with this deletion, so the next round meets its own fault
    // alone.
    server.world.faults.add({ path: '/data/delete', times: 1, ...fault });
    expect(await remove.executeDeleteRecord([draft])).toBe(false);
    expect(list.data.records).toContain(draft);
    expect(messages()).toEqual([expect.stringMatching(words)]);
    // Without this, the exact comparison of `messages()` in the next round would also find the
    // message of this one.
    connection.notifications.clearSnacks();
  }
  // If the records can't be read either, nobody knows whether the deletion was done.
  server.world.faults.add({ path: '/data/delete', times: 1, drop: 'before' });
  // This fault has no `times`, so it lasts until `clear()`. It has to cover the reads that follow
  // the lost deletion, and it must be gone before the last deletion, which is expected to succeed.
  server.world.faults.add({ path: '/data/get', drop: 'before' });
  expect(await remove.executeDeleteRecord([draft])).toBe(false);
  server.world.faults.clear();
  expect(messages()).toEqual([expect.stringMatching(/^Can't reach the server. Check/)]);
  expect(await remove.executeDeleteRecord([draft])).toBeTruthy();
  expect(list.data.records).not.toContain(draft);
  expect(stored(draft.id)).toBeUndefined();
});

test('a row leaves the list when it was deleted although the answer got lost', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const draft = list.data.records.find(record => record.get_value('state') === 'draft')!;
  const { count, records } = list.data;
  // With `drop: 'after'` the server does the work and just the answer is lost. The client
  // therefore has to find out by itself that the row is gone, and since the deletion did succeed,
  // no message may appear.
  server.world.faults.add({ path: '/data/delete', drop: 'after', times: 1 });
  expect(await (list.delete_action as Action).executeDeleteRecord([draft])).toBeTruthy();
  expect([list.data.records.includes(draft), messages()]).toEqual([false, []]);
  // `records` was taken before the deletion and must still have its old length here, so this also
  // requires that the list gets a new array. Removing the row from the old array in place would
  // make the comparison fail.
  expect([list.data.records.length, list.data.count]).toEqual([records.length - 1, count - 1]);
});

test('a reload during a deletion does not bring the row back', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const draft = list.data.records.find(record => record.get_value('state') === 'draft')!;
  // Held as a request, the deletion has not been done yet, so the reload below still finds the row
  // on the server.
  const deletion = server.world.faults.hold('/data/delete', 'request');
  const removing = (list.delete_action as Action).executeDeleteRecord([draft]);
  await deletion.ready;
  await list.do_search(list.search_state);
  await settled(list);
  expect(list.data.get_record_by_id(draft.id)).toBeDefined();
  deletion.release();
  await removing;
  // The search goes by id, because the reload may have put another object in the place of `draft`.
  // Comparing with `draft` itself could pass while the row is still shown.
  expect(list.data.get_record_by_id(draft.id)).toBeUndefined();
});

// Each case names the request to hold and the way to start it. The third holds the save that comes
// before the action, so the text is typed while the save is under way and the action has still to
// run.
test.each<[string, string, (form: Screen) => Promise<Json>]>([
  ['a method', '/actions/method/*', form => form.run_method('mark_urgent', active(form))],
  ['an action', '/actions/classmethod', form => named(form, 'apply_discount').execute([active(form)])],
  [
    'the save before an action that takes the text',
    '/data/save',
    form => {
      const action = named(form, 'apply_discount');
      // With `comment` among its key fields the action sends that text to the server, so the
      // outcome must not be mistaken for an answer to what is typed later.
      action.key_fields = 'id;comment';
      return action.execute([active(form)]);
    },
  ],
])('keeps what was typed while %s was running, still unsaved', async (_case, path, run) => {
  const form = await open_sale(a_draft().id);
  const call = server.world.faults.hold(path);
  const running = run(form);
  await call.ready;
  // Typed after the request has left, so the answer knows nothing of it. It must neither overwrite
  // the text nor clear its mark in `_changed`, or the next save would leave it out.
  form.get_field_by_name('comment')!.set_value('typed meanwhile', active(form));
  call.release();
  expect(await running).toBeTruthy();
  expect([active(form).get_value('comment'), active(form)._changed]).toEqual([
    'typed meanwhile',
    { comment: true },
  ]);
});

test('an action that gets the typed text replaces it, and what the server had filled in for it', async () => {
  const form = await open_sale(a_draft().id);
  // Without a save action nothing is stored beforehand, so the typed text can reach the server
  // just through the key fields.
  form.actions = form.actions.filter(({ default_save }) => !default_save);
  const sale = active(form);
  type(form, 'comment', 'typed');
  // Puts in a date as if the server had worked it out from the comment; `asked` names the field
  // that led to it. Such a value follows from the text and has to give way together with it.
  sale.apply_server_on_change({ date: '2026-03-01' }, { asked: ['comment'] });
  const action = named(form, 'apply_discount');
  action.key_fields = 'id;comment';
  await action.execute([sale]);
  // Read after the action, so these are the values that the server holds in the end. The form has
  // to show them even where they differ from what was typed.
  const { comment, date } = stored(sale.id);
  expect(active(form)._values).toMatchObject({ comment, date });
  expect(active(form)._changed).toEqual({});
});

// The two places have in common that the action runs without the typed text being saved or sent.
// Each row gives the place, the action, the field to type in and how to open the screen.
test.each<[string, string, string, () => Promise<Screen>]>([
  ['a list that mixes models', 'put_off', 'name', () => open_view(connection, 43)],
  [
    'a form that nothing saves',
    'apply_discount',
    'comment',
    async () => {
      const form = await open_sale(a_draft().id);
      form.actions = form.actions.filter(({ default_save }) => !default_save);
      return form;
    },
  ],
])(
  'keeps unsaved text in %s when an action answers that did not get it',
  async (_where, action, name, open) => {
    const screen = await open();
    const record = screen.data.records[0]!;
    type(screen, name, 'typed', record);
    // The check uses the record that the action returns, since that is the one now shown and it
    // need not be the object that was passed in.
    const [shown] = (await named(screen, action).execute([record])) as Record[];
    expect([shown!.get_value(name), shown!._changed]).toEqual(['typed', { [name]: true }]);
  },
);

test('keeps unsaved text when an action answers that only got another field', async () => {
  const form = await open_sale(a_draft().id);
  form.actions = form.actions.filter(({ default_save }) => !default_save);
  type(form, 'comment', 'sent');
  type(form, 'reason', 'not sent');
  const action = named(form, 'apply_discount');
  // Only `id` and `comment` travel with the action. `reason` stays behind, so the answer may
  // settle the first text but not the second.
  action.key_fields = 'id;comment';
  expect(await action.execute([active(form)])).toBeTruthy();
  expect([active(form).get_value('reason'), active(form)._changed.reason]).toEqual(['not sent', true]);
});

// The first two cases have the same data; the title alone tells them apart, and `when` is read
// below to choose the order of the answers. The third also sends `name` and is refused with status
// 400.
test.each<[string, string, Partial<Fault>]>([
  ['is answered after the save', 'records', {}],
  ['is answered before the save', 'records', {}],
  ['is refused before the save is answered', 'records;name', { status: 400, body: { error: 'No' } }],
])('text is saved once when an action on the same row %s', async (when, key_fields, fault) => {
  const list = await open_view(connection, 43);
  const row = list.data.records[0]!;
  const put_off = named(list, 'put_off');
  put_off.key_fields = key_fields;
  type(list, 'name', 'typed', row);
  const act = server.world.faults.hold({ path: '/actions/classmethod', ...fault });
  const save = server.world.faults.hold('/data/save');
  const start = {
    act: () => [put_off.execute([row]), act] as const,
    save: () => [list.default_save_action!.execute([row]), save] as const,
  };
  // A refused action begins first, and takes the text with it.
  const works = (fault.status ? ['act', 'save'] : ['save', 'act']) as ('act' | 'save')[];
  const running = [];
  for (const name of works) {
    const [work, held] = start[name]();
    // Waiting here before the next work starts makes the requests reach the server in the order of
    // `works`.
    await held.ready;
    running.push({ work, held });
  }
  // The work was started as save, act. Reversed, the action is answered first, which is the case
  // "before the save"; left alone, the save is answered first. The refused action started first
  // and is released first, so it needs no change.
  if (when === 'is answered before the save') running.reverse();
  for (const { work, held } of running) {
    held.release();
    // Each answer is worked through completely before the next one is released, so the second
    // meets the settled result of the first.
    await work;
  }
  // Answers may have put new records in the place of `row`, so the newest one is asked. An empty
  // `_changed` means that the text is not waiting to be saved again.
  expect(latest_record(row)._changed).toEqual({});
});

test('text that is saved while a method runs is not unsaved again when the method is refused', async () => {
  const form = await open_sale(a_draft().id);
  const sent = active(form);
  const refusal = { path: '/actions/method/*', status: 400, body: { error: 'No' } };
  const call = server.world.faults.hold(refusal);
  const running = form.run_method('mark_urgent', sent);
  await call.ready;
  // The text is typed after the method has left and is saved before it is answered. A refusal that
  // put back the unsaved marks from its start, or set them anew, would offer the stored text for
  // saving once more.
  type(form, 'comment', 'typed');
  expect(await form.save_active_record()).toBeTruthy();
  call.release();
  expect(await running).toBe(false);
  expect([stored(sent.id).comment, active(form)._changed]).toEqual(['typed', {}]);
});

test.each<[string, string, (form: Screen) => Promise<Json>, string]>([
  ['a method', '/actions/method/*', form => form.run_method('mark_urgent', active(form)), 'priority'],
  [
    'an action',
    '/actions/classmethod',
    form => named(form, 'apply_discount').execute([active(form)]),
    'total',
  ],
])('shows the outcome of %s that was done although its answer got lost', async (_case, path, run, field) => {
  const form = await open_sale(a_draft().id);
  const before = active(form).get_value(field);
  // The work is done on the server, and `times: 1` loses just this one answer, so that the record
  // can be read afterwards.
  server.world.faults.add({ path, drop: 'after', times: 1 });
  // The result is `false` although the server has done the work, because the client can't know
  // that from a lost answer. The message accordingly speaks of what may have happened, and the
  // record is read again to show the truth.
  expect(await run(form)).toBe(false);
  expect(messages()).toEqual([expect.stringMatching(/may have done this/)]);
  // Reading the record again comes after the result, so the new value has to be waited for.
  await until(() => active(form).get_value(field) !== before, `the new ${field}`);
});

test.each<[string, (form: Screen) => Promise<Json>]>([
  ['a method', form => form.run_method('mark_urgent', active(form))],
  ['an action', form => named(form, 'apply_discount').execute([active(form)])],
  ['an e-mail', form => named(form, 'send').execute([active(form)])],
])(
  'if the save before %s gets lost, a message names the record on which nothing was done',
  async (_case, run) => {
    const [first, second] = sales().filter(({ state }) => state === 'draft');
    const form = await open_sale(first!.id);
    const name = active(form).get_value('rec_name');
    // Here the save is lost, not the action that follows it. The action was not sent, so the
    // message can say for certain that it was not done, unlike after a lost answer of the action
    // itself. Nothing was typed, which shows that these runs save even an unchanged draft.
    server.world.faults.add({ path: '/data/save', drop: true, times: 1 });
    expect(await run(form)).toBe(false);
    // Counts just errors that are still in sight. Successes, and errors that are on their way out,
    // would otherwise blur the comparison.
    const errors = () =>
      connection.notifications.snack_queue.flatMap(({ leaving, level, text }) =>
        level === 'error' && !leaving ? text : [],
      );
    const not_done = [
      `${name}: Can't reach the server, so this was not done. Try again when you are connected.`,
    ];
    expect(errors()).toEqual(not_done);
    // Work on the next record doesn't hide that this one was left out.
    await form.do_search({ current_search: [['id', '=', second!.id]] });
    // The same action succeeds on another record. That must not remove the message about the first
    // one, on which nothing has been done.
    expect(await named(form, 'apply_discount').execute([active(form)])).toBeTruthy();
    expect(errors()).toEqual(not_done);
    await form.do_search({ current_search: [['id', '=', first!.id]] });
    // Success on the record that the message names does remove it. Together the two steps show
    // that a message belongs to the record as well as to the action.
    expect(await run(form)).toBeTruthy();
    expect(errors()).toEqual([]);
  },
);

test('an action right after the edit of a line whose answer gets lost shows one message', async () => {
  const form = await open_sale(a_draft().id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  // Without `times`, every question about a change is lost, however often the client asks.
  server.world.faults.add({ path: '/data/on_change', drop: true });
  const [line] = lines.getRecords();
  // `choose` acts like an entry by the user and makes the client ask the server what follows from
  // it. The action comes right after, while that question is still open.
  line!.get_field('quantity')!.choose(55, line!);
  expect(await press(named(form, 'apply_discount'))).toBeFalsy();
  // The lost question and the action that failed because of it must end in a single message, so
  // the whole array is compared.
  expect(messages()).toEqual([expect.stringContaining('this was not done')]);
});

test('an action that was done is not reported as not done because a later question got lost', async () => {
  const { id, party } = a_draft();
  const form = await open_sale(id);
  await quiet(server);
  type(form, 'comment', 'One');
  // The question about the comment is settled before the action starts. Otherwise the fault added
  // below could hit this question instead of the later one.
  await active(form).answered();
  const save = server.world.faults.hold('/data/save');
  const running = press(named(form, 'apply_discount'));
  await save.ready;
  server.world.faults.add({ path: '/data/on_change', drop: true, times: 1 });
  // A second edit while the save is under way. Its question is the one that gets lost, and since
  // it came after the press, it must not count against the action.
  type(form, 'party', { id: party + 1, rec_name: 'Typed while the sale is being saved' });
  await active(form).answered();
  save.release();
  expect(await running).toBeTruthy();
  expect(messages().join()).not.toContain('not done');
});

test('the refusal of a method stays in sight although the same script then calls another method', async () => {
  const form = await open_sale(a_draft().id);
  // The first call is refused and the second succeeds. Normally a success removes the earlier
  // error of the same method, but here both calls belong to one run of a script, and the user
  // would miss the refusal.
  server.world.faults.add({ path: '/actions/method/*', error: 'The credit limit is exceeded', times: 1 });
  const custom_frontend_function = `return (async () => {
    await records[0].screen.run_method('mark_urgent', records);
    await records[0].screen.run_method('mark_urgent', records);
  })()`;
  await new Action(
    { name: 'both', type: 'custom_frontend_method', custom_frontend_function },
    form,
  ).execute();
  await quiet(server);
  expect(messages()).toEqual(['The credit limit is exceeded']);
});

/**
 * Builds a custom method for GET or POST and runs it on the active record. It returns a function
 * so that it can stand in the tables of cases.
 */
const custom = (custom_method_op: string) => (form: Screen) =>
  new Action({ name: 'tried', type: 'custom_method', custom_method_op }, form).execute([active(form)]);
// An empty answer, be it status 204 or the body `null`, is a normal end for these five kinds of
// work. It brings no values, so the record has to be read again, and there is nothing to tell the
// user.
test.each<[string, string, Partial<Fault>, (form: Screen) => Promise<unknown>]>([
  ['a method', '/actions/method/*', { status: 204 }, form => form.run_method('mark_urgent', active(form))],
  [
    'an action',
    '/actions/classmethod',
    { body: null },
    form => named(form, 'apply_discount').execute([active(form)]),
  ],
  [
    'a transition',
    '/workflow/*/run_transition/*',
    { status: 204 },
    async form => {
      const { workflow } = form as Json;
      // The transition is taken from the first button that the workflow offers for this record, so
      // the draft needs at least one.
      return workflow.run_transition([active(form)], workflow.visible_buttons[0]);
    },
  ],
  ['a custom method', '/actions/custom_action', { status: 204 }, custom('POST')],
  ['a custom method that is read', '/actions/custom_action', { status: 204 }, custom('GET')],
])(
  'after %s that returns nothing, shows what it has done and says nothing',
  async (_case, path, answer, run) => {
    const { id } = a_draft();
    const form = await open_sale(id);
    const call = server.world.faults.hold({ path, ...answer });
    const running = run(form);
    await call.ready;
    // Changes the stored row while the answer is held, as the work itself might have done. The new
    // comment can reach the form just by reading the record, since the answer has no content.
    stored(id).comment = 'by the server';
    call.release();
    // Falsy although nothing failed, as there is no result to return. The empty list of messages
    // below is what tells this apart from an error.
    expect(await running).toBeFalsy();
    await until(() => active(form).get_value('comment') === 'by the server', 'the new comment');
    expect(messages()).toEqual([]);
  },
);

// For a mail or a print queue an empty answer does not show whether the work was done, and the
// record would not tell either. So the user is warned, in contrast to the methods above, where an
// empty answer passes in silence.
test.each<[string, Partial<Fault>, ActionDefinition]>([
  ['/actions/send_mail', { status: 204 }, { type: 'send_email' }],
  ['/actions/report', { body: null }, { type: 'report', send_to_queue: true }],
  ['/actions/report', { body: {} }, { type: 'report', send_to_queue: true }],
])(
  'tells the user to look before they repeat %s, which has answered %o',
  async (path, answer, definition) => {
    const form = await open_sale(a_draft().id);
    server.world.faults.add({ path, times: 1, ...answer });
    expect(await new Action({ name: 'tried', ...definition }, form).execute([active(form)])).toBeFalsy();
    expect(messages()).toEqual([expect.stringMatching(/may have done this/)]);
  },
);

test.each<[string, string, string, Partial<Fault>]>([
  ['was sent', 'send_email', '/actions/send_mail', {}],
  ['was sent, also if the answer gets lost', 'send_email', '/actions/send_mail', { drop: 'after' }],
  ['was updated with its lines', 'batch_update', '/actions/batch_update', {}],
])('a record shows that it %s', async (_case, type, path, fault) => {
  const { id } = a_draft();
  const form = await open_sale(id);
  // An unsaved value in another field. Reading the record again must bring the new comment and
  // still leave this entry alone.
  active(form).set_value('priority', 'low');
  const call = server.world.faults.hold({ path, ...fault });
  // The id of the field that holds the lines. It is given in all the cases, though the title
  // mentions lines just for `batch_update`.
  const batch_records_field = form.get_field_by_name('lines')!.id;
  const running = new Action({ name: 'send', type, batch_records_field }, form).execute([active(form)]);
  await call.ready;
  stored(id).comment = 'Sent';
  call.release();
  await running;
  await until(() => active(form).get_value('comment') === 'Sent', 'the note of the server');
  expect(active(form).get_value('priority')).toBe('low');
});

test.each<[string, (id: number) => Promise<Screen>]>([
  ['form', open_sale],
  ['list', () => open_view(connection, sale_list)],
])('after a refusal, a %s shows what a colleague has done with the record', async (_case, open) => {
  const { id } = a_draft();
  // Looks the record up at each use, because reading it again may put a new object on the screen.
  const screen = await open(id);
  const record = () => screen.get_record_by_id(id)!;
  const approve = new Action({ name: 'approve', type: 'classmethod', key_fields: 'ids' }, screen);
  record().set_value('comment', 'Typed');
  // The colleague changes one field and the user another. After the refusal both must be visible:
  // `urgent` from the server and `Typed` from the user.
  stored(id).priority = 'urgent';
  // The fault has no limit, so a repeated request would be refused as well.
  server.world.faults.add({ path: '/actions/classmethod', error: 'Already approved' });
  // The answer to a save would show the new values, too.
  screen.actions = screen.actions.filter(({ type }) => type !== 'create_update');
  expect(await approve.execute([record()])).toBe(false);
  await until(() => record().get_value('priority') === 'urgent', 'the new priority');
  expect([record().get_value('comment'), messages()]).toEqual(['Typed', ['Already approved']]);
});

test.each<[string, Partial<Fault>]>([
  ['got lost', { drop: 'after' }],
  ['is empty', { status: 204 }],
])('a record shows what a dialog over it has done, also if the answer %s', async (_case, fault) => {
  const { id } = a_draft();
  const form = await open_sale(id);
  // Opens view 25 as a dialog over the form; with `inline_loading` the result can be used as the
  // opened screen.
  const link = { type: 'link', target_view: 25, modal: true, inline_loading: true };
  const dialog = (await new Action(link, form).execute([active(form)])) as Screen;
  await until(() => active(dialog), 'the dialog');
  active(dialog).set_value('reason', 'Paid');
  const call = server.world.faults.hold({ path: '/actions/custom_action', ...fault });
  // The dialog's action is to close it and reload what is below. The cases take away the answer,
  // or its content, and the form below must still show the new comment.
  const send = { type: 'custom_method', custom_method_op: 'POST', post_action: 'close_reload' };
  const running = new Action(send, dialog).execute();
  await call.ready;
  stored(id).comment = 'Paid';
  call.release();
  await running;
  await until(() => active(form).get_value('comment') === 'Paid', 'the note of the server');
});

// The flag `reads` tells whether the record must be read again after the loss. It is false for the
// queued report; the warning to the user is the same in all five cases.
test.each<[string, boolean, ActionDefinition]>([
  ['/actions/send_mail', true, { type: 'send_email' }],
  ['/actions/report', false, { type: 'report', send_to_queue: true }],
  ['/actions/custom_action', true, { type: 'custom_method', custom_method_op: 'POST' }],
  ['/actions/custom_action', true, { type: 'custom_method', custom_method_op: 'GET' }],
  ['/actions/batch_update', true, { type: 'batch_update' }],
])(
  'after a lost answer of %s, tells the user that it may have been done',
  async (path, reads, definition) => {
    const form = await open_sale(a_draft().id);
    const batch_records_field = form.get_field_by_name('lines')!.id;
    const action = new Action({ name: 'tried', batch_records_field, ...definition }, form);
    server.world.faults.add({ path, drop: 'after', times: 1 });
    // Counts the reads made so far. The number is taken after the form was opened, so that just a
    // further read can raise it.
    const asked = () => server.world.requests.filter(request => request.path === '/data/get').length;
    const before = asked();
    expect(await action.execute([active(form)])).toBeFalsy();
    expect(messages()).toEqual([expect.stringMatching(/may have done this/)]);
    if (reads) await until(() => asked() > before, 'the record to be read again');
  },
);

test('after a lost answer, the list under a dialog shows what the server has done', async () => {
  const list = await open_view(connection, 20);
  // Opens the dialog by hand among the modals of the list; the next line sets its parent. Both
  // links are needed for an action in the dialog to reach the list below.
  const dialog = await open_view(connection, 25, {}, {}, list.modal_childs);
  dialog.parent = list;
  active(dialog).set_value('reason', 'Sent');
  const call = server.world.faults.hold({ path: '/actions/custom_action', drop: 'after' });
  const running = custom('POST')(dialog);
  await call.ready;
  const { id } = list.data.records[0]!;
  stored(id).number = 'By the server';
  call.release();
  expect(await running).toBeFalsy();
  // The row may be absent for a moment while the list is read again, hence the `?.` in the
  // condition.
  await until(() => list.get_record_by_id(id)?.get_value('number') === 'By the server', 'the new number');
});

test('a form shows a new record after its record was deleted', async () => {
  const form = await open_sale(a_draft().id);
  const gone = active(form);
  expect(await (form.delete_action as Action).executeDeleteRecord([gone])).toBeTruthy();
  // The id `-1` marks a record that is not stored yet. The form must hold exactly that one record,
  // not an empty list and not the deleted record beside it.
  expect([active(form).id, stored(gone.id), form.data.records]).toEqual([-1, undefined, [active(form)]]);
});

test('a late reload of a deleted record does not replace the new record in the form', async () => {
  const form = await open_sale(a_draft().id);
  const gone = active(form);
  const read = server.world.faults.hold('/data/get');
  const defaults = server.world.faults.hold('/view/default_values');
  const reading = gone.reload_values();
  await read.ready;
  const deleting = (form.delete_action as Action).executeDeleteRecord([gone]);
  // Once the defaults are asked for, the deletion itself is done and the new record is about to
  // appear. Releasing the old read at this moment gives the order that could bring the deleted
  // record back.
  await defaults.ready;
  read.release();
  await reading;
  defaults.release();
  await deleting;
  expect(active(form).id).toBe(-1);
});

test('the question before a deletion counts the records if there is no name', async () => {
  const form = await open_view(connection, sale_form);
  // Run through `execute`, the action asks first and deletes nothing yet, unlike
  // `executeDeleteRecord`, which the other tests call directly.
  await (form.delete_action as Action).execute();
  const [question] = connection.notifications.dialog_queue;
  // A new record has no name to show, so the question falls back to a count, here one record.
  expect(question!.message).toBe('<p>Delete for good?</p><p><b>1 record</b></p>');
});

test('a new record that is deleted during its save does not stay on the server', async () => {
  const form = await new_sale();
  const sale = active(form);
  const before = sales().length;
  const save = server.world.faults.hold('/data/save');
  const saving = form.default_save_action!.execute([sale]);
  await save.ready;
  // Deleted while the server has yet to answer with the id of the new record. The save is released
  // before the deletion is awaited, since a deletion that waits for that id could not end
  // otherwise.
  const deleting = (form.delete_action as Action).executeDeleteRecord([sale]);
  save.release();
  expect(await deleting).toBeTruthy();
  await saving;
  // The number of sales is as it was before the save, so the record that the save created has been
  // removed again, and the form shows a new one.
  expect([sales().length, active(form).id]).toEqual([before, -1]);
});

test('an action on several records runs on them after the user confirms, and again after a failure', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const chosen = list.data.records.slice(0, 2);
  const ids = chosen.map(({ id }) => id);
  const mark = named(list, 'mark_urgent');
  // `false` here means that the run has stopped at the question. The work starts from the callback
  // of the dialog, not from this promise.
  expect(await mark.execute(chosen)).toBe(false);
  const [dialog] = connection.notifications.dialog_queue;
  expect(dialog.message).toContain('urgent');

  server.world.faults.add({ path: '/actions/classmethod', drop: true, times: 1 });
  // Presses OK on the dialog that was taken from the queue above. Holding on to that object allows
  // a second press after the first one has failed.
  const press = () => dialog.actions.find(({ name }) => name === 'OK')!.callback!();
  press();
  await until(() => messages().length, 'the network failure');
  expect(messages()).not.toContain('Marked as urgent');
  // The second press has to use the records chosen at the start, although the first attempt got
  // lost. Both rows are then checked on the server and in the list.
  press();
  await until(() => messages().includes('Marked as urgent'), 'the success message');
  expect(ids.map(id => stored(id).priority)).toEqual(['urgent', 'urgent']);
  expect(ids.map(id => list.get_record_by_id(id)!.get_value('priority'))).toEqual(['urgent', 'urgent']);
});

/**
 * Base for the tests of custom methods; they spread it to add options and don't change it. The
 * server's answer comes from a fault with a `body`, an object with the id of each record as key.
 * With `update_record`, those values go into the records on the screen.
 */
const own_method: ActionDefinition = {
  id: 9999,
  name: 'own',
  type: 'custom_method',
  custom_method_op: 'POST',
  post_action: 'update_record',
} as Json;
test.each<[string, string, (form: Screen) => Promise<unknown>, Json]>([
  ['a method', '/actions/method/add_one', form => form.run_method('add_one', active(form)), undefined],
  [
    'a method whose answer has no record',
    '/actions/method/add_one',
    form => form.run_method('add_one', active(form)),
    {},
  ],
  [
    'a custom method',
    '/actions/custom_action',
    form => new Action(own_method, form).execute([active(form)]),
    { 1: { id: 1, name: 'old', tags: [] } },
  ],
])('the late answer of %s keeps what a later save has sent', async (_case, path, run, body) => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  const method = server.world.faults.hold({ path, body });
  const running = run(form);
  await method.ready;
  const type = (name: string, value: unknown) => form.get_field_by_name(name)!.set_value(value, active(form));
  // Typed after the method was sent, so an answer such as `name: 'old'` with no tags is older than
  // these entries.
  type('name', 'typed since');
  type('tags', [{ id: 2, rec_name: 'Tag' }]);
  const save = server.world.faults.hold('/data/save');
  const saving = form.save_active_record();
  await save.ready;
  method.release();
  await running;
  const shown = () => [active(form).get_value('name'), form.is_dirty];
  // The method is answered while the save is still held. The text must stay, and it still counts
  // as unsaved, because nothing has confirmed the save yet.
  expect(shown()).toEqual(['typed since', true]);
  save.release();
  await saving;
  // Now the save is answered and clears the marks. Had the late answer of the method touched them,
  // or put other values in, the form would show the old name or stay unsaved.
  expect(shown()).toEqual(['typed since', false]);
});

// The cases differ in what the method was given and in whether it has stored its result. Text it
// did not get, such as `memo`, must survive, and a value it filled in, such as `secret`, must
// reach the server with the next save.
test.each([
  ['new', 'computes', {}],
  ['new', 'gets only the name and computes', { custom_method_args: ['name'] }],
  ['stored', 'computes', {}],
  ['stored', 'gets only the name and computes', { custom_method_args: ['name'] }],
  ['stored', 'stores', {}],
])('a %s record is saved with what a method that %s has filled in', async (state, does, options) => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', state === 'new' ? -5 : 1]] });
  await until(() => active(form).get_value('whole'), 'the values');
  // The answer must use the form's own id as its key, also for a new record, so the id is read
  // once the values are there.
  const { id } = active(form);
  for (const [name, value] of Object.entries({ name: 'Typed', memo: 'so far', decimal: 2.5 }))
    form.get_field_by_name(name)!.set_value(value, active(form));
  const body = { [id]: { id, name: 'TYPED', secret: 'filled in' } };
  // A new record becomes the last row of the table when it is saved, so for that case the result
  // makes sense just after the save. The stored record is the first row.
  const stored = () => server.world.db.all('specimen').at(state === 'new' ? -1 : 0)!;
  server.world.faults.add({ path: '/actions/custom_action', times: 1, body });
  // Writes the same values to the database that the answer will report. Nothing differs then, and
  // the form must count as saved; in the other cases the values exist on the screen alone and the
  // form stays unsaved.
  if (does === 'stores')
    Object.assign(stored(), { name: 'TYPED', memo: 'so far', decimal: 2.5, secret: 'filled in' });
  await new Action({ ...own_method, ...options }, form).execute([active(form)]);
  expect([active(form).get_value('name'), form.is_dirty]).toEqual(['TYPED', does !== 'stores']);
  expect(await form.save_active_record()).toBeTruthy();
  expect(stored()).toMatchObject({ name: 'TYPED', memo: 'so far', decimal: 2.5, secret: 'filled in' });
  expect(form.is_dirty).toBe(false);
});

test('typed values that a method did not get stay, although it answers the whole record', async () => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  // The stored values from before the edit. The method answers with them for the fields it did not
  // get, which is how the client can tell an echo from a result.
  const { id, name, memo, decimal } = server.world.db.get('specimen', 1)!;
  const typed = { memo: 'so far', decimal: 2.5 };
  for (const [field, value] of Object.entries(typed))
    form.get_field_by_name(field)!.set_value(value, active(form));
  // The second press replaces what the first one has filled in.
  for (const secret of ['first', 'second']) {
    // `memo` comes back with its old stored value while the user has typed `so far`. Since the
    // answer equals the value before the edit, the typed one stays, and `secret`, which nobody
    // typed, is taken over.
    const body = { 1: { id, name, memo, decimal, secret } };
    server.world.faults.add({ path: '/actions/custom_action', times: 1, body });
    await new Action({ ...own_method, custom_method_args: ['id', 'name'] }, form).execute([active(form)]);
    expect(active(form).get_all_values()).toMatchObject({ ...typed, secret });
  }
  // A value that differs from the one before the edit is a result of the method.
  const worked_out = { ...typed, memo: 'worked out' };
  // This time `memo` is `worked out`, which is neither the old value nor the typed one. It
  // replaces the text, while `decimal` comes back unchanged and keeps the typed 2.5.
  server.world.faults.add({
    path: '/actions/custom_action',
    times: 1,
    body: { 1: { id, name, decimal, memo: worked_out.memo } },
  });
  await new Action({ ...own_method, custom_method_args: ['id', 'name'] }, form).execute([active(form)]);
  expect(await form.save_active_record()).toBeTruthy();
  // The save sends the mixture: `worked out` from the method, 2.5 from the user, and the `secret`
  // of the second press.
  expect(server.world.db.get('specimen', 1)).toMatchObject({ ...worked_out, secret: 'second' });
});

test('a record with files has nothing to save after a method has answered it unchanged', async () => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  const record = active(form);
  // A copy of the record's current values, so the answer changes nothing. Any unsaved mark
  // afterwards would come from the comparison of equal values.
  const body = { 1: { ...record._values } };
  // Keeps the values of all fields observed, as a form on display would. MobX keeps a computed
  // value while something observes it, so reading without an observer would test less. `stop` has
  // to be called, or the reaction would outlive the test.
  const stop = autorun(() => form.fields.forEach(field => void field.get_value(active(form))));
  server.world.faults.add({ path: '/actions/custom_action', times: 1, body });
  await new Action(own_method, form).execute([record]);
  stop();
  expect([active(form)._changed, form.is_dirty]).toEqual([{}, false]);
});

test('a method fills in a read-only value that the server has worked out before', async () => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  const [name, summary] = ['name', 'summary'].map(each => form.get_field_by_name(each)!);
  name!.choose('Typed', active(form));
  // The summary follows from the name and is worked out by the server. It has to be there before
  // the method runs, so that the method meets a value that the server had already supplied.
  await until(() => summary!.get_string_value(active(form))?.startsWith('Typed'), 'the summary');
  const body = { 1: { id: 1, summary: 'From the method' } };
  server.world.faults.add({ path: '/actions/custom_action', times: 1, body });
  await new Action(own_method, form).execute([active(form)]);
  expect(summary!.get_string_value(active(form))).toBe('From the method');
});

test('a sale has nothing to save after a method has stored one of its lines', async () => {
  const form = await open_sale(a_draft().id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  const [{ id }] = lines.getRecords() as [Record];
  // Stored on the server first and then reported in the answer, so the line on the screen and the
  // row agree at 77.
  server.world.db.get('sale.line', id)!.price = 77;
  server.world.faults.add({ path: '/actions/custom_action', times: 1, body: { [id]: { id, price: 77 } } });
  // The action runs on the screen of the lines, not on the form. The new price must reach the line
  // without marking the sale around it as changed.
  await new Action(own_method, lines.list_screen!).execute(lines.getRecords().slice(0, 1));
  expect([lines.getRecords()[0]!.get_value('price'), form.is_dirty]).toEqual([77, false]);
});

test('the server is not asked what follows from the values that a script of an action has set', async () => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  // Watches the question that an entry would cause. The script of `shout` sets the name in
  // capitals, and the list of calls must stay empty.
  const asked = vi.spyOn(active(form), 'server_on_change');
  await named(form, 'shout').execute([active(form)]);
  expect([active(form).get_value('name'), asked.mock.calls]).toEqual(['SPECIMEN 1', []]);
});

test('the answer of a custom method updates all rows that it contains', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const rows = list.data.records.slice(0, 2);
  const body = Object.fromEntries(rows.map(({ id }) => [id, { id, number: `New ${id}` }]));
  server.world.faults.add({ path: '/actions/custom_action', times: 1, body });
  // The method runs once for both rows, and its answer has an entry for each. The result is the
  // updated records, in the order of the list.
  const changed = await new Action({ ...own_method, multiple_records: true }, list).execute(rows);
  expect(changed).toEqual(list.data.records.slice(0, 2));
  expect(numbers(list).slice(0, 2)).toEqual(rows.map(({ id }) => `New ${id}`));
});

test('an error about several rows stays when the action succeeds with one of them', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const rows = list.data.records.slice(0, 2);
  const action = new Action({ ...own_method, multiple_records: true }, list);
  // Adds an answer for one run. Each run below needs its own, as `times: 1` uses it up.
  const answer = (fault: Omit<Fault, 'path'>) =>
    server.world.faults.add({ path: '/actions/custom_action', times: 1, ...fault });
  const run = async (records: readonly Record[]) => {
    const [{ id }] = records as [Record];
    answer({ body: { [id]: { id, number: 'New' } } });
    expect(await action.execute(records)).toBeTruthy();
    return messages();
  };
  answer({ error: 'The second one is closed' });
  expect(await action.execute(rows)).toBeFalsy();
  // The error came from a run on two rows. Success with the first row alone says nothing about the
  // second, so the message stays; it goes when the same two rows succeed together.
  expect(await run(rows.slice(0, 1))).toEqual(['The second one is closed']);
  expect(await run(rows)).toEqual([]);
});

test('a save with the post action `update_record` returns the record that it has created', async () => {
  const form = await new_sale();
  form.default_save_action!.post_action = 'update_record';
  const answer = (await form.default_save_action!.execute()) as Json[];
  // The result is an array with the created record, recognised by the id of the newest sale on the
  // server.
  expect(answer.map(({ id }) => id)).toEqual([sales().at(-1)!.id]);
});

test('keeps text that was typed after a save when an earlier method answers', async () => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  const body = { 1: { id: 1, name: 'old' } };
  const method = server.world.faults.hold({ path: '/actions/custom_action', body });
  const running = new Action(own_method, form).execute([active(form)]);
  await method.ready;
  active(form).set_value('name', 'saved');
  await form.save_active_record();
  // Three values compete: `old` from the method's answer, `saved` on the server, and this one. The
  // answer comes last but belongs to the oldest request, so it must not win, and the text typed
  // after the save remains unsaved.
  active(form).set_value('name', 'typed since');
  method.release();
  await running;
  expect([active(form).get_value('name'), form.is_dirty]).toEqual(['typed since', true]);
});

test('text typed during a save is still unsaved after a method whose answer has no record', async () => {
  const form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  server.world.faults.add({ path: '/actions/custom_action', times: 1, body: {} });
  active(form).set_value('name', 'saved');
  const save = server.world.faults.hold('/data/save');
  const saving = form.save_active_record();
  await save.ready;
  active(form).set_value('name', 'typed since');
  // Without the post action and without records in the answer, the method brings nothing to merge.
  // It still runs between the save and its answer, and must not make the later text look saved.
  await new Action({ ...own_method, post_action: undefined }, form).execute([active(form)]);
  save.release();
  await saving;
  expect([active(form).get_value('name'), form.is_dirty]).toEqual(['typed since', true]);
});

test('an answer that arrives after those of later requests does not undo what was saved since', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  const answer = server.world.faults.hold('/actions/method/mark_urgent');
  const running = form.run_method('mark_urgent', active(form));
  await answer.ready;
  // The second call is answered completely while the first is still held, so the hold catches one
  // request. Afterwards the comment is saved, which makes the first answer the oldest of the
  // three.
  await form.run_method('mark_urgent', active(form));
  active(form).set_value('comment', 'stored');
  await form.save_active_record();
  answer.release();
  await running;
  // The held answer was made before the comment was stored. The form may take notice of it, but in
  // the end it has to show the record as it is now.
  await until(() => active(form).get_value('comment') === 'stored', 'the record of now');
  expect([stored(id).comment, form.is_dirty]).toEqual(['stored', false]);
});

test('a button saves the record before it calls its method', async () => {
  const form = await open_sale(a_draft().id);
  form.get_field_by_name('comment')!.set_value('before the method', active(form));
  expect(await form.run_method('mark_urgent', active(form))).toHaveLength(1);
  // Both values are on the server: the comment proves that a save took place, and the priority
  // that the method ran.
  expect(stored(active(form).id)).toMatchObject({ priority: 'urgent', comment: 'before the method' });
  expect([active(form).get_value('priority'), form.processing]).toEqual(['urgent', false]);
});

test('a closed record can be printed and sent, and its methods run, without a save that the server would refuse', async () => {
  const form = await open_sale(sales().find(({ state }) => state === 'done')!.id);
  form.set_file_handler(() => true);
  // The second argument of `expect` puts the name of the action into the report of a failed check,
  // as both pass through the same line.
  for (const name of ['print', 'send']) expect(await named(form, name).execute(), name).toBeTruthy();
  // `reopen` is answered with an empty object, so the check is about whether the call gets
  // through. A save of a sale in the state `done` would be refused and would stop the method
  // before it starts.
  server.world.faults.add({ path: '/actions/method/reopen', body: {} });
  expect(await form.run_method('reopen', active(form))).toBeTruthy();
  expect(messages()).toEqual(expect.arrayContaining(['Printed', 'Sent to the customer']));
});

test('an action that saves first shows its own message alone', async () => {
  const form = await open_sale(a_draft().id);
  form.set_file_handler(() => true);
  type(form, 'comment', 'On paper');
  expect(await named(form, 'print').execute()).toBeTruthy();
  // The text is stored, so the save did run, but the user sees just the message of the action they
  // pressed.
  expect([stored(active(form).id).comment, messages()]).toEqual(['On paper', ['Printed']]);
});

test('a record that a colleague has closed shows that after a refused save, and keeps what was typed', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  active(form).set_value('comment', 'Call first');
  // Closes the sale behind the form's back. The form still takes it for a draft and tries to save;
  // after the refusal it must show the real state and keep the text that could not be stored.
  stored(id).state = 'done';
  expect(await named(form, 'save').execute()).toBeFalsy();
  await until(() => active(form).get_value('state') === 'done', 'the new state');
  expect(active(form).get_value('comment')).toBe('Call first');
});

test('a record that a colleague has closed meanwhile can be printed at the second try', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  form.set_file_handler(() => true);
  stored(id).state = 'done';
  // The form still believes in a draft and saves before it prints, which the server refuses. Once
  // it has read the state `done`, it leaves out that save, and the second attempt gets through.
  expect(await named(form, 'print').execute()).toBeFalsy();
  await until(() => active(form).get_value('state') === 'done', 'the new state');
  expect(await named(form, 'print').execute()).toBeTruthy();
});

test('an error of the server disappears when the same action succeeds', async () => {
  const form = await open_sale(a_draft().id);
  const { id } = active(form);
  const press = (status: number, body: object) => {
    server.world.faults.add({ path: '/actions/method/mark_urgent', times: 1, status, body });
    return form.run_method('mark_urgent', active(form));
  };
  // `invalid_fields` has the record's id as key and then the name of the field. The text for
  // `comment` ends up in the `_errors` of that record.
  await press(400, { error: 'Not now', invalid_fields: { [id]: { comment: 'Too short' } } });
  expect(active(form)._errors).toEqual({ comment: 'Too short' });
  // Some methods answer without the records.
  expect(await press(200, {})).toBeTruthy();
  expect(active(form)._errors).toEqual({});
});

test('gives the file of a report to the host, and none if the report fails', async () => {
  const form = await open_sale(a_draft().id);
  const files: Json[] = [];
  // `push` returns the new length, so the handler gives a truthy value for every file it receives.
  form.set_file_handler((file: Json) => files.push(file));
  const print = named(form, 'print');
  // Three runs in turn: the answer is lost, the answer holds an error, the report arrives. In the
  // first two the host gets no file, and after a failure the message about progress may not stay
  // in sight.
  server.world.faults.add({ path: '/actions/report', drop: true, times: 1 });
  expect(await print.execute([active(form)])).toBeFalsy();
  expect([files.length, messages().includes('Reporte en progreso...')]).toEqual([0, false]);
  server.world.faults.add({ path: '/actions/report', body: { error: 'Out of paper' }, times: 1 });
  expect(await print.execute([active(form)])).toBeFalsy();
  expect([files.length, messages().at(-1)]).toEqual([0, 'Out of paper']);
  await print.execute([active(form)]);
  expect(files).toHaveLength(1);
  expect(files[0].mimetype).toBeTruthy();
});

describe('after the user has signed out', () => {
  const export_of_list = (): Json =>
    server.world.designs.view(sale_list)!.actions.find(({ name }: Json) => name === 'export');
  // Each case pairs the request to hold with the way to start it. The functions read the form when
  // they are called, so the table can be built before a screen exists.
  const cases: { [name: string]: [path: string, open: (form: Screen) => Promise<unknown>] } = {
    'a printed report': ['/actions/report', form => named(form, 'print').execute([active(form)])],
    'a report of the view': ['/report/get/*', form => form.get_report(1)],
    'an export': ['/data/export', form => new Action(export_of_list(), form).executeExportData()],
    'a file of a record': ['/attachment/*', form => form.attachment_handler.download_attachment(1, 'a.pdf')],
    'a file of a conversation': [
      '/attachment/*',
      ({ connection, fileHandler }) =>
        new SessionAttachmentHandler(connection, { fileHandler }).download_attachment(1, 'a.pdf'),
    ],
    'a page outside the app': ['/actions/sao_link', form => open_server_link(form, '/actions/sao_link', {})],
  };
  beforeEach(() => {
    // Replaces `FileReader`, a browser class, for the reading of files; `afterEach` takes it away
    // again.
    vi.stubGlobal('FileReader', NodeFileReader);
    server.world.db.insert('attachment', {
      id: 1,
      filename: 'a.pdf',
      type: 'application/pdf',
      data: 'JVBERg==',
    });
  });
  afterEach(() => void vi.unstubAllGlobals());
  test.each(Object.entries(cases))('%s does not open for the next one', async (_name, [path, open]) => {
    const form = await open_sale(a_draft().id);
    const host = vi.fn();
    form.set_file_handler(host);
    connection.linkOpener = host;
    const answer = server.world.faults.hold(path);
    const opening = open(form);
    await answer.ready;
    connection.logout();
    // Somebody signs in before the answer arrives, so the connection is in use again. Checking
    // that anyone is signed in would not be enough: the work has to notice that it began under an
    // earlier sign-in.
    await connection.login({ email: 'ben@example.com', password: 'demo' });
    answer.release();
    expect(await opening).toBeFalsy();
    // The host gets neither a file nor a link, and the next person sees no message about work that
    // was not theirs.
    expect([host.mock.calls, messages()]).toEqual([[], []]);
  });
});

describe('the steps around a run', () => {
  let form: Screen;
  // Reads `form` when it is called, so it can be used inside a test but not in a table of cases,
  // which is built before `beforeEach` has opened the form.
  const made = (definition: Partial<ActionDefinition>) =>
    new Action({ id: 900, name: 'tried', type: 'custom_frontend_method', ...definition }, form);
  beforeEach(async () => {
    form = await open_sale(a_draft().id);
  });

  // The sale is a draft, so the second script yields false. A script that raises an error also
  // stops the action, whereas one that can't be parsed is passed over.
  test.each([
    ['truthy', 'return records.length === 1', true],
    ['falsy', 'return records[0].get_value("state") !== "draft"', false],
    ['that raises', 'throw new Error("no")', false],
    // The action runs without a script that can't be read.
    ['that can not be read', 'return (', true],
  ])('a validation script %s', async (_case, validation_function, runs) => {
    const action = made({ validation_function, custom_frontend_function: 'return "ran"' });
    expect(await action.execute()).toBe(runs ? 'ran' : false);
  });

  describe('a script that asks a person', () => {
    // Returns the source of a script that shows a dialog. `choices` is the text of its buttons,
    // and `before` runs ahead of the question. The promise settles just if a button calls
    // `resolve`; a dialog left in another way leaves it open, and the action has to end on its
    // own.
    const question = (choices: string, before = '') => `
      return new Promise(resolve => {
        ${before}
        const { notifications } = records[0].screen;
        notifications.addDialog({ message: 'Sure?', actions: [${choices}] }, true);
      });`;
    // Returning `true` from a callback closes the dialog. A callback that doesn't return it leaves
    // the dialog open, which a later test relies on.
    const yes = "{ name: 'Yes', callback: () => { resolve('sure'); return true; } }";
    const look = {
      id: 902,
      name: 'look',
      type: 'link',
      target_view: sale_form,
      modal: true,
      inline_loading: true,
    };
    const dialogs = () => connection.notifications.dialog_queue;
    // Takes the last dialog in the queue, so with two open it presses a button of the upper one.
    // `< Back` can be pressed although no script lists it among its buttons.
    const press = (name: string) => {
      const dialog = dialogs().at(-1)!;
      return dialog.callbackWrapper(dialog.actions.find(each => each.name === name)!.callback);
    };

    test.each<[string, string, () => unknown]>([
      ['presses "< Back"', question(yes), () => press('< Back')],
      [
        'says "No", which the script ignores',
        question("{ name: 'No', callback: () => true }"),
        () => press('No'),
      ],
      [
        'closes the dialog while the script is still working',
        question(yes, 'setTimeout(() => {}, 50);'),
        () => press('< Back'),
      ],
      ['gets another question instead', question(yes), () => dialogs()[0]!.remove()],
    ])('ends when the user %s, and can ask again', async (_case, script, leave) => {
      // The same script is tried as the work of an action and as the validation before a save,
      // since both wait for a person.
      const runs = [
        made({ name: 'asks', custom_frontend_function: script }),
        made({ name: 'save', type: 'create_update', validation_function: script }),
      ];
      for (const action of runs) {
        // The second time shows that the first left nothing behind that would keep the action from
        // starting again.
        for (const _time of ['first', 'second']) {
          const run = action.execute();
          await until(() => dialogs().length, 'the question');
          // None of the four ways calls `resolve`, so the script's promise stays open for good.
          // The run must nevertheless end with a falsy result, without a running mark and without
          // a dialog.
          await leave();
          expect([!!(await run), action.is_running(), dialogs().length]).toEqual([false, false, 0]);
        }
      }
    });

    test('continues after the answer, and may ask a second question', async () => {
      // Turns the script into an expression: `question` begins with `return new`, and the
      // semicolon at its end is cut off below, so that `.then(resolve)` can follow.
      const more = question(yes, '').replace('return new', 'new');
      const action = made({
        custom_frontend_function: question(
          `{ name: 'Go on', callback: () => {
            setTimeout(() => ${more.trim().replace(/;$/, '')}.then(resolve), 30);
            return true;
          } }`,
        ),
      });
      const run = action.execute();
      await until(() => dialogs().length, 'the question');
      await press('Go on');
      // For about 30 ms no dialog is open although the script is still at work. The run may not be
      // taken for abandoned, because its button was pressed and a second question is on its way.
      expect([dialogs().length, action.is_running()]).toEqual([0, true]);
      await until(() => dialogs().length, 'the second question');
      await press('Yes');
      expect(await run).toBe('sure');
    });

    test('still answers to its buttons after the user has closed the question of one of them', async () => {
      // The callback of `Go on` returns the promise of its own question instead of `true`, so the
      // first dialog stays open below the second.
      const action = made({
        custom_frontend_function: question(
          `{ name: 'Go on', callback: () => { ${question(yes)} } },
           { name: 'Enough', callback: () => { resolve('enough'); return true; } }`,
        ),
      });
      const run = action.execute();
      await until(() => dialogs().length, 'the question');
      for (const _time of ['first', 'second']) {
        // Not awaited yet: the callback waits for the second question, which has to be closed
        // first.
        const pressed = press('Go on');
        await until(() => dialogs().length === 2, 'the second question');
        await press('< Back');
        await pressed;
        // Closing the inner question ends that callback alone. The outer dialog and the run go on,
        // so `Go on` can be pressed again, and `Enough` can still give the result.
        expect([dialogs().length, action.is_running()]).toEqual([1, true]);
      }
      await press('Enough');
      expect(await run).toBe('enough');
    });

    test('can ask again in a form that it has opened after the user has closed the question', async () => {
      // One script with two roles. In a dialog it asks its question; in the form around it, it
      // opens that dialog through `look` and returns a promise that does not settle by itself.
      const definition = {
        name: 'asks',
        custom_frontend_function: `
          if (action.screen.modal) { ${question(yes)} }
          return new Promise(() => action.screen.actions.find(each => each.name === 'look').execute(records));`,
      };
      form.actions = [...form.actions, new Action(look, form)];
      const outer = made(definition);
      const opened = outer.execute();
      await until(() => form.current_modals.length, 'the form');
      const [window] = form.current_modals;
      await settled(window!);
      const inner = new Action({ ...definition, id: 903, type: 'custom_frontend_method' }, window!);
      for (const _time of ['first', 'second']) {
        const pressed = inner.execute();
        await until(() => dialogs().length, 'the question in the form');
        await press('< Back');
        // Leaving the question ends the inner run, and the outer one, which still waits for its
        // dialog, is not affected. It ends when that dialog is removed.
        expect([await pressed, inner.is_running(), outer.is_running()]).toEqual([undefined, false, true]);
      }
      remove_screen(window!);
      expect(await opened).toBeUndefined();
    });

    test('may run its own action again when it gets the answer', async () => {
      // The callback runs the same action while its first run is still waiting. The comment `sure`
      // makes the second run return `done` without asking, so a rule that blocked a running action
      // from starting again would lock both.
      const again = `{ name: 'Yes', callback: async () => {
        records[0].set_value('comment', 'sure');
        resolve(await action.execute(records));
        return true;
      } }`;
      const action = made({
        custom_frontend_function: `
          if (records[0].get_value('comment') === 'sure') return 'done';
          ${question(again)}`,
      });
      const run = action.execute();
      await until(() => dialogs().length, 'the question');
      await press('Yes');
      expect([await run, action.is_running(), dialogs().length]).toEqual(['done', false, 0]);
    });

    test('ends when the user closes the form that it has opened', async () => {
      const action = made({
        custom_frontend_function: `
          return new Promise(resolve => {
            const link = action.screen.actions.find(each => each.name === 'look');
            link.execute(records);
          });`,
      });
      form.actions = [...form.actions, new Action(look, form)];
      const run = action.execute();
      await until(() => form.current_modals.length, 'the form');
      expect(action.is_running()).toBe(true);
      remove_screen(form.current_modals[0]!);
      expect(await run).toBeUndefined();
    });

    test.each<[string, string, (screen: Screen) => unknown]>([
      [
        'asks late',
        `records[0].set_value('comment', 'At work');
         await new Promise(done => setTimeout(done, 100));
         ${question(yes)}`,
        screen => active(screen).get_value('comment') === 'At work',
      ],
      [
        'has opened a form',
        "return new Promise(() => action.screen.actions.find(each => each.name === 'look').execute(records));",
        screen => screen.current_modals.length,
      ],
    ])('ends when the user signs out, even if it %s', async (_case, script, is_at_work) => {
      // A separate sign-in, so that the logout below does not touch the shared `connection`.
      const person = await signed_in(server.url);
      const theirs = await open_view(person, sale_form, { current_search: [['id', '=', a_draft().id]] });
      theirs.actions = [...theirs.actions, new Action(look, theirs)];
      const custom_frontend_function = `return (async () => { ${script} })()`;
      const definition = { id: 903, name: 'asks', type: 'custom_frontend_method', custom_frontend_function };
      const run = new Action(definition, theirs).execute();
      await until(() => is_at_work(theirs), 'the script to work');
      person.logout();
      expect(await run).toBe(false);
      // Longer than the 100 ms for which the first script waits. A question that a script asks
      // after the logout would have appeared by now.
      await new Promise(resolve => setTimeout(resolve, 200));
      expect([person.notifications.dialog_queue, person.notifications.snack_queue]).toEqual([[], []]);
    });

    test('does not start if the user signed out while scripts were loading', async () => {
      const person = await signed_in(server.url);
      const theirs = await open_view(person, sale_form, { current_search: [['id', '=', a_draft().id]] });
      const scripts = { validation_function: question(yes), custom_frontend_function: question(yes) };
      for (const [name, text] of Object.entries(scripts)) {
        // `name` serves twice here, as the name of the action and as the key under which its
        // script is stored.
        const definition = { id: 903, name, type: 'custom_frontend_method', [name]: text };
        const action = new Action(definition, theirs);
        const script = (action.scripts.validation || action.scripts.frontend)!;
        // Makes the check of the script take 100 ms, which leaves time to sign out before the
        // script starts.
        script.check = () => new Promise(resolve => setTimeout(resolve, 100));
        const run = action.execute();
        // In the second round the person is already signed out, so that run starts without a
        // session.
        if (person.status) person.logout();
        await new Promise(resolve => setTimeout(resolve, 200));
        expect(person.notifications.dialog_queue).toEqual([]);
        expect(await run).toBe(false);
      }
    });

    test.each([true, false])(
      'ends when its own form is closed; it has opened another form: %s',
      async has_opened => {
        const opening = new Action(look, form);
        const below = (await opening.execute([active(form)])) as Screen;
        // The actions come with the view. They have to be there before `look` is appended, since
        // the next line builds the new list from them.
        await until(() => below.actions.length, 'the actions');
        below.actions = [...below.actions, new Action(look, below)];
        const custom_frontend_function =
          "return new Promise(() => action.screen.actions.find(each => each.name === 'look').execute(records));";
        const definition = {
          id: 903,
          name: 'opens',
          type: 'custom_frontend_method',
          custom_frontend_function,
        };
        const action = new Action(definition, below);
        // Runs in the dialog but with the record of the form below it. `is_running` is asked with
        // the same record at the end, as the run belongs to that record.
        const run = action.execute([active(form)]);
        if (has_opened) await until(() => below.current_modals.length, 'the form over the form');
        remove_screen(below);
        expect([await run, action.is_running([active(form)])]).toEqual([undefined, false]);
      },
    );
  });

  test('an override replaces the action, but only for valid records', async () => {
    const calls: Json[] = [];
    // Overrides are found by the name of the action, here `tried`, and receive the records.
    // Calling one skips the confirmation that the action asks for.
    form.set_actions_map({ tried: (records: Json) => calls.push(records) });
    const action = made({ requires_confirmation: true });
    await action.execute();
    expect(calls).toEqual([[active(form)]]);
    // Without a party the sale is not valid. The run ends before both the override and the
    // question, so there is still one call and no dialog.
    form.get_field_by_name('party')!.set_value(null, active(form));
    expect(await action.execute()).toBe(false);
    expect([calls.length, connection.notifications.dialog_queue.length]).toEqual([1, 0]);
  });

  test('the return action gets the result', async () => {
    const action = made({
      custom_frontend_function: 'return [records[0]]',
      return_action: {
        id: 901,
        name: 'next',
        type: 'custom_frontend_method',
        custom_frontend_function: 'records[0].set_value("comment", "followed up")',
      },
    });
    await action.execute();
    await until(() => active(form).get_value('comment') === 'followed up');
  });

  test('after `clean_reload`, the new record keeps the fields that the action names', async () => {
    const record = active(form);
    record.set_value('comment', 'For all of them');
    const action = made({
      custom_frontend_function: 'return "ran"',
      post_action: 'clean_reload',
      keep_field_values: ['comment', 'party'],
    });
    await action.execute();
    await until(() => active(form).get_value('date'), 'the defaults');
    expect([active(form).id, active(form).get_value('comment')]).toEqual([-1, 'For all of them']);
    // `record` still refers to the sale from before the reload. The named fields must match it,
    // and the number, which was not named, must differ.
    expect(active(form).get_value('party')).toBe(record.get_value('party'));
    expect(active(form).get_value('number')).not.toBe(record.get_value('number'));
  });

  test('values kept from the last record are saved with the next one, but do not count as unsaved work', async () => {
    const save = form.default_save_action!;
    const { id } = active(form);
    Object.assign(save, { post_action: 'clean_reload', keep_field_values: ['comment', 'party'] });
    active(form).set_value('comment', 'For all of them');
    expect(await save.execute()).toBeTruthy();
    // The kept values are in the new record without counting as work of the user, who could
    // otherwise not leave the form without being asked.
    expect([active(form).id, unsaved_in(form)]).toEqual([-1, []]);
    const party = form.get_field_by_name('party')!;
    // The party must be shown with its name, not just kept as an id.
    expect(party.get_string_value(active(form))).toBe(server.world.db.get('party', stored(id).party)!.name);
    const count = sales().length;
    active(form).set_value('priority', 'low');
    expect(await save.execute()).toBeTruthy();
    // Counted after the first save, so the slice holds what the second one created. It must be
    // exactly one sale, with the kept comment beside the newly typed priority.
    expect(sales().slice(count)).toMatchObject([{ comment: 'For all of them', priority: 'low' }]);
  });

  test.each([
    ['the party', ['party']],
    ['the party and its contact', ['party', 'contact']],
  ])('when the next record keeps %s, the server fills in what else follows', async (_case, kept) => {
    const save = form.default_save_action!;
    Object.assign(save, { post_action: 'clean_reload', keep_field_values: kept });
    const { db } = server.world;
    // Finds a party with more than one contact: a contact qualifies if it is not the first of its
    // party. With contacts 1 and 2 of party 7, contact 1 is passed over as the first, and contact
    // 2 yields party 7.
    const { party } = db
      .all('contact')
      .find(({ id, party }, _at, all) => all.find(each => each.party === party)!.id !== id)!;
    const contacts = db.all('contact').filter(contact => contact.party === party);
    type(form, 'party', party);
    await active(form).answered();
    // Chooses the second contact on purpose. The server fills in the first one, so the new record
    // shows whether the contact was kept or worked out again.
    type(form, 'contact', contacts[1].id);
    expect(await save.execute()).toBeTruthy();
    await active(form).answered();
    const [contact, address] = ['contact', 'address'].map(name => active(form).get_value(name));
    expect(contact).toBe(contacts[kept.includes('contact') ? 1 : 0].id);
    // The address is not kept in either case, so it has to come from the server: the delivery
    // address of the party, or null if there is none.
    expect(address).toBe(db.all('address').find(row => row.party === party && row.delivery)?.id ?? null);
    expect([active(form).id, unsaved_in(form)]).toEqual([-1, []]);
  });

  test.each([
    ['custom_method', '/actions/custom_action'],
    ['classmethod', '/actions/classmethod'],
  ])('`clean_reload` after a %s empties a form that has no save action', async (type, path) => {
    const request = await open_view(connection, 25);
    const reason = () => active(request).get_value('reason') ?? '';
    const send = { id: 900, type, custom_method_op: 'POST', key_fields: 'note', post_action: 'clean_reload' };
    // In the first round nothing is typed during the work, and the form is emptied. In the second,
    // `Next` is typed before the answer, and emptying the form would lose it.
    for (const typed_meanwhile of ['', 'Next']) {
      active(request).set_value('reason', 'Sent');
      const answer = server.world.faults.hold({ path, body: { done: true } });
      const running = new Action(send, request).execute();
      await answer.ready;
      if (typed_meanwhile) active(request).set_value('reason', typed_meanwhile);
      answer.release();
      await running;
      expect(reason()).toBe(typed_meanwhile);
    }
  });

  // The form was not opened as a dialog, so these post actions have nothing to close. If the form
  // were taken for closed, text typed in it later would be lost without a question.
  test.each(['close_reload', 'close_dialog', 'close_reload_root_parent'])(
    '%s does not close a form from the menu, so what is typed there next counts as unsaved',
    async post_action => {
      await made({ custom_frontend_function: 'return "ran"', post_action }).execute();
      active(form).set_value('comment', 'Typed next');
      expect(holds_unsaved(connection)).toBe(true);
    },
  );

  const slow = { type: 'custom_method', custom_method_op: 'POST' };
  /** Holds back the answer of an action that is `slow`. */
  const hold = () => server.world.faults.hold({ path: '/actions/custom_action', body: { done: true } });

  test('a dialog that closes when its work is done leaves a later one of the same view open', async () => {
    const link = { id: 902, type: 'link', target_view: sale_form, modal: true, inline_loading: true };
    const open = async () => (await new Action(link, form).execute([active(form)])) as Screen;
    const dialog = await open();
    const answer = hold();
    const running = new Action({ ...slow, post_action: 'close_dialog' }, dialog).execute([]);
    await answer.ready;
    // The user closes the dialog before its work is done and then opens the same view again. The
    // post action must go by the dialog it started in; going by the view would close the later
    // one.
    remove_screen(dialog);
    const later = await open();
    answer.release();
    expect(await running).toBeTruthy();
    expect([dialog.is_open, later.is_open]).toEqual([false, true]);
  });

  test('`clean_reload` does not replace a record that was opened during the work', async () => {
    const answer = hold();
    const running = made({ ...slow, post_action: 'clean_reload' }).execute();
    await answer.ready;
    // Opens the sale with the next id, so the post action finds another record in the form than
    // the one it was started on. Replacing it would throw away the text typed there.
    const id = active(form).id + 1;
    await form.do_search({ current_search: [['id', '=', id]] });
    active(form).set_value('comment', 'Typed');
    answer.release();
    expect(await running).toBeTruthy();
    expect([active(form).id, active(form).get_value('comment')]).toEqual([id, 'Typed']);
  });

  test('a return action opens its dialog over the screen behind the closed one', async () => {
    const link = { id: 902, type: 'link', target_view: sale_form, modal: true, inline_loading: true };
    const dialog = (await new Action(link, form).execute([active(form)])) as Screen;
    const definition = {
      type: 'custom_frontend_method',
      custom_frontend_function: 'return "ran"',
      post_action: 'close_dialog',
      return_action: { ...link, id: 903, target_view: 11 },
    };
    await new Action(definition, dialog).execute([]);
    // The closed dialog must be gone and exactly one other must be open in the form. Had the next
    // one been opened from the closed dialog, it would not be among the modals of `form`.
    await until(
      () => form.current_modals.length === 1 && form.current_modals[0] !== dialog,
      'the next dialog',
    );
    expect(form.current_modals[0]!.id).toBe(11);
  });

  describe('a save before another action', () => {
    const saves = () => server.world.requests.filter(({ path }) => path === '/data/save').length;
    const press = async (name: string) => {
      await until(() => connection.notifications.dialog_queue.length, 'the question');
      const dialog = connection.notifications.dialog_queue.at(-1)!;
      // The callback is not awaited, because it may itself wait for a further question that the
      // test still has to answer.
      void dialog.callbackWrapper(dialog.actions.find(each => each.name === name)!.callback);
    };

    // After OK the save runs once and then the script. After `< Back` there is no save, and the
    // action that depends on it doesn't run either.
    test.each([
      ['OK', 'ran', 1],
      ['< Back', false, 0],
    ])('waits for the answer to its confirmation: %s', async (answer, outcome, count) => {
      form.default_save_action!.requires_confirmation = true;
      active(form).set_value('comment', 'Typed');
      const running = made({ pre_action: 'save', custom_frontend_function: 'return "ran"' }).execute();
      await press(answer);
      expect([await running, saves()]).toEqual([outcome, count]);
    });

    test('lets the user leave the form after the confirmation', async () => {
      form.default_save_action!.requires_confirmation = true;
      active(form).set_value('comment', 'Typed');
      const leave = vi.fn();
      ask_before_leaving(form, leave);
      await press('Save');
      // Pressing Save in the first question starts a save that asks for confirmation itself, so
      // two dialogs are open. `leave` may be called just after the second has been answered.
      await until(() => connection.notifications.dialog_queue.length === 2, 'the question of the save');
      await press('OK');
      await until(() => leave.mock.calls.length, 'the way out');
      expect(saves()).toBe(1);
    });

    test('does not run before the save action itself', async () => {
      // The save action names itself as the step before it. The text must still be stored with one
      // request, not with two or in an endless loop.
      form.default_save_action!.pre_action = 'save';
      active(form).set_value('comment', 'Typed');
      expect([!!(await form.default_save_action!.execute()), saves()]).toEqual([true, 1]);
    });
  });

  test('an action with an unreadable dialog style still runs, and a message tells about it', async () => {
    // The style can't be parsed. That costs the user one message, but not the action.
    const action = made({ modal_style: '{width', custom_frontend_function: 'return "ran"' });
    expect([await action.execute(), messages().length]).toEqual(['ran', 1]);
  });
});

test('an action with the pre action `save` saves each selected row', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const chosen = list.data.records.filter(record => record.get_value('state') === 'draft').slice(0, 3);
  // The first of the three rows stays unchanged; the other two carry unsaved values. Saving just
  // the active record would miss at least one of them.
  for (const record of chosen.slice(1)) record.set_value('priority', 'urgent');
  const definition = {
    type: 'custom_frontend_method',
    multiple_records: true,
    pre_action: 'save',
    custom_frontend_function: 'return "ran"',
  };
  expect([await new Action(definition, list).execute(chosen), messages()]).toEqual(['ran', []]);
  expect(chosen.slice(1).map(({ id }) => stored(id).priority)).toEqual(['urgent', 'urgent']);
});

test('`self_reload` in a list keeps the other rows', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const navigate = vi.fn();
  list.navigate = navigate;
  connection.setRouter({ routes: connection.routes, navigate: false });
  const mark = named(list, 'mark_urgent');
  // The confirmation is switched off so that `execute` runs the work at once instead of ending at
  // the question.
  Object.assign(mark, { post_action: 'self_reload', requires_confirmation: false });
  const { length } = list.data.records;
  expect(await mark.execute([list.data.records[0]!])).toBeTruthy();
  // Reloading itself must neither lead to another page nor shrink the list to the one row on which
  // the action ran.
  expect([navigate.mock.calls.length, list.data.records.length]).toEqual([0, length]);
});

test('a method of lines names the record around them, even if the user has left it since', async () => {
  const { id } = a_draft();
  const form = await open_sale(id);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(active(form));
  await until(() => lines.getRecords().length, 'the lines');
  type(form, 'comment', 'Typed');
  const asked = vi.spyOn(connection, 'dispatch');
  const save = server.world.faults.hold('/data/save');
  const method = new Action({ type: 'classmethod', key_fields: 'ids' }, lines.list_screen!);
  const running = method.execute([lines.getRecords()[0]!]);
  await save.ready;
  // The user moves to the next sale while the save is held. The method is sent after that, so the
  // sale around the line must be the one from the moment of the press: `id`, not `id + 1`.
  await form.do_search({ current_search: [['id', '=', id + 1]] });
  save.release();
  await running;
  const [, , body] = asked.mock.calls.find(([, path]) => path === '/actions/classmethod')!;
  expect(body).toMatchObject({ _parent: { model: 'sale', id } });
});

test('a server method gets the name of the model if its key fields contain `_model`', async () => {
  const form = await open_sale(a_draft().id);
  const discount = named(form, 'apply_discount');
  discount.key_fields = 'id;_model';
  const asked = vi.spyOn(connection, 'dispatch');
  await discount.execute([active(form)]);
  const [, , body] = asked.mock.calls.find(([, path]) => path === '/actions/classmethod')!;
  // `_model` is not a field of the sale; the request gets the name of the model in its place among
  // the values.
  expect(body).toMatchObject({ values: { id: active(form).id, _model: 'sale' } });
});

test.each([
  ['Sales', 'Sales'],
  ['Sales {number}', 'Sales 1,2'],
])('for several records, the title "%s" becomes "%s"', async (target_title, title) => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  // Puts two rows with the numbers `1` and `2` straight into the list, so the expected title does
  // not depend on the stored sales. For several records, a placeholder becomes their values joined
  // by commas.
  const records = [1, 2].map(id => list.data.addRecord({ values: { id, number: String(id) } }));
  const link = {
    id: 907,
    type: 'link',
    target_view: sale_form,
    modal: true,
    multiple_records: true,
    inline_loading: true,
    target_title,
  };
  const opened = (await new Action(link, list).execute(records)) as Screen;
  expect(opened.title).toBe(title);
});

test('a link opens the target with the key fields of the record', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const record = list.data.records[0];
  const link = new Action(
    {
      id: 902,
      name: 'open',
      type: 'link',
      target_view: sale_form,
      key_fields: 'id;party.rec_name',
      modal: true,
      inline_loading: true,
      target_title: 'Sale {number} of {party.rec_name}',
    },
    list,
  );
  const opened = (await link.execute([record])) as Screen;
  await until(() => opened.initialized);
  await settled(opened);
  // Each key field becomes a condition of the target's search. The dotted one is read from the
  // related record, which is kept under the key `party.` with a dot at its end.
  expect(opened.action_params).toEqual([
    ['id', '=', record.id],
    ['party.rec_name', '=', (record.get_value('party.') as Json).rec_name],
  ]);
  const party = record.get_value('party.') as Json;
  expect(opened.title).toBe(`Sale ${record.get_value('number')} of ${party.rec_name}`);
});

test('an action that had to open a dialog once goes to its route the next time', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const navigate = vi.fn();
  list.navigate = navigate as Json;
  list.view_group_info = false as Json;
  const link = new Action({ id: 908, type: 'link', target_view: sale_form, default: true }, list);
  list.actions = [link];
  connection.setRouter({ routes: connection.routes, navigate: false });
  // Makes the list open everything as a dialog for the time being. This must not be written into
  // the action, or the second opening would also be a dialog and not a route.
  list.force_modal_navigation = true;
  await list.open_record(list.data.records[0]);
  list.force_modal_navigation = false;
  expect([list.current_modals.length, navigate.mock.calls.length]).toEqual([1, 0]);
  await list.open_record(list.data.records[0]);
  expect(navigate).toHaveBeenCalledOnce();
});

test('a link in a dialog opens another dialog, and goes to its route after the dialog was closed', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const navigate = vi.fn();
  list.navigate = navigate;
  connection.setRouter({ routes: connection.routes, navigate: false });
  const modal = { id: 908, type: 'link', target_view: sale_form, modal: true };
  const dialog = (await new Action(modal, list).execute([])) as Screen;
  const link = new Action({ id: 909, type: 'link', target_view: sale_list }, dialog);
  const opened = await link.execute([]);
  // A page can't be shown inside a dialog, so the link opens its target over it, although it is
  // not marked as modal and a route exists.
  expect([dialog.current_modals, navigate.mock.calls.length]).toEqual([[opened], 0]);
  remove_screen(dialog);
  // The same action again, after its dialog was removed. It now has to reach the `navigate` of the
  // list.
  await link.execute([]);
  expect(navigate).toHaveBeenCalledOnce();
});

test('a link to a view outside the menu opens it as a dialog', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const visited: Json[] = [];
  list.navigate = (...place: Json[]) => visited.push(place);
  const link = new Action(
    { id: 903, name: 'open', type: 'link', target_view: sale_form, inline_loading: true },
    list,
  );
  // Takes the route of the target away. The link is not modal, yet with no route to go to it has
  // to open a dialog.
  connection.setRouter({ routes: connection.routes.filter(({ id }) => id !== sale_form), navigate: false });
  const opened = (await link.execute([])) as Screen;
  expect([opened.modal, list.current_modals, visited]).toEqual([true, [opened], []]);
  await until(() => opened.initialized);
});

// A status 500 is told like a lost connection, which is worth another try; a 404 is told as a view
// to which the user has no access.
test.each([
  ['fails', 500, "Can't reach the server. Check your connection and try again."],
  ['refuses', 404, 'No tiene acceso a esta vista.'],
])(
  'tells the user why a view does not open when the server %s to describe it',
  async (_case, status, message) => {
    const list = await open_view(connection, sale_list);
    const link = new Action({ id: 904, type: 'link', target_view: 23, inline_loading: true }, list);
    server.world.faults.add({ path: '/view/definition', status, times: 1 });
    expect(await link.execute([list.data.records[0]!])).toBe(false);
    expect(messages()).toEqual([message]);
  },
);

test('an action keeps all its arguments through the confirmation', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const link = new Action(
    {
      id: 904,
      name: 'open',
      type: 'link',
      target_view: sale_form,
      inline_loading: true,
      requires_confirmation: true,
    },
    list,
  );
  const on_initialized = vi.fn();
  const extra: Domain = [['id', '=', 2]];
  // Ends with `false` at the question. The values behind the three flags have to be kept until OK
  // is pressed: the callback, the reference and the extra condition.
  expect(await link.execute([], false, false, false, on_initialized, 'a reference', extra)).toBe(false);
  const [dialog] = connection.notifications.dialog_queue;
  dialog!.actions.find(({ name }) => name === 'OK')!.callback!();
  await until(() => on_initialized.mock.calls.length, 'the view to open');
  const [opened] = list.current_modals;
  // The extra condition has become the search of the opened view, and the reference is kept as its
  // `parent_ref`.
  expect([opened!.current_search, (opened!.view as Json).parent_ref]).toEqual([extra, 'a reference']);
});

test.each([
  ['https://example.com/a', true],
  ['javascript:alert(1)', false],
])('a browser only opens web addresses: %s', async (url, opens) => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  // Records what happens to the new tab. For a web address, `href` is set and the tab stays; for
  // the other address `href` remains empty and the tab is closed once.
  const tab = { opener: {}, location: { href: '' }, close: vi.fn() };
  vi.stubGlobal('window', { open: () => tab });
  declare_environment('web');
  try {
    vi.spyOn(connection, 'dispatch').mockResolvedValue({ url });
    const link = new Action({ id: 905, name: 'outside', type: 'sao_link' }, list);
    expect(await link.execute([])).toBe(opens && url);
    expect([tab.location.href, tab.close.mock.calls.length]).toEqual(opens ? [url, 0] : ['', 1]);
  } finally {
    // The environment holds for the whole module, so without this step the tests that follow would
    // run as in a browser, also after a failed check.
    declare_environment('native');
    vi.unstubAllGlobals();
  }
});

test('a report sends the ids in its records, and tells the user when it waits for the printer', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const [one, two, three] = list.data.records;
  // The three rows hold their ids in different forms: a text with a list in brackets, a real list,
  // and a plain text that is an id itself. All must end up in one flat list.
  one!.store({ printed: ' [11, 12] ' });
  two!.store({ printed: [13] });
  three!.store({ printed: 'S/14' });
  const asked = vi.spyOn(connection, 'dispatch').mockResolvedValue({ queued: true });
  const definition = { id: 906, name: 'print', type: 'report', multiple_records: true, send_to_queue: true };
  // `{ids}` stands once alone and once inside brackets. Both places must give the same flat list,
  // not a list within a list.
  const report_data = '{"title": "{number}", "ids": {ids}, "list": [{ids}]}';
  one!.store({ number: 'a "quoted" one' });
  const print = new Action({ ...definition, report_ids: 'printed', report_data }, list);
  // The order of the records decides the order of the ids: `S/14` from the third, 13 from the
  // second, then 11 and 12 from the first.
  await print.execute([three!, two!, one!]);
  const ids = ['S/14', 13, 11, 12];
  expect(asked.mock.calls.at(-1)?.[2]).toEqual({
    action_id: 906,
    ids,
    data: { title: 'a "quoted" one', ids, list: ids },
  });
  expect(messages()).toEqual(['Reporte enviado a la cola de impresión']);
});

// If the text is null, the user gets a general message instead of an empty one.
test.each([
  ['Printed', 'Printed'],
  [null, 'Action executed successfully'],
])('a success with the text %j tells the user "%s"', async (success_message, told) => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const says = { show_success_message: true, success_message_type: 'snack', success_message } as Json;
  const script = { type: 'custom_frontend_method', custom_frontend_function: 'return true;' };
  await new Action({ ...script, ...says }, list).execute([]);
  expect(messages()).toEqual([told]);
});

test('a report gets zeros, empty fields and the names of related records in its data', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const record = list.data.records[0]!;
  record.store({
    party: 7,
    'party.': { id: 7, rec_name: 'Oak "and" sons' },
    total: 0,
    date: null,
    number: 'S-1',
  });
  // The same field is used with and without quotation marks: a total of 0 becomes the number `0`
  // in `sum` and the text `'0'` in `text`. An empty date becomes `null`, and a bare `{number}`
  // becomes a text. Treating 0 as empty would break the first two.
  const report_data =
    '{"for": "{party.rec_name}", "sum": {total}, "text": "{total}", "date": {date}, "more": {"number": {number}}}';
  const asked = vi.spyOn(connection, 'dispatch').mockResolvedValue({ queued: true });
  await new Action({ id: 906, type: 'report', send_to_queue: true, report_data }, list).execute([record]);
  expect(asked.mock.calls.at(-1)?.[2]).toMatchObject({
    data: { for: 'Oak "and" sons', sum: 0, text: '0', date: null, more: { number: 'S-1' } },
  });
});

test('a browser without a file handler downloads the report', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  // Takes the part of the link element that a browser needs for a download: it receives the
  // address and the file name and counts the clicks.
  const link: Json = { click: vi.fn(), remove() {} };
  vi.stubGlobal('document', { createElement: () => link, body: { appendChild() {} } });
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:content');
  declare_environment('web');
  const asked = vi
    .spyOn(connection, 'dispatch')
    .mockResolvedValue({ data: new Blob(['pdf']), filename: 'a.pdf' });
  try {
    const print = new Action({ type: 'report', report_data: '{}' }, list);
    await print.execute([list.data.records[0]!]);
    expect(asked.mock.calls.at(-1)?.[2]).toMatchObject({ data: {} });
    expect([link.href, link.download, link.click.mock.calls.length]).toEqual(['blob:content', 'a.pdf', 1]);
  } finally {
    declare_environment('native');
    vi.unstubAllGlobals();
  }
});

test('an export contains the selected rows and goes to the host; a failed one tells the user', async () => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list);
  const files: Json[] = [];
  list.set_file_handler((file: Json) => files.push(file));
  list.set_selected_record(list.data.records.slice(0, 2));
  const ids = JSON.stringify(list.selected_records.map(({ id }) => id));
  const save = named(list, 'export');
  // The title of the action counts the selected rows, so the user sees how much will be exported.
  expect(save.rec_name).toBe('Export ( 2 )');
  server.world.faults.add({ path: '/data/export', drop: true, times: 1 });
  expect(await save.execute()).toBeFalsy();
  expect([files.length, messages().length, messages()[0]]).toEqual([0, 1, expect.stringMatching(/reach/)]);

  expect(await save.execute()).toBeTruthy();
  expect([files.length, messages().at(-1)]).toEqual([1, 'Descarga Completa']);
  const request = server.world.requests.findLast(({ path }) => path === '/data/export') as Json;
  // The ids travel in the query as JSON text, so they are compared as text and have to keep the
  // order of the selection.
  expect(new URLSearchParams(request.query).get('active_ids')).toBe(ids);
});

/**
 * Runs the export and reads the numbers back from the rows of the file. The first row holds the
 * headings and is dropped, and of each other row the first text is taken, so the number must be
 * the first column. Without a single row, `match` yields null and the helper raises an error.
 */
const exported_numbers = async (list: SpreadsheetScreen) => {
  const file = (await named(list, 'export').execute()) as Json;
  const [, ...rows] = (await file.data.text()).match(/<row>.*?<\/row>/gs);
  return rows.map((row: string) => /<t>(.*?)</.exec(row)![1]);
};
const numbers = ({ data }: SpreadsheetScreen) => data.records.map(record => record.get_value('number'));

test.each(['current_search', 'action_params'])(
  'an export contains all selected records, even from another page or if they no longer match: %s',
  async by => {
    const pages = { pagination_enabled: true, default_page_size: 5 };
    const search = { [by]: [['priority', '=', 'normal']] };
    const list = await open_view<SpreadsheetScreen>(connection, sale_list, search as Json, pages);
    const chosen = list.data.records.slice(0, 2);
    // Read before the page is turned, since the list no longer holds these rows afterwards.
    const names = numbers(list).slice(0, 2);
    list.set_selected_record(chosen);
    await list.data.nextPage();
    // The row was selected under `priority = normal` and now no longer matches. It must still be
    // exported, because the choice of the user counts more than the search.
    server.world.db.get('sale', chosen[0]!.id)!.priority = 'urgent';
    expect(await exported_numbers(list)).toEqual(names);
  },
);

test.each<[string, (list: SpreadsheetScreen) => unknown]>([
  [
    'a tab',
    list => {
      list.apply_tab_domain(list.tab_domains.find(({ name }) => name === 'Done'));
    },
  ],
  [
    'a search text',
    list => {
      list.search_text = 'S-000';
    },
  ],
  [
    'the link that led there',
    async list => {
      const parties = await open_view(connection, 10);
      // Sets what a link from the list of parties would hand over: the id of its action and the
      // condition on the party.
      list.action_id = named(parties, 'sales').id!;
      list.action_params = [['id', 'in', [server.world.db.get('sale', 1)!.party]]];
    },
  ],
])('an export has the same rows as the list, even if %s has narrowed it', async (_by, narrow) => {
  const list = await open_view<SpreadsheetScreen>(connection, sale_list, [], { pagination_enabled: false });
  // The number of rows before narrowing. The wait below needs it, as otherwise the old rows could
  // pass for the result, and a narrowing without effect would go unnoticed.
  const all = list.data.records.length;
  await narrow(list);
  await list.do_search();
  await until(() => !list.data.loading && list.data.records.length < all);
  expect(await exported_numbers(list)).toEqual(numbers(list));
});

test('an export without selected records contains the rows of all pages', async () => {
  const pages = { pagination_enabled: true, default_page_size: 5 };
  const list = await open_view<SpreadsheetScreen>(connection, sale_list, [], pages);
  await until(() => list.data.count > 5);
  await list.data.nextPage();
  // With five rows on a page and the second page open, an export of what is loaded would have at
  // most five rows. The number must be the count over all pages.
  expect(await exported_numbers(list)).toHaveLength(list.data.count);
});

test.each(['ana@example.com', 'rita@example.com'])(
  'in a list that mixes models, records with the same id keep their own rows: %s',
  async email => {
    const theirs = await signed_in(server.url, email);
    const list = await open_view<SpreadsheetScreen>(theirs, 43);
    await list.do_search({ limit: 500 } as Json);
    // What identifies a row here: the model together with the id in that model. `real_id` alone is
    // ambiguous, as a sale and a task can both have 5, while `row.id` belongs to the mixed list.
    const key = (row: Json) => [row.get_value('model'), row.get_value('real_id')];
    const rows = list.data.records;
    // Looks for a sale whose id a task has too. In the template text the key becomes, for example,
    // `task,5`, which can be compared directly.
    const sale = rows.find(
      row =>
        row.get_value('model') === 'sale' &&
        rows.some(other => `${key(other)}` === `task,${row.get_value('real_id')}`),
    )!;
    const id = sale.get_value('real_id');
    const task = rows.find(row => `${key(row)}` === `task,${id}`)!;
    const before = [sale, task].map(row => [
      row.id,
      ...key(row),
      row.get_value('name'),
      row.get_value('type'),
    ]);
    const days = () => [
      server.world.db.get('sale', id as number)!.date,
      server.world.db.get('task', id as number)!.due,
    ];
    const [first_day, second_day] = days();

    const put_off = named(list, 'put_off');
    const done = (await put_off.execute([sale, task])) as Json[];
    // After the first run each row must still have its own id, model, name and type. If the
    // answers were matched by `real_id` alone, the sale and the task could swap their values.
    expect(done.map(row => [row.id, ...key(row), row.get_value('name'), row.get_value('type')])).toEqual(
      before,
    );
    // A second run must find the rows by what the list shows now.
    await put_off.execute(done);
    // 6048e5 milliseconds are seven days. Each run puts both dates off by one week, so after two
    // runs the distance is 2 for the sale and 2 for the task; a row that was missed or hit twice
    // would differ.
    const weeks = (from: string, to: string) => (Date.parse(to) - Date.parse(from)) / 6048e5;
    const [third_day, fourth_day] = days();
    expect([weeks(first_day, third_day), weeks(second_day, fourth_day)]).toEqual([2, 2]);
  },
);
