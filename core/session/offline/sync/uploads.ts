import { is_object } from '../../requests/answers';
import { in_background } from '../../requests/background';
import { Retry } from '../../requests/retry';
import type { Database } from '../database';
import type { Document, Documents, PendingTransaction } from '../documents';
import { take_off } from '../saves/discarding';
import { is_lasting } from '../saves/lasting-ids';
import { type LightTransaction, with_known_ids } from '../saves/outbox';
import { ids_in, length_of, without_records } from '../saves/values';

/** Characters. Weak lines and gateways refuse larger requests, such as one with all photos of a day. */
const largest_request = 500_000;
/** Milliseconds. The user waits for this. */
const longest_pause = 30_000;

interface Revised extends PendingTransaction {
  /** The latest revision comes first, without its number. */
  _revisions: { start: number; ids: string[] };
}

/** Requests of which one runs at a time. */
class Lane {
  private is_running = false;
  private is_called = false;
  private is_over = false;
  private readonly retry = new Retry(longest_pause);

  constructor(private readonly send_next: () => Promise<boolean>) {}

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
      if (!this.is_over) this.retry.later(() => in_background(this.go_on()));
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
  /** For small saves and for large ones. Empty without a network. */
  private lanes: Lane[] = [];

  constructor(private readonly store: Database) {}

  /** To be called when the server answers again. It may not have got all that has left, or have lost it since. */
  async open(): Promise<void> {
    const { store, left } = this;
    const exchange = ++this.exchange;
    const all = await store.outbox.all();
    const sent = all.filter(each => store.outbox.state_of(each) === 'sent' && !each.doubt);
    const revisions = Object.fromEntries(sent.map(({ _id, _rev }) => [_id, [_rev!]]));
    const missing = sent.length ? await (store.remote_db as Documents).revsDiff(revisions) : {};
    if (exchange !== this.exchange) return;
    // Others may have left since the server was asked.
    for (const { _id } of sent) left.delete(_id);
    for (const id of Object.keys(missing)) left.add(id);
    if (!this.lanes.length)
      this.lanes = [false, true].map(is_large => new Lane(() => this.send_next(is_large)));
    await store.try_large_again();
    await Promise.all(this.lanes.map(lane => lane.go_on()));
  }
  /** The next exchange doesn't wait for requests that are under way. They may be lost, and nothing tells that for minutes. */
  close() {
    this.exchange++;
    for (const lane of this.lanes) lane.stop();
    this.lanes = [];
  }
  go_on() {
    for (const lane of this.lanes) in_background(lane.go_on());
  }

  private async send_next(is_large: boolean): Promise<boolean> {
    const documents = await this.take_next(is_large);
    if (!documents.length) return false;
    await this.send(documents);
    return true;
  }

  private async send(documents: readonly Document[]): Promise<void> {
    const { store } = this;
    try {
      // The server keeps the revisions of the device, which tell later whose change is newer.
      const refused = await (store.remote_db as Documents).bulkDocs(documents, { new_edits: false });
      for (const { _id } of documents) this.left.delete(_id);
      for (const { id, error } of refused) if (error && id) await store.note_denied(id);
    } catch (error) {
      store.note_refusal(error);
      if (!is_object(error) || error.status !== 413) throw error;
      const [first, ...others] = documents;
      // Together they can be too large for a gateway that takes each of them.
      if (others.length) for (const each of documents) await this.send([each]);
      else {
        this.left.delete(first!._id);
        await store.note_denied(first!._id);
      }
    }
  }

  /** The documents for the next request. From now on, the server may have them. */
  private take_next(is_large: boolean): Promise<Document[]> {
    const { store, left } = this;
    return store.exclusively(async () => {
      // The answer to a request can get lost, but the refusal arrive. Then the save may be held again.
      const may_leave = (each: LightTransaction) =>
        store.outbox.state_of(each) === 'held' ? store.plan.send.includes(each._id) : left.has(each._id);
      const documents: Document[] = [];
      let size = 0;
      for (const each of await store.outbox.all()) {
        const length = length_of(each.args);
        if (!may_leave(each) || length > largest_request !== is_large) continue;
        size += length;
        if (documents.length && (is_large || size > largest_request)) break;
        documents.push(await this.leave(each._id));
        left.add(each._id);
      }
      return documents;
    });
  }

  private async leave(id: string): Promise<Document> {
    const { store } = this;
    const { _revisions, ...stored } = await store.structure.get<Revised>(id, { revs: true });
    if (!stored.awaits) return { ...stored, _revisions };
    const { awaits: _, ...document } = await without_lost_lines(store, with_known_ids(store, stored));
    const { rev = '' } = await store.structure.put(document);
    const ids = [rev.slice(rev.indexOf('-') + 1), ..._revisions.ids];
    return { ...document, _rev: rev, _revisions: { start: _revisions.start + 1, ids } };
  }
}

/** The server would take changes of a line whose id can't be found, perhaps because it was deleted since, for a new line. */
async function without_lost_lines(store: Database, save: PendingTransaction): Promise<PendingTransaction> {
  const { pending } = store;
  const [record] = Object.values(save.args.values ?? {});
  const ids = record && pending.has(save._id) ? ids_in(record) : [];
  const lost = ids.filter(id => is_lasting(id) && id !== record!.id && pending.origin_of(id) !== save._id);
  if (!lost.length) return save;
  await take_off(
    store,
    pending.copies_of([save._id]).filter(copy => lost.some(id => copy.endsWith(`:${id}`))),
  );
  const left = without_records(record!, new Set(lost), () => false)!;
  return { ...save, args: { ...save.args, values: { [left.id]: left } } };
}
