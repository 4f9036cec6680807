import { expect, test } from 'vitest';
import { new_connection, snack_texts } from '../session/testing';
import type { FormScreen } from './form';
import { PublicScreen } from './public';
import type { SpreadsheetScreen } from './spreadsheet';
import { connection, open_view, server, settled, until, with_server } from './testing';

with_server();
const asked = (path: string) => server.world.requests.filter(request => request.path === path).length;

test('opens a record of another model in the way that the server chooses', async () => {
  const screen = await open_view(connection, 81);
  const links: string[] = [];
  connection.linkOpener = (url: string) => void links.push(url);

  await Promise.all([screen.resolve_reference_target('party'), screen.resolve_reference_target('party')]);
  const opened = (await screen.open_record_reference('party', '2x')) as FormScreen;
  expect(asked('/data/reference_go_resolve')).toBe(1);
  await settled(opened);
  expect([opened.modal, opened.active_record && opened.active_record.id]).toEqual([true, 2]);

  expect(await screen.open_record_reference('country', 1)).toMatch(/country\/1$/);
  expect(links).toHaveLength(1);
  expect(await screen.open_record_reference('country', 999)).toBe(false);
  expect(await screen.open_record_reference('unheard_of', 1)).toBe(false);
  for (const id of [0, -3, 'x']) expect(await screen.open_record_reference('party', id)).toBe(false);
  expect(snack_texts(connection)).toEqual([
    'This record is gone already',
    'This record cannot be opened from here.',
  ]);
});

test('asks again how to open a record when the response was lost', async () => {
  const screen = await open_view(connection, 81);
  server.world.faults.add({ path: '/data/reference_go_resolve', drop: 'before', times: 1 });
  expect((await screen.resolve_reference_target('party')).mode).toBe('none');
  expect((await screen.resolve_reference_target('party')).mode).toBe('modal');
});

test.each([{}, { mode: '' }, null])('a model for which the server answers %j has no form', async body => {
  const screen = await open_view(connection, 81);
  server.world.faults.add({ path: '/data/reference_go_resolve', body });
  for (const _try of [1, 2]) expect((await screen.resolve_reference_target('party')).mode).toBe('none');
  expect(asked('/data/reference_go_resolve')).toBe(1);
});

test('a public view opens without signing in', async () => {
  const stranger = new_connection(server.url);
  const page = new PublicScreen('5b1f3c6e-7a52-4f0e-9d0b-2f6f1f1a9c11', stranger);
  page.readonly = true;
  await until(() => page.screen, 'the shared view');
  const screen = page.screen as SpreadsheetScreen;
  await until(() => screen.data.records.length, 'its records');
  expect(screen.readonly).toBe(true);
  expect(screen.data.records[0].get_value('name')).toBeTruthy();
  expect(stranger.status).toBeFalsy();

  const unknown = new PublicScreen('../data/get', stranger);
  await until(() => unknown.error);
  expect(unknown.error).toBe('No screen found');
});
