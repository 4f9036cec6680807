/*
 * Makes a screen into a board: each column has its own group of records, and the screen's records
 * are those of all columns together. The mode decides where columns come from and what a move
 * does: "grouping" finds them on the server and allows no moves, "workflow" runs a transition, and
 * otherwise a move writes the group field. A search starts in `columns`, a drag goes from
 * `moveCard` to `moves`, and forms are opened by `cards`. These modules get the screen as an
 * argument, and `moves` calls back its methods to show, save and place a card. The shared state is
 * the list `columns`.
 */
import { action, observableRef } from 'mobx';
import type { Domain } from '../../expr/types';
import { Action } from '../../records/action/action';
import type { Record } from '../../records/record/record';
import type { RecordGroup } from '../../records/record-group';
import type { RecordGroupHost } from '../../records/record-group-host';
import type { RecordId, RecordValues } from '../../records/types';
import { refuse_without_action } from '../../screens/screen/save';
import { Screen } from '../../screens/screen/screen';
import type { MaybeSearch, ViewId } from '../../screens/types';
import { latest_only } from '../../session/requests/latest';
import * as cards from './cards';
import * as columns from './columns';
import * as moves from './moves';
import type {
  ColumnDescriptor,
  KanbanColumn,
  KanbanColumnEntry,
  KanbanConfig,
  KanbanMode,
  KanbanTransition,
} from './types';

/**
 * Anything but an array counts as empty. An array is returned itself, not as a copy.
 */
const list_of = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);

/** A kanban board: records are cards in columns, and the user drags them from one column to another. */
export class KanbanScreen extends Screen {
  /** In the order in which they show. Never changed in place, only replaced. */
  @observableRef accessor columns: readonly KanbanColumn[] = [];
  /**
   * Gives each build a check that tells whether it is still the latest one.
   */
  private readonly builds = latest_only();
  private made_transition_action: Action | undefined;

  // The configuration.
  get kanban_config(): KanbanConfig {
    return this.view.kanban || {};
  }
  get kanban_mode(): KanbanMode {
    return this.kanban_config.mode || '';
  }
  get group_field(): string | null {
    // In this mode a configured `group_field` is ignored.
    if (this.kanban_mode === 'grouping') return this._first_grouping_field();
    return this.kanban_config.group_field || null;
  }
  get is_readonly_board(): boolean {
    // Columns found by grouping are read-only whatever the configuration says, so
    // `allowed_columns` returns none for their cards.
    return this.kanban_mode === 'grouping' || !!this.kanban_config.readonly;
  }
  get column_descriptors(): ColumnDescriptor[] {
    return list_of(this.kanban_config.columns);
  }
  get _raw_column_overrides(): KanbanColumnEntry[] {
    return list_of(this.view.kanban_columns);
  }

  // Columns.
  override do_search(given?: MaybeSearch): Promise<unknown> {
    this.running_search = columns.search(this, given);
    return this.running_search;
  }
  async build_columns(): Promise<void> {
    // Has to be called before the `await`, so that builds count in the order in which they began.
    const is_latest = this.builds();
    const grouping = this.kanban_mode === 'grouping';
    const found = grouping ? await this._discover_grouping_columns() : this.column_descriptors;
    // Discovery takes a request. If an older one is answered after a newer one, its columns must
    // not replace the newer ones.
    if (!is_latest()) return;
    // Takes the screen with its present columns, so groups that are found again keep their data
    // and the user's order.
    if (grouping) this.columns = columns.follow_groups(this, found);
    else this._build_columns_from(found);
  }
  @action _build_columns_from(descriptors: readonly ColumnDescriptor[]): void {
    this.columns = descriptors.map(descriptor => columns.make_column(this, descriptor));
  }
  _discover_grouping_columns(): Promise<ColumnDescriptor[]> {
    return columns.discover_columns(this);
  }
  _first_grouping_field(): string | null {
    return columns.first_grouping_field(this);
  }
  _grouping_label(row: Record): string {
    return columns.grouping_label(this, row);
  }
  column_domain(descriptor: ColumnDescriptor): Domain {
    return columns.column_domain(this, descriptor);
  }
  _make_column_screen(descriptor: ColumnDescriptor): RecordGroupHost {
    return columns.column_host(this, descriptor);
  }
  reload_columns(): Promise<void> {
    return columns.load_columns(this, this.columns);
  }
  load_column(column: KanbanColumn): Promise<void> {
    return columns.load_columns(this, [column]);
  }
  column_has_more({ data }: KanbanColumn): boolean {
    return data.has_more_pages;
  }
  load_more(column: KanbanColumn): Promise<void> {
    return columns.load_more(this, column);
  }
  /** Changes the colour in memory only. Hosts save it with `persist_kanban_columns`. */
  @action set_column_color(value: unknown, color: string): void {
    // Makes a new list and a new column object, because `columns` is observed by reference and a
    // change inside a descriptor would go unnoticed. `data` stays the same object, so the cards
    // remain loaded.
    this.columns = this.columns.map(column => {
      const { descriptor } = column;
      return descriptor.value === value ? { ...column, descriptor: { ...descriptor, color } } : column;
    });
  }
  /** Moves a column to the place before column `to`, or after the last one. */
  @action reorder_columns(from: number, to: number): void {
    const reordered = columns.reordered(this.columns, from, to);
    // There is no result if the column would stay where it is or doesn't exist. Nothing is saved
    // then.
    if (!reordered) return;
    this.columns = reordered;
    // Not awaited: the new order shows at once. The save also stores colours that were changed
    // before.
    void this.persist_kanban_columns();
  }
  persist_kanban_columns(): Promise<unknown> {
    return columns.save_columns(this);
  }

