import type { Field } from '../../fields/field/field';
import { MultiLinkField } from '../../fields/multi-link';
import { seed_blank_record } from '../../records/group/loading';
import { fill_new_record } from '../../records/record/defaults';
import { next_moment } from '../../records/record/edits';
import { is_one2many } from '../../records/record/field-index';
import type { Record } from '../../records/record/record';
import { local_rows } from '../../records/record/waiting-rows';
import { saved_somewhere } from '../../records/record-ids';
import { is_searched } from '../../records/single-record';
import { watch_waits } from '../../records/workflow/waits';
import { ask_person } from '../../session/notices/questions';
import { screens_of } from '../../session/open-screens/in-sight';
import { in_background } from '../../session/requests/background';
import { tell_failure } from '../../session/requests/failures';
import { session_services } from '../../session/services';
import { has_edits, note_discarded } from '../../session/unsaved-work';
import type { MaybeSearch, SearchState } from '../types';
import { edited_records, keeping_edits } from './carried-edits';
import { retry_actions } from './loading';
import type { Screen } from './screen';

/** Reads the screen's data again. Unsaved edits are kept, unless `discard` is set. */
export async function reload_data(screen: Screen, discard = false): Promise<void> {
  const record = screen.active_record;
  if (discard) await screen.discard_changes();
  if (screen.single_record) {
    retry_actions(screen);
    if (record) await (discard ? discard_edits(screen, record) : reload_record(record));
  } else {
    if (discard) note_discarded(screen);
    await search_again(screen, screen.search_state, discard);
  }
  screen.connection.recovery.read_now();
  if (discard && screen.single_record) reload_related(screen);
  else await reload_field_childs(screen);
}

async function reload_record(record: Record): Promise<void> {
  if (saved_somewhere(record.id)) await record.reload_values({ keep_changes: true });
}

/** Discards the edits of the record and its lists, and reads both again. Anything typed from now on is kept. */
async function discard_edits({ data }: Screen, record: Record): Promise<void> {
  if (!saved_somewhere(record.id)) {
    note_discarded(record.screen);
    if (record.group) seed_blank_record(record.group);
    return;
  }
  session_services.kept_forms?.(record.screen.connection).forget_late_lists(record.screen);
  const forms = new Map(data.o2m_fields.map(field => [field, field.open_screens.slice(1)]));
  const reading = record.reload_values();
  const lists = data.o2m_fields.map(async field => {
    // If unsaved rows are stored in the record's value, wait until reading the record has removed them.
    if (local_rows(record.get_value(field.name)).length) await reading;
    await field.reload(record);
    await field.list_screen?.running_search;
  });
  const all = Promise.all([reading, ...lists]);
  // Saves must wait for these reads, or they would store the discarded edits.
  record.note_coming(
    'late',
    all.then(
      () => true,
      () => false,
    ),
  );
  await reading;
  for (const [field, [form]] of forms) if (form && field.open_screens.includes(form)) field.return_to_list();
  in_background(all);
}

/** Requests the defaults of a record that was created offline. What the user has typed stays. */
function ask_defaults_again({ active_record: record }: Screen) {
  if (record && !saved_somewhere(record.id) && record.work.lacks_defaults) void fill_new_record(record);
}

/**
 * Reads again what the user sees when they come back to a screen or to the app. They have not asked for it, so all that
 * they have typed stays, and a failure shows no message. `since` is the time of their return: what their first press has
 * begun to read by then isn't read twice.
 */
export function catch_up(screen: Screen, since = Number.POSITIVE_INFINITY): void {
  const { active_record: record, data, field_instance, running_search, single_record, tiles } = screen;
  for (const inner of [...screens_of(tiles), ...screen.current_modals]) inner.catch_up(since);
  // A list without a search so far stays empty. The form of a row belongs to the record around its list.
  if (tiles || field_instance || !running_search) return;
  if (data.loads.latest && data.loads.latest.began_at >= since) return;
  if (!single_record || !record || data.load_failure)
    in_background(screen.do_search(undefined, false, { _preserve_groups: true, unasked: true }));
  else if (saved_somewhere(record.id)) {
    in_background(screen.reload_data());
    in_background(record.get_resources_count());
    in_background(screen.refresh_chat_unread());
    in_background(screen.find_background_steps());
    // A script that creates a record with values of its own doesn't want any defaults.
  } else if (screen.shows_only_defaults && record.work.defaults) void fill_new_record(record);
}

/**
 * Called when the user signs in again after the session had ended. Repeats interrupted reads, and checks the workflow
 * steps that went on meanwhile.
 */
export async function resume(screen: Screen): Promise<void> {
  retry_actions(screen);
  if (screen.load_failed) return screen.retry_load();
  ask_defaults_again(screen);
  for (const record of screen.loaded_records) record.ask_again();
  const known = Object.values(screen.workflow_waits).flat();
  watch_waits(
    screen,
    known.map(({ id }) => id),
  );
  screen.find_background_steps();
  if (screen.data.load_failure) await search_again(screen, screen.search_state);
  // An embedded list is read with its record, and a list without a search so far stays empty.
  else if (screen.running_search && !screen.field_instance) await screen.reload_data();
}

