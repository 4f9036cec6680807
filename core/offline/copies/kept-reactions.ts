import { in_background } from '../../session/requests/background';
import type { KnownReactions } from '../../session/requests/reactions';
import type { Database } from '../database';

const _id = 'reactions';

/** Keeps on the device what the server fills in after which change, for a start without a network. */
export async function keep_reactions(store: Database): Promise<void> {
  const { known = [] } = await store.getDocument<{ known: KnownReactions }>(_id);
  const keep = async (all: KnownReactions) =>
    store.structure.put(await store.composeDocument(_id, { known: all }, true));
  store.connection.reactions.begin(known, all => in_background(store.exclusively(() => keep(all))));
}
