/*
 * Tests conversations that are used on several devices, or closed and opened again, against a test
 * server. Each test gets its managers from `open`, then steers the server through `agents` (how
 * long runs wait) and `faults` (which requests or answers get lost). It then checks the transcript
 * and whether a run is still awaited. Managers that share a connection stand for one device, and
 * those with separate connections for several.
 */
import { runInAction } from 'mobx';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { server, until, with_server } from '../screens/testing';
import { signed_in } from '../session/testing';
import { quiet } from '../testing';
import { StandaloneAgentManager } from './standalone-manager';
import { fast_clock, texts } from './testing';
import { OwnMessage } from './unsent/written';

with_server();
beforeEach(() => {
  server.world.agents.pace = 20;
});
const managers: StandaloneAgentManager[] = [];
afterEach(() => {
  // Comes first, so that a stubbed `document` does not reach the next test even if this one failed
  // halfway.
  vi.unstubAllGlobals();
  // `splice(0)` empties the list while handing out its managers, so the next test starts with an
  // empty one.
  for (const made of managers.splice(0)) made.dispose();
});

/** Opens a session on another device, or again on the device of the manager `of`. */
async function open(session_uuid?: string | null, email = 'ana@example.com', of?: StandaloneAgentManager) {
  // With `of`, the email is ignored, because the connection is already signed in.
  const connection = of?.connection ?? (await signed_in(server.url, email));
  const made = new StandaloneAgentManager({ id: 1, name: 'Operations' }, connection, { session_uuid });
  // The clock has to be replaced before the session starts, or the start would still use the
  // normal one.
  made.clock = fast_clock;
  // Registered before the start, so that a manager whose start fails is disposed too.
  managers.push(made);
  await made.start_session();
  return made;
}
const idle = (of: StandaloneAgentManager) => until(() => !of.loading, 'the run to end');
const answer = 'Shall I go through them';
const file = { id: 1, name: 'a.csv', type: 'text/csv' };

test.each([
  ['a stop', 'ana@example.com'],
  ['a stop', 'rita@example.com'],
  ['a failure', 'ana@example.com'],
])('after %s, a reopened conversation lets the user approve the plan again (%s)', async (end, email) => {
  const first = await open(null, email);
  await first.submit('a plan, please');
  await until(() => first.awaiting_human);
  // Looks the plan up in the manager it is given, since the reopened conversation has entries of
  // its own.
  const approve = (of: StandaloneAgentManager) =>
    of.on_entry_click({
      ...of.entries.find(entry => entry.content_type === 'hitl_approval')!,
      hitl_action: 'approve',
    });
  const { agents } = server.world;
  if (end === 'a failure') {
    const session = agents.find({ id: 1 } as never, first.session_uuid);
    // Replaces the next step of the agent, so the approved run ends in an error instead of going
    // on.
    session.next = () => agents.status(session, 'error');
    await approve(first);
    await idle(first);
  } else {
    // The long queue keeps the approved run from beginning, so the stop reaches it while it still
    // waits.
    agents.queue = 1e6;
    await approve(first);
    await first.cancel_current_run();
  }
  first.dispose();
  agents.queue = 0;
  const again = await open(first.session_uuid, email, first);
  await approve(again);
  await idle(again);
  expect(texts(again).at(-1)).toContain(answer);
});

test.each(['a stop', 'a failure'])('after %s, the plan opens again at once', async end => {
  const phone = await open();
  await phone.submit('a plan, please');
  await until(() => phone.awaiting_human);
  // A function, so that each use sees the entry's present status and not that of an earlier copy.
  const plan = () => phone.entries.find(entry => entry.content_type === 'hitl_approval')!;
  const { agents } = server.world;
  const session = agents.find({ id: 1 } as never, phone.session_uuid);
  // Kept so that the failing step can be swapped back before the second approval.
  const { next } = session;
  if (end === 'a stop') agents.queue = 1e6;
  else session.next = () => agents.status(session, 'error');
  await phone.on_entry_click({ ...plan(), hitl_action: 'approve' });
  if (end === 'a stop') await phone.cancel_current_run();
  await until(() => plan().status === 'pending', 'the plan to be open');
  agents.queue = 0;
  session.next = next;
  await phone.on_entry_click({ ...plan(), hitl_action: 'approve' });
  await idle(phone);
  expect([plan().status, texts(phone).at(-1)]).toEqual(['done', expect.stringContaining('truck is booked')]);
});

