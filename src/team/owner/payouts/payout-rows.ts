/*
 * Holds the part of a payout that an edit can change, and the steps that the sending, editing and
 * listing code share. Two versions are compared, and the base of an edit is stored, through the
 * same normal form, so an empty note and a null one never count as a difference. The owner's
 * expense is built from the payout itself, under an id that the payout carries.
 */
import {z} from 'zod';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {teamPayouts} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import {writePayoutCash} from '#/ledger/money/payout-cash';
import {uuid5} from '#/sync/name-ids';

export type PayoutRow = typeof teamPayouts.$inferSelect;

const PayoutValues = z.object({
  amount: z.number(),
  pay_date: z.string(),
  note: z.string().nullable(),
  object_id: z.string(),
  report_id: z.string().nullable(),
});

/** All that an edit can change. */
export type PayoutValues = z.infer<typeof PayoutValues>;

/**
 * Taken from the schema, so a field added there joins the comparison in sameValues.
 */
export const EDITED_FIELDS = PayoutValues.keyof().options;

/** `posted` is an edit that has gone out and has had no answer: the server may hold either version. */
const EditBase = PayoutValues.extend({posted: PayoutValues.optional()});

/**
 * Clears the flag and the base together, so that no base outlives its edit.
 */
export const NO_EDIT = {edit_pending: 0, edit_base: null};

export function valuesOf(payout: PayoutValues): PayoutValues {
  const {amount, pay_date, note, object_id, report_id} = payout;
  return {amount, pay_date, note: note || null, object_id, report_id};
}

export function sameValues(one: PayoutValues, other: PayoutValues): boolean {
  const [a, b] = [valuesOf(one), valuesOf(other)];
  return EDITED_FIELDS.every(field => a[field] === b[field]);
}

/**
 * A value that does not fit the schema gives null, the same as no base at all: safeParse does not
 * throw.
 */
export function editBaseOf(row: Pick<PayoutRow, 'edit_base'>): z.infer<typeof EditBase> | null {
  return EditBase.safeParse(storedJson(row.edit_base)).data ?? null;
}

/**
 * Without `posted` the key is left out, since JSON.stringify skips undefined.
 */
export function editBaseText(base: PayoutValues, posted?: PayoutValues): string {
  return JSON.stringify({...valuesOf(base), posted});
}

export function hasPendingEdit({status, edit_pending}: PayoutRow): boolean {
  return status === 'sent' && edit_pending === 1;
}

/** Neither cancelled nor on its way to that. */
export function isStanding({status}: Pick<PayoutRow, 'status'>): boolean {
  return status === 'queued' || status === 'sent';
}

/**
 * A payout without a batch is a batch of one, under its own id.
 */
export function batchKey({batch_id, id}: PayoutRow): string {
  return batch_id ?? id;
}

export function findPayout(db: Database, id: string): PayoutRow | undefined {
  return findRow(db, teamPayouts, id);
}

export function updatePayout(db: Database, id: string, values: Partial<PayoutRow>): void {
  changeRow(db, teamPayouts, id, values);
}

/**
 * The same space and payout give the same id on another device too, so both write one expense and
 * not two.
 */
export function payoutCashId(space: string, payoutId: string): string {
  return uuid5(space, `payout-cash:${payoutId}`);
}

/** Writes the owner's expense for a payout, or rewrites it. */
export function insertCash(
  db: Database,
  payout: PayoutValues & Pick<PayoutRow, 'cash_op_id' | 'brigade'>,
  now: string,
): void {
  const {cash_op_id: id, brigade, amount, pay_date: op_date, object_id} = payout;
  const crew = brigade ? `Бригада «${brigade}»` : 'Бригада';
  const note = [crew, payout.note?.trim()].filter(Boolean).join(': ');
  const expense = {kind: 'out', category: 'brigade_payout', report_id: null} as const;
  writePayoutCash(db, {...expense, id, amount, op_date, object_id, note}, now);
}
