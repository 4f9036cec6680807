import { action, observable, observableRef, runInAction } from 'mobx';
import type { PickedFile } from '../../fields/types';
import { client_id, is_pending } from '../entries';
import type { StepAnswer } from '../question-steps';
import type { AgentTeam, ChatAttachment, ConversationEntry, MentionSuggestion, TargetRole } from '../types';

export type Mention = Pick<MentionSuggestion, 'type' | 'id' | 'label'>;

/** The settings that the user chose for a conversation that has not begun. */
export interface Choices {
  team: AgentTeam | null;
  level: string | null;
  plan_mode: boolean;
  target_role: TargetRole | null;
}

/** An unfinished answer to a question or an approval. */
export interface CardDraft {
  text: string;
  /** For a question with several steps: the index of the current step. */
  place?: number;
  answers?: readonly (StepAnswer | undefined)[];
}

/** Longer texts are cut when they are stored on the device. */
const longest_text = 100_000;

/** A file of the next message. */
export class DraftFile {
  /** Set once the server has it. */
  @observable accessor id: number | undefined;
  @observable accessor uploading = false;
  /** Why the upload failed. */
  @observable accessor error: string | undefined;

  constructor(
    readonly name: string,
    readonly type: string,
    /** The content, until it is uploaded. */
    public source?: PickedFile,
    readonly key = client_id('file'),
  ) {}

  /** Uploads the file, or tries again after a failure. Continues when the user leaves the conversation. */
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

/** A message or prompt that the user has sent, until the server shows it. */
export class OwnMessage<Body extends object = object> {
  /**
   * - `waiting`: no answer came. The app looks for the message and sends it again by itself.
   * - `failed`: the user can send it again.
   * - `sent`: the server has it.
   * - `stopped`: the user stopped it while its request was under way.
   */
  @observable accessor status: 'sending' | 'waiting' | 'failed' | 'sent' | 'stopped' = 'sending';
  /** The entries that show it: one for the text, and one for each file. */
  @observableRef accessor entries: readonly ConversationEntry[];
  /** The conversation that holds it; undefined once the server shows it, or its text went back to the composer. */
  place: Written | undefined;
  /** Number of attempts to send it. After the first, the server may already have it. */
  tries = 0;

  constructor(
    /** The client id. It stays the same when the message is sent again, so the server stores it only once. */
    readonly id: string,
    readonly body: Body,
    entries: readonly ConversationEntry[],
    /** Time of the newest event that had been read when the message was written. The server's copy is newer. */
    readonly since?: string | null,
    /** When it was written, by the device's clock. */
    readonly made = Date.now(),
    /**
     * Time of the newest event that had been read when its request ended. A stop that is reported later has stopped
     * this prompt, too.
     */
    public heard?: string | null,
  ) {
    this.entries = entries;
  }

  get shown(): ConversationEntry[] {
    const { status } = this;
    const delivery = status === 'sent' || status === 'stopped' ? undefined : status;
    return this.entries.map((entry, index) => (delivery && !index ? { ...entry, delivery } : entry));
  }
  /** The server never received the message, so the user may send it again. */
  @action give_up() {
    this.heard = undefined;
    this.status = 'failed';
  }
  /** Removes the message from its conversation, because the server shows it or its text went back to the composer. */
  @action drop() {
    const { place } = this;
    this.place = undefined;
    if (place) place.messages = place.messages.filter(other => other !== this);
  }
}

/** What the device stores of a `Written`. */
export interface KeptWritten {
  text?: string;
  mentions?: readonly Mention[];
  files?: { key: string; name: string; type: string; id?: number }[];
  choices?: Choices;
  cards?: { readonly [entry: string]: CardDraft };
  messages?: Pick<OwnMessage, 'id' | 'status' | 'body' | 'entries' | 'since' | 'made' | 'heard'>[];
}

/** The draft and the unsent messages of one conversation. */
export class Written {
  // The draft of the next message.
  @observable accessor text = '';
  @observableRef accessor mentions: readonly Mention[] = [];
  @observableRef accessor files: readonly DraftFile[] = [];
  @observableRef accessor choices: Choices | undefined;
  /** Unfinished answers, by the id of the question's entry. */
  @observableRef accessor cards: { readonly [entry: string]: CardDraft } = {};
  /** In the order in which they were written. */
  @observableRef accessor messages: readonly OwnMessage[] = [];
  /** By id, the entries whose answers are being sent. Those that are closed meanwhile have a value. */
  private readonly answering = new Map<string, ConversationEntry | undefined>();
  /** Id of the prompt whose run was stopped last. */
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

