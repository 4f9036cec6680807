import { expect, test } from 'vitest';
import type { Record } from '../records/record/record';
import type { ScreenGroup } from '../session/open-screens/screen-group';
import { holds_unsaved } from '../session/unsaved-work';
import type { UserContext } from '../session/user-context';
import { put_aside, take_up } from './begun';
import { connection, open_view, until, with_server } from './testing';

with_server();

const group = () => connection.main_screen_group as ScreenGroup;
async function begin(name: string) {
  const form = await open_view(connection, 11);
  await until(() => form.default_save_action, 'the button "Save"');
  form.get_field_by_name('name')!.set_value(name, form.active_record as Record);
  return form;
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

test('a second begun record does not take the place of the one that waits', async () => {
  const first = await begin('Castro Tools');
  put_aside(first);
  const second = await begin('Bianchi Market');
  expect([second === first, put_aside(second)]).toEqual([false, false]);
  expect(take_up(group(), 11)).toBe(first);
});

test('a begun record that was saved while it waited is not offered again', async () => {
  const form = await begin('Castro Tools');
  form.get_field_by_name('code')!.set_value('C-99', form.active_record as Record);
  const saving = form.save_active_record();
  put_aside(form);
  expect(await saving).toBeTruthy();
  expect(take_up(group(), 11)).toBeUndefined();
});
