import { action, observable, observableRef, runInAction } from 'mobx';
import type { PickedFile } from '../../fields/types';
import { client_id, is_pending } from '../entries';
import type { StepAnswer } from '../question-steps';
import type { AgentTeam, ChatAttachment, ConversationEntry, MentionSuggestion, TargetRole } from '../types';

export type Mention = Pick<MentionSuggestion, 'type' | 'id' | 'label'>;

/** How a conversation that has not begun is to be worked on. */
export interface Choices {
  team: AgentTeam | null;
  level: string | null;
  plan_mode: boolean;
  target_role: TargetRole | null;
}

/** What was begun in the card of a question or an approval. */
export interface CardDraft {
  text: string;
  /** Of a question with several steps: the one that shows, and what was answered before. */
  place?: number;
  answers?: readonly (StepAnswer | undefined)[];
}

/** Longer texts are cut where the device keeps them. */
const longest_text = 100_000;

/** A file of the next message. */
export class DraftFile {
  /** Set once the server has it. */
  @observable accessor id: number | undefined;
  @observable accessor uploading = false;
  /** Why the server doesn't have it. */
  @observable accessor error: string | undefined;

  constructor(
    readonly name: string,
    readonly type: string,
    /** What is still to be uploaded. */
    public source?: PickedFile,
    readonly key = client_id('file'),
  ) {}

  /** Once more after a failure. It goes on when the conversation is left. */
  async upload(send: (file: PickedFile) => Promise<ChatAttachment>): Promise<void> {
    const { source } = this;
    if (!source || this.uploading) return;
    runInAction(() => {
      this.uploading = true;
      this.error = undefined;
    });
    try {
      const { id } = await send(source);
      this.source = undefined;
      runInAction(() => (this.id = id));
    } catch (error) {
      const message = (error as Error)?.message || 'Upload failed';
      runInAction(() => (this.error = message));
    } finally {
      runInAction(() => (this.uploading = false));
    }
  }
}

/** A message or a prompt of one's own, until the server shows it. */
export class OwnMessage<Body extends object = object> {
  /**
   * - `waiting`: no answer came; it is looked for and sent again by itself.
   * - `failed`: it is offered to the user again.
   * - `sent`: the server has it.
   * - `stopped`: on its way, and nobody waits for it any more.
   */
  @observable accessor status: 'sending' | 'waiting' | 'failed' | 'sent' | 'stopped' = 'sending';
  /** As it shows: its text, and its files. */
  @observableRef accessor entries: readonly ConversationEntry[];
  /** What it was written in; nothing once the server shows it, or it was taken back. */
  place: Written | undefined;
  /** From the second time on, it may have arrived before. */
  tries = 0;

  constructor(
    /** The client id: sent again under it, it is no second message. */
    readonly id: string,
    readonly body: Body,
    entries: readonly ConversationEntry[],
    /** What had been read of the conversation when it was written: it can only be found after that. */
    readonly since?: string | null,
    /** When, by the device's clock. */
    readonly made = Date.now(),
    /** What had been read of the conversation when its request was over: a stop that is told later stopped it, too. */
    public heard?: string | null,
  ) {
    this.entries = entries;
  }

  get shown(): ConversationEntry[] {
    const { status } = this;
    const delivery = status === 'sent' || status === 'stopped' ? undefined : status;
    return this.entries.map((entry, index) => (delivery && !index ? { ...entry, delivery } : entry));
  }
  /** Nothing has come of it: its author may send it again. */
  @action give_up() {
    this.heard = undefined;
    this.status = 'failed';
  }
  /** It has arrived, or its text belongs to the composer again. */
  @action drop() {
    const { place } = this;
    this.place = undefined;
    if (place) place.messages = place.messages.filter(other => other !== this);
  }
}

/** What the device keeps of a `Written`. */
export interface KeptWritten {
  text?: string;
  mentions?: readonly Mention[];
  files?: { key: string; name: string; type: string; id?: number }[];
  choices?: Choices;
  cards?: { readonly [entry: string]: CardDraft };
  messages?: Pick<OwnMessage, 'id' | 'status' | 'body' | 'entries' | 'since' | 'made' | 'heard'>[];
}

/** What a person has written in one conversation, and the server doesn't show yet. */
export class Written {
  // The next message.
  @observable accessor text = '';
  @observableRef accessor mentions: readonly Mention[] = [];
  @observableRef accessor files: readonly DraftFile[] = [];
  @observableRef accessor choices: Choices | undefined;
  /** By the ids of their entries. */
  @observableRef accessor cards: { readonly [entry: string]: CardDraft } = {};
  /** In the order in which they were written. */
  @observableRef accessor messages: readonly OwnMessage[] = [];
  /** The prompt whose run was stopped last. */
  @observable accessor stopped: string | undefined;

  get is_empty(): boolean {
    const { text, files, cards, messages } = this;
    return (
      !text.trim() &&
      !files.length &&
      !Object.keys(cards).length &&
      messages.every(({ status }) => status === 'sent')
    );
  }

