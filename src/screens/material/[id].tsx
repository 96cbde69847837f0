import {useLocalSearchParams} from 'expo-router';
import {MaterialScreen} from '#/entry/material/MaterialScreen';

export default function MaterialRoute() {
  const {id} = useLocalSearchParams<{id: string}>();
  // A form belongs to the record it was opened for.
  return <MaterialScreen key={id} id={id} />;
}
