import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { phoneConnection } from '../testing';
import type { Connection } from './connection';

/** As phones and browsers send: what becomes of it, the test says. */
class AppRequest {
  upload = {};
  ontimeout?(): void;
  status = 200;
  response: unknown = '{"id":7}';
  open() {}
  setRequestHeader() {}
  abort() {}
  getAllResponseHeaders = () => 'content-type: application/json\r\n';
  send() {
    become_of(this);
  }
}
let become_of: (request: AppRequest) => void;
let connection: Connection;
beforeAll(() => void vi.useFakeTimers());
beforeEach(async () => {
  connection = await phoneConnection('http://server.example');
  vi.stubGlobal('XMLHttpRequest', AppRequest);
});
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a failure that phones call a timeout ends a request at once', async () => {
  become_of = request => request.ontimeout?.();
  const answer = connection.dispatch('POST', '/x', {});
  await vi.advanceTimersByTimeAsync(1000);
  expect(await Promise.race([answer, 'it waits'])).toEqual({ error: 'retry' });
});
