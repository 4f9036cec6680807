/*
 * Turns the stored text of a sort order into editable rows and back into text. parseViewOrderPairs
 * reads the text, hydrate gives each pair a row id, and the actions replace the array of rows. The
 * computed getters derive the text to store and the repeated fields from the rows, leaving out
 * rows without a field.
 */
import { action, computed, observable, observableRef } from 'mobx';
import { read_json } from '../../expr/common/json';

interface OrderPair {
  field: string;
  direction: 'ASC' | 'DESC';
}
interface OrderRow extends OrderPair {
  id: number;
}

const text_of = (value: unknown) => (value === null || value === undefined ? '' : String(value).trim());
/**
 * Case and outer spaces don't matter, and whatever isn't DESC counts as ASC: ' desc ' gives DESC,
 * null gives ASC.
 */
const direction_of = (value: unknown) => (text_of(value).toUpperCase() === 'DESC' ? 'DESC' : 'ASC');
const pair_of = (value: unknown): OrderPair =>
  Array.isArray(value) && value.length > 1
    ? { field: text_of(value[0]), direction: direction_of(value[1]) }
    : { field: '', direction: 'ASC' };

/** Reads a stored order, such as '[["name", "ASC"]]'. Older views have single quotes. */
export function parseViewOrderPairs(text: string | null | undefined): OrderPair[] {
  const written = text_of(text);
  if (!written) return [];
  // Quotes are replaced only if the first reading gives null or undefined, so an apostrophe inside
  // readable JSON stays.
  const list = read_json(written) ?? read_json(written.replaceAll("'", '"'));
  if (!Array.isArray(list)) return [];
  if (Array.isArray(list[0])) return list.map(pair_of);
  // A single pair may stand without an outer list: '["name", "desc"]' gives one row, '["name"]'
  // gives none.
  return typeof list[0] === 'string' && list.length > 1 ? [pair_of(list)] : [];
}

/** Edits the order of a view's records: one row for each field to sort by. */
export class ViewOrderHandler {
  /**
   * observableRef notices a new array but no change inside it, so each edit must replace the
   * array.
   */
  @observableRef accessor rows: readonly OrderRow[] = [];
  /**
   * Isn't reset by hydrate: two rows get 1 and 2, and after a reload 3 and 4.
   */
  @observable accessor _nextRowId = 1;

  constructor(text: string | null = '') {
    this.hydrate(text);
  }
  private row({ field, direction }: OrderPair): OrderRow {
    return { id: this._nextRowId++, field, direction };
  }
  private has(index: number): boolean {
    return index >= 0 && index < this.rows.length;
  }
  private change(index: number, changes: Partial<OrderPair>) {
    this.rows = this.rows.map((row, at) => (at === index ? { ...row, ...changes } : row));
  }

  @action hydrate(text: string | null) {
    this.rows = parseViewOrderPairs(text).map(pair => this.row(pair));
  }
  @action addRow() {
    this.rows = [...this.rows, this.row({ field: '', direction: 'ASC' })];
  }
  @action removeRow(index: number) {
    this.rows = this.rows.filter((_, at) => at !== index);
  }
  @action moveRow(index: number, step: number) {
    if (!this.has(index) || !this.has(index + step)) return;
    const rows = [...this.rows];
    [rows[index], rows[index + step]] = [rows[index + step], rows[index]];
    this.rows = rows;
  }
  @action reorderRows(from: number, to: number) {
    if (from === to || !this.has(from) || !this.has(to)) return;
    const rows = [...this.rows];
    // The inner splice runs first, so the target index counts in the shortened list and is the
    // row's final place: moving 0 to 2 turns a, b, c into b, c, a.
    rows.splice(to, 0, ...rows.splice(from, 1));
    this.rows = rows;
  }
  @action setRowField(index: number, value: string | null) {
    this.change(index, { field: text_of(value) });
  }
  @action setRowDirection(index: number, value: string | null) {
    this.change(index, { direction: direction_of(value) });
  }
  @action applyFieldSelectorChange(index: number, selection: { name?: string } | null | undefined) {
    if (selection?.name) this.setRowField(index, selection.name);
  }

  @computed get pairsForSerialize(): [field: string, direction: string][] {
    return this.rows.filter(({ field }) => field).map(({ field, direction }) => [field, direction]);
  }
  @computed get serializedValue(): string {
    return this.pairsForSerialize.length ? JSON.stringify(this.pairsForSerialize) : '';
  }
  @computed get duplicateFieldPaths(): string[] {
    const fields = this.pairsForSerialize.map(([field]) => field);
    // The filter keeps the later occurrences and the Set merges them: a, b, a, a gives one a.
    return [...new Set(fields.filter((field, at) => fields.indexOf(field) !== at))];
  }
  @computed get hasDuplicateFields(): boolean {
    return this.duplicateFieldPaths.length > 0;
  }
}
