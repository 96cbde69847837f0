/*
 * Opens the receipt named in the path; keying by id gives another receipt a fresh screen state.
 */
import {useLocalSearchParams} from 'expo-router';
import type {ReceiptParams} from '#/entry/receipt/ConfirmReceiptScreen';
import {ConfirmReceiptScreen} from '#/entry/receipt/ConfirmReceiptScreen';

export default function ConfirmReceiptRoute() {
  const {id, ...params} = useLocalSearchParams<ReceiptParams>();
  return <ConfirmReceiptScreen key={id} id={id} {...params} />;
}
