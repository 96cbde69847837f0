/*
 * Describes the records that a crew sends to the owner for a decision: tolerant shapes for what
 * the server answers, and strict ones for what a member sends. The owner's view first turns an
 * unfamiliar kind into 'unknown', and isUnsupportedRequest then tells such requests apart; the
 * member's view turns it into null. Both views share the revision fields, and each of these may be
 * absent, so a request without any of them still parses.
 */
import {z} from 'zod';
import {AnyUuid, CalendarDay, Count, Kopecks, PaidBy, TeamQty, Timestamp} from './values';

/**
 * Unlike kind, an unfamiliar status has no fallback: it fails the whole request in both views.
 */
export const RequestStatus = z.enum(['pending', 'approved', 'applied', 'rejected', 'cancelled']);
export type RequestStatus = z.infer<typeof RequestStatus>;

export const RequestKind = z.enum(['work', 'purchase', 'writeoff']);
export type RequestKind = z.infer<typeof RequestKind>;

/** The longest texts of a request. */
export const TEXT_MAX = {name: 200, unit: 20, label: 240, note: 500} as const;

/**
 * One list behind two checks: isUnsupportedRequest compares an incoming entity with it, and
 * MemberCommand builds its enum from it, for which `as const` has to keep the literal names.
 */
export const KNOWN_RECORD_ENTITIES = ['outputs', 'purchases', 'writeoffs'] as const;

export const UPDATE_APP_TO_APPLY = 'Запись нового вида - обновите приложение, чтобы её принять';

/**
 * OwnerRequestObject tries this shape before RequestItemLine. An item line lacks the required
 * work_type_id, brigade_price and brigade_amount, so it fails here and falls to the other. If all
 * of these became optional, an item could pass as work and lose its price and amount, since
 * z.object strips the keys that it doesn't list.
 */
export const RequestWorkLine = z.object({
  /** The owner's object work. */
  ref: AnyUuid,
  work_type_id: AnyUuid,
  name: z.string(),
  unit: z.string(),
  qty: TeamQty,
  brigade_price: Kopecks.nullable(),
  brigade_amount: Kopecks.nullable(),
  owner_price: Kopecks.nullish(),
  owner_amount: Kopecks.nullish(),
});
export type RequestWorkLine = z.infer<typeof RequestWorkLine>;

export const RequestItemLine = z.object({
  /** The owner's material, if he has it. */
  ref: AnyUuid.nullable(),
  name: z.string().nullable(),
  unit: z.string().nullable(),
  new_material: z.boolean().optional(),
  qty: TeamQty,
  price: Kopecks.min(0),
  amount: Kopecks.min(0),
  given: z.boolean().optional(),
});
export type RequestItemLine = z.infer<typeof RequestItemLine>;

export const RequestMaterial = z.object({
  name: z.string(),
  unit: z.string(),
  qty: TeamQty,
  ref: AnyUuid.nullish(),
});
export type RequestMaterial = z.infer<typeof RequestMaterial>;

export const RequestFile = z.object({id: AnyUuid, mime: z.string(), size: Count});
export type RequestFile = z.infer<typeof RequestFile>;

/** A work that the crew proposes for the owner's price list. */
export const ProposalLine = z.object({
  id: AnyUuid,
  name: z.string(),
  unit: z.string(),
  qty: TeamQty,
  price: Kopecks.nullish(),
  status: z
    .string()
    .transform(status => (status === 'accepted' || status === 'rejected' ? status : 'open')),
  ref: AnyUuid.nullish(),
  reason: z.string().nullish(),
});
export type ProposalLine = z.infer<typeof ProposalLine>;

/** A row of the owner's books that a request or a command has made or changed. */
export const AppliedRecord = z.object({entity: z.string(), id: AnyUuid});
export type AppliedRecord = z.infer<typeof AppliedRecord>;

