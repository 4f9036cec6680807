import { observable, runInAction, when } from 'mobx';
import type { RecordId } from '../../../records/types';
import type { SentRecords } from '../../connection/requests';
import { translated } from '../../language/translated';
import { ask_person } from '../../notices/questions';
import type { DialogNotification } from '../../notices/snacks';
import { is_in_sight, screens_of } from '../../open-screens/in-sight';
import { in_background } from '../../requests/background';
import { is_session_over } from '../../session-owner';
import type { Database } from '../database';
import { send_anew } from './amending';
import { without_deleted } from './lines';
import { join_stuck, record_of } from './one-by-one';
import { deletion_of, is_refused, type LightTransaction, with_dependents } from './outbox';
import { is_lasting } from './pending';
import { type Discarded, take_back_discarded, update_states } from './take-over';
import { describe, name_of, open_record, waiting_records } from './waiting-work';

/** Milliseconds. */
const longest_opening = 10_000;

const refused_offline = 'The server refused what you saved offline.';

/**
 * Writes that the server has refused stay on the device until the user corrects or discards them. The user is told
 * about each once in a session, with what was typed. The synchronisation screen lists them all the time.
 */
export class Refusals {
  private readonly told = new Map<string, string>();
  /** The server's words, by transaction. */
  private readonly refused = observable.map<string, string>();
  /** The last question, and the refused transaction. One about another transaction waits until it is answered. */
  private question?: { id: string; dialog: DialogNotification };
  /** Pending from "Correct" until the record is corrected, or its form is left. A question would cover the form. */
  private correcting?: Promise<void>;

  constructor(private readonly store: Database) {}

