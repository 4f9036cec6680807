import type { Json } from '../types';

/** The engine brings no languages of its own: what is written for people, the host writes for it. */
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

/** They cost far more to make than to use. */
const made = new Map<string, Json>();

export function localised([kind, ...details]: Json[]): Json {
  if (kind === 'value') {
    const [value, method, ...values] = details;
    if (!value_methods.test(method)) throw new TypeError(`Unknown method ${method}`);
    return value[method](...values);
  }
  const [locales, options, method, ...values] = details;
  if (!kinds.has(kind) || !methods.has(method)) throw new TypeError(`Unknown method Intl.${kind}.${method}`);
  const key = JSON.stringify([kind, locales, options]);
  const formatter = made.get(key) ?? new (Intl as Json)[kind](locales, options);
  if (made.size > 100) made.clear();
  made.set(key, formatter);
  return formatter[method](...values);
}
