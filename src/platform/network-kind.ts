import {getNetworkStateAsync, NetworkStateType} from 'expo-network';

/** Whether the phone is on Wi-Fi or Ethernet, where a large upload costs its user nothing. */
export async function isOnWifi(): Promise<boolean> {
  const {type} = await getNetworkStateAsync();
  return type === NetworkStateType.WIFI || type === NetworkStateType.ETHERNET;
}
