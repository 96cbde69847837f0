import {useCallback, useMemo, useState} from 'react';
import {keptReading} from '#/db/kept-reading';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {NO_LOOSE_ENDS, readHomeFigures, readLooseEnds, withLooseEnds} from './home-figures';

/** What changes the figures while the user looks at them: a sync, or a deletion that waited. */
export const BOOKS = ['objects', 'outputs', 'purchases', 'writeoffs', 'cash_ops', 'reports'];

/** The screen is drawn without waiting for the loose ends. */
export function useHomeFigures() {
  const db = useWorkspaceDb();
  const version = useTableVersion(BOOKS);
  const [readFigures] = useState(() => keptReading(db, now => readHomeFigures(db, now)));
  const [readEnds] = useState(() => keptReading(db, () => readLooseEnds(db)));
  const [atOnce, reloadFigures] = useDbQuery(readFigures, [version]);
  const [ends, reloadEnds] = useDbQuery(readEnds, [version], {untilSettled: NO_LOOSE_ENDS});
  const figures = useMemo(() => withLooseEnds(atOnce, ends), [atOnce, ends]);
  const reload = useCallback(() => {
    reloadFigures();
    reloadEnds();
  }, [reloadFigures, reloadEnds]);
  return {figures, zeroCost: ends.zeroCost, reload};
}
