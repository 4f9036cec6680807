import NetInfo from '@react-native-community/netinfo';

// Whether the device has a connection is all that is asked; no third party needs to be pinged for it.
NetInfo.configure({ reachabilityShouldRun: () => false });

/** Reports now and on each change. Only a device that knows that it has no network counts as not connected. */
export function watch_network(report: (connected: boolean) => void): () => void {
  return NetInfo.addEventListener(state => report(state.isConnected !== false));
}

export async function is_connected(): Promise<boolean> {
  return (await NetInfo.fetch()).isConnected !== false;
}
