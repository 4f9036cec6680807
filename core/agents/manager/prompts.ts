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

/** Prompts that never reached the server, by the id under which they may be sent again. */
export class UnsentPrompts {
  private readonly prompts = new Map<string, RunPrompt>();

  keep(id: string, prompt: RunPrompt) {
    this.prompts.set(id, prompt);
  }
  get(id?: string): RunPrompt | undefined {
    return this.prompts.get(id ?? '');
  }
  forget(id?: string) {
    this.prompts.delete(id ?? '');
  }
  /** The first id of a prompt that is now sent again. */
  take(prompt: RunPrompt): string | undefined {
    const text = ({ prompt: said, attachment_ids }: RunPrompt) =>
      JSON.stringify([said, attachment_ids ?? []]);
    const known = [...this.prompts].find(([, other]) => text(other) === text(prompt));
    this.forget(known?.[0]);
    return known?.[0];
  }
}
