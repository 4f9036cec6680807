import type { Session } from '../agents/agents.ts';
import type { Call, Values } from '../http.ts';
import type { OtherWays } from './index.ts';

const session_of = ({ world, session, params }: Call) => world.agents.find(session.user, params.uuid);

/** UTC, without saying so, and to the microsecond. */
const moment = (time: unknown) => (typeof time === 'string' ? time.replace(/Z$/, '000') : time);
const record = (given: Values): Values => ({ ...given, last_activity_at: moment(given.last_activity_at) });

/** Steps are numbered from 1 in each turn. */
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
    // To ask a colleague is one call, and all rows about it say so.
    ...(given.child_session_uuid && { tool_usage_id: `ask ${given.child_session_uuid}` }),
    ...(given.turn_step_id && { turn_step_id: steps.get(given.turn_step_id) }),
    ...(given.entry && { entry: row(given.entry) }),
    ...(given.entries && { entries: given.entries.map(row) }),
  });
  return row;
}

/** A prompt is stored by the worker that takes it up: not at all when it was stopped before. */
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

/** All that happened, as it happened: a call is there twice, once begun and once done, and so is what passes. */
const history = (session: Session): Values[] =>
  stored(session).flatMap(event => {
    const { type, entry, timestamp } = event;
    if (type === 'turn_result') return event.entries;
    if (type !== 'user_message') return event;
    // Files of a prompt are no events.
    const files = session.conversation.filter(row => row.attachment_id && row.id.startsWith(`${entry.id}_`));
    const passing = { type: 'feedback', status: 'thinking', thought: 'Thinking…', timestamp };
    return [event, ...files, { ...passing, id: `thinking_${entry.id}` }];
  });

export const agents: OtherWays = {
  'GET /ai/sessions': ({ sessions }) => ({ sessions: sessions.map(record) }),
  'POST /ai/sessions': record,
  'PATCH /ai/sessions/:uuid': record,
  'GET /ai/sessions/:uuid': (_answer, call) => {
    // Time has passed since the answer was given.
    const session = session_of(call);
    return { session: record(session.record), conversation: history(session).map(event_for(session)) };
  },
  'GET /ai/sessions/:uuid/events': (_answer, call) => ({
    events: stored(session_of(call))
      .map(event_for(session_of(call)))
      .filter(({ timestamp }: Values) => !call.args.since || timestamp > call.args.since),
  }),
};
