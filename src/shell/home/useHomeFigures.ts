import {useMemo, useState} from 'react';
import {keptReading} from '#/db/kept-reading';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {NO_LOOSE_ENDS, readHomeFigures, readLooseEnds, withLooseEnds} from './home-figures';

/**
 * The screen is drawn without waiting for the loose ends. While the account's books are `loading` there are no figures,
 * since payments come after the work.
 */
export function useHomeFigures(loading: boolean) {
  const db = useWorkspaceDb();
  const [readFigures] = useState(() => keptReading(db, now => readHomeFigures(db, now)));
  const [readEnds] = useState(() => keptReading(db, now => readLooseEnds(db, now)));
  const [atOnce] = useDbQuery(() => (loading ? null : readFigures()), [loading]);
  const [ends] = useDbQuery(() => (loading ? NO_LOOSE_ENDS : readEnds()), [loading], {
    untilSettled: NO_LOOSE_ENDS,
  });
  const figures = useMemo(
    () => (atOnce && !loading ? withLooseEnds(atOnce, ends) : null),
    [atOnce, ends, loading],
  );
  return {figures, zeroCost: ends.zeroCost, materialToBill: ends.materialToBill};
}
