import {eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {reportLines} from '#/db/schema/records';
import type {RemoteRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {arrivals} from '#/sync/pass/pull/arrivals';
import type {Slice} from '#/sync/pass/pull/slices';
import {knownOf, leaveOutbox} from '#/sync/pass/versions';
import {refuse} from './settlement';

// A report's lines are replaced as a whole: of two versions of it one stands, with all of its lines and no others.

/** Right before they are applied: where this device's version stands, the other's lines go. */
export function refuseRivalLines(tx: Database, slice: Slice, settles: boolean): void {
  // A line that both versions have may have changed by itself, as when two works became one.
  const differing = arrivals(tx, slice).flatMap(({record, here}) =>
    here?.deleted === record.deleted ? [] : record,
  );
  const bills = differing.map(({data}) => ({entity: 'reports', id: data.report_id as string}));
  for (const [i, {version, waits}] of knownOf(tx, bills).entries()) {
    // A restored report that has given way bears the server's revision by now.
    if (version === 0 || (settles && waits)) refuse(tx, differing[i]!);
  }
}

/** Right before the server's version of a report is applied. */
export function dropOwnLines(tx: Database, {id, deleted}: RemoteRecord): void {
  const lines = tx
    .select({id: reportLines.id, deleted_at: reportLines.deleted_at})
    .from(reportLines)
    .where(eq(reportLines.report_id, id))
    .all()
    .map(line => ({...line, entity: 'report_lines' as const}));
  const known = knownOf(tx, lines);
  // Of a restored copy's lines the server's are still to come, as to a new phone.
  const unknown = lines.filter((_, i) => known[i]!.version === 0);
  const ids = unknown.map(line => line.id);
  withoutCapture(tx, () => tx.delete(reportLines).where(isOneOf(reportLines.id, ids)).run());
  leaveOutbox(tx, unknown);
  for (const [i, line] of lines.entries()) {
    const {version, waits} = known[i]!;
    if (version > 0 && waits && line.deleted_at && !deleted) {
      changeRow(tx, reportLines, line.id, {deleted_at: null});
    }
  }
}
