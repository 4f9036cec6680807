import { with_few_accents } from '../common/accents';

/** The engine knows no languages, so the app formats dates, numbers and texts for it. */
const kinds = new Set([
  'Collator',
  'DateTimeFormat',
  'ListFormat',
  'NumberFormat',
  'PluralRules',
  'RelativeTimeFormat',
]);
const methods = new Set(['compare', 'format', 'formatToParts', 'resolvedOptions', 'select']);
const value_methods = /^(?:toLocale(?:Date|Time)?String|localeCompare)$/;

/** Formatters are far slower to make than to use. */
const made = new Map<string, object>();

const is_simple = (value: unknown) =>
  !value || !['object', 'function'].includes(typeof value) || value instanceof Date;
/** A list of thousands of languages would block the app. */
const most_values = 1000;
/** False for objects that could block the app, such as one with a huge `length` in place of a list of languages. */
const is_plain = (value: unknown) =>
  is_simple(value) ||
  (Object.values(value as object).length <= most_values &&
    Object.values(value as object).every(is_simple) &&
    (Array.isArray(value) || !('length' in (value as object))));

export function localised([kind, ...given]: unknown[]): unknown {
  if (!given.every(is_plain)) throw new TypeError('Unknown settings');
  const details = given.map(detail => (typeof detail === 'string' ? with_few_accents(detail) : detail));
  if (kind === 'value') {
    const [value, method, ...values] = details;
    const name = String(method);
    if (!value_methods.test(name)) throw new TypeError(`Unknown method ${name}`);
    return Reflect.apply(Reflect.get(Object(value), name), value, values);
  }
  const [locales, options, method, ...values] = details;
  const [type, name] = [String(kind), String(method)];
  if (!kinds.has(type) || !methods.has(name)) throw new TypeError(`Unknown method Intl.${type}.${name}`);
  const key = JSON.stringify([type, locales, options]);
  const formatter: object = made.get(key) ?? Reflect.construct(Reflect.get(Intl, type), [locales, options]);
  if (made.size > 100) made.clear();
  made.set(key, formatter);
  return Reflect.apply(Reflect.get(formatter, name), formatter, values);
}
