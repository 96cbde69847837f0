import {useFocusEffect, useNavigation} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {writtenRows} from '#/db/kept-reading';
import {whenIdle} from '#/platform/idle';
import {useToday, useWorkspaceDb} from '#/ui/workspace/context';
import type {Dependencies} from './query-runs';
import {QueryRuns, sameData} from './query-runs';

const LONGEST_WAIT_MS = 400;

/**
 * What `query` reads from the workspace database, and a way to read it again.
 * While its screen shows it is not told about writes: call `reload` after one, or put
 * `useTableVersion` among the inputs to follow writes made elsewhere. A new day is read by itself.
 * With `untilSettled` the screen never waits for it, and has that value until the first reading.
 */
export function useDbQuery<T>(
  query: () => T,
  inputs: Dependencies = [],
  patient?: {untilSettled: T},
): [value: T, reload: () => void] {
  const db = useWorkspaceDb();
  const navigation = useNavigation();
  const dependencies = [useToday(), ...inputs];
  const [value, setValue] = useState(patient ? patient.untilSettled : query);
  const [runs] = useState(
    () =>
      new QueryRuns<T>(
        query,
        dependencies,
        {
          store: next => setValue(old => (sameData(old, next) ? old : next)),
          // Raised while drawing, it ends this screen and not the app.
          fail: error =>
            setValue(() => {
              throw error;
            }),
          whenSettled: run => whenIdle(run, LONGEST_WAIT_MS),
          writtenRows: () => writtenRows(db),
        },
        patient !== undefined,
      ),
  );
  useEffect(() => runs.update(query, dependencies));
  useFocusEffect(
    useCallback(() => {
      runs.focus();
      return () => runs.blur();
    }, [runs]),
  );
  useEffect(() => {
    // The router tells of the focus only after a further render, also where the screen opened with it.
    if (!navigation.isFocused()) runs.preparedOutOfSight();
  }, [runs, navigation]);
  return [value, runs.reload];
}
