import type { Domain } from '../../expr/types';
import { Action } from '../../records/action/action';
import { execute_with, is_busy, press } from '../../records/action/execute';
import { target_of } from '../../records/action/links';
import { own } from '../../records/by-name';
import { is_one2many } from '../../records/record/field-index';
import type { Record } from '../../records/record/record';
import { begin_step } from '../../records/record/runs';
import { saved_somewhere } from '../../records/record-ids';
import { is_same_record } from '../../records/same-record';
import { isSingleRecordView } from '../../records/single-record';
import type { ActionDefinition, RecordId } from '../../records/types';
import { return_to_route } from '../../session/navigation/screen-names';
import { ask_person } from '../../session/notices/questions';
import { remove_screen } from '../../session/open-screens/screen-group';
import { same_id } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { note_discarded } from '../../session/unsaved-work';
import type { FlipDirection, FlipSession, SearchState, ViewGroupMember, ViewId } from '../types';
import { fill_domain } from './open-domain';
import { reload_data } from './reload';
import type { Screen } from './screen';
import { locate_in_session, take_over } from './search';

/** Adds a link to each view of the group that the user may see, after the server's own actions. */
export function create_view_group_actions(screen: Screen): void {
  const { navigation_mode } = screen;
  const links = screen.view_group.flatMap(view_id => group_link(screen, view_id) ?? []);
  if (links.length) screen.actions = [...screen.actions, ...links];

  const target_view_field = screen.default_open_view_field;
  if (target_view_field) {
    const modal = navigation_mode === 'modal';
    screen._dynamic_open_action = link_action(screen, {
      modal,
      target_view_field,
      description: 'Open',
      group_action: true,
    });
  }
}

/** Returns undefined if the user may not see the view. */
function group_link(screen: Screen, view_id: ViewId): Action | undefined {
  const { linked_navigation, navigation_mode } = screen;
  const route = screen.connection.getRouteById(view_id);
  if (!route) return undefined;
  const target = member(screen, view_id);
  const single = is_single(target);
  const link = link_action(screen, {
    target_view: route.id,
    description: route.sidebar ? route.sidebar.title : route.title,
    group_action: true,
    modal: screen.force_modal_navigation || (navigation_mode === 'modal' && single),
    include_current_search: linked_navigation && !!target && !single && !screen.single_record,
  });
  link.target_type = target?.type || false;
  return link;
}

function link_action(screen: Screen, definition: Partial<ActionDefinition>): Action {
  return new Action({ type: 'link', ...definition }, screen);
}

export function member(screen: Screen, view_id: ViewId): ViewGroupMember | null {
  const members = (screen.view_group_info && screen.view_group_info.members) || [];
  return members.find(({ id }) => same_id(id, view_id)) || null;
}

/** A view that the group doesn't list counts as one that shows many records. */
function is_single(target: ViewGroupMember | null): boolean {
  return !!target && isSingleRecordView(target);
}

export function modal_action(screen: Screen, target_view: ViewId): Action {
  return link_action(screen, { modal: true, target_view, inline_loading: true });
}

/** Called by hosts. If the screen must open dialogs, changes the action to do so. */
export function as_modal(screen: Screen, opening: Action): Action {
  if (screen.force_modal_navigation) opening.modal = true;
  return opening;
}

/** For a form, prefer the server's own link, which may have key fields and titles. */
export function switch_action(screen: Screen, view_id: ViewId): Action | undefined {
  const leads_there = ({ target_view }: Action) => same_id(target_view, view_id);
  const own = is_single(member(screen, view_id))
    ? screen.actions.find(link => link.type === 'link' && !link.group_action && leads_there(link))
    : undefined;
  return own || screen.view_group_actions.find(leads_there);
}

/** The link to the view that the record itself names. A record that names none opens in `group_view`, if there is one. */
function own_link(
  { _dynamic_open_action: opening }: Screen,
  record: Record | undefined,
  group_view: ViewId | undefined | false,
): Action | undefined {
  return opening && record && (target_of(opening, record) || !group_view) ? opening : undefined;
}

export async function open_in_view(
  screen: Screen,
  view_id: ViewId,
  records: readonly Record[],
): Promise<unknown> {
  const single = is_single(member(screen, view_id));
  const [first] = records;
  const own_opening = single && own_link(screen, first, view_id);
  if (own_opening) {
    const search = resolve_dynamic_open_domain(screen, first);
    return execute_with(own_opening, [...records], search);
  }
  const field = screen.field_instance;
  const inline = field && is_one2many(field) && field.open_member_inline(view_id, records);
  if (inline) return inline;
  const handled = await screen.modal_nav_handler?.(view_id, records);
  if (handled) return handled;

  // Create the link if the action is missing. The view may not list its group, or its actions may still be loading.
  const is_known = !screen.view_group.length || screen.view_group.some(id => same_id(id, view_id));
  const opening = screen.force_modal_navigation
    ? modal_action(screen, view_id)
    : (switch_action(screen, view_id) ?? (is_known ? group_link(screen, view_id) : undefined));
  if (!opening) return false;
  const id = single && first && records.length === 1 ? (first.id ?? first.get_value('id')) : 0;
  return execute_with(opening, [...records], saved_somewhere(id) ? [['id', '=', id]] : []);
}

/** The actions in a record's menu. A link to the current view itself is left out. */
export function record_actions(screen: Screen): Action[] {
  return screen.all_menu_actions.filter(
    ({ group_action, target_view }) => !group_action || !same_id(target_view, screen.id),
  );
}