/**
 * A record that was created in a form is not found by the form's search, which would start another new record. Returns
 * a search by its id instead.
 */
export function search_of_created(screen: Screen): SearchState | undefined {
  const { active_record: record } = screen;
  if (!screen.single_record || is_searched(screen) || !record || !saved_somewhere(record.id))
    return undefined;
  return { ...screen.search_state, current_search: [['id', '=', record.id]] };
}

/** Searches again because other data has changed. Keeps unsaved edits, open groups, the page and the selection. */
async function search_again(screen: Screen, state: MaybeSearch, discard = false) {
  if (!discard && screen.single_record && screen.active_record && screen.has_pending_changes()) {
    return reload_record(screen.active_record);
  }
  const options = { _preserve_groups: true, _keep_page: true };
  const search = () => screen.do_search(search_of_created(screen) ?? state, false, options);
  await (discard ? search() : keeping_edits(screen, search));
}

/** A reload that the user has asked for. Only forms report a failure here, lists show it themselves. */
async function refresh(screen: Screen, discard = false): Promise<void> {
  // A form shows nothing while the app reads it by itself.
  if (screen.single_record) screen.data.setLoading(true);
  try {
    await (discard ? reload_data(screen, true) : screen.reload_data());
  } catch {
    if (screen.single_record) tell_failure(screen, 'unreachable');
  } finally {
    if (screen.single_record) screen.data.setLoading(false);
  }
}

/** Reloads the screen. If there are unsaved changes, first asks what to do with them. */
export async function request_reload(screen: Screen): Promise<void> {
  if (!has_edits(screen)) {
    await refresh(screen);
    return;
  }
  const save_and_refresh = async () => (await screen.save_before_reload()) && refresh(screen);
  ask_person(
    screen.connection,
    'This view has unsaved changes. Save them before refreshing, or discard and refresh?',
    [
      ['Save & refresh', 'primary', save_and_refresh],
      ['Discard & refresh', 'secondary', () => refresh(screen, true)],
      ['Cancel', ''],
    ],
    { html: true, back: true },
  );
}

/** Reads the view's definition again and sets up the screen from it. Keeps unsaved edits, unless `discard` is set. */
export async function reinitialize(screen: Screen, bypass_cache: boolean, discard: boolean): Promise<void> {
  const read = await screen.loadDefinition();
  if (!read) return;
  // Keep the id under which the group stores the screen, because the server doesn't know it.
  const { custom_id } = screen.view;
  const definition = custom_id ? { ...read, custom_id } : read;
  // Use the view's own type here, because the screen may present the view as another type.
  if (definition.type === screen.view.type) {
    screen.carried_edits = discard ? [] : [...screen.carried_edits, ...edited_records(screen)];
    screen.setup(definition, search_of_created(screen) ?? screen.search_state, {}, false, true, bypass_cache);
  } else {
    screen.connection.replaceRoute(definition);
  }
}

/** Reads the lists of the active record again, without waiting for them. Lists with unsaved rows are left alone. */
export async function reload_field_childs(screen: Screen, skip: Field | false = false): Promise<void> {
  const record = screen.active_record;
  if (!record || !saved_somewhere(record.id)) return;
  const edited = record.get_changed_childs_records();
  for (const field of screen.data.o2m_fields) {
    const is_edited = Object.hasOwn(edited, field.name) || field.has_open_edits;
    if (field !== skip && !is_edited) in_background(field.reload(record));
  }
  reload_related(screen, skip);
}

/** Reads the lists that show linked records. */
function reload_related(screen: Screen, skip: Field | false = false) {
  const record = screen.active_record;
  if (!record || !saved_somewhere(record.id)) return;
  for (const field of screen.data.display_view_fields) {
    const widget = field.field_widget || field;
    if (widget === skip || !(widget instanceof MultiLinkField)) continue;
    in_background(widget.view_screen ? widget.reload(record) : widget.initialize(record, true));
  }
}

export function reinitialize_field_childs(screen: Screen): void {
  const record = screen.active_record;
  if (record) for (const field of screen.fields) if (is_one2many(field)) field.initialize(record, true);
}

/** Reads the record and its lists after some work, unless a read of the record has begun after the moment `since`. */
export async function read_record(screen: Screen, since: number, skip: Field | false = false): Promise<void> {
  const { active_record: record } = screen;
  if (record) {
    const is_asked = (record.work.asked_at ?? 0) > since;
    // If this fails, the work is still done, and the record is read later.
    if (!is_asked) await reload_record(record).catch(() => {});
  }
  await screen.reload_field_childs(skip);
}

export async function reload_behind(screen: Screen, since = next_moment()): Promise<void> {
  if (screen.single_record) return read_record(screen, since);
  await search_again(screen, screen.search_state).catch(() => {});
  await screen.reload_field_childs();
}
