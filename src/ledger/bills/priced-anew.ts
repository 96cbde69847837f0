import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';

/**
 * The materials of the object that cost something else than at that moment because of its own purchases, or of those
 * that it was given from: one names another price since, or has come only after its material was used, and did so
 * `before` another moment. What others buy or take back moves the average, too, but tells nothing of these.
 */
export function materialPricedAnew(
  db: Database,
  objectId: string,
  since: string,
  before?: string,
): ReadonlySet<string | undefined> {
  const isUsedHere = sql`object_id = ${objectId} AND deleted_at IS NULL`;
  const rows = db.values<[string]>(sql`
    WITH RECURSIVE given (material_id, place) AS (
      SELECT material_id, object_id FROM writeoffs WHERE ${isUsedHere}
      UNION SELECT material_id, NULL FROM writeoffs
        WHERE ${isUsedHere} AND round(qty - customer_qty - object_own_qty, 3) > 0
      UNION SELECT given.material_id, from_object_id FROM given JOIN stock_moves move
        ON move.material_id = given.material_id AND to_object_id IS place AND deleted_at IS NULL)
    SELECT DISTINCT line.material_id FROM given
    JOIN purchase_items line ON line.material_id = given.material_id
    JOIN purchases p ON p.id = line.purchase_id AND p.object_id IS place
    WHERE line.created_at > ${since} AND coalesce(line.created_at < ${before ?? null}, 1)
      AND line.deleted_at IS NULL AND NOT p.is_customer_supplied
      AND iif(p.created_at > ${since},
        EXISTS (SELECT 1 FROM writeoffs
          WHERE ${isUsedHere} AND material_id = line.material_id AND priced_at > ${since}),
        NOT EXISTS (SELECT 1 FROM purchases old JOIN purchase_items was ON was.purchase_id = old.id
          WHERE old.created_at = p.created_at AND was.material_id = line.material_id
            AND was.price = line.price AND was.created_at <= ${since}
            AND coalesce(was.deleted_at > ${since}, 1)))`);
  return new Set(rows.flat());
}
