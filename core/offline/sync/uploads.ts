import { translated } from '../../session/language/translated';
import { is_object } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Retry } from '../../session/requests/retry';
import { is_session_over } from '../../session/session-owner';
import type { Database } from '../database';
import type { Documents, PendingTransaction } from '../documents';
import { take_off } from '../saves/ask/discarding';
import { follow_plan, hold, send_again } from '../saves/carry-out/follow-plan';
import { note_sent } from '../saves/carry-out/matching';
import { is_lasting } from '../saves/lasting-ids';
import { denied, type LightTransaction, with_known_ids } from '../saves/outbox';
import { ids_in, is_photo, length_of, record_in, small_save, without_records } from '../saves/values';
import { WhatFollows } from '../saves/what-follows';

/** Milliseconds after which a save is sent again that the server refuses as too large. */
const one_day = 24 * 60 * 60_000;
/** Milliseconds between two attempts. The user waits for small saves. A large one can fail for hours. */
const longest_pause = { small: 30_000, large: 10 * 60_000 };

/** Milliseconds after which a refused save is sent again whose photos don't get over the line. */
const pause_of_refused = 10 * 60_000;
/** How often the request of a refused save may be cut off before the user is asked. */
const most_breaks = 4;

interface Revised extends PendingTransaction {
  /** The latest revision comes first, without its number. */
  _revisions: { start: number; ids: string[] };
}

/** Requests of which one runs at a time. */
class Lane {
  private is_running = false;
  private is_called = false;
  private is_over = false;

  constructor(
    private readonly send_next: () => Promise<boolean>,
    private readonly retry: Retry,
    /** How often the request has failed that was sent last. Without it, all failures in a row count. */
    private readonly failures: () => number | undefined = () => undefined,
  ) {}

  async go_on(): Promise<void> {
    this.is_called = true;
    if (this.is_running) return;
    this.is_running = true;
    try {
      while (this.is_called) {
        this.is_called = false;
        while (!this.is_over && (await this.send_next())) this.retry.stop();
      }
    } catch {
      if (!this.is_over) this.retry.later(() => in_background(this.go_on()), this.failures());
    } finally {
      this.is_running = false;
    }
  }
  stop() {
    this.is_over = true;
    this.retry.stop();
  }
}

/**
 * Sends saves as soon as the plan lets them leave. Until right before its request, a save can still be changed. Those with
 * photos go one by one beside the others, which would wait long for them on a weak line.
 */
export class Uploads {
  /** Counts the exchanges, because one can end while the next one is being opened. */
  private exchange = 0;
  /** The saves that have left, but that the server may not have. */
  private readonly left = new Set<string>();
  /** The large saves whose request was cut off. The server doesn't have them. */
  readonly cut_off = new Set<string>();
  /** The saves with nothing but photos that have left. The server may keep no more of them than their ids. */
  readonly photos = new Set<string>();
  /** How often the request of such a save was cut off, by revision. */
  readonly breaks = new Map<string | undefined, number>();
  /** The same of refused saves that can't be taken apart, since they were changed last. */
  private readonly whole_breaks = new Map<string | undefined, number>();
  /** The revision of the large save that was sent last. */
  private last_large?: string;
  /** Whether refused saves were sent again since the start, because the server may take them now. */
  private has_begun = false;
  private readonly again = new Retry(pause_of_refused);
  private readonly what_follows: WhatFollows;
  /** Aborts the requests of an exchange. */
  requests = new AbortController();
  /** For small saves and for large ones. Empty without a network. */
  private lanes: Lane[] = [];

  constructor(private readonly store: Database) {
    this.what_follows = new WhatFollows(store);
  }

