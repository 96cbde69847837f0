import {useFocusEffect, useNavigation} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {writtenRows} from '#/db/kept-reading';
import {onOwnWrites} from '#/db/noted-tables';
import {whenIdle} from '#/platform/idle';
import {useToday, useWorkspaceDb} from '#/ui/workspace/context';
import {versions} from './useTableVersion';
import type {Dependencies} from './query-runs';
import {QueryRuns, sameData} from './query-runs';

const LONGEST_WAIT_MS = 400;

function whenSettled(run: () => void, delayMs = 0): () => void {
  if (delayMs <= 0) return whenIdle(run, LONGEST_WAIT_MS);
  let callOff = () => clearTimeout(timer);
  const timer = setTimeout(() => {
    callOff = whenIdle(run, LONGEST_WAIT_MS);
  }, delayMs);
  return () => callOff();
}

interface Options<T> {
  /** The screen never waits for the query, and has this value until the first reading. */
  untilSettled?: T;
  /** For what a form offers: nothing may move it along under the finger. */
  still?: boolean;
}

/**
 * What `query` reads from the workspace database, and a way to read it again. While its screen is in
 * front it follows the tables that the query's own statements name, and a new day. What is read
 * outside the query, as in `useMemo`, is followed by `useTableVersion`.
 */
export function useDbQuery<T>(
  query: () => T,
  inputs: Dependencies = [],
  options: Options<T> = {},
): [value: T, reload: () => void] {
  const db = useWorkspaceDb();
  const navigation = useNavigation();
  const dependencies = [useToday(), ...inputs];
  const {untilSettled, still = false} = options;
  const isPatient = untilSettled !== undefined;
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
          whenSettled,
          writtenRows: () => writtenRows(db),
          now: () => performance.now(),
        },
        isPatient,
      ),
  );
  const [value, setValue] = useState(() => (isPatient ? untilSettled : runs.read()));
  useEffect(() => runs.update(query, dependencies));
  useFocusEffect(
    useCallback(() => {
      runs.focus();
      return () => runs.blur();
    }, [runs]),
  );
  useEffect(() => {
    if (still) return;
    const stops = [
      onOwnWrites((tables, byPress) => runs.follow(tables, byPress ? 'now' : 'soon')),
      versions.subscribe(tables => runs.follow(tables, 'settled')),
    ];
    return () => stops.forEach(stop => stop());
  }, [runs, still]);
  useEffect(() => {
    // The router tells of the focus only after a further render, also where the screen opened with it.
    if (!navigation.isFocused()) runs.preparedOutOfSight();
  }, [runs, navigation]);
  return [value, runs.reload];
}
