import { compareStructural } from 'mobx';
import { bare_path, browseObject, find_value } from '../../expr/templates';
import type { Field } from '../../fields/field/field';
import { missing_in } from '../../session/connection/recovery';
import { Unreachable } from '../../session/requests/answers';
import { Failure, tell_failure, tell_refusal } from '../../session/requests/failures';
import { first_answer } from '../../session/requests/first-answer';
import { ask } from '../../session/requests/reading';
import { is_session_over } from '../../session/session-owner';
import { own } from '../by-name';
import { saved_somewhere } from '../record-ids';
import { is_loaded } from '../same-record';
import type { RecordValues } from '../types';
import { keeps_on_device } from './on-device';
import type { Record } from './record';

/** Asks the server for defaults. Rejects if it gave neither these nor a reason, as the next try may succeed. */
export async function request_defaults(record: Record, pivot_values: unknown[]): Promise<unknown> {
  const { screen } = record;
  const { connection, id } = screen;
  const args = { view_id: id, search: {}, order: [], pivot_values };
  const answer = await first_answer(screen, attempt =>
    ask(connection, '/view/default_values', args, Array.isArray, attempt),
  );
  if (!(answer instanceof Failure)) return answer;
  if (!tell_refusal(connection, answer)) throw new Unreachable('The defaults were not read');
  return false;
}

/**
 * Shows a new record at once, and adds the server's defaults later. What was typed meanwhile stays. Call it again if the
 * defaults may be others by now: a date often follows the day.
 */
export async function fill_new_record(record: Record): Promise<void> {
  const { screen, work } = record;
  record.awaits_defaults = !work.defaults;
  // The device answers without the server's defaults.
  const is_offline = keeps_on_device(screen);
  try {
    await record.setDefaultValues();
    work.lacks_defaults = is_offline;
  } catch {
    if (record.awaits_defaults && !work.lacks_defaults) tell_failure(screen, 'unreachable');
    work.lacks_defaults = true;
    const is_wanted = () => !saved_somewhere(record.id) && is_loaded(record) && !is_session_over(screen);
    const again = missing_in(screen, 'defaults', () => is_wanted() && fill_new_record(record), record);
    screen.connection.recovery.read_later(again);
  } finally {
    record.awaits_defaults = false;
  }
}

export async function set_default_values(record: Record, pivot_values: unknown[]): Promise<void> {
  const coming = take_defaults(record, pivot_values);
  // A save waits for the defaults. If they can't be read, the record is saved as it is shown.
  record.note_coming(
    'late',
    coming.catch(() => {}),
  );
  await record.run_default_on_change(await coming);
}

/** Returns the names of the values that were set. */
async function take_defaults(record: Record, pivot_values: unknown[]): Promise<string[]> {
  const { screen, work } = record;
  const { defaults: former, edits, lacks_defaults } = work;
  // Defaults that arrive late must not replace what the user typed while waiting for them.
  const asked_at = lacks_defaults ? 0 : edits.position;
  const answer = await record.getDefaultValues(pivot_values);
  const given: RecordValues | undefined = Array.isArray(answer) ? answer[0] : undefined;
  if (!given) return [];
  if (given.id) record.id = given.id;
  // Some servers send null for fields whose default comes from a template.
  const named = Object.entries(given).filter(([, value]) => value !== null);
  const values: RecordValues = { ...Object.fromEntries(named), ...record.get_parent_defaults() };
  for (const field of record.field_with_defaults) {
    if (Object.hasOwn(values, field.name)) continue;
    const value = from_template(record, String(field.default_value));
    if (value !== undefined) values[field.name] = value;
  }

  work.defaults = values;
  // A value that is no longer the former default comes from elsewhere, such as the day that was chosen in a calendar.
  const is_same = (name: string, value: unknown) => compareStructural(value ?? null, former?.[name] ?? null);
  const is_news = ([name, value]: [string, unknown]) =>
    !former || (!is_same(name, value) && is_same(name, record.get_value(name)));
  const news = Object.fromEntries(Object.entries(values).filter(is_news));
  const wanted = edits.without_later(news, asked_at);
  record.take_values(wanted, asked_at);
  screen.apply_view_states?.(record);
  void record.extend_values(
    record.field_with_defaults.map(field => field.name).filter(name => Object.hasOwn(wanted, name)),
  );
  return Object.keys(wanted);
}

