/*
 * Tests binary fields, attachment fields, and the comments and files on a record, from picking
 * content to what the server stores. Most tests drive a form that is opened before each test, and
 * they share `form`, `record` and `downloads`. They add faults to the test server to drop, hold
 * back or replace a response, then compare the database and the messages with what the user should
 * see. The others use `sketch`, which builds a small screen from field definitions and takes its
 * answers from a function. Tests of lost responses first let a request fail, then repeat the same
 * action and count the stored copies.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { unsent_files } from '../offline/unsent-files';
import { Action } from '../records/action/action';
import type { BinaryValue } from '../records/holders/binary-value';
import { before_save } from '../records/record/before-save';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import { connection, open_view, server, until, with_server } from '../screens/testing';
import { ScreenGroup } from '../session/open-screens/screen-group';
import { succeeded } from '../session/requests/answers';
import { NodeFileReader, snack_texts } from '../session/testing';
import { AttachmentsHandler } from './attachments';
import type { AttachmentsField } from './attachments-field';
import type { BinaryField } from './binary';
import { sketch } from './testing';

type Json = any;

/**
 * Encodes the text's UTF-8 bytes, so "hello" becomes `data:text/plain;base64,aGVsbG8=`. Tests use
 * it for both the input and the expected download, so a changed type or content shows up as a
 * difference.
 */
const data_url = (text: string, type = 'text/plain') =>
  `data:${type};base64,${Buffer.from(text).toString('base64')}`;
/** A file in the format of the phone's pickers. */
const picked = (name: string, text = 'hello', type = 'text/plain') => ({
  name,
  type,
  size: text.length,
  data: { readed: true, data: data_url(text, type) },
});
/**
 * The second shape of picked content: `data` is the bare base64 text without a `data:` prefix, and
 * `readed` stands beside it, not inside it. Its download must equal that of the wrapped shape.
 */
const base64 = { ...picked('notes.txt'), readed: true, data: Buffer.from('hello').toString('base64') };

// Set once for all tests here. The test of an unreadable file relies on this class being the
// global reader, because it replaces a method on its prototype.
vi.stubGlobal('FileReader', NodeFileReader);

let form: Screen;
let record: Record;
let downloads: [url: string, name: string][];
with_server();
beforeEach(async () => {
  // The search narrows the view to record 1, so `active_record` is the row that the tests look up
  // in the database as specimen 1.
  form = await open_view(connection, 81, { current_search: [['id', '=', 1]] });
  record = form.active_record as Record;
  downloads = [];
  // Collects the downloads instead of saving them. The handler belongs to this one form, so a test
  // that opens another form must set it again.
  form.set_file_handler((_id, url, name) => downloads.push([url!, name!]));
});

test.each([
  ['file', picked('notes.txt')],
  ['picture', picked('notes.txt')],
  ['file', base64],
])('a picked %s can be saved, downloaded and removed', async (name, content) => {
  const field = form.get_field_by_name(name) as BinaryField;
  field.set_value(content, record);
  expect(await form.save_active_record()).toBeTruthy();

  // Opens the record again in a screen group of its own, so that the checks below read a newly
  // opened record and not the one that still holds the picked content.
  form = await open_view(
    connection,
    81,
    { current_search: [['id', '=', 1]] },
    {},
    new ScreenGroup(connection),
  );
  record = form.active_record as Record;
  form.set_file_handler((_id, url, file_name) => downloads.push([url!, file_name!]));
  const stored = form.get_field_by_name(name) as BinaryField;
  expect([stored.has_value(record), stored.get_string_value(record)]).toEqual([true, 'notes.txt']);
  await stored.download_content(record);
  expect(downloads).toEqual([[data_url('hello'), 'notes.txt']]);

  stored.set_value(false, record);
  expect(stored.has_value(record)).toBe(false);
  expect(await form.save_active_record()).toBeTruthy();
  // Only the `file` case checks `file_name`. For `picture`, both sides of the second comparison
  // are `false`, so just the content is compared with null.
  const { [name]: left, file_name } = server.world.db.get('specimen', 1)!;
  expect([left, name === 'file' && file_name]).toEqual([null, name === 'file' && null]);
});

