import {useLocalSearchParams} from 'expo-router';
import {NewObjectScreen} from '#/entry/object/NewObjectScreen';

export default function NewObjectRoute() {
  return <NewObjectScreen {...useLocalSearchParams<{back?: string; name?: string}>()} />;
}
