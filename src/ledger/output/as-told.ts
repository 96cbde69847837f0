import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {summedQty} from '#/domain';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {normMaterials, workTypes} from './norm-material';
import type {Output} from './outputs';

type Recorded = Pick<Output, 'llm_raw'>;

/** What he said of a record, by these lines of a price list: it may have come from another object since. */
function toldOf(db: Database, record: Recorded, ids: readonly string[]) {
  const {items, writeoffs} = toldWorks(record);
  const told = items.flatMap(({work_match}) => work_match ?? []);
  const typeOf = workTypes(
    db,
    [...told, ...ids].map(object_work_id => ({object_work_id, qty: 0})),
  );
  const lineOf = new Map(ids.map(id => [typeOf.get(id), id]));
  const works = items.flatMap(({work_match, ...item}) => {
    const type = typeOf.get(work_match ?? '');
    const object_work_id = type && lineOf.get(type);
    return object_work_id ? {...item, object_work_id} : [];
  });
  return {works, writeoffs};
}

export const hasFurther = (record: Recorded): boolean =>
  toldWorks(record).items.some(({is_further, work_match}) => is_further && work_match);

/** What he called more of what he had told before, by work. */
export const toldAsFurther = (
  db: Database,
  record: Recorded,
  ids: readonly string[],
): ReadonlyMap<string, Quantity> =>
  summedQty(
    toldOf(db, record, ids).works.flatMap(({is_further, object_work_id, qty}) =>
      is_further ? [[object_work_id, qty] as const] : [],
    ),
  );

/** What the norms took for all of a work is all of it, too, unless he has named that. */
export function toldAsTotal(db: Database, record: Recorded, ids: readonly string[]): string[] {
  const {works, writeoffs} = toldOf(db, record, ids);
  const whole = works.filter(line => line.is_total);
  const used = writeoffs.flatMap(line => (line.is_total && line.material_match) || []);
  const named = new Set(writeoffs.map(line => line.material_match));
  const byNorm = [...normMaterials(db, whole).keys()].filter(id => !named.has(id));
  return [...whole.map(line => line.object_work_id), ...used, ...byNorm];
}