test('a save does not wait for a file that was removed while it was being read', async () => {
  const field = form.get_field_by_name('file') as BinaryField;
  // The promise never settles, so the value stays in the state of being read. A save that kept
  // waiting for it would hang until the test times out.
  const read_for_ever = () => (field.get_value(record) as BinaryValue).take(() => new Promise(() => {}));
  read_for_ever();
  const waiting = before_save(record);
  field.choose(false, record);
  expect(await waiting).toBe(true);

  // The same removal, but now it happens before the save starts. Above, the save was already
  // waiting when the file was removed.
  read_for_ever();
  field.choose(false, record);
  expect(await form.save_active_record()).toBeTruthy();
});

test('a file that can not be read, such as one in a cloud folder, does not block saves for ever', async () => {
  // Fakes only the two timer functions, so that the time limit for reading can pass at once while
  // everything else keeps its real clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    // The reader starts but reports neither a result nor an error, so only a time limit can end
    // the wait.
    vi.spyOn(NodeFileReader.prototype, 'readAsDataURL').mockImplementation(async () => {});
    const field = form.get_field_by_name('file') as BinaryField;
    // A `Blob` holds no data URL yet, unlike the other picked files, so its content has to come
    // from the reader.
    field.set_value({ ...picked('notes.txt'), data: new Blob(['hello']) }, record);
    const saving = form.save_active_record();
    // The save must still be pending here, so it is awaited only after the clock has moved.
    // Awaiting it first would block the test, as nothing else advances the fake timers.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(snack_texts(connection).join()).toContain('The file could not be read');
    expect(await saving).toBe(false);
  } finally {
    vi.useRealTimers();
    vi.restoreAllMocks();
  }
  // The failed read stops one save only. With the reader and timers restored, the next save goes
  // through.
  expect(await form.save_active_record()).toBeTruthy();
});

test.each(['batch_update', 'classmethod', 'custom_method', 'send_email'])(
  'an action that sends the whole form waits for a file that is still being read: %s',
  async type => {
    const holder = (form.get_field_by_name('file') as BinaryField).get_value(record) as BinaryValue;
    // Reading takes 50 ms of real time, and the action starts before that has passed. The file's
    // content can only be in the request if the action waited for it.
    holder.take(async () => {
      await new Promise(resolve => setTimeout(resolve, 50));
      return { name: 'notes.txt', data: data_url('hello') };
    });
    const definition = { id: 901, name: 'import', type, key_fields: 'file', custom_method_op: 'POST' };
    const action = new Action({ ...definition, batch_records_field: form.fields[0]!.id } as Json, form);
    // The action is the form's only button, its "Save".
    Object.defineProperty(form, 'default_save_action', { value: action });
    const dispatch = vi.spyOn(connection, 'dispatch');
    await action.execute([record], false, true);
    // The second argument of `dispatch` is the path. The calls also include other requests, so the
    // first one to an action is picked out.
    const sent = dispatch.mock.calls.find(([, path]) => path.startsWith('/actions/'));
    expect(JSON.stringify(sent)).toContain(data_url('hello'));
  },
);

test('a failed download saves no file and tells the user', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const field = form.get_field_by_name('file') as BinaryField;
  field.set_value(picked('notes.txt'), record);
  await form.save_active_record();
  // Takes the active record anew after the save, because the download below needs the form's
  // current record.
  record = form.active_record as Record;
  server.world.faults.add({ path: '/field/binary_value', drop: true, times: 1 } as Json);
  await field.download_content(record);
  expect(downloads).toEqual([]);
  // Messages that are already fading out are left out. The progress message may still be in the
  // queue at this point, and it only counts if it's still shown.
  const texts = connection.notifications.snack_queue
    .filter(snack => !snack.leaving)
    .map(snack => snack.message);
  expect(texts).toContain('No se pudo descargar el archivo.');
  expect(texts).not.toContain('Descarga en curso...');
  expect(texts).not.toContain('Descarga Completa');
});

