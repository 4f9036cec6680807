/** Browsers open six connections to a server. What a person does meanwhile needs some of them. */
export const at_once = 4;

/**
 * Does the work for each of the items, a few at a time: of hundreds of requests that start together most only wait in
 * line, and their time runs out there.
 */
export async function few_at_once<Item, Result>(
  items: readonly Item[],
  work: (item: Item, place: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries();
  const go_on = async () => {
    for (const [place, item] of waiting) results[place] = await work(item, place);
  };
  await Promise.all(Array.from({ length: at_once }, go_on));
  return results;
}
