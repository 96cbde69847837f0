/*
 * Passes the object id from the address to the screen with the summary of that object.
 */
import {useLocalSearchParams} from 'expo-router';
import {ObjectSummaryScreen} from '#/reports/documents/summary/ObjectSummaryScreen';

export default function ObjectSummaryRoute() {
  return <ObjectSummaryScreen {...useLocalSearchParams<{id: string}>()} />;
}
