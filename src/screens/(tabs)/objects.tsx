/*
 * Hands the route's show and at parameters to the objects screen.
 */
import {useLocalSearchParams} from 'expo-router';
import {ObjectsScreen} from '#/shell/objects/ObjectsScreen';

export default function ObjectsRoute() {
  return <ObjectsScreen {...useLocalSearchParams<{show?: string; at?: string}>()} />;
}
