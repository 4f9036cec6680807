// By which the device keeps what is written in a conversation.

export const room_key = (uuid: string) => `room ${uuid}`;
/** The room's uuid. */
export const room_of = (key: string) =>
  key.startsWith(room_key('')) ? key.slice(room_key('').length) : undefined;
export const session_key = (uuid: string) => `session ${uuid}`;
/** Not begun yet. While the first message makes it, `id` tells it from the next one of the same kind. */
export const new_key = (kind: string, id = '') => `new ${kind}${id && `#${id}`}`;
