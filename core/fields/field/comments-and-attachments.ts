/*
 * Connects a field with the comments and attachments of its record: it opens the panel or the
 * quick capture for them, sends new ones and reads their number. The functions work through the
 * field's `layout_screen`, whose `record_metadata_enabled` decides whether the panel opens and a
 * number is shown. Quick capture and uploads first need a record that the server knows, and
 * otherwise show an error instead. `add_note` also keeps track of requests whose response was
 * lost, so that a second attempt doesn't store the same comment twice.
 */
import { environment } from '../../expr/environment';
import { own } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import { shown_record } from '../../records/record/replacing';
import { known_to_server } from '../../records/record-ids';
import { translated } from '../../session/language/translated';
import { in_background } from '../../session/requests/background';
import { Failure, failure_text, is_lost, message_of_lost } from '../../session/requests/failures';
import type { Shape } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { has_arrived, note_outcome, note_sent } from '../lost-additions';
import type { MetadataScope, PickedFile, UploadOptions } from '../types';
import { error_snack } from './change';
import type { Field } from './field';

/**
 * Applies when the caller leaves `allowed_types` out. The comparison is exact, so a file without a
 * type is refused.
 */
const image_types = [
  'image/jpeg',
  'image/jpg',
  'image/png',
  'image/gif',
  'image/webp',
  'image/svg+xml',
  'image/bmp',
];

/**
 * The label falls back to the name. A field with `original_name` 'price' and no description gives
 * 'price' for both.
 */
export function metadata_scope(field: Field): MetadataScope {
  const name = field.original_name || field.name;
  return { id: field.real_id, name, label: field.description || name };
}

/**
 * Does nothing without a record or when the screen has no record metadata, so callers needn't
 * check either.
 */
export function open_panel(field: Field, record: Record | undefined, tab: string, create = false) {
  if (!record || !field.layout_screen?.record_metadata_enabled) return;
  // The `create` key is left out altogether when it is false, because spreading false adds
  // nothing.
  field.layout_screen.open_metadata(tab, { field: field.metadata_scope, ...(create && { create }) });
}

/**
 * The metadata check is made here only for the phone, since `open_panel` makes it for the other
 * hosts and `open_quick_capture` doesn't make it.
 */
export function open_new_note(field: Field, record: Record) {
  if (environment() !== 'native') open_panel(field, record, 'comments', true);
  else if (field.layout_screen?.record_metadata_enabled) field.open_quick_note_capture(record);
}

/**
 * The texts are also what `translated` receives, so a changed text needs its translation changed
 * too.
 */
const unsaved_messages = {
  note: 'Save the record before adding comments',
  attachment: 'Save the record before adding attachments',
};

/** Tells the user to save first when the server doesn't know the record yet. */
function is_saved(field: Field, record: Record, kind: 'note' | 'attachment'): boolean {
  if (known_to_server(record.id)) return true;
  error_snack(field, translated(field.locale, unsaved_messages[kind]));
  return false;
}

/**
 * The check for a saved record comes before the handler is looked up, so the user gets the message
 * even on a screen that has no handler.
 */
export function open_quick_capture(field: Field, record: Record | undefined, kind: 'note' | 'attachment') {
  if (!record || !is_saved(field, record, kind)) return;
  const group = field.layout_screen?.group;
  const handler = kind === 'note' ? group?.note_capture_handler : group?.attachment_capture_handler;
  if (handler) handler.open(field, record);
}

/**
 * A refusal with an error status is a `Response` too and passes this test, which is why `add_note`
 * still looks at `ok`.
 */
const is_response: Shape<Response> = answer => answer instanceof Response;

/** After a lost response, the next attempt first checks whether the server has stored the comment. */
export async function add_note(
  field: Field,
  record: Record,
  { body, label = null }: { body: string; label?: string | number | null },
): Promise<{ ok: boolean; error: unknown }> {
  // The field must be on a screen, because the request is sent through it.
  const screen = field.layout_screen!;
  const scope = field.metadata_scope;
  const note = {
    view_id: screen.view?.id,
    record_id: record.id,
    body,
    label,
    field_name: scope.name || null,
    related_field: scope.id || null,
  };
  // The three calls about lost additions must get the same description, or a later attempt
  // couldn't be matched with this one.
  const added = { kind: 'notes', record_id: record.id, text: body } as const;
  // There are three cases. True means that the comment is stored, so nothing is sent. A falsy
  // result leads to a normal request. Any other result takes the place of the answer below, again
  // without sending.
  const arrived = await has_arrived(screen, added);
  if (arrived !== true) {
    const options = { raw: true, if_lost: 'caller' } as const;
    // Noted before the request, so that the note exists even if the response never comes.
    if (!arrived) note_sent(screen, added);
    const answer = arrived || (await write(screen, 'POST', '/record/comments', note, is_response, options));
    if (!arrived) note_outcome(screen, added, answer);
    if (answer instanceof Failure)
      return {
        ok: false,
        error: is_lost(answer) ? failure_text(field.locale, message_of_lost(answer, 'uncertain')) : null,
      };
    // The body of a refusal may not be JSON, and then the error is null. A body of {"error": "Too
    // long"} gives the error 'Too long'.
    if (!answer.ok) {
      const refusal: { error?: unknown } | null = await answer.json().catch(() => null);
      return { ok: false, error: refusal?.error ?? null };
    }
  }
  // The comment is stored, so don't wait for the new count.
  in_background(shown_record(record).get_resources_count?.());
  // Also reached when an earlier attempt had already stored the comment.
  return { ok: true, error: null };
}

export async function add_attachments(
  field: Field,
  record: Record,
  files: PickedFile[],
  { allowed_types = image_types, if_lost }: UploadOptions,
): Promise<unknown[]> {
  if (!is_saved(field, record, 'attachment')) return [];
  // Null accepts every type. The default list replaces only undefined, so a caller must pass null
  // to switch the check off.
  const accepts = (file: PickedFile) => !allowed_types || allowed_types.includes(file.type);
  const refused = files.filter(file => !accepts(file));
  // Refused files are named together in one message and don't stop the others from being uploaded.
  if (refused.length) {
    const names = refused.map(file => file.name).join(', ');
    error_snack(field, translated(field.locale, 'Only image files are allowed. Invalid files: ') + names);
  }
  // Holds one answer for each accepted file, in their order. If b.pdf is refused among a.png,
  // b.pdf and c.png, there are two answers, and the second belongs to c.png.
  const answers: unknown[] = [];
  const { attachment_handler } = field.layout_screen!;
  // Uploads run one after the other, so an upload that throws ends the loop and the files after it
  // aren't sent.
  for (const file of files.filter(accepts)) {
    answers.push(await attachment_handler.add_attachment(file, record, field.id, file.data, if_lost));
  }
  return answers;
}

/** Current servers count by field name, older ones by field id. */
export function resource_count(field: Field, record: Record, kind: 'attachments' | 'notes'): number {
  // Zero also stands for counts that haven't been loaded and for a field without an entry.
  if (!field.layout_screen?.record_metadata_enabled) return 0;
  const counts = record.resources_count?.[kind];
  const count = counts?.by_name
    ? own(counts.by_name, field.original_name || field.name)
    : own(counts?.fields, String(field.real_id));
  return count || 0;
}
