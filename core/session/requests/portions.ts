/** Ids are sent in the address of a request, which servers and gateways limit to some 8,000 letters. */
export const ids_at_once = 500;

export function portions_of<Id>(ids: readonly Id[]): Id[][] {
  const portions: Id[][] = [];
  for (let from = 0; from < ids.length; from += ids_at_once)
    portions.push(ids.slice(from, from + ids_at_once));
  return portions;
}
