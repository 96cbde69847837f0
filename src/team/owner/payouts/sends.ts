/*
 * Sends an owner's locally stored payout changes to the server: new batches first, then edits,
 * then cancellations. The table of phases pairs the condition that makes a row due with the
 * function that sends it, and the check for outgoing work uses the same conditions as the sending
 * itself. Each sender reads its rows, waits for the server, then reads them again before writing,
 * because the owner can change a payout while a request is out. What must survive a lost answer is
 * written to the database before the call.
 */
import type {SQL} from 'drizzle-orm';
import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {teamPayouts} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import type {PayoutEdit} from '#/server/client/team/settlement-calls';
import type {TeamApi} from '#/server/client/team/team-api';
import type {OwnerPayout} from '#/server/formats/team/payouts';
import {ERROR_TEXT_MAX, errorStatus, errorText, outcomeOf} from '#/sync/pass/failures';
import {applyServerRow, EDIT_REFUSED, EDITED_ELSEWHERE, mergePayouts} from './merge';
import type {PayoutRow, PayoutValues} from './payout-rows';
import {
  batchKey,
  editBaseOf,
  editBaseText,
  EDITED_FIELDS,
  findPayout,
  hasPendingEdit,
  insertCash,
  NO_EDIT,
  sameValues,
  updatePayout,
  valuesOf,
} from './payout-rows';
import {ofBatch} from './payouts';

export type SendingApi = Pick<TeamApi, 'createPayouts' | 'editPayout' | 'cancelPayout'>;

interface Sending {
  db: Database;
  api: SendingApi;
  space: string;
  clock: ServiceDeps;
}

const {status, edit_pending} = teamPayouts;

/**
 * Each phase queries its rows only when sendPayouts reaches it, so a row that the first phase
 * moves to 'sent' can still have its pending edit sent in the same run.
 */
const PHASES: [waits: SQL | undefined, send: (run: Sending, row: PayoutRow) => Promise<void>][] = [
  [eq(status, 'queued'), sendBatch],
  [and(eq(status, 'sent'), eq(edit_pending, 1)), sendEdit],
  [eq(status, 'cancel_queued'), sendCancel],
];

/**
 * A row that carries an error is not due, so a refused payout is not sent again until its error is
 * cleared.
 */
const dueIn = (space: string, waits: SQL | undefined) =>
  and(eq(teamPayouts.space, space), isNull(teamPayouts.error), waits);

export function hasOutgoingPayouts(db: Database, space: string): boolean {
  return PHASES.some(([waits]) => hasAny(db, teamPayouts, dueIn(space, waits)));
}

/** A refusal is stored on its rows; any other failure ends the sending. */
export async function sendPayouts(
  db: Database,
  api: SendingApi,
  space: string,
  clock: ServiceDeps,
): Promise<void> {
  const run = {db, api, space, clock};
  for (const [waits, send] of PHASES) {
    const due = dueIn(space, waits);
    // Several of these ids can belong to one request. If three queued rows share batch, date and
    // note and the server refuses them, all three get an error on the first turn, and the second
    // read skips the other two.
    for (const {id} of rowsWhere(db, due)) {
      // The owner goes on while an earlier one is out.
      const [row] = rowsWhere(db, and(eq(teamPayouts.id, id), due));
      if (row) await send(run, row);
    }
  }
}

function rowsWhere(db: Database, condition: SQL | undefined): PayoutRow[] {
  return db.select().from(teamPayouts).where(condition).orderBy(storageOrder(teamPayouts)).all();
}

async function sendBatch({db, api, space, clock}: Sending, first: PayoutRow) {
  const {member_id, batch_id, pay_date, note} = first;
  // A request holds the rows of the batch that share date and note. A cancelled row drops out only
  // if it was never attempted; one that may already have reached the server stays among the lines
  // when the request is repeated.
  const rows = rowsWhere(db, ofBatch(batchKey(first)))
    .filter(row => row.pay_date === pay_date && row.note === note)
    .filter(row => row.status !== 'cancelled' || row.attempted);
  // The mark is stored before the call, so that it survives when the answer is lost.
  immediately(db, tx => {
    for (const row of rows) if (!row.attempted) updatePayout(tx, row.id, {attempted: 1});
  });
  const lines = rows.map(({id, object_id, report_id, amount}) => ({
    id,
    object_id,
    report_id,
    amount,
  }));
  const batch = {member_id, batch_id, pay_date, note: note ?? '', lines};
  const outcome = await outcomeOf(api.createPayouts(space, batch));
  // The lines may include rows that are past 'queued', and a refusal must not be written on those.
  const queued = rows.filter(row => row.status === 'queued');
  if ('answer' in outcome) {
    mergePayouts(db, outcome.answer, clock);
    return;
  }
  const refused = {error: errorText(outcome.refusal), updated_at: clock.now()};
  immediately(db, tx => {
    for (const {id} of queued) {
      // The status is read again because the row may have been changed during the request; if so,
      // the refusal is not put on it.
      if (findPayout(tx, id)?.status === 'queued') updatePayout(tx, id, refused);
    }
  });
}

