import { compareStructural } from 'mobx';
import { at_most } from '../../expr/common/at-most';
import { environment } from '../../expr/environment';
import { compile_script } from '../../expr/scripts';
import { own } from '../../records/by-name';
import { BinaryValue } from '../../records/holders/binary-value';
import { until_it_saves } from '../../records/record/before-save';
import { last_moment } from '../../records/record/edits';
import type { Record } from '../../records/record/record';
import { latest_record, shown_record } from '../../records/record/replacing';
import { known_to_server } from '../../records/record-ids';
import type { Screen } from '../../screens/screen/screen';
import type { SpreadsheetScreen } from '../../screens/spreadsheet';
import { in_background } from '../../session/background';
import { Failure, failure_text, is_lost, message_of_lost } from '../../session/failures';
import type { Shape } from '../../session/reading';
import { translated } from '../../session/translated';
import { write } from '../../session/writing';
import { has_arrived, note_outcome, note_sent } from '../lost-additions';
import type { ContextMenuOption, MetadataScope, PickedFile, UploadOptions } from '../types';
import type { ChangeScript, Field } from './field';

const image_types = [
  'image/jpeg',
  'image/jpg',
  'image/png',
  'image/gif',
  'image/webp',
  'image/svg+xml',
  'image/bmp',
];

function error_snack(field: Field, message: string, timeout = 5000) {
  field.layout_screen?.notifications?.addSnack({ message, level: 'error', timeout });
}

/** Compiles the definition's on-change script, which gets the new value and the record after each change. */
export function compile_change_script(field: Field, text: string) {
  const script = compile_script(text, ['{ value, record }']);
  const run: ChangeScript = (change, edit) => script.run_as({ edit }, change);
  field.on_change = Object.assign(run, { ready: script.check });
  script.check().catch(error => {
    if (!(error instanceof SyntaxError)) return;
    field.on_change = false;
    error_snack(field, `A problem ocurred with on_change method for field: ${field.description}`);
  });
}

type Changed = Parameters<ChangeScript>[0]['record'];

const is_one = (changed: Changed): changed is Record => !!changed && !Array.isArray(changed);

/** Milliseconds until saves stop waiting for a script, which may itself wait for the user or for the save. */
const longest_wait = 3000;

export async function run_script(field: Field, value: unknown, record: Changed): Promise<void> {
  const { on_change } = field;
  if (!on_change) return;
  const edit = is_one(record) ? record.work.edits.edit_of(field.name, last_moment()) : last_moment();
  const tell = (error: unknown) => {
    // A script with a syntax error was switched off and reported when it was compiled.
    if (!field.on_change) return;
    const reason = `${field.name}  =>  ${error}`;
    error_snack(field, `A problem ocurred with the custom on_change method of the field: ${reason}`);
  };
  try {
    if (on_change.ready) await on_change.ready();
    // A save may have replaced the record object while the script engine was loading.
    const changed = is_one(record) ? latest_record(record) : record;
    const script = Promise.resolve(on_change({ value, record: changed }, edit)).catch(tell);
    await until_it_saves(edit, at_most(longest_wait, script));
  } catch (error) {
    tell(error);
  }
}

/** Starts the on-change script and the on-change request of an edit, without waiting for them. */
export function custom_on_change(
  field: Field,
  { value, record }: { value: unknown; record: Record | undefined },
): void {
  if (!record || record.is_scratch) return;
  const edit = record.work.edits.edit_of(field.name, last_moment());
  const done = follow_up(field, value, record, edit);
  if (field.on_change) record.note_coming('scripts', done);
}

/**
 * Takes a value that the user has chosen, and starts what follows from it. `told` is what a script gets, if that isn't
 * the field's value. Typed text is set at each key press, and followed up only when the user leaves the field.
 */
export function choose(field: Field, value: unknown, record: Record, told?: unknown): void {
  const former = record.get_value(field.name);
  field.set_value(value, record);
  const chosen = record.get_value(field.name);
  // After the same choice, another answer of the server would replace what was typed since the first one.
  if (!(chosen instanceof BinaryValue) && compareStructural(chosen ?? null, former ?? null))
    record.ask_again();
  else field.custom_on_change({ value: told || field.get_value(record), record });
}

/** Returns false when the on-change request has failed. */
async function follow_up(field: Field, value: unknown, edited: Record, edit: number): Promise<unknown> {
  if (field.on_change) await run_script(field, value, edited);
  const { screen } = field;
  if (!screen) return true;
  const record = latest_record(edited);
  let answer: unknown = true;
  // Ask the server after the script has run, so that it sees the script's changes. Don't ask what follows from these: a
  // script may set a product with its agreed price, and the answer would bring the list price.
  if (screen.needs_server_on_change(field.name)) {
    try {
      answer = await record.server_on_change([field.name]);
    } catch (error) {
      console.warn(`On-change request of field ${field.name} failed:`, String(error));
      return false;
    }
  }
  const embedding = screen.field_instance;
  if (embedding && embedding !== field && '_notify_parent_on_change' in embedding)
    embedding._notify_parent_on_change(edit);
  return answer;
}

// Comments and attachments

export function metadata_scope(field: Field): MetadataScope {
  const name = field.original_name || field.name;
  return { id: field.real_id, name, label: field.description || name };
}

export function open_panel(field: Field, record: Record | undefined, tab: string, create = false) {
  if (!record || !field.layout_screen?.record_metadata_enabled) return;
  field.layout_screen.open_metadata(tab, { field: field.metadata_scope, ...(create && { create }) });
}

