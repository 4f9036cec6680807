import type { Screen } from '../screens/screen/screen';

export type ScreenArguments = ConstructorParameters<typeof Screen>;

/**
 * These views follow each load themselves, and take no context and no presentation of whoever opens them. As tiles
 * they still know their board, by which the server narrows their records.
 */
export function own_arguments(given: ScreenArguments): ScreenArguments {
  const taken: ScreenArguments = [...given];
  const context = given[15];
  taken[14] = false;
  taken[15] = context?.board_widget_id ? context : {};
  taken[16] = false;
  return taken;
}