test('downloads an attached JSON file, but takes JSON for a missing file where servers say so by it', async () => {
  const invoice = { number: 7 };
  server.world.faults.add({ path: '/attachment/*', body: invoice });
  server.world.faults.add({ path: '/field/binary_value', body: invoice });
  // The two requests get the same JSON body. For an attachment it is the file's content, so it is
  // downloaded as `application/json`. For a binary field's value it means that there is no file,
  // so the result is `false`.
  await form.attachment_handler.download_attachment(1, 'invoice.json');
  expect(downloads).toEqual([[data_url(JSON.stringify(invoice), 'application/json'), 'invoice.json']]);
  expect(await (form.get_field_by_name('file') as BinaryField).get_binary_value(record)).toBe(false);
});

test('refuses files of a type or size that the server does not allow', () => {
  // The size is compared in bytes, while the message uses the figure in MB. "hello" has 5
  // characters and fits, so `a.txt` is refused for its type alone. "too long" has 8, so `a.png`
  // has the right type but is refused for its size.
  const user_context = { allowed_file_types: ['image/png'], max_file_size: 5, max_file_size_mb: 2 };
  const { screen, record: row, field, snacks } = sketch([{ name: 'it', type: 'binary' }], { it: 'old.png' });
  Object.assign(screen.connection, { user_context });
  expect(field('it').set_value(picked('a.txt'), row)).toBe(false);
  expect(field('it').set_value(picked('a.png', 'too long', 'image/png'), row)).toBe(false);
  expect(snacks).toEqual(['File type not allowed', 'Max file size is 2 MB']);
  // A refused file must leave the earlier value as it was.
  expect(field<BinaryField>('it').get_value(row).available_value).toBe('old.png');
  // Cameras say "image/jpg" where servers say "image/jpeg".
  Object.assign(user_context, { allowed_file_types: ['image/jpeg'] });
  expect(field<BinaryField>('it').validate_value(picked('a.jpg', 'x', 'image/jpg'))).toBe(true);
});

test('a file picked in the form of a row is still there in the list', async () => {
  const { record: row, field } = sketch([{ name: 'it', type: 'binary' }], { it: null });
  field('it').set_value(picked('a.txt'), row);
  await until(() => field('it').has_value(row), 'the file');
  // The values that the row's form hands over become the values of a new record, as happens when
  // the list takes over an edited row. The name must survive this, and a second handover must give
  // the same result.
  const sent = row.get_all_values().it;
  const { record: listed, field: column } = sketch([{ name: 'it', type: 'binary' }], { it: sent });
  expect(column('it').get_string_value(listed)).toBe('a.txt');
  expect(listed.get_all_values().it).toEqual(sent);
});

test('accepts the files that the upload rules allow, and keeps the others when one upload fails', async () => {
  // The answers are used in order: the upload of `a.pdf` gets the first and succeeds, and `b.PDF`
  // gets the error.
  const answers: Json[] = [{ attachments: [{ id: 8, rec_name: 'a.pdf' }] }, { error: 'retry' }];
  // 0.00001 MB is about 10 bytes, so 99 characters are too many and 5 are fine. The ending is
  // compared without regard to case. The file on the record counts towards the limit: `old.pdf`,
  // `a.pdf` and `b.PDF` make 3, so `e.pdf` is refused. Files refused for another reason take up no
  // place.
  const upload_rules = { accept: ['.PDF'], max_file_size: '0.00001', max_files: 3 };
  const {
    record: row,
    field,
    snacks,
    requests,
  } = sketch(
    [{ name: 'it', type: 'attachments', upload_rules }],
    { it: [1], 'it.': [{ id: 1, rec_name: 'old.pdf' }] },
    {},
    () => answers.shift(),
  );
  const files = field<AttachmentsField>('it');
  const given = ['a.pdf', 'b.PDF', 'c.png', 'd'].map(name => picked(name, 'x'));
  await files.upload_files(row, [
    picked('large.pdf', 'x'.repeat(99)),
    picked('empty.pdf', ''),
    ...given,
    picked('e.pdf'),
  ]);
  expect(snacks).toEqual([
    '"large.pdf" is larger than 0.00001 MB.',
    '"empty.pdf" is empty.',
    '"c.png": only pdf files are accepted.',
    '"d": only pdf files are accepted.',
    'This field accepts at most 3 files.',
  ]);
  // The failed upload isn't part of the value, but stays in the list of uploads with its error, so
  // the user can still see it.
  expect(files.get_string_value(row)).toBe('old.pdf, a.pdf');
  expect(files.get_uploads(row).map(({ name, status }) => [name, status])).toEqual([['b.PDF', 'error']]);

  // File 1 was on the record from the start, so removing it only changes the value. File 8 was
  // uploaded here, so the server is told to delete it. The slice skips the two upload requests.
  files.remove_file(row, 1);
  files.remove_file(row, 8);
  expect(requests.slice(2).map(([path]) => path)).toEqual(['DELETE /attachment/field_upload/8']);
  expect(row.get_value('it')).toEqual([]);
});

