import { observable, when } from 'mobx';
import type { RecordId } from '../../../records/types';
import type { SentRecords } from '../../../session/connection/requests';
import { translated } from '../../../session/language/translated';
import { ask_person } from '../../../session/notices/questions';
import type { DialogNotification } from '../../../session/notices/snacks';
import { is_in_sight, screens_of } from '../../../session/open-screens/in-sight';
import { in_background } from '../../../session/requests/background';
import type { Database } from '../../database';
import { follow_plan, hold, send_again } from '../carry-out/follow-plan';
import { update_states } from '../carry-out/take-over';
import { deleted_meanwhile, record_of, rows_in } from '../lines';
import type { LightTransaction } from '../outbox';
import { nested, record_in, without } from '../values';
import { discard, loss_of, take_off } from './discarding';
import { describe, open_record, waiting_records } from './waiting-work';

/** Milliseconds. */
const longest_opening = 10_000;

const refused_offline = 'The server refused what you saved offline.';
const go_on_without = 'Go on without this? It stays on this device, and is sent again afterwards.';

/** A refused save that occupies the user. Without a dialog, its question is being prepared, or it is corrected in a form. */
interface RefusalQuestion {
  id: string;
  dialog?: DialogNotification;
}

/** What a question tells: the refused values with the server's words, and what else "Discard" gives up. */
interface Told {
  refused: string;
  lost: readonly string[];
}

/**
 * Writes that the server has refused stay on the device until the user corrects or discards them. The user is told
 * about each once in a session, with what was typed. The synchronisation screen lists them all the time.
 */
export class Refusals {
  /** The transactions that the user keeps though they are refused, until the app starts again. */
  private readonly kept = new Set<string>();
  /** When the user was asked about a transaction. What they save afterwards may be their answer. */
  private readonly asked_at = new Map<string, number>();
  /** The refusals whose rows were searched on the server, by revision. */
  private readonly searched = new Set<string | undefined>();
  /** The server's words, by transaction. */
  private readonly refused = observable.map<string, string>();
  /** Other questions wait until this is over, because they would cover it. */
  private question?: RefusalQuestion;
  /** The transaction about which the user was asked last. */
  private last?: string;
  /** How many actions wait for saves of their records. If these are refused, the user is asked about the action. */
  private waiting_actions = 0;

  constructor(private readonly store: Database) {}

  /** Asks again about everything that is still refused, as after a start. */
  repeat() {
    this.kept.clear();
  }
  /** Whether the user knows of a refusal, and leaves the save as it is. */
  is_kept(transaction: string): boolean {
    return this.kept.has(transaction);
  }
  /** To be called when the user has corrected a save. Another refusal is a new question, also with the same words. */
  note_corrected(transaction: string) {
    this.kept.delete(transaction);
    this.asked_at.delete(transaction);
  }
  time_of_question(transaction: string): number | undefined {
    return this.asked_at.get(transaction);
  }
  is_asking(transaction: string): boolean {
    return this.question?.id === transaction && !!this.question.dialog?.is_open;
  }
  get count(): number {
    return this.refused.size;
  }
  has(transaction: string): boolean {
    return this.refused.has(transaction);
  }

  private of_record(model: string, id: RecordId): string[] {
    const { store } = this;
    if (!this.count) return [];
    return store.pending.transactions_of(store.get_record_id(model, id)).filter(each => this.has(each));
  }
  /** Why the server has refused changes of a record. */
  words_about(model: string, id: RecordId): string | undefined {
    return this.refused.get(this.of_record(model, id).at(-1) ?? '');
  }
  /** Why work on the values of these records must wait. */
  reason_to_wait({ model, ids }: SentRecords): string | undefined {
    const words = ids.map(id => this.words_about(model, id)).find(Boolean);
    return words && `${translated(this.store.connection.locale, refused_offline)} ${words}`;
  }
  /** Whether the value of a field was refused. Forms show it over the server's, so that the user can correct it. */
  has_value(model: string, id: RecordId, name: string): boolean {
    return this.of_record(model, id).some(each => this.store.pending.note_of(each)?.names?.includes(name));
  }

