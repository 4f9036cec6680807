/*
 * Creates a computed view on the server and opens it in the editor, without creating it twice when
 * an attempt breaks off halfway. An attempt first uses an id that is already known for the record,
 * then searches for a view whose creation got no answer, and only then sends a new request. Both
 * memories are keyed weakly by the unsaved record, so they last across attempts and vanish with
 * it.
 */
import type { Clause } from '../../expr/types';
import { find_sent, search_for_sent } from '../../records/record/lost-creation';
import type { Record } from '../../records/record/record';
import { Failure, is_lost } from '../../session/requests/failures';
import { is_number, object_with } from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { is_accepted, link_id } from '../files/package';
import { message_of } from '../tasks';
import type { ComputedViewEditorScreen } from './computed-view-editor';

const is_view = object_with<{ id: number }>({ id: is_number });

/** Views that were created but could not be opened yet. */
const created = new WeakMap<Record, number>();
/** For creations without an answer: a search that finds the view, if the server has created it. */
const unanswered = new WeakMap<Record, Clause[]>();

export async function create_view(editor: ComputedViewEditorScreen): Promise<number | false> {
  const record = editor.active_record;
  if (!record || editor.creating) return false;
  if (!record.validate()) {
    editor._notify('Please complete the required fields.', 'error');
    return false;
  }
  editor.creating = true;
  try {
    // The order matters: a request is sent only after both ways of finding an existing view have
    // given nothing.
    const id = created.get(record) ?? (await find_lost(record)) ?? (await post(editor, record));
    if (!id) return false;
    // Stored before the view is opened, because opening can throw and the id would then be lost.
    created.set(record, id);
    // The view exists now. If it can't be opened, the next attempt opens it instead of creating another.
    const is_shown = editor.active_record === record;
    // If the user has gone to another record meanwhile, the view stays created but is not opened
    // over it.
    if (is_shown) await editor._bindCreatedView(id);
    const view = editor.active_record;
    // Text typed while the request was under way is not part of the stored view, so it moves to
    // the loaded record as unsaved edits.
    if (is_shown && view && view.id === id) view.adopt_edits(record, record.changed_since_sent());
    return id;
  } catch (error) {
    editor._notify(`Create failed: ${message_of(error)}`, 'error');
    return false;
  } finally {
    editor.creating = false;
  }
}

async function find_lost(record: Record): Promise<number | undefined> {
  const search = unanswered.get(record);
  const found = search && (await find_sent(record, search));
  // Throwing keeps create_view from posting. The search stays stored, so the next attempt asks
  // again.
  if (found instanceof Failure) throw new Error('the server can not say whether the view was created before');
  // The server has given a clear answer. If it found nothing, the caller goes on to create the
  // view.
  unanswered.delete(record);
  return found?.id;
}

async function post(editor: ComputedViewEditorScreen, record: Record): Promise<number | undefined> {
  const { name, title, type, transformer_apply_modifiers, role_parent } = record.get_all_values();
  const values = {
    name: name || title,
    title,
    type: type || 'list',
    transformer_apply_modifiers: Boolean(transformer_apply_modifiers),
    role_parent: link_id(role_parent),
  };
  // Marks the state that is being sent, so that later edits can be told apart from it.
  record.note_sent();
  const body = { values: { '-1': values } };
  const answer = await write(editor, 'POST', '/view_handler/wizards/new_computed_view', body, is_accepted);
  // Only a lost answer leaves open whether the view exists. After a plain refusal nothing is
  // stored, and the next attempt posts again.
  if (is_lost(answer)) unanswered.set(record, search_for_sent(record, values));
  if (answer instanceof Failure) return undefined;
  // The answer is expected under the key that was sent. Otherwise its first entry is taken.
  const view = answer['-1'] ?? Object.values(answer)[0];
  if (is_view(view)) return view.id;
  editor._notify('The view could not be created.', 'error');
}