test('uploads many photos a few at a time', async () => {
  let under_way = 0;
  let most = 0;
  // Counts the requests that overlap. The short wait keeps each one open while others start;
  // without it each would end before the next begins, and the highest count would be 1.
  const answer = async () => {
    most = Math.max(most, ++under_way);
    await new Promise(resolve => setTimeout(resolve, 1));
    under_way--;
    return { attachments: [{ id: 8, rec_name: 'a.png' }] };
  };
  const { record: row, field } = sketch([{ name: 'it', type: 'attachments' }], {}, {}, answer);
  const photos = Array.from({ length: 20 }, (_, at) => picked(`${at}.png`, 'x'));
  expect(await field<AttachmentsField>('it').upload_files(row, photos)).toHaveLength(20);
  expect(most).toBeLessThan(6);
});

test('adds comments and files to saved records only, and counts them', async () => {
  const field = form.get_field_by_name('name')!;
  const group = form.group as Json;
  group.note_capture_handler = { open: vi.fn() };
  expect(field.get_context_menu_options(record).map(({ label }) => label)).toEqual([
    'Attachments',
    'New Attachment',
    'Comments',
    'New comment',
  ]);
  field.open_new_note(record);
  expect(group.note_capture_handler.open).toHaveBeenCalledWith(field, record);

  expect(await field.add_note(record, { body: 'Looks odd' })).toEqual({ ok: true, error: null });
  // `add_attachments` is given the data URL itself here, so the pickers' wrapper is removed first.
  const files = [picked('a.png', 'png', 'image/png'), picked('b.pdf', 'pdf', 'application/pdf')].map(
    file => ({
      ...file,
      data: file.data.data,
    }),
  );
  expect(await field.add_attachments(record, files)).toHaveLength(1);
  expect(snack_texts(connection)).toContain('Only image files are allowed. Invalid files: b.pdf');
  await record.get_resources_count();
  await until(() => field.get_attachments_count(record) === 1, 'the count');
  expect(field.get_notes_count(record)).toBe(1);

  // A negative id marks a record that isn't saved yet, so there is nothing to attach the files to.
  record.id = -1;
  expect(await field.add_attachments(record, files)).toEqual([]);
  expect(snack_texts(connection)).toContain('Save the record before adding attachments');
});

test('says that a comment or file may have been stored when the response is lost', async () => {
  const field = form.get_field_by_name('name')!;
  const stored = () => server.world.db.all('note').length;
  const before = stored();
  // With `after`, the server stores the comment and only the response is lost. The count therefore
  // rises by 1 although the call reports a failure.
  server.world.faults.add({ path: '/record/comments', drop: 'after', times: 1 });
  const note = await field.add_note(record, { body: 'Looks odd' });
  expect(note).toEqual({ ok: false, error: expect.stringMatching(/may have done this/) });
  expect(stored()).toBe(before + 1);
  // A response that does arrive leaves no doubt, so its own error text is passed on unchanged.
  server.world.faults.add({ path: '/record/comments', status: 400, error: 'Not yours', times: 1 });
  expect(await field.add_note(record, { body: 'Odd' })).toEqual({ ok: false, error: 'Not yours' });

  server.world.faults.add({ path: '/attachment/add/*', drop: 'after', times: 1 });
  const photo = { name: 'a.png', type: 'image/png', data: data_url('png', 'image/png') } as Json;
  expect(await field.add_attachments(record, [photo])).toEqual([{ error: 'retry' }]);
  expect(snack_texts(connection)).toEqual([expect.stringMatching(/may have done this/)]);
});