  /** To be called when the server answers again. It may not have got all that has left, or have lost it since. */
  async open(): Promise<void> {
    const { store, left } = this;
    const exchange = ++this.exchange;
    if (!this.lanes.length) {
      // A save that is still on its way must not arrive after the device has taken it apart.
      this.requests.abort();
      this.requests = new AbortController();
    }
    const is_unsure = (each: LightTransaction) =>
      store.outbox.state_of(each) === 'sent' && !each.doubt && !left.has(each._id);
    // At the start, the server may take what it has refused before. Another network may take the photos that broke off.
    const has_broken = (each: LightTransaction) =>
      store.outbox.state_of(each) === 'too large' && !!store.pending.note_of(each._id)?.refusal;
    if (!this.lanes.length)
      await store.exclusively(() => send_again(store, this.has_begun ? has_broken : undefined));
    this.has_begun = true;
    await this.look_for((await store.outbox.all()).filter(is_unsure));
    // The network may have gone meanwhile, or the next exchange have begun.
    if (exchange !== this.exchange) return;
    if (!this.lanes.length)
      this.lanes = [
        new Lane(() => this.send_next(false), new Retry(longest_pause.small)),
        // Each photo may break once soon after another one. Only those that break again and again are worth a long pause.
        new Lane(
          () => this.send_next(true),
          new Retry(longest_pause.large),
          () => this.breaks.get(this.last_large),
        ),
      ];
    await Promise.all(this.lanes.map(lane => lane.go_on()));
  }
  /** Finds out which saves the server doesn't have. */
  private async look_for(sent: readonly LightTransaction[]): Promise<void> {
    const { store, exchange } = this;
    const revisions = Object.fromEntries(sent.map(({ _id, _rev }) => [_id, [_rev!]]));
    const missing = sent.length ? await (store.remote_db as Documents).revsDiff(revisions) : {};
    if (exchange !== this.exchange) return;
    for (const { _id, args } of sent) {
      this.left.delete(_id);
      if (_id in missing) (length_of(args) > small_save ? this.cut_off : this.left).add(_id);
    }
    await store.exclusively(() => follow_plan(store));
  }
  /** The next exchange doesn't wait for requests that are under way. They may be lost, and nothing tells that for minutes. */
  close() {
    this.exchange++;
    for (const lane of this.lanes) lane.stop();
    this.lanes = [];
    this.again.stop();
    this.left.clear();
    // The next network may be better.
    this.breaks.clear();
  }
  go_on() {
    for (const lane of this.lanes) in_background(lane.go_on());
  }

  private async send_next(is_large: boolean): Promise<boolean> {
    const { lanes, store } = this;
    const is_current = () => lanes === this.lanes && !is_session_over(store);
    const documents = await this.take_next(is_large);
    if (!documents.length) return false;
    const complete = await this.what_follows.added_to(documents, is_current).catch(error => {
      console.warn('The server could not be asked what follows from new records', error);
      return documents;
    });
    // The network may have gone meanwhile. The next exchange sends these saves again, and may have changed them.
    if (!is_current()) return false;
    await this.send(complete);
    return true;
  }

  private async send(documents: readonly PendingTransaction[]): Promise<void> {
    const { store, exchange } = this;
    try {
      // The server keeps the revisions of the device, which tell later whose change is newer.
      const refused = await (store.remote_db as Documents).bulkDocs(documents, { new_edits: false });
      for (const { _id } of documents) this.left.delete(_id);
      for (const { id, error } of refused) if (error && id) await this.note_denied(id);
    } catch (error) {
      store.note_refusal(error);
      const [first, ...others] = documents;
      if (!is_object(error) || error.status !== 413) {
        if (exchange === this.exchange && length_of(first!.args) > small_save) {
          this.breaks.set(first!._rev, (this.breaks.get(first!._rev) ?? 0) + 1);
          this.last_large = first!._rev;
          await this.look_for(documents);
          await this.give_up(first!);
        }
        throw error;
      }
      // Together they can be too large for a gateway that takes each of them.
      if (others.length) for (const each of documents) await this.send([each]);
      else await this.note_denied(first!._id);
    }
  }

