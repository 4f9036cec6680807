import type { Screen } from '../screens/screen/screen';

export type ScreenArguments = ConstructorParameters<typeof Screen>;

/**
 * The first arguments alone: these views follow each load themselves, and take no context and no presentation of
 * whoever opens them. As tiles they still know their board, by which the server narrows their records.
 */
export function own_arguments(given: ScreenArguments, count = 14): ScreenArguments {
  const taken = given.slice(0, count) as ScreenArguments;
  const context = given[15];
  if (context?.board_widget_id) taken[15] = context;
  return taken;
}
