import {useLocalSearchParams} from 'expo-router';
import {RatesScreen} from '#/crews/rates/RatesScreen';

export default function RatesRoute() {
  return <RatesScreen {...useLocalSearchParams<{id: string; object?: string}>()} />;
}
