import type { Session } from '../agents/agents.ts';
import type { Call, Values } from '../http.ts';
import type { OtherWays } from './index.ts';

const session_of = ({ world, session, params }: Call) => world.agents.find(session.user, params.uuid);

/** A time stamp as some servers write it: with microseconds, and in UTC although the "Z" is missing. */
const moment = (time: unknown) => (typeof time === 'string' ? time.replace(/Z$/, '000') : time);
const record = (given: Values): Values => ({ ...given, last_activity_at: moment(given.last_activity_at) });

/** New ids for the steps: some servers number them from 1 in each turn. */
function steps_of({ events }: Session): Map<string, string> {
  const numbers = new Map<string, string>();
  let last = 0;
  for (const { type, turn_step_id: step } of events) {
    if (type === 'user_message') last = 0;
    else if (step && !numbers.has(step)) numbers.set(step, String(++last));
  }
  return numbers;
}

function event_for(session: Session) {
  const steps = steps_of(session);
  const row = (given: Values): Values => ({
    ...given,
    timestamp: moment(given.timestamp),
    // Some servers treat a question to another agent as one tool call, and give all its rows the same id.
    ...(given.child_session_uuid && { tool_usage_id: `ask ${given.child_session_uuid}` }),
    ...(given.turn_step_id && { turn_step_id: steps.get(given.turn_step_id) }),
    ...(given.entry && { entry: row(given.entry) }),
    ...(given.entries && { entries: given.entries.map(row) }),
  });
  return row;
}

/** Some servers store a prompt only when its run starts. If the user stops it before, it is never stored. */
function stored({ events }: Session): Values[] {
  let waiting: Values[] = [];
  return events.flatMap(event => {
    if (event.type === 'user_message') {
      waiting.push(event);
      return [];
    }
    if (event.status === 'cancelled' || event.status === 'reset') waiting = [];
    const begun = event.runtime_status === 'running' && waiting.shift();
    return begun ? [{ ...begun, timestamp: event.timestamp }, event] : [event];
  });
}

/**
 * Some servers send a conversation as the plain list of its events. A tool call is in it twice, at its start
 * and at its end, and so are notes that only matter for a moment.
 */
const history = (session: Session): Values[] =>
  stored(session).flatMap(event => {
    const { type, entry, timestamp } = event;
    if (type === 'turn_result') return event.entries;
    if (type !== 'user_message') return event;
    // The events don't contain the files of a prompt, so they are added here.
    const files = session.conversation.filter(row => row.attachment_id && row.id.startsWith(`${entry.id}_`));
    const passing = { type: 'feedback', status: 'thinking', thought: 'Thinking…', timestamp };
    return [event, ...files, { ...passing, id: `thinking_${entry.id}` }];
  });

export const agents: OtherWays = {
  'GET /ai/sessions': ({ sessions }) => ({ sessions: sessions.map(record) }),
  'POST /ai/sessions': record,
  'PATCH /ai/sessions/:uuid': record,
  'GET /ai/sessions/:uuid': (_answer, call) => {
    // `session_of` runs the steps that are due by now, so the given response may be outdated.
    const session = session_of(call);
    return { session: record(session.record), conversation: history(session).map(event_for(session)) };
  },
  'GET /ai/sessions/:uuid/events': (_answer, call) => ({
    events: stored(session_of(call))
      .map(event_for(session_of(call)))
      .filter(({ timestamp }: Values) => !call.args.since || timestamp > call.args.since),
  }),
};
