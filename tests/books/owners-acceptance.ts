/*
 * Writes the rows of an accepted report straight into the team tables: a draft for each output,
 * then the report that refers to them.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {brigadeReports, teamDrafts} from '#/db/schema/team';

/** The owner has accepted the member's report of March: it lists these outputs, and has `lines`. */
export function acceptAsOwner(
  {db, deps}: {db: Database; deps: ServiceDeps},
  report: {report_id: string; object_id: string},
  outputIds: readonly string[],
  lines: readonly object[] = [],
): void {
  const {object_id} = report;
  // Shared by drafts and report, so that both belong to the same account, space and object.
  const crew = {account: 7, space: 'space', object_id};
  for (const local_id of outputIds) {
    // The report below builds the same text from the output's id; change both together, or its
    // `request_ids` match no draft.
    const request = {request_id: `request of ${local_id}`, kind: 'work', body: '{}'};
    db.insert(teamDrafts)
      .values({...stamp(deps), ...crew, ...request, record_entity: 'outputs', local_id, rev: 1})
      .run();
  }
  db.insert(brigadeReports)
    .values({
      ...{...stamp(deps), ...crew, ...report, owner_object_id: object_id},
      ...{period_from: '2026-03-01', period_to: '2026-03-31'},
      request_ids: JSON.stringify(outputIds.map(id => `request of ${id}`)),
      status: 'accepted',
      lines: JSON.stringify(lines),
    })
    .run();
}
