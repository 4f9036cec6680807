import type { ChatUser } from '../../../core';

const ids_of = (users: readonly ChatUser[]) => users.map(({ id }) => id);

export function changes_between(before: readonly ChatUser[], now: readonly ChatUser[]) {
  const [old_ids, new_ids] = [ids_of(before), ids_of(now)];
  return {
    add: new_ids.filter(id => !old_ids.includes(id)),
    remove: old_ids.filter(id => !new_ids.includes(id)),
  };
}

/**
 * Keeps the user's unsaved changes when another user changes the participants of the room. `before` are the
 * participants to which the user's changes were made, `now` are the current ones.
 */
export function chosen_again(
  chosen: readonly ChatUser[],
  before: readonly ChatUser[],
  now: readonly ChatUser[],
): ChatUser[] {
  const { add, remove } = changes_between(before, chosen);
  const known = ids_of(now);
  return [
    ...now.filter(({ id }) => !remove.includes(id)),
    ...chosen.filter(({ id }) => add.includes(id) && !known.includes(id)),
  ];
}
