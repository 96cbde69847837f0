/*
 * Passes the object id from the address to the screen that edits the object.
 */
import {useLocalSearchParams} from 'expo-router';
import {EditObjectScreen} from '#/entry/object/EditObjectScreen';

export default function EditObjectRoute() {
  return <EditObjectScreen {...useLocalSearchParams<{id: string}>()} />;
}
