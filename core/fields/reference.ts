/*
 * Holds a link whose target model can vary, together with the lists and requests that a widget
 * needs to choose and open it. Two values of the record work together: the text "model,id" under
 * the field's name, and the linked record's data under the same name with a dot added. `set_value`
 * writes both in one call, and the getters split the text again. Choosing another model empties
 * the list of records and loads a new one, and `wanted_model` keeps late answers out of it.
 * Opening has two stages: `resolve_go_target` must first store how the model is opened, and only
 * then do `can_go` and `go_to_reference` work.
 */
import { action, observable, observableRef } from 'mobx';
import { frozen } from '../expr/common/data';
import { made_once } from '../expr/common/made-once';
import { new_uuid } from '../expr/common/uuid';
import { own } from '../records/by-name';
import type { Record } from '../records/record/record';
import type { Screen } from '../screens/screen/screen';
import type { ViewId } from '../screens/types';
import {
  ask_or_reject,
  is_anything,
  is_text,
  list_of,
  object_with,
  or_empty,
  type Shape,
} from '../session/requests/reading';
import { Field } from './field/field';
import { related_row, related_rows } from './related';
import { field_services, type ReferenceTarget } from './services';
import type { FieldDefinition, FieldId, RelatedRow } from './types';

interface ModelOption {
  id: string;
  rec_name: string;
}

/**
 * Checks only the ids. A missing `rec_name` doesn't make the list fail.
 */
const are_models = list_of(object_with<ModelOption>({ id: is_text }));

/**
 * The shared answer for no model, no service and a failed request. Its mode makes `can_go` false.
 */
const nowhere: ReferenceTarget = frozen({ mode: 'none', view_id: null });
/**
 * What can stand in place of an id after splitting: "sale" gives undefined, "sale," gives empty
 * text, and "sale,null" is what `set_value` itself stores for a model without a record.
 */
const no_ids = [undefined, '', 'null', 'undefined'];

/** A link to a record of a model that the user chooses. Stored as text: the model's name, a comma and the id. */
export class ReferenceField extends Field {
  data_name: string;
  open_in_lims: boolean;
  @observable accessor component_key = new_uuid();
  @observableRef accessor available_models: ModelOption[] = [];
  /** The records of the model that the user chose last. */
  @observableRef accessor available_records: RelatedRow[] = [];
  /** How records of each model are opened, by model name. */
  @observableRef accessor go_targets: { [model: string]: ReferenceTarget } = {};
  /**
   * Requests still under way, by model, so that several callers share one. Entries are removed
   * once settled; the results are kept in `go_targets`.
   */
  readonly _go_pending = new Map<string, Promise<ReferenceTarget>>();
  /**
   * The model whose records were last asked for. Answers for any other model must not reach
   * `available_records`.
   */
  private wanted_model: string | null = null;

  constructor(definition: FieldDefinition, screen?: Screen) {
    super(definition, screen);
    this.data_name = `${this.name}.`;
    this.open_in_lims = definition.open_in_lims || false;
  }
  override start() {
    super.start();
    // If this fails, the list of models stays empty. The request itself reports the failure.
    if (this.layout_screen) this.loadAvailableModels().catch(() => {});
  }

  // Models and their records

  @action set_available_models(models: ModelOption[]) {
    this.available_models = models;
  }
  @action set_available_records(records: RelatedRow[]) {
    this.available_records = records;
  }
  /**
   * Needs `layout_screen`, which is why `start` checks for it before loading. The cache belongs to
   * that screen, so the key has to differ for each model.
   */
  private read(key: string, path: string, fits: Shape<unknown>): Promise<unknown> {
    const screen = this.layout_screen!;
    return screen.get_from_cache(key, () =>
      ask_or_reject(screen.connection, path, {}, fits, { cached: true }),
    );
  }
  async loadAvailableModels(): Promise<ModelOption[]> {
    const models = await this.read('available_models', '/data/available_models', are_models);
    if (are_models(models)) this.set_available_models(models);
    return this.available_models;
  }
  /**
   * Empties the list before the request, so that records of the former model can't be chosen
   * meanwhile. With null as the model nothing is loaded, and answers still on their way are
   * dropped.
   */
  reset_records(record: Record, model: string | null) {
    this.set_available_records([]);
    this.wanted_model = model;
    if (model) this.loadRecords(record, model).catch(() => {});
  }
  async loadRecords(_record: Record, model: string | null): Promise<RelatedRow[]> {
    if (!model) return [];
    // Reloading the same model keeps the present list until the answer arrives.
    if (this.wanted_model !== model) this.set_available_records([]);
    this.wanted_model = model;
    const path = `/data/${encodeURIComponent(model)}/search_read`;
    const rows = await this.read(`${model}_available_records`, path, or_empty(list_of(is_anything)));
    const records = related_rows(rows);
    // If the user chooses "sale" and then "party", the rows of "sale" may arrive last. They still
    // go to the caller that asked for them, but not into the shared list.
    if (this.wanted_model === model) this.set_available_records(records);
    return records;
  }
  async getOptions(_record: Record, _text?: string): Promise<ModelOption[]> {
    return this.available_models;
  }
  async getRecords(record: Record): Promise<RelatedRow[]> {
    const model = this.get_model(record);
    // `available_records` may belong to the model of another record.
    return this.available_records.length && this.wanted_model === model
      ? this.available_records
      : this.loadRecords(record, model);
  }
  get_key_fields_values(_record?: Record): string {
    return '';
  }
  find_option(model: string | null): ModelOption | undefined {
    return this.available_models.find(option => option.id === model);
  }
  /**
   * Names a model that isn't in `available_models`, for instance because that list hasn't loaded,
   * from the data stored beside the link.
   */
  find_model_fallback_option(record: Record): ModelOption | undefined {
    const id = this.get_model(record);
    const rec_name = this.get_data_value(record)?.model_string;
    return id && rec_name ? { id, rec_name: String(rec_name) } : undefined;
  }

