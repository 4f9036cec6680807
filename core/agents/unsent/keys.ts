// Keys under which the device stores the draft and the unsent messages of a conversation.

export const room_key = (uuid: string) => `room ${uuid}`;
/** The uuid in the key of a room; undefined for other keys. */
export const room_of = (key: string) =>
  key.startsWith(room_key('')) ? key.slice(room_key('').length) : undefined;
export const session_key = (uuid: string) => `session ${uuid}`;
/**
 * For a conversation that has not begun. While its first message creates it, that message's `id` keeps its key apart
 * from that of the next new conversation.
 */
export const new_key = (kind: string, id = '') => `new ${kind}${id && `#${id}`}`;
