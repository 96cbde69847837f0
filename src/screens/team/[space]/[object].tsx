import {useLocalSearchParams} from 'expo-router';
import {MemberObjectScreen} from '#/team/member/screens/MemberObjectScreen';

export default function MemberObjectRoute() {
  return <MemberObjectScreen {...useLocalSearchParams<{space: string; object: string}>()} />;
}
