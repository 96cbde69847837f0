import {and, eq, ne, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {outputs} from '#/db/schema/ledger';
import {brigadeLabor, teamApplied} from '#/db/schema/team';
import {descendants} from '#/ledger/trash/versions';
import {recordOrigins, recordRefs} from './origins';

// What a crew has coming costs the object and the day on which its work stands, wherever the crew had recorded it.

/** A new version on the same object is as old as the one before it, so that most edits need no closer look. */
const MAY_STAND_ELSEWHERE = sql`exists (
  select 1 from json_each(${teamApplied.records}) made join outputs old on old.id = made.value ->> 'id'
  where old.deleted_at is not null and not exists (
    select 1 from outputs now
    where now.object_id = ${brigadeLabor.object_id} and now.work_date = ${brigadeLabor.labor_date}
      and now.created_at = old.created_at and now.deleted_at is null))`;

/** After an edit of the work on this device. */
export function takeLaborAlong(tx: Database, outputId: string): void {
  const request = recordOrigins(tx, [outputId]).get(outputId)?.request_id;
  if (request) placeLabor(tx, request, outputId);
}

/** After the edits of other devices have come, or the labour itself once more from the server. */
export function placeAllLabor(db: Database): void {
  const {request_id, records} = teamApplied;
  const edited = db
    .select({request_id, records})
    .from(brigadeLabor)
    .innerJoin(teamApplied, eq(request_id, brigadeLabor.request_id))
    .where(MAY_STAND_ELSEWHERE)
    .all();
  for (const row of edited) {
    const made = recordRefs(row.records).flatMap(({entity, id}) =>
      entity === 'outputs' ? id : [],
    );
    const versions = descendants(db, 'output', made);
    // The crew is paid for work that the owner has deleted, too.
    const last = versions.find(({deleted_at}) => deleted_at === null) ?? versions.at(-1);
    if (last) placeLabor(db, row.request_id, last.id);
  }
}

function placeLabor(db: Database, requestId: string, outputId: string): void {
  const {request_id, object_id, labor_date} = brigadeLabor;
  const work = findRow(db, outputs, outputId);
  if (!work) return;
  const isElsewhere = or(ne(object_id, work.object_id), ne(labor_date, work.work_date));
  db.update(brigadeLabor)
    .set({object_id: work.object_id, labor_date: work.work_date})
    .where(and(eq(request_id, requestId), isElsewhere))
    .run();
}
