/*
 * Opens the stock history. The kind in the address reaches the screen as first, or undefined
 * without one.
 */
import {useLocalSearchParams} from 'expo-router';
import {StockHistoryScreen} from '#/entry/stock/StockHistoryScreen';

export default function StockHistoryRoute() {
  const {kind} = useLocalSearchParams<{kind?: string}>();
  return <StockHistoryScreen first={kind} />;
}