  /** Tells the user again about everything that is still refused. */
  repeat() {
    this.told.clear();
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

  /** To be called when the transaction is being sent again. */
  note_corrected(transaction: string) {
    runInAction(() => this.refused.delete(transaction));
  }

  /** To be called at the start, too: without a network, nothing else tells which transactions were refused. */
  async read(): Promise<LightTransaction[]> {
    const all = await this.store.outbox.all();
    const refused = all.filter(is_refused).map(({ _id, error }) => [_id, String(error)] as const);
    runInAction(() => this.refused.replace(refused));
    return all;
  }

  async tell(): Promise<void> {
    const { store } = this;
    // A refusal that arrives after this reading may miss its later saves. It is told after the next exchange.
    const all = await this.read();
    await store.exclusively(() => join_stuck(store));
    const refused = all.filter(({ _id }) => this.has(_id));
    // A form that was read-only because of what it shows can be corrected now.
    update_states(screens_of(store.connection.main_screen_group));
    for (const { _id, created_at, error } of refused) {
      // The user corrects refused changes of other devices and other companies there.
      if (!store.pending.has(_id)) continue;
      const refusal = `${created_at} ${error}`;
      if (this.told.get(_id) === refusal) continue;
      // The server may refuse the rest with the same words, so this refusal doesn't count as told.
      if (await this.drop_deleted_rows(_id)) continue;
      const is_asking_other = this.question?.dialog.is_open && this.question.id !== _id;
      if (is_asking_other || this.correcting) continue;
      this.told.set(_id, refusal);
      await this.ask_about(_id);
    }
  }

  /** A colleague may have deleted rows that the save names. Sends it again without them. */
  private async drop_deleted_rows(id: string): Promise<boolean> {
    const { store } = this;
    const { args, _rev } = (await store.outbox.read(id)) ?? {};
    const [[key, record] = []] = Object.entries(args?.values ?? {});
    const gone: string[] = [];
    const left =
      record && (await without_deleted(store, args?.model ?? '', record, gone).catch(() => undefined));
    if (!left || !gone.length) return false;
    const copies = await store.copies(gone);
    const is_sent = await store.exclusively(async () => {
      const refused = await store.outbox.read(id);
      // The user has corrected it meanwhile.
      if (!refused || refused._rev !== _rev) return false;
      const values = { ...args!.values, [key!]: left };
      await send_anew(store, { ...refused, args: { ...args, values } });
      await store.pool.write(copies.map(copy => ({ ...copy, _deleted: true })));
      return true;
    });
    if (!is_sent) return true;
    const { locale, notifications } = store.connection;
    const names = copies.map(copy => name_of(store, copy.model_, copy)).join(', ');
    const message = translated(locale, 'Deleted meanwhile, and taken off the list: {names}', { names });
    notifications.addSnack({ message, level: 'warning' });
    return true;
  }

  async ask_about(id: string): Promise<void> {
    const { store } = this;
    const { connection } = store;
    const message = await this.message_about(id);
    // The user may have corrected it a moment ago.
    if (!message) return;
    const correct = ['Correct', 'primary', () => this.correct(id)] as const;
    const keep = () => {
      this.question = undefined;
      in_background(store.getDoneTransactions());
    };
    const discard = async () => {
      this.question = undefined;
      const is_told = (await this.message_about(id)) === message;
      await (is_told ? this.give_up([id]) : this.ask_about(id));
    };
    const others = [
      ['Keep', 'transparent_border', keep],
      ['Discard', 'warning_border', discard],
    ] as const;
    const choices = store.pending.has(id) ? [correct, ...others] : others;
    // It may have been refused once more, together with what was saved since.
    if (this.question?.id === id) this.question.dialog.remove();
    this.question = { id, dialog: ask_person(connection, message, choices, { once: true }) };
  }

  /** The question about a refused transaction. Undefined if it isn't refused any more. */
  private async message_about(id: string): Promise<string | undefined> {
    const { store } = this;
    const transaction = await store.outbox.read(id);
    if (!transaction || !is_refused(transaction)) return undefined;
    const intro = translated(store.connection.locale, refused_offline);
    return `${intro}\n\n${await describe(store, transaction)}${await this.lost_with(id)}`;
  }

  /** Names the other records whose changes are discarded with a transaction, because they build on it. */
  private async lost_with(id: string): Promise<string> {
    const { store } = this;
    const all = await store.outbox.all();
    const gone = with_dependents(all, [id]);
    const keys = new Set(all.flatMap(each => (gone.has(each._id) ? record_of(store, each) : [])));
    for (const each of all) if (each._id === id) keys.delete(record_of(store, each));
    const names = (await waiting_records(store)).flatMap(({ key, kind, name }) =>
      keys.has(key) ? `${kind}: ${name}` : [],
    );
    const text = '"Discard" also discards what builds on it: {names}';
    return names.length
      ? `\n\n${translated(store.connection.locale, text, { names: names.join(', ') })}`
      : '';
  }

  /** Opens the record, which shows the refused values. */
  async correct(id: string): Promise<void> {
    const { store } = this;
    const { model, values = {} } = (await store.outbox.read(id))?.args ?? {};
    const [record] = Object.values(values);
    if (!record || !model) return;
    open_record(store, model, record.id);
    const is_seen = () =>
      screens_of(store.connection.main_screen_group).some(screen => {
        const { active_record: shown } = screen;
        return shown && shown.id === record.id && screen.model === model && is_in_sight(screen);
      });
    const until_left = async () => {
      const is_loaded = () => is_seen() || !this.has(id);
      await when(is_loaded, { timeout: longest_opening }).catch(() => {});
      await when(() => !is_seen() || !this.has(id));
      this.correcting = undefined;
      await store.getDoneTransactions();
    };
    this.correcting = until_left();
    in_background(this.correcting);
  }

  /** Updates the screens after a change was discarded, and tries again later if the server can't be reached. */
  private async take_back(discarded: Discarded): Promise<void> {
    const { store } = this;
    const { connection } = store;
    const { model, id } = discarded;
    try {
      if (!is_lasting(id) && model in store.pool.models) {
        if (connection.offline_mode) throw new Error('Only the server knows the record as it was');
        await store.pool.get(model).refresh([id]);
      }
      await take_back_discarded(screens_of(connection.main_screen_group), discarded);
    } catch {
      connection.recovery.read_later({
        wanted: () => !is_session_over(store),
        read: () => this.take_back(discarded),
      });
    }
  }

  /** Discards refused transactions, all that depend on them, and records that were never created. */
  async give_up(given: readonly string[]): Promise<void> {
    const { store } = this;
    const changed = await store.exclusively(async () => {
      const all = await store.outbox.all();
      // A transaction that was corrected meanwhile is being sent again, and stays.
      const refused = all.filter(is_refused).flatMap(({ _id }) => (given.includes(_id) ? _id : []));
      const gone = with_dependents(all, refused);
      const ids = [...gone];
      const sent = await store.outbox.read_all(ids);
      await store.structure.bulkDocs(sent.map(deletion_of));
      const copies = await store.copies(store.pending.copies_of(ids));
      const never_made = new Set(ids.flatMap(each => store.pending.note_of(each)?.made ?? []));
      const left = copies.map(copy =>
        never_made.has(copy.id)
          ? { ...copy, _deleted: true as const }
          : { ...copy, related_transactions: copy.related_transactions?.filter(id => !gone.has(id)) },
      );
      await store.pool.write(left);
      await store.pending.clear(ids);
      // A created record may still have its lasting id here. It is updated when the server's record is read.
      const shown = copies.filter(({ id }) => !is_lasting(id) || never_made.has(id));
      return shown.map(({ model_, id }): Discarded => {
        const of_record = sent.filter(({ args }) => args?.model === model_);
        return {
          model: model_,
          id,
          values: Object.assign({}, ...of_record.map(({ args }) => args.values?.[id])),
        };
      });
    });
    await store.updatePendingTransactionQty();
    for (const discarded of changed) await this.take_back(discarded);
    // Transactions that are done may have waited for the discarded ones.
    await store.getDoneTransactions();
  }
}
