/*
 * Passes the object id from the address to the screen of the object's material.
 */
import {useLocalSearchParams} from 'expo-router';
import {ObjectMaterialScreen} from '#/entry/object/ObjectMaterialScreen';

export default function ObjectMaterialRoute() {
  return <ObjectMaterialScreen {...useLocalSearchParams<{id: string}>()} />;
}
