import {useLocalSearchParams} from 'expo-router';
import {ReportScreen} from '#/reports/screen/ReportScreen';
import {BrigadeReportView} from '#/team/member/reports/BrigadeReportView';

export default function ReportRoute() {
  const params = useLocalSearchParams<{objectId: string; id: string}>();
  return <ReportScreen {...params} crewView={BrigadeReportView} />;
}
