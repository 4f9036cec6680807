import { expect, test, vi } from 'vitest';
import { users } from '../../devserver/data/users';
import type { Domain } from '../expr/types';
import type { One2ManyField } from '../fields/one2many/one2many';
import { NoteCaptureHandler } from '../providers/ui-handlers';
import { maybe_update_navigation_session } from '../records/action/links';
import type { Record } from '../records/record/record';
import { add_screen } from '../session/open-screens/add-screen';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { ask_before_leaving, holds_unsaved, sign_out, unsaved_in } from '../session/unsaved-work';
import type { UserContext } from '../session/user-context';
import type { BoardScreen } from '../views/board/board';
import { tell_left } from './kept-notices';
import type { Screen } from './screen/screen';
import { connection, open_view, server, until, with_server } from './testing';
import type { MaybeSearch, ViewDefinition } from './types';

type Json = any;

with_server();

const party = () => server.world.db.all('party')[0]!;
const shown = (form: Screen) => form.active_record as Record;
const type = (form: Screen, phone: string) => form.get_field_by_name('phone')!.set_value(phone, shown(form));

/** Opens a form in a dialog, like an action of the screen does. */
const open_dialog = (over: Screen) =>
  open_view(connection, 11, { current_search: [['id', '=', party().id]] }, {}, over.modal_childs);

/** Signs in again. Like the app, creates a new, empty group of screens first. */
async function come_back(email: string) {
  await until(() => connection.status === false);
  const group = new ScreenGroup(connection);
  await connection.login({ email, password: 'demo' });
  return group;
}

test.each([
  ['ana@example.com', 'the same user', true],
  ['ben@example.com', 'another user', false],
])('%s: after the session ended, an open dialog is restored for %s: %s', async (email, _who, is_there) => {
  const list = await open_view(connection, 10);
  const dialog = await open_dialog(list);
  type(dialog, '555');
  connection.logout(true);

  const group = await come_back(email);
  expect(group.getScreen(10)).toBe(is_there ? list : undefined);
  expect(list.modal_childs.getScreen(11)).toBe(dialog);
  expect(!!(await dialog.save_active_record())).toBe(is_there);
  expect(party().phone === '555').toBe(is_there);
});

const messages = () => connection.notifications.snack_queue.map(({ message }) => message);
const in_company = (company: number) => {
  server.world.setting(users.find(({ email }) => email === 'ana@example.com')!).company = company;
};

test('restores interrupted work only for its own user, including "next" and "previous"', async () => {
  const list = await open_view(connection, 20);
  const [, second, third] = list.data.records;
  const search = { current_search: [['id', '=', second!.id]] as Domain };
  maybe_update_navigation_session(list, 21, false);
  const form = await open_view(connection, 21, search);
  expect((form.flip_session as Json)?.has_next()).toBe(true);
  form.get_field_by_name('comment')!.set_value('Typed', shown(form));
  connection.logout(true);

  expect((await come_back('ben@example.com')).getScreen(21)).toBeUndefined();
  connection.logout(false);
  expect((await come_back('ana@example.com')).getScreen(21)).toBe(form);
  expect(await form.save_active_record()).toBeTruthy();
  expect(server.world.db.get('sale', second!.id)!.comment).toBe('Typed');
  form.request_flip('next');
  await until(() => form.active_record && form.active_record.id === third!.id);
});

test.each([10, 11])(
  "view %i is restored with the server's latest values and the user's unsaved edits",
  async view => {
    const { id } = party();
    const search = view === 11 ? { current_search: [['id', '=', id]] as Domain } : {};
    const screen = await open_view(connection, view, search);
    const value = (name: string) => screen.get_record_by_id(id)?.get_value(name);
    screen.get_record_by_id(id)!.set_value('phone', '555');
    connection.logout(true);
    Object.assign(party(), { code: 'Q-77', phone: '556' });
    await come_back('ana@example.com');
    await until(() => value('code') === 'Q-77', 'what a colleague has changed');
    expect([value('phone'), screen.is_dirty]).toEqual(['555', true]);
  },
);

test('restores interrupted work only in the company where it was begun', async () => {
  const form = await open_view(connection, 11, { current_search: [['id', '=', party().id]] });
  type(form, '555');
  connection.logout(true);
  in_company(2);
  const group = await come_back('ana@example.com');
  expect([group.getScreen(11), holds_unsaved(connection)]).toEqual([undefined, true]);
  expect(messages()).toContain('You have unsaved changes in another company.');
  await (connection.user_context as UserContext).updateUserContext({ portal_company: 1 });
  expect([group.getScreen(11), holds_unsaved(connection)]).toEqual([form, true]);
  expect(messages()).toContain('Your unsaved changes are still here.');
});

