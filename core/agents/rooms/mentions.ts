import type { Connection } from '../../session/connection/connection';
import { same_id } from '../../session/requests/answers';
import { Failure } from '../../session/requests/failures';
import { is_pending } from '../entries';
import type { ComposerSubmitOptions, ConversationEntry, MentionSuggestion } from '../types';
import type { Mention } from '../unsent/written';
import { find_mentions, own_id } from './people';

type Mentions = NonNullable<ComposerSubmitOptions['mentions']>;

/** For each "@" in a text: the letter before it, as in "ben@example.com", and all that follows. */
const places_of = (text: string) =>
  [...text.matchAll(/([\p{L}\p{N}]?)@(?=\S)/gu)].map(({ 0: { length }, 1: before, index }) => ({
    before,
    after: text.slice(index + length),
  }));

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
  const places = places_of(text).map(place => ({ ...place, names: name_at(place.after, chosen) }));
  const typed = places.filter(({ before, names }) => !before && !names.length).map(({ after }) => after);
  return { ...ids_of(places.flatMap(({ names }) => names)), ...(typed.length && { typed }) };
}

/** Whether a text mentions the author of an entry. Agents in a room only read messages that mention them. */
export const is_for_author = (text: string | null | undefined, { author_name }: ConversationEntry): boolean =>
  !!author_name &&
  places_of(text ?? '').some(({ after }) => name_at(after, [{ label: author_name }]).length > 0);

/** Whether a message answers an agent's question: the next one that mentions the agent does. */
export const is_answer = (
  { kind, content, delivery }: ConversationEntry,
  question: ConversationEntry,
): boolean => kind === 'human' && delivery !== 'failed' && is_for_author(content, question);

const answered = new WeakMap<ConversationEntry, ConversationEntry>();

/** Closes the questions that were answered, as not every server does so. The same entry always gives the same object. */
export const with_answers = (entries: readonly ConversationEntry[]): readonly ConversationEntry[] =>
  entries.map((entry, place) => {
    const is_open = entry.content_type === 'hitl_question' && is_pending(entry.status);
    if (!is_open || !entries.slice(place + 1).some(later => is_answer(later, entry))) return entry;
    const known = answered.get(entry) ?? { ...entry, status: 'done' };
    answered.set(entry, known);
    return known;
  });

/** Whether a text begins with two names, such as "Ana Torres, look". */
const has_last_name = (text: string) => /^[\p{L}\p{N}'’-]+ \p{Lu}\p{Ll}/u.test(text);

/**
 * The person or agent with whose name a text begins. A first name is enough if only one person has it, first among
 * those in the room. Others get to read the room by the mention, so "Ana Torres" must not mean another Ana.
 */
export function meant_by(
  text: string,
  names: readonly Omit<MentionSuggestion, 'email'>[],
  in_room: readonly number[],
  reader?: unknown,
) {
  const [named] = name_at(text, names);
  if (named) return named;
  const colleagues = names.filter(({ type, id }) => type === 'user' && !same_id(id, reader));
  const first_names = colleagues.map(person => ({ ...person, label: person.label.split(/\s/)[0]! }));
  const called = name_at(text, first_names);
  const nearby = called.filter(({ id }) => in_room.some(each => same_id(each, id)));
  if (!nearby.length && has_last_name(text)) return undefined;
  const [only, second] = nearby.length ? nearby : called;
  return second ? undefined : only;
}

/**
 * Adds the people and agents whose names the user has typed, or the keyboard has completed, without choosing them from
 * the suggestions. Gives a failure if the server can't be reached.
 */
export async function with_typed(
  connection: Connection,
  { users, agents, typed = [], in_room = [] }: Mentions,
): Promise<Mentions | Failure> {
  const found: MentionSuggestion[] = [];
  for (const text of typed) {
    // Without the ending of "@Ben's".
    const first_word = /^[^\s.,;:!?)]*/.exec(text)![0].replace(/['’]s$/, '');
    const names = first_word ? await find_mentions(connection, first_word) : [];
    if (names instanceof Failure) return names;
    const meant = meant_by(text, names, in_room, own_id(connection));
    if (meant) found.push(meant);
  }
  const more = ids_of(found);
  return {
    users: [...new Set([...users, ...more.users])],
    agents: [...new Set([...agents, ...more.agents])],
  };
}
