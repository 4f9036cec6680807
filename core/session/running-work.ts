import { made_once } from '../expr/common/made-once';
import type { Connection } from './connection/connection';
import { ask_person } from './notices/questions';
import { succeeded } from './requests/answers';
import { in_background } from './requests/background';
import { session_of } from './session-owner';

/** The actions that are running, by the session that they end with. */
const works = new WeakMap<object, Set<Promise<unknown>>>();
const works_in = (session: object) => made_once(works, session, () => new Set());

export function note_running(session: object, work: Promise<unknown>) {
  const running = works_in(session).add(work);
  const end = () => running.delete(work);
  work.then(end, end);
}

/** Work that returns nothing has not failed. */
const is_done = (result: unknown) => result === undefined || succeeded(result);

/**
 * Calls `go_on` when no action is running. The user may also go on at once. If an action fails, `go_on` isn't called:
 * the user must see what has failed.
 */
export function after_running_work(connection: Connection, go_on: () => void) {
  const running = works_in(session_of({ connection }));
  if (!running.size) return go_on();
  const question = ask_person(
    connection,
    'An action is still running. You will be signed out when it is done.',
    [
      ['Sign out now', 'secondary', go_on],
      ['Cancel', 'transparent_border'],
    ],
    { once: true },
  );
  const wait = async () => {
    let are_done = true;
    while (running.size && are_done) {
      const results = await Promise.all([...running].map(work => work.then(is_done, () => false)));
      are_done = !results.includes(false);
    }
    if (!question.is_open) return;
    question.remove();
    if (are_done) go_on();
  };
  in_background(wait());
}
