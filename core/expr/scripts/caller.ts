let caller: unknown;

/** For what the script was started that is calling the app just now; nothing while no script does. */
export const script_caller = (): unknown => caller;

export function called_for<T>(given: unknown, step: () => T): T {
  const outer = caller;
  caller = given;
  try {
    return step();
  } finally {
    caller = outer;
  }
}
