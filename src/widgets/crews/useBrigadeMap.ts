/*
 * Reads the map through a query keyed by the workspace's database, so another workspace gets its
 * own.
 */
import type {BrigadeMap} from '#/ledger/crews/brigade-map';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** The crews on the owner's objects. */
export function useBrigadeMap(): BrigadeMap {
  const db = useWorkspaceDb();
  const [map] = useDbQuery(() => readBrigadeMap(db), [db]);
  return map;
}
