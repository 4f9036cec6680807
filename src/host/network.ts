import NetInfo from '@react-native-community/netinfo';

// Whether the device has a connection is all that is asked; no third party needs to be pinged for it.
NetInfo.configure({ reachabilityShouldRun: () => false });

/** Reports now and on each change. An undetermined state counts as not connected. */
export function watch_network(report: (connected: boolean) => void): () => void {
  return NetInfo.addEventListener(state => report(state.isConnected === true));
}

export async function is_connected(): Promise<boolean> {
  return (await NetInfo.fetch()).isConnected === true;
}