  /** It may come from a conversation that has not begun. */
  @action add(message: OwnMessage) {
    if (message.place === this) return;
    message.drop();
    message.place = this;
    this.messages = [...this.messages, message];
  }
  /** The run of the newest prompt is over: what was sent is no longer waited for. */
  @action end(stopped = this.stopped) {
    this.stopped = stopped;
    for (const message of this.messages) if (message.status === 'sent') message.drop();
  }
  failed(id?: string): OwnMessage | undefined {
    return this.messages.find(message => message.id === id && message.status === 'failed');
  }
  /** The server shows these entries. */
  @action arrived(entries: readonly ConversationEntry[]) {
    for (const { id, status } of entries) if (id && this.cards[id] && !is_pending(status)) this.set_card(id);
    if (!this.messages.length) return;
    const ids = new Set(entries.map(({ id }) => id));
    for (const message of this.messages)
      if (ids.has(message.id) || ids.has(message.entries[0]?.id)) message.drop();
  }

  /** Without a draft, the question was answered. */
  @action set_card(id: string, draft?: CardDraft) {
    const { [id]: _former, ...others } = this.cards;
    this.cards = draft?.text || draft?.answers ? { ...others, [id]: draft } : others;
  }
  @action remove_file(file: DraftFile) {
    this.files = this.files.filter(other => other !== file);
  }
  /** The draft goes out. */
  @action take_draft(): Draft {
    const { text, mentions, files } = this;
    this.text = '';
    this.mentions = [];
    this.files = [];
    return { text, mentions, files };
  }
  /** What was written in the meantime stays behind it. */
  @action give_back({ text, mentions, files }: Draft) {
    this.text = [text, this.text].filter(part => part.trim()).join('\n');
    this.mentions = [...mentions, ...this.mentions];
    this.files = [...files, ...this.files];
  }
  @action discard() {
    this.take_draft();
    this.cards = {};
    for (const message of this.messages) message.drop();
  }
  /** The conversation has begun, or was found: all that was written for it goes along. */
  @action take_over(other: Written) {
    if (other === this) return;
    this.give_back(other.take_draft());
    this.choices ??= other.choices;
    other.choices = undefined;
    for (const message of other.messages) this.add(message);
  }
  /** The other conversation is no more: what hasn't reached it is offered here, and goes out when its author says so. */
  @action inherit(other: Written) {
    for (const message of other.messages) {
      if (message.status === 'sent') message.drop();
      else message.status = 'failed';
    }
    this.take_over(other);
  }

  get kept(): KeptWritten | undefined {
    const { text, mentions, files, choices, cards, messages } = this;
    const has_cards = Object.keys(cards).length > 0;
    if (!text && !files.length && !choices && !has_cards && !messages.length) return undefined;
    return {
      ...(text && { text: text.slice(0, longest_text) }),
      ...(mentions.length && { mentions }),
      ...(files.length && { files: files.map(({ key, name, type, id }) => ({ key, name, type, id })) }),
      ...(choices && { choices }),
      ...(has_cards && { cards }),
      ...(messages.length && {
        messages: messages.map(({ id, status, body, entries, since, made, heard }) => ({
          id,
          status,
          body,
          entries,
          since,
          made,
          heard,
        })),
      }),
    };
  }
  /** `goes_on`: rooms take up by themselves what was on its way; an agent is asked only by the user. */
  @action restore(
    { text = '', mentions = [], files = [], choices, cards = {}, messages = [] }: KeptWritten,
    goes_on: boolean,
  ) {
    const found = files.map(({ key, name, type, id }) => {
      const file = new DraftFile(name, type, undefined, key);
      if (id) file.id = id;
      else file.error = 'Upload failed';
      return file;
    });
    this.give_back({ text, mentions, files: found });
    this.choices ??= choices;
    this.cards = { ...cards, ...this.cards };
    // A room shows what it has got.
    const open = messages.filter(({ status }) => !goes_on || status !== 'sent');
    const earlier = open.map(({ id, status, body, entries, since, made, heard }) => {
      const message = new OwnMessage(id, body, entries, since, made, heard);
      if (status === 'sent') message.status = status;
      else message.status = goes_on && status !== 'failed' ? 'waiting' : 'failed';
      message.tries = 1;
      message.place = this;
      return message;
    });
    this.messages = [...earlier, ...this.messages];
  }
}

export type Draft = Pick<Written, 'text' | 'mentions' | 'files'>;

/** A transcript with what the server doesn't show yet: in its place where it has one, else at the end. */
export function with_own(
  transcript: readonly ConversationEntry[],
  { messages }: Written,
): readonly ConversationEntry[] {
  if (!messages.length) return transcript;
  const own = new Map(messages.flatMap(message => message.shown).map(entry => [entry.id, entry]));
  const placed = transcript.map(entry => {
    const mine = own.get(entry.id);
    own.delete(entry.id);
    return mine ?? entry;
  });
  return [...placed, ...own.values()];
}
