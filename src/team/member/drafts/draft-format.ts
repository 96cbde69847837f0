import {z} from 'zod';
import {storedJson} from '#/db/stored-json';
import type {RequestDraft} from '#/ledger/crews/revisions';
import type {RequestKind, RequestStatus} from '#/server/formats/team/requests';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {AnyUuid, CalendarDay, Count, Kopecks, PaidBy} from '#/server/formats/team/values';

export const REQUEST_LINES_LIMIT = 30;
export const REQUEST_PROPOSALS_LIMIT = 10;
export const REQUEST_FILES_LIMIT = 10;

const Name = z.string().min(1).max(TEXT_MAX.name);
const Unit = z.string().min(1).max(TEXT_MAX.unit);
const Qty = z.number().positive().max(1_000_000);

export const DraftItem = z.object({
  /** The owner's object work or material; null for a material that he doesn't have. */
  ref: AnyUuid.nullable(),
  name: z.string().trim().pipe(Name).optional(),
  unit: z.string().trim().pipe(Unit).optional(),
  /** For the member's own lists; it is never sent. */
  label: z.string().max(TEXT_MAX.label).optional(),
  qty: Qty,
  price: Kopecks.min(0).max(100_000_000).optional(),
  /** Material that the owner handed over. */
  given: z.literal(true).optional(),
});
export type DraftItem = z.infer<typeof DraftItem>;

export const DraftFile = z.object({
  uri: z.string().startsWith('file://'),
  name: z.string().min(1),
  mime: z.enum(['image/jpeg', 'image/png', 'application/pdf']),
  file_id: AnyUuid,
  uploaded: z.boolean(),
});
export type DraftFile = z.infer<typeof DraftFile>;

export const DraftMaterial = z.object({name: Name, unit: Unit, qty: Qty, ref: AnyUuid.optional()});
export type DraftMaterial = z.infer<typeof DraftMaterial>;

export const DraftProposal = z.object({
  /** The member's own object work. */
  id: AnyUuid,
  name: Name,
  unit: Unit,
  qty: Qty,
  price: Kopecks.min(0).optional(),
});
export type DraftProposal = z.infer<typeof DraftProposal>;

const Text = z.string().nullish();

/** What the member's phone knows of a request on the server, beyond its status. */
export const DraftServerMirror = z.object({
  /** The owner's revision that the member's record follows. */
  owner_rev: Count.default(0),
  owner_edited_at: Text,
  after_owner_edit: z.boolean().optional(),
  unaccepted_at: Text,
  unaccept_reason: Text,
  unaccept_requested_at: Text,
  unaccept_answer: z.enum(['kept', 'undone']).nullish(),
  unaccept_note: Text,
  unaccept_phase: z.enum(['requested', 'failed']).nullish(),
  /** When the owner's version took the place of the member's unsent edit. */
  replaced_at: Text,
  material_terms: Text,
  consent: z.boolean().optional(),
  fix_pending: z.literal(true).optional(),
  fix_failed: z.literal(true).optional(),
  fixed_at: z.string().optional(),
  /** Tells a second acceptance, at other prices, from the first. */
  decided_at: z.string().optional(),
  /** The proposed works that the owner has not added to his price list. */
  refused: z
    .array(
      z.object({
        name: z.string(),
        unit: z.string(),
        qty: z.number(),
        price: Kopecks.nullable(),
        reason: z.string().nullable(),
      }),
    )
    .optional(),
  /** What was accepted, at its prices: kept where the member's record says something else. */
  accepted_lines: z
    .array(z.object({name: z.string(), unit: z.string(), qty: z.number(), price: Kopecks}))
    .optional(),
});
export type DraftServerMirror = z.infer<typeof DraftServerMirror>;

export const DraftBody = z
  .object({
    date: CalendarDay,
    items: z.array(DraftItem).max(REQUEST_LINES_LIMIT),
    note: z.string().max(TEXT_MAX.note),
    customer: z.boolean(),
    files: z.array(DraftFile).max(REQUEST_FILES_LIMIT),
    object_name: z.string().max(TEXT_MAX.name),
    space_name: z.string().max(TEXT_MAX.name).optional(),
    /** From the moment a send starts: the request may be on the server. */
    attempted: z.boolean().default(false),
    /** Taken back from the owner: it stays on the phone until it is saved again. */
    held: z.literal(true).optional(),
    paid_by: PaidBy.default('owner'),
    materials: z.array(DraftMaterial).max(REQUEST_LINES_LIMIT).optional(),
    proposals: z.array(DraftProposal).max(REQUEST_PROPOSALS_LIMIT).optional(),
    srv: DraftServerMirror.optional(),
  })
  .refine(({items, proposals = []}) => items.length + proposals.length > 0, 'Нет позиций');
export type DraftBody = z.infer<typeof DraftBody>;
export type DraftBodyInput = z.input<typeof DraftBody>;

export type DraftStatus = RequestStatus | 'draft' | 'cancelling';

export const DRAFT_STATUS_LABEL: Record<DraftStatus, string> = {
  draft: 'ещё не отправлено',
  pending: 'отправлено',
  approved: 'принято',
  applied: 'принято',
  rejected: 'отклонено',
  cancelled: 'отменено',
  cancelling: 'отменяется',
};

/** A request to an owner as it lies on the member's phone. */
export interface Draft extends Omit<RequestDraft, 'kind' | 'status' | 'body'> {
  kind: RequestKind;
  status: DraftStatus;
  body: DraftBody;
}

/** Null for a row whose body is damaged. */
export function readDraft(row: RequestDraft): Draft | null {
  const body = DraftBody.safeParse(storedJson(row.body)).data;
  return body ? ({...row, body} as Draft) : null;
}

export function isEditable({status}: {status: string}): boolean {
  return status === 'draft' || status === 'rejected' || status === 'cancelled';
}

/** A revision of a record in the member's own books, as opposed to a free-standing draft. */
export function isRecordBound({record_id}: Pick<RequestDraft, 'record_id'>): boolean {
  return record_id !== null;
}

export const PDF = 'application/pdf';

function mimeOfFile(uri: string): DraftFile['mime'] {
  if (/\.png$/i.test(uri)) return 'image/png';
  return /\.pdf$/i.test(uri) ? PDF : 'image/jpeg';
}

/** A kept file as a draft names it before it is sent. */
export function draftFile(uri: string, fileId: string): DraftFile {
  const name = uri.slice(uri.lastIndexOf('/') + 1) || 'photo.jpg';
  return {uri, name, mime: mimeOfFile(uri), file_id: fileId, uploaded: false};
}
