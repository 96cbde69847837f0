/*
 * Enters, edits, cancels and lists the owner's payouts on the phone, and keeps the matching
 * expense in step by writing both inside one `immediately` call. Nothing here talks to the server:
 * a change leaves its mark in `status`, `edit_pending` and `edit_base` for the sending pass. What
 * a change may do depends on whether the row was ever attempted, because from then on the server
 * may know of it. Input is checked before the first write, so a refused entry leaves no trace.
 */
import {and, asc, desc, eq, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {teamPayouts} from '#/db/schema/team';
import type {AcceptedReport, Money, PayoutLine, UnbilledWork} from '#/domain';
import {allocatePayout, isIsoDate} from '#/domain';
import {deletePayoutCash} from '#/ledger/money/payout-cash';
import {MAX_PAYOUT, MAX_PAYOUT_LINES, PAYOUT_TEXT_MAX} from '#/server/formats/team/payouts';
import type {PayoutRow, PayoutValues} from './payout-rows';
import {
  editBaseText,
  findPayout,
  insertCash,
  isStanding,
  NO_EDIT,
  payoutCashId,
  updatePayout,
  valuesOf,
} from './payout-rows';

/** What the owner pays one crew at one time. */
export interface PayoutEntry {
  space: string;
  member_id: string;
  brigade: string | null;
  pay_date: string;
  note?: string | null;
  /**
   * Lines of zero or less are dropped, but at least one must remain.
   */
  lines: readonly PayoutLine[];
}

/** `crews` are all that one person has been. */
export function planPayout(
  db: Database,
  crews: readonly string[],
  amount: Money,
  reports: readonly AcceptedReport[],
  advanceObject?: string | null,
  unbilled?: readonly UnbilledWork[],
): PayoutLine[] {
  // What was paid before is read afresh, so the plan takes in payouts that are still queued.
  const paid = paidLines(db, crews);
  return allocatePayout(amount, reports, paid, advanceObject || undefined, unbilled);
}

/** Books each line as a payout of its own, to be sent by the next pass; gives the id of their batch. */
export function queuePayout(db: Database, entry: PayoutEntry, clock: ServiceDeps): string {
  const {space, member_id, brigade, pay_date} = entry;
  assertDate(pay_date);
  const lines = countedLines(entry.lines);
  const batch_id = clock.newId();
  const now = clock.now();
  const shared = {space, member_id, brigade, batch_id, pay_date, note: shortText(entry.note)};
  immediately(db, tx => {
    for (const {object_id, report_id, amount} of lines) {
      const id = clock.newId();
      // Derived from the payout's id, so the expense can be found again without a search.
      const cash_op_id = payoutCashId(space, id);
      const row = {...shared, id, object_id, report_id, amount, cash_op_id};
      insertCash(tx, row, now);
      tx.insert(teamPayouts)
        .values({...row, status: 'queued', via: 'phone', created_at: now, updated_at: now})
        .run();
    }
  });
  return batch_id;
}

/**
 * The order matters: empty lines go first, so they neither count towards the limit nor fail the
 * check of the amount.
 */
function countedLines(given: readonly PayoutLine[]): PayoutLine[] {
  const lines = given.filter(line => line.amount > 0);
  if (lines.length === 0) throw new DomainError('Сумма выплаты должна быть больше нуля');
  if (lines.length > MAX_PAYOUT_LINES) {
    throw new DomainError(
      `Сумма раскладывается больше чем на ${MAX_PAYOUT_LINES} отчётов и объектов (${lines.length}) - внесите выплату частями`,
    );
  }
  for (const {amount} of lines) assertAmount(amount);
  return lines;
}

/** A queued payout that has gone out may be on the server with its old values. */
export function isEditable({status, attempted}: Pick<PayoutRow, 'status' | 'attempted'>): boolean {
  return status === 'sent' || (status === 'queued' && attempted === 0);
}

export const ALREADY_CANCELLED = 'Выплата отменена - внесите новую';

export function editPayout(db: Database, id: string, edit: PayoutValues, clock: ServiceDeps): void {
  const row = requirePayout(db, id);
  if (!isStanding(row)) throw new DomainError(ALREADY_CANCELLED);
  if (!isEditable(row)) {
    throw new DomainError('Выплата ещё отправляется - изменить можно после ответа сервера');
  }
  assertAmount(edit.amount);
  assertDate(edit.pay_date);
  const values = valuesOf({...edit, note: shortText(edit.note)});
  // A further edit keeps the first base. Sent at 100 ₽ and edited to 70 ₽, then to 80 ₽, the row
  // still has 100 ₽ as its base, which is what the edit is measured against.
  const edit_base = row.edit_pending ? row.edit_base : editBaseText(row);
  // A queued row was never attempted, so it takes the new values as its own and has no edit to
  // send.
  const waiting = row.status === 'sent' ? {edit_pending: 1, edit_base} : NO_EDIT;
  const now = clock.now();
  immediately(db, tx => {
    // The row keeps its `cash_op_id`, so this rewrites the old expense and adds no second one.
    insertCash(tx, {...row, ...values}, now);
    updatePayout(tx, id, {...values, ...waiting, error: null, updated_at: now});
  });
}

export function cancelPayout(db: Database, id: string, clock: ServiceDeps): void {
  const row = requirePayout(db, id);
  // A second cancel does nothing, so a caller can go through a whole batch without looking at each
  // status.
  if (!isStanding(row)) return;
  // After an attempt the server may have the payout even without an answer, so the cancel has to
  // be sent as well.
  const status = row.status === 'queued' && !row.attempted ? 'cancelled' : 'cancel_queued';
  const now = clock.now();
  immediately(db, tx => {
    // The expense goes at once, even while the cancel still waits to be sent, and so does a
    // pending edit.
    deletePayoutCash(tx, row.cash_op_id, now);
    updatePayout(tx, id, {...NO_EDIT, status, error: null, updated_at: now});
  });
}

/** `key` is the id of a batch or of one payout. */
export const ofBatch = (key: string) => or(eq(teamPayouts.batch_id, key), eq(teamPayouts.id, key));

/**
 * The status stays as it is: without the error, the next pass takes the rows up again.
 */
export function retryPayout(db: Database, key: string): void {
  db.update(teamPayouts).set({error: null}).where(ofBatch(key)).run();
}

/** By ids, which hold the time of entry: `created_at` is that of the arrival on another device. */
export function listPayouts(
  db: Database,
  {member, object, batch}: {member?: string; object?: string; batch?: string} = {},
): PayoutRow[] {
  const {id, batch_id, member_id, object_id, pay_date} = teamPayouts;
  // Undefined conditions fall away, so without a filter all payouts are listed. The coalesce in
  // the order follows batchKey and keeps the parts of a batch together: later days first, then
  // later batches, and inside a batch the order of entry.
  return db
    .select()
    .from(teamPayouts)
    .where(
      and(
        member ? eq(member_id, member) : undefined,
        object ? eq(object_id, object) : undefined,
        batch ? ofBatch(batch) : undefined,
      ),
    )
    .orderBy(desc(pay_date), desc(sql`coalesce(${batch_id}, ${id})`), asc(id))
    .all();
}

/**
 * Payouts on their way to being cancelled no longer count. A crew named twice would have its
 * payouts counted twice.
 */
export function paidLines(db: Database, crews: readonly string[]): PayoutLine[] {
  return crews
    .flatMap(member => listPayouts(db, {member}))
    .filter(isStanding)
    .map(({object_id, report_id, amount}) => ({object_id, report_id, amount}));
}

function requirePayout(db: Database, id: string): PayoutRow {
  const row = findPayout(db, id);
  if (!row) throw new DomainError('Выплата не найдена');
  return row;
}

function assertDate(date: string): void {
  if (!isIsoDate(date)) throw new DomainError('Некорректная дата выплаты');
}

function assertAmount(amount: number): void {
  // Whole kopecks only; the integer check also turns away NaN and infinity.
  if (!Number.isInteger(amount) || amount <= 0 || amount > MAX_PAYOUT) {
    throw new DomainError('Проверьте сумму выплаты');
  }
}

function shortText(text: string | null | undefined): string | null {
  // Trimmed before the cut, so that leading spaces use up none of the length, and a blank text
  // becomes null.
  return text?.trim().slice(0, PAYOUT_TEXT_MAX) || null;
}
