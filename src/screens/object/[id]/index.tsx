/*
 * Passes the object id from the address to the object's own screen.
 */
import {useLocalSearchParams} from 'expo-router';
import {ObjectScreen} from '#/entry/object/ObjectScreen';

export default function ObjectRoute() {
  return <ObjectScreen {...useLocalSearchParams<{id: string}>()} />;
}
