import { action, computed, observable, observableRef } from 'mobx';
import type { Json } from '../../expr/types';
import { by_name } from '../../records/by-name';
import type { Record } from '../../records/record/record';
import { is_object } from '../../session/requests/answers';

/** Placeholders such as "{{name}}" stand without quotes in the text, which makes it invalid JSON. */
const placeholder = /\{\{(?:[^{}]|\{[^}]*\})*\}\}/g;
const whole_placeholder = new RegExp(`^${placeholder.source}$`);
const json_text = /"(?:[^"\\]|\\.)*"/g;

/** Removes the quotes of a string that consists of a placeholder. */
function bare(written: string): string {
  const text = JSON.parse(written);
  return whole_placeholder.test(text) ? text : written;
}

let last_row = 0;

/** One row: a key of the object and its value. */
export class JsonEditorValue {
  readonly rowId = ++last_row;
  @observable accessor key: string;
  @observableRef accessor value: Json;

  constructor(
    key: string,
    value: Json,
    readonly editor: JsonEditor,
  ) {
    this.key = key;
    this.value = value;
  }
  @action update_key(key: string) {
    this.key = key;
  }
  @action update_value(value: Json) {
    this.value = value;
  }
  remove() {
    this.editor.remove_value(this);
  }
}

/** Edits a JSON object as rows of keys and values. */
export class JsonEditor {
  @observable accessor raw = '';
  @observableRef accessor value: Json;
  @observableRef accessor values: readonly JsonEditorValue[] = [];
  @observable accessor error = false;

  constructor(text: string | null = '') {
    this.value = this.parse_json(text);
    this.hydrate_values(this.value);
  }
  @action parse_json(text: string | null | undefined): Json {
    this.raw = String(text ?? '');
    this.error = false;
    if (!this.raw.trim()) return {};
    try {
      return JSON.parse(this.raw.replace(placeholder, found => JSON.stringify(found)));
    } catch {
      this.error = true;
      return this.raw;
    }
  }
  @action hydrate_values(value: Json) {
    if (this.error || typeof value !== 'object' || value === null) return;
    this.values = Object.entries(value).map(([key, member]) => new JsonEditorValue(key, member, this));
  }
  /** Loads a new text, for example when the host's input changed. */
  @action syncFromProp(text: string | null | undefined) {
    this.values = [];
    this.value = this.parse_json(text);
    this.hydrate_values(this.value);
  }
  @action update_key(index: number, key: string) {
    this.values[index]?.update_key(key);
    this.values = [...this.values];
  }
  @action update_value(index: number, value: Json) {
    this.values[index]?.update_value(value);
    this.values = [...this.values];
  }
  @action add_value(key: string, value: Json) {
    this.values = [...this.values, new JsonEditorValue(key, value, this)];
  }
  @action remove_value(row: JsonEditorValue) {
    this.values = this.values.filter(each => each !== row);
  }
  /** The edited text. A text that can't be read is returned unchanged, without rows that were added. */
  @computed get json_value(): string {
    if (this.error) return this.raw;
    const object = by_name(this.values.map(({ key, value }) => [key, value]));
    if (Object.keys(object).length) return JSON.stringify(object, null, 2).replace(json_text, bare);
    return is_object(this.value) ? '' : this.raw;
  }
}

/** The field that holds a widget's credentials, unless the widget names another. */
export const DEFAULT_WIDGET_CREDENTIAL_FIELD = 'credentials';

/** The id of the credentials that a record links to; null if there are none. */
export function resolveCredentialId(
  record: Pick<Record, 'get_value'> | null | undefined,
  field_name: string,
): number | null {
  const value = record && field_name ? record.get_value(field_name) : null;
  const id = Number((is_object(value) ? value.id : value) || 0);
  return Number.isFinite(id) && id > 0 ? id : null;
}