test('a half-written comment counts as unsaved work and is restored after signing in', async () => {
  const note = new NoteCaptureHandler();
  const host = () => new ScreenGroup(connection, false, false, {}, false, false, note);
  host();
  const form = await open_view(connection, 11, { current_search: [['id', '=', party().id]] });
  note.open(form.get_field_by_name('phone')!, shown(form));
  expect(holds_unsaved(connection)).toBe(false);
  note.text = 'Calls back';
  expect(holds_unsaved(connection)).toBe(true);
  connection.logout(true);
  note.close();
  await until(() => connection.status === false);
  const group = host();
  await connection.login({ email: 'ana@example.com', password: 'demo' });
  expect(group.getScreen(11)).toBe(form);
  expect(note).toMatchObject({ active: true, text: 'Calls back', record: form.active_record });
});

test('an on-change request that failed because the session ended is repeated after signing in', async () => {
  const form = await open_view(connection, 21);
  await until(() => shown(form).get_value('date'), 'the defaults');
  const { id, name } = party();
  const customer = form.get_field_by_name('party')!;
  server.world.sign_out();
  customer.set_value({ id, rec_name: name }, shown(form));
  customer.custom_on_change({ value: id, record: shown(form) });
  await come_back('ana@example.com');
  await until(() => shown(form).get_value('address'), 'the address of the customer');
});

test('the form of a line that was opening when the session ended is completed after signing in', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view(connection, 21, { current_search: [['id', '=', sale.id]] });
  form.get_field_by_name('comment')!.set_value('Typed', shown(form));
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(shown(form));
  await until(() => lines.getRecords().length, 'the lines');
  server.world.sign_out();
  const member = lines.openFormView() as Screen;
  await come_back('ana@example.com');
  await until(() => member.active_record && shown(member).get_value('quantity'), 'the defaults of the line');
  await until(() => member.default_save_action, 'its button');
});

test('does not store a comment twice when the session ends before its response', async () => {
  const form = await open_view(connection, 11, { current_search: [['id', '=', party().id]] });
  type(form, '555');
  const field = form.get_field_by_name('phone')!;
  const add = () => field.add_note(shown(form), { body: 'Calls back' });
  const request = globalThis.fetch;
  const slow = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...given) => {
    const answer = await request(...given);
    if (String(given[0]).endsWith('/record/comments')) connection.logout(true);
    return answer;
  });
  await add();
  slow.mockRestore();
  await come_back('ana@example.com');
  const again = add();
  const { dialog_queue } = connection.notifications;
  await until(() => dialog_queue.length, 'the question');
  await dialog_queue[0]!.actions.find(({ name }) => name === "Yes, that's it")!.callback!();
  expect([(await again).ok, server.world.db.all('note').length]).toEqual([true, 1]);
});

test('signing out offers to save a dialog that is open over a dashboard tile', async () => {
  const view = (await connection.ensureRouteDefinition(70)) as ViewDefinition;
  const board = add_screen(new ScreenGroup(connection), view, {}) as BoardScreen;
  await until(() => board.child_screens.screens.size);
  const [tile] = board.child_screens.screens.values();
  type(await open_dialog(tile!), '555');

  sign_out(connection);
  const [question] = connection.notifications.dialog_queue;
  expect([connection.status, party().phone === '555']).toEqual([true, false]);
  await question!.actions.find(({ name }) => name === 'Save')!.callback!();
  expect([connection.token, party().phone]).toEqual(['', '555']);
});

test('saves what is typed while the form is being saved before leaving', async () => {
  const form = await open_view(connection, 11, { current_search: [['id', '=', party().id]] });
  type(form, '555');
  let has_left = false;
  ask_before_leaving(form, () => (has_left = true));
  const [question] = connection.notifications.dialog_queue;
  const save = server.world.faults.hold('/data/save');
  const saving = question!.actions.find(({ name }) => name === 'Save')!.callback!();
  await save.ready;
  type(form, '5556');
  save.release();
  await saving;
  expect([has_left, party().phone]).toEqual([true, '5556']);
});

test('a question about unsaved changes disappears when a running save closes their dialog', async () => {
  const list = await open_view(connection, 10);
  const dialog = await open_dialog(list);
  dialog.modal = true;
  type(dialog, '555');
  ask_before_leaving(dialog, () => {});
  expect(connection.notifications.dialog_queue).toHaveLength(1);
  dialog.default_save_action!.post_action = 'close_dialog';
  await dialog.default_save_action!.execute();
  expect([connection.notifications.dialog_queue, party().phone]).toEqual([[], '555']);
});

