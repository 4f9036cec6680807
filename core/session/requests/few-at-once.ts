/** Browsers open six connections to a server. This leaves some for what the user does meanwhile. */
export const at_once = 4;

/** Does the work for all items, a few at a time. Hundreds of requests at once would time out while they wait. */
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
