/**
 * Scripts that the server attaches to views. They run in an engine with a heap of its own and see only the
 * members of the objects handed to them.
 */
export interface Script {
  /** Runs the script. Rejects with the script's error, a syntax error among them. */
  run(...values: unknown[]): Promise<unknown>;
}

/** Keeps a script for later; the engine loads with the first run. The names are those of its parameters. */
export function compile_script(_text: string, _parameters: string[]): Script {
  throw new Error('not built yet');
}
