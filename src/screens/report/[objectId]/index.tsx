/*
 * Passes the object id from the address to the list of reports.
 */
import {useLocalSearchParams} from 'expo-router';
import {ReportsScreen} from '#/reports/list/ReportsScreen';

export default function ReportsRoute() {
  return <ReportsScreen {...useLocalSearchParams<{objectId: string}>()} />;
}
