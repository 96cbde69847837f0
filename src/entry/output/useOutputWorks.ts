import {useMemo, useReducer} from 'react';
import {proposedWorkIds} from '#/ledger/crews/proposals';
import {workFrequency} from '#/ledger/output/usage-frequency';
import {listObjectPrice, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {OpenedOutput} from './open-output';
import type {OutputState} from './output-state';
import {
  outputTotal,
  readVolumes,
  splitWorks,
  withSavedLines,
  workRows,
  worksOffList,
} from './output-works';

/**
 * The works of the chosen object with what the form holds of them. Read while drawing and not a
 * moment later: the rows of one object must never stand over the volumes of another.
 */
export function useOutputWorks(state: OutputState, {mode, saved, edited}: OpenedOutput) {
  const db = useWorkspaceDb();
  const {objectId, entry, prices, move, list} = state;
  const {qty, picked} = entry;
  const version = useTableVersion(['object_works', 'work_types']);
  const [reading, readAgain] = useReducer((count: number) => count + 1, 0);

  const read = useMemo(() => {
    const price = objectId ? listObjectPrice(db, objectId) : [];
    const savedWorks = saved?.items.map(line => line.object_work_id) ?? [];
    const missing = move?.plan.filter(line => !line.to_object_work_id) ?? [];
    return {
      price,
      savedWorks,
      pending: objectWorksByIds(
        db,
        missing.map(line => line.from_object_work_id),
      ),
      recorded: new Set(move?.works ?? savedWorks),
      proposed: objectId ? proposedWorkIds(db, objectId) : new Set<string>(),
      uses: workFrequency(db, objectId),
    };
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the last two say when to read again
  }, [db, saved, objectId, move, version, reading]);

  // The same text, and so the same rows, until another work is missing from the price list.
  const left =
    move || mode === 'copy' ? '' : worksOffList(read.price, read.savedWorks, qty).join(' ');
  const rows = useMemo(() => {
    const removed = left ? objectWorksByIds(db, left.split(' ')) : [];
    return workRows({...read, removed}, read.uses, list.added);
  }, [db, read, left, list.added]);
  const volumes = useMemo(
    () => readVolumes(rows, {qty, picked}, prices),
    [rows, qty, picked, prices],
  );
  const lines = withSavedLines(volumes.items, edited?.items ?? []);
  return {
    count: rows.length,
    proposed: read.proposed,
    ...splitWorks(rows, entry, list),
    ...volumes,
    /** What is saved, where `items` has one entry a work. */
    lines,
    total: outputTotal(lines),
    readAgain,
  };
}

export type OutputWorks = ReturnType<typeof useOutputWorks>;
