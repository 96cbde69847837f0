import {useLocalSearchParams} from 'expo-router';
import {CrewMaterialScreen} from '#/team/owner/handovers/CrewMaterialScreen';

export default function CrewMaterialRoute() {
  return <CrewMaterialScreen {...useLocalSearchParams<{id: string}>()} />;
}
