import {and, eq, isNotNull, isNull} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {immediately} from '#/db/immediately';
import {materialUses, outputs} from '#/db/schema/ledger';
import {standing} from '#/ledger/trash/versions';

/**
 * An edited output hands its tools on to the new version. Where another device has changed their cost
 * later, they still name the old one, and would outlast the work. Capture must be on.
 */
export function handOnKeptTools(db: Database): void {
  const left = db
    .select({id: materialUses.id, output: outputs.id})
    .from(materialUses)
    .innerJoin(outputs, eq(outputs.id, materialUses.output_id))
    .where(and(isNull(materialUses.deleted_at), isNotNull(outputs.deleted_at)))
    .all();
  for (const {id, output} of left) {
    const output_id = heirOnObject(db, output);
    if (!output_id) continue;
    // The time of the last change stays: a device that has changed the use since knows better.
    immediately(db, tx => changeRow(tx, materialUses, id, {output_id}));
  }
}

/** The version that stands in the output's place, unless that is on another object. */
export function heirOnObject(db: Database, outputId: string): string | undefined {
  const objectOf = (id: string) => findRow(db, outputs, id)?.object_id;
  const [heir] = standing(db, 'output', [outputId]);
  return heir && objectOf(heir) === objectOf(outputId) ? heir : undefined;
}
