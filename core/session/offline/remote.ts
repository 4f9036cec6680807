/** Milliseconds between two equal questions for news. */
const shortest_pause = 1000;

/**
 * Who follows a database asks for changes, and again as soon as there is an answer. One that comes at once with nothing
 * in it, as from a gateway that holds no request open, must not set off hundreds a second.
 */
export function unhurried(request: typeof fetch): typeof fetch {
  const asked = new Map<string, { address: string; at: number }>();
  return async (input, init) => {
    const address = String(input);
    if (/\/_changes(\?|$)/.test(address)) {
      const feed = /[?&]filter=([^&]*)/.exec(address)?.[1] ?? '';
      const former = asked.get(feed);
      const pause = former?.address === address ? former.at + shortest_pause - Date.now() : 0;
      if (pause > 0) await new Promise(resolve => setTimeout(resolve, pause));
      asked.set(feed, { address, at: Date.now() });
    }
    return request(input, init);
  };
}
