/** One step of a longer work. Gives false if the work ends here. */
export type Step<Work> = (work: Work) => boolean | undefined | Promise<boolean | undefined>;

/**
 * Takes the steps one after the other until one gives false. Returns the result that they have left in `work`. Only
 * promises are waited for: if nothing is due, a press sends its request at once.
 */
export async function in_steps<Work extends { result: unknown }>(
  steps: readonly Step<Work>[],
  work: Work,
): Promise<Work['result']> {
  for (const step of steps) {
    const given = step(work);
    // React Native can replace the class `Promise`, so don't ask for it by `instanceof`.
    if ((typeof given === 'object' ? await given : given) === false) break;
  }
  return work.result;
}
