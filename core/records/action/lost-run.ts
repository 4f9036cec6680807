import type { Screen } from '../../screens/screen/screen';
import { failedAtNetwork, refusalOf } from '../../session/answers';
import { in_background } from '../../session/background';
import { tellUncertain } from '../../session/network-failure';

/** Whatever a server method answers, as long as it is no refusal. */
export const is_outcome = (answer: unknown): answer is unknown => answer !== undefined && !refusalOf(answer);

/**
 * What ran on records may have been done though its answer got lost. Another press would do it twice: the records are
 * read again first, with the background steps that it may have started.
 */
export function look_for_outcome(screen: Screen, answer: unknown) {
  if (!failedAtNetwork(answer)) return;
  tellUncertain(screen.connection);
  const look = async () => {
    await screen.reload_workflow_result();
    screen.find_background_steps();
  };
  in_background(look());
}
