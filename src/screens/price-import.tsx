/*
 * Opens the price import with two flags from the address. Just '1' turns a flag on: a missing
 * value or 'true' gives false.
 */
import {useLocalSearchParams} from 'expo-router';
import {PriceImportScreen} from '#/recognition/prices/PriceImportScreen';

export default function PriceImportRoute() {
  const {shared, pending} = useLocalSearchParams<{shared?: string; pending?: string}>();
  return <PriceImportScreen shared={shared === '1'} pending={pending === '1'} />;
}
