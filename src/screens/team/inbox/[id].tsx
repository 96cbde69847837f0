import {useLocalSearchParams} from 'expo-router';
import {BrigadeInboxScreen} from '#/team/owner/screens/BrigadeInboxScreen';

export default function BrigadeInboxRoute() {
  return <BrigadeInboxScreen {...useLocalSearchParams<{id: string}>()} />;
}