/** Runs an action from a record's menu. A link to another view of the group opens the same record there. */
export function run_record_action(action: Action, records?: readonly Record[]): Promise<unknown> | undefined {
  const { screen, group_action, target_view } = action;
  if (is_busy(action, records)) return undefined;
  return group_action && target_view != null
    ? screen.open_in_view(target_view, records ?? screen.current_records)
    : press(action, records);
}

export async function open_record(screen: Screen, record: Record | false | undefined): Promise<unknown> {
  const records = record ? [record] : screen.current_records;
  const [first] = records;
  const modal = screen.force_modal_navigation || undefined;
  const own_opening = own_link(screen, first, screen.default_open_view_id);
  if (own_opening) {
    const search = resolve_dynamic_open_domain(screen, first);
    return execute_with(own_opening, records, search, { modal });
  }
  if (screen.default_open_view_id) return screen.open_in_view(screen.default_open_view_id, records);
  const { default_action, line_form_field } = screen;
  if (first && line_form_field && !leads_on(default_action, first))
    return line_form_field.openMemberForm(first);
  return !!default_action && execute_with(default_action, records, [], { modal });
}

/** Whether `opening` can open this line. If not, the line opens in the form in which it was added. */
function leads_on(opening: Action | undefined, { id }: Record): boolean {
  if (!opening) return false;
  const { name, type, target_view, target_view_field, screen } = opening;
  if (own(screen.actions_map, name)) return true;
  return saved_somewhere(id) && (type !== 'link' || !!target_view || !!target_view_field);
}

export function open_new_in_view(screen: Screen, target_view: ViewId): Promise<unknown> {
  const modal = screen.navigation_mode === 'modal';
  const description = 'New';
  const opening = { modal, target_view, description, group_action: true, inline_loading: true };
  return link_action(screen, opening).execute([]);
}

export function back_to_list(screen: Screen): Promise<unknown> | false | undefined {
  if (screen.modal) {
    screen._on_modal_close?.();
    remove_screen(screen);
    return undefined;
  }
  const { back_view_id: origin, connection, navigate } = screen;
  if (!origin) return false;
  const route = member(screen, origin) ? undefined : connection.getRouteById(origin);
  if (!route || !navigate) return screen.switch_to_view(origin);
  return_to_route(connection, navigate, route);
  return undefined;
}

/** The search that opens a record in the view named by its own field. */
export function resolve_dynamic_open_domain(screen: Screen, record: Record | false | undefined): Domain {
  const template = screen.view_group_info && screen.view_group_info.default_open_view_domain;
  return template && record ? fill_domain(template, name => record.get_value(name)) : [];
}

export function request_flip(screen: Screen, direction: FlipDirection): void {
  const session = screen.flip_session;
  if (!session || !(direction === 'next' ? session.has_next() : session.has_prev())) return;
  const flip = () => in_background(screen._do_flip(session, direction));
  if (!screen.has_pending_changes()) {
    flip();
    return;
  }
  const save_and_flip = async (is_wanted: () => boolean) => {
    if ((await screen.save_before_reload()) && is_wanted()) flip();
  };
  const discard_and_flip = () => {
    note_discarded(screen);
    flip();
  };
  ask_person(
    screen.connection,
    'You have unsaved changes. Save before moving to the next record?',
    [
      ['Save', 'primary', save_and_flip],
      ['Discard', 'secondary', discard_and_flip],
      ['Cancel', ''],
    ],
    { html: true, back: true, once: true },
  );
}

export async function do_flip(screen: Screen, session: FlipSession, direction: FlipDirection): Promise<void> {
  const field = screen.field_instance;
  if (field && is_one2many(field)) {
    field.flip_to(screen, field.get_flip_session(), direction);
    return;
  }
  const { data } = screen;
  const step = begin_step();
  data.step = step;
  const neighbour = direction === 'next' ? session.next() : session.prev();
  const { index } = session;
  // The user may step on or open something else before the record is there. Then show only the last one.
  const is_last = () => screen.data.step === step && session.index === index;
  try {
    await show_neighbour(screen, session, neighbour, is_last);
  } finally {
    if (data.step === step) data.step = undefined;
  }
}

async function show_neighbour(
  screen: Screen,
  session: FlipSession,
  neighbour: ReturnType<FlipSession['next']>,
  is_last: () => boolean,
): Promise<void> {
  const { action_id } = screen;
  const search_of = (id: RecordId): SearchState => ({
    current_search: [['id', '=', id]],
    action_params: [],
    action_id,
  });
  const was_typed_in = typed_since_now(screen);
  const id = await neighbour;
  if (id === null || !is_last()) return;
  // If a former link still waits for its record, its question must not open over this one.
  screen.unopened_link = undefined;
  const is_too_late = () => !is_last() || was_typed_in();
  const { active_record: former } = screen;
  const answer = await screen.do_search(search_of(id), false, { is_too_late }).catch(() => false);
  const { active_record: shown } = screen;
  if (!is_last() || !shown) return;
  if (answer) locate_in_session(screen);
  // The user has returned before the next record came. The lists of the shown one still have the discarded rows.
  if (answer && is_same_record(former, shown)) return reload_data(screen, true);
  if (answer !== false) return;
  // The former record is still shown, so the next step must start there, and a reload must read this one.
  session.locate(shown.id);
  take_over(screen, search_of(shown.id));
}

/** Returns a function that tells whether the user has typed since now. If so, the current record stays open. */
function typed_since_now(screen: Screen): () => boolean {
  const record = screen.active_record;
  if (!record) return () => false;
  const was_edited = screen.has_pending_changes();
  const { edits } = record.work;
  const { position } = edits;
  // Earlier edits don't count, because the user has discarded them.
  return () => (was_edited ? edits.position > position : screen.has_pending_changes());
}
