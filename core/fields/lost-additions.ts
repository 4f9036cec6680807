import type { StoredRow } from '../records/types';
import type { Screen } from '../screens/screen/screen';
import { failedAtNetwork } from '../session/answers';
import { Failure, is_lost } from '../session/failures';
import { ask_person } from '../session/questions';
import { ask, list_of, row_with } from '../session/reading';

/** A comment, or a file, for a record of the server. */
export interface Addition {
  kind: 'notes' | 'list';
  record_id: number;
  /** The text of the comment, or the name of the file. */
  content: string;
}

/** Those that were sent without an answer. Sent again, they would be there twice. */
const lost = new WeakMap<Screen, Set<string>>();

const key_of = (added: Addition) => JSON.stringify([added.kind, added.record_id, added.content]);
const are_rows = list_of(row_with<StoredRow>({}));

export function note_outcome(screen: Screen, added: Addition, answer: unknown) {
  const keys = lost.get(screen) ?? new Set();
  lost.set(screen, keys);
  if (is_lost(answer) || failedAtNetwork(answer)) keys.add(key_of(added));
  else keys.delete(key_of(added));
}

/**
 * Whether an earlier try has reached the record after all. Only a person can tell it from an older one that is just
 * like it. A failure while nobody can say.
 */
export async function is_there(screen: Screen, added: Addition): Promise<boolean | Failure> {
  if (!lost.get(screen)?.has(key_of(added))) return false;
  const { kind, record_id, content } = added;
  const path = `/attachment/${kind}/${screen.view.id}/${JSON.stringify([record_id])}`;
  const rows = await ask(screen.connection, path, {}, are_rows);
  if (rows instanceof Failure) return rows;
  const has_content = (value: unknown) => typeof value === 'string' && value.includes(content);
  if (!rows.some(row => Object.values(row).some(has_content))) return false;
  const is_same = await ask_whether_same(screen, added);
  if (is_same) note_outcome(screen, added, true);
  return is_same;
}

function ask_whether_same({ connection }: Screen, { kind, content }: Addition) {
  const question =
    kind === 'notes'
      ? 'The connection was lost while this comment was being sent. The record has one like it. Is it this one?'
      : 'The connection was lost while this file was being sent. The record has one with the name "{name}". Is it this one?';
  return new Promise<boolean>(resolve =>
    ask_person(
      connection,
      question,
      [
        ['No, send it', 'transparent_border', () => resolve(false)],
        ["Yes, that's it", 'primary', () => resolve(true)],
      ],
      { values: { name: content } },
    ),
  );
}
