import {useLocalSearchParams} from 'expo-router';
import {NewCashOpScreen} from '#/entry/cash/NewCashOpScreen';
import type {CashParams} from '#/entry/cash/open-cash';

export default function NewCashOpRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof CashParams, string>>>();
  // A form belongs to the record it was opened for.
  return <NewCashOpScreen key={JSON.stringify(params)} {...params} />;
}
