// Servers differ where nothing says how an answer must look. For users with `other_ways` this one answers as
// another would: the same data in another shape. One file for each subject, one entry for each path.
import { users } from '../data/users.ts';
import type { Call, Values } from '../http.ts';
import type { Route } from '../router.ts';
import { agents } from './agents.ts';
import { attachments } from './attachments.ts';
import { builder } from './builder.ts';
import { conversations } from './conversations.ts';
import { descriptions } from './descriptions.ts';
import { designer } from './designer.ts';
import { empty_lists } from './empty-lists.ts';
import { lists } from './lists.ts';
import { records } from './records.ts';
import { rooms } from './rooms.ts';
import { routes_by_path } from './routes.ts';
import { services } from './services.ts';
import { sessions } from './sessions.ts';
import { texts } from './texts.ts';
import { workflows } from './workflows.ts';

/** Gets a copy of the answer, and may change it or give another one. */
export type OtherWay = (answer: any, call: Call) => unknown;
export type OtherWays = Record<string, OtherWay>;

const tables: OtherWays[] = [
  agents,
  attachments,
  descriptions,
  designer,
  builder,
  texts,
  lists,
  records,
  rooms,
  routes_by_path,
  services,
  sessions,
  workflows,
  conversations,
  empty_lists,
];

const is_answered_so = ({ session, args }: Call) =>
  (session?.user ?? users.find(({ email }) => email === args.email))?.other_ways;

/** The answer as this user gets it. */
export function in_their_way(answer: unknown, call: Call, { method, pattern }: Route): unknown {
  if (!is_answered_so(call)) return answer;
  let given = structuredClone(answer);
  for (const table of tables) given = table[`${method} ${pattern}`]?.(given, call) ?? given;
  return given;
}

/** A refusal says of each of its parts that there is none. */
export const refused_in_their_way = (refusal: Values, call: Call | undefined): Values =>
  call && is_answered_so(call) ? { invalid_fields: null, record_status: null, ...refusal } : refusal;
