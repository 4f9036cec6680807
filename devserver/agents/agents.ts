import { randomUUID } from 'node:crypto';
import { agents, target_roles } from '../data/agents.ts';
import type { User } from '../data/users.ts';
import { not_found, Refusal, type Values } from '../http.ts';
import type { World } from '../world.ts';
import { file_entries } from './entries.ts';
import { play_scene } from './scenes.ts';

export interface Session {
  record: Values & { uuid: string };
  user: User;
  /** The session as a client reads it when it opens: each row once, with its latest values. */
  conversation: Values[];
  /** Everything that happened, in order. Polls read the events after the last one that they know. */
  events: Values[];
  touched: Values[];
  tasks: Values[];
  /** Ids of prompts that arrived and of entries whose action ran. A repeated request for one does nothing. */
  done: Set<string>;
  /** Set while the agent waits for an answer: it takes the next prompt, which then starts no new run. */
  next?: (answer: string) => void;
}

interface Planned {
  due: number;
  session: Session;
  act(): void;
  /** True for the step that starts the run of a prompt. */
  is_prompt?: boolean;
}

/**
 * Agent sessions. A run is a list of steps, each with the time when it is due. Requests first run the steps
 * that are due by then, so tests can finish all work at once.
 */
export class Agents {
  /** Milliseconds between two steps. */
  pace = 900;
  /** Milliseconds that a prompt waits before its run starts. Until then the session shows its last run. */
  queue = 0;
  /** When the running step was due. The steps that it plans count from this time, even if it runs late. */
  private moment: number | undefined;
  private readonly sessions = new Map<string, Session>();
  private planned: Planned[] = [];

  constructor(readonly world: World) {}

  create(user: User, values: Values, more: Values = {}): Session {
    const agent = agents.find(each => each.id === Number(values.agent_id));
    if (!agent) throw new Refusal(400, 'No such agent');
    const session: Session = {
      user,
      record: {
        uuid: randomUUID(),
        agent_id: agent.id,
        agent_name: agent.name,
        title: values.title || null,
        status: 'active',
        runtime_status: 'idle',
        last_activity_at: this.world.stamp(),
        bound_model: values.bound_model ?? null,
        bound_record_id: values.bound_record_id ?? null,
        team_config: null,
        effort_level: null,
        plan_mode: false,
        background_tasks_enabled: agent.allow_background_tasks,
        target_role: null,
        plans: [],
        allow_plan_mode: agent.allow_plan_mode,
        builds_views: agent.builds_views,
        ...more,
      },
      conversation: [],
      events: [],
      touched: [],
      tasks: [],
      done: new Set(),
    };
    this.sessions.set(session.record.uuid, session);
    this.change(session, values);
    return session;
  }

  find(user: User, uuid: unknown): Session {
    this.advance();
    const session = this.sessions.get(String(uuid));
    if (session?.user.id !== user.id) throw not_found('No such session');
    return session;
  }

  list(user: User, args: Values): Values[] {
    this.advance();
    const wanted = (record: Values) =>
      record.status === (args.status ?? 'active') &&
      (args.agent_id === undefined || record.agent_id === Number(args.agent_id)) &&
      (!args.chat_only || !record.background_task) &&
      (args.bound_model === undefined || record.bound_model === args.bound_model) &&
      (args.bound_record_id === undefined || record.bound_record_id === Number(args.bound_record_id));
    return [...this.sessions.values()]
      .filter(session => session.user.id === user.id && !session.record.delegated && wanted(session.record))
      .map(session => session.record)
      .sort((a, b) => (a.last_activity_at < b.last_activity_at ? 1 : -1));
  }

  change({ record }: Session, values: Values): Values {
    for (const name of ['title', 'status', 'effort_level', 'plan_mode'])
      if (values[name] !== undefined) record[name] = values[name];
    if (values.team_config_id !== undefined) {
      const teams = agents.find(agent => agent.id === record.agent_id)?.teams ?? [];
      const team = teams.find(each => each.id === Number(values.team_config_id));
      record.team_config = team ? { id: team.id, name: team.name, source: team.source } : null;
      record.effort_level = values.effort_level ?? team?.default_level ?? null;
    }
    if (values.target_role_id !== undefined)
      record.target_role = target_roles.find(role => role.id === Number(values.target_role_id)) ?? null;
    return record;
  }

  remove(session: Session) {
    this.forget(session);
    this.sessions.delete(session.record.uuid);
  }

