import { action, computed, observableRef } from 'mobx';
import { searched_field } from '../expr/domain/join';
import { environment } from '../expr/environment';
import { holds_number, type_of } from '../expr/field-types';
import type { Clause, Domain } from '../expr/types';
import type { Field } from '../fields/field/field';
import { find_operator } from '../fields/filter-operators';
import type { SelectionOption } from '../fields/types';
import { Record } from '../records/record/record';
import { tell_fault, tell_missing } from '../records/record/save';
import { same_id } from '../session/requests/answers';
import { in_background } from '../session/requests/background';
import { Filter, takes_several } from './filter';
import type { Screen } from './screen/screen';
import { search_here } from './screen/search';
import { asked_for, type ShownClause, shown_for } from './search-clauses';
import { SubScreen } from './sub-screen';
import type { LayoutDefinition } from './types';

/** Whether the user types the value character by character. */
const is_typed = ({ type }: Field) => type_of(type).holds === 'text' || holds_number(type);

/** A clause of the current search and the row that shows it. The user may have edited the row since. */
export interface SentFilter extends ShownClause {
  readonly row: Filter;
  readonly label: string;
  readonly value: unknown;
}

/** The filter bar of a screen. Its rows are rebuilt from the current search after each search. */
export class Filters {
  static readonly script_members = 'all';

  @observableRef accessor screen: Screen;
  @observableRef accessor active_filters: readonly Filter[] = [];
  /** The clauses of the current search that have a row. */
  @observableRef accessor sent: readonly SentFilter[] = [];
  /** Stores the values of all rows. Replaced whenever the rows are rebuilt. */
  @observableRef accessor record: Record;
  readonly sub_screen: SubScreen;
  readonly standalone_layout = true;
  readonly has_default_values: boolean;
  /** The rows as they were last built and the search that they showed. Used to detect edits. */
  private built?: { search: string; rows: readonly Filter[]; clauses: string };
  quick_filter_timeout: ReturnType<typeof setTimeout> | false = false;

  constructor({ view_layout }: { view_layout?: LayoutDefinition }, screen: Screen) {
    this.screen = screen;
    this.record = this.create_record();
    this.sub_screen = new SubScreen(screen, this, view_layout);
    screen.add_sub_screen(this.sub_screen);
    this.has_default_values = screen.default_filters.some(is_suggested);
  }

  create_record(): Record {
    const on_change_callback = (record: Record, names: string[]) => this.on_record_change(record, names);
    return new Record({ id: -1, on_change_callback }, this.screen, false, false, null, true);
  }

  @computed get fields(): Field[] {
    return this.screen.filterable_fields;
  }
  @computed get required_filter_fields(): Field[] {
    return this.active_filters.filter(({ required }) => required).flatMap(({ field }) => field || []);
  }
  @computed get applied_qty(): number {
    return this.active_filters.filter(row => row.has_value).length;
  }
  @computed get some_applied(): boolean {
    return this.applied_qty > 0;
  }
  @computed get applied_toolbar_qty(): number {
    return this.active_filters.filter(row => row.has_value && !row.quick_filter).length;
  }
  @computed get quick_filters(): Filter[] {
    return this.active_filters.filter(({ quick_filter }) => quick_filter);
  }
  get visible_fields(): Filter[] {
    return this.quick_filters;
  }
  @computed get quick_filters_names(): string[] {
    return this.quick_filters.map(({ field_name }) => field_name);
  }
  get_filter_by_id(id: string): Filter | undefined {
    return this.active_filters.find(row => row.id === id);
  }
  get_filter_fname(name: string): Filter | undefined {
    return this.active_filters.find(({ field_name }) => field_name === name);
  }
  get_quick_filter_fname(name: string): Filter | undefined {
    return this.quick_filters.find(({ field_name }) => field_name === name);
  }

  getDefaultFilters(): Filter[] {
    return this.screen.default_filters.map(definition => {
      const field = this.fields.find(({ id }) => same_id(id, definition.field));
      const as_text = definition.operator === 'ilike' && field?.filter_type === 'many2one';
      const row = new Filter({ ...definition, operator: undefined, field, as_text, is_default: true }, this);
      row.operator = row_operator(row, definition.operator);
      return row;
    });
  }

