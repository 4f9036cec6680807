import { runInAction } from 'mobx';
import type { Json } from '../../expr/types';
import { failedAtNetwork } from '../../session/answers';
import { message_of } from '../tasks';
import type { CodeEditorScreen } from './code-editor';

export async function run_code(screen: CodeEditorScreen): Promise<void> {
  await run(screen, '/run', { inputs: {} }, {});
}
export async function run_tests(screen: CodeEditorScreen): Promise<void> {
  await run(screen, '/test', {}, { isTestResult: true });
}

/** What runs is what the server has: the files go there first. */
async function run(screen: CodeEditorScreen, endpoint: string, keys: Json, marks: Json): Promise<void> {
  const { copy } = screen.shown;
  const is_wanted = screen.tasks.begin('run');
  const show = (output: Json) => {
    if (is_wanted()) screen.output = output;
  };
  const fail = (error: string) => show({ success: false, error, ...marks });
  try {
    const unsaved = await screen.save_first();
    if (unsaved) return fail(unsaved);
    runInAction(() => {
      if (is_wanted()) screen.loading = true;
      show(null);
    });
    const answer = await copy.pkg.request('POST', endpoint, keys);
    if (answer === false || failedAtNetwork(answer)) fail('Request failed');
    else show(endpoint === '/run' ? answer : { ...answer, ...marks });
  } catch (error) {
    fail(message_of(error));
  } finally {
    if (is_wanted()) screen.loading = false;
  }
}
