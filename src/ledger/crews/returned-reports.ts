import type {Database} from '#/db/database';
import {brigadeReports} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';

/** What to say of the reports that the owner of a crew's object has given back, by report: it is their last word. */
export function returnedReports(db: Database): ReadonlyMap<string, string> {
  const {report_id, status, return_reason} = brigadeReports;
  const sent = db
    .select({report_id, status, return_reason})
    .from(brigadeReports)
    .orderBy(storageOrder(brigadeReports))
    .all();
  const last = new Map(sent.map(one => [one.report_id, one]));
  return new Map(
    [...last.values()].flatMap(({report_id: id, status: now, return_reason: reason}) =>
      now === 'returned' ? [[id, `заказчик вернул${reason ? `: ${reason}` : ''}`]] : [],
    ),
  );
}
