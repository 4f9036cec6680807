/*
 * Runs the connection against a fake server and checks what crosses the network in clear text. The
 * fake `fetch` applies the redirects a test has set and records each plain-HTTP request with its
 * token and body, so a leaked password would show up in the record. The last two tests use fake
 * timers to check how simultaneous requests share the check of an address. What `over_https`
 * learns about an origin outlasts a test, so tests use different hosts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import '../../index';
import { PreLogin } from '../sign-in/pre-login';
import { probeServer } from '../sign-in/server-probe';
import { new_connection, phone_connection } from '../testing';

/** The server redirects these addresses. */
let redirects: { [from: string]: string } = {};
/** The requests that have crossed the network in clear text. */
let overheard: string[] = [];

async function answer(asked: string, { method = 'GET', headers, body }: RequestInit = {}) {
  const [origin] = /^https?:\/\/[^/]+/.exec(asked)!;
  const token = new Headers(headers).get('authorization') ?? '';
  // Recorded under the address asked for, before the redirect applies, because the first request
  // has by then carried its token and body in clear text.
  if (!origin.startsWith('https:'))
    overheard.push([method, asked.split('?')[0], token, body].join(' ').trim());
  const url = asked.replace(origin, redirects[origin] ?? origin);
  const says = url.includes('/user/hosts')
    ? [{ name: 'Head office', address: 'http://erp.example.com' }]
    : { token: 'secret', context: { id: 1 }, id: 1, routes: [] };
  const response = Response.json(says);
  // A constructed `Response` has an empty `url`, and `ask_server` would then take the asked
  // address as the one that answered and miss the redirect.
  return Object.defineProperties(response, { url: { value: url }, redirected: { value: url !== asked } });
}

beforeEach(() => {
  redirects = {};
  overheard = [];
  vi.stubGlobal('fetch', answer);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the password for a server that a proxy names goes over HTTPS, if that redirects to it', async () => {
  redirects = { 'http://erp.example.com': 'https://erp.example.com' };
  const connection = new_connection('https://proxy.example.com');
  await connection.initialize(connection.notifications, {
    api_path: 'https://proxy.example.com/app/v1',
    auth_proxy: 'https://proxy.example.com',
  });
  const first_step = new PreLogin(connection);
  first_step.setEmail('ana@example.com');
  await first_step.submit();
  // The connection keeps the plain address. Only the address of each request is changed when it is
  // sent.
  expect(connection.api_path).toBe('http://erp.example.com/app/v1');
  expect(await connection.login({ password: 'demo' })).toMatchObject({ token: 'secret' });
  expect(overheard).toEqual(['GET http://erp.example.com/app/v1/auth/login_view']);
});

test('a server that begins to redirect while the app runs gets the next password over HTTPS', async () => {
  const connection = await phone_connection('http://host.example.com:8080');
  await connection.dispatch('GET', '/auth/login_view');
  redirects = { 'http://host.example.com:8080': 'https://host.example.com:8443' };
  // The request before this has recorded the plain origin as answering, so this one still goes out
  // in clear text. Its redirect makes the login ask again. Ports are ignored when hosts are
  // compared, so 8080 may lead to 8443.
  await connection.dispatch('GET', '/auth/login_view');
  overheard = [];
  expect(await connection.login({ password: 'demo' })).toBeTruthy();
  expect(overheard).toEqual(['GET http://host.example.com:8080/app/v1/auth/login_view']);
});

test("the sign-in page of a network doesn't make the app send the password in clear text", async () => {
  const connection = await phone_connection('https://away.example.com');
  redirects = { 'http://away.example.com': 'https://hotel.example.com' };
  // The redirect leads to another host, so the result has no `origin` and nothing is remembered
  // for this address.
  expect(await probeServer('http://away.example.com')).toEqual({ ok: true, status: 200 });
  redirects = { 'http://away.example.com': 'https://away.example.com' };
  connection.setApiPath('http://away.example.com');
  expect(await connection.login({ password: 'demo' })).toBeTruthy();
  // The probe and the login's own check may both be recorded. The set merges them, while a request
  // with a password would add a second entry.
  expect(new Set(overheard)).toEqual(new Set(['GET http://away.example.com/app/v1/auth/login_view']));
});

test.each([
  ['answered', answer, 1],
  ['refused', async () => Promise.reject(new TypeError('No network')), 2],
  ['lost', () => new Promise<never>(() => {}), 2],
])('the first requests share one check of the address, which is %s', async (how, first, checks) => {
  const connection = await phone_connection(`http://${how}.example.com`);
  // Only the first `fetch`, which is the check, behaves as the case says. Later ones are answered.
  vi.stubGlobal('fetch', vi.fn(answer).mockImplementationOnce(first));
  vi.useFakeTimers();
  const request = () => connection.dispatch('GET', '/notifications').catch(() => 'no answer');
  const all = [request(), request()];
  // Longer than the 4000 ms that the second request waits for a lost check before it sends its
  // own.
  await vi.advanceTimersByTimeAsync(5000);
  expect(await all[1]).toMatchObject({ id: 1 });
  expect(vi.mocked(fetch).mock.calls.filter(([asked]) => `${asked}`.includes('login_view'))).toHaveLength(
    checks,
  );
});

test.each([1000, 4500])(
  'requests to a server that redirects to another host share a check of %i ms',
  async delay => {
    const address = `http://after-${delay}.example.com`;
    redirects = { [address]: 'https://www.example.com' };
    const connection = await phone_connection(address);
    vi.useFakeTimers();
    vi.stubGlobal('fetch', async (...request: Parameters<typeof answer>) => {
      await new Promise(done => setTimeout(done, delay));
      return answer(...request);
    });
    const answered = vi.fn();
    for (let i = 0; i < 3; i++) void connection.dispatch('GET', '/notifications').then(answered);
    // With 4500 ms, the waiting requests start their own checks at 4000, but the first check's
    // late answer releases them at 4500, so all are answered by 9000. Waiting for their own checks
    // would take until 13000.
    await vi.advanceTimersByTimeAsync(2 * delay);
    expect(answered).toHaveBeenCalledTimes(3);
  },
);
