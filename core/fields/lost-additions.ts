import { when } from 'mobx';
import { made_once } from '../expr/common/made-once';
import { is_same_file, type SentFile, shown_with } from '../offline/same-file';
import type { StoredRow } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { translated } from '../session/language/translated';
import { ask_person } from '../session/notices/questions';
import { Failure, is_lost, Unsent } from '../session/requests/failures';
import { ask, list_of, object_with, or_empty } from '../session/requests/reading';
import { is_session_over } from '../session/session-owner';

/** A comment or file that is added to a record on the server. */
export type Addition = { record_id: number } & (
  | { kind: 'notes'; text: string }
  /** `place`: the record and the field, as shown to the user. */
  | { kind: 'list'; file: SentFile; place: string }
);

/** Additions without a response. The server may have stored them, so sending them again could duplicate them. */
const lost = new WeakMap<Screen, Set<string>>();

const lost_on = (screen: Screen) => made_once(lost, screen, () => new Set());

/** Some cameras give all photos the same name, so include the size of the content. */
const key_of = (added: Addition) =>
  JSON.stringify([
    added.kind,
    added.record_id,
    ...(added.kind === 'notes' ? [added.text] : [added.file.name, added.file.data.length, added.file.field]),
  ]);
const are_rows = or_empty(list_of(object_with<StoredRow>({})));

export function note_sent(screen: Screen, added: Addition) {
  lost_on(screen).add(key_of(added));
}
export function note_outcome(screen: Screen, added: Addition, answer: unknown) {
  // The user never sees a response that comes after the session ended, and may send again. So it counts as lost.
  if ((is_lost(answer) && !(answer instanceof Unsent)) || is_session_over(screen)) return;
  lost_on(screen).delete(key_of(added));
}
export const may_have_arrived = (screen: Screen, added: Addition) => lost_on(screen).has(key_of(added));

/**
 * Whether an earlier attempt has stored this addition, although its response was lost. If the server's data doesn't
 * tell, asks the user. Returns a failure if neither gives an answer.
 */
export async function has_arrived(screen: Screen, added: Addition): Promise<boolean | Failure> {
  if (!may_have_arrived(screen, added)) return false;
  const path = `/attachment/${added.kind}/${screen.view.id}/${JSON.stringify([added.record_id])}`;
  const rows = await ask(screen.connection, path, {}, are_rows);
  if (rows instanceof Failure) return rows;
  const same = rows.map(row => is_same(row, added));
  if (!same.includes(true) && !same.includes(undefined)) return false;
  const is_known = same.includes(true) || (await ask_whether_same(screen, added));
  if (is_known === undefined) return new Failure('unreachable');
  if (is_known) note_outcome(screen, added, true);
  return is_known;
}

/** Returns undefined for a similar comment, because another user may have written the same text. */
function is_same(row: StoredRow, added: Addition): boolean | undefined {
  if (added.kind === 'list') return is_same_file(row, added.file);
  const has_text = (value: unknown) => typeof value === 'string' && value.includes(added.text);
  return Object.values(row).some(has_text) ? undefined : false;
}

/** Resolves to undefined when the user closes the question without an answer. */
function ask_whether_same({ connection }: Screen, added: Addition) {
  const text =
    added.kind === 'notes'
      ? 'The connection was lost while this comment was being sent. The record has one like it. Is it this one?'
      : 'The connection was lost while this file was being sent. The record has one with the name "{name}". Is it this one?';
  const is_file = added.kind === 'list';
  const question = translated(connection.locale, text, { name: is_file ? added.file.name : '' });
  return new Promise<boolean | undefined>(resolve => {
    const dialog = ask_person(
      connection,
      is_file ? shown_with([question, added.place], added.file) : question,
      [
        ['No, send it', 'transparent_border', () => resolve(false)],
        ["Yes, that's it", 'primary', () => resolve(true)],
      ],
      { html: is_file, interrupts: true },
    );
    void when(() => !dialog.is_open).then(() => resolve(undefined));
  });
}
