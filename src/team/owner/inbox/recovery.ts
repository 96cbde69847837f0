import type {SQL} from 'drizzle-orm';
import {and, eq, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {teamApplied, teamInbox} from '#/db/schema/team';
import {hasOpenUndo} from '#/ledger/crews/chips';
import type {RecordRef} from '#/ledger/crews/origins';
import {givenRowsOf} from '#/ledger/crews/reserve';
import {isAccepted} from '#/ledger/crews/revisions';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {errorText} from '#/sync/pass/failures';
import type {ApplyContext} from '#/team/owner/apply/application';
import {applyRequestLocally} from '#/team/owner/apply/application';
import {givenFromRecords, hasGivenLines, journalGiven} from '#/team/owner/apply/given-rows';
import {findRecords, idsOf, undoneIds} from '#/team/owner/apply/id-budget';
import {appliedGen, appliedRecords, journalRequest} from '#/team/owner/apply/journal';
import {learnChoices} from '#/team/owner/apply/known-choices';
import {saveLabor} from '#/team/owner/apply/labor';
import {isLost, isOnItsWay, isUndoOnItsWay} from '#/team/owner/apply/lost-records';
import {forgetOutcome, isSwept, markSwept, rememberLost} from '#/team/owner/apply/outcomes';
import {nextOf, presentOf, undoneGens} from '#/team/owner/apply/request-terms';
import {serial} from '#/team/owner/apply/serial';
import {standingRecords} from '#/team/owner/apply/standing-records';
import {carryOutDecision} from './add-lying';
import {decisionOn} from './noted-decisions';
import {enterInstead} from './own-record';
import {takeBack} from './reversal';
import {viewsWhere} from './stored-requests';

// The journal is in no copy and on no server. After a restore or on a new phone the books hold what
// the copy and the sync have brought, and only the server's requests say what of it still counts.

const {view} = teamInbox;

const JOURNALED_GEN = sql`(select ${teamApplied.gen} from ${teamApplied}
  where ${teamApplied.request_id} = ${teamInbox.request_id})`;

/** `undoneGens`, read by the database. */
const UNDONE_GENS = sql`case when json_valid(${view}) then coalesce(${view} ->> 'apply_gen', 0)
  + (${teamInbox.status} not in ('approved', 'applied') and ${view} ->> 'unaccepted_at' is not null)
  end`;

const LACKS_JOURNAL = and(eq(teamInbox.status, 'applied'), sql`${JOURNALED_GEN} is null`);

const IS_OUT_OF_STEP = or(LACKS_JOURNAL, sql`coalesce(${JOURNALED_GEN}, 0) < ${UNDONE_GENS}`);

/** So long after a request is accepted again a push may bring what an undone acceptance had made. */
const WATCH_MS = 86_400_000;

function wasLatelyAcceptedAgain(now: string): SQL {
  const since = new Date(Date.parse(now) - WATCH_MS).toISOString();
  return sql`case when ${UNDONE_GENS} > 0 then ${view} ->> 'decided_at' > ${since} end`;
}

/**
 * Takes out what is left of acceptances that were undone without these books, and journals those
 * that stand, so that their records are followed from now on. Only for books that have the server's rows.
 */
export async function recoverJournal(db: Database, deps: ServiceDeps): Promise<void> {
  const found = viewsWhere(db, or(IS_OUT_OF_STEP, wasLatelyAcceptedAgain(deps.now())));
  for (const request of inOrderOfBooking(found)) {
    await serial(() => {
      sweepUndone(db, request, deps);
      if (request.status === 'applied') journalAgain(db, request, deps);
    }).catch((error: unknown) => console.warn('team journal', errorText(error)));
  }
}

/**
 * Enters once more what was accepted after the copy and never pushed; only for books that have the
 * server's rows. It stays unreported, so that it is tested against the server. What fails waits
 * for the owner like any acceptance that is not in the books.
 */
export async function bookLostRequests(db: Database, context: ApplyContext): Promise<void> {
  for (const request of inOrderOfBooking(viewsWhere(db, LACKS_JOURNAL))) {
    if (request.unaccept_phase === 'requested' || !isLost(db, request)) continue;
    if (isOnItsWay(db, request, context.now())) continue;
    await applyRequestLocally(db, request, context).then(
      () => forgetOutcome(request.id),
      (error: unknown) => rememberLost(request.id, error),
    );
  }
}

/** The feed has the last changed first, but a write-off takes its stock and cost from what came before it. */
function inOrderOfBooking(feed: readonly OwnerRequest[]): OwnerRequest[] {
  const bookedAt = ({applied_at, created_at}: OwnerRequest) => Date.parse(applied_at ?? created_at);
  return [...feed].reverse().sort((a, b) => bookedAt(a) - bookedAt(b));
}

/** The row stays unreported, so that it is tested against the server. */
export function recoverJournalRow(
  db: Database,
  request: OwnerRequest,
  deps: ServiceDeps,
): Promise<void> {
  return serial(() => journalAgain(db, request, deps));
}

/** An undone generation never counts again, so it does no harm when the request is old. */
function sweepUndone(db: Database, request: OwnerRequest, deps: ServiceDeps): void {
  const undone = undoneGens(request);
  const next = {id: request.id, gen: undone};
  const gen = appliedGen(db, request.id);
  if (undone === 0) return;
  if (gen !== null && gen < undone) {
    const records = appliedRecords(db, request.id) ?? [];
    const stands = standingRecords(db, records, next).length > 0;
    if (stands && isUndoOnItsWay(request, deps.now())) return;
    immediately(db, tx => takeBack(tx, next, records, deps));
  } else if (isAccepted(request) || !isSwept(request.id, undone)) {
    immediately(db, tx => takeBack(tx, next, findRecords(tx, undoneIds(request)), deps));
    markSwept(request.id, undone);
  }
}

function journalAgain(db: Database, request: OwnerRequest, deps: ServiceDeps): void {
  if (appliedGen(db, request.id) !== null || isLost(db, request)) return;
  const records = recordsOnceMade(db, request);
  if (records.length === 0 && request.status !== 'applied') return;
  immediately(db, tx => {
    const now = deps.now();
    journalRequest(tx, request, records, now);
    learnChoices(tx, request, records, deps);
    if (!isInBooks(tx, request, records)) return;
    saveLabor(tx, request, now);
    useUpGiven(tx, request, records, now);
  });
  if (request.status === 'applied') forgetOutcome(request.id);
  // He has decided about it here, and another device was quicker to enter it. With `parts` that is carried out.
  const decision = decisionOn(db, request.id);
  const isOpen = Object.keys(decision).length > 0 && !decision.parts;
  if (!isOpen || !isInBooks(db, request, records)) return;
  immediately(db, tx => enterInstead(tx, request, () => records, deps));
  carryOutDecision(db, request, records, deps);
}

function recordsOnceMade(db: Database, request: OwnerRequest): RecordRef[] {
  if (request.applied_record_ids?.length) return request.applied_record_ids;
  return findRecords(db, idsOf(presentOf(request)));
}

/** Deleted rows count, since labour outlasts the owner's deletion; not where an undo may have deleted them. */
function isInBooks(db: Database, request: OwnerRequest, records: readonly RecordRef[]): boolean {
  if (hasOpenUndo(request)) {
    return standingRecords(db, records, nextOf(request)).length > 0;
  }
  const ids = records.map(({id}) => id);
  return findRecords(db, ids).length > 0;
}

/** Whatever the crew holds by now: the gives that it came from may be rebuilt only later. */
function useUpGiven(
  db: Database,
  request: OwnerRequest,
  records: readonly RecordRef[],
  now: string,
): void {
  const {id, object_id} = request;
  if (!object_id || !hasGivenLines(request) || givenRowsOf(db, id, 'writeoff').length > 0) return;
  journalGiven(db, {...request, object_id}, givenFromRecords(db, request, records), now);
}
