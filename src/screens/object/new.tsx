/*
 * Opens the form for a new object with the optional back, name and customer from the address.
 */
import {useLocalSearchParams} from 'expo-router';
import {NewObjectScreen} from '#/entry/object/NewObjectScreen';

export default function NewObjectRoute() {
  const params = useLocalSearchParams<{back?: string; name?: string; customer?: string}>();
  return <NewObjectScreen {...params} />;
}
