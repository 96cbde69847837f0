/*
 * Works out what the owner owes a crew for a request and keeps the labour part in `brigadeLabor`,
 * one row per request. `saveLabor` and `dropLabor` write and remove that row. `backfillLabor` goes
 * through the applied requests on the server once per database and saves labour where the work is
 * booked but has no row. A flag in `teamState` ends that for good.
 */
import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {outputs} from '#/db/schema/ledger';
import {brigadeLabor, teamState} from '#/db/schema/team';
import type {Money} from '#/domain';
import {sumKopecks} from '#/domain';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {sentLength} from '#/server/formats/team/rows';
import {writeTeamState} from '#/sync/capture/state';
import {isRepaid, workLines} from './request-terms';

const PAGE = 100;
const LAST_OFFSET = 10_000;

/** What the owner owes the crew for the work. */
function requestLabor(request: OwnerRequest): Money {
  if (request.kind !== 'work') return 0;
  return sumKopecks(workLines(request).map(line => line.brigade_amount ?? 0));
}

/** The part of a request that its crew bills. */
export function crewsShare(request: OwnerRequest): Money {
  // A purchase counts with its total only if it is to be repaid; for the other kinds the labour is
  // the share, which is 0 unless the request is work.
  if (request.kind !== 'purchase') return requestLabor(request);
  return isRepaid(request) ? (request.total ?? 0) : 0;
}

/** Says whether there was any to save. */
export function saveLabor(db: Database, request: OwnerRequest, created_at: string): boolean {
  const {id: request_id, member_id, object_id, date: labor_date} = request;
  const labor = requestLabor(request);
  if (labor <= 0 || !object_id || !labor_date) return false;
  const owed = {object_id, labor_date, labor};
  // Saving again replaces the object, date and amount, while the member and the first `created_at`
  // stay.
  db.insert(brigadeLabor)
    .values({request_id, member_id, created_at, ...owed})
    .onConflictDoUpdate({target: brigadeLabor.request_id, set: owed})
    .run();
  return true;
}

export function dropLabor(db: Database, requestId: string): void {
  db.delete(brigadeLabor).where(eq(brigadeLabor.request_id, requestId)).run();
}

function laborFilled(db: Database): boolean {
  return hasAny(db, teamState, and(eq(teamState.id, 1), eq(teamState.labor_filled, 1)));
}

/** Once for a database: labour for accepted work that stands in the books without it. */
export async function backfillLabor(
  db: Database,
  api: Pick<TeamApi, 'requests'>,
  space: string,
  now: () => string,
): Promise<number> {
  if (laborFilled(db)) return 0;
  let written = 0;
  for (let offset = 0; offset <= LAST_OFFSET; offset += PAGE) {
    const page = await api.requests(space, {status: 'applied', limit: PAGE, offset});
    // The page is fetched before the transaction opens, so no write is held open while waiting for
    // the network.
    db.transaction(tx => {
      for (const request of page) {
        if (lacksLabor(tx, request) && saveLabor(tx, request, now())) written++;
      }
    });
    // A page with fewer than 100 sent rows is the last one.
    if (sentLength(page) < PAGE) break;
  }
  // Set only after the loop, so a failed fetch leaves the flag unset and the next call starts
  // over; pages already saved are then skipped by `lacksLabor`.
  writeTeamState(db, {labor_filled: 1});
  return written;
}

/**
 * One output of the request found in this database is enough to count as booked. Without any,
 * nothing is saved, so no debt appears for work that these books don't hold.
 */
function lacksLabor(db: Database, {id, applied_record_ids: records}: OwnerRequest): boolean {
  const made = (records ?? []).flatMap(record => (record.entity === 'outputs' ? record.id : []));
  return (
    hasAny(db, outputs, isOneOf(outputs.id, made)) &&
    !hasAny(db, brigadeLabor, eq(brigadeLabor.request_id, id))
  );
}
