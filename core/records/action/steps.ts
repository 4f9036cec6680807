import type { Script } from '../../expr/scripts';
import { script_run } from '../../expr/scripts/caller';
import type { Screen } from '../../screens/screen/screen';
import { translated } from '../../session/language/translated';
import { go_to_route } from '../../session/navigation/screen-names';
import { remove_screen } from '../../session/open-screens/screen-group';
import { succeeded } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { is_session_over } from '../../session/session-owner';
import { put_defaults } from '../record/defaults';
import { is_closed, is_record_dirty, next_moment } from '../record/edits';
import { names_in_dialog, names_in_message } from '../record/name';
import { Record } from '../record/record';
import { go_on_to, latest_record, record_in_form, typed_since } from '../record/replacing';
import { save_in_turn } from '../record/runs';
import { saved_somewhere } from '../record-ids';
import { is_same_record } from '../same-record';
import type { Action } from './action';

/** Checks every record, so that each shows its errors. */
export function validate_records(records: readonly Record[]): boolean {
  return records.map(record => record.validate()).every(Boolean);
}

/** A script that can't be parsed is reported and removed, so that the rest of the action works. */
async function readable(action: Action, kind: 'validation' | 'frontend'): Promise<Script | undefined> {
  const script = action.scripts[kind];
  if (!script) return;
  try {
    await script.check();
    return script;
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    const message = `The script of action "${action.name}" can't be read: ${text_of(error)}`;
    action.screen.notifications.addSnack({ message, level: 'error' });
    action.scripts = { ...action.scripts, [kind]: undefined };
  }
}

const text_of = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Returns whether the action may continue. */
export async function run_validation_script(action: Action, records: readonly Record[]): Promise<boolean> {
  const run = { action, caller: script_run() };
  try {
    const script = await readable(action, 'validation');
    return !script || (!is_session_over(action.screen) && !!(await script.run_as(run, records)));
  } catch (error) {
    const message = `A problem ocurred with the custom validation method on action: ${action.name}  =>  ${text_of(error)}`;
    action.screen.notifications.addSnack({ message, level: 'error', timeout: 5000 });
    return false;
  }
}

export async function run_frontend_script(action: Action, records: readonly Record[]): Promise<unknown> {
  const run = { action, caller: script_run() };
  try {
    const script = await readable(action, 'frontend');
    return !is_session_over(action.screen) && (await script?.run_as(run, action, records));
  } catch (error) {
    const message = `A problem ocurred with the custom  action : ${action.name}  =>  ${text_of(error)}`;
    action.screen.notifications.addSnack({ message, level: 'error', timeout: 5000 });
  }
}

/**
 * Saves the records before another action runs, or before the user leaves. Some save actions take only one record at
 * a time. `is_quiet` leaves out "Saved", because the other action has a message of its own.
 */
export async function save_with_screen(
  screen: Screen,
  given: readonly Record[],
  is_quiet = false,
): Promise<unknown> {
  const save = screen.default_save_action;
  const records = given.filter(record => !is_closed(record));
  if (save && given.length && !records.length) return given;
  if (!save || save.multiple_records || records.length < 2) return save?.execute_and_wait(records, is_quiet);
  const unsaved = records.filter(record => !saved_somewhere(record.id) || is_record_dirty(record));
  return save_in_turn(screen, unsaved, async record =>
    succeeded(await save.execute_and_wait([record], is_quiet)),
  );
}

/** Saves the parent first, then gives the rows the values that they take from it, such as its new id. */
export async function save_parent_record(action: Action, records: readonly Record[]): Promise<unknown> {
  const { parent, parent_record } = action.screen;
  if (!parent || !parent_record || !parent.default_save_action) return false;
  const saved = await save_with_screen(parent, [parent_record], action.show_success_message);
  if (!succeeded(saved)) return false;
  const [saved_parent] = Array.isArray(saved) ? saved : [latest_record(parent_record)];
  for (const record of records) record.set_values(record.get_parent_defaults(saved_parent));
  return saved;
}

export async function run_pre_action(action: Action, records: readonly Record[]): Promise<unknown> {
  const { pre_action, screen } = action;
  if (!validate_records(records)) return false;
  // The save action may have this option itself, and would call itself without end.
  if (pre_action === 'save')
    return (
      action === screen.default_save_action || save_with_screen(screen, records, action.show_success_message)
    );
  if (pre_action === 'save_parent') return save_parent_record(action, records);
}

