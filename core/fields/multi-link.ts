/*
 * Keeps a list of ids and a list of the linked records' data side by side in one record, and on
 * suitably configured forms shows those records in a child list. `set_value` stores the ids with
 * the names it already has and loads the rest, while `get_value` leaves out data that no longer
 * matches the ids. The child list exists only after `initialize`, and its searches depend on
 * `current_record`, so that must be set first. Removing rows from the list goes back through
 * `set_value` and then reports the change.
 */
import { action, observableRef } from 'mobx';
import { is_set } from '../expr/common/is-set';
import { find_value } from '../expr/templates';
import { own } from '../records/by-name';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { FieldDomain, HeaderControl, SearchState } from '../screens/types';
import { add_screen } from '../session/open-screens/add-screen';
import { same_id } from '../session/requests/answers';
import { Many2OneField } from './many2one';
import { each_by_label } from './read-text';
import { related_row, related_rows } from './related';
import { has_selection, id_of } from './relation-picker';
import type { FieldDefinition, RelatedRow } from './types';

const has_id = (ids: unknown[], id: unknown) => ids.some(other => same_id(other, id));
/**
 * Order doesn't matter: data for 2 and 1 matches the ids [1, 2]. Data for 1 alone doesn't, because
 * the lengths differ.
 */
const names_all = (targets: RelatedRow[], ids: unknown[]) =>
  targets.length === ids.length && targets.every(target => has_id(ids, target.id));

/**
 * Links to several records of another model. The value is a list of ids, with a list of their data as companion. A form
 * can show the linked records as an embedded list.
 */
