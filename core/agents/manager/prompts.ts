import { isRecord } from '../../session/answers';
import type { ChatAttachment } from '../types';

/** What a run is asked to do. */
export interface RunPrompt {
  prompt?: string;
  /** Copied over the standard inputs of the run. */
  custom_inputs?: { [name: string]: unknown };
  active_record?: number | string | null;
  model?: string | null;
  attachment_ids?: number[];
  attachments?: ChatAttachment[];
}

export const read_prompt = (input?: RunPrompt | string | null): RunPrompt =>
  typeof input === 'object' && input ? input : { prompt: input || '', active_record: null, model: null };

/** A run that was cancelled has no answer, and is no failure. */
export const run_failed = (answer: unknown): boolean =>
  answer === false || (isRecord(answer) && !!(answer.error || answer.refused));