test.each([
  [{ drop: 'before' }, '', 1],
  [{ html: '<h1>Sign in to our network</h1>' }, '', 1],
  [{ drop: 'after' }, "Yes, that's it", 1],
  [{ drop: 'after' }, 'No, send it', 2],
] as const)(
  'after a lost response, sends a comment again only if the record lacks it: %j, "%s"',
  async (fault, choice, copies) => {
    // The columns are the fault, the button to press, and the copies stored in the end. If the
    // request never arrived, or a network's sign-in page answered it, the record lacks the
    // comment, so it is sent again without a question. If it was stored, the user decides: "Yes"
    // keeps 1 copy and "No" makes 2.
    const field = form.get_field_by_name('name')!;
    const add = async () => (await field.add_note(record, { body: 'Looks odd' })).ok;
    const before = server.world.db.all('note').length;
    server.world.faults.add({ path: '/record/comments', ...fault, times: 1 });
    expect(await add()).toBe(false);
    // Not awaited yet, because the call can't finish until its question is answered.
    const again = add();
    if (choice) await choose(choice);
    expect([await again, server.world.db.all('note').length]).toEqual([true, before + copies]);
    await until(() => field.get_notes_count(record) === copies, 'the count');
  },
);

async function choose(choice: string) {
  const { dialog_queue } = connection.notifications;
  await until(() => dialog_queue.length, 'the question');
  // Goes through a copy of the queue, because a callback can remove its dialog while the loop
  // runs.
  for (const dialog of [...dialog_queue]) {
    const button = dialog.actions.find(({ name }) => name === choice)!;
    await dialog.callbackWrapper(button.callback);
  }
}

test('closing the question about a lost comment sends nothing, and the next attempt asks again', async () => {
  const add = async () => (await form.get_field_by_name('name')!.add_note(record, { body: 'Rings' })).ok;
  const before = server.world.db.all('note').length;
  server.world.faults.add({ path: '/record/comments', drop: 'after', times: 1 });
  expect(await add()).toBe(false);
  // The first round closes the question and the second answers it. The count stays at one more in
  // both, so closing neither sends the comment nor settles the doubt.
  for (const is_answered of [false, true]) {
    const again = add();
    const { notifications } = connection;
    await until(() => notifications.dialog_queue.length, 'the question');
    if (is_answered) await choose("Yes, that's it");
    else notifications.clearDialogs();
    expect([await again, server.world.db.all('note').length]).toEqual([is_answered, before + 1]);
  }
});

