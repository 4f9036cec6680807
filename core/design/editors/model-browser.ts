import { action, computed, observable, observableRef } from 'mobx';
import { new_uuid } from '../../expr/common/uuid';
import type { Field } from '../../fields/field/field';
import type { SelectionOption } from '../../fields/types';
import type { Connection } from '../../session/connection/connection';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure } from '../../session/requests/failures';
import { type AskOptions, ask, description, is_text, object_with } from '../../session/requests/reading';

/** A field of a model in the server's answer to "/data/MODEL/fields". */
export interface ModelField {
  type: string;
  string?: string;
  required?: boolean;
  relation?: string;
  related_model_string?: string;
  selection?: [value: SelectionOption['value'], label?: string][];
}
export type ModelFields = { readonly [name: string]: ModelField };

/** Doesn't treat `error` as a refusal: a model may have a field with that name. */
const is_fields = description(
  (answer): answer is ModelFields =>
    is_object(answer) && Object.values(answer).every(object_with<ModelField>({ type: is_text })),
);

export const load_model_fields = (connection: Connection, model: string, options?: AskOptions) =>
  ask(connection, `/data/${encodeURIComponent(model)}/fields`, {}, is_fields, options);

const multi_valued = ['multi_link', 'attachments'];
const bare = (name: string) => name.replace('_parent_', '');

/** One step of the path: a model's fields, of which the user picks one. */
export class Level {
  readonly id = new_uuid();
  @observableRef accessor fields: ModelFields = {};
  @observable accessor active_field: string | null = null;
  @observable accessor search_term = '';
  /** The field that was picked before the fields were loaded. */
  pending_active_field: string | null = null;

  constructor(
    readonly model_name: string,
    readonly connection: Connection,
    readonly model_browser: ModelBrowser,
    readonly related_model_string = '',
  ) {}

  /** Returns false if the fields can't be read. */
  async get_fields(model = this.model_name): Promise<boolean> {
    const fields = await load_model_fields(this.connection, model, { tell: true });
    if (fields instanceof Failure) return false;
    await this.set_fields(fields);
    return true;
  }
  @action set_fields(fields: ModelFields): Promise<Level | null | undefined> | undefined {
    this.fields = fields;
    const pending = this.pending_active_field;
    this.pending_active_field = null;
    return pending && this.get_field(pending) ? this.set_active_field(pending) : undefined;
  }
  get_field(name: string | null): ModelField | undefined {
    return name !== null && Object.hasOwn(this.fields, name) ? this.fields[name] : undefined;
  }
  /** Picks a field. If it links to another model, returns that model's new level. */
  @action async set_active_field(name: string): Promise<Level | null | undefined> {
    this.model_browser.remove_next_levels(this);
    const field = this.get_field(name);
    if (!field) {
      this.pending_active_field = name;
      return null;
    }
    this.active_field = name;
    if (!this.model_browser.drill_types.includes(field.type) || !field.relation) return;
    return this.model_browser.add_level(field.relation, field.related_model_string);
  }
  @action set_search_term(text: string) {
    this.search_term = text;
  }
  @computed get active_field_string(): string {
    return this.get_field(this.active_field)?.string || '';
  }
  @computed get filtered_fields(): (ModelField & { name: string })[] {
    const term = this.search_term.trim().toLowerCase();
    return Object.entries(this.fields)
      .map(([name, field]) => ({ ...field, name }))
      .filter(({ name, string = '' }) => [name, string].some(text => text.toLowerCase().includes(term)));
  }
}

/** The members that are read of the field where a path starts. */
type OriginField = Pick<Field, 'name' | 'type' | 'description'> & {
  field_widget?: Pick<Field, 'type'>;
  related_model_string?: string;
};

/** Lets the user pick a path, such as "party.address.city", from a field of the screen through related models. */
export class ModelBrowser {
  @observable accessor model_name: string;
  readonly drill_types: readonly string[];
  @observableRef accessor levels: readonly Level[] = [];
  @observable accessor expression_label: string;
  @observableRef accessor current_value: unknown = '';
  @observableRef accessor fields: ModelFields = {};
  /** Identifies the latest pick. The level of an earlier pick is dropped if it loads late. */
  private opening: object | undefined;

  constructor(
    model_name: string,
    readonly origin_field: OriginField | null | undefined,
    readonly connection: Connection,
    initial_value = '',
    expression_label = '',
    drill_types: readonly string[] = [],
  ) {
    this.model_name = model_name;
    this.expression_label = expression_label;
    this.drill_types = drill_types.length ? drill_types : ['many2one'];
    in_background(this.init_from_value(initial_value));
  }
  /** Opens the levels of a stored path. It may have PYSON's "_parent_" prefixes. */
  async init_from_value(path = ''): Promise<void> {
    if (!this.model_name) return;
    let level: Level | null | undefined = await this.add_level(
      this.model_name,
      this.origin_field?.related_model_string,
    );
    for (const name of path.split('.').slice(1)) {
      if (!level) return;
      level = await level.set_active_field(bare(name));
    }
  }
  async add_level(model: string, label = ''): Promise<Level | undefined> {
    const opening = {};
    this.opening = opening;
    const level = new Level(model, this.connection, this, label);
    if (!(await level.get_fields()) || this.opening !== opening) return;
    this.set_levels([...this.levels, level]);
    return level;
  }
  @action remove_next_levels(level: Level) {
    this.opening = undefined;
    const at = this.levels.indexOf(level);
    if (at >= 0) this.levels = this.levels.slice(0, at + 1);
  }
  @action set_expression_label(label: string) {
    this.expression_label = label;
  }
  @action set_fields(fields: ModelFields) {
    this.fields = fields;
  }
  @action set_levels(levels: readonly Level[]) {
    this.levels = levels;
  }

  @computed get active_fields(): string[] {
    const names = [this.origin_field?.name, ...this.levels.map(level => level.active_field)];
    return names.flatMap(name => name || []);
  }
  @computed get active_fields_expression(): string {
    return this.active_fields.join('.');
  }
  /** The path as PYSON writes it: "_parent_party.name". */
  @computed get pyson_active_fields(): string {
    const { active_fields: names } = this;
    return names.map((name, at) => (at < names.length - 1 ? `_parent_${name}` : name)).join('.');
  }
  @computed get active_field_descriptions(): string[] {
    const texts = [this.origin_field?.description, ...this.levels.map(level => level.active_field_string)];
    return texts.flatMap(text => text || []);
  }
  @computed get last_field(): ModelField | null {
    const level = this.levels.at(-1);
    return level?.get_field(level.active_field) ?? null;
  }
  @computed get last_field_string(): string | null {
    return this.last_field?.string ?? null;
  }
  @computed get last_field_type(): string | null {
    return this.last_field?.type ?? null;
  }
  /** Whether the path continues after a field that holds several records. */
  @computed get crosses_multi_valued(): boolean {
    const { origin_field: origin } = this;
    const chosen = this.levels.flatMap(level => level.get_field(level.active_field) ?? []);
    const types = [origin?.field_widget?.type || origin?.type || '', ...chosen.map(({ type }) => type)];
    return types.slice(0, -1).some(type => multi_valued.includes(type));
  }
  @computed get label(): string | null {
    return this.expression_label || this.last_field_string;
  }
}