export function show_success_message(
  { screen, success_message, success_message_type }: Action,
  records: readonly Record[] = [],
) {
  const message = success_message || translated(screen.connection.locale, 'Action executed successfully');
  if (success_message_type === 'snack')
    screen.notifications.addSnack({
      message,
      about: names_in_message(screen, records),
      level: 'success',
      timeout: 5000,
    });
  if (success_message_type === 'dialog')
    screen.notifications.addDialog(
      { message: names_in_dialog(screen, records) + message, html: true, actions: [] },
      true,
    );
}

/**
 * Shows the record again after an action. A dialog or a list reads it again, and a form from the menu is opened on
 * it. If the user has typed more since the save, the record is only read again, because opening the form would lose
 * that.
 */
export async function self_reload(screen: Screen, record: Record): Promise<Record> {
  // If the user has opened something else meanwhile, stay there.
  if (has_moved_on(screen, record)) return record;
  const route = screen.connection.getRouteById(screen.id);
  if (!route || !screen.single_record || screen.modal || !screen.navigate || is_record_dirty(record))
    return record.reload_values({ keep_changes: true });
  go_to_route(screen.connection, screen.navigate, route, { current_search: [['id', '=', record.id]] });
  return record;
}

function has_moved_on(screen: Screen, record: Record): boolean {
  if (!screen.single_record || screen.modal) return false;
  const shown = screen.active_record;
  const { active_screen } = screen.group;
  return (!!shown && !is_same_record(shown, record)) || (!!active_screen && active_screen !== screen);
}

/**
 * Puts a blank record with the server's defaults in place of the one that was shown when the action began. It keeps the
 * values that the action names, and what was typed after `sent_at`, during the work of the action.
 */
function start_afresh({ screen, keep_field_values }: Action, shown: Record | false, sent_at: number) {
  const former = screen.active_record;
  // The user may have opened another record during the work.
  if (!former || !shown || !is_same_record(former, record_in_form(shown))) return;
  const names = keep_field_values.flatMap(name => [name, `${name}.`]);
  const values = names.map(name => [name, former.get_value(name)]);
  const kept = Object.fromEntries(values.filter(([, value]) => value !== undefined));
  const fresh = screen.data._create_record();
  if (!fresh) return;
  // The server is asked what follows from the kept values. They count as later than this question, so its answer
  // replaces none of them.
  put_defaults(fresh, kept, next_moment());
  in_background(fresh.run_default_on_change(Object.keys(kept), 0));
  go_on_to(fresh, former);
  screen.data.replaceRecord(former, fresh);
  const is_news = (name: string) => former.work.edits.is_later(name, sent_at);
  fresh.adopt_edits(former, typed_since(former).filter(is_news));
}

/** Begins the next new record. The saved one is no longer in sight, so a message says that it is saved. */
export function offer_next(action: Action, shown: Record | false, sent_at: number) {
  const { connection, notifications } = action.screen;
  start_afresh(action, shown, sent_at);
  if (!action.show_success_message)
    notifications.addSnack({ message: translated(connection.locale, 'Saved'), level: 'success' });
}

/** Closes dialogs only. A form from the menu stays open, and its next edits would be lost if it left its group. */
const close = (screen: Screen) => screen.modal && remove_screen(screen);

export async function run_post_action(
  action: Action,
  shown: Record | false,
  result: unknown,
  sent_at: number,
  replace: (answer: unknown) => unknown,
): Promise<unknown> {
  const { screen } = action;
  switch (action.post_action) {
    case 'close_reload':
      in_background(screen.reload_parent());
      close(screen);
      break;
    case 'close_dialog':
      close(screen);
      break;
    case 'clean_reload':
      in_background(screen.reload_parent());
      start_afresh(action, shown, sent_at);
      break;
    case 'reload_parent':
      in_background(screen.reload_parent());
      break;
    case 'reload_root_parent':
      in_background(screen.reload_root_screen());
      break;
    case 'close_reload_root_parent':
      in_background(screen.reload_root_screen());
      close(screen);
      break;
    case 'update_record':
      return replace(result);
    case 'self_reload':
      // The work is done and its answer is shown, so a failed reload doesn't matter.
      if (Array.isArray(result) && result[0] instanceof Record)
        await self_reload(screen, result[0]).catch(() => {});
      break;
  }
  return result;
}
