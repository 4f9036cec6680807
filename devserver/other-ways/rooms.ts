import type { Values } from '../http.ts';
import type { OtherWays } from './index.ts';

/**
 * In rooms about a record, some servers give all people the role "user", so that only names tell them apart.
 * In other rooms, they leave out the type of plain messages.
 */
function message(given: Values, is_about_record: boolean): Values {
  const { content_type, ...rest } = given;
  if (rest.kind !== 'human') return given;
  if (is_about_record) return { ...given, role: 'user' };
  return content_type === 'text' ? rest : given;
}

const is_about_record = (uuid: unknown, { rooms }: { rooms: { kind_of(uuid: unknown): string } }) =>
  rooms.kind_of(uuid) === 'record';

export const rooms: OtherWays = {
  'GET /chat/sessions/:uuid/messages': (answer, { params, world }) => ({
    ...answer,
    messages: answer.messages.map((row: Values) => message(row, is_about_record(params.uuid, world))),
  }),
  'POST /chat/sessions/:uuid/messages': (answer, { params, world }) =>
    message(answer, is_about_record(params.uuid, world)),
};