test('does not save what is typed after "Cancel", although "Save" was pressed before', async () => {
  const form = await open_view(connection, 11, { current_search: [['id', '=', party().id]] });
  type(form, '555');
  ask_before_leaving(form, () => {});
  const question = connection.notifications.dialog_queue[0]!;
  const [save, , cancel] = question.actions;
  const held = server.world.faults.hold('/data/save');
  const saving = question.callbackWrapper(save!.callback);
  await held.ready;
  await question.callbackWrapper(cancel!.callback);
  type(form, '5556');
  held.release();
  await saving;
  expect([party().phone, form.is_dirty]).toEqual(['555', true]);
});

test.each([
  ['an old record', 'Discard'],
  ['a new record', 'Discard'],
  ['a new record', 'Discard & refresh'],
])('does not save %s when "%s" is chosen while "Save" is waiting', async (kind, choice) => {
  const { id } = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const search = kind === 'an old record' ? { current_search: [['id', '=', id]] } : undefined;
  const form = await open_view(connection, 21, search as MaybeSearch);
  const record = shown(form);
  await until(() => record.get_value('date'), 'the defaults');
  server.world.faults.add({ path: '/data/on_change', delay: 60, times: 1 });
  form.get_field_by_name('comment')!.set_value('Given up', record);
  form.get_field_by_name('party')!.set_value({ id: 2, rec_name: 'Customer' }, record);
  form.get_field_by_name('party')!.custom_on_change({ value: 2, record });
  const saving = form.default_save_action!.execute();
  if (choice === 'Discard') ask_before_leaving(form, () => {});
  else await form.request_reload();
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === choice)!.callback!();
  expect(await saving).toBe(false);
  expect(server.world.db.all('sale').filter(({ comment }) => comment === 'Given up')).toEqual([]);
});

test('a user who stays after "Discard" can save again while the former "Save" is still waiting', async () => {
  const { id } = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view(connection, 21, { current_search: [['id', '=', id]] });
  const record = shown(form);
  server.world.faults.add({ path: '/data/on_change', delay: 60, times: 1 });
  form.get_field_by_name('comment')!.set_value('Wanted', record);
  form.get_field_by_name('party')!.set_value({ id: 2, rec_name: 'Customer' }, record);
  form.get_field_by_name('party')!.custom_on_change({ value: 2, record });
  const saves = [form.default_save_action!.execute()];
  // The user may stay after "Discard", for example by cancelling the sign-out.
  ask_before_leaving(form, () => {});
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === 'Discard')!.callback!();
  saves.push(form.default_save_action!.execute());
  await Promise.all(saves);
  expect([server.world.db.get('sale', id)!.comment, form.is_dirty]).toEqual(['Wanted', false]);
});

test('discarded edits do not overwrite newer ones when the former "Save" ends late', async () => {
  const { id } = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const search = { current_search: [['id', '=', id]] as Domain };
  const form = await open_view(connection, 21, search);
  const comment = form.get_field_by_name('comment')!;
  const on_change = server.world.faults.hold('/data/on_change');
  comment.set_value('Given up', shown(form));
  form.get_field_by_name('party')!.set_value({ id: 2, rec_name: 'Customer' }, shown(form));
  form.get_field_by_name('party')!.custom_on_change({ value: 2, record: shown(form) });
  const saving = form.default_save_action!.execute();
  const left = shown(form);
  ask_before_leaving(form, () => {});
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === 'Discard')!.callback!();
  add_screen(form.group, form.view, { search });
  await until(() => shown(form) !== left, 'the stored record');
  comment.set_value('Typed anew', shown(form));
  on_change.release();
  expect(await form.default_save_action!.execute()).toBeTruthy();
  await saving;
  expect(server.world.db.get('sale', id)!.comment).toBe('Typed anew');
});

test('"Discard" leaves a view that throws errors', async () => {
  const view = await open_view(connection, 21);
  view.get_field_by_name('comment')!.set_value('Typed', shown(view));
  Object.defineProperty(view, 'loaded_records', {
    get() {
      throw new Error('The code of a custom view');
    },
  });
  const leave = vi.fn();
  ask_before_leaving(view, leave);
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === 'Discard')!.callback!();
  expect(leave).toHaveBeenCalled();
});

test("the defaults of a new form don't count as unsaved work, but typed values do", async () => {
  const form = await open_view(connection, 21);
  expect(unsaved_in(form)).toEqual([]);
  form.get_field_by_name('comment')!.set_value('Typed', shown(form));
  expect(unsaved_in(form)).toEqual([form]);
});

