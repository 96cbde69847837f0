import {useMemo, useState} from 'react';
import {keptReading} from '#/db/kept-reading';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {NO_LOOSE_ENDS, readHomeFigures, readLooseEnds, withLooseEnds} from './home-figures';

/** The screen is drawn without waiting for the loose ends. */
export function useHomeFigures() {
  const db = useWorkspaceDb();
  const [readFigures] = useState(() => keptReading(db, now => readHomeFigures(db, now)));
  const [readEnds] = useState(() => keptReading(db, () => readLooseEnds(db)));
  const [atOnce] = useDbQuery(readFigures);
  const [ends] = useDbQuery(readEnds, [], {untilSettled: NO_LOOSE_ENDS});
  const figures = useMemo(() => withLooseEnds(atOnce, ends), [atOnce, ends]);
  return {figures, zeroCost: ends.zeroCost, materialToBill: ends.materialToBill};
}
