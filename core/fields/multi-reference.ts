/*
 * Stores links to records of several models as a list of "model,id" texts and shows them as chips
 * or as an embedded list. A raw value is parsed to an array, reduced to texts, and then joined
 * with the related rows under `data_name`, which add the names. Writes go the other way through
 * `set_value`, which replaces the texts and their companion rows in one call, so the two stay in
 * step. The picker and the removal of a chip both build the whole new list of targets first and
 * then hand it over.
 */
import { read_json } from '../expr/common/json';
import type { Domain } from '../expr/types';
import { own } from '../records/by-name';
import type { Record } from '../records/record/record';
import type { RecordValues } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import type { FieldDomain } from '../screens/types';
import { MultiLinkField } from './multi-link';
import { related_row, related_rows } from './related';
import type { Chip } from './relation-picker';
import type { FieldDefinition, RelatedRow } from './types';

/**
 * This text is the identity of a link. Targets are compared by it and not as objects, so two
 * objects for model "a" and id 7 both count as "a,7".
 */
const reference_of = ({ model, id }: RelatedRow) => `${model},${id}`;
/** A row of the picker's list, either as a record or as plain values. */
type Row = Record | RecordValues;
const is_record = (row: Row): row is Record => typeof row.get_value === 'function';
const read = (row: Row, name: string) => (is_record(row) ? row.get_value(name) : row[name]);
/** Elements can be texts or objects. Returns the "model,id" text for both, or undefined. */
function reference_in(element: unknown): string | undefined {
  if (typeof element === 'string') return element;
  const target = related_row(element);
  // A target without a model, or with an id of 0, gives undefined, and the callers drop it.
  return target?.model && target.id ? reference_of(target) : undefined;
}

/** Links to records of several models. Each is stored as text: the model's name, a comma and the id. */
export class MultiReferenceField extends MultiLinkField {
  constructor(definition: FieldDefinition, screen?: Screen) {
    super(
      { ...definition, selection_mode: 'search_view', display_as_view: definition.display_as_view !== false },
      screen,
    );
  }

  // The value

  _parse_reference_value(raw: unknown): unknown[] {
    if (Array.isArray(raw)) return raw;
    if (typeof raw !== 'string') return [];
    const text = raw.trim();
    // Text without a bracket holds one link at most: "a,5" becomes ["a,5"], while "a" or an empty
    // text gives an empty list.
    if (!text.startsWith('[')) return text.includes(',') ? [text] : [];
    // JSON doesn't accept single quotes, so "['a,5']" has to become '["a,5"]' before it is read.
    const list = read_json(text.replaceAll("'", '"'));
    return Array.isArray(list) ? list : [];
  }
  _current_reference_list(record: Record): string[] {
    return this._parse_reference_value(record.get_value(this.name)).flatMap(
      element => reference_in(element) ?? [],
    );
  }
  _current_companion(record: Record): RelatedRow[] {
    return related_rows(record.get_value(this.data_name));
  }
  _as_objects(record: Record): RelatedRow[] {
    // Companions are matched by reference, not by position. The stored texts decide which links
    // exist and in what order, and a companion without a text is ignored.
    const known = new Map(this._current_companion(record).map(target => [reference_of(target), target]));
    return this._current_reference_list(record).map(reference => {
      const [model, id] = reference.split(',');
      // Without a companion only the model and the id are known, so "a,5" becomes { model: 'a',
      // id: 5 } and its chip shows "a,5" as the label.
      return known.get(reference) ?? { model, id: Number(id) };
    });
  }
  override get_value(record: Record): RelatedRow[] {
    return this._as_objects(record);
  }
  override set_value(value: unknown, record: Record): unknown {
    const parsed = typeof value === 'string' ? this._parse_reference_value(value) : value;
    const targets = new Map<string, unknown>();
    // A single target and an array both become a flat list here. Null or an empty text gives no
    // elements, which clears both fields below.
    const elements: unknown[] = parsed ? [parsed].flat() : [];
    for (const element of elements) {
      const reference = reference_in(element);
      // The first element with a reference wins, and the map keeps the order of insertion. A later
      // duplicate is dropped even if it has a name and the first one doesn't.
      if (reference && !targets.has(reference)) targets.set(reference, element);
    }
    const companions = [...targets.values()].filter(element => typeof element === 'object');
    return record.set_values({
      [this.name]: targets.size ? [...targets.keys()] : null,
      [this.data_name]: companions.length ? companions : null,
    });
  }
  /** A name alone doesn't tell the model, so pasted text can't be converted. */
  override async read_text(_text: string): Promise<unknown> {
    return undefined;
  }
  override async extend_value(): Promise<unknown> {
    return undefined;
  }
  override get_string_value(record: Record): string {
    return this.picker_chips(record)
      .map(({ label }) => label)
      .join(', ');
  }
  override get_value_ids(record: Record | false = false): string[] {
    const shown = record || this.current_record;
    return shown ? this._current_reference_list(shown) : [];
  }

