/** A script, and every function that it gets from the app, works only in the session in which its view was loaded. */
export let session: object = {};

export function set_session(next: object) {
  session = next;
}

/** One run of a view's script. */
export interface ScriptRun {
  /** The edit to which the script responds. The script must not change what the user has typed since. */
  readonly edit?: number;
  /** The action whose script this is. */
  readonly action?: object;
  /** The run that made the app start this one, and may wait for it. */
  readonly caller?: ScriptRun;
  /** The button that the user has pressed for it. */
  readonly button?: string;
  /** True when nothing waits for the run any more. A dialog that it has opened may still be open. */
  has_ended?: boolean;
}

let current: ScriptRun | undefined;

/** The run that is calling the app at this moment. Undefined while no script does. */
export const script_run = (): ScriptRun | undefined => current;

export function called_by<T>(run: ScriptRun | undefined, step: () => T): T {
  const outer = current;
  current = run;
  try {
    return step();
  } finally {
    current = outer;
  }
}

/** The button that the user has pressed for this run, or for one that has led to it. */
export const button_behind = (run: ScriptRun | undefined): string | undefined =>
  run && (run.button ?? button_behind(run.caller));

/** Whether a script of the action waits for the result of this run. */
export function is_awaited_by(run: ScriptRun | undefined, action: object): boolean {
  if (!run || run.has_ended) return false;
  return run.action === action || is_awaited_by(run.caller, action);
}
