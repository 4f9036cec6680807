/** Reports now and on each change. The browser's events tell at once; its network type often stays as it was. */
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
