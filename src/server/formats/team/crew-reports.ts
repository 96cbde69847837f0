/*
 * Reads the reports that crews submit for a period, as the member and the owner see them, and the
 * settlement between the two. The owner's report extends the member's, so a change to the member's
 * fields reaches both. Loose objects keep fields unknown to the schema, while plain ones drop
 * them.
 */
import {z} from 'zod';
import {HeldLineFields} from './requests';
import {readableRows} from './rows';
import {AnyUuid, Kopecks, PaidBy, Timestamp} from './values';

export const ReportStatus = z.enum(['submitted', 'accepted', 'returned', 'withdrawn']);
/**
 * A status outside these four fails the whole report; the status of a single line is free text.
 */
export type ReportStatus = z.infer<typeof ReportStatus>;

/** One request in a crew's report. */
export const MemberReportLine = z.looseObject({
  request_id: AnyUuid,
  kind: z.string(),
  status: z.string(),
  date: z.string().nullable(),
  record_id: AnyUuid.nullish(),
  paid_by: PaidBy.nullish(),
  customer: z.boolean().optional(),
  counted: z.boolean(),
  total: Kopecks,
  lines: z.array(z.object({...HeldLineFields, qty: z.union([z.number(), z.string()])})),
});
export type MemberReportLine = z.infer<typeof MemberReportLine>;

/**
 * An absent `unpriced` reads as 0. `accepted_at` may be null but not absent, unlike `decided_at`,
 * which may be either.
 */
export const MemberReport = z.looseObject({
  id: AnyUuid,
  space_id: AnyUuid,
  object_id: AnyUuid,
  object_name: z.string().nullish(),
  period_from: z.string(),
  period_to: z.string(),
  status: ReportStatus,
  works_total: Kopecks,
  materials_total: Kopecks,
  total: Kopecks,
  /** Work lines for which the crew has no rate. */
  unpriced: z.int().default(0),
  note: z.string().nullish(),
  requests: z.array(AnyUuid),
  lines: z.array(MemberReportLine),
  submitted_at: Timestamp,
  decided_at: Timestamp.nullish(),
  accepted_at: Timestamp.nullable(),
  return_reason: z.string().nullable(),
  withdrawn_at: Timestamp.nullish(),
});
export type MemberReport = z.infer<typeof MemberReport>;

export const OwnerReport = MemberReport.extend({
  member_id: AnyUuid,
  brigade: z.string().nullable(),
  decided_via: z.string().nullish(),
  /** As of a request. */
  total_before: Kopecks.nullish(),
});
export type OwnerReport = z.infer<typeof OwnerReport>;

/**
 * A debt may fall below zero: with 1 accepted and 2 paid out it is -1. It is read as sent, not
 * worked out here.
 */
const CrewAccount = z.object({
  member_id: AnyUuid,
  brigade: z.string().nullable(),
  /** Waits for acceptance, and is no debt yet. */
  potential: Kopecks,
  accepted: Kopecks,
  payouts: Kopecks,
  debt: Kopecks,
});

/**
 * Spreading the shape into a loose object lets a row keep extra fields; a member's account drops
 * them, object_id included.
 */
export const Settlement = z.object({
  rows: readableRows(
    z.looseObject({...CrewAccount.shape, object_id: AnyUuid, object_name: z.string().nullable()}),
  ),
  members: readableRows(CrewAccount),
  payouts_enabled: z.boolean().optional(),
});
export type Settlement = z.infer<typeof Settlement>;
