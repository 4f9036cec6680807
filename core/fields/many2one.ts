import { action, observable, observableRef } from 'mobx';
import { is_set } from '../expr/common/is-set';
import { new_uuid } from '../expr/common/uuid';
import { find_value } from '../expr/templates';
import type { Clause, Domain } from '../expr/types';
import type { Record } from '../records/record/record';
import { saved_somewhere } from '../records/record-ids';
import { is_loaded } from '../records/same-record';
import type { RecordId } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import { missing_in } from '../session/connection/recovery';
import { is_object, same_id } from '../session/requests/answers';
import { Failure } from '../session/requests/failures';
import { ask, ask_or_reject, is_anything, list_of } from '../session/requests/reading';
import { Field } from './field/field';
import { by_label } from './read-text';
import { related_row, related_rows } from './related';
import * as relation_options from './relation-options';
import * as picker from './relation-picker';
import type { FieldDefinition, FieldId, Maybe, RelatedRow, RelationOption, Style } from './types';

const is_numeric = (value: unknown) => is_set(value) && !Array.isArray(value) && !Number.isNaN(Number(value));

/** The linked record or records, or just the id if the caller asked for that. */
type RelationValue = RelatedRow | RelatedRow[] | FieldId | null | undefined;

/**
 * A link to one record of another model. The record stores the id under the field's name, and the linked record's data,
 * the companion, under that name followed by ".".
 */