  // The embedded list, with rows for records of several models

  override get_domain(record: Record | false = false): FieldDomain {
    const references = this.get_value_ids(record);
    // Nothing has an id in an empty list, so a record without links gets an empty list instead of
    // unrelated rows.
    if (!references.length) return { custom_filter: [['id', 'in', []]], empty: true };
    const ids = new Map<string, number[]>();
    for (const reference of references) {
      const [model, id] = reference.split(',');
      ids.set(model, [...(ids.get(model) ?? []), Number(id)]);
    }
    // Ids are only unique within a model, so each model needs its own pair of conditions. For
    // "a,1", "b,2" and "a,3" these are model a with real_id in [1, 3], and model b with real_id in
    // [2], joined by OR.
    const pairs: Domain[] = [...ids].map(([model, wanted]) => [
      ['model', '=', model],
      ['real_id', 'in', wanted],
    ]);
    return { custom_filter: pairs.length === 1 ? pairs[0] : [['OR', ...pairs]] };
  }
  _row_to_reference(row: Row): string | null {
    const model = read(row, 'model');
    const id = read(row, 'real_id');
    return model && id ? `${model},${id}` : null;
  }
  _row_rec_name(row: Row): string {
    return String(read(row, 'rec_name') || '');
  }
  protected override targets_without(rows: readonly Record[], record: Record): RelatedRow[] {
    // A row without a model or `real_id` becomes null here, which equals no reference and so
    // removes nothing.
    const removed = rows.map(row => this._row_to_reference(row));
    return this._as_objects(record).filter(target => !removed.includes(reference_of(target)));
  }

  // The picker only adds links

  override _confirm_picker(record: Record, rows: readonly Record[] | undefined, picker_screen: Screen) {
    const targets = this._as_objects(record);
    const known = new Set(targets.map(reference_of));
    const before = targets.length;
    for (const row of rows ?? picker_screen.selected_records ?? []) {
      const reference = this._row_to_reference(row);
      if (!reference || known.has(reference)) continue;
      // Noted inside the loop, so a row that occurs twice in the selection is added once.
      known.add(reference);
      const [model, id] = reference.split(',');
      targets.push({ model, id: Number(id), rec_name: this._row_rec_name(row) });
    }
    // If all picked rows were linked already, the value isn't written and no change is reported.
    if (targets.length === before) return;
    this.set_value(targets, record);
    this._picker_notify_change(record);
  }
  /**
   * Nothing is preselected: `_confirm_picker` only adds, so deselecting a row in the picker
   * couldn't remove its link.
   */
  override _preselect_current() {}
  /**
   * The id of a chip is its reference, the same text that `picker_remove_value` compares with.
   */
  override picker_chips(record: Record): Chip[] {
    return this._as_objects(record).map(target => {
      const id = reference_of(target);
      return {
        id,
        label: String(own(target, this.rec_name_field || 'rec_name') || target.rec_name || id),
      };
    });
  }
  override picker_remove_value(reference: unknown, record: Record) {
    const kept = this._as_objects(record).filter(target => reference_of(target) !== reference);
    this.set_value(kept.length ? kept : null, record);
    this._picker_notify_change(record);
  }
}
