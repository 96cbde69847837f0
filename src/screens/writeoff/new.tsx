import {useLocalSearchParams} from 'expo-router';
import type {WriteoffParams} from '#/entry/writeoff/NewWriteoffScreen';
import {NewWriteoffScreen} from '#/entry/writeoff/NewWriteoffScreen';

export default function NewWriteoffRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof WriteoffParams, string>>>();
  // A form belongs to the record it was opened for.
  return <NewWriteoffScreen key={JSON.stringify(params)} {...params} />;
}
