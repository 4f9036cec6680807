/*
 * Holds the state of the role editor and offers the actions on it. The work is done by functions
 * in `edits`, `panes` and `saving`, which receive the screen and write to its fields. A load fills
 * the draft, edits replace parts of it and count as changes, and a save sends the body built from
 * it. Computed values such as `locked`, `selected` and `usedViewIds` are derived from the draft,
 * and the functions rely on them. The panes keep their data in separate fields.
 */
import { action, computed, observable, observableRef } from 'mobx';
import { known_to_server } from '../../records/record-ids';
import type { ViewId } from '../../screens/types';
import { in_background } from '../../session/requests/background';
import { Creation } from '../creation';
import { DraftEditorScreen } from '../draft-editor';
import type { Answer } from '../files/package';
import * as edits from './edits';
import * as panes from './panes';
import {
  type Collapsed,
  type MenuRow,
  type NodeId,
  type Position,
  type RoleMenuNode,
  type RoleView,
  roleTree,
  type Tree,
} from './role-tree';
import * as saving from './saving';

export interface Role {
  id: number;
  name?: string;
  custom_home_view?: unknown;
  sequence?: number | null;
  readonly?: boolean;
  [name: string]: unknown;
}
/** Lets the role open a view that isn't in its menu. */
export interface RoleSupportingLine {
  id: number;
  view: RoleView | null;
  [name: string]: unknown;
}
export interface RoleLinkedView {
  /** The role's line that grants the view. */
  line?: number | null;
  view: { id: number };
}
export interface ViewPickerState {
  query: string;
  type: string;
  /** Leaves out views that are being developed. */
  hideDev: boolean;
  results: readonly RoleView[];
  total: number;
  loading: boolean;
  /** In the order in which they were picked. */
  selected: readonly RoleView[];
}

/** Edits what a role may see and open: its menu, and its access to other views. */
export class RoleEditorScreen extends DraftEditorScreen<saving.RoleEditorPayload> {
  // The draft. Its lists and objects are replaced, never changed in place.
  @observableRef accessor role: Role | null = null;
  /**
   * `setRoleValue` writes here and leaves `role` as it is.
   */
  @observableRef accessor roleDraft: { readonly [name: string]: unknown } = {};
  /**
   * A tree changed in place would go unnoticed: observers react only to a new reference, and
   * `change_menu` compares by identity.
   */
  @observableRef accessor menu: Tree = [];
  @observableRef accessor supporting: readonly RoleSupportingLine[] = [];
  @observableRef accessor linked: { [key: string]: RoleLinkedView } = {};
  /**
   * Stored lines that were taken out of the menu. New entries never get in here.
   */
  @observableRef accessor deleted: readonly NodeId[] = [];
  @observableRef accessor grants: readonly { view: number }[] = [];
  /**
   * Ids of lines, whereas `grants` has ids of views, as a granted view has no line before the
   * save.
   */
  @observableRef accessor revokes: readonly number[] = [];
  @observable accessor selectedId: NodeId | null = null;
  @observableRef accessor collapsed: Collapsed = {};
  /**
   * May name a node that is gone or can't hold others. `addTargetNode` checks that.
   */
  @observable accessor addTarget: NodeId | null = null;
  /** The server's answer to the last load or save. */
  stored: Partial<saving.RoleEditorPayload> = {};

  // A new role
  @observableRef accessor newRole: { name: string; group: number | string } = { name: '', group: '' };
  @observableRef accessor roleGroups: readonly unknown[] | null = null;
  @observable accessor creating = false;
  @observable accessor createError: string | null = null;
  readonly creation = new Creation(this);

  // The panes around the menu
  @observable accessor mode = 'menu';
  @observableRef accessor catalog: panes.Suggestions = { suggested: [] };
  /**
   * Null while the picker is closed. Answers that arrive then are dropped.
   */
  @observableRef accessor picker: ViewPickerState | null = null;
  @observableRef accessor icons: panes.Icons = { records: [], bundled: [] };
  /**
   * By view id. An empty list may also mean that the load failed, and it isn't tried again.
   */
  @observableRef accessor viewFields: { readonly [view_id: string]: readonly unknown[] } = {};
  @observableRef accessor viewActions: { readonly [view_id: string]: readonly unknown[] } = {};
  @observableRef accessor matrix: Answer | null = null;
  @observable accessor matrixLoading = false;
  @observableRef accessor previewData: panes.MenuPreview | null = null;
  @observable accessor previewLoading = false;
  /**
   * Null until a user is chosen or the first preview names one.
   */
  @observable accessor previewUser: number | string | null = null;
  @observable accessor previewEnv = 'web';
  picker_timer?: ReturnType<typeof setTimeout>;

