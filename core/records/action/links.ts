import { domain_to_object } from '../../expr/common/domains';
import { and_domains } from '../../expr/domain/join';
import { browseObject, evalExpr, filled_text } from '../../expr/templates';
import type { Clause, Domain } from '../../expr/types';
import type { Screen } from '../../screens/screen/screen';
import type { ScreenCallback, SearchState, ViewId } from '../../screens/types';
import { note_left_list } from '../../session/navigation/navigation-session';
import { go_to_route } from '../../session/navigation/screen-names';
import { add_screen } from '../../session/open-screens/add-screen';
import { same_id } from '../../session/requests/answers';
import { is_id } from '../../session/requests/reading';
import type { Record } from '../record/record';
import { isSingleRecordView } from '../single-record';
import type { Action } from './action';
import { open_server_link } from './external-link';

interface LinkOptions {
  initialize_callback: ScreenCallback;
  parent_ref: unknown;
  extra: Domain;
  /** The screen over which a dialog opens, instead of the action's own. */
  owner: Screen | false;
  /** Opens a dialog even if the target has a route. */
  modal: boolean;
}

/** The value of a path that leads through a record's relations, or through the record around the screen. */
function path_value(screen: Screen, record: Record, path: string): unknown {
  const { parent_record } = screen;
  if (path.startsWith('_parent_record.') && !parent_record) return undefined;
  const parent_values = parent_record ? parent_record.get_all_values() : undefined;
  return browseObject(record.get_all_values(), path, undefined, undefined, parent_values);
}

const key_of = (screen: Screen, record: Record, name: string): unknown =>
  name.includes('.') ? path_value(screen, record, name) : record.get_value(name);

/** The value of a key field: a single value for one record, a list for several. */
function key_value(action: Action, records: readonly Record[], name: string): unknown {
  const { screen, multiple_records } = action;
  const values = records.map(record => key_of(screen, record, name));
  if (values.length > 1) return values.every(Array.isArray) ? values.flat() : values;
  const [value] = values;
  return multiple_records && !Array.isArray(value) ? [value] : value;
}

/** The view that a link opens. The record may name it. Empty if it names none. */
export function target_of({ screen, target_view, target_view_field }: Action, record?: Record): ViewId {
  const named = target_view_field && record && path_value(screen, record, target_view_field);
  // The path of a value that the record lacks gives its own name.
  return target_view ?? (is_id(named) && named !== target_view_field ? named : '');
}

function key_clauses(action: Action, records: readonly Record[]): Clause[] {
  const clauses: Clause[] = [];
  for (const name of action.getKeyFields().filter(Boolean)) {
    if (name === '_model') clauses.push([name, '=', action.keywords[name]]);
    else if (records.length) clauses.push([name, '=', key_value(action, records, name)]);
  }
  return clauses;
}

function link_state(action: Action, records: readonly Record[], extra: Domain): SearchState {
  const current = action.include_current_search ? action.screen.current_search : [];
  return {
    current_search: and_domains(current, extra),
    action_params: key_clauses(action, records),
    action_id: action.id,
    _action_id: { value: action.id },
  };
}

/** The title of the opened view, by action id. For several records: the fixed text once, then all their values. */
function link_titles(action: Action, records: readonly Record[]): { [action_id: string]: { title: string } } {
  const template = action.target_title;
  if (!template || !records.length) return {};
  const filled = (text: string) =>
    records.map(record => filled_text(evalExpr(record.get_all_values(), text)));
  const groups = template.match(/\{[^}]+\}/g);
  const title =
    groups && records.length > 1
      ? template.replace(/\{[^}]+\}/g, '') + filled(groups.join('')).join(',')
      : filled(template)[0]!;
  return { [action.id]: { title } };
}

function refuse(screen: Screen, message: string): false {
  screen.notifications.addSnack({ message, level: 'error' });
  return false;
}

const is_in_dialog = ({ is_open, parent }: Screen): boolean =>
  !!is_open || (!!parent && is_in_dialog(parent));

/** A link to the view behind an open dialog opens another dialog: the user would not see that view change. */
const is_covered = (screen: Screen, route: ViewId) =>
  same_id(route, screen.root_screen.id) && is_in_dialog(screen);

