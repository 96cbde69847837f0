/*
 * Passes the object id from the address on to the given-material screen.
 */
import {useLocalSearchParams} from 'expo-router';
import {GivenScreen} from '#/crews/material/GivenScreen';

export default function GivenRoute() {
  return <GivenScreen {...useLocalSearchParams<{id: string}>()} />;
}
