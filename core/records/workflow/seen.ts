import { observable, runInAction } from 'mobx';
import { type_of } from '../../expr/field-types';
import { begin_in_session, one_for_each_person } from '../../session/session-owner';
import type { Record } from '../record/record';
import { names_unsaved } from '../record/reload';
import { latest_record } from '../record/replacing';
import { saved_somewhere } from '../record-ids';

/** What the user reads of a record: the texts of its fields, by label. */
type Seen = ReadonlyMap<string, string>;

/** What each record looked like when its user last pressed something there. */
const last_seen = one_for_each_person(connection =>
  begin_in_session({ connection, records: observable.map<string, Seen>({}, { deep: false }) }),
);
const key_of = ({ id, screen }: Record) => `${screen.model},${id}`;

/** The workflow itself changes these, so they are no news. */
const states = ['state', 'state_'];
const longest = 60;
/** An action can run on thousands of records. Nobody has read them all. */
const most = 100;

export function seen_of(record: Record, left_out: readonly string[] = []): Map<string, string> {
  const texts = new Map<string, string>();
  for (const field of record.screen.fields) {
    const { description, hide_value, name, type, visible } = field;
    const { shows } = type_of(type);
    if (!visible || hide_value || [...states, ...left_out].includes(name)) continue;
    if (shows && shows !== 'computed') continue;
    const text = String(field.get_string_value(record) ?? '');
    // A computed value is empty until it has been worked out.
    if (text || !shows) texts.set(description || name, text);
  }
  return texts;
}

/**
 * Call this when the user presses something, and the returned function when the work is done. The save before the work
 * brings what colleagues have changed, and gives new records their ids.
 */
export function see_at_press(records: readonly Record[]): () => void {
  const pressed = records.slice(0, most).map(record => {
    const texts = [...seen_of(record)];
    // The server fills these in when it creates the record. Nobody else has changed them.
    return [record, saved_somewhere(record.id) ? texts : texts.filter(([, text]) => text)] as const;
  });
  return () =>
    runInAction(() => {
      for (const [record, texts] of pressed) {
        const latest = latest_record(record);
        // The former press may have been in a form, which shows more fields than this list.
        last_seen(latest.screen.connection).records.set(
          key_of(latest),
          new Map([...(texts_seen(latest) ?? []), ...seen_of(latest), ...texts]),
        );
      }
    });
}

/** For a user who has the record in sight, but has pressed nothing there. */
export const note_seen = (record: Record) => see_at_press([record])();

const texts_seen = (record: Record): Seen | undefined =>
  last_seen(record.screen.connection).records.get(key_of(record));

export const was_seen = (record: Record): boolean => !!texts_seen(record);

export const forget_seen = (record: Record) =>
  runInAction(() => last_seen(record.screen.connection).records.delete(key_of(record)));

/**
 * What others have changed since the user's last press, such as "551.30 → 4,041.80", by the label of the field. A list and a
 * form may show different fields.
 */
export function changes_since_seen(record: Record): ReadonlyMap<string, string> {
  const before = texts_seen(record);
  if (!before) return new Map();
  const short = (text = '') => (text.length > longest ? `${text.slice(0, longest)}...` : text) || '-';
  const changed = [...seen_of(record, names_unsaved(record))].filter(
    ([label, text]) => before.has(label) && before.get(label) !== text,
  );
  return new Map(changed.map(([label, text]) => [label, `${short(before.get(label))} → ${short(text)}`]));
}