test('tells a lost photo from another one with the same name, or shows it to the user and asks', async () => {
  const field = form.get_field_by_name('name')!;
  const { faults, db } = server.world;
  const add = async (content: string) => {
    const photo = { name: 'a.png', type: 'image/png', data: data_url(content, 'image/png') } as Json;
    return succeeded((await field.add_attachments(record, [photo]))[0]);
  };
  const before = db.all('attachment').length;
  const count = () => db.all('attachment').length - before;
  // "first" is stored but its response is lost. "the second" has the same name and other content,
  // so it is uploaded, which makes 2. Adding "first" again finds the stored copy and succeeds
  // without an upload, so it stays at 2.
  faults.add({ path: '/attachment/add/*', drop: 'after', times: 1 });
  expect(await add('first')).toBe(false);
  expect([await add('the second'), count()]).toEqual([true, 2]);
  expect([await add('first'), count()]).toEqual([true, 2]);

  faults.add({ path: '/attachment/add/*', drop: 'after', times: 1 });
  expect(await add('third')).toBe(false);
  // This listing has a file of the same name but nothing to compare its content with, so the user
  // is asked. The third photo is already stored, so "Yes" leaves the count at 3.
  faults.add({ path: '/attachment/list/*', body: [{ id: 1, name: 'a.png' }], times: 1 });
  const again = add('third');
  const { dialog_queue } = connection.notifications;
  await until(() => dialog_queue.length, 'the question');
  expect(dialog_queue[0]!.message).toMatch(/a\.png.*Text line.*<img src="data:image\/png/);
  await choose("Yes, that's it");
  expect([await again, count()]).toEqual([true, 3]);
});

const a_photo = { name: 'a.png', type: 'image/png', data: data_url('png', 'image/png') } as Json;

test('does not upload a photo twice when its response was lost, even after an attempt offline', async () => {
  const field = form.get_field_by_name('name')!;
  const { faults, db } = server.world;
  const photo = { name: 'a.png', type: 'image/png', data: data_url('png', 'image/png') } as Json;
  const before = db.all('attachment').length;
  faults.add({ path: '/attachment/add/*', drop: 'after', times: 1 });
  await field.add_attachments(record, [photo]);
  connection.setOfflineMode(true);
  faults.add({ path: '*', drop: 'before' });
  expect(await field.add_attachments(record, [photo])).toEqual([{ error: 'retry' }]);
  await form.attachment_handler.put_aside(photo, record, field.id);
  // The faults must go before the connection is back, or sending the photo that was put aside
  // would fail too. That send must find the copy from the first attempt, so the total rises by 1
  // only.
  faults.clear();
  connection.setOfflineMode(false);
  await until(() => !unsent_files(connection).files.length, 'the photo');
  expect(db.all('attachment')).toHaveLength(before + 1);
});

test.each([
  ['while offline', () => connection.setOfflineMode(true)],
  [
    'after an earlier response was lost',
    () => form.get_field_by_name('name')!.add_attachments(record, [a_photo]),
  ],
])('shows no message of its own when the caller reports a lost photo: %s', async (_case, prepare) => {
  server.world.faults.add({ path: '/attachment/*', drop: 'after' });
  await prepare();
  // The preparation may show messages itself, so they are recorded first. The call under test must
  // add none to them.
  const told = snack_texts(connection);
  const options = { if_lost: 'caller' } as const;
  const answers = await form.get_field_by_name('name')!.add_attachments(record, [a_photo], options);
  expect([answers, snack_texts(connection)]).toEqual([[{ error: 'retry' }], told]);
});

test('reads the counts of comments and files by field name, or by field id from older servers', async () => {
  const definitions = [{ id: 9, name: 'note_2', original_name: 'note', type: 'char', visible: true }];
  const { field, record: row, screen, requests } = sketch(definitions, {}, { record_metadata_enabled: true });
  const counts = () => [field('note_2').get_notes_count(row), field('note_2').get_attachments_count(row)];
  expect(counts()).toEqual([0, 0]);
  // The comment count is found under `original_name`: "note" gives 3, although "note_2" has an
  // entry with 7. The file count has no names, so it is found under the field's id 9.
  row.resources_count = { notes: { by_name: { note: 3, note_2: 7 } }, attachments: { fields: { 9: 2 } } };
  expect(counts()).toEqual([3, 2]);

  // Without comments and files in the view, no counts are requested or shown.
  (screen as Json).record_metadata_enabled = false;
  expect(counts()).toEqual([0, 0]);
  expect(await new AttachmentsHandler(screen).resources_count(row.id)).toEqual({});
  expect(requests).toEqual([]);
});

test('adding or removing a file keeps files that the server sent as ids only', async () => {
  const { record: row, field } = sketch([{ name: 'it', type: 'attachments' }], { it: [1, 2] }, {}, () => ({
    attachments: [{ id: 8, rec_name: 'new.pdf' }],
  }));
  const files = field<AttachmentsField>('it');
  await files.upload_files(row, [picked('new.pdf')]);
  // Ids 1 and 2 came without names, so the text shows only the new file. The value must still keep
  // them, or saving would drop files that the user never touched.
  expect([row.get_value('it'), files.get_string_value(row)]).toEqual([[1, 2, 8], 'new.pdf']);
  files.remove_file(row, 2);
  expect(row.get_value('it')).toEqual([1, 8]);
});
