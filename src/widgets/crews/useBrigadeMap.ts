import type {BrigadeMap} from '#/ledger/crews/brigade-map';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** The crews on the owner's objects. A query of its own: a pass may learn of them while the screen is open. */
export function useBrigadeMap(): BrigadeMap {
  const db = useWorkspaceDb();
  const [map] = useDbQuery(() => readBrigadeMap(db), [db, useTableVersion(['settings'])]);
  return map;
}
