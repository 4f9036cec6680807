import type { Screen } from '../../screens/screen/screen';
import type { WorkflowWait } from '../types';

/** Notes the steps of an answer that go on in the background. */
export function handle_workflow_waiting(_screen: Screen, _waiting: WorkflowWait[]): void {
  throw new Error('not built yet');
}