/** What a line says as the server holds it, but for its quantity. */
export const HeldLineFields = {
  ref: AnyUuid.nullish(),
  name: z.string().nullish(),
  unit: z.string().nullish(),
  price: Kopecks.nullish(),
  amount: Kopecks.nullish(),
};

/**
 * Spread into both views of a request. A reader has to expect undefined in each field, and null
 * too in those marked nullish.
 */
export const RequestRevisionFields = {
  record_id: AnyUuid.nullish(),
  rev: z.int().nullish(),
  report_id: AnyUuid.nullish(),
  owner_rev: Count.optional(),
  owner_edited_at: Timestamp.nullish(),
  after_owner_edit: z.boolean().optional(),
  unaccepted_at: Timestamp.nullish(),
  unaccept_reason: z.string().nullish(),
  unaccept_requested_at: Timestamp.nullish(),
  unaccept_answer: z.enum(['kept', 'undone']).nullish(),
  unaccept_note: z.string().nullish(),
  unaccept_answered_at: Timestamp.nullish(),
  unaccept_phase: z.enum(['requested', 'failed']).nullish(),
  fix_pending: z.boolean().optional(),
  fixed_at: Timestamp.nullish(),
  fix_error: z.string().nullish(),
  fix_failed: z.boolean().optional(),
  materials: z.array(RequestMaterial).optional(),
  record_entity: z.string().nullish(),
  material_terms: z.string().optional(),
  consent: z.boolean().optional(),
};

/**
 * The kinds that can be sent, plus 'unknown', which OwnerRequest puts in by itself. MemberCommand
 * keeps to RequestKind, so a member can't send 'unknown'.
 */
const OwnerKind = z.enum([...RequestKind.options, 'unknown']);

export const OwnerRequestObject = z.object({
  id: AnyUuid,
  member_id: AnyUuid,
  brigade: z.string().nullable(),
  object_id: AnyUuid.nullable(),
  object_name: z.string().nullish(),
  kind: OwnerKind,
  raw_kind: z.string().optional(),
  status: RequestStatus,
  date: z.string().nullable(),
  note: z.string().nullish(),
  customer: z.boolean().default(false),
  total: Kopecks.nullable(),
  files: z.array(RequestFile).default([]),
  paid_by: PaidBy.nullish(),
  created_at: Timestamp,
  decided_at: Timestamp.nullable(),
  decided_via: z.string().nullish(),
  reject_reason: z.string().nullable(),
  applied_at: Timestamp.nullish(),
  applied_record_ids: z.array(AppliedRecord).nullish(),
  lines: z.array(z.union([RequestWorkLine, RequestItemLine])),
  /** What the crew gets by the rates of when it sent the work or it was last accepted, if they have changed. */
  total_before: Kopecks.nullish(),
  /** Grows each time an undone acceptance is accepted again. */
  apply_gen: Count.optional(),
  unaccept_error: z.string().nullish(),
  ...RequestRevisionFields,
  proposals: z.array(ProposalLine).optional(),
});

/** A request of a kind that this version doesn't know stays readable, without its lines. */
export const OwnerRequest = z.preprocess(value => {
  // The value is still unchecked and may be null or no object at all; the optional chaining then
  // gives undefined, and the schema behind reports the fault.
  const kind = (value as {kind?: unknown} | null | undefined)?.kind;
  // A missing or non-text kind goes on unchanged and fails in OwnerRequestObject, so a malformed
  // request isn't passed off as one of a new kind.
  if (typeof kind !== 'string' || OwnerKind.safeParse(kind).success) return value;
  // Lines of an unfamiliar kind may have any shape and would fail the whole request, so lines and
  // materials are emptied. A kind 'rental' comes out as kind 'unknown' with raw_kind 'rental'; the
  // remaining fields must still fit the schema.
  return {...(value as object), kind: 'unknown', raw_kind: kind, lines: [], materials: []};
}, OwnerRequestObject);
export type OwnerRequest = z.infer<typeof OwnerRequest>;

