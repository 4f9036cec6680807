/*
 * Gives clients access to the agents, their sessions, plans and background tasks over HTTP. Most
 * of the work lies in `world.agents`; the routes look up the session for the current user, call it
 * and shape the answer. Looking up a session or task first runs the steps that are due, so a
 * client that polls for events also moves the runs forward. `run_action` does its work here and
 * uses the session's `done` set to do it once.
 */
import { agents, target_roles } from '../data/agents.ts';
import { type Call, not_found, structured, type Values } from '../http.ts';
import { routes } from '../router.ts';

/**
 * A session of another user is refused just like an unknown one, so routes that go through here
 * need no check of their own.
 */
const own = ({ world, session, params }: Call) => world.agents.find(session.user, params.uuid);

/** The events after a time stamp. No two events share a time stamp, so a poll misses none. */
const since = (rows: Values[], moment: unknown) =>
  moment ? rows.filter(row => row.timestamp > String(moment)) : rows;

/** Runs the action that an agent offers in an entry. A repeated request creates no second task. */
function run_action(call: Call) {
  const { world, params } = call;
  const session = own(call);
  const entry = session.conversation.find(row => row.id === params.entry);
  if (!entry) throw not_found('No such entry');
  // `done` also holds the ids of prompts. A repeat skips the block but gets the same answer, so a
  // client that lost the first response can simply ask again.
  if (!session.done.has(entry.id)) {
    session.done.add(entry.id);
    const { id } = world.db.insert('task', {
      title: 'Call the customer',
      company: call.session.company,
      assignee: world.db.get('employee', session.user.id)?.id,
      state: 'open',
      start: `${world.today} 09:00:00`,
      end: `${world.today} 10:00:00`,
      due: world.today,
      tags: [],
    });
    session.touched.push({ model: 'task', id, action: 'create', tool: 'create_task' });
    // Changes the row in place, without posting an event.
    entry.status = 'done';
  }
  return {
    status: 'done',
    success_message: 'The task has been created',
    client_callbacks: { actions: ['reload_actions'] },
  };
}

export const ai_routes = routes({
  'GET /ai/agents': ({ args }) => ({ agents: agents.filter(agent => !args.key || agent.key === args.key) }),
  'GET /ai/target-roles': () => ({ target_roles, default_id: 1 }),
  'GET /ai/background-tasks': ({ world, session, args }) => {
    const { tasks, record } = world.agents.find(session.user, args.session_uuid);
    return { tasks, session_runtime_status: record.runtime_status };
  },
  'POST /ai/background-tasks/:task/cancel': ({ world, session, params }) => {
    const task = world.agents.task(session.user, params.task);
    if (!task) throw not_found('No such task');
    // `task` has already run the steps that are due, so a task that finished in the meantime keeps
    // its status. Otherwise the same object is changed, and the answer shows "cancelled".
    world.agents.cancel_task(session.user, task);
    return task;
  },
  'GET /ai/sessions': ({ world, session, args }) => ({ sessions: world.agents.list(session.user, args) }),
  'POST /ai/sessions': ({ world, session, args }) => world.agents.create(session.user, args).record,
  'GET /ai/sessions/:uuid': call => {
    const { record, conversation } = own(call);
    return { session: record, conversation };
  },
  'PATCH /ai/sessions/:uuid': call => call.world.agents.change(own(call), call.args),
  'DELETE /ai/sessions/:uuid': call => {
    // Drops the steps still planned for the session, too, so none of them runs after it is gone.
    call.world.agents.remove(own(call));
    return { success: true };
  },
  'GET /ai/sessions/:uuid/content': call => {
    const { record, conversation } = own(call);
    return { session: record, parsed: conversation };
  },
  'GET /ai/plans/:id': ({ world, params }) => {
    const plan = world.db.get('agent.plan', params.id);
    if (!plan) throw not_found('No such plan');
    // The empty list comes first, so that a plan's own verifications replace it. Plans from
    // `propose_plan` have none.
    return { verifications: [], ...plan };
  },
  'POST /ai/plans/:id/verifications/:verification': ({ world, session, params, args }) => {
    const checks: Values[] = world.db.get('agent.plan', params.id)?.verifications ?? [];
    // Ids in the path are text, so the stored id is compared as text.
    const check = checks.find(({ id }) => String(id) === params.verification);
    if (!check) throw not_found('No such verification');
    return Object.assign(check, { status: args.status, result: `${args.status} by ${session.user.name}` });
  },
  'GET /ai/sessions/:uuid/events': call => ({ events: since(own(call).events, call.args.since) }),
  'POST /ai/sessions/:uuid/run': call =>
    call.world.agents.run(own(call), structured<Values>(call.args.inputs, {})),
  // An agent with a `run_endpoint` gets its prompts here, not at the path of its session.
  'POST /ai/builder/run': ({ world, session, args }) => {
    const inputs = structured<Values>(args.inputs, {});
    return world.agents.run(world.agents.find(session.user, inputs.session_uuid), inputs);
  },
  'POST /ai/sessions/:uuid/cancel': call => {
    call.world.agents.cancel(own(call), !!call.args.force);
    return { cancelled: true };
  },
  'POST /ai/sessions/:uuid/user_actions/:entry': run_action,
  'POST /ai/sessions/:uuid/status': call => {
    const { status, message, progress } = call.args;
    // The type is "status", not "status_change", so `runtime_status` stays as it is. The post
    // still counts as activity, and without an id it adds a new row to the conversation each time.
    call.world.agents.post(own(call), { type: 'status', status, message, progress });
    return { done: true };
  },
  'POST /ai/sessions/:uuid/heartbeat': call => void own(call),
  'GET /ai/sessions/:uuid/touched_records': call => ({ touched_records: own(call).touched }),
  'GET /dossier/exists': () => ({ ids: [] }),
});