export class Many2OneField extends Field {
  rec_name_field: string;
  key_fields: string[] | null;
  group_options: string | undefined;
  value_field: string | undefined;
  data_name: string;
  read_fields: string[];
  no_cache: boolean;
  record_style: string;
  edition_view: Maybe<ViewId> | undefined;
  selection_mode: string;
  selection_view: ViewId | false;
  is_multi_link = false;
  values_category: { score_category?: ViewId } | false;
  target_model: string | false;
  related_model_string: string;
  domain: string | Domain;
  @observable accessor component_key = new_uuid();
  /** Ids of the records whose companion is being loaded. */
  @observableRef accessor loading: RecordId[] = [];
  /** The value for which a draw last requested the companion. Prevents endless requests after a failure. */
  private readonly asked = new WeakMap<Record, unknown>();
  /** Records whose companion is being loaded. A set of objects, not ids, because a reload replaces the object. */
  private readonly reading = new WeakSet<Record>();

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    const d = definition;
    this.rec_name_field = d.rec_name_field || '';
    this.key_fields = d.key_fields ? String(d.key_fields).split(';') : null;
    this.group_options = d.group_options;
    this.value_field = d.value_field;
    this.data_name = `${this.name}.`;
    this.read_fields = d.read_fields ? String(d.read_fields).split(';') : [];
    this.no_cache = Boolean(d.no_cache);
    this.record_style = d.record_style || '';
    this.edition_view = d.edition_view;
    this.selection_mode = d.selection_mode || 'inline';
    this.selection_view = d.selection_view || false;
    this.values_category = d.values_category || false;
    this.target_model = d.target_model || false;
    this.related_model_string = d.target_model_string || '';
    this.domain = d.domain || '';
  }

  // The value

  override get_value(record: Record, id_only = false): RelationValue {
    const companion = related_row(record.get_value(this.data_name));
    const value = record.get_value(this.name);
    if (this.has_value(record) && (!companion || (is_set(companion.id) && !same_id(companion.id, value)))) {
      this.ask_for_companion(record);
      // Don't show the former record's name for a new id. With a `value_field`, the value is not the id.
      if (!this.value_field) return null;
    }
    // Scripts and the server may clear only the id and leave the companion.
    if (!companion || value === null) return null;
    if (id_only) return companion.id;
    if (!this.rec_name_field) return companion;
    const found = find_value(companion.data ?? companion, this.rec_name_field);
    return { rec_name: found ? String(found) : companion.rec_name, id: companion.id };
  }
  get_rec_name(target: RelatedRow): string {
    return target.rec_name || '';
  }
  override get_string_value(record: Record, value?: unknown): string | null {
    const shown = value ?? this.get_value(record);
    const text = is_object(shown) ? shown.rec_name : shown;
    return text === null || text === undefined ? null : String(text);
  }
  override get_style(record: Record, _value?: unknown): Style {
    const target = related_row(this.get_value(record));
    const style = super.get_style(record);
    if (!target) return style;
    return {
      ...style,
      ...(typeof target.style === 'object' && target.style),
      ...(target.color && { color: target.color }),
    };
  }
  /** An integer sets only the id. The companion is loaded later. */
  override set_value(value: unknown, record: Record): unknown {
    if (Number.isInteger(value)) return record.set_values({ [this.name]: value });
    const id = value ? related_row(value)?.id : null;
    return record.set_values({ [this.name]: id, [this.data_name]: value || null });
  }
  override has_value(record: Record): boolean {
    return saved_somewhere(record.get_value(this.name));
  }

  // The companion

  @action set_loading(records: RecordId[]) {
    this.loading = records;
  }
  /** Called while a component draws, so the request starts afterwards, and once per value. */
  protected ask_for_companion(record: Record) {
    const value = record.get_value(this.name);
    if (this.asked.get(record) === value) return;
    this.asked.set(record, value);
    queueMicrotask(() => void this.extend_value(record, true));
  }
  /** Loads the data of the linked records. Returns undefined if that fails or is already under way. */
  async read_current_values(record: Record): Promise<RelatedRow[] | undefined> {
    if (this.reading.has(record)) return undefined;
    const endpoint = this.widget_context.options_endpoint;
    if (!endpoint && Number(this.id) < 0) return [];
    const screen = this.layout_screen!;
    const value = record.get_value(this.name);
    this.reading.add(record);
    this.set_loading([...this.loading, record.id]);
    const args = endpoint
      ? { domain: JSON.stringify([['id', '=', value]]), ...relation_options.endpoint_fields(this) }
      : { ids: value, id: this.id, view_id: screen.id };
    const path = endpoint || '/field/get_option_values';
    const read = () => {
      this.asked.delete(record);
      return is_loaded(record) && this.extend_value(record, true);
    };
    const again = missing_in(screen, this.name, read, record);
    const rows = await ask(screen.connection, path, args, list_of(is_anything), { again });
    this.reading.delete(record);
    this.set_loading(this.loading.filter(id => id !== record.id));
    return rows instanceof Failure ? undefined : related_rows(rows);
  }
  /** Loads the companion and stores it beside the value, without marking the record as edited. */
  override async extend_value(record: Record, only_when_missing = false): Promise<unknown> {
    const value = record.get_value(this.name);
    if (!is_numeric(value)) return undefined;
    if (only_when_missing && same_id(related_row(record.get_value(this.data_name))?.id, value))
      return undefined;
    const [row] = (await this.read_current_values(record)) ?? [];
    const current = record.get_value(this.name);
    if (!same_id(current, value)) return this.extend_value(record, true);
    if (!row) return undefined;
    record.store({ [this.data_name]: row });
    return row;
  }

  // Options

  get_key_fields_values(record: Record): relation_options.KeyValues | string {
    return relation_options.get_key_fields_values(this, record);
  }
  /** `_text` is for subclasses that search. Here the server returns all options. */
  getOptions(record: Record, _text?: string, anew = false): Promise<RelationOption[]> {
    return relation_options.get_options(this, record, anew);
  }
  override unlink_former(record: Record): Promise<void> {
    return relation_options.unlink_former(this, record);
  }
  override async read_text(text: string, record: Record): Promise<unknown> {
    return by_label(await this.getOptions(record), text, ({ rec_name }) => rec_name);
  }
  get_target_model_fields(): Promise<unknown> {
    const path = `/data/${this.target_model}/fields`;
    return ask_or_reject(this.layout_screen!.connection, path, {}, is_anything);
  }

  // Screens for editing and choosing the linked record

  edit_record(record: Record | false = false): Promise<void> {
    return picker.edit_record(this, record);
  }
  open_search_view(record: Record | false = false, options: { add?: boolean } = {}): Promise<Screen | false> {
    return picker.open_search_view(this, record, options.add ?? false);
  }
  _confirm_picker(record: Record, rows: readonly Record[] | undefined, picker_screen: Screen, add = false) {
    picker.confirm(this, record, rows, picker_screen, add);
  }
  _picker_key_search(record: Record): Clause[] {
    return relation_options.key_search(this, record);
  }
  _current_value_ids(record: Record): unknown[] {
    const value = record.get_value(this.name);
    if (Array.isArray(value)) return value.filter(id => id !== null && id !== undefined);
    return value ? [value] : [];
  }
  /** Whether these records are linked already. Choosing them again must not start an on-change request. */
  is_linked(chosen: unknown, record: Record): boolean {
    const ids = [chosen].flat().map(picker.id_of);
    const current = this._current_value_ids(record);
    return ids.length === current.length && ids.every(id => current.some(other => same_id(id, other)));
  }
  _preselect_current(record: Record, picker_screen: Screen) {
    picker.preselect_current(this, record, picker_screen);
  }
  _picker_notify_change(record: Record) {
    this.custom_on_change({ value: this.get_value(record), record });
  }
  picker_chips(record: Record): picker.Chip[] {
    return picker.chips(this, record);
  }
  picker_remove_value(id: unknown, record: Record) {
    picker.remove_value(this, id, record);
  }
  picker_clear(record: Record) {
    this.set_value(null, record);
    this._picker_notify_change(record);
  }
  _picker_create_new(record: Record, picker_screen: Screen): Promise<Screen | false> {
    return picker.create_new(this, record, picker_screen);
  }
}