export class MultiLinkField extends Many2OneField {
  /** The embedded list. `current_record` is the record whose links it shows. */
  @observableRef accessor view_screen: Screen | false = false;
  current_record: Record | false = false;
  display_as_view: boolean;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.is_multi_link = true;
    this.display_as_view = Boolean(definition.display_as_view);
    // `shows_view` reads `display_as_view` and the selection settings from the parent constructor,
    // so this check has to come after both.
    if (this.shows_view) {
      this.focusable = false;
      this.default_height = 6;
    }
  }
  private get shows_view(): boolean {
    const configured = this.display_as_view && this.selection_mode === 'search_view' && this.selection_view;
    return Boolean(configured) && this.layout_screen?.type === 'form';
  }
  override get render_as_view(): boolean {
    return this.shows_view;
  }
  /**
   * The form's active record comes first. `current_record` serves when there is none or when the
   * field isn't drawn as a list.
   */
  get view_record(): Record | false {
    return (this.render_as_view && this.layout_screen?.active_record) || this.current_record;
  }

  // The value

  override get_rec_name(target: RelatedRow): string {
    const { rec_name_field } = this;
    const found = rec_name_field && find_value(target, rec_name_field);
    return found ? String(found) : target.rec_name || '';
  }
  override get_string_value(record: Record): string {
    return related_rows(this.get_value(record))
      .map(target => this.get_rec_name(target))
      .join(',');
  }
  /**
   * With the ids [1, 3] and data for 1 and 2, this returns only the data for 1. Data for 3 is
   * requested if the ids are among the record's changes. Null ids give null even if old data is
   * still stored.
   */
  override get_value(record: Record): RelatedRow[] | null | undefined {
    const stored = record.get_value(this.data_name);
    const targets = Array.isArray(stored) ? related_rows(stored) : undefined;
    const ids = record.get_value(this.name);
    if (!this.has_value(record)) return ids === null ? null : targets;
    const has_changed = !!targets && Array.isArray(ids) && !this.value_field && !names_all(targets, ids);
    // Scripts and the server may change only the ids, so load the missing names. Records that the user may not see
    // never get one, which is no reason to ask again.
    if (!targets || (has_changed && own(record._changed, this.name))) this.ask_for_companion(record);
    return has_changed ? targets.filter(target => has_id(ids, target.id)) : targets;
  }
  override has_value(record: Record): boolean {
    const ids = record.get_value(this.name);
    return (Array.isArray(ids) || typeof ids === 'string') && ids.length > 0;
  }
  /**
   * Accepts one target or a list, as ids or as objects. For [{ id: 1, rec_name: 'A' }, 2] it
   * stores the ids [1, 2] and data for 1 only, then loads the data for both without waiting for
   * it.
   */
  override set_value(value: unknown, record: Record): unknown {
    const targets: unknown[] | null = is_set(value) ? [value].flat() : null;
    if (!targets) return record.set_values({ [this.name]: null, [this.data_name]: null });
    const named = targets.filter(target => related_row(target)?.rec_name);
    record.set_values({ [this.name]: targets.map(id_of), [this.data_name]: named });
    if (named.length < targets.length) void this.extend_value(record);
    return undefined;
  }
  override async read_text(text: string, record: Record): Promise<unknown> {
    return each_by_label(await this.getOptions(record), text, ({ rec_name }) => rec_name);
  }
  /**
   * Unlike the parent's method, this one loads even if data is present, because a list may be only
   * partly named.
   */
  override async extend_value(record: Record): Promise<unknown> {
    const ids = record.get_value(this.name);
    if (!this.has_value(record)) return undefined;
    const rows = await this.read_current_values(record);
    // Compares the arrays themselves, not their content. If the ids were replaced during the
    // request, these rows belong to the old list and are dropped. A call made during a running
    // load gets no rows, so the running one must notice the new ids here.
    if (record.get_value(this.name) !== ids) return this.extend_value(record);
    // If the request failed, keep the current data.
    if (rows) record.store({ [this.data_name]: rows });
    return rows;
  }

  // The embedded list

  @action set_view_screen(screen: Screen | false) {
    this.view_screen = screen;
  }
  get_value_ids(record: Record | false = false): unknown[] {
    const shown = record || this.current_record;
    return shown ? this._current_value_ids(shown) : [];
  }
  /**
   * The ids 4 and 7 give [['id', 'in', [4, 7]]]. Without ids, the result is also marked as empty.
   */
  get_domain(record: Record | false = false): FieldDomain {
    const ids = this.get_value_ids(record);
    return { current_search: [['id', 'in', ids]], ...(!ids.length && { empty: true }) };
  }
  async initialize(record: Record | false, force = false): Promise<Screen | false> {
    const owner = this.layout_screen;
    if (!this.render_as_view || !owner || !record || !this.selection_view) return false;
    // Must be compared before the next line replaces `current_record`. For the same id the
    // existing list stays, but `current_record` still moves to the object passed in, which may be
    // a newer one.
    const is_same = this.current_record && this.current_record.id === record.id;
    this.current_record = record;
    if (this.view_screen && is_same && !force) return this.view_screen;

    const definition = await owner.connection.ensureRouteDefinition(this.selection_view);
    if (!definition) return false;
    // Keeps the lists of fields with a different `real_id` apart, even if they use the same view.
    const view = { ...definition, custom_id: `multilink_${this.real_id}` };
    const list = add_screen(owner.field_childs, view, {
      search: { current_search: [] },
      set_active: false,
      modal: true,
      parent: owner,
      initialize_data: false,
      // The first search runs through this method, so a record without links gets a cleared list
      // instead of a request.
      initialize_callback: screen => this._search_view_screen(screen, { current_search: [] }),
    });
    if (!list) return false;
    list.parent = owner;
    list.set_title(this.description);
    list.allow_create = false;
    list.allow_delete = false;
    list.disable_filters();
    list.force_modal_navigation = true;
    list.set_field_instance(this);
    list.base_domain = '';
    list.set_header_controls(this._display_view_controls());
    if (list.editor && owner.editor) list.editor.main_editor = owner.editor;
    this.set_view_screen(list);
    return list;
  }
  /**
   * Does nothing until `initialize` has created the list. Without a record, it searches again for
   * the current one.
   */
  async reload(record: Record | false = false): Promise<unknown> {
    if (!this.view_screen) return undefined;
    if (record) this.current_record = record;
    return this._search_view_screen(this.view_screen);
  }
  _search_view_screen(screen: Screen | false, search: SearchState | false = false): unknown {
    if (!screen) return false;
    // These are the ids of `current_record`, so callers set that before they search.
    if (this.get_value_ids().length) {
      return screen.do_search(search || { current_search: [...screen.current_search] });
    }
    this._clear_view_screen(screen);
    return false;
  }
  _clear_view_screen(screen: Screen) {
    screen.data.clearRecords();
    if (has_selection(screen)) screen.set_selected_record([]);
    screen.set_active_record(false);
  }
  _display_view_controls(): HeaderControl[] {
    return [
      {
        key: 'multilink_add',
        icon: 'search_add',
        title: 'Add',
        // Reads `view_record` at the click, not when the button is built, so it follows the form's
        // active record.
        on_click: () => this.open_search_view(this.view_record, { add: true }),
      },
      {
        key: 'multilink_remove',
        icon: 'remove',
        title: 'Remove',
        color: 'warning',
        requires_selection: true,
        on_click: () => this.remove_selected_from_view(),
      },
    ];
  }
  remove_selected_from_view() {
    const { view_screen, view_record } = this;
    if (!view_screen || !view_record) return;
    const removed = view_screen.selected_records ?? [];
    if (!removed.length) return;
    // Worked out before the selection is cleared below, because `removed` may be the list's own
    // array. With the links [1, 2, 3] and 2 selected, [1, 3] remains.
    const kept = this.targets_without(removed, view_record);
    if (has_selection(view_screen)) view_screen.set_selected_record([]);
    // Removing the last link stores null, not an empty list. The remaining links are passed as
    // bare ids, so `set_value` loads their names again.
    this.set_value(kept.length ? kept : null, view_record);
    // Has to follow `set_value`, because it reads the value from the record to report it.
    this._picker_notify_change(view_record);
  }
  protected targets_without(rows: readonly Record[], record: Record): unknown[] {
    return this.get_value_ids(record).filter(id => !rows.some(row => same_id(row.id, id)));
  }
}
