/*
 * Tests the session and plan viewers against the test server: what is shown when answers overlap
 * or fail, and when polling runs and stops. `make_session` stores the rows that a viewer needs,
 * and the tests open the record with id 1. Polling is judged by counting the requests that the
 * server has logged, with a fast clock in place of the real one.
 */
import { expect, test } from 'vitest';
import { fast_clock } from '../../agents/testing';
import { connection, open_view, server, until, with_server } from '../../screens/testing';
import { remove_screen } from '../../session/open-screens/screen-group';
import { requests } from '../testing';
import type { AgentPlanViewerScreen } from './plan-viewer';
import type { AgentSessionViewerScreen } from './session-viewer';

with_server();

const of = (id: number): any => ({ current_search: [['id', '=', id]] });
const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time));

/**
 * Makes a session with one entry, a plan in progress, and a record with the session's uuid. The
 * viewer opens the record and finds the content by that uuid, which is also returned.
 */
function make_session(prompt: string): string {
  const { agents, db } = server.world;
  const session = agents.create(server.world.session_of(`Bearer ${connection.token}`, {})!.user, {
    agent_id: 1,
  });
  session.conversation.push({ id: 'e1', content: prompt });
  session.record.plan_id = db.insert('agent.plan', { name: 'Restock', status: 'in_progress' }).id;
  db.insert('agent.session', { uuid: session.record.uuid });
  return session.record.uuid;
}
const plan_row = () => server.world.db.all('agent.plan')[0]!;

test('the viewer shows the conversation of a session, and opens its plan', async () => {
  const [first, second] = [make_session('hello'), make_session('again')];
  const viewer = await open_view<AgentSessionViewerScreen>(connection, 352, of(1));
  await until(() => viewer.sessionContent, 'the session');
  expect([viewer.currentUuid, viewer.sessionContent!.parsed![0]!.content]).toEqual([first, 'hello']);
  expect(viewer.planRef).toEqual({ plan_id: 1, plan_view_key: 'agent_plan' });
  const plan: any = await viewer.openPlan();
  await until(() => plan.active_record);
  expect(plan.active_record.id).toBe(1);

  // The answer for the former session arrives last.
  server.world.faults.add({ path: `/ai/sessions/${first}/content`, delay: 60, times: 1 });
  const late = viewer.refresh();
  await viewer.loadContent(second);
  await late;
  // The delayed answer with 'hello' came after 'again' was shown. Without the check for the latest
  // request, it would have replaced it.
  expect([viewer.sessionContent!.parsed![0]!.content, viewer.contentLoading]).toEqual(['again', false]);

  // Session requests fail from here on. The refresh must set an error and keep the one entry
  // shown, and `fetchSession` must give an empty conversation.
  server.world.faults.add({ path: '/ai/sessions/*', drop: 'before' });
  await viewer.refresh();
  expect([!!viewer.contentError, viewer.sessionContent!.parsed!.length]).toEqual([true, 1]);
  expect(await viewer.fetchSession(first)).toEqual({ conversation: [] });
});

test('a plan in progress is polled until its viewer is closed', async () => {
  make_session('plan');
  plan_row().verifications = [
    { id: 1, status: 'open', title: 'Stock' },
    { id: 2, status: 'open', title: 'Prices' },
  ];
  const asked = () => requests('/ai/plans/1').length;
  const viewer = await open_view<AgentPlanViewerScreen>(connection, 353, of(1));
  viewer.clock = fast_clock;
  await until(() => viewer.planContent, 'the plan');
  // The first load may have set its timer with the real clock. This reload sets the next one with
  // the fast clock.
  await viewer.refresh();
  const before = asked();
  await until(() => asked() >= before + 2, 'two more polls');

  await viewer.markVerification(2, 'passed');
  expect(viewer.planContent!.verifications).toEqual([
    { id: 1, status: 'open', title: 'Stock' },
    { id: 2, status: 'passed', title: 'Prices', result: 'passed by Ana Weller' },
  ]);

  remove_screen(viewer);
  const at_last = asked();
  await pause(450);
  // A poll may already have been on its way when the viewer closed, so one more request is
  // allowed. After that the count must stand still.
  expect(asked()).toBeLessThanOrEqual(at_last + 1);
  const settled = asked();
  await pause(300);
  expect(asked()).toBe(settled);
});

test('a completed plan is not polled, and nothing is loaded for a new record', async () => {
  make_session('plan');
  plan_row().status = 'completed';
  const viewer = await open_view<AgentPlanViewerScreen>(connection, 353, of(1));
  viewer.clock = fast_clock;
  await until(() => viewer.planContent);
  await viewer.refresh();
  const asked = requests('/ai/plans/1').length;
  // Long enough for the fast clock to show a poll, if `schedule` had set a timer for a completed
  // plan.
  await pause(250);
  expect(requests('/ai/plans/1')).toHaveLength(asked);
  viewer.destroy();

  // Opened without a search, the viewer has a new record, so there is no uuid to load and no plan
  // to open.
  const blank = await open_view<AgentSessionViewerScreen>(connection, 352);
  expect([blank.currentUuid, blank.planRef, await blank.openPlan()]).toEqual([null, null, null]);
});
