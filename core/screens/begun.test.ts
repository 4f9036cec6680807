/*
 * Tests how a form with an unsaved new record waits while its view is needed for another record,
 * and how it is offered again. `begin` leaves such a form open in view 11. `put_aside` and
 * `take_up` then move the whole form out of the screen group and back, and `press` answers the
 * newest question in the dialog queue. Faults of the test server make saves slow, refused or
 * unanswered.
 */
import { expect, test, vi } from 'vitest';
import type { Record } from '../records/record/record';
import type { ScreenGroup } from '../session/open-screens/screen-group';
import { holds_unsaved, sign_out } from '../session/unsaved-work';
import type { UserContext } from '../session/user-context';
import { ask_about_begun, put_aside, take_up } from './begun';
import { connection, open_view, server, until, with_server } from './testing';

with_server();

const group = () => connection.main_screen_group as ScreenGroup;
async function begin(name: string, code?: string) {
  const form = await open_view(connection, 11);
  const record = form.active_record as Record;
  await until(
    () => form.default_save_action && !record.awaits_defaults,
    'the button "Save" and the defaults',
  );
  // Without `code`, the spread adds no key at all, so the record is not given an empty code.
  record.set_values({ name, ...(code && { code }) });
  return form;
}

async function press(name: string) {
  const question = connection.notifications.dialog_queue.at(-1);
  // A button that the question does not offer makes this line throw, so pressing also checks that
  // the button is there.
  await question!.callbackWrapper(question!.actions.find(each => each.name === name)!.callback);
}

test('a begun record waits in its whole form, for its own company', async () => {
  const form = await begin('Castro Tools');
  const context = connection.user_context as UserContext;
  const { portal_company } = context;
  expect(put_aside(form)).toBe(true);
  expect([group().getScreen(11), holds_unsaved(connection)]).toEqual([undefined, true]);
  context.portal_company = 2;
  expect(take_up(group(), 11)).toBeUndefined();
  context.portal_company = portal_company;
  expect(take_up(group(), 11)).toBe(form);
  expect(group().getScreen(11)).toBe(form);
});

test('begun records are offered one after the other, first the one that has waited longest', async () => {
  const first = await begin('Castro Tools');
  put_aside(first);
  const second = await begin('Bianchi Market');
  put_aside(second);
  expect(take_up(group(), 11)).toBe(first);
  // `take_up` removed the first form from `begun`, so this adds it behind the second. The forms
  // then come back as second, first, nothing.
  put_aside(first);
  expect(take_up(group(), 11)).toBe(second);
  expect(take_up(group(), 11)).toBe(first);
  expect(take_up(group(), 11)).toBeUndefined();
});

test('a begun record that was saved while it waited is not offered again', async () => {
  const form = await begin('Castro Tools');
  form.get_field_by_name('code')!.set_value('C-99', form.active_record as Record);
  const saving = form.save_active_record();
  // The form starts to wait while its save is still running. Once that is done, `take_up` finds no
  // unsaved changes in it, drops it and looks for the next one.
  put_aside(form);
  expect(await saving).toBeTruthy();
  expect(take_up(group(), 11)).toBeUndefined();
});

test('"New" during a slow save begins another record without a question', async () => {
  const form = await begin('Castro Tools', 'C-99');
  const begin_another = vi.fn();
  const save = server.world.faults.hold('/data/save');
  const saving = form.save_active_record();
  await save.ready;
  ask_about_begun(form, { begin_another });
  expect([connection.notifications.dialog_queue, begin_another.mock.calls.length]).toEqual([[], 1]);
  save.release();
  expect(await saving).toBeTruthy();
});

test('a begun record that the server refuses can wait', async () => {
  const form = await begin('Castro Tools', 'C-99');
  const begin_another = vi.fn();
  server.world.faults.add({ path: '/data/save', status: 400 });
  ask_about_begun(form, { begin_another });
  // The refused save leads to the question once more, this time with "Later" in place of "Save &
  // new".
  await press('Save & new');
  await press('Later');
  expect([begin_another.mock.calls.length, take_up(group(), 11)]).toEqual([1, form]);
});

test('after a lost answer, "Save & new" asks only whether the server has the record', async () => {
  const form = await begin('Castro Tools', 'C-99');
  server.world.faults.add({ path: '/data/save', drop: 'after', times: 1 });
  await form.save_active_record();
  ask_about_begun(form, { begin_another: vi.fn() });
  await press('Save & new');
  // The failed save has asked a question of its own, so the one about the begun record must not be
  // added to the queue.
  expect(connection.notifications.dialog_queue.map(({ message }) => message)).toEqual([
    expect.stringContaining('Is it this one?'),
  ]);
  await press("Yes, that's it");
  await until(() => !holds_unsaved(connection), 'the record of the server');
  expect(server.world.db.all('party').filter(({ code }) => code === 'C-99')).toHaveLength(1);
});

test('the question before signing out names each begun record', async () => {
  // One record waits and the other is still open in its form. Both have the same name, so the
  // message must list it twice.
  put_aside(await begin('Castro Tools'));
  await begin('Castro Tools');
  sign_out(connection);
  const [question] = connection.notifications.dialog_queue;
  expect(question!.message.match(/Party: Castro Tools/g)).toHaveLength(2);
});
