import {useLocalSearchParams} from 'expo-router';
import {ObjectSummaryScreen} from '#/reports/summary/ObjectSummaryScreen';

export default function ObjectSummaryRoute() {
  return <ObjectSummaryScreen {...useLocalSearchParams<{id: string}>()} />;
}
