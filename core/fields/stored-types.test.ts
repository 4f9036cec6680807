/*
 * Runs special field types against a test server and checks what ends up in the record and in the
 * server's data after edits, uploads and saves. The upload tests hold or delay single server
 * answers to force a particular order between an upload and a save or a discard, then let them go.
 * Since a save can replace the screen's active record, code that runs after one reads
 * screen.active_record again instead of relying on the former record.
 */
import { expect, test, vi } from 'vitest';
import type { Record } from '../records/record/record';
import { connection, open_view, server, until, with_server } from '../screens/testing';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { ask_before_leaving } from '../session/unsaved-work';
import type { AttachmentsField } from './attachments-field';
import type { DynamicOne2Many } from './dynamic-one2many';
import type { Field } from './field/field';
import type { ReferenceField } from './reference';

type Json = any;

/**
 * Node has no FileReader, so this one covers what the uploads need. As in browsers, the result is
 * filled in before onload runs.
 */
class Reader {
  result = '';
  onload = () => {};
  async readAsDataURL(file: Blob) {
    this.result = `data:text/plain;base64,${Buffer.from(await file.text()).toString('base64')}`;
    this.onload();
  }
}
vi.stubGlobal('FileReader', Reader);
with_server();

/**
 * Each call makes a new screen group, so that opening the view a second time does not reuse the
 * group of the first screen.
 */
const open = (id = 1) => {
  const search = { current_search: [['id', '=', id]] } as Json;
  return open_view(connection, 81, search, {}, new ScreenGroup(connection));
};
const picked = (name: string) => Object.assign(new Blob([name], { type: 'text/plain' }), { name });

// A string in the second column must equal the shown text, and a pattern must match it. For
// "references" the pattern forbids commas, so the raw value "party,3" would fail where a single
// name passes.
test.each<[name: string, text: RegExp | string, edit: (field: Json, record: Record) => unknown]>([
  [
    'reference',
    'Party - Bianchi Market',
    async (field: ReferenceField, record) => {
      // The models are loaded first so that find_option has options to search.
      await field.loadAvailableModels();
      field.set_model(field.find_option('party'), record);
      const rows = await field.getRecords(record);
      field.set_record(
        rows.find(row => row.rec_name!.includes('Bianchi')),
        record,
      );
    },
  ],
  ['references', /^[^,]+$/, (field: Field, record) => field.set_value(['party,3'], record)],
  ['measures', 'width:7;', (field: Field, record) => field.set_value({ width: 7 }, record)],
  ['extra_1', 'Yes', (field: Field, record) => field.set_value('Yes', record)],
  ['tags', /\w/, (field: Field, record) => field.set_value([{ id: 2, rec_name: 'x' }], record)],
  [
    'files',
    'terms.txt, a.txt, b.txt',
    (field: AttachmentsField, record) => field.upload_files(record, [picked('a.txt'), picked('b.txt')]),
  ],
])('%s is edited, saved and read back', async (name, text, edit) => {
  let screen = await open();
  await until(() => screen.get_field_by_name(name), 'the field, which may be an extra one');
  await edit(screen.get_field_by_name(name), screen.active_record as Record);
  expect(await screen.save_active_record()).toBeTruthy();
  // Opened again, so that the text comes from the stored data and not from the edited record.
  screen = await open();
  await until(() => screen.get_field_by_name(name), 'the field');
  const field = screen.get_field_by_name(name)!;
  if (field.type === 'reference') await (field as ReferenceField).loadAvailableModels();
  const shown = () => field.get_string_value(screen.active_record as Record);
  if (typeof text === 'string') expect(shown()).toBe(text);
  else expect(shown()).toMatch(text);
});

test('adds the extra fields that the server describes for a single record', async () => {
  const screen = await open();
  const field = screen.get_field_by_name('extra') as DynamicOne2Many;
  await until(() => field.childs.length === 1, 'one field for the first record');
  expect(screen.fields).toContain(field.childs[0]);
});

test('the extra fields of a record that is shown already have their rules and their own labels', async () => {
  // Held before the view is opened, so that the record is on screen before its extra fields
  // arrive.
  const answer = server.world.faults.hold('/view/extended_fields');
  const screen = await open(2);
  const record = screen.active_record as Record;
  expect(screen.get_field_by_name('name')!.is_readonly(record)).toBe(false);
  await answer.ready;
  const style = record.conditional_styles.whole;
  answer.release();
  await until(() => screen.get_field_by_name('extra_2'), 'the extra fields');
  // Another object would ask the server for the style again.
  expect(record.conditional_styles.whole).toBe(style);
  expect(screen.get_field_by_name('extra_2_label')!.description).toMatch(/filled in$/);
  screen.get_field_by_name('extra_1')!.set_value('Yes', record);
  // "extra_2" is still empty and required, so the save is refused.
  expect(await screen.save_active_record()).toBe(false);
  expect(record._errors).toEqual({ extra_2: 'required' });
});

