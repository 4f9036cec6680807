/** Reports the state now and on each change. Browser events are more reliable here than `NetInfo`. */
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
