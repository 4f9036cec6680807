import type { Connection } from '../../session/connection/connection';
import { Failure } from '../../session/requests/failures';
import type { ComposerSubmitOptions, MentionSuggestion } from '../types';
import type { Mention } from '../unsent/written';
import { find_mentions } from './people';

type Mentions = NonNullable<ComposerSubmitOptions['mentions']>;

/** The texts after each "@" that begins a word, so that "ben@example.com" has none. */
const texts_after_at = (text: string) => text.split(/(?:^|[^\p{L}\p{N}.])@(?=\S)/u).slice(1);

/** Finds the name with which a text begins. "@Ana Weller" mentions Ana Weller, not a colleague called Ana. */
function name_at<T extends Pick<Mention, 'label'>>(text: string, names: readonly T[]): T[] {
  const begins = ({ label }: T) =>
    !!label &&
    text.slice(0, label.length).toLowerCase() === label.toLowerCase() &&
    !/^[\p{L}\p{N}]/u.test(text.slice(label.length));
  const found = names.filter(begins);
  const longest = Math.max(...found.map(({ label }) => label.length));
  return found.filter(({ label }) => label.length === longest);
}

function ids_of(found: readonly Pick<Mention, 'type' | 'id'>[]): Mentions {
  const ids = (agents: boolean) => [
    ...new Set(found.filter(({ type }) => (type === 'agent') === agents).map(({ id }) => id)),
  ];
  return { users: ids(false), agents: ids(true) };
}

/** The people and agents whose names stand in the text. Only those of `chosen` are known by their ids. */
export function buildMentions(text: string, chosen: readonly Mention[]): Mentions {
  const places = texts_after_at(text).map(after => ({ after, names: name_at(after, chosen) }));
  const typed = places.filter(({ names }) => !names.length).map(({ after }) => after);
  return { ...ids_of(places.flatMap(({ names }) => names)), ...(typed.length && { typed }) };
}

/**
 * Adds the people and agents whose names the user has typed, or the keyboard has completed, without choosing them from
 * the suggestions. Gives a failure if the server can't be reached.
 */
export async function with_typed(
  connection: Connection,
  { users, agents, typed = [] }: Mentions,
): Promise<Mentions | Failure> {
  const found: MentionSuggestion[] = [];
  for (const text of typed) {
    const [first_word] = /^[^\s.,;:!?)]*/.exec(text)!;
    const names = first_word ? await find_mentions(connection, first_word) : [];
    if (names instanceof Failure) return names;
    found.push(...name_at(text, names).slice(0, 1));
  }
  const more = ids_of(found);
  return {
    users: [...new Set([...users, ...more.users])],
    agents: [...new Set([...agents, ...more.agents])],
  };
}