  /** The server has refused a save without its photos, and the line doesn't take these. Only the user can decide then. */
  private async give_up({ _id, _rev }: PendingTransaction): Promise<void> {
    const { store, whole_breaks } = this;
    const { refusal } = store.pending.note_of(_id) ?? {};
    if (!refusal || !this.cut_off.has(_id)) return;
    whole_breaks.set(_rev, (whole_breaks.get(_rev) ?? 0) + 1);
    if (whole_breaks.get(_rev)! < most_breaks) return;
    await store.exclusively(async () => {
      const save = await store.outbox.read(_id);
      if (save?._rev === _rev)
        await hold(store, save!, [], { error: refusal, again_at: Date.now() + pause_of_refused });
      await follow_plan(store);
    });
    const ask = () => in_background(store.getDoneTransactions());
    this.again.later(ask, Number.POSITIVE_INFINITY);
    ask();
  }

  /** The server doesn't take a save. The user can replace its photo. */
  private async note_denied(id: string): Promise<void> {
    const { store } = this;
    this.left.delete(id);
    await store.exclusively(async () => {
      const save = await store.outbox.read(id);
      const error = store.pending.note_of(id)?.refusal || translated(store.connection.locale, denied);
      if (save) await hold(store, save, [], { error, again_at: Date.now() + one_day });
      await follow_plan(store);
    });
    in_background(store.getDoneTransactions());
  }

  /** The documents for the next request. From now on, the server may have them. */
  private take_next(is_large: boolean): Promise<PendingTransaction[]> {
    const { store, left } = this;
    return store.exclusively(async () => {
      // The answer to a request can get lost, but the refusal arrive. Then the save may be held again.
      const may_leave = (each: LightTransaction) =>
        (store.outbox.is_here(each) ? store.plan.send : [...left]).includes(each._id);
      const next = (await store.outbox.all()).filter(may_leave);
      const documents: PendingTransaction[] = [];
      const newest = new Map<string, Promise<number>>();
      let size = 0;
      const was_broken = (each: LightTransaction) => Number(store.outbox.state_of(each) !== 'held');
      // On a weak line, only small ones may get through. One that broke lets the others try.
      next.sort(
        (one, other) => was_broken(one) - was_broken(other) || length_of(one.args) - length_of(other.args),
      );
      for (const { _id, args } of next) {
        if (length_of(args) > small_save !== is_large) continue;
        size += length_of(args);
        if (documents.length && (is_large || size > small_save)) break;
        documents.push(await this.leave(_id, newest));
        left.add(_id);
        if (is_large && is_photo(record_in({ args })!)) this.photos.add(_id);
        this.cut_off.delete(_id);
      }
      return documents;
    });
  }

  private async leave(id: string, newest: Map<string, Promise<number>>): Promise<PendingTransaction> {
    const { store } = this;
    const { _revisions, ...stored } = await store.structure.get<Revised>(id, { revs: true });
    if (!stored.awaits) return { ...stored, _revisions };
    const save = await without_lost_lines(store, with_known_ids(store, stored));
    // If the app ends between the two writes, the save has not left.
    await note_sent(store, save, newest);
    const { awaits, again_at, error, ...document } = save;
    const { rev = '' } = await store.structure.put(document);
    const ids = [rev.slice(rev.indexOf('-') + 1), ..._revisions.ids];
    return { ...document, _rev: rev, _revisions: { start: _revisions.start + 1, ids } };
  }
}

/** The server would take changes of a line whose id can't be found, perhaps because it was deleted since, for a new line. */
async function without_lost_lines(store: Database, save: PendingTransaction): Promise<PendingTransaction> {
  const { pending } = store;
  const record = record_in(save);
  const { made } = pending.note_of(save._id) ?? {};
  const ids = record && made ? ids_in(record) : [];
  const lost = ids.filter(id => is_lasting(id) && id !== record!.id && !made!.includes(id));
  if (!lost.length) return save;
  await take_off(
    store,
    pending.copies_of([save._id]).filter(copy => lost.some(id => copy.endsWith(`:${id}`))),
  );
  const left = without_records(record!, new Set(lost), () => false)!;
  return { ...save, args: { ...save.args, values: { [left.id]: left } } };
}