  async open(subject: number | 'new'): Promise<void> {
    if (subject === 'new') this.turn_to(subject);
    else await this.loadRole(subject);
  }
  override destroy(): void {
    super.destroy();
    // Otherwise a delayed search could still start after the screen is gone.
    panes.stop_picker(this);
  }

  @computed get busy(): boolean {
    return this.saving || this.loading;
  }
  /** True while the role can't be edited: it is loading, saving, or not loaded. */
  @computed get locked(): boolean {
    // Without a role, edits must not be accepted either: after a failed load they would have no
    // role to belong to.
    return this.busy || !this.role;
  }
  @computed get readonlyRole(): boolean {
    return !!this.role?.readonly;
  }
  @computed get isNewRole(): boolean {
    return !!this.active_record && !known_to_server(this.active_record.id);
  }
  get roleId(): number | null {
    return this.role?.id ?? null;
  }
  @computed get selected(): RoleMenuNode | null {
    // 'role' can be selected as well, but it is no node of the menu.
    if (this.selectedId === null || this.selectedId === 'role') return null;
    return roleTree.findNode(this.menu, this.selectedId)?.node ?? null;
  }
  @computed get addTargetNode(): RoleMenuNode | null {
    // The target may have been removed or be of a kind that can't nest. Null then makes the
    // callers add at the top level.
    const node = roleTree.findNode(this.menu, this.addTarget)?.node;
    return node && roleTree.canNest(node) ? node : null;
  }
  @computed get rows(): MenuRow[] {
    return roleTree.visibleRows(this.menu, this.collapsed);
  }
  @computed get usedViewIds(): Set<ViewId> {
    // A line without a view adds nothing. Revoked lines have already left `supporting`, so their
    // views count as unused unless the menu has them.
    const supporting = this.supporting.flatMap(({ view }) => view?.id ?? []);
    return new Set([...roleTree.viewIdsIn(this.menu), ...supporting]);
  }
  @computed get menuNotes(): Map<NodeId, string[]> {
    return roleTree.menuNotes(this.menu);
  }

  _touch(): void {
    // `edits` calls this after a change has been made, and not for edits that it ignores.
    this.changes++;
  }

  // Loading and saving
  readonly is_payload = saving.is_payload;
  path_of(id: number): string {
    return `/role/${id}/editor`;
  }
  _apply(payload: saving.RoleEditorPayload): void {
    saving.apply(this, payload);
  }
  clear_draft(): void {
    // Also stops a delayed search, which would otherwise run for the next role.
    this.closePicker();
    this.creation.forget();
    this.catalog = { suggested: [] };
    // An empty payload takes the same way as a loaded one, so the draft is reset in one place.
    saving.apply(this, {});
  }
  take_over_saved(now: saving.RoleEditorPayload): void {
    saving.take_over_saved(this, now);
  }
  loadRole(id?: number): Promise<void> {
    return saving.load(this, id);
  }
  /**
   * Loads the stored role again instead of undoing single edits. If that load fails, the draft
   * stays as it was.
   */
  discard(): Promise<void> {
    return this.loadRole();
  }
  savePayload(): saving.RoleDraft {
    return saving.body_of(this);
  }
  save(): Promise<boolean> {
    return saving.save(this);
  }
  @action setNewRoleValue(name: 'name' | 'group', value: string): void {
    this.newRole = { ...this.newRole, [name]: value };
    // The message belonged to the former input.
    this.createError = null;
  }
  loadRoleGroups(): Promise<void> {
    return saving.load_groups(this);
  }
  createRole(): Promise<number | null> {
    return saving.create(this);
  }

  // Selection
  @action select(id: NodeId | null): void {
    this.selectedId = id;
    // `selected` is computed from the id set just before, so it is already the new node. Selecting
    // it again sends no second request, since the loaded fields are kept by view.
    const node = this.selected;
    if (node?.type === 'view' && node.view) in_background(this.loadViewFields(node.view.id));
  }
  @action toggleCollapsed(id: NodeId): void {
    // An id that isn't listed counts as unfolded, so its first toggle folds it.
    this.collapsed = { ...this.collapsed, [id]: !this.collapsed[id] };
  }
  @action setAddTarget(id: NodeId | null): void {
    this.addTarget = id;
  }

