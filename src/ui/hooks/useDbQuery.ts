import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {whenIdle} from '#/platform/idle';
import type {Dependencies} from './query-runs';
import {QueryRuns, sameData} from './query-runs';

const LONGEST_WAIT_MS = 400;

/**
 * What `query` reads from the workspace database, and a way to read it again.
 * It is not told about writes: call `reload` after one that stays on the screen, or put
 * `useTableVersion` among the dependencies to follow writes made elsewhere.
 */
export function useDbQuery<T>(
  query: () => T,
  dependencies: Dependencies = [],
): [value: T, reload: () => void] {
  const [value, setValue] = useState(query);
  const [runs] = useState(
    () =>
      new QueryRuns<T>(
        query,
        dependencies,
        next => setValue(old => (sameData(old, next) ? old : next)),
        run =>
          whenIdle(() => {
            try {
              run();
            } catch (error) {
              // Raised while drawing, it ends this screen and not the app.
              setValue(() => {
                throw error;
              });
            }
          }, LONGEST_WAIT_MS),
      ),
  );
  useEffect(() => runs.update(query, dependencies));
  useFocusEffect(
    useCallback(() => {
      runs.focus();
      return () => runs.blur();
    }, [runs]),
  );
  useEffect(() => runs.opened(), [runs]);
  return [value, runs.reload];
}
