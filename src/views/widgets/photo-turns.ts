import { at_most } from '../../../core/expr/common/at-most';

/** In milliseconds. A photo that takes longer goes on by itself, and the next one begins. */
const longest_turn = 20_000;
let last_turn: Promise<unknown> = Promise.resolve();

/**
 * Photos are large, and a record may have dozens. They are read one after the other, so that a save finds a free
 * connection. A photo that has left the screen before its turn is skipped.
 */
export function in_turn(is_wanted: () => boolean, load: () => Promise<void>): Promise<void> {
  return new Promise((resolve, reject) => {
    last_turn = last_turn.then(() => {
      const loading = is_wanted() ? load() : Promise.resolve();
      loading.then(resolve, reject);
      return at_most(longest_turn, loading).catch(() => {});
    });
  });
}