  /** Adds an event to the session. In the conversation, it updates the row with the same tool call or id. */
  post(session: Session, event: Values): Values {
    const stamped: Values = { ...event, timestamp: this.world.stamp() };
    session.events.push(stamped);
    const { record, conversation } = session;
    record.last_activity_at = stamped.timestamp;
    if (event.type === 'status_change') record.runtime_status = event.runtime_status;
    const entries = event.type === 'turn_result' ? (event.entries as Values[]) : [stamped];
    for (const entry of entries) {
      const key = entry.tool_usage_id ?? entry.id;
      const at = key ? conversation.findIndex(row => (row.tool_usage_id ?? row.id) === key) : -1;
      if (at < 0) conversation.push(entry);
      else conversation[at] = { ...conversation[at], ...entry };
    }
    return stamped;
  }
  status(session: Session, runtime_status: string) {
    this.post(session, { type: 'status_change', runtime_status });
  }

  plan(session: Session, due: number, act: () => void) {
    this.planned.push({ due, session, act });
  }
  /** When the session's last planned step is due. `with_prompts` counts the prompts that still wait, too. */
  free_at(session: Session, with_prompts = true): number {
    const own = this.planned
      .filter(each => each.session === session && (with_prompts || !each.is_prompt))
      .map(each => each.due);
    return Math.max(this.moment ?? Date.now(), ...own);
  }
  private forget(session: Session) {
    this.planned = this.planned.filter(each => each.session !== session);
  }

  advance(now = Date.now()) {
    for (;;) {
      const next = this.planned.reduce<Planned | undefined>(
        (first, each) => (each.due <= now && (!first || each.due < first.due) ? each : first),
        undefined,
      );
      if (!next) return;
      this.planned = this.planned.filter(each => each !== next);
      this.moment = next.due;
      next.act();
      this.moment = undefined;
    }
  }

  /** Handles a prompt. A client that lost the response sends the prompt again, which starts no second run. */
  run(session: Session, inputs: Values): Values {
    const { record, done } = session;
    const prompt = String(inputs.user_prompt ?? '');
    const id = String(inputs.client_msg_id || randomUUID());
    if (done.has(id)) return { status: 'queued' };
    if (record.status === 'archived') throw new Refusal(400, 'This session is archived');
    done.add(id);
    record.title ??= prompt.slice(0, 60);
    const entry = { id, role: 'user', content: prompt, content_type: 'md' };
    this.post(session, { type: 'user_message', entry: { ...entry, timestamp: this.world.stamp() } });
    for (const file of file_entries(this.world, id, inputs.attachment_ids))
      session.conversation.push({ ...file, role: 'user' });
    if (inputs.plan_mode !== undefined) record.plan_mode = inputs.plan_mode;
    const start = (): Values => {
      const free = this.free_at(session, false);
      if (free > (this.moment ?? Date.now())) return begin_at(free);
      const { next } = session;
      session.next = undefined;
      this.status(session, 'running');
      if (!next) return play_scene(this, session, prompt, inputs);
      next(prompt);
      return { status: 'queued' };
    };
    const begin_at = (due: number) => {
      this.planned.push({ due, session, act: start, is_prompt: true });
      return { status: 'queued' };
    };
    // With "queue" in the prompt, it waits at least five seconds, so that a person can see it wait.
    const wait = /\bqueue\b/i.test(prompt) ? Math.max(this.queue, 5000) : this.queue;
    const due = Math.max(this.free_at(session), Date.now() + wait);
    return due <= Date.now() ? start() : begin_at(due);
  }

  /** Stops the session's run. With `force`, clients are told that the session was reset. */
  cancel(session: Session, force = false) {
    this.forget(session);
    session.next = undefined;
    for (const row of session.conversation.filter(each => each.status === 'ongoing'))
      this.post(session, { ...row, status: 'error', result: 'Stopped' });
    this.post(session, {
      type: 'feedback',
      id: randomUUID(),
      status: force ? 'reset' : 'cancelled',
      thought: force ? 'Reset by the user' : 'Stopped by the user',
    });
    this.status(session, 'idle');
  }

  task(user: User, uuid: unknown): Values | undefined {
    this.advance();
    for (const session of this.sessions.values()) {
      const task = session.user.id === user.id && session.tasks.find(each => each.uuid === uuid);
      if (task) return task;
    }
  }
  /** Changes a background task, both in the session that started it and in the one that works on it. */
  change_task(owner: Session, task: Values, changes: Values) {
    Object.assign(task, changes);
    const child = this.sessions.get(task.child_session_uuid);
    if (child) child.record.background_task = { ...child.record.background_task, status: task.status };
    this.post(owner, { type: 'background_task', task_uuid: task.uuid });
  }
  cancel_task(user: User, task: Values) {
    const owner = [...this.sessions.values()].find(session => session.tasks.includes(task));
    const child = this.sessions.get(task.child_session_uuid);
    if (child) this.cancel(child);
    if (owner && !['done', 'failed', 'cancelled'].includes(task.status))
      this.change_task(owner, task, { status: 'cancelled', cancel_reason: `Cancelled by ${user.name}` });
  }
}
