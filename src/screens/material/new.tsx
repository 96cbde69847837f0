/*
 * Opens the form for a new material with the optional back and name from the address.
 */
import {useLocalSearchParams} from 'expo-router';
import {NewMaterialScreen} from '#/entry/material/NewMaterialScreen';

export default function NewMaterialRoute() {
  return <NewMaterialScreen {...useLocalSearchParams<{back?: string; name?: string}>()} />;
}
