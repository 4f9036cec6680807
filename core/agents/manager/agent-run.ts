import { action, observable } from 'mobx';
import { client_id } from '../entries';
import { isWorkingStatus } from '../sessions';
import type { ConversationEntry } from '../types';
import type { RunPrompt } from './prompts';

/** One of the user's own prompts, until the server has brought it back. */
export interface OwnPrompt {
  /** The client id: sent again under it, it is no second prompt. */
  readonly id: string;
  readonly prompt: RunPrompt;
  /** Aborted when the user stops the run. */
  readonly abort: AbortController;
  /** "lost": no answer came, so it may have arrived. */
  status: 'sending' | 'lost' | 'sent' | 'failed';
  /** An end was told while it was on its way: its own, or that of the run before. */
  end_told?: boolean;
}

/** What the agent of one session does, and what it has been asked that the server doesn't show yet. */
export class AgentRun {
  /** "waiting": for an answer of the user. */
  @observable accessor status: 'idle' | 'working' | 'waiting' = 'idle';
  /** How often the server has told the status: what was asked for before knows less. */
  news = 0;
  /** The prompt that was sent last, until its request is over. It decides how the run goes on. */
  latest: OwnPrompt | undefined;
  private readonly prompts = new Map<string, OwnPrompt>();

  get in_flight(): boolean {
    return !!this.latest && !this.latest.abort.signal.aborted;
  }

  /** A prompt that failed before keeps its first id: it may have arrived all the same. */
  @action begin(prompt: RunPrompt): OwnPrompt {
    const before = [...this.prompts.values()].find(
      own => own.status === 'failed' && text_of(own.prompt) === text_of(prompt),
    );
    const id = before?.id ?? client_id('umsg');
    this.latest = { id, prompt, abort: new AbortController(), status: 'sending' };
    this.prompts.set(id, this.latest);
    this.status = 'working';
    return this.latest;
  }

  /** Takes over the status that the server tells of the session. */
  @action follow(told?: string) {
    if (told === 'waiting_for_human') this.status = 'waiting';
    else this.status = isWorkingStatus(told) || this.in_flight ? 'working' : 'idle';
  }
  /** The server tells that the status has changed. True when the run has ended. */
  @action hear(told?: string): boolean {
    this.news++;
    const is_working = isWorkingStatus(told);
    const is_end = told === 'idle' || told === 'error';
    if (is_working) this.follow(told);
    if (this.latest && (is_working || is_end)) this.latest.end_told = is_end;
    // While a prompt is on its way, its request decides.
    return is_end && !this.in_flight;
  }
  @action stop() {
    this.latest?.abort.abort();
    this.status = 'idle';
  }

  failed(id?: string): OwnPrompt | undefined {
    const own = this.prompts.get(id ?? '');
    return own?.status === 'failed' ? own : undefined;
  }
  /** Whether it is still this attempt that counts: the prompt has not arrived, nor been sent again. */
  is_open(own: OwnPrompt): boolean {
    return this.prompts.get(own.id) === own;
  }
  /** The server shows it, or nothing was sent. False when it was no open prompt. */
  forget(id = ''): boolean {
    return this.prompts.delete(id);
  }
  /** What the transcript shows of a prompt that the server may not have: it stays when the session is read. */
  keeps(entry: ConversationEntry): boolean {
    return [...this.prompts.values()].some(({ id, status }) => status !== 'sent' && is_part(entry, id));
  }
  /** The entry of a prompt that the server brings back, also under another id. */
  find_echo(entries: readonly ConversationEntry[], { content }: ConversationEntry) {
    return entries.find(old => this.prompts.has(old.id ?? '') && old.content?.trim() === content?.trim());
  }
}

const text_of = ({ prompt, attachment_ids }: RunPrompt) => JSON.stringify([prompt, attachment_ids ?? []]);

/** A prompt shows as its text and its files. */
export const is_part = ({ id }: ConversationEntry, prompt_id: string) =>
  id === prompt_id || !!id?.startsWith(`${prompt_id}_`);
