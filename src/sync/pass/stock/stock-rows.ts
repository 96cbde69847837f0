import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import type {RemoteRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {applyRows} from '#/sync/pass/pull/remote-rows';
import {leaveOutbox, setVersions, withdraw} from '#/sync/pass/versions';

interface StockRow {
  id: string;
  place: string;
}

/**
 * What the server holds of stock rows replaces the phone's, until all is summed. Two devices may have
 * made a row each for one place: every device keeps the one with the smaller id. Capture must be on: the
 * other one is withdrawn.
 */
export function applyStockRows(tx: Database, records: readonly RemoteRecord[]): void {
  const live = records.filter(({deleted}) => !deleted);
  const standing = new Map<string, string>();
  const rows = [...rowsBeside(tx, live), ...live.map(asRow)];
  for (const {id, place} of rows) {
    const other = standing.get(place);
    if (!other || id < other) standing.set(place, id);
  }
  const isRefused = ({id, place}: StockRow) => standing.get(place) !== id;
  const leaving = rows.filter(isRefused).map(({id}) => id);
  tx.run(sql`DELETE FROM material_stock WHERE ${isOneOf(sql`id`, leaving)}`);
  leaveOutbox(tx, records);
  const refused = live.filter(record => isRefused(asRow(record)));
  const applied = records.map(record =>
    refused.includes(record) ? {...record, deleted: true} : record,
  );
  withoutCapture(tx, () => applyRows(tx, 'material_stock', applied));
  setVersions(tx, records);
  withdraw(tx, refused);
}

const asRow = ({id, data}: RemoteRecord): StockRow => ({
  id,
  place: `${data.material_id as string} ${data.object_id as string}`,
});

/** The phone's other rows at the places of the records. */
function rowsBeside(tx: Database, records: readonly RemoteRecord[]): StockRow[] {
  const places = JSON.stringify(
    records.map(({id, data}) => [id, data.material_id, data.object_id]),
  );
  return tx.all<StockRow>(sql`
    SELECT here.id, here.material_id || ' ' || here.object_id AS place
    FROM json_each(${places}) record CROSS JOIN material_stock here
    WHERE here.material_id = record.value ->> 1 AND here.object_id = record.value ->> 2
      AND here.id NOT IN (SELECT value ->> 0 FROM json_each(${places}))`);
}
