import { type_of } from '../../expr/field-types';
import type { Record } from '../record/record';

/** What the user reads of a record: the texts of its fields, by label. */
export type Seen = ReadonlyMap<string, string>;

/** The workflow itself changes these, so they are no news. */
const states = ['state', 'state_'];
const longest = 60;

export function seen_of(record: Record): Seen {
  const texts = new Map<string, string>();
  for (const field of record.screen.fields) {
    const { description, hide_value, name, type, visible } = field;
    const { shows } = type_of(type);
    if (!visible || hide_value || states.includes(name) || (shows && shows !== 'computed')) continue;
    const text = String(field.get_string_value(record) ?? '');
    // A computed value is empty until it has been worked out.
    if (text || !shows) texts.set(description || name, text);
  }
  return texts;
}

/** Call this when the user presses something. The save before the work brings what colleagues have changed. */
export const seen_at_press = ([record, second]: readonly Record[]) =>
  record && !second ? seen_of(record) : undefined;

/** Lists what differs, such as "Total: 551.30 → 4,041.80". A list and a form may show different fields. */
export function changes_between(before: Seen, now: Seen): string[] {
  const short = (text = '') => (text.length > longest ? `${text.slice(0, longest)}...` : text) || '-';
  return [...now]
    .filter(([label, text]) => before.has(label) && before.get(label) !== text)
    .map(([label, text]) => `${label}: ${short(before.get(label))} → ${short(text)}`);
}
