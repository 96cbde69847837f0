import {useLocalSearchParams} from 'expo-router';
import {CrewScreen} from '#/crews/card/CrewScreen';

export default function CrewRoute() {
  return <CrewScreen {...useLocalSearchParams<{id: string}>()} />;
}
