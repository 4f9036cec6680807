import { compareStructural } from 'mobx';
import { read_json } from '../expr/common/json';
import { made_once } from '../expr/common/made-once';
import { type_of } from '../expr/field-types';
import { browseObject, find_value } from '../expr/templates';
import type { Clause } from '../expr/types';
import type { Record } from '../records/record/record';
import { latest_record } from '../records/record/replacing';
import { saved_somewhere } from '../records/record-ids';
import type { RecordValues } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { missing_in } from '../session/connection/recovery';
import { is_object, same_id, Unreachable } from '../session/requests/answers';
import { type AskOptions, ask_or_reject, is_id, list_of, object_with } from '../session/requests/reading';
import type { RequestArgs } from '../session/types';
import { get_state_attrs } from './field/state';
import type { Many2OneField } from './many2one';
import { related_rows } from './related';
import type { RelatedRow, RelationOption, Style } from './types';

/** Requests the options of a relation, and converts the rows of the response. */

/** Sent in place of a missing value. No record matches it, so there are no options until the value is entered. */
const no_value = -1;

export type KeyValues = { [key_path: string]: unknown };

/** The values by which the server filters the options. Empty text for a relation without key fields. */
export function get_key_fields_values(field: Many2OneField, record: Record): KeyValues | '' {
  if (!field.key_fields) return '';
  const parent_record = field.layout_screen?.parent_record || undefined;
  return Object.fromEntries(field.key_fields.map(key => [key, key_value(field, record, parent_record, key)]));
}

/** The same values as search clauses. In a filter bar, filters without a value are left out. */
export function key_search(field: Many2OneField, record: Record): Clause[] {
  const values = field.key_fields ? get_key_fields_values(field, record) : {};
  return Object.entries(values)
    .filter(([, value]) => !record._is_filter || value !== no_value)
    .map(([key, value]) => [key, '=', value]);
}

const has_values = (value: unknown): value is Record =>
  is_object(value) && typeof value.get_all_values === 'function';

function key_value(
  field: Many2OneField,
  record: Record,
  parent_record: Record | undefined,
  key: string,
): unknown {
  const [head, second, ...deeper] = key.split('.');
  const resolved = resolve_name(field, record, head);
  const below = second === undefined ? undefined : resolve_name(field, record, second);
  const path = [resolved, ...(below === undefined ? [] : [below]), ...deeper].join('.');

  const in_parent = resolved === '_parent_record';
  const owner = in_parent ? parent_record : record;
  const keyword = in_parent ? below : resolved;
  let value: unknown;
  if (owner && keyword !== undefined && Object.hasOwn(owner.keywords, keyword)) {
    value = owner.keywords[keyword]();
    // If the keyword gives a record, the rest of the path leads into its values.
    if (has_values(value)) {
      const rest = path.split('.').slice(in_parent ? 2 : 1);
      value = browseObject(value.get_all_values(), rest.join('.'));
    }
  } else {
    value = read_path(record, path, parent_record);
  }
  if (Array.isArray(value)) return value.flat(Number.POSITIVE_INFINITY);
  return value || no_value;
}

/** Key paths may use a field's original name. In a filter bar, values are stored by the id of the filter row. */
function resolve_name(field: Many2OneField, record: Record, name: string): string {
  const screen = field.layout_screen;
  if (!record._is_filter) return screen?.get_field_by_any_name(name)?.name ?? name;
  const rows = (screen?.filters && screen.filters.active_filters) || [];
  return rows.find(row => row.field_name === name)?.id ?? name;
}

function read_path(record: Record, path: string, parent_record: Record | undefined): unknown {
  // For a field without a value, `browseObject` would return the field's name.
  if (record.isField(path) && record.get_value(path) === undefined) return undefined;
  const above = parent_record ? values_for(parent_record, path.split('.').slice(1).join('.')) : {};
  const found = browseObject(values_for(record, path), path, undefined, undefined, above);
  // Rows of a filter bar are not fields, so an empty one also returns its own name.
  return record._is_filter && found === path ? undefined : found;
}

/** Runs on every draw. Collecting the rows of embedded lists is slow, so do it only if the path needs them. */
function values_for(record: Record, path: string): RecordValues {
  const head = path.split('.', 1)[0];
  const goes_through_rows = record.group && record.group.o2m_fields.some(({ name }) => name === head);
  return goes_through_rows ? record.get_all_values() : record.values_along(path);
}

/** The columns to request when the field has its own `options_endpoint`. */
export function endpoint_fields(field: Many2OneField): { fields?: string } {
  const names = [...(field.rec_name_field ? [field.rec_name_field] : []), ...field.read_fields];
  return names.length ? { fields: names.join(';') } : {};
}

/** With `anew`, bypasses the cache, because a colleague may have added a record since. */
export async function get_options(
  field: Many2OneField,
  record: Record,
  anew: boolean,
): Promise<RelationOption[]> {
  return unique(
    field,
    (await request_options(field, record, anew)).map(row => to_option(field, row)),
  );
}

/** For each record, the links whose options were read, with the values that narrowed these. */
const fitting = new WeakMap<Record, Map<string, string>>();

/**
 * The latest edit of a field that narrows the options, if the link was chosen before it. Undefined if the server has
 * stored the link together with the same values: the user has only chosen one of them again.
 */
