/*
 * Requests data for the role that is shown, checks the shape of the answers and puts them into the
 * editor's fields. Answers may arrive late, so loads that depend on the role or on a filter take a
 * token from `editor.tasks` and drop what is outdated. `read_of_role` does this for suggestions,
 * matrix and preview, while the picker also compares its filter. Picked views are collected in the
 * picker and enter the menu together through `editor.dropNew`.
 */
import { runInAction } from 'mobx';
import type { ViewId } from '../../screens/types';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import {
  is_anything,
  is_id,
  list_of,
  object_with,
  object_with_list,
  optional,
  type Shape,
} from '../../session/requests/reading';
import { write } from '../../session/requests/writing';
import { read } from '../expect-answer';
import { type Answer, is_accepted } from '../files/package';
import type { RoleEditorScreen, ViewPickerState } from './role-editor';
import type { NodeId, RoleView } from './role-tree';

/** The panes beside the role's menu: suggestions, icons, the view picker, the access matrix and the preview. */

/** Views that may be missing in the menu. */
export interface Suggestions {
  suggested: readonly RoleView[];
  [name: string]: unknown;
}
export interface Icons {
  records?: readonly unknown[];
  bundled?: readonly unknown[];
}
/** The menu as one user sees it. The server sends more members than those named here. The host gets them all. */
export interface MenuPreview {
  user?: { id: number | string } | null;
  [name: string]: unknown;
}

const is_list = list_of(is_anything);
const is_views = list_of(object_with<RoleView>({ id: is_id }));
const is_suggestions = object_with<Partial<Suggestions>>({ suggested: optional(is_views) });
const is_icons = object_with<Icons>({ records: optional(is_list), bundled: optional(is_list) });
const is_preview = object_with<MenuPreview>({ user: optional(object_with({ id: is_id })) });
const is_found = object_with_list<{ results: RoleView[]; total?: number }>('results', is_views);

/**
 * Also the step between pages: the offset of the next page is the number of results already there,
 * so 0, 50, 100.
 */
const page_size = 50;
/**
 * In milliseconds. Each change of the filter starts the wait again.
 */
const filter_delay = 250;

interface Reading {
  /** The editor's flag that is true during the load. */
  busy?: 'matrixLoading' | 'previewLoading';
  args?: object;
}

/** Loads something for the role. The answer is dropped if a newer request has started, or if another role is shown. */
async function read_of_role<T>(
  editor: RoleEditorScreen,
  path: string,
  fits: Shape<T>,
  show: (answer: T) => void,
  { busy, args = {} }: Reading = {},
): Promise<void> {
  // Kept from before the request, because `editor.roleId` may be another one when the answer
  // arrives.
  const id = editor.roleId;
  if (!id) return;
  // The path is also the name of the task, so `set_matrix_level` can outdate a running load by
  // beginning 'matrix'.
  const is_latest = editor.tasks.begin(path);
  if (busy) editor[busy] = true;
  const answer = await read(editor, `/role/${id}/${path}`, { ...args }, fits);
  // An outdated call leaves the busy flag alone, since it now belongs to the newer request.
  if (!is_latest()) return;
  runInAction(() => {
    if (!(answer instanceof Failure) && editor.roleId === id) show(answer);
    if (busy) editor[busy] = false;
  });
}

export function load_suggestions(editor: RoleEditorScreen): Promise<void> {
  return read_of_role(editor, 'views', is_suggestions, answer => {
    editor.catalog = { ...answer, suggested: answer.suggested ?? [] };
  });
}

export async function load_icons(editor: RoleEditorScreen): Promise<void> {
  const { records, bundled } = editor.icons;
  // If both lists came back empty, or the request failed, the next call asks again.
  if (records?.length || bundled?.length) return;
  const icons = await read(editor, '/role/icons', {}, is_icons);
  if (!(icons instanceof Failure))
    editor.icons = { records: icons.records ?? [], bundled: icons.bundled ?? [] };
}

/** Loads a view's fields or actions. Each view is tried once, even if that fails. */
export async function load_of_view(
  editor: RoleEditorScreen,
  name: 'viewFields' | 'viewActions',
  path: string,
  view_id: ViewId,
): Promise<void> {
  // A failed load stores an empty list, which counts as an own key here and so prevents another
  // request.
  if (!view_id || Object.hasOwn(editor[name], view_id)) return;
  const list = await read(editor, `${path}/${view_id}`, {}, is_list);
  // The lists are read again after the wait, so those of other views that arrived meanwhile are
  // kept.
  editor[name] = { ...editor[name], [view_id]: list instanceof Failure ? [] : list };
}

// The view picker

export function stop_picker(editor: RoleEditorScreen) {
  clearTimeout(editor.picker_timer);
}

export function open_picker(editor: RoleEditorScreen, target: NodeId | null | undefined) {
  stop_picker(editor);
  // Without a target, the one that was set before stays.
  if (target !== undefined && target !== null) editor.setAddTarget(target);
  editor.picker = {
    query: '',
    type: '',
    hideDev: true,
    results: [],
    total: 0,
    loading: true,
    selected: [],
  };
  in_background(editor._fetchPicker(true));
}

