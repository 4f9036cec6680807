import type { Script } from '../../expr/scripts';
import { script_run } from '../../expr/scripts/caller';
import type { Screen } from '../../screens/screen/screen';
import { succeeded } from '../../session/answers';
import { in_background } from '../../session/background';
import { remove_screen } from '../../session/screen-group';
import { go_to_route } from '../../session/screen-names';
import { is_session_over } from '../../session/session-owner';
import { translated } from '../../session/translated';
import { is_record_dirty } from '../record/edits';
import { Record } from '../record/record';
import { go_on_to, typed_since } from '../record/replacing';
import { is_same_record } from '../same-record';
import type { Action } from './action';

/** Every record shows its own errors, so all are asked. */
export function validate_records(records: readonly Record[]): boolean {
  return records.map(record => record.validate()).every(Boolean);
}

/** Shows the fault and drops a script that can't be read, so that the rest of the action works. */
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

/** Answers whether the run may go on. */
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

export function save_with_screen(screen: Screen, records: readonly Record[]): Promise<unknown> {
  return Promise.resolve(screen.default_save_action?.execute(records));
}

/** Saves the parent first, then hands the rows what they take from it, such as its new id. */
export async function save_parent_record(action: Action, records: readonly Record[]): Promise<unknown> {
  const parent = action.screen.parent;
  const parent_record = parent && parent.active_record;
  if (!parent || !parent_record || !parent.default_save_action) return false;
  const saved = await save_with_screen(parent, [parent_record]);
  if (!succeeded(saved)) return false;
  const [saved_parent] = Array.isArray(saved) ? saved : [parent.active_record];
  for (const record of records) record.set_values(record.get_parent_defaults(saved_parent));
  return saved;
}

export async function run_pre_action(action: Action, records: readonly Record[]): Promise<unknown> {
  if (!validate_records(records)) return false;
  if (action.pre_action === 'save') return save_with_screen(action.screen, records);
  if (action.pre_action === 'save_parent') return save_parent_record(action, records);
}

export function show_success_message({ screen, success_message = '', success_message_type }: Action) {
  if (success_message_type === 'snack')
    screen.notifications.addSnack({ message: success_message, level: 'success', timeout: 5000 });
  if (success_message_type === 'dialog')
    screen.notifications.addDialog({ message: success_message, html: true, actions: [] }, true);
}

/**
 * Shows the screen on this record: a dialog reads it again, a route is opened on it. What was typed since the
 * record was saved stays, and a route would read the record from scratch.
 */
export async function self_reload(screen: Screen, record: Record): Promise<Record> {
  // Who has opened something else meanwhile stays there.
  if (has_moved_on(screen, record)) return record;
  const route = screen.connection.getRouteById(screen.id);
  if (!route || screen.modal || !screen.navigate || is_record_dirty(record))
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
 * A blank record with the server's defaults takes the active one's place. It keeps the named values, and gets what was
 * typed while the former one was being saved.
 */
function start_afresh({ screen, keep_field_values }: Action) {
  const former = screen.active_record;
  const kept = keep_field_values.map(name => [name, former ? former.get_value(name) : undefined]);
  const fresh = screen.data._create_record();
  if (!fresh) return;
  if (former) {
    go_on_to(fresh, former);
    screen.data.replaceRecord(former, fresh);
    fresh.adopt_edits(former, typed_since(former));
  }
  fresh.set_values(Object.fromEntries(kept.filter(([, value]) => value !== undefined)));
}

/** The form goes on to the next new record: what was saved is out of sight, so people hear that it is. */
export function offer_next(action: Action) {
  const { connection, notifications } = action.screen;
  start_afresh(action);
  if (!action.show_success_message)
    notifications.addSnack({ message: translated(connection.locale, 'Saved'), level: 'success' });
}

export async function run_post_action(
  action: Action,
  result: unknown,
  replace: (answer: unknown) => unknown,
): Promise<unknown> {
  const { screen } = action;
  switch (action.post_action) {
    case 'close_reload':
      in_background(screen.reload_parent());
      remove_screen(screen);
      break;
    case 'close_dialog':
      remove_screen(screen);
      break;
    case 'clean_reload':
      in_background(screen.reload_parent());
      start_afresh(action);
      break;
    case 'reload_parent':
      in_background(screen.reload_parent());
      break;
    case 'reload_root_parent':
      in_background(screen.reload_root_screen());
      break;
    case 'close_reload_root_parent':
      in_background(screen.reload_root_screen());
      remove_screen(screen);
      break;
    case 'update_record':
      return replace(result);
    case 'self_reload':
      // The work is done, and the record is as the server answered it: a reload that fails takes nothing back.
      if (Array.isArray(result) && result[0] instanceof Record)
        await self_reload(screen, result[0]).catch(() => {});
      break;
  }
  return result;
}
