/*
 * Passes the object id from the address to the screen of cabinet failures for that object.
 */
import {useLocalSearchParams} from 'expo-router';
import {CabinetFailuresScreen} from '#/entry/object/crews/CabinetFailuresScreen';

export default function CabinetFailuresRoute() {
  return <CabinetFailuresScreen {...useLocalSearchParams<{id: string}>()} />;
}
