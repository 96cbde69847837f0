import {useLocalSearchParams} from 'expo-router';
import type {BuyParams} from '#/entry/buy/BuyEditScreen';
import {BuyEditScreen} from '#/entry/buy/BuyEditScreen';

export default function EditBuyRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof BuyParams, string>>>();
  // A form belongs to the record it was opened for.
  return <BuyEditScreen key={JSON.stringify(params)} {...params} />;
}
