import {useLocalSearchParams} from 'expo-router';
import {ReportScreen} from '#/reports/screen/ReportScreen';

export default function ReportRoute() {
  return <ReportScreen {...useLocalSearchParams<{objectId: string; id: string}>()} />;
}