  // Edits
  @action setRoleValue(name: string, value: unknown): void {
    edits.set_role_value(this, name, value);
  }
  /**
   * The type of the patch is taken from `roleTree.updateNode`, so the two can't drift apart.
   */
  @action updateNode(id: NodeId, patch: Parameters<typeof roleTree.updateNode>[2]): void {
    edits.change_menu(this, roleTree.updateNode(this.menu, id, patch));
  }
  @action moveNode(id: NodeId, target: NodeId | null, position: Position): void {
    edits.move(this, id, target, position);
  }
  @action shiftNode(id: NodeId, direction: string): void {
    edits.shift(this, id, direction);
  }
  @action removeNode(id: NodeId): void {
    edits.remove(this, id);
  }
  @action dropNew(
    item: edits.NewItem,
    target: NodeId | null,
    position: Position,
    options: { quiet?: boolean } = {},
  ): NodeId | null {
    return edits.drop_new(this, item, target, position, !!options.quiet);
  }
  @action addView(view: RoleView): NodeId | null {
    // With a target the view goes into it. Otherwise 'after' with a null target puts it at the end
    // of the top level.
    const target = this.addTargetNode;
    return this.dropNew({ kind: 'view', view }, target?.id ?? null, target ? 'inside' : 'after');
  }
  @action promoteSupporting(line_id: number, target: NodeId | null, position: Position): void {
    edits.promote(this, line_id, target, position);
  }
  @action grantLinked(view: { id: number }): void {
    edits.grant(this, view);
  }
  @action revokeLine(line_id: number): void {
    edits.revoke(this, line_id);
  }
  linkedState(entry: RoleLinkedView): 'granted' | 'revoked' | 'pending' | 'missing' {
    return edits.state_of_link(this, entry);
  }

  // Panes
  @action setMode(mode: string): void {
    this.mode = mode;
    // The matrix is loaded only if there is none yet, but the preview each time it is opened.
    if (mode === 'matrix' && !this.matrix) in_background(this.loadMatrix());
    if (mode === 'preview') in_background(this.loadPreview());
  }
  @action openPicker(target?: NodeId | null): void {
    panes.open_picker(this, target);
  }
  @action closePicker(): void {
    panes.stop_picker(this);
    this.picker = null;
  }
  /**
   * Callers can pass only the three filter members, so they can't overwrite the results or the
   * picked views.
   */
  @action setPickerFilter(filter: Partial<Pick<ViewPickerState, 'query' | 'type' | 'hideDev'>>): void {
    panes.filter_picker(this, filter);
  }
  /**
   * `first` starts at offset 0 and replaces the results. Otherwise the next page is appended.
   */
  _fetchPicker(first: boolean): Promise<void> {
    return panes.fetch_picker(this, first);
  }
  async loadMorePicked(): Promise<void> {
    const { picker } = this;
    // With a total of 120, pages are fetched at 50 and 100 results, and at 120 it stops. The check
    // of `loading` keeps one page from being requested twice.
    if (picker && !picker.loading && picker.results.length < picker.total) await this._fetchPicker(false);
  }
  @action togglePicked(view: RoleView): void {
    panes.toggle_picked(this, view);
  }
  @action addPicked(): NodeId[] {
    return panes.add_picked(this);
  }
  loadSuggestions(): Promise<void> {
    return panes.load_suggestions(this);
  }
  _loadIcons(): Promise<void> {
    return panes.load_icons(this);
  }
  loadViewFields(view_id: ViewId): Promise<void> {
    return panes.load_of_view(this, 'viewFields', '/role/view_fields', view_id);
  }
  loadViewActions(view_id: ViewId): Promise<void> {
    return panes.load_of_view(this, 'viewActions', '/role/view_actions', view_id);
  }
  loadMatrix(): Promise<void> {
    return panes.load_matrix(this);
  }
  /**
   * `role_id` is the role whose level changes, which may be another one than the role shown.
   */
  setMatrixLevel(role_id: number, view_id: number, level: string): Promise<void> {
    return panes.set_matrix_level(this, role_id, view_id, level);
  }
  /**
   * Omitted arguments keep the former choice. A null user resets it.
   */
  loadPreview(user?: number | string | null, env?: string): Promise<void> {
    return panes.load_preview(this, user, env);
  }
}
