import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {Entity, WireRecord} from '#/server/formats/team-records';
import type {RecordName} from '#/sync/pass/versions';

/** An edit puts a new record in the place of any other: what changes in that one is its deletion. */
export const EDITED_IN_PLACE: readonly Entity[] = [
  'work_types',
  'materials',
  'objects',
  'consumption_norms',
  'object_works',
  'reports',
  'buy_items',
];

/**
 * Corrections of other records change what these took, carried or cost, or what they belong to, and a
 * purchase gets its receipt later. Nobody is asked about a wish.
 */
export const REFIGURED: readonly Entity[] = [
  ...(['writeoffs', 'stock_moves', 'material_uses'] as const),
  ...(['output_photos', 'purchase_photos', 'purchases', 'buy_items'] as const),
];

/** A record's state on one side. */
export type Change = Pick<WireRecord, 'deleted' | 'updated_at'>;

/** A correction has left the move nothing to carry: nobody has deleted it. */
export const carriesNothing = ({entity, data, deleted}: WireRecord): boolean =>
  entity === 'stock_moves' && deleted && data.qty === 0;

/** Whether this device's change stands. The server's does when both are equally late: it is there already. */
export function isLater(local: Change, record: WireRecord): boolean {
  const {entity} = record;
  if (local.deleted && carriesNothing(record)) return true;
  if (local.deleted !== record.deleted && !EDITED_IN_PLACE.includes(entity)) return local.deleted;
  return Date.parse(local.updated_at) > Date.parse(record.updated_at);
}

/** What one side holds of a record. */
type Content = Pick<WireRecord, 'data' | 'deleted'>;

/** A record of an older build lacks the newest fields, which is to say that nothing stands in them. */
export function isAlike(record: Content, {data, deleted}: Content): boolean {
  const fields = Object.entries(record.data);
  const isThere = ([field, value]: [string, unknown]) => (data[field] ?? null) === value;
  return record.deleted === deleted && fields.every(isThere);
}

/** Damaged ones left out. */
export function waitingRecords(
  tx: Database,
  entity: string,
  ids: readonly string[],
): {record: WireRecord; seq: number}[] {
  return tx
    .values<[string, number]>(
      sql`SELECT body, seq FROM json_each(${JSON.stringify(ids)}) CROSS JOIN _team_dirty
      WHERE entity = ${entity} AND record_id = value AND json_valid(body)`,
    )
    .map(([body, seq]) => ({record: JSON.parse(body) as WireRecord, seq}));
}

/** Null when it is damaged. */
export function waitingState(tx: Database, {entity, id}: RecordName): WireRecord | null {
  return waitingRecords(tx, entity, [id])[0]?.record ?? null;
}

/** A report's lines are replaced as a whole: where two phones have done so, both sets would stand. */
export function hasUnsentLines(db: Database, id: string): boolean {
  const waiting = db.values(sql`
    SELECT 1 FROM report_lines CROSS JOIN _team_dirty
    WHERE report_id = ${id} AND entity = 'report_lines' AND record_id = report_lines.id LIMIT 1`);
  return waiting.length > 0;
}