  /** The search that the rows describe now. */
  private get clauses(): Clause[] {
    return this.active_filters
      .filter(row => row.has_value)
      .map(({ field_name, operator, searched_value }) => {
        return [field_name, (operator && operator.value) as string, searched_value];
      });
  }
  private has_time(name: unknown): boolean {
    const field = this.fields.find(candidate => candidate.name === name);
    return !!field && field.filter_type === 'datetime' && !field.char_search;
  }
  /** The clause to show for the first parts of a search, preferably in one of these rows. */
  private shown_for(search: Domain, rows: readonly Filter[]): ShownClause {
    const name = searched_field(search[0]!);
    const field = this.fields.find(candidate => candidate.name === name);
    const offered = field ? field.get_filter_operators(field.filter_type) : [];
    const operators = [...rows.filter(row => row.field_name === name).map(row => row.operator), ...offered];
    return shown_for(
      search,
      this.has_time(name),
      operators.flatMap(each => (each ? String(each.value) : [])),
    );
  }
  /**
   * Whether the user has edited the rows since they were built for this search. If it runs again for another reason,
   * such as a new grouping, the edits must stay.
   */
  private is_being_edited(search: Domain): boolean {
    const { built, active_filters } = this;
    if (built?.search !== JSON.stringify(search)) return false;
    return built.rows !== active_filters || built.clauses !== JSON.stringify(this.clauses);
  }

  /**
   * Shows the current search in the rows. A clause that no row can show stays in the search. Without a search, the rows
   * get the default values of the view, unless `with_suggestions` is false.
   */
  @action setInitialFilters(with_suggestions = true): void {
    const search = this.screen.current_search;
    if (this.is_being_edited(search)) return;
    const rows = this.getDefaultFilters();
    // In a browser, the user may go on typing after a blank.
    const typed = new Map(
      this.active_filters.map(row => [row.searched_value, this.record.get_value(row.id)]),
    );
    this.clean();
    const sent = new Map<Filter, ShownClause>();
    for (let at = 0; at < search.length; ) {
      const shown = this.shown_for(
        search.slice(at),
        rows.filter(row => !sent.has(row)),
      );
      at += shown.parts.length;
      const [name, operator_value, value] = shown.clause;
      let row = rows.find(
        (each, at) =>
          each.is_default &&
          !sent.has(each) &&
          each.field_name === name &&
          !!each.operator &&
          [each.operator.value, this.screen.default_filters[at].operator].includes(operator_value),
      );
      if (!row) {
        const field = this.fields.find(candidate => candidate.name === name);
        if (!field || !find_operator(operator_value)) continue;
        row = new Filter({ field, as_text: is_text_search(operator_value, value) }, this);
        row.operator = row_operator(row, operator_value, value);
        rows.push(row);
      }
      row.set_value(typed.get(value) ?? value);
      sent.set(row, shown);
    }
    if (!search.length && with_suggestions) {
      for (const row of rows) if (is_suggested(row)) row.set_value(row.default_value);
    }
    // Show the rows last. A value set on a visible row would count as typed and start another search.
    // The view may have a filter for a field that this user doesn't get.
    const shown = rows.filter(({ field }) => field);
    this.active_filters = shown;
    this.sent = [...sent].map(([row, shown]) => {
      return { ...shown, row, label: row.label, value: this.record.get_value(row.id) };
    });
    this.built = { search: JSON.stringify(search), rows: shown, clauses: JSON.stringify(this.clauses) };
  }

  /** The searched value as text. Empty once the user edits the row, as the new value isn't searched for yet. */
  sent_text({ row, value }: SentFilter): string {
    const is_edited = !row.field || this.record.get_value(row.id) !== value;
    return (!is_edited && row.field && row.field.get_string_value(this.record)) || '';
  }
  /** Removes one clause and searches again. Other edits in the rows are not sent. */
  remove_sent({ parts }: SentFilter): void {
    const { screen } = this;
    // Compare the text of clauses, because a restored list has copies of them.
    const gone = parts.map(part => JSON.stringify(part));
    const rest = screen.current_search.filter(part => !gone.includes(JSON.stringify(part)));
    // Remove an "OR" that has no clauses left.
    const current_search = rest.some(Array.isArray) ? rest : [];
    in_background(search_here(screen, { ...screen.search_state, current_search }));
  }