export function isUnsupportedRequest({
  kind,
  record_entity: entity,
}: Pick<OwnerRequest, 'kind' | 'record_entity'>): boolean {
  if (kind === 'unknown') return true;
  // An absent or null entity counts as supported. 'purchases' gives false, and a name outside the
  // list, such as 'rentals', gives true.
  return typeof entity === 'string' && !KNOWN_RECORD_ENTITIES.some(known => known === entity);
}

/**
 * A request of an unfamiliar kind keeps its lines here, because they are read by loose fields that
 * fit works and items alike. Even qty is taken as unknown, so it has to be checked before anyone
 * counts with it.
 */
export const MemberRequest = z.object({
  id: AnyUuid,
  space_id: AnyUuid,
  object_id: AnyUuid.nullable(),
  kind: z
    .string()
    .nullable()
    .transform(kind => RequestKind.safeParse(kind).data ?? null),
  status: RequestStatus,
  saved: z.boolean().optional(),
  date: z.string().nullable(),
  total: Kopecks.nullable(),
  note: z.string().nullish(),
  lines: z.array(z.object({...HeldLineFields, qty: z.unknown().optional()})).default([]),
  created_at: Timestamp.nullish(),
  decided_at: Timestamp.nullable(),
  reject_reason: z.string().nullable(),
  ...RequestRevisionFields,
  proposals: z.array(ProposalLine).optional(),
});
export type MemberRequest = z.infer<typeof MemberRequest>;

/**
 * The 200 here, the 20 of SentUnit and the 500 of the command's note repeat TEXT_MAX by hand.
 * Change both sides together, or a text that one allows is refused by the other.
 */
const SentName = z.string().min(1).max(200);
const SentUnit = z.string().min(1).max(20);
/**
 * Fractions pass, zero doesn't. Only real numbers are taken, while TeamQty also reads decimals
 * written as text.
 */
const SentQty = z.number().positive().max(1_000_000);
/**
 * In kopecks, so the limit is a million rubles; a price of zero is allowed.
 */
const SentPrice = Kopecks.min(0).max(100_000_000);

/**
 * Strict, so a key that isn't listed fails the command instead of being dropped silently. `given`
 * is either true or left out; false is refused.
 */
const SentItem = z.strictObject({
  ref: AnyUuid.nullish(),
  name: SentName.optional(),
  unit: SentUnit.optional(),
  qty: SentQty,
  price: SentPrice.optional(),
  given: z.literal(true).optional(),
});

const SentMaterial = z.strictObject({
  name: SentName,
  unit: SentUnit,
  qty: SentQty,
  ref: AnyUuid.optional(),
});

/**
 * Trimming comes before the length checks: a name of spaces alone becomes empty and fails, and
 * outer spaces don't count towards the 200. SentItem and SentMaterial measure the text as it
 * stands.
 */
const SentProposal = z.strictObject({
  id: AnyUuid,
  name: z.string().trim().pipe(SentName),
  unit: z.string().trim().pipe(SentUnit),
  qty: SentQty,
  price: SentPrice.optional(),
});

/** A crew member's record on its way to the owner. */
export const MemberCommand = z
  .strictObject({
    id: AnyUuid,
    object_id: AnyUuid,
    kind: RequestKind,
    date: CalendarDay,
    items: z.array(SentItem).max(30),
    note: z.string().max(500),
    customer: z.boolean(),
    files: z.array(AnyUuid).max(10),
    paid_by: PaidBy.optional(),
    record_entity: z.enum(KNOWN_RECORD_ENTITIES).optional(),
    record_id: AnyUuid.optional(),
    rev: z.int().min(1).max(100_000).optional(),
    materials: z.array(SentMaterial).max(30).optional(),
    proposals: z.array(SentProposal).max(10).optional(),
  })
  .refine(({items, proposals = []}) => items.length + proposals.length > 0, 'Нет работ');
export type MemberCommand = z.infer<typeof MemberCommand>;
