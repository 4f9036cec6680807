/**
 * Scripts that the server attaches to views. They run in an engine with a heap of its own and see only the
 * members of the objects handed to them.
 */
export interface Script {
  /** Rejects with a syntax error when the text can't be read. */
  check(): Promise<void>;
  /** Runs the script and waits for a promise that it returns. Rejects with what the script throws. */
  run(...values: unknown[]): Promise<unknown>;
}

/**
 * A function with this text as its body. Parameters are written as in a function's head, so one that takes
 * an object apart is `{ value, record }`. The engine loads with the first check or run.
 */
export function compile_script(_text: string, _parameters: string[]): Script {
  throw new Error('not built yet');
}
