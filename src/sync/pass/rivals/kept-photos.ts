import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {standing} from '#/ledger/trash/versions';
import {PARENTS} from '#/sync/capture/statements';

const KINDS = {output_photos: 'output', purchase_photos: 'purchase'} as const;

export const isPhotos = (entity: string): entity is keyof typeof KINDS => entity in KINDS;

/**
 * Photos follow their records, and another device may have corrected one before its photos came there:
 * they go over to what it has made of the record. Capture must be on.
 */
export function handOnPhotos(db: Database): void {
  for (const entity of Object.keys(KINDS).filter(isPhotos)) {
    const {entity: whole, link} = PARENTS[entity]!;
    const [photos, column] = [sql.identifier(entity), sql.identifier(link)];
    const left = db.values<[string, string]>(sql`
      SELECT photo.id, whole.id FROM ${photos} photo
      JOIN ${sql.identifier(whole)} whole ON whole.id = photo.${column}
      WHERE photo.deleted_at IS NULL AND whole.deleted_at IS NOT NULL`);
    for (const [id, old] of left) {
      const [heir] = standing(db, KINDS[entity], [old]);
      // The time of the last change stays, as whichever device does it does the same.
      if (heir) db.run(sql`UPDATE ${photos} SET ${column} = ${heir} WHERE id = ${id}`);
    }
  }
}
