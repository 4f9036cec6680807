import { uptime } from '../../expr/clock';
import { with_timeout } from '../../session/connection/timeout';
import { transfer } from '../../session/connection/transfer';
import { Unreachable } from '../../session/requests/answers';
import type { Documents, DocumentsClass } from '../documents';

/** Milliseconds between two equal requests for changes. */
const shortest_pause = 1000;
/** Milliseconds. Servers hold a request for changes open for up to a minute. */
const longest_silence = 90_000;
const no_changes = () => new Response('{"results":[]}');

/**
 * A database is followed by requesting its changes again after each answer. A gateway that holds no request open
 * answers at once with nothing. The pause before an equal request prevents hundreds a second.
 */
export function throttled(request: typeof fetch): typeof fetch {
  const asked = new Map<string, { address: string; at: number }>();
  return async (input, init) => {
    const address = String(input);
    if (/\/_changes\?.*feed=longpoll/.test(address)) {
      const feed = /[?&]filter=([^&]*)/.exec(address)?.[1] ?? '';
      const former = asked.get(feed);
      const pause = former?.address === address ? former.at + shortest_pause - uptime() : 0;
      if (pause > 0) await new Promise(resolve => setTimeout(resolve, pause));
      asked.set(feed, { address, at: uptime() });
    }
    return request(input, init);
  };
}

/** The server's database. Every request carries the headers. `uploads` can abort those that write. */
export function open_remote(
  Database: DocumentsClass,
  url: string,
  headers: { [name: string]: string },
  db_name: string,
  uploads?: { readonly requests: AbortController },
): Documents {
  const request = throttled(async (input, options = {}) => {
    const address = String(input);
    const body = options.body ? String(options.body) : undefined;
    const limits = {
      silence: longest_silence,
      body,
      abort: address.endsWith('/_bulk_docs') ? uploads?.requests : options,
    };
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
  return remote;
}