  /** Notes which of the saves that wait are refused. */
  note(waiting: readonly LightTransaction[]) {
    const { question, store } = this;
    const was_refused = question && this.has(question.id);
    const refused = waiting.filter(each => store.outbox.needs_user(each));
    this.refused.replace(refused.map(({ _id, error }) => [_id, String(error)]));
    // The save is sent again. If it is refused once more, the question is another one.
    if (was_refused && !this.has(question.id)) this.end(question);
  }
  private end(question: RefusalQuestion) {
    question.dialog?.remove();
    if (this.question === question) this.question = undefined;
  }

  /** Asks about refused saves, one after the other. */
  async tell(): Promise<void> {
    const { store } = this;
    // A form that was read-only because of what it shows can be corrected now.
    update_states(screens_of(store.connection.main_screen_group));
    const all = await store.outbox.all();
    // A save that was not corrected comes up again after the others, because other work waits for it.
    const next = all.findIndex(({ _id }) => _id === this.last) + 1;
    for (const save of [...all.slice(next), ...all.slice(0, next)]) {
      const is_occupied = this.question && this.question.dialog?.is_open !== false;
      if (is_occupied || this.waiting_actions) return;
      // The user corrects refused changes of other devices and other companies there.
      if (store.plan.ask.includes(save._id) && !this.is_kept(save._id)) await this.ask_about(save._id, true);
    }
  }

  /** Sends the refused saves again that only name rows which a colleague has deleted. These need no decision. */
  async mend(): Promise<void> {
    await Promise.all(this.store.plan.ask.map(id => this.drop_deleted_rows(id)));
  }

  /** Asks about no refused save while an action waits for it. */
  async hold_back<T>(waiting: () => Promise<T>): Promise<T> {
    this.waiting_actions++;
    try {
      return await waiting();
    } finally {
      this.waiting_actions--;
      if (this.count) in_background(this.store.getDoneTransactions());
    }
  }

  /** Sends the refused saves of these records again, as when the server may take them since an action. */
  async send_again({ model, ids }: SentRecords): Promise<void> {
    const { store } = this;
    const refused = new Set(ids.flatMap(id => this.of_record(model, id)));
    if (!refused.size) return;
    const is_meant = (save: LightTransaction) =>
      refused.has(save._id) && store.outbox.state_of(save) === 'refused';
    await store.exclusively(() => send_again(store, is_meant));
  }

  /** Asks whether an action begins without saves that the server doesn't take. */
  async may_leave_out(ids: readonly string[]): Promise<boolean> {
    const { store } = this;
    const { connection } = store;
    const saves = (await Promise.all(ids.map(id => store.outbox.read(id)))).flatMap(save => save ?? []);
    const described = await Promise.all(saves.map(save => describe(store, save, true)));
    const [intro, question] = [refused_offline, go_on_without].map(text =>
      translated(connection.locale, text),
    );
    let goes_on = false;
    const go_on = () => {
      goes_on = true;
      for (const { _id } of saves) this.kept.add(_id);
    };
    const message = [intro, ...described, question].join('\n\n');
    const dialog = ask_person(connection, message, [['Go on', 'warning_border', go_on]], {
      back: true,
      interrupts: true,
    });
    await when(() => !dialog.is_open);
    return goes_on;
  }

  /** A colleague may have deleted rows that the save names. Sends it again without them. */
  private async drop_deleted_rows(id: string): Promise<boolean> {
    const { store } = this;
    const save = await store.outbox.read(id);
    const record = save && record_in(save);
    if (!record || this.searched.has(save._rev)) return false;
    const rows = rows_in(store, save);
    // The record itself, without rows.
    if (rows.size < 2) return false;
    this.searched.add(save._rev);
    const gone = await deleted_meanwhile(store, rows).catch((): string[] => {
      this.searched.delete(save._rev);
      return [];
    });
    // If the record is gone, too, the question must name what was typed in its rows.
    if (!gone.length || gone.includes(record_of(store, save))) return false;
    const deleted = nested(gone.map(copy => rows.get(copy)!).map(({ place, values }) => [place, values]));
    const left = without(record, deleted) ?? { id: record.id };
    await store.exclusively(async () => {
      const refused = await store.outbox.read(id);
      // The user has corrected it meanwhile.
      if (!refused || refused._rev !== save._rev) return;
      await hold(store, { ...refused, args: { ...refused.args, values: { [record.id]: left } } });
      await take_off(store, gone);
      await follow_plan(store);
    });
    return true;
  }

