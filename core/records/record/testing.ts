/*
 * Opens forms on sales of the development server, edits them as a user would, and reads the
 * server's own rows and the app's notifications, so that a test can compare what is shown with
 * what is stored.
 */
import { expect } from 'vitest';
import type { Screen } from '../../screens/screen/screen';
import { connection, open_view, server, until } from '../../screens/testing';
import type { Record } from './record';

// Helpers for tests that use the development server's sales.

export const sale_list = 20;
export const sale_form = 21;
export const sales = () => server.world.db.all('sale');
/**
 * The `!` only quiets the compiler: for an id that no sale has, this gives `undefined`.
 */
export const stored = (id: number) => sales().find(sale => sale.id === id)!;
/**
 * Notifications that are already leaving don't count.
 */
export const messages = () =>
  connection.notifications.snack_queue.filter(({ leaving }) => !leaving).map(({ message }) => message);
export const active = (screen: Screen) => screen.active_record as Record;

export async function new_sale(): Promise<Screen> {
  const form = await open_view(connection, sale_form, { current_search: [] });
  // A filled date is the sign that the defaults have arrived; only then is the party set.
  await until(() => active(form).get_value('date'), 'the defaults');
  form.get_field_by_name('party')!.set_value({ id: 1, rec_name: 'Customer' }, active(form));
  return form;
}
export async function open_sale(id: number): Promise<Screen> {
  const form = await open_view(connection, sale_form, { current_search: [['id', '=', id]] });
  expect(active(form).id).toBe(id);
  return form;
}
/**
 * Takes the first match, so two calls can give the same sale.
 */
export const a_draft = () => sales().find(sale => sale.state === 'draft')!;

/** Types a value as the field's widget does. */
export function type(form: Screen, name: string, value: unknown, record = active(form)) {
  const field = form.get_field_by_name(name)!;
  field.set_value(value, record);
  field.custom_on_change({ value, record });
}
