import type {NetworkState} from 'expo-network';
import {addNetworkStateListener, getNetworkStateAsync, useNetworkState} from 'expo-network';

/** A network of which it isn't known yet whether it leads anywhere is worth a try. */
function reachesOut({isConnected, isInternetReachable}: NetworkState): boolean {
  return isConnected === true && isInternetReachable !== false;
}

export async function isOnline(): Promise<boolean> {
  return reachesOut(await getNetworkStateAsync());
}

/** Calls back with every change that leaves the phone online, also one between two networks. */
export function onOnline(listener: () => void): () => void {
  const subscription = addNetworkStateListener(state => {
    if (reachesOut(state)) listener();
  });
  return () => subscription.remove();
}

/** True until the phone has answered, so that no screen opens with a flash of "no connection". */
export function useOnline(): boolean {
  const state = useNetworkState();
  return state.isConnected === undefined || reachesOut(state);
}
