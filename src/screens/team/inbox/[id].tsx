import {useLocalSearchParams} from 'expo-router';
import {BrigadeInboxScreen} from '#/crews/requests/BrigadeInboxScreen';

export default function BrigadeInboxRoute() {
  return <BrigadeInboxScreen {...useLocalSearchParams<{id: string}>()} />;
}