  /**
   * Searches for the values in the rows. Returns false if a required row is empty or a value can't be read, because the
   * search would then find too much.
   */
  search(through_url = true): boolean {
    if (!this.check_rows()) return false;
    this.built = undefined;
    in_background(this.run(this.clauses, through_url));
    return true;
  }

  /** Searches without what may hide records: filters, a tab, or the link that has opened the list. */
  @action show_all(): void {
    const { screen } = this;
    this.clean();
    screen.active_tab_domain = false;
    screen.active_smart_filter = false;
    screen.search_text = '';
    if (screen.is_linked) Object.assign(screen, { action_params: [], action_id: false });
    this.search(false);
  }

  /** Searches for the default values as a dashboard opens. A required row may have none. */
  search_defaults(): void {
    this.built = undefined;
    in_background(this.run(this.clauses, false));
  }

  private async run(clauses: Clause[], through_url: boolean): Promise<void> {
    const { screen } = this;
    const current_search = clauses.flatMap(clause => asked_for(clause, this.has_time(clause[0])));
    // An address has no place for alternatives.
    const search = current_search.map(part => (part[0] === 'OR' ? part[1] : part) as Clause);
    const state = { ...screen.search_state, order: screen.chosen_order || screen.order, search };
    if (!through_url || !screen.navigate) {
      await search_here(screen, { ...state, current_search });
      return;
    }
    if (screen.view.pivot_table) await screen.loadFields(state);
    screen.navigate(screen.connection.createUrl(state));
  }

  /** Reports missing and unreadable values by the labels of their rows. The fields themselves are named by ids. */
  private check_rows(): boolean {
    const { active_filters, record, screen } = this;
    const missing = active_filters.filter(row => row.required && row.field && !row.has_value);
    const faults = active_filters.flatMap(({ id, label, field }) => {
      const fault = field && field.fault_in(record);
      return fault ? [{ id, label, fault }] : [];
    });
    record.set_errors(
      Object.fromEntries([
        ...missing.map(({ id }) => [id, 'required']),
        ...faults.map(({ id, fault }) => [id, fault]),
      ]),
    );
    for (const { label, fault } of faults) tell_fault(screen, label, fault);
    if (!missing.length) return !faults.length;
    tell_missing(
      screen,
      missing.map(({ label }) => label),
    );
    return false;
  }

  on_record_change(record: Record, names: string[]): void {
    this.apply_quick_filters(record, names);
  }
  /** In a browser, changing a quick filter starts a search. While the user types, the search waits for a pause. */
  apply_quick_filters(_record: Record, [name]: string[]): void {
    if (environment() === 'native') return;
    const row = this.quick_filters.find(({ id }) => id === name);
    if (!row || !row.field) return;
    if (this.quick_filter_timeout) clearTimeout(this.quick_filter_timeout);
    this.quick_filter_timeout = false;
    if (is_typed(row.field)) {
      this.quick_filter_timeout = setTimeout(() => this.search(), row.debounce_time);
    } else {
      this.search();
    }
  }

  @action addFilter(): void {
    this.active_filters = [...this.active_filters, new Filter({}, this)];
  }
  @action removeFilter(row: Filter): void {
    this.active_filters = this.active_filters.filter(({ id }) => id !== row.id);
    this.record.discard_field_edit(row.id, undefined);
  }
  @action clean(): void {
    // Cancel the search that a quick filter has planned.
    if (this.quick_filter_timeout) clearTimeout(this.quick_filter_timeout);
    this.quick_filter_timeout = false;
    this.active_filters = [];
    this.record = this.create_record();
  }

  async save_layout(layout: string): Promise<unknown> {
    return this.screen.update_view_attributes({ filters_layout: layout }, false);
  }
}

/** Whether to search for a part of the text or, for a relation, of the name. Numbers are compared. */
const is_text_search = (operator: string, value: unknown) =>
  operator === 'ilike' && typeof value !== 'number';

/** A row in which several values can be chosen needs "in" where the search says "=". */
function row_operator({ field }: Filter, operator: string, value?: unknown): SelectionOption | '' {
  const several = field && takes_several(field) && !Array.isArray(value);
  return find_operator((several && one_of.get(operator)) || operator) || '';
}
const one_of = new Map([
  ['=', 'in'],
  ['!=', 'not in'],
]);

/** 0 counts as a default value. */
const is_suggested = ({ default_value }: { default_value?: unknown }) =>
  default_value === 0 || !!default_value;
