import {useLocalSearchParams} from 'expo-router';
import {BrigadeReportsScreen} from '#/team/owner/payouts/screen/BrigadeReportsScreen';

export default function BrigadeReportsRoute() {
  return <BrigadeReportsScreen {...useLocalSearchParams<{object?: string}>()} />;
}
