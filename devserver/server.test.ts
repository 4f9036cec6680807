import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type DevServer, startServer } from './server.ts';

let server: DevServer;
let token = '';
beforeAll(async () => {
  server = await startServer({ today: '2026-03-10' });
  const answer = await post('/auth/token', { email: 'ana@example.com', password: 'demo' });
  token = answer.body.token;
});
beforeEach(() => server.world.reset());
afterAll(() => server.close());

async function ask(method: string, path: string, body?: object) {
  const response = await fetch(`${server.url}/app/v1${path}`, {
    method,
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: body && JSON.stringify(body),
  });
  const text = await response.text();
  return { status: response.status, body: text ? JSON.parse(text) : undefined };
}
const get = (path: string, args: Record<string, string> = {}) =>
  ask('GET', `${path}?${new URLSearchParams(args)}`);
const post = (path: string, body: object) => ask('POST', path, body);

test('a wrong password and a wrong token are refused', async () => {
  expect((await post('/auth/token', { email: 'ana@example.com', password: 'x' })).status).toBe(400);
  const answer = await fetch(`${server.url}/app/v1/user/context`, { headers: { authorization: 'Bearer x' } });
  expect(answer.status).toBe(401);
});

test('faults happen where and as often as asked', async () => {
  server.world.faults.add({ path: '/user/*', error: 'Closed for lunch', times: 1 });
  expect((await get('/notifications/unread-count')).status).toBe(200);
  expect(await get('/user/context')).toEqual({ status: 400, body: { error: 'Closed for lunch' } });
  expect((await get('/user/context')).status).toBe(200);
  server.world.faults.add({ path: '*', drop: true });
  await expect(get('/user/context')).rejects.toThrow();
  server.world.faults.clear();
  expect((await get('/user/context')).status).toBe(200);
});
