import {isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {purchases} from '#/db/schema/ledger';
import {settingChangedAt} from '#/db/settings';
import type {Quantity} from '#/domain';
import {qtyWithUnit} from '#/domain';
import {hadOtherDevice} from './elsewhere';
import type {PlaceId} from './places';

// A new phone gets what the objects have used from its account, and the warehouse that gave it only from a copy.

/** What the other device took from its warehouse, less what it brought back there. */
const GIVEN_THERE = sql`(
  SELECT material_id, qty - customer_qty - object_own_qty AS qty,
    coalesce(entered_at, created_at) AS at
  FROM writeoffs WHERE elsewhere AND deleted_at IS NULL
  UNION ALL
  SELECT material_id, qty * ((from_object_id IS NULL) - (to_object_id IS NULL)),
    coalesce(entered_at, created_at)
  FROM stock_moves WHERE elsewhere AND deleted_at IS NULL)`;

/** The other device has entered nothing since the sign-in, and this one nothing before. */
function mayReplaceOther(db: Database): boolean {
  const signedInAt = hadOtherDevice(db) && settingChangedAt(db, 'razu_auth_epoch');
  if (!signedInAt) return false;
  const entered = ['purchases', 'writeoffs', 'stock_moves'].map(
    table => sql`EXISTS (
      SELECT 1 FROM ${sql.identifier(table)} WHERE elsewhere = (created_at > ${signedInAt}))`,
  );
  return db.all(sql`SELECT 1 WHERE NOT (${sql.join(entered, sql` OR `)})`).length > 0;
}

/** Whether a copy would still bring the warehouse that a new phone lacks. */
export function lacksFormerWarehouse(db: Database): boolean {
  return (
    // Quickly told of nearly all books, which home asks each time.
    !hasLive(db, purchases, isNull(purchases.object_id)) &&
    mayReplaceOther(db) &&
    db.all(sql`SELECT 1 FROM ${GIVEN_THERE} WHERE qty > 0 LIMIT 1`).length > 0
  );
}

/** For a receipt of that day which is entered for the warehouse again: not all of it lies there any more. */
export function usedOfFormer(
  db: Database,
  bought: readonly {id: string | null}[],
  place: PlaceId,
  day: string | null,
): string | null {
  if (place || !day || !mayReplaceOther(db)) return null;
  const ids = bought.flatMap(({id}) => id ?? []);
  const used = db.all<{name: string; unit: string; qty: Quantity}>(sql`
    SELECT name, unit, round(sum(qty), 3) AS qty
    FROM ${GIVEN_THERE} JOIN materials ON materials.id = material_id
    WHERE ${isOneOf(sql`material_id`, ids)} AND at >= ${day}
    GROUP BY material_id HAVING round(sum(qty), 3) > 0 ORDER BY name`);
  if (used.length === 0) return null;
  const named = used.map(({name, unit, qty}) => `«${name}» - ${qtyWithUnit(qty, unit)}`).join(', ');
  return `С другого вашего устройства со склада уже списано: ${named}. Если вы им больше не пользуетесь, внесите только то, что осталось, а если оно в работе - внесите чек там.`;
}
