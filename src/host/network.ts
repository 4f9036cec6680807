import NetInfo from '@react-native-community/netinfo';

// The app only needs to know whether the device has a network, so the library needn't ping a third party.
NetInfo.configure({ reachabilityShouldRun: () => false });

/** Reports the state now and on each change. An unknown state counts as connected. */
export function watch_network(report: (connected: boolean) => void): () => void {
  return NetInfo.addEventListener(state => report(state.isConnected !== false));
}

export async function is_connected(): Promise<boolean> {
  return (await NetInfo.fetch()).isConnected !== false;
}