test('a prompt that was stopped before it arrived is answered when it is sent again', async () => {
  const first = await open();
  await first.submit('now');
  // Requests are dropped before the server sees them, so it knows nothing of the prompt or of the
  // stop.
  server.world.faults.add({ path: '*', drop: 'before' });
  // Not awaited yet, because the prompt has to be stopped while it is still being sent.
  const sent = first.submit('hello');
  await until(() => first.run.latest?.is_lost);
  await first.cancel_current_run();
  server.world.faults.clear();
  await sent;
  // Holds the run back, so that the conversation is closed and reopened while the prompt still
  // waits for its answer.
  server.world.agents.queue = 1e6;
  await first.resend_entry(first.entries.at(-1)!);
  first.dispose();
  const again = await open(first.session_uuid, undefined, first);
  expect(again.generating).toBe(true);
  // Moves the server's agents on past the long queue, so the waiting run can begin.
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await idle(again);
  expect(texts(again).at(-1)).toContain(answer);
});

test('a stopped prompt with a file stays stopped, though the server does not report the stop', async () => {
  const first = await open();
  await first.submit('now');
  server.world.agents.queue = 1e6;
  await first.submit('hello', { attachment_ids: [1], attachments: [file] });
  // The fault answers the one stop request itself, so the device is told of a success that the
  // server never carried out.
  server.world.faults.add({ path: '*/cancel', method: 'POST', body: { cancelled: true }, times: 1 });
  await first.cancel_current_run();
  first.dispose();
  expect((await open(first.session_uuid, undefined, first)).generating).toBe(false);
});

test('an offline prompt fails at once at each try, and is answered once online', async () => {
  const phone = await open();
  await phone.submit('now');
  const { connection } = phone;
  connection.setOfflineMode(true);
  server.world.faults.add({ path: '*', drop: 'before' });
  // The failure is returned as a value and not thrown, and the same holds for the second try.
  expect(await phone.submit('hello')).toEqual({ error: 'retry' });
  expect(await phone.resend_entry(phone.entries.at(-1)!)).toEqual({ error: 'retry' });
  expect([phone.generating, phone.entries.at(-1)!.delivery]).toEqual([false, 'failed']);
  server.world.faults.clear();
  await phone.resend_entry(phone.entries.at(-1)!);
  await idle(phone);
  // Sending again reuses the entry, so three tries leave a single "hello" in the transcript.
  expect(texts(phone).filter(text => text === 'hello')).toHaveLength(1);
  expect(texts(phone).at(-1)).toContain(answer);
});

test('prompts of two devices show in the order that the server has them in', async () => {
  const phone = await open();
  await phone.submit('now');
  const tablet = await open(phone.session_uuid);
  // Sent after the tablet has opened the conversation, so the tablet must learn of it from the
  // server and still place it before its own prompt.
  await phone.submit('now, please');
  await tablet.submit('hello', { attachment_ids: [1], attachments: [file] });
  await idle(tablet);
  const said = texts(tablet);
  // The attachment shows as a text of its own, right after the prompt it belongs to.
  expect(said.slice(0, 6)).toEqual(['now', 'Done.', 'now, please', 'Done.', 'hello', 'a.csv']);
  expect(said.at(-1)).toContain(answer);
});

