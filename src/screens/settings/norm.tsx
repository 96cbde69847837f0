import {useLocalSearchParams} from 'expo-router';
import type {NormParams} from '#/entry/norms/norm-form';
import {NormScreen} from '#/entry/norms/NormScreen';

export default function NormRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof NormParams, string>>>();
  // A form belongs to the record it was opened for.
  return <NormScreen key={JSON.stringify(params)} {...params} />;
}
