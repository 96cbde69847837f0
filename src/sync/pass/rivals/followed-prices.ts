import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import type {Money} from '#/domain';
import {localDay} from '#/domain';
import {correctRecordedPrices} from '#/ledger/output/recorded-price';
import type {RemoteRecord} from '#/server/formats/team-records';
import {ifAllowed} from '#/sync/pass/if-allowed';

/** A price of an object's work that another device has changed. */
export interface ComingPrice {
  id: string;
  old_price: Money;
  price: Money;
  changedAt: string;
}

/** To be asked before the lines of price lists are written. */
export function comingPrices(tx: Database, lines: readonly RemoteRecord[]): ComingPrice[] {
  const live = lines.filter(({deleted}) => !deleted);
  const coming = live.map(({id, data, updated_at}) => [id, data.price, updated_at]);
  return tx.all(sql`
    SELECT here.id, here.price AS old_price, value ->> 1 AS price, value ->> 2 AS changedAt
    FROM json_each(${JSON.stringify(coming)}) JOIN object_works here ON here.id = value ->> 0
    WHERE here.price <> value ->> 1`);
}

/** What was entered here since takes the new price, as it would have if this device had known it. Capture must be on. */
export function followPrices(tx: Database, coming: readonly ComingPrice[], deps: ServiceDeps) {
  const changes = coming.flatMap(({id, changedAt, ...change}) => {
    const outputIds = enteredSince(tx, id, changedAt);
    return outputIds.length > 0 ? {...change, lineIds: [id], outputIds} : [];
  });
  if (changes.length === 0) return;
  ifAllowed(tx, one => correctRecordedPrices(one, changes, separateMoments(deps)));
}

/** Work of the days before was agreed at the old price. */
function enteredSince(tx: Database, lineId: string, changedAt: string): string[] {
  return tx
    .values<[string]>(
      sql`SELECT id FROM outputs
      WHERE deleted_at IS NULL AND created_at > ${changedAt} AND work_date >= ${localDay(changedAt)}
        AND id IN (SELECT output_id FROM output_items WHERE object_work_id = ${lineId})
        AND NOT EXISTS (
          SELECT 1 FROM _team_versions
          WHERE entity = 'outputs' AND record_id = outputs.id AND NOT made_here)`,
    )
    .flat();
}