test('a conversation at rest shows what was said on another device as soon as the user returns to it', async () => {
  // A bare event target is enough of a `document` here: it has `hidden` and can send
  // `visibilitychange`.
  const page = Object.assign(new EventTarget(), { hidden: false });
  vi.stubGlobal('document', page);
  const desk = await open();
  await desk.submit('now');
  // The last read after the run tells the session's name.
  await until(() => desk.session_metadata!.title, 'the conversation to rest');
  await quiet(server);
  // It asks rarely whether the agent works again. On a slow machine, that is still during the phone's run.
  desk._stop_background_watcher();
  // The phone must not get the stubbed page, or the event below would reach it as well.
  vi.unstubAllGlobals();
  const phone = await open(desk.session_uuid);
  await phone.submit('hello');
  await idle(phone);
  // Proves that the desk has not picked the prompt up by itself, so the answer that follows is due
  // to the return to the page.
  expect(texts(desk)).not.toContain('hello');
  vi.stubGlobal('document', page);
  page.dispatchEvent(new Event('visibilitychange'));
  await until(() => texts(desk).at(-1)!.includes(answer), 'the answer');
});

test('the draft of a new conversation does not move to another one that is opened', async () => {
  const known = await open();
  await known.submit('now');
  // All three managers use one connection, so a draft that was kept per connection alone would
  // show up in the wrong conversation.
  const fresh = await open(null, undefined, known);
  runInAction(() => (fresh.unsent.text = 'Half a thou'));
  const opened = await open(known.session_uuid, undefined, known);
  expect([fresh.unsent.text, opened.unsent.text]).toEqual(['Half a thou', '']);
});

test('a prompt that another device stops before its run begins is no longer awaited', async () => {
  const phone = await open(null, 'rita@example.com');
  await phone.submit('now');
  const tablet = await open(phone.session_uuid, 'rita@example.com');
  server.world.agents.queue = 1e6;
  await phone.submit('hello');
  expect(phone.generating).toBe(true);
  await tablet.cancel_current_run();
  // The phone did not stop anything itself and must learn of the tablet's stop from the server.
  await idle(phone);

  // The same after the conversation was closed at once and opened again.
  const sent = phone.submit('hello again');
  // Closes the conversation while the prompt is still on its way, and only then waits for the
  // sending to end.
  phone.dispose();
  await sent;
  const again = await open(phone.session_uuid, undefined, phone);
  expect(again.generating).toBe(true);
  await tablet.cancel_current_run();
  await idle(again);
});

test.each([
  ['another device', false],
  ['the same device, after the conversation was opened again,', true],
])(
  "a stop on %s ends the prompt, though it is reported before the prompt's answer",
  async (_case, is_here) => {
    const phone = await open(null, 'rita@example.com');
    await phone.submit('now');
    const other = is_here ? undefined : await open(phone.session_uuid, 'rita@example.com');
    server.world.agents.queue = 1e6;
    const { connection } = phone;
    const { dispatch } = connection;
    let release = () => {};
    // Lets the server handle the request but holds back the answer to `/run` until `release` is
    // called. That way the stop can be reported before the prompt's own answer.
    connection.dispatch = async (method, path, ...rest) => {
      const answer = await dispatch.call(connection, method, path, ...rest);
      if (path.endsWith('/run')) await new Promise<void>(resolve => (release = resolve));
      return answer;
    };
    const sent = phone.submit('hello');
    // The first `/run` request was for "now", so the second one shows that "hello" has reached the
    // server.
    await until(() => server.world.requests.filter(({ path }) => path.endsWith('/run')).length === 2);
    // A stop that the poll under way reports counts as older than the prompt, so let that poll end first.
    await quiet(server);
    if (is_here) phone.dispose();
    const seen = is_here ? await open(phone.session_uuid, undefined, phone) : phone;
    expect(seen.generating).toBe(true);
    await (other ?? seen).cancel_current_run();
    await until(() => texts(seen).includes('Stopped by the user'));
    // The late answer arrives when the stop is already shown, and it must not make the prompt
    // awaited again.
    release();
    await sent;
    await idle(seen);
  },
);

