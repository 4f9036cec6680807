import { runInAction } from 'mobx';
import { Failure } from '../../session/requests/failures';
import type { RequestArgs } from '../../session/types';
import { reason_of } from '../expect-answer';
import type { CodePackage } from '../files/package';
import { message_of, type Tasks } from '../tasks';

interface TestResult {
  file?: string;
  test?: string;
  /** "pass", "fail" or "error". */
  result?: string;
  error?: unknown;
  [more: string]: unknown;
}
/** The output of a run or of tests. The server sends more members than those named here. The host gets them all. */
export interface RunOutput {
  success?: boolean;
  error?: unknown;
  isTestResult?: boolean;
  summary?: string;
  tests?: readonly TestResult[];
  [more: string]: unknown;
}

/** The screen that shows the output. */
interface Runner {
  readonly tasks: Tasks;
  output: RunOutput | null;
  loading: boolean;
  /** Saves the files, and returns an error text if that fails. */
  save_first(): Promise<string | undefined>;
}

export async function run_tests(screen: Runner, pkg: CodePackage): Promise<void> {
  await run(screen, pkg, '/test', {}, { isTestResult: true });
}

/** Runs the code on the server, which uses its own copy of the files. So they are saved first. */
export async function run(
  screen: Runner,
  pkg: CodePackage,
  endpoint: string,
  keys: RequestArgs,
  marks: Pick<RunOutput, 'isTestResult'> = {},
): Promise<void> {
  const is_wanted = screen.tasks.begin('run');
  const show = (output: RunOutput | null) => {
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
    const answer = await pkg.run(endpoint, keys);
    if (answer instanceof Failure) fail(reason_of(answer, 'Request failed'));
    else if (!answer && !marks.isTestResult) show(null);
    else show({ ...(answer?.error ? { success: false } : {}), ...answer, ...marks });
  } catch (error) {
    fail(message_of(error));
  } finally {
    if (is_wanted()) screen.loading = false;
  }
}
