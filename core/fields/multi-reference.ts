import { read_json } from '../expr/common/json';
import type { Json } from '../expr/types';
import type { Record as DataRecord } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { FieldDomain } from '../screens/types';
import { MultiLinkField } from './multi-link';
import type { FieldDefinition } from './types';

const reference_of = ({ model, id }: Json) => `${model},${id}`;
const read = (row: Json, name: string) =>
  typeof row.get_value === 'function' ? row.get_value(name) : row[name];

/** Links to records of several models, each written as the model's name, a comma and the id. */
export class MultiReferenceField extends MultiLinkField {
  constructor(definition: FieldDefinition, screen?: Screen) {
    super(
      { ...definition, selection_mode: 'search_view', display_as_view: definition.display_as_view !== false },
      screen,
    );
  }

  // The value

  _parse_reference_value(raw: Json): Json[] {
    if (Array.isArray(raw)) return raw;
    if (typeof raw !== 'string') return [];
    const text = raw.trim();
    if (!text.startsWith('[')) return text.includes(',') ? [text] : [];
    return read_json(text.replaceAll("'", '"')) ?? [];
  }
  _current_reference_list(record: DataRecord): Json[] {
    return this._parse_reference_value(record.get_value(this.name)).map(element =>
      element?.model && element.id ? reference_of(element) : element,
    );
  }
  _current_companion(record: DataRecord): Json[] {
    return record.get_value(this.data_name) || [];
  }
  _as_objects(record: DataRecord): Json[] {
    const known = new Map(this._current_companion(record).map(target => [reference_of(target), target]));
    return this._current_reference_list(record).map(reference => {
      const [model, id] = String(reference).split(',');
      return known.get(reference) ?? { model, id: Number(id) };
    });
  }
  override get_value(record: DataRecord): Json {
    return this._as_objects(record);
  }
  override set_value(value: Json, record: DataRecord): Json {
    const parsed = typeof value === 'string' ? this._parse_reference_value(value) : value;
    const targets = new Map<string, Json>();
    for (const element of parsed ? [parsed].flat() : []) {
      const reference =
        typeof element === 'string' ? element : element?.model && element.id && reference_of(element);
      if (reference && !targets.has(reference)) targets.set(reference, element);
    }
    const companions = [...targets.values()].filter(element => typeof element === 'object');
    return record.set_values({
      [this.name]: targets.size ? [...targets.keys()] : null,
      [this.data_name]: companions.length ? companions : null,
    });
  }
  /** A name doesn't tell of which model it is. */
  override async read_text(_text: string): Promise<Json> {}
  override async extend_value(): Promise<Json> {}
  override get_string_value(record: DataRecord): string {
    return this.picker_chips(record)
      .map(({ label }) => label)
      .join(', ');
  }
  override get_value_ids(record: DataRecord | false = false): Json[] {
    const shown = record || this.current_record;
    return shown ? this._current_reference_list(shown) : [];
  }

  // The embedded list, whose rows stand for records of many models

  override get_domain(record: DataRecord | false = false): FieldDomain {
    const references = this.get_value_ids(record);
    if (!references.length) return { custom_filter: [['id', 'in', []]], empty: true };
    const ids = new Map<string, number[]>();
    for (const reference of references) {
      const [model, id] = String(reference).split(',');
      ids.set(model, [...(ids.get(model) ?? []), Number(id)]);
    }
    const pairs: Json[] = [...ids].map(([model, wanted]) => [
      ['model', '=', model],
      ['real_id', 'in', wanted],
    ]);
    return { custom_filter: pairs.length === 1 ? pairs[0] : [['OR', ...pairs]] };
  }
  _row_to_reference(row: Json): string | null {
    const model = read(row, 'model');
    const id = read(row, 'real_id');
    return model && id ? reference_of({ model, id }) : null;
  }
  _row_rec_name(row: Json): string {
    return read(row, 'rec_name') || '';
  }
  override remove_selected_from_view() {
    const { view_screen, view_record } = this;
    if (!view_screen || !view_record) return;
    const list: Json = view_screen;
    const removed = (list.selected_records ?? [])
      .map((row: Json) => this._row_to_reference(row))
      .filter(Boolean);
    if (!removed.length) return;
    const kept = this._as_objects(view_record).filter(target => !removed.includes(reference_of(target)));
    list.set_selected_record([]);
    this.set_value(kept.length ? kept : null, view_record);
    this._picker_notify_change(view_record);
  }

  // The picker only adds

  override _confirm_picker(record: DataRecord, rows: Json, picker_screen: Screen) {
    const targets = this._as_objects(record);
    const known = new Set(targets.map(reference_of));
    const before = targets.length;
    for (const row of rows ?? (picker_screen as Json).selected_records ?? []) {
      const reference = this._row_to_reference(row);
      if (!reference || known.has(reference)) continue;
      known.add(reference);
      const [model, id] = reference.split(',');
      targets.push({ model, id: Number(id), rec_name: this._row_rec_name(row) });
    }
    if (targets.length === before) return;
    this.set_value(targets, record);
    this._picker_notify_change(record);
  }
  override _preselect_current() {}
  override picker_chips(record: DataRecord): { id: Json; label: string }[] {
    return this._as_objects(record).map(target => {
      const id = reference_of(target);
      return {
        id,
        label: String((this.rec_name_field && target[this.rec_name_field]) || target.rec_name || id),
      };
    });
  }
  override picker_remove_value(reference: Json, record: DataRecord) {
    const kept = this._as_objects(record).filter(target => reference_of(target) !== reference);
    this.set_value(kept.length ? kept : null, record);
    this._picker_notify_change(record);
  }
}
