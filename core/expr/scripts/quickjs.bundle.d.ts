import type { QuickJSWASMModule } from 'quickjs-emscripten-core';

export function load_quickjs(): Promise<QuickJSWASMModule>;

/** What ends the engine from outside, when a script has driven it to where it asks no more. */
export const watch: {
  /** The time at which its work breaks off, with an error that leaves it in disorder. */
  until: number;
  /** How large the heap of all scripts may grow, in bytes. */
  heap: number;
};
