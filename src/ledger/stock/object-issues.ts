import type {Database} from '#/db/database';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {Material} from './materials';
import {availableForObject, customerQtyFor} from './places';
import type {WriteoffIssue, WriteoffLine} from './writeoff-warnings';
import {writeoffIssues} from './writeoff-warnings';

/** What deserves a second look in write-offs on an object, by what lies there and behind it. */
export function issuesOnObject(
  db: Database,
  objectId: string,
  materials: ReadonlyMap<string, Material>,
  lines: readonly WriteoffLine[],
): WriteoffIssue[] {
  const brigade = isBrigadeObject(db, objectId);
  const stock = lines.flatMap(({material_id: id}) => {
    const material = materials.get(id);
    if (!material) return [];
    return {
      ...material,
      stock_qty: availableForObject(db, id, objectId),
      customer_on_object: customerQtyFor(db, id, objectId),
      brigade,
    };
  });
  return writeoffIssues(stock, lines);
}