  /** Adds a message. It leaves the conversation that held it before. */
  @action add(message: OwnMessage) {
    if (message.place === this) return;
    message.drop();
    message.place = this;
    this.messages = [...this.messages, message];
  }
  /** Called when a run has ended: prompts that were sent before that are no longer waited for. */
  @action end(stopped = this.stopped) {
    this.stopped = stopped;
    for (const message of this.messages) if (message.status === 'sent') message.drop();
  }
  failed(id?: string): OwnMessage | undefined {
    return this.messages.find(message => message.id === id && message.status === 'failed');
  }
  /**
   * Called with entries from the server: removes the messages that they show, and unfinished answers to closed
   * questions.
   */
  @action arrived(entries: readonly ConversationEntry[]) {
    for (const entry of entries) if (!is_pending(entry.status)) this.close_card(entry);
    if (!this.messages.length) return;
    const ids = new Set(entries.map(({ id }) => id));
    for (const message of this.messages)
      if (ids.has(message.id) || ids.has(message.entries[0]?.id)) message.drop();
  }

  /** Keeps an unfinished answer. Without `draft`, removes it. */
  @action set_card(id: string, draft?: CardDraft) {
    const { [id]: _former, ...others } = this.cards;
    this.cards = draft?.text || draft?.answers ? { ...others, [id]: draft } : others;
  }
  /** If a colleague has decided on an approval first, what the user has begun to type there moves to the composer. */
  private close_card(entry: ConversationEntry) {
    const { id = '', content_type } = entry;
    const { [id]: card } = this.cards;
    if (!card) return;
    if (this.answering.has(id)) this.answering.set(id, entry);
    else {
      this.set_card(id);
      if (content_type === 'hitl_approval') this.give_back({ text: card.text, mentions: [], files: [] });
    }
  }
  /** Keeps an answer until the server has accepted it. Gives whether the server has refused it. */
  async send_card(id: string, was_refused: Promise<boolean>): Promise<boolean> {
    this.answering.set(id, undefined);
    const is_refused = await was_refused;
    const closed = this.answering.get(id);
    this.answering.delete(id);
    if (!is_refused) this.set_card(id);
    else if (closed) this.close_card(closed);
    return is_refused;
  }
  @action remove_file(file: DraftFile) {
    this.files = this.files.filter(other => other !== file);
  }
  /** Empties the draft and returns it to be sent. */
  @action take_draft(): Draft {
    const { text, mentions, files } = this;
    this.text = '';
    this.mentions = [];
    this.files = [];
    return { text, mentions, files };
  }
  /** Restores a draft that was not sent. What the user has typed meanwhile follows it. */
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
  /** Moves everything from `other` to here. Used when a new conversation gets its session or room. */
  @action take_over(other: Written) {
    if (other === this) return;
    this.give_back(other.take_draft());
    this.choices ??= other.choices;
    other.choices = undefined;
    for (const message of other.messages) this.add(message);
  }
  /**
   * Moves the unsent messages of a deleted conversation to here. They count as failed, so that the user decides whether
   * to send them.
   */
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
  /**
   * Adds what was stored on the device. `goes_on`: the app sends unfinished messages again by itself, as in rooms.
   * Prompts to agents wait for the user.
   */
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
    // A room gets its sent messages back from the server.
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

/**
 * The transcript with the user's messages that the server doesn't show yet: in their place if they have one, else at
 * the end.
 */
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
