import {useLocalSearchParams} from 'expo-router';
import {ConfirmReceiptScreen} from '#/entry/receipt/ConfirmReceiptScreen';

export default function ConfirmReceiptRoute() {
  const {id, from} = useLocalSearchParams<{id: string; from?: string}>();
  return <ConfirmReceiptScreen key={id} id={id} from={from} />;
}
