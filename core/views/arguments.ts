import type { Screen } from '../screens/screen/screen';

export type ScreenArguments = ConstructorParameters<typeof Screen>;

/**
 * Keeps only the first `count` constructor arguments of a screen. These views handle each load themselves, and ignore
 * the context and the presentation type that their opener passes. Only the context of a board's tile is kept: the
 * server needs it to narrow the records.
 */
export function own_arguments(given: ScreenArguments, count = 14): ScreenArguments {
  const taken = given.slice(0, count) as ScreenArguments;
  const context = given[15];
  if (context?.board_widget_id) taken[15] = context;
  return taken;
}
