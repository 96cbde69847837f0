import {router} from 'expo-router';
import {useCallback} from 'react';
import {useAskedRecord} from '#/widgets/forms/useAskedRecord';
import {takeCreatedMaterial} from './created-material';

/** Sends the user to make the material that a line of his form lacks; `onMade` gets it with the line. */
export function useNewMaterial(
  onMade: (id: string, line: number | null) => void,
): (line: number | null, name?: string) => void {
  const ask = useAskedRecord(takeCreatedMaterial, onMade);
  return useCallback(
    (line, name = '') => {
      ask(line);
      router.push({pathname: '/material/new', params: {back: '1', name}});
    },
    [ask],
  );
}
