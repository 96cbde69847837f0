import {addNetworkStateListener} from 'expo-network';

/** Calls back with every change, also between two networks. */
export function onNetworkChange(listener: (online: boolean) => void): () => void {
  const subscription = addNetworkStateListener(state => listener(state.isConnected === true));
  return () => subscription.remove();
}