function edit_since(field: Many2OneField, record: Record): number | undefined {
  const { before = {}, edits } = record.work;
  const heads = (field.key_fields ?? []).map(key => key.split('.', 1)[0]);
  const names = heads.map(head => field.layout_screen?.get_field_by_any_name(head)?.name ?? '');
  const is_as_stored = (name: string) =>
    !Object.hasOwn(before, name) || compareStructural(before[name], record.get_value(name));
  const is_linked = saved_somewhere(record.id) && field.has_value(record);
  if (is_linked && [field.name, ...names].every(is_as_stored)) return undefined;
  const latest = Math.max(...names.map(name => edits.edit_of(name)));
  return latest > edits.edit_of(field.name) ? latest : undefined;
}

/** The linked records, or those that the app has removed, if the user has chosen no others since. */
const links_in = (field: Many2OneField, record: Record): unknown[] =>
  field.has_value(record)
    ? field._current_value_ids(record)
    : ((record.work.edits.cleared.get(field.name) as unknown[] | undefined) ?? []);

/**
 * Removes linked records that are no options any more because of an edit, such as a sale of the task's former customer.
 * If the edit is corrected, they return: a hall that is taken between the new begin and the old end is free once the end
 * is right, too. What the server or a script has chosen in answer to that edit stays, and so does a link that the user
 * can't see.
 */
export async function unlink_former(field: Many2OneField, edited: Record): Promise<void> {
  if (edited._is_filter || type_of(field.type).shows === 'rows') return;
  if (!links_in(field, edited).length || !edit_since(field, edited)) return;
  const { invisible, readonly } = get_state_attrs(field, edited, 0, true);
  if (invisible || readonly) return;
  const state_of = (record: Record) =>
    JSON.stringify([field.get_key_fields_values(record), field.has_value(record), links_in(field, record)]);
  const asked = state_of(edited);
  const known = made_once(fitting, edited, () => new Map());
  if (known.get(field.name) === asked) return;
  const rows = await request_options(field, edited, true).catch(error => {
    const read = () => field.unlink_former(latest_record(edited));
    const again = missing_in(edited.screen, `options of ${field.name}`, read, edited);
    if (error instanceof Unreachable) edited.screen.connection.recovery.read_later(again);
  });
  const record = latest_record(edited);
  const edit = edit_since(field, record);
  if (!rows || !edit || state_of(record) !== asked) return;
  const options = rows.map(row => to_option(field, row));
  const links = links_in(field, record);
  const kept = links.flatMap(link => options.find(({ id }) => same_id(id, link)) ?? []);
  if (kept.length === field._current_value_ids(record).length) {
    known.set(field.name, asked);
    return;
  }
  field.choose((field.is_multi_link && kept.length ? kept : kept[0]) ?? null, record);
  // The user didn't edit this field: the server's answer to that edit may still bring a new link.
  const { edits } = record.work;
  edits.note([field.name], edit);
  if (!kept.length) edits.cleared.set(field.name, links);
}

/** Rejects when there is no list, so that the caller keeps the options it has and can try again. */
async function request_options(field: Many2OneField, record: Record, anew: boolean): Promise<RelatedRow[]> {
  const screen = field.layout_screen!;
  const endpoint = field.widget_context.options_endpoint;
  // If the server doesn't answer, offer the cached options.
  const caching = { cached: true, reset_cache: anew && 'once answered' } as const;
  if (field.values_category) {
    const category = field.values_category.score_category;
    if (!category) return [];
    const path = '/field/field_category_options';
    const args = { view_id: screen.id, category_id: category };
    return related_rows(await read_options(screen, path, args, caching));
  }
  const args = {
    id: field.id,
    search: key_search(field, record),
    view_id: screen.id,
    ...(endpoint && { ...(field.domain && { domain: field.domain }), ...endpoint_fields(field) }),
  };
  return read_options(screen, endpoint || '/field/field_options', args, field.no_cache ? {} : caching);
}

const are_rows = list_of(object_with<RelatedRow>({}));

async function read_options(
  screen: Screen,
  path: string,
  args: RequestArgs,
  caching: AskOptions,
): Promise<RelatedRow[]> {
  const options = await ask_or_reject(screen.connection, path, args, are_rows, { ...caching, insist: true });
  if (!options) throw new Error('The options could not be read');
  return options;
}

function to_option(field: Many2OneField, row: RelatedRow): RelationOption {
  const id = field.value_field ? find_value(row, field.value_field) : row.id;
  const rec_name = (field.rec_name_field && find_value(row, field.rec_name_field)) || row.rec_name;
  return {
    ...row,
    id: is_id(id) ? id : null,
    rec_name: String(rec_name ?? ''),
    style: option_style(field, row),
    data: row,
  };
}

function option_style(field: Many2OneField, row: RelatedRow): Style {
  const color: Style = row.color ? { color: row.color } : {};
  const text = field.record_style ? browseObject(row, field.record_style) : row.style;
  const style = typeof text === 'string' && read_json(text);
  return is_object(style) ? { ...style, ...color } : color;
}

function unique(field: Many2OneField, options: RelationOption[]): RelationOption[] {
  const seen = new Set<unknown>();
  return options.filter(option => {
    const key = (field.group_options && find_value(option.data, field.group_options)) || option.id;
    return !seen.has(key) && seen.add(key);
  });
}