  // The cards are the screen's records.
  override get loaded_records(): readonly Record[] {
    // A new list at each change, so adding to it puts no card on the board. For that, a column's
    // `data.records` must be replaced, as `relocate` does.
    return this.columns.flatMap(({ data }) => data.records);
  }
  override get_record_by_id(id: RecordId): Record | undefined {
    // Searches all columns. While a card is being moved, this finds it in the column where it
    // shows, not where the server has it.
    return this.loaded_records.find(card => card.id === id);
  }
  /**
   * A workflow's transitions run here without a workflow button, by which other screens know that there are steps to
   * look for.
   */
  override async find_background_steps(): Promise<boolean> {
    if (this.kanban_mode !== 'workflow') return super.find_background_steps();
    // Asks for the cards of all columns at once, as a workflow may have been started elsewhere.
    return this.load_workflow_busy(this.loaded_records.map(({ id }) => id));
  }
  override group_of(card: Record): RecordGroup {
    // Falls back to the screen's own data for a record whose group belongs to no column, such as
    // one that isn't on the board.
    return this.columns.find(({ data }) => data === card.group)?.data ?? this.data;
  }

  // Moves.
  override get can_reorder_records(): boolean {
    return super.can_reorder_records && !this.is_readonly_board;
  }
  record_column_value(card: Record): unknown {
    // Null if the board has no group field, but undefined if the card lacks it. `allowed_columns`
    // therefore also compares the record groups.
    return this.group_field ? card.get_value(this.group_field) : null;
  }
  allowed_target_columns(card: Record): KanbanColumn[] {
    return moves.allowed_columns(this, card);
  }
  can_drop(card: Record, { descriptor }: KanbanColumn): boolean {
    // Compares values, not column objects: after a change of colour, a caller may still hold the
    // former object of a column.
    return this.allowed_target_columns(card).some(allowed => allowed.descriptor.value === descriptor.value);
  }
  resolve_transition(card: Record, column: KanbanColumn): KanbanTransition | null {
    return moves.transition_to(this, card, column);
  }
  /**
   * Shows the move at once, then asks the server. False if the move isn't allowed; true once it is done or taken back.
   */
  moveCard(
    card: Record,
    source: KanbanColumn,
    target: KanbanColumn,
    index: number | null = null,
  ): Promise<boolean> {
    return moves.move_card(this, { card, source, target, index });
  }
  _relocate_card(card: Record, source: KanbanColumn, target: KanbanColumn, index: number | null): number {
    // Returns the place that the card really got, which is limited to the column: index 9 among 4
    // other cards gives 4.
    return moves.relocate(card, source, target, index);
  }
  _persist_card_position(card: Record, column: KanbanColumn, position: number): Promise<unknown> {
    return moves.save_position(card, column, position);
  }
  async save_active_record_proxy(card: Record): Promise<unknown> {
    const save = this.default_save_action;
    // Waits for the answer, since `moves` decides by it whether the card stays in its new column.
    return save ? save.execute_and_wait([card]) : refuse_without_action(this);
  }
  get _transition_action(): Action {
    // Made at the first transition and then used for all later ones of this board.
    this.made_transition_action ??= new Action(moves.transition_action, this);
    return this.made_transition_action;
  }
  _run_transition(card: Record, transition: KanbanTransition): Promise<unknown> {
    return moves.run_transition(this, card, transition);
  }

  // Forms of cards.
  get can_add_in_column(): boolean {
    // Without a default view, a card can still be created if the user picks a template.
    const has_form = !!this.default_new_view_id || this.uses_template_picker;
    return this.allow_create && !this.is_readonly_board && has_form;
  }
  add_in_column(column: KanbanColumn): Promise<unknown> {
    return this._create_in_column(this.default_new_view_id, column);
  }
  add_in_column_with_view(column: KanbanColumn, view_id: ViewId): Promise<unknown> {
    return this._create_in_column(view_id, column);
  }
  _create_in_column(view_id: ViewId | false | undefined, column: KanbanColumn | undefined): Promise<unknown> {
    return cards.create_in_column(this, view_id, column);
  }
  _seed_new_record(form: Screen | false, name: string, value: unknown): void {
    cards.seed_new_record(form, name, value);
  }
  override open_new_in_view(view_id: ViewId): Promise<unknown> {
    return this._create_in_column(view_id, undefined);
  }
  open_card(card: Record): Promise<unknown> {
    return cards.open_card(this, card);
  }
  _install_save_reload(form: Screen, column: KanbanColumn | undefined): void {
    cards.follow_card_form(this, form, column);
  }
  async _reload_affected(column: KanbanColumn | undefined, values: RecordValues): Promise<void> {
    // The column in which the card belongs by its saved values. It may differ from `column`, where
    // the form was opened.
    const entered = this._column_for_values(values);
    if (!entered && this.kanban_mode === 'grouping') {
      // The card may belong to a new group, which has no column yet.
      await this.do_search();
      return;
    }
    // A card that stays in its column gives the same column twice, and the set loads it once. If a
    // card goes from "open" to "done", both are loaded. A missing column is left out.
    const affected = new Set([column, entered].filter(each => each !== undefined));
    await columns.load_columns(this, [...affected]);
  }
  _column_for_values(values: RecordValues): KanbanColumn | undefined {
    return cards.column_for(this, values);
  }
  _column_for_record(card: Record): KanbanColumn | undefined {
    // Reads the card's present values, including changes that aren't saved yet.
    return this._column_for_values(card._values);
  }

  // The fields that cards show.
  @action move_field({ from, to }: { from: number; to: number }): void {
    cards.move_field(this, from, to);
  }
  persist_field_order(fields: readonly { real_id: ViewId }[]): Promise<unknown> | undefined {
    return cards.save_field_order(this, fields);
  }
}