/** Values for a new record. A function gets the values that the server has offered until now. */
export type OwnDefaults = RecordValues | ((offered: RecordValues) => RecordValues);

/**
 * Puts values that the user has not typed into a new record, so the form can be closed without a question. They also
 * replace the server's own defaults, which arrive later. Once the user edits a field, they count as typed, too.
 */
export function put_defaults(record: Record, given: OwnDefaults, edit?: number): void {
  const values_for = (names: string[]) =>
    typeof given === 'function'
      ? given(Object.fromEntries(names.map(name => [name, record.get_value(name)])))
      : given;
  const values = values_for(Object.keys(record._values));
  record.take_values(values, edit);
  record.set_on_change_callback((_record: Record, names: string[]) => {
    record.set_on_change_callback(false);
    if (!record.work.edits.position) record.take_values(values_for(names), edit);
    else
      record.set_values(Object.fromEntries(Object.entries(values).filter(([name]) => !names.includes(name))));
  });
}

/** Undefined if only the server understands the template. */
function from_template(record: Record, template: string): unknown {
  const path = bare_path(template);
  const { keywords, screen } = record;
  if (Object.hasOwn(keywords, path)) return keywords[path]();
  if (!path.includes('_screen_context')) return undefined;
  return find_value(screen.context, path.slice(path.indexOf('.') + 1));
}

export function fields_with_default(record: Record, keyword: string): Field[] {
  return record.field_with_defaults.filter(({ default_value: text }) => {
    return typeof text === 'string' && text.includes(keyword);
  });
}

export function get_parent_defaults(record: Record, given?: Record): RecordValues {
  const { screen } = record;
  const selected = screen.parent_selected_records;
  const parent = given || screen.parent_record || selected[0];
  const defaults: RecordValues = {};
  if (parent) {
    for (const { name, default_value } of record.parent_default_fields) {
      const value = from_parent(parent, String(default_value));
      if (value !== undefined) defaults[name] = value;
    }
  }
  for (const { name, default_value } of record.parent_selected_records_fields) {
    defaults[name] = browseObject({}, String(default_value), undefined, undefined, undefined, [...selected]);
  }
  return defaults;
}

function from_parent(parent: Record, template: string): unknown {
  const values = parent._values;
  if (template === '{_parent_record}') return { ...values };
  const path = bare_path(template).replace('_parent_record.', '');
  if (path.includes('.') || Object.hasOwn(values, path)) return browseObject(values, path);
  return own(parent.keywords, path)?.();
}

export function keywords(record: Record): { [name: string]: () => unknown } {
  const { screen } = record;
  const parent = screen.parent || undefined;
  return {
    _view: () => screen.id,
    _parent_view: () => parent?.id ?? null,
    _parent_data_source: () => parent?.view.data_source_type ?? null,
    _model: () => screen.model,
    _parent_model: () => parent?.model ?? null,
    _root_parent_record: () => screen.root_parent_record || null,
    _root_parent_record_id: () => (screen.root_parent_record || undefined)?.id ?? null,
    _root_parent_model: () => screen.root_screen.model,
    _root_parent_view: () => screen.root_screen.id,
    _first_root_parent_view: () => screen.first_root_screen.id,
    _accepted_templates_type: () => screen.accepted_templates_type,
    _root_parent_accepted_templates_type: () => screen.first_root_screen.accepted_templates_type,
    _json_values: () => JSON.stringify(record.get_raw_values()),
    _template_values: () => JSON.stringify(record.get_template_values()),
  };
}