test('saving the form of a line before leaving writes it into the list', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const form = await open_view(connection, 21, { current_search: [['id', '=', sale.id]] });
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(shown(form));
  await until(() => lines.getRecords().length, 'the lines');
  const member = lines.openFormView(lines.getRecords()[0]) as Screen;
  await until(() => member.active_record && member.actions.length, 'the form of a line');
  // The form may lack a save action and only have a button that confirms.
  member.actions = [];
  member.get_field_by_name('quantity')!.set_value(77, shown(member));
  let has_left = false;
  ask_before_leaving(member, () => (has_left = true));
  const [question] = connection.notifications.dialog_queue;
  await question!.actions.find(({ name }) => name === 'Save')!.callback!();
  expect([has_left, lines.getRecords()[0]!.get_value('quantity')]).toEqual([true, 77]);
});

test('a dialog over the form of a line is restored after signing in, even if the order was opened twice', async () => {
  const sale = server.world.db.all('sale').find(({ state }) => state === 'draft')!;
  const search = { current_search: [['id', '=', sale.id]] as Domain };
  const form = await open_view(connection, 21, search);
  const lines = form.get_field_by_name('lines') as One2ManyField;
  lines.initialize(shown(form));
  await until(() => lines.getRecords().length, 'the lines');
  add_screen(form.group, form.view, { search });
  await until(() => !form.data.loading, 'the order');
  const member = lines.openFormView(lines.getRecords()[0]) as Screen;
  await until(() => member.active_record && member.actions.length, 'the form of a line');
  const dialog = await open_dialog(member);
  type(dialog, '555');
  expect(unsaved_in(form)).toEqual([dialog]);
  connection.logout(true);
  expect((await come_back('ana@example.com')).getScreen(21)).toBe(form);
  expect(await dialog.save_active_record()).toBeTruthy();
});

test('offers no "Save" for a form that can only be sent by a workflow step', async () => {
  const form = await open_view(connection, 24);
  form.get_field_by_name('comment')!.set_value('Typed', shown(form));
  ask_before_leaving(form, () => {});
  const [question] = connection.notifications.dialog_queue;
  expect(question!.message).toContain('You have unsaved changes. Discard them?');
  expect(question!.actions.map(({ name }) => name)).toEqual(['Discard', 'Cancel']);
});

test('the question before signing out names the records, and then the one that was not saved', async () => {
  const [sale] = server.world.db.all('sale');
  const order = await open_view(connection, 21, { current_search: [['id', '=', sale!.id]] });
  order.get_field_by_name('comment')!.set_value('Typed', shown(order));
  const customer = await open_view(connection, 11);
  type(customer, '555');
  sign_out(connection);
  const [question] = connection.notifications.dialog_queue;
  expect(question!.message).toContain(`<b>Sale: ${sale!.number}`);
  expect(question!.message).toContain('<b>Party: 555</b>');
  await question!.actions.find(({ name }) => name === 'Save')!.callback!();
  expect(sale!.comment).toBe('Typed');
  expect(messages()).toContain('Not saved: Party: 555');
  expect(connection.status).toBe(true);
});

test('who leaves a page that can not be saved, such as the dates of a report, is not told to save it', async () => {
  const page = await open_view(connection, 25);
  page.get_field_by_name('reason')!.set_value('March', shown(page));
  tell_left(page, () => {});
  expect(messages()).toEqual([]);
});

test('who leaves a form learns what is not saved, and not before a running save has ended', async () => {
  const [sale] = server.world.db.all('sale');
  const form = await open_view(connection, 21, { current_search: [['id', '=', sale!.id]] });
  const told = () => messages().filter(message => message.startsWith('Not saved yet'));
  tell_left(form, () => {})();
  expect(told()).toEqual([]);

  form.get_field_by_name('comment')!.set_value('Typed', shown(form));
  const back = vi.fn();
  tell_left(form, back);
  expect(told()).toEqual([`Not saved yet: Sale: ${sale!.number}`]);
  connection.notifications.snack_queue[0]!.runAction();
  expect(back).toHaveBeenCalledOnce();
  connection.notifications.start_anew();

  for (const error of ['Closed', undefined]) {
    const save = server.world.faults.hold(error ? { path: '/data/save', error } : '/data/save');
    const saving = form.default_save_action!.execute([shown(form)]);
    await save.ready;
    const take_back = tell_left(form, back);
    expect(told()).toEqual([]);
    save.release();
    await saving;
    expect(told()).toHaveLength(error ? 1 : 0);
    take_back();
    connection.notifications.start_anew();
  }
});