export function filter_picker(editor: RoleEditorScreen, filter: Partial<ViewPickerState>) {
  if (!editor.picker) return;
  // Set before the delay, not just with the request, so that `loadMorePicked` can't fetch a
  // further page for the new filter and add it to results of the old one.
  editor.picker = { ...editor.picker, ...filter, loading: true };
  stop_picker(editor);
  editor.picker_timer = setTimeout(() => in_background(editor._fetchPicker(true)), filter_delay);
}

export async function fetch_picker(editor: RoleEditorScreen, first: boolean): Promise<void> {
  const id = editor.roleId;
  if (!editor.picker || !id) return;
  // These values are compared with the picker's after the request. The number of results gives the
  // offset.
  const { query, type, hideDev, results } = editor.picker;
  editor.picker = { ...editor.picker, loading: true };
  const args = {
    browse: 1,
    q: query,
    type,
    offset: first ? 0 : results.length,
    limit: page_size,
    dev: hideDev ? 0 : 1,
  };
  const is_latest = editor.tasks.begin('picker');
  const answer = await read(editor, `/role/${id}/views`, args, is_found);
  // Read again after the wait: the picker may be closed by now, and views picked meanwhile must
  // not be lost.
  const { picker } = editor;
  // The token alone isn't enough. While the delay of a new filter runs, no newer request has begun
  // yet, but the answer already belongs to the old filter.
  const is_wanted =
    picker && picker.query === query && picker.type === type && picker.hideDev === hideDev && is_latest();
  if (!is_wanted) return;
  if (answer instanceof Failure) {
    // The results so far stay, so a failed further page loses nothing.
    editor.picker = { ...picker, loading: false };
    return;
  }
  const found = answer.results;
  editor.picker = {
    ...picker,
    results: first ? found : [...picker.results, ...found],
    total: answer.total ?? 0,
    loading: false,
  };
}

export function toggle_picked(editor: RoleEditorScreen, view: RoleView) {
  const { picker } = editor;
  if (!picker) return;
  // Compared by id, because a later search delivers the same view as another object. With A and B
  // picked, toggling A leaves one of two, so it was picked and B remains. Toggling C leaves both,
  // so C is appended.
  const others = picker.selected.filter(({ id }) => id !== view.id);
  const is_picked = others.length < picker.selected.length;
  editor.picker = { ...picker, selected: is_picked ? others : [...others, view] };
}

export function add_picked(editor: RoleEditorScreen): NodeId[] {
  const { picker } = editor;
  // The role is loading or saving. Keep the picked views.
  if (!picker || editor.locked) return [];
  // Read once, so that all picked views go to the same place.
  const target = editor.addTargetNode;
  // `dropNew` returns null for a view that is already in the menu. The empty list in its stead
  // keeps it out of `placed` and out of the count.
  const placed = picker.selected.flatMap(view => {
    const options = { quiet: true };
    const position = target ? 'inside' : 'after';
    return editor.dropNew({ kind: 'view', view }, target?.id ?? null, position, options) ?? [];
  });
  editor.closePicker();
  if (placed.length) {
    editor.select(placed.at(-1)!);
    editor._snack(placed.length === 1 ? '1 view added' : `${placed.length} views added`, 'success');
  }
  return placed;
}

// Matrix and preview

export function load_matrix(editor: RoleEditorScreen): Promise<void> {
  const show = (answer: Answer) => {
    editor.matrix = answer;
  };
  return read_of_role(editor, 'matrix', is_accepted, show, { busy: 'matrixLoading' });
}

export async function set_matrix_level(
  editor: RoleEditorScreen,
  role: number,
  view_id: number,
  level: string,
): Promise<void> {
  const id = editor.roleId;
  if (!id) return;
  // A change to the shown role loads it again below, which would overwrite unsaved edits. Rows of
  // other roles can be changed at any time.
  if (role === id && editor.dirty) {
    editor._snack('Save or discard your menu changes first');
    return;
  }
  // A running load of the matrix may lack this change, so drop its answer.
  const is_latest = editor.tasks.begin('matrix');
  // The dropped load won't clear its flag any more.
  editor.matrixLoading = false;
  const matrix = await write(editor, 'POST', `/role/${id}/matrix`, { role, view_id, level }, is_accepted);
  if (editor.roleId !== id) return;
  // After a failure it is unknown which level the server holds, so ask for the matrix.
  if (matrix instanceof Failure) return editor.loadMatrix();
  // If several changes overlap, only the answer to the newest one is shown.
  if (is_latest()) editor.matrix = matrix;
  // Checked a second time, since the user may have started to edit during the request.
  if (role === id && !editor.dirty) await editor.loadRole(id);
}

export async function load_preview(
  editor: RoleEditorScreen,
  user?: number | string | null,
  env?: string,
): Promise<void> {
  if (!editor.roleId) return;
  // Undefined keeps the chosen user, whereas null clears the choice and leaves it to the server.
  if (user !== undefined) editor.previewUser = user;
  if (env) editor.previewEnv = env;
  const { previewUser, previewEnv } = editor;
  const show = (answer: MenuPreview) => {
    editor.previewData = answer;
    // Takes over the server's user only if none is chosen.
    if (answer.user && editor.previewUser === null) editor.previewUser = answer.user.id;
  };
  const args = { env: previewEnv, ...(previewUser && { user: previewUser }) };
  await read_of_role(editor, 'preview', is_preview, show, { busy: 'previewLoading', args });
}
