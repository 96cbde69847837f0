/*
 * Describes materials that pass between an owner and a crew, in either direction, and the account
 * of what became of them. One core holds what both sides see of a handover; the owner's view adds
 * the crew, the source and how it was decided. A line's quantity must be above zero, while the
 * figures of the account may be zero or negative.
 */
import {z} from 'zod';
import {readableRows} from './rows';
import {AnyUuid, Count, Decimal, Offered, TeamQty, Timestamp} from './values';

/** Of a give, and of a crew's return. */
export const HANDOVER_LINES_MAX = 30;

export const HandoverKind = z.enum(['give', 'return']);
export type HandoverKind = z.infer<typeof HandoverKind>;

const OwnersMaterial = z.object({
  material_id: AnyUuid,
  name: z.string().nullish(),
  unit: z.string().nullish(),
});

export const HandoverLine = OwnersMaterial.extend({
  qty: TeamQty,
  part: z.enum(['own', 'customer']).optional(),
});
export type HandoverLine = z.infer<typeof HandoverLine>;

/**
 * The kind is a closed choice, but the status is plain text, so an unfamiliar status doesn't make
 * a handover unreadable.
 */
export const HandoverCore = z.object({
  id: AnyUuid,
  space_id: AnyUuid,
  object_id: AnyUuid,
  kind: HandoverKind,
  /** A give is "sent", "received" or "cancelled"; a return "sent", "accepted" or "rejected". */
  status: z.string(),
  rev: Count,
  lines: z.array(HandoverLine),
  note: z.string().nullish(),
  member_note: z.string().nullish(),
  reject_reason: z.string().nullish(),
  created_at: Timestamp,
  updated_at: Timestamp.nullish(),
  received_at: Timestamp.nullish(),
  decided_at: Timestamp.nullish(),
});

export const OwnerHandover = HandoverCore.extend({
  member_id: AnyUuid,
  brigade: z.string().nullish(),
  /** Null for the warehouse. */
  source_object_id: AnyUuid.nullish(),
  created_via: z.string().optional(),
  decided_via: z.string().nullish(),
  disputed_at: Timestamp.nullish(),
});
export type OwnerHandover = z.infer<typeof OwnerHandover>;

/**
 * The core itself, not a copy. Being a plain object, it drops the owner's extra fields if they are
 * sent.
 */
export const MemberHandover = HandoverCore;
export type MemberHandover = z.infer<typeof MemberHandover>;

export const OwnerHandoverList = z.object({
  handovers: readableRows(OwnerHandover),
  enabled: Offered,
});
export type OwnerHandoverList = z.infer<typeof OwnerHandoverList>;

export const MemberHandoverList = z.object({
  handovers: readableRows(MemberHandover),
  enabled: Offered,
});

/** What became of one material that the owner gave a crew on an object. */
export const GivenRow = OwnersMaterial.extend({
  object_id: AnyUuid,
  in_transit: Decimal,
  received: Decimal,
  written_pending: Decimal,
  written_accepted: Decimal,
  returned_pending: Decimal,
  returned: Decimal,
  balance: Decimal,
});
/**
 * Figures may arrive as text and are numbers after parsing: '-3' becomes -3 and '0.000' becomes 0.
 */
export type GivenRow = z.infer<typeof GivenRow>;

export const GivenList = z.object({enabled: Offered, rows: readableRows(GivenRow)});
