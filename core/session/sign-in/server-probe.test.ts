/*
 * Checks how `probeServer` sorts the outcomes of a request, and which text the user gets for each.
 * No network is involved: every case passes its own `fetchImpl`, which answers with a status,
 * rejects, or waits until it is aborted. The last table covers redirects, where the final address
 * of the response decides whether a new origin is reported.
 */
import { expect, test, vi } from 'vitest';
import { type ProbeResult, probeErrorMessage, probeServer } from './server-probe';

const answering = (status: number) => vi.fn(async () => ({ status }) as Response);
/** The phone's `fetch` has its own error for an aborted request. */
const silent = (_url: unknown, { signal }: RequestInit = {}) =>
  new Promise<Response>((_done, fail) => {
    // Settles only through the signal, and with an ordinary `Error`, so the probe can't recognize
    // a timeout by the error's type.
    signal!.addEventListener('abort', () => fail(new Error('fetch failed: The request was canceled')));
  });

test.each<[string, string, any, ProbeResult, string]>([
  ['an address of spaces', '  ', answering(200), { ok: false, reason: 'empty' }, 'Enter your server URL'],
  ['a server that fails', 'https://a', answering(500), { ok: true, status: 500 }, ''],
  [
    'a server that does not answer',
    'https://a',
    silent,
    { ok: false, reason: 'timeout' },
    'The server took too long to respond. Check the URL and your connection.',
  ],
  [
    'an unknown host',
    'https://a',
    () => Promise.reject(),
    { ok: false, reason: 'unreachable' },
    "Couldn't reach this server. Check the URL and your connection.",
  ],
])('%s', async (_case, address, fetchImpl, result, message) => {
  // Five milliseconds keep the case that never answers short.
  expect(await probeServer(address, { fetchImpl, timeoutMs: 5 })).toEqual(result);
  expect(probeErrorMessage(result)).toBe(message);
});

test('requests the sign-in form, and removes the slash at the end of the address', async () => {
  const fetchImpl = answering(200);
  await probeServer(' https://a/ ', { fetchImpl });
  expect(fetchImpl).toHaveBeenCalledWith('https://a/app/v1/auth/login_view?lang=en', expect.anything());
});

// An origin is expected only for a change from HTTP to HTTPS on the same host. The port may
// differ, as with 5001 and 8443. The fifth row begins with the right host name but continues, so
// comparing beginnings would not be enough.
test.each([
  ['http://a.example', 'https://a.example', 'https://a.example'],
  ['http://a.example:5001', 'https://A.example:8443', 'https://A.example:8443'],
  ['http://a.example', 'http://a.example', undefined],
  ['http://a.example', 'https://b.example', undefined],
  ['http://a.example', 'https://a.example.evil.example', undefined],
  ['https://a.example', 'https://a.example:8443', undefined],
])('a server at %s that answers from %s moves to %s', async (address, answering, origin) => {
  const url = `${answering}/app/v1/auth/login_view?lang=en`;
  const fetchImpl = async () => ({ status: 200, url }) as Response;
  // `toEqual` treats an undefined `origin` like an absent one.
  expect(await probeServer(address, { fetchImpl })).toEqual({ ok: true, status: 200, origin });
});