export function open_new_note(field: Field, record: Record) {
  if (environment() !== 'native') open_panel(field, record, 'comments', true);
  else if (field.layout_screen?.record_metadata_enabled) field.open_quick_note_capture(record);
}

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

export function open_quick_capture(field: Field, record: Record | undefined, kind: 'note' | 'attachment') {
  if (!record || !is_saved(field, record, kind)) return;
  const group = field.layout_screen?.group;
  const handler = kind === 'note' ? group?.note_capture_handler : group?.attachment_capture_handler;
  if (handler) handler.open(field, record);
}

const is_response: Shape<Response> = answer => answer instanceof Response;

/** After a lost response, the next attempt first checks whether the server has stored the comment. */
export async function add_note(
  field: Field,
  record: Record,
  { body, label = null }: { body: string; label?: string | number | null },
): Promise<{ ok: boolean; error: unknown }> {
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
  const added = { kind: 'notes', record_id: record.id, text: body } as const;
  const arrived = await has_arrived(screen, added);
  if (arrived !== true) {
    const options = { raw: true, if_lost: 'caller' } as const;
    if (!arrived) note_sent(screen, added);
    const answer = arrived || (await write(screen, 'POST', '/record/comments', note, is_response, options));
    if (!arrived) note_outcome(screen, added, answer);
    if (answer instanceof Failure)
      return {
        ok: false,
        error: is_lost(answer) ? failure_text(field.locale, message_of_lost(answer, 'uncertain')) : null,
      };
    if (!answer.ok) {
      const refusal: { error?: unknown } | null = await answer.json().catch(() => null);
      return { ok: false, error: refusal?.error ?? null };
    }
  }
  // The comment is stored, so don't wait for the new count.
  in_background(shown_record(record).get_resources_count?.());
  return { ok: true, error: null };
}

export async function add_attachments(
  field: Field,
  record: Record,
  files: PickedFile[],
  { allowed_types = image_types, if_lost }: UploadOptions,
): Promise<unknown[]> {
  if (!is_saved(field, record, 'attachment')) return [];
  const accepts = (file: PickedFile) => !allowed_types || allowed_types.includes(file.type);
  const refused = files.filter(file => !accepts(file));
  if (refused.length) {
    const names = refused.map(file => file.name).join(', ');
    error_snack(field, translated(field.locale, 'Only image files are allowed. Invalid files: ') + names);
  }
  const answers: unknown[] = [];
  const { attachment_handler } = field.layout_screen!;
  for (const file of files.filter(accepts)) {
    answers.push(await attachment_handler.add_attachment(file, record, field.id, file.data, if_lost));
  }
  return answers;
}

/** Current servers count by field name, older ones by field id. */
export function resource_count(field: Field, record: Record, kind: 'attachments' | 'notes'): number {
  if (!field.layout_screen?.record_metadata_enabled) return 0;
  const counts = record.resources_count?.[kind];
  const count = counts?.by_name
    ? own(counts.by_name, field.original_name || field.name)
    : own(counts?.fields, String(field.real_id));
  return count || 0;
}

// Context menu

export function open_context_menu(field: Field, target: unknown, record: Record | undefined, event: unknown) {
  const handler = field.layout_screen?.group?.context_menu_handler;
  if (handler) handler.open(field, target, record, field.description, event);
}

export function get_context_menu_options(
  field: Field,
  record: Record | undefined,
  screen: Screen | undefined,
): ContextMenuOption[] {
  if (screen?.editor && screen.editor.design_mode && screen.editor.editable_field()) {
    return field.editable ? field.get_edition_context_menu() : [];
  }
  const label = (text: string) => translated(field.locale, text);
  const on_phone = environment() === 'native';
  const options: ContextMenuOption[] = [];
  if (!on_phone) {
    options.push({
      label: label('Copy'),
      icon: { name: 'copy' },
      action: () => record && field.copy_to_clipboard(record),
    });
  }
  if (!record || !screen?.record_metadata_enabled) return options;
  options.push(
    {
      label: label('Attachments'),
      icon: { name: 'attachment' },
      label_classname: 'font-semibold',
      action: () => field.open_attachments(record),
    },
    {
      label: label('New Attachment'),
      icon: { name: 'add', size: 20 },
      label_classname: 'italic',
      classname: 'px-4',
      action: () =>
        on_phone ? field.open_quick_attachment_capture(record) : field.open_new_attachment(record),
    },
    {
      label: label('Comments'),
      icon: { name: 'speaker-notes' },
      label_classname: 'font-semibold',
      action: () => field.open_notes(record),
    },
    {
      label: label('New comment'),
      icon: { name: 'add' },
      label_classname: 'italic',
      classname: 'px-4',
      action: () => field.open_new_note(record),
    },
  );
  return options;
}

export const is_table = (screen: Screen | undefined): screen is SpreadsheetScreen =>
  screen?.type === 'list' || screen?.type === 'spreadsheet';

export async function copy_to_clipboard(field: Field, record: Record): Promise<void> {
  const { screen } = field;
  if (is_table(screen)) {
    await screen.copy_to_clipboard(false, [field]);
    return;
  }
  await navigator.clipboard.writeText(field.get_string_value(record) ?? '');
  screen?.notifications?.addSnack({ message: 'Copied !', timeout: 1000 });
}
