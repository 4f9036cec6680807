/*
 * Checks one value against its field's type and returns a message, or undefined if the value fits.
 * Every branch for a type returns, so the first match decides. Links must also lead to rows that
 * `Db` holds. A type without a branch, such as "one2many", passes.
 */
import type { Values } from '../http.ts';
import type { Db } from './db.ts';
import type { ModelField } from './model.ts';

const is_id = (value: unknown) => Number.isInteger(value);
const texts = ['char', 'text', 'html'];
const patterns: { [name: string]: RegExp } = {
  date: /^\d{4}-\d\d-\d\d$/,
  datetime: /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/,
  time: /^\d\d:\d\d:\d\d$/,
};

/** Tells what is wrong with a value that doesn't fit its field's type. Real servers refuse it, too. */
export function wrong_form(field: ModelField, value: unknown, db: Db): string | undefined {
  // Empty values fit every type; whether a field is required isn't decided here.
  if (value === null || value === undefined) return;
  const { type, target, description } = field;
  const wrong = `${description} can't be ${JSON.stringify(value)?.slice(0, 60)}`;
  if (texts.includes(type)) return typeof value === 'string' ? undefined : wrong;
  if (patterns[type]) return patterns[type].test(String(value)) ? undefined : wrong;
  if (type === 'boolean') return typeof value === 'boolean' ? undefined : wrong;
  if (type === 'integer') return is_id(value) ? undefined : wrong;
  if (type === 'float') return typeof value === 'number' ? undefined : wrong;
  // Options are compared without conversion, so "1" doesn't fit an option 1.
  const options = (field.selection_options ?? []).map((option: Values) => option.value);
  if (type === 'selection') return options.includes(value) ? undefined : wrong;
  if (type === 'multi_selection')
    return Array.isArray(value) && value.every(item => options.includes(item)) ? undefined : wrong;
  // `db.get` converts its id with `Number`, so `is_id` has to refuse a text such as "5" first.
  if (type === 'many2one') return is_id(value) && db.get(target!, value) ? undefined : wrong;
  if (type === 'multi_link' || type === 'attachments')
    return Array.isArray(value) && value.every(id => is_id(id) && db.get(target!, id)) ? undefined : wrong;
}
