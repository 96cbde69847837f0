/*
 * Opens the QR scanner, with the object id from the address if there is one.
 */
import {useLocalSearchParams} from 'expo-router';
import {ScanQrScreen} from '#/recognition/receipts/ScanQrScreen';

export default function ScanQrRoute() {
  return <ScanQrScreen {...useLocalSearchParams<{objectId?: string}>()} />;
}
