import {useLocalSearchParams} from 'expo-router';
import {JoinScreen} from '#/team/crews/joining/JoinScreen';

export default function JoinRoute() {
  return <JoinScreen {...useLocalSearchParams<{code?: string}>()} />;
}
