import { runInAction } from 'mobx';
import { read_json } from '../../expr/common/json';
import { long_timeout } from '../../session/connection/timeout';
import { is_object, refusal_of } from '../../session/requests/answers';
import { in_background } from '../../session/requests/background';
import { Failure, is_lost } from '../../session/requests/failures';
import { without_nulls } from '../../session/requests/nulls';
import { type WriteMethod, write } from '../../session/requests/writing';
import type { AppManagerScreen } from './app-manager';
import { type AppDetail, actionLabel, is_detail } from './apps';

export interface CallResult {
  ok: boolean;
  status?: number;
  body: unknown;
  error?: string;
  /** True if no answer came. The server may have done the step all the same. */
  lost?: boolean;
}

/** A failed step. `body` is the server's whole answer, which can hold more than the message. */
export class StepFailed extends Error {
  constructor(
    message: string,
    readonly body: unknown,
  ) {
    super(message);
  }
}

export const base_path = '/app_center/apps';
const unreachable = 'Could not reach the server — try again';

/** Checks members instead of the class, because hosts can return responses of their own. */
const is_response = (answer: unknown): answer is Pick<Response, 'status' | 'text'> =>
  is_object(answer) && typeof answer.text === 'function';

/** Sends one request. The body of a refusal is read as well, because it can describe the app's current state. */
export async function call(
  screen: AppManagerScreen,
  method: WriteMethod,
  path: string,
  body: object = {},
): Promise<CallResult> {
  const options = { raw: true, if_lost: 'caller', timeout: long_timeout } as const;
  const answer = await write(screen, method, path, { ...body }, is_response, options);
  if (!(answer instanceof Failure)) return read_answer(answer.status, await answer.text());
  const lost = is_lost(answer);
  return { ok: false, body: null, lost, error: lost ? unreachable : 'Request failed' };
}

function read_answer(status: number, text: string): CallResult {
  const body = without_nulls(read_json(text)) ?? null;
  const is_good = status >= 200 && status < 300;
  if (is_good) return { ok: true, status, body };
  return {
    ok: false,
    status,
    body,
    error: refusal_of(body) || message_in(body) || `Request failed (${status})`,
  };
}

const message_in = (body: unknown) => (is_object(body) && body.message ? String(body.message) : '');
/** The app's current state, which a refusal can contain. */
const app_in = (body: unknown) => (is_object(body) ? body.app : undefined);

export interface StepOptions {
  body?: object;
  /** The toast after a success. */
  done?: string | null;
  /** The text that shows while the step runs. */
  busy?: string | null;
  /** Compares the app before and after a step whose answer was lost, and tells whether the step was done. */
  was_done?: (before: AppDetail, now: AppDetail) => boolean;
}

/** Runs a step that changes an app, and returns the server's answer. Shows a failure to the user, then throws it. */
export async function take_step(
  screen: AppManagerScreen,
  path: string,
  { body = {}, done, busy, was_done }: StepOptions = {},
): Promise<unknown> {
  const is_shown = () => path.startsWith(`${base_path}/${screen.selectedUuid}/`);
  const before = is_shown() ? screen.detail : null;
  const running = { label: busy || 'Working…' };
  runInAction(() => {
    screen.running = [...screen.running, running];
  });
  let result = await screen._call('POST', path, body);
  const told = result.ok ? is_detail(result.body) : Boolean(app_in(result.body));
  runInAction(() => {
    const detail = result.ok ? result.body : app_in(result.body);
    if (is_shown() && is_detail(detail)) screen.show_detail(detail);
    screen.running = screen.running.filter(other => other !== running);
  });
  in_background(screen.refreshApps());
  if (!told && screen.selectedUuid) {
    const now = await screen.loadDetail(screen.selectedUuid);
    if (result.lost && before && now && is_shown() && was_done?.(before, now))
      result = { ok: true, body: now };
  }
  const error = result.error ?? '';
  // `lastError` becomes a question to the agent, which works on the selected app.
  if (is_shown()) screen.lastError = result.ok ? null : { action: actionLabel(path), error };
  if (!result.ok) {
    screen.setToast(error, 'error');
    throw new StepFailed(error, result.body);
  }
  if (done) screen.setToast(done);
  return result.body;
}
