/*
 * Tests agent sessions and chat rooms through real HTTP requests against one dev server. The
 * server is started once, and its world is refilled before each test so that no test sees
 * another's records. Tests sign in through person, send requests, then advance the simulated
 * agents or rooms by hand and read the result back. Because of that, state before and after the
 * agents' work can be checked without waiting.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Values } from './http.ts';
import { type DevServer, start_server } from './server.ts';

let server: DevServer;
beforeAll(async () => {
  server = await start_server({ today: '2026-03-10' });
});
beforeEach(() => server.world.refill());
afterAll(() => server.close());

/**
 * Signs a demo user in and returns a function that sends requests with that user's token. Several
 * people can thus act side by side in one test.
 */
async function person(email: string) {
  const ask = async (token: string, method: string, path: string, body?: object): Promise<any> => {
    const response = await fetch(`${server.url}/app/v1${path}`, {
      method,
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: body && JSON.stringify(body),
    });
    // A failed request yields its bare status number instead of throwing, which is why tests can
    // compare a result with 404.
    return response.ok ? response.json() : response.status;
  };
  const { token } = await ask('', 'POST', '/auth/token', { email, password: 'demo' });
  return (method: string, path: string, body?: object) => ask(token, method, path, body);
}

/**
 * With no upper limit, the agents run as far as they can. A session that hangs is still running
 * afterwards.
 */
const settle = () => server.world.agents.advance(Number.POSITIVE_INFINITY);

// Each row holds a prompt, the status that the session must end in, and a text that some entry of
// the conversation must contain.
test.each([
  ['hello', 'idle', 'open sales'],
  ['ask me', 'waiting_for_human', 'Which warehouse'],
  ['make a plan', 'waiting_for_human', 'Book a truck'],
  ['delegate it', 'idle', 'twelve prices'],
  ['do it in the background', 'idle', 'started it'],
  ['offer something', 'idle', 'for you'],
  ['filter', 'idle', 'filtered'],
  ['a long task', 'idle', 'Nothing has changed'],
  ['fail', 'error', 'archive is closed'],
  ['hang', 'running', ''],
])('the prompt "%s" leaves the session "%s"', async (user_prompt, status, text) => {
  const ana = await person('ana@example.com');
  const { uuid } = await ana('POST', '/ai/sessions', { agent_id: 1 });
  const inputs = { user_prompt, client_msg_id: 'umsg_1' };
  expect(await ana('POST', `/ai/sessions/${uuid}/run`, { inputs })).toEqual({ status: 'queued' });
  // Sends the same client_msg_id again, as a client does when it retries. Both requests get the
  // same answer, but the conversation must hold only one user message.
  expect(await ana('POST', `/ai/sessions/${uuid}/run`, { inputs })).toEqual({ status: 'queued' });
  settle();
  const { session, conversation } = await ana('GET', `/ai/sessions/${uuid}`);
  expect(session.runtime_status).toBe(status);
  expect(conversation.filter((row: Values) => row.type === 'user_message')).toHaveLength(1);
  expect(conversation.some((row: Values) => String(row.content ?? '').includes(text))).toBe(true);
  // Entries without an id are left out before the check that no id occurs twice.
  const ids = conversation.map((row: Values) => row.id).filter(Boolean);
  expect(new Set(ids).size).toBe(ids.length);
  // A session belongs to the user who created it; for someone else it looks as if it didn't exist.
  const luis = await person('luis@example.com');
  expect(await luis('GET', `/ai/sessions/${uuid}`)).toBe(404);
});

test('waiting prompts run one after the other, and Rita sees each one only when it runs', async () => {
  const rita = await person('rita@example.com');
  const { uuid } = await rita('POST', '/ai/sessions', { agent_id: 1 });
  const ask = (user_prompt: string) =>
    rita('POST', `/ai/sessions/${uuid}/run`, { inputs: { user_prompt, client_msg_id: user_prompt } });
  // Boils the conversation down to the texts and status changes in their order, which makes the
  // sequence easy to compare.
  const told = async () => {
    const { conversation } = await rita('GET', `/ai/sessions/${uuid}`);
    return conversation.map((row: Values) => row.entry?.content ?? row.runtime_status).filter(Boolean);
  };
  server.world.agents.queue = 1000;
  await ask('one');
  // Cancelling while "one" still waits removes it for good: it appears in neither of the lists
  // below.
  await rita('POST', `/ai/sessions/${uuid}/cancel`);
  await ask('two');
  await ask('three');
  // Prompts that haven't run yet don't show in the conversation, though the server has accepted
  // them.
  expect(await told()).toEqual(['idle']);
  settle();
  expect(await told()).toEqual(['idle', 'two', 'running', 'idle', 'three', 'running', 'idle']);
});

test('only participants read a room, and a repeated message is stored once', async () => {
  const [ana, ben, nora] = [
    await person('ana@example.com'),
    await person('ben@example.com'),
    await person('nora@example.com'),
  ];
  // Participant 4 is Ben, who can read the room below. Nora isn't invited and gets a 404.
  const { uuid } = await ana('POST', '/chat/rooms', { anchor: 'standalone', participant_ids: [4] });
  const path = `/chat/sessions/${uuid}/messages`;
  // Mentioning agent 1 is what brings in the reply from Operations at the end.
  const sent = { content: 'Hello', client_msg_id: 'cmsg_1', mentions: { users: [], agents: [1] } };
  await ana('POST', path, sent);
  await ana('POST', path, sent);
  const { messages, server_time } = await ben('GET', path);
  // toMatchObject also compares the length of arrays, so this proves that the message sent twice
  // was stored once.
  expect(messages).toMatchObject([{ id: 'cmsg_1', role: 'assistant', author_name: 'Ana Weller' }]);
  // Ben has fetched the messages just before, and the room still counts as unread: fetching alone
  // doesn't mark it.
  expect((await ben('GET', '/chat/inbox'))[0]).toMatchObject({ uuid, unread: true });
  expect(await nora('GET', path)).toBe(404);
  server.world.rooms.advance(Number.POSITIVE_INFINITY);
  // server_time comes from Ben's earlier request, so Ana's own message is left out and only the
  // agent's reply remains.
  expect((await ana('GET', `${path}?since=${server_time}`)).messages).toMatchObject([
    { author_name: 'Operations' },
  ]);
});
