import {useLocalSearchParams} from 'expo-router';
import {NewPurchaseScreen} from '#/entry/purchase/NewPurchaseScreen';
import type {PurchaseParams} from '#/entry/purchase/purchase-record';

export default function NewPurchaseRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof PurchaseParams, string>>>();
  // A form belongs to the record it was opened for.
  return <NewPurchaseScreen key={JSON.stringify(params)} {...params} />;
}