test('a save waits for files that are still uploading', async () => {
  const screen = await open();
  const record = screen.active_record as Record;
  const files = screen.get_field_by_name('files') as AttachmentsField;
  const before = files.get_files(record).length;
  // The delay keeps the upload running when the save starts; the test awaits the upload only after
  // the save is done.
  server.world.faults.add({ path: '/attachment/field_upload', delay: 80, times: 1 });
  const upload = files.upload_files(record, [picked('late.txt')]);
  screen.get_field_by_name('name')!.set_value('With a file', record);
  expect(await screen.save_active_record()).toBeTruthy();
  const [{ id }] = await upload;
  expect(server.world.db.get('specimen', 1)!.files).toHaveLength(before + 1);

  // The file belongs to the saved record now, so only the next save may remove it.
  files.remove_file(screen.active_record as Record, id);
  expect(server.world.requests.filter(({ method }) => method === 'DELETE')).toEqual([]);
});

test('a file that finishes uploading after a save is added to the saved record', async () => {
  const screen = await open();
  const record = screen.active_record as Record;
  const files = screen.get_field_by_name('files') as AttachmentsField;
  screen.get_field_by_name('name')!.set_value('Without it', record);
  const held = server.world.faults.hold('/data/save');
  const save = screen.save_active_record();
  // The save request is already under way here, so the upload that starts next cannot be part of
  // it.
  await held.ready;
  const sending = server.world.faults.hold('/attachment/field_upload');
  const upload = files.upload_files(record, [picked('late.txt')]);
  await sending.ready;
  held.release();
  await save;
  expect(screen.active_record).not.toBe(record);
  sending.release();
  const [{ id }] = await upload;
  // The upload was started with the former record, but its file must turn up in the one that
  // replaced it.
  const saved = screen.active_record as Record;
  expect(files.get_files(saved).map(file => file.id)).toContain(id);
  expect(saved._changed.files).toBe(true);
  // This file was added after the save and is not part of the stored record, so removing it
  // deletes it from the server without another save, unlike a file that was saved.
  files.remove_file(saved, id);
  await until(() => server.world.requests.some(({ method }) => method === 'DELETE'), 'the file to go');
});

test('the next save waits for a file that was added during the former one', async () => {
  const screen = await open();
  const record = screen.active_record as Record;
  const files = screen.get_field_by_name('files') as AttachmentsField;
  const before = files.get_files(record).length;
  screen.get_field_by_name('name')!.set_value('Without it', record);
  const save = server.world.faults.hold('/data/save');
  const saving = screen.save_active_record();
  await save.ready;
  const sending = server.world.faults.hold('/attachment/field_upload');
  void files.upload_files(record, [picked('late.txt')]);
  save.release();
  await saving;
  // Not awaited yet: the save has to wait for the held upload, so awaiting it before the release
  // would never end.
  const next = screen.default_save_action!.execute();
  await sending.ready;
  sending.release();
  expect(await next).toBeTruthy();
  expect(server.world.db.get('specimen', 1)!.files).toHaveLength(before + 1);
});

test.each([
  ['stored', {}],
  ['refused', { status: 400 }],
])(
  'a file whose record was discarded during the upload is not added when the record is opened again: %s',
  async (_how, fault) => {
    const screen = await open();
    const files = screen.get_field_by_name('files') as AttachmentsField;
    screen.get_field_by_name('name')!.set_value('Given up', screen.active_record as Record);
    // With status 400 the held answer is a refusal; a failed upload must not reappear either.
    const answer = server.world.faults.hold({ path: '/attachment/field_upload', ...fault });
    const upload = files.upload_files(screen.active_record as Record, [picked('late.txt')]);
    await answer.ready;
    ask_before_leaving(screen, () => {});
    const [question] = connection.notifications.dialog_queue;
    await question!.actions.find(({ name }) => name === 'Discard')!.callback!();
    // The search loads the record again while the upload is still open; the late answer must then
    // leave it unchanged.
    await screen.do_search(screen.search_state);
    answer.release();
    await upload;
    expect([screen.is_dirty, files.get_uploads(screen.active_record as Record)]).toEqual([false, []]);
  },
);
