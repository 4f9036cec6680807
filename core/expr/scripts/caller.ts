/** One run of a script of a view. */
export interface ScriptRun {
  /** The edit that it answers to: what was typed since is not its to change. */
  readonly edit?: number;
  /** The action whose script it is. */
  readonly action?: object;
  /** The run that has called the app for this one, and may wait for it. */
  readonly caller?: ScriptRun;
  /** Nobody waits for it any longer, though what it has opened may still stand there. */
  has_ended?: boolean;
}

let current: ScriptRun | undefined;

/** The run that is calling the app just now; nothing while no script does. */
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

let serving = false;

/** Whether the app does just now what a script has asked for. */
export const serves_script = () => serving;

/** `is_asked` is false for a step that no script has a hand in, whoever has asked for what it is part of. */
export function serve<T>(is_asked: boolean, step: () => T): T {
  const outer = serving;
  serving = is_asked;
  try {
    return step();
  } finally {
    serving = outer;
  }
}

/** Whether a script of the action waits for what the run does. */
export function is_awaited_by(run: ScriptRun | undefined, action: object): boolean {
  if (!run || run.has_ended) return false;
  return run.action === action || is_awaited_by(run.caller, action);
}