/** What differs from the version that the edit started from; null when nothing does. */
export function editBody(
  row: PayoutValues & Pick<PayoutRow, 'rev' | 'edit_base'>,
): PayoutEdit | null {
  const base = editBaseOf(row);
  const values = valuesOf(row);
  // With a base of 10000 and a row of 7000 on the same date and note, only the amount goes out
  // beside base_rev. Without a base there is nothing to compare with, so all three fields are
  // sent.
  const changed = base
    ? EDITED_FIELDS.filter(field => values[field] !== valuesOf(base)[field])
    : (['amount', 'pay_date', 'note'] as const);
  if (changed.length === 0) return null;
  const sent = {...values, note: values.note ?? ''};
  return {base_rev: row.rev, ...Object.fromEntries(changed.map(field => [field, sent[field]]))};
}

/** An edit without an answer is repeated first: a later one can start only from a known revision. */
async function sendEdit(run: Sending, row: PayoutRow): Promise<void> {
  const {db, api, space, clock} = run;
  const {id} = row;
  const base = editBaseOf(row);
  // Values posted earlier without an answer take precedence over what the row holds now.
  const posted = base?.posted ?? valuesOf(row);
  const body = editBody({...row, ...posted});
  if (!body) return updatePayout(db, id, NO_EDIT);
  // Storing the posted values before the call is what lets the next run repeat exactly this edit
  // if the answer is lost.
  if (base && !base.posted) updatePayout(db, id, {edit_base: editBaseText(base, posted)});

  const outcome = await outcomeOf(api.editPayout(space, id, body));
  immediately(db, tx => {
    if ('answer' in outcome) takeEdit(tx, posted, outcome.answer, clock.now());
    else refuseEdit(tx, id, posted, outcome.refusal, clock.now());
  });

  const later = findPayout(db, id);
  // This goes on only after a repeat. Say 7000 was posted earlier and the row now says 8000: the
  // first call settles 7000, the second sends 8000. There the posted values equal the row's, so
  // the recursion ends.
  if (!sameValues(posted, row) && later && hasPendingEdit(later)) await sendEdit(run, later);
}

function takeEdit(db: Database, posted: PayoutValues, answer: OwnerPayout, now: string): void {
  const {id, rev} = answer;
  const row = findPayout(db, id);
  // The owner has changed the payout again during the request: his values stay, and the answer
  // becomes the base and revision for the next edit.
  if (row && hasPendingEdit(row) && !sameValues(row, posted)) {
    updatePayout(db, id, {rev, edit_base: editBaseText(answer)});
  } else {
    updatePayout(db, id, NO_EDIT);
    applyServerRow(db, answer, now);
  }
}

function refuseEdit(db: Database, id: string, posted: PayoutValues, refusal: unknown, now: string) {
  const row = findPayout(db, id);
  if (!row || !hasPendingEdit(row)) return;
  const base = editBaseOf(row);
  const ended = {...NO_EDIT, updated_at: now};
  // This is tested before the comparison of values, so a conflict also ends an edit that was made
  // while the request was out.
  if (errorStatus(refusal) === 409) {
    updatePayout(db, id, {...ended, error: EDITED_ELSEWHERE});
  } else if (!sameValues(row, posted)) {
    // The owner has replaced the refused edit meanwhile.
    updatePayout(db, id, {edit_base: base && editBaseText(base)});
  } else {
    // A refused edit falls back to its base: if 10000 was changed to 7000, both insertCash and the
    // row get 10000 again. Without a base the row's own values stay.
    const values = valuesOf(base ?? row);
    const error = `${EDIT_REFUSED}: ${errorText(refusal)}`.slice(0, ERROR_TEXT_MAX);
    insertCash(db, {...row, ...values}, now);
    updatePayout(db, id, {...ended, ...values, error});
  }
}

async function sendCancel({db, api, space, clock}: Sending, {id}: PayoutRow) {
  const outcome = await outcomeOf(api.cancelPayout(space, id));
  const now = clock.now();
  if ('answer' in outcome) {
    immediately(db, tx => applyServerRow(tx, outcome.answer, now));
  } else if (errorStatus(outcome.refusal) === 404) {
    updatePayout(db, id, {status: 'cancelled', error: null, updated_at: now});
  } else {
    // The status stays 'cancel_queued', but the error keeps the row out of later runs.
    updatePayout(db, id, {error: errorText(outcome.refusal), updated_at: now});
  }
}
