import {useLocalSearchParams} from 'expo-router';
import {CrewScreen} from '#/team/crews/card/CrewScreen';

export default function CrewRoute() {
  return <CrewScreen {...useLocalSearchParams<{id: string}>()} />;
}
