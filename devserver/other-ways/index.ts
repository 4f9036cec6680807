// Servers differ in details of their responses, such as null or an empty list. Users with `other_ways` get
// the same data as everybody, but in the forms that another server may choose. Each subject has a file here,
// and each path an entry in it.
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

/** Turns a response into another server's form. It gets a copy, which it may change or replace. */
export type OtherWay = (answer: any, call: Call) => unknown;
export type OtherWays = { [name: string]: OtherWay };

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

/** The response for the user who asks: in another server's form if the user has `other_ways`. */
export function in_their_way(answer: unknown, call: Call, { method, pattern }: Route): unknown {
  if (!is_answered_so(call)) return answer;
  let given = structuredClone(answer);
  for (const table of tables) {
    const change = table[`${method} ${pattern}`];
    if (change) given = change(given, call);
  }
  return given;
}

/** The body of a refusal for the user who asks. Some servers send null for each part that is missing. */
export const refused_in_their_way = (refusal: Values, call: Call | undefined): Values =>
  call && is_answered_so(call) ? { invalid_fields: null, record_status: null, ...refusal } : refusal;
