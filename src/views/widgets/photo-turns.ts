import { at_most } from '../../../core/expr/common/at-most';

/** In ms: after this time the next photo starts to load, and the slow one continues beside it. */
const longest_turn = 20_000;
let last_turn: Promise<unknown> = Promise.resolve();

/**
 * Loads photos one after another, because a record can have dozens of large ones: a save must still find a free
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