test('a prompt that is stopped while its session is being created returns to the composer', async () => {
  const phone = await open();
  // A conversation opened without an id creates its session with the first prompt, and that
  // request is held here.
  const creation = server.world.faults.hold({ path: '/ai/sessions', method: 'POST' });
  const sent = phone.submit('hello');
  await creation.ready;
  await phone.cancel_current_run();
  creation.release();
  // `generating` is read before `sent` is awaited, so it must already be false right after the
  // stop.
  expect([phone.generating, await sent]).toEqual([false, { refused: true }]);
  expect(texts(phone)).not.toContain('hello');
});

test("an automatic action runs, though the prompt's answer was lost and its run begins late", async () => {
  const phone = await open(null, 'rita@example.com');
  await phone.submit('now');
  await idle(phone);
  let count = 0;
  // Counts its calls and returns true, as the count is at least 1 by then.
  phone.client_actions.set('apply_smart_filter', async () => !!++count);
  server.world.agents.queue = 1e6;
  // With "after", the server handles the request and only its answer is lost, so the run exists
  // although the device was not told.
  server.world.faults.add({ path: '*/run', drop: 'after', times: 1 });
  await phone.submit('filter them');
  server.world.agents.advance(Number.POSITIVE_INFINITY);
  await until(() => texts(phone).includes('I have filtered the list.'));
  expect(count).toBe(1);
});

test('after "Stop" a prompt is no longer awaited, though events and the answer to the stop were lost', async () => {
  const phone = await open(null, 'rita@example.com');
  await phone.submit('now');
  server.world.agents.queue = 1e6;
  server.world.faults.add({ path: '*/events', drop: 'before' });
  await phone.submit('hello');
  // Only the events during the sending are lost; from here on, just the answer to the stop is.
  server.world.faults.clear();
  server.world.faults.add({ path: '*/cancel', drop: 'after', times: 1 });
  await phone.cancel_current_run();
  // Checked without waiting, so the stop itself must end the run on this device.
  expect(phone.generating).toBe(false);
});

test('a lost prompt that another device has stopped is sent again as a new one', async () => {
  const phone = await open(null, 'rita@example.com');
  await phone.submit('now');
  const tablet = await open(phone.session_uuid, 'rita@example.com');
  server.world.agents.queue = 1e6;
  server.world.faults.add({ path: '*/run', drop: 'after', times: 1 });
  await phone.submit('hello');
  await tablet.cancel_current_run();
  await until(() => texts(phone).includes('Stopped by the user'));
  // The prompt that is sent again may run at once, unlike the stopped one.
  server.world.agents.queue = 0;
  await phone.resend_entry(phone.entries.find(({ content }) => content === 'hello')!);
  await until(() => texts(phone).at(-1)!.includes(answer), 'the answer');
  // The new prompt takes the place of the stopped one instead of standing beside it.
  expect(texts(phone).filter(text => text === 'hello')).toHaveLength(1);
});

test('a prompt that was never answered can be sent again after days', async () => {
  const first = await open();
  await first.submit('now');
  // 2e8 milliseconds are about 2.3 days.
  const days_ago = Date.now() - 2e8;
  const own = new OwnMessage('own', {}, [{ id: 'own', role: 'user', content: 'hello' }], '2999', days_ago);
  own.status = 'sent';
  first.unsent.add(own);
  // A message that counts as sent is awaited at first. Only the new start finds that it is too old
  // and marks it as failed, so that it can be sent again.
  expect(first.generating).toBe(true);
  await first.start_session();
  expect([first.generating, first.entries.at(-1)!.delivery]).toEqual([false, 'failed']);
});

test('a prompt for an unread session is refused when the user leaves', async () => {
  const first = await open();
  await first.submit('now');
  // Makes only the read of this session fail, so the reopened conversation does not know its
  // content.
  server.world.faults.add({ path: `/ai/sessions/${first.session_uuid}`, drop: true });
  const again = await open(first.session_uuid, undefined, first);
  expect(again.load_failed).toBe(true);
  server.world.faults.clear();
  const sent = again.submit('hello');
  // Leaving must settle the waiting prompt; otherwise the `await` below would never end.
  again.dispose();
  expect(await sent).toEqual({ refused: true });
});
