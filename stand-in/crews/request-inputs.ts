/*
 * Turns what clients send into checked values: paging numbers, days, and the fields of the owner's
 * steps on a request or report. Edit takes its content fields from MemberCommand, so an owner's
 * correction obeys the same field rules as the member's record.
 */
import {z} from 'zod';
import {isIsoDate} from '#/domain';
import {MemberCommand} from '#/server/formats/team/requests';
import {AnyUuid, Count} from '#/server/formats/team/values';
import {CrewPrice} from './rates';

export const Paging = z.object({
  limit: z.coerce.number().int().min(1).max(1000).default(100),
  offset: z.coerce.number().int().min(0).default(0),
});

/** Of the lists of reports, payouts and handovers. */
export const LongPaging = Paging.extend({limit: Paging.shape.limit.unwrap().default(500)});

export const Day = z.string().refine(isIsoDate, 'Некорректная дата');

/**
 * Trimming comes before the check, so a reason made of spaces is refused too.
 */
export const Rejection = z.object({
  reason: z
    .string()
    .trim()
    .refine(reason => reason !== '', 'Укажите причину'),
});

/** A few words that go with a step; none is null. */
export const Remark = z
  .string()
  .trim()
  .max(300)
  .default('')
  .transform(text => text || null);

const {date, note, items, materials} = MemberCommand.shape;

export const Edit = z.object({owner_rev: Count, date, note, items, materials});
export type Edit = z.infer<typeof Edit>;

/** Which rates an acceptance freezes. */
export const Rates = z.object({rates: z.enum(['today', 'before']).default('today')});

/**
 * The price may be null, but the field itself must be sent.
 */
export const ProposalAcceptance = z.object({
  owner_rev: Count,
  object_work_id: AnyUuid,
  brigade_price: CrewPrice.nullable(),
});
export type ProposalAcceptance = z.infer<typeof ProposalAcceptance>;

export const ProposalRejection = z.object({owner_rev: Count, reason: Remark});
export type ProposalRejection = z.infer<typeof ProposalRejection>;
