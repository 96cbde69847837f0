import {useLocalSearchParams} from 'expo-router';
import {GivenScreen} from '#/team/member/handovers/GivenScreen';

export default function GivenRoute() {
  return <GivenScreen {...useLocalSearchParams<{id: string}>()} />;
}
