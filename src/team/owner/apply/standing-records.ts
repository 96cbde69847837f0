import type {Database} from '#/db/database';
import type {RecordRef} from '#/ledger/crews/origins';
import type {TrashKind} from '#/ledger/trash/trash';
import {descendants, rivalsOf} from '#/ledger/trash/versions';
import {isMadeBy} from './id-budget';
import type {Generation} from './request-terms';

const KINDS: Record<string, TrashKind> = {
  outputs: 'output',
  purchases: 'purchase',
  writeoffs: 'writeoff',
  material_uses: 'use',
};

interface Made extends RecordRef {
  stands: boolean;
}

/**
 * What has become of one application's rows that an undo has to take out of the books. An output answers
 * for its own write-offs and uses; new materials and places stay. `next` is the generation that counts.
 */
export function madeRecords(db: Database, records: readonly RecordRef[], next: Generation): Made[] {
  const isWork = records.some(({entity}) => entity === 'outputs');
  const entities = isWork ? ['outputs'] : Object.keys(KINDS);
  const isOther = isMadeBy(next);
  return entities.flatMap(entity => {
    const kind = KINDS[entity]!;
    const ids = records.flatMap(record => (record.entity === entity ? record.id : []));
    const rivals = rivalsOf(db, kind, descendants(db, kind, ids, isOther));
    const all = [...ids, ...rivals.filter(id => !isOther(id))];
    return descendants(db, kind, all, isOther).map(({id, deleted_at}) => ({
      ...{entity, id},
      stands: deleted_at === null,
    }));
  });
}

export function standingRecords(
  db: Database,
  records: readonly RecordRef[],
  next: Generation,
): RecordRef[] {
  return madeRecords(db, records, next).filter(({stands}) => stands);
}