/**
 * The records of `parent` that a dialog over it belongs to. If the action has closed its own dialog, these are the ones
 * that this dialog was opened for.
 */
function records_of(
  parent: Screen,
  screen: Screen,
  records?: readonly Record[],
): readonly Record[] | undefined {
  if (screen !== parent)
    return screen.parent ? records_of(parent, screen.parent, screen.opened_for) : undefined;
  const own = records?.filter(record => record.screen === parent && !record._is_filter);
  return own?.length ? own : undefined;
}

export async function open_link(
  action: Action,
  records: readonly Record[],
  { initialize_callback, parent_ref, extra, owner, modal }: LinkOptions,
): Promise<Screen | ViewId | false> {
  const { screen } = action;
  const { connection } = screen;
  if (action.visible_on_select && !records.length)
    return refuse(screen, 'Seleccione un registro para ejecutar esta acción');
  if (records.length > 1 && !action.multiple_records)
    return refuse(screen, 'Seleccione sólo un registro para ejecutar esta acción');

  const state = link_state(action, records, extra || []);
  const target = target_of(action, records[0]);
  const route = connection.getRouteById(target);
  if (!route && !action.inline_loading && !action.target_view_definition)
    return refuse(screen, 'No tiene acceso a esta vista.');

  const titles = link_titles(action, records);
  const navigate = screen.navigate || screen.root_screen.navigate;
  if (modal || !navigate || !route || is_covered(screen, route.id)) {
    const definition = action.target_view_definition || (await action.loadTargetDefinition(target));
    if (!definition) return refuse(screen, 'No tiene acceso a esta vista.');
    action.maybe_update_navigation_session(target, true);
    const context = { ...domain_to_object(state.current_search ?? []), ...screen.search_context };
    const parent = owner || screen;
    const opened = add_screen(
      parent.modal_childs,
      { ...definition, parent_ref },
      { search: state, titles, modal: true, parent, initialize_callback, context },
    );
    if (opened) opened.opened_for = records_of(parent, screen, records);
    if (opened && action.modal_style) opened.add_style({ modal: action.modal_style });
    return opened;
  }

  action.maybe_update_navigation_session(target);
  if (state.current_search?.length) state.search = [...state.current_search];
  go_to_route(connection, navigate, route, state, titles);
  return route.id;
}

/** Remembers the list that the user leaves, so that the opened form can step through it and return to it. */
export function maybe_update_navigation_session(screen: Screen, target: ViewId, stays: boolean) {
  note_left_list(screen, stays);
  // A dialog has a place of its own, and the list behind it isn't left.
  if (stays || screen.modal) return;
  const group = screen.view_group_info;
  const member = group && group.linked_navigation && group.members?.find(({ id }) => same_id(id, screen.id));
  // For a tile or an embedded list, the view around it remembers the place.
  if (!group || !member || screen.is_childed) return;
  const session = screen.connection.ensureNavigationSession(group.id);
  if (!isSingleRecordView(member)) {
    session.capture(screen);
    session.arm_restore(screen.id);
  }
  if (same_id(session.origin_view_id, target) && !same_id(target, screen.id)) session.arm_restore(target);
}

/** Opens an address outside the app, which the server gives for these records. */
export async function open_external_link(
  action: Action,
  records: readonly Record[],
  extra: Domain,
): Promise<string | false> {
  const { screen } = action;
  if (action.visible_on_select && !records.length)
    return refuse(screen, 'Seleccione un registro para ejecutar esta acción');

  return open_server_link(screen, '/actions/sao_link', {
    action_id: action.id,
    action_params: external_clauses(action, records),
    selected_ids: records.map(({ id }) => id),
    current_search: and_domains(action.sao_include_current_search && screen.current_search, extra),
  });
}

function external_clauses(action: Action, records: readonly Record[]): Clause[] {
  if (!records.length) return [];
  const names = action.getKeyFields().filter(Boolean);
  return names.map(name => {
    if (name === '_model') return [name, '=', action.keywords[name]];
    const values = records.map(record => key_of(action.screen, record, name));
    return [name, '=', action.multiple_records ? values : values[0]];
  });
}
