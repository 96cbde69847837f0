/*
 * Zod shapes for the money paid out to crew members, in two views over one common core: the
 * owner's adds whose payout it is and where it was made, the member's adds only the note. Both
 * lists read their rows through readableRows, so a payout that doesn't fit is dropped with a
 * console warning while the others stay. `enabled` reads as false when the server leaves it out.
 */
import {z} from 'zod';
import {readableRows} from './rows';
import {AnyUuid, CalendarDay, Kopecks, Offered, Timestamp} from './values';

/** A hundred million rubles, in kopecks. */
export const MAX_PAYOUT = 100_000_000_00;
export const MAX_PAYOUT_LINES = 50;
/** Of a note, and of the reason for a cancel. */
export const PAYOUT_TEXT_MAX = 300;

export const PayoutStatus = z.enum(['active', 'cancelled']);
export type PayoutStatus = z.infer<typeof PayoutStatus>;

export const PayoutCore = z.object({
  id: AnyUuid,
  space_id: AnyUuid,
  object_id: AnyUuid,
  report_id: AnyUuid.nullable(),
  batch_id: AnyUuid.nullable(),
  amount: Kopecks.positive(),
  pay_date: CalendarDay,
  status: PayoutStatus,
  rev: z.int().positive(),
  created_at: Timestamp,
  updated_at: Timestamp,
  cancelled_at: Timestamp.nullable(),
  cancel_reason: z.string().nullable(),
});

export const OwnerPayout = PayoutCore.extend({
  member_id: AnyUuid,
  brigade: z.string().nullable(),
  note: z.string(),
  /** "lk" is the web cabinet. */
  created_via: z.enum(['phone', 'lk']),
});
export type OwnerPayout = z.infer<typeof OwnerPayout>;

/**
 * An absent note reads as an empty text here, while in the owner's view it makes the row
 * unreadable.
 */
export const MemberPayout = PayoutCore.extend({note: z.string().default('')});
export type MemberPayout = z.infer<typeof MemberPayout>;

export const OwnerPayoutList = z.object({payouts: readableRows(OwnerPayout), enabled: Offered});
export type OwnerPayoutList = z.infer<typeof OwnerPayoutList>;

export const MemberPayoutList = z.object({payouts: readableRows(MemberPayout), enabled: Offered});