  /** Asks about a refused save. The question `can_wait` unless the user has pressed the save in a list. */
  async ask_about(id: string, can_wait = false): Promise<void> {
    this.question?.dialog?.remove();
    const asked: RefusalQuestion = { id };
    this.question = asked;
    try {
      if (can_wait && (await this.drop_deleted_rows(id))) return;
      const told = await this.told_about(id);
      // Meanwhile, the save may have been sent again, or the user may have pressed another one, or an action.
      if (!told || this.question !== asked || (can_wait && this.waiting_actions)) return;
      this.show(asked, told, can_wait);
    } finally {
      if (!asked.dialog) this.end(asked);
    }
  }

  private show(asked: RefusalQuestion, told: Told, interrupts: boolean) {
    const { store } = this;
    const { id } = asked;
    const correct = ['Correct', 'primary', () => this.correct(asked)] as const;
    const keep = async () => {
      this.kept.add(id);
      this.end(asked);
      in_background(store.getDoneTransactions());
    };
    const give_up = async () => {
      const now = await this.told_about(id);
      const is_told = now?.refused === told.refused && now.lost.every(name => told.lost.includes(name));
      await (is_told ? discard(store, [id]) : this.ask_about(id));
    };
    const others = [
      ['Keep', 'transparent_border', keep],
      ['Discard', 'warning_border', give_up],
    ] as const;
    const choices = store.pending.has(id) ? [correct, ...others] : others;
    this.last = id;
    this.asked_at.set(id, store.pending.last_time);
    const { locale } = store.connection;
    const names = told.lost.join(', ');
    const loss = names && translated(locale, '"Discard" also discards what builds on it: {names}', { names });
    const message = [translated(locale, refused_offline), told.refused, loss].filter(Boolean).join('\n\n');
    asked.dialog = ask_person(store.connection, message, choices, { interrupts });
  }

  /** What the question about a refused transaction tells. Undefined if it isn't refused any more. */
  private async told_about(id: string): Promise<Told | undefined> {
    const { store } = this;
    const transaction = await store.outbox.read(id);
    if (!transaction || !store.outbox.needs_user(transaction)) return undefined;
    const { saves, left_of } = await loss_of(store, id);
    const [own, ...others] = saves.map(each => record_of(store, each));
    // What was saved later in a new record can't be without it.
    const gone = saves.filter(each => {
      const record = record_in(each);
      return record && record_of(store, each) === own && !left_of(each._id, record);
    });
    const later = gone.flatMap(each => (each._id === id ? [] : (record_in(each) ?? [])));
    const is_whole = gone.some(({ _id }) => _id === id);
    const refused = await describe(store, transaction, is_whole, later);
    // The other records whose changes are discarded, too, because they build on it.
    const lost = (await waiting_records(store)).flatMap(({ key, kind, name }) =>
      key !== own && others.includes(key) ? `${kind}: ${name}` : [],
    );
    return { refused, lost };
  }

  /** Opens the record, which shows the refused values. */
  private async correct(asked: RefusalQuestion): Promise<void> {
    const { store } = this;
    const { id } = asked;
    const save = await store.outbox.read(id);
    const record = save && record_in(save);
    if (!record) return;
    await open_record(store, save.args, record.id);
    asked.dialog = undefined;
    const is_seen = () =>
      screens_of(store.connection.main_screen_group).some(screen => {
        const { active_record: shown, current_search } = screen;
        // A question must not cover the page that says that the record is gone.
        const is_its = shown ? shown.id === record.id : String(current_search) === `id,=,${record.id}`;
        return is_its && screen.model === save.args.model && is_in_sight(screen);
      });
    const until_left = async () => {
      // A form that was open already is gone for a moment while it opens anew.
      for (let timeout = longest_opening; this.has(id); timeout = 1000) {
        await when(() => is_seen() || !this.has(id), { timeout }).catch(() => {});
        if (!is_seen()) break;
        await when(() => !is_seen() || !this.has(id));
      }
      this.end(asked);
      await store.getDoneTransactions();
    };
    in_background(until_left());
  }
}
