import {useLocalSearchParams} from 'expo-router';
import {BrigadeReportsScreen} from '#/crews/money/BrigadeReportsScreen';

export default function BrigadeReportsRoute() {
  return <BrigadeReportsScreen {...useLocalSearchParams<{object?: string}>()} />;
}
