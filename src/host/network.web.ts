/**
 * Reports the state now and on each change. `NetInfo` would watch the type of network, which often stays the same when
 * a browser goes offline.
 */
export function watch_network(report: (connected: boolean) => void): () => void {
  const tell = () => report(navigator.onLine);
  tell();
  addEventListener('online', tell);
  addEventListener('offline', tell);
  return () => {
    removeEventListener('online', tell);
    removeEventListener('offline', tell);
  };
}

export const is_connected = async () => navigator.onLine;
