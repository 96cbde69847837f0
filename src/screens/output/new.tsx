import {useLocalSearchParams} from 'expo-router';
import type {OutputParams} from '#/entry/output/open-output';
import {NewOutputScreen} from '#/entry/output/NewOutputScreen';

export default function NewOutputRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof OutputParams, string>>>();
  // A form belongs to the record it was opened for.
  return <NewOutputScreen key={JSON.stringify(params)} {...params} />;
}
