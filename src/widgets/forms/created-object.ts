import {router} from 'expo-router';
import {createdRecord} from './created-record';
import {useAskedRecord} from './useAskedRecord';

const {remember, take} = createdRecord();
export const rememberCreatedObject = remember;
export const takeCreatedObject = take;

/** Sends the user to make the object that his form lacks, with the `name` that he has told; `onMade` gets it. */
export function useNewObject(onMade: (id: string) => void, name?: string): () => void {
  const ask = useAskedRecord(takeCreatedObject, onMade);
  return () => {
    ask(true);
    router.push({pathname: '/object/new', params: {back: '1', name}});
  };
}