  // The value

  get_splitted_value(record: Record): string[] | null {
    // "party,12" gives "party" and "12". Ids are therefore text here, even if they were numbers
    // when stored.
    const value = record.get_value(this.name);
    return value ? String(value).split(',') : null;
  }
  get_model(record: Record): string | null {
    return this.get_splitted_value(record)?.[0] ?? null;
  }
  get_id(record: Record): string | null {
    return this.get_splitted_value(record)?.[1] ?? null;
  }
  get_data_value(record: Record): RelatedRow | undefined {
    return related_row(record.get_value(this.data_name));
  }
  /** Copied values arrive as "model,id" in `value`. The widget passes a model or a record's data instead. */
  override set_value(
    value: unknown,
    record: Record,
    model: string | null | false = false,
    data: RelatedRow | null | false = false,
  ): unknown {
    const current = this.get_model(record);
    // For `model` and `data`, null means clear, and other empty values mean keep. Leaving out both
    // selects the branch for copied text.
    const keeps_model = !model && model !== null;
    const keeps_data = !data && data !== null;
    if (keeps_model && keeps_data && (value === null || typeof value === 'string')) {
      // The data describes the former record, so it stays only if the text is the same.
      const companion = value === record.get_value(this.name) ? this.get_data_value(record) : null;
      return record.set_values({ [this.name]: value || null, [this.data_name]: companion });
    }
    const chosen = keeps_model ? current : model || null;
    let id: FieldId | null = keeps_data ? this.get_id(record) : ((data && data.id) ?? null);
    let companion = keeps_data ? {} : data;
    // An id is valid only within its model. With "party,5" stored, choosing "sale" gives
    // "sale,null" without data, while choosing the record with id 7 gives "party,7" and leaves the
    // list of records alone.
    if (chosen !== current) {
      this.reset_records(record, chosen);
      id = null;
      companion = null;
    }
    return record.set_values({ [this.name]: chosen ? `${chosen},${id}` : null, [this.data_name]: companion });
  }
  /**
   * With null, the model stays and only the record is cleared: "party,5" becomes "party,null".
   */
  set_record(data: RelatedRow | null | undefined, record: Record) {
    this.set_value(false, record, false, data);
  }
  /**
   * Without an option, the whole value becomes null.
   */
  set_model(option: Pick<ModelOption, 'id'> | null | undefined, record: Record) {
    this.set_value(false, record, option?.id ?? null);
  }
  /**
   * A chosen model alone counts as empty.
   */
  override has_value(record: Record): boolean {
    return this.validate(record);
  }
  /** A model without a record is not a complete reference. */
  override validate(record: Record): boolean {
    const [model, id] = this.get_splitted_value(record) ?? [];
    return Boolean(model) && !no_ids.includes(id);
  }
  /**
   * Gives "Sale - S12" if the model's label is known, otherwise just "S12".
   */
  override get_string_value(record: Record): string {
    const rec_name = this.get_data_value(record)?.rec_name || '';
    const model = this.get_model(record);
    const option = model && (this.find_option(model) ?? this.find_model_fallback_option(record));
    return option ? `${option.rec_name} - ${rec_name}` : rec_name;
  }

  // Opening the record

  @action set_go_target(model: string, target: ReferenceTarget) {
    // The observable notices only assignment, not changes inside the object, so a new object is
    // needed.
    this.go_targets = { ...this.go_targets, [model]: target };
  }
  /**
   * Looks among the stored targets first, then among pending requests, and only then asks. A
   * failure isn't stored, so a later call tries again.
   */
  async resolve_go_target(model: string | null): Promise<ReferenceTarget> {
    const fetch = field_services.references?.fetchReferenceTarget;
    if (!model || !fetch) return nowhere;
    const known = own(this.go_targets, model);
    if (known) return known;
    return made_once(this._go_pending, model, () =>
      fetch(this.layout_screen!.connection, model, this.open_in_lims)
        .then(target => {
          this.set_go_target(model, target);
          return target;
        })
        .catch(() => nowhere)
        .finally(() => this._go_pending.delete(model)),
    );
  }
  /**
   * Makes no request: until `resolve_go_target` has stored a target, the model counts as one that
   * can't be opened.
   */
  private known_target(record: Record): ReferenceTarget {
    const model = this.get_model(record);
    return (model && own(this.go_targets, model)) || nowhere;
  }
  can_go(record: Record): boolean {
    return this.validate(record) && this.known_target(record).mode !== 'none';
  }
  go_to_reference(record: Record) {
    if (!this.can_go(record)) return;
    const { mode, view_id } = this.known_target(record);
    const id = this.get_id(record);
    // A modal also needs a view. Without one, nothing opens although `can_go` was true.
    if (mode === 'sao') this._open_sao_link(this.get_model(record), id);
    else if (mode === 'modal' && view_id) this._open_modal(record, view_id, id);
  }
  _open_sao_link(model: string | null, id: string | null): unknown {
    return field_services.references?.openSaoReference(this.layout_screen!, model, id);
  }
  _open_modal(record: Record, view_id: ViewId, id: string | null): unknown {
    return field_services.references?.openReferenceModal(this.layout_screen!, [record], view_id, id);
  }
}
