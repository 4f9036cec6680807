import { uptime } from '../../../expr/clock';
import { with_timeout } from '../../connection/timeout';
import { transfer } from '../../connection/transfer';
import { is_object, Unreachable } from '../../requests/answers';
import type { Document, Documents, DocumentsClass, Written } from '../documents';

/** Milliseconds between two equal requests for changes. */
const shortest_pause = 1000;
/** Milliseconds. Servers hold a request for changes open for up to a minute. */
const longest_silence = 90_000;
/** Characters. Weak lines and gateways refuse larger requests, such as one with all photos of a day. */
const largest_request = 500_000;
const no_changes = () => new Response('{"results":[]}');

/**
 * A database is followed by requesting its changes again after each answer. A gateway that holds no request open
 * answers at once with nothing. The pause before an equal request prevents hundreds a second.
 */
export function throttled(request: typeof fetch): typeof fetch {
  const asked = new Map<string, { address: string; at: number }>();
  return async (input, init) => {
    const address = String(input);
    if (/\/_changes(\?|$)/.test(address)) {
      const feed = /[?&]filter=([^&]*)/.exec(address)?.[1] ?? '';
      const former = asked.get(feed);
      const pause = former?.address === address ? former.at + shortest_pause - uptime() : 0;
      if (pause > 0) await new Promise(resolve => setTimeout(resolve, pause));
      asked.set(feed, { address, at: uptime() });
    }
    return request(input, init);
  };
}

/** About the length of the JSON. Making the JSON of a photo only to measure it would take too long. */
function length_of(value: unknown): number {
  if (typeof value === 'string') return value.length + 3;
  if (typeof value !== 'object' || !value) return 6;
  return Object.entries(value).reduce((sum, [name, member]) => sum + name.length + 4 + length_of(member), 2);
}

/** The documents in their order, in portions for one request each. A larger document gets a request of its own. */
function portions_of(documents: readonly Document[]): Document[][] {
  const portions: Document[][] = [];
  let size = largest_request;
  for (const document of documents) {
    const length = length_of(document);
    size += length;
    if (size > largest_request) {
      portions.push([]);
      size = length;
    }
    portions.at(-1)!.push(document);
  }
  return portions;
}

/** As replications call it. */
type Write = (request: { docs: readonly Document[] }, options: object) => Promise<Written[]>;

/** The server's database. Every request carries the headers. */
export function open_remote(
  Database: DocumentsClass,
  url: string,
  headers: { [name: string]: string },
  db_name: string,
  /** Called right before the request with these documents. Those that it leaves out aren't sent. */
  leave: (documents: readonly Document[]) => Promise<readonly Document[]>,
): Documents {
  const request = throttled(async (input, options = {}) => {
    const address = String(input);
    const body = options.body ? String(options.body) : undefined;
    const limits = { silence: longest_silence, body, abort: options };
    try {
      return await with_timeout(progress => transfer(address, options, progress), limits);
    } catch (error) {
      // A gateway may hold back the server's heartbeats, so silence only means that nothing has changed.
      if (error instanceof Unreachable && address.includes('feed=longpoll')) return no_changes();
      throw error;
    }
  });
  const remote = new Database(url, {
    // The server creates its databases itself.
    skip_setup: true,
    fetch: (address, options) => {
      const all = new Headers(options?.headers);
      for (const [name, value] of Object.entries(headers)) all.set(name, value);
      return request(address, { ...options, headers: all });
    },
  });
  // Replications call this to note their progress, and don't handle its failure.
  const info = remote.info.bind(remote);
  remote.info = () => info().catch(() => ({ db_name, update_seq: 0 }));
  const write = remote.bulkDocs as unknown as Write;
  const write_in_portions: Write = async (request, options) => {
    const written: Written[] = [];
    for (const portion of portions_of(request.docs)) {
      const docs = await leave(portion);
      if (!docs.length) continue;
      try {
        written.push(...(await write.call(remote, { ...request, docs }, options)));
      } catch (error) {
        const is_too_large = docs.length === 1 && is_object(error) && error.status === 413;
        if (!is_too_large) throw error;
        // A replication goes on after a forbidden document. The next one tries it again.
        written.push({ id: docs[0]._id, rev: docs[0]._rev, error: true, name: 'forbidden' });
      }
    }
    return written;
  };
  return Object.assign(remote, { bulkDocs: write_in_portions });
}
