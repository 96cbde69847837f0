/*
 * Passes the object id and report id from the address to the report screen, with the view to use
 * for a crew.
 */
import {useLocalSearchParams} from 'expo-router';
import {BrigadeReportView} from '#/crews/money/BrigadeReportView';
import {ReportScreen} from '#/reports/screen/ReportScreen';

export default function ReportRoute() {
  const params = useLocalSearchParams<{objectId: string; id: string}>();
  return <ReportScreen {...params} crewView={BrigadeReportView} />;
}
