import {useLocalSearchParams} from 'expo-router';
import {CrewMaterialScreen} from '#/crews/material/CrewMaterialScreen';

export default function CrewMaterialRoute() {
  return <CrewMaterialScreen {...useLocalSearchParams<{id: string}>()} />;
}
