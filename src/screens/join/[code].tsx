/*
 * Passes the code from the address, if any, to the joining screen.
 */
import {useLocalSearchParams} from 'expo-router';
import {JoinScreen} from '#/crews/joining/JoinScreen';

export default function JoinRoute() {
  return <JoinScreen {...useLocalSearchParams<{code?: string}>()} />;
}
