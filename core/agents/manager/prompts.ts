import { isRecord } from '../../session/answers';
import { time_of } from '../clock';
import { client_id } from '../entries';
import type { ChatAttachment, ConversationEntry } from '../types';
import { OwnMessage } from '../unsent/written';

/** What a run is asked to do. */
export interface RunPrompt {
  prompt?: string;
  /** Copied over the standard inputs of the run. */
  custom_inputs?: { [name: string]: unknown };
  active_record?: number | string | null;
  model?: string | null;
  attachment_ids?: number[];
  attachments?: ChatAttachment[];
  /** One that is sent once more has the same. */
  id?: string;
  /** It answers a question of the agent: when it fails, the question is open again and the prompt goes. */
  is_answer?: boolean;
}

export const read_prompt = (input?: RunPrompt | string | null): RunPrompt =>
  typeof input === 'object' && input ? input : { prompt: input || '', active_record: null, model: null };

/** Nothing was sent: the text belongs to the composer again. */
export const refusal = { refused: true };

/** A run that was cancelled has no answer, and is no failure. */
export const run_failed = (answer: unknown): boolean =>
  answer === false || (isRecord(answer) && !!(answer.error || answer.refused));

const own_prefix = 'umsg';
/** Ids that clients give come back unchanged; a server may give others. */
export const is_client_prompt = ({ id }: ConversationEntry): boolean => !!id?.startsWith(`${own_prefix}_`);

/**
 * The same answer to the same question has the same id, from whatever device and however often it is given: the server
 * stores it once.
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

/** A prompt shows as its text and its files. */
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
