import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DocumentsClass } from '../documents';
import { open_remote } from './remote';

let request: typeof fetch;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(globalThis, 'fetch').mockReturnValue(new Promise(() => {}));
  class Remote {
    constructor(_url: string, options: { fetch: typeof fetch }) {
      request = options.fetch;
    }
    info() {}
  }
  open_remote(Remote as unknown as DocumentsClass, 'http://server.example/sync/one', {}, 'one');
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('silence counts as no changes, because a gateway may hold back heartbeats', async () => {
  const answer = request('http://server.example/sync/one/_changes?feed=longpoll&heartbeat=10000&since=7');
  await vi.advanceTimersByTimeAsync(90_000);
  expect(await (await answer).json()).toEqual({ results: [] });
});

test('a shift of work with photos gets enough time on a slow connection', async () => {
  const body = 'x'.repeat(5_000_000);
  const ended = vi.fn();
  request('http://server.example/sync/one/_bulk_docs', { method: 'POST', body }).catch(ended);
  await vi.advanceTimersByTimeAsync(1000_000);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000_000);
  expect(ended).toHaveBeenCalled();
});
