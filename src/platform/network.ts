import {addNetworkStateListener, getNetworkStateAsync} from 'expo-network';

export async function isOnline(): Promise<boolean> {
  return (await getNetworkStateAsync()).isConnected === true;
}

/** Calls back with every change, also between two networks. */
export function onNetworkChange(listener: (online: boolean) => void): () => void {
  const subscription = addNetworkStateListener(state => listener(state.isConnected === true));
  return () => subscription.remove();
}
