import { is_object } from '../../session/requests/answers';
import { time_of } from '../clock';
import { client_id } from '../entries';
import type { ChatAttachment, ConversationEntry } from '../types';
import { OwnMessage } from '../unsent/written';

/** A prompt for an agent, with the inputs of its run. */
export interface RunPrompt {
  prompt?: string;
  /** Copied over the standard inputs of the run. */
  custom_inputs?: { [name: string]: unknown };
  active_record?: number | string | null;
  model?: string | null;
  attachment_ids?: number[];
  attachments?: ChatAttachment[];
  /** The client id. It stays the same when the prompt is sent again. */
  id?: string;
  /** The prompt answers a question of the agent. If it fails, it is removed and the question opens again. */
  is_answer?: boolean;
}

export const read_prompt = (input?: RunPrompt | string | null): RunPrompt =>
  typeof input === 'object' && input ? input : { prompt: input || '', active_record: null, model: null };

/** A cancelled run gives undefined, which is no failure. */
export const run_failed = (answer: unknown): boolean =>
  answer === false || (is_object(answer) && !!(answer.error || answer.refused));

const own_prefix = 'umsg';
/**
 * Whether a client made the prompt's id, which the server then returns unchanged. Some servers give prompts ids of
 * their own.
 */
export const is_client_prompt = ({ id }: ConversationEntry): boolean => !!id?.startsWith(`${own_prefix}_`);

/**
 * An id that is equal for equal answers to the same question, even from two devices: the server stores the answer once.
 */
export function answer_id(
  { id, content, timestamp }: ConversationEntry,
  answer: string | undefined,
  ends: number,
): string {
  let hash = 0;
  for (const letter of JSON.stringify([id, content, answer, ends]))
    hash = (Math.imul(hash, 31) + letter.charCodeAt(0)) >>> 0;
  return `${own_prefix}_${time_of(timestamp) || 0}_${hash.toString(36)}`;
}

/** The message for a prompt: an entry for its text, and one for each file. */
export function own_prompt(prompt: RunPrompt, since?: string | null): OwnMessage<RunPrompt> {
  const { id = client_id(own_prefix) } = prompt;
  const text = { id, role: 'user', content: prompt.prompt ?? '', content_type: 'md' };
  const files = (prompt.attachments ?? []).map(({ id: file, name, type }) => ({
    id: `${id}_${file}`,
    role: 'user',
    content: name,
    content_type: 'attachment',
    attachment_id: file,
    attachment_name: name,
    mime_type: type,
  }));
  return new OwnMessage(id, { ...prompt, id }, [text, ...files], since);
}
