import {useLocalSearchParams} from 'expo-router';
import {ReceiptByHand} from '#/recognition/ByHand';

export default function ReceiptRoute() {
  return <ReceiptByHand {...useLocalSearchParams<{objectId?: string}>()} />;
}
