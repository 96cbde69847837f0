import {useLocalSearchParams} from 'expo-router';
import {MemberObjectScreen} from '#/crews/records/MemberObjectScreen';

export default function MemberObjectRoute() {
  return <MemberObjectScreen {...useLocalSearchParams<{space: string; object: string}>()} />;
}
