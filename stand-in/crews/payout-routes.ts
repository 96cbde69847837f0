/*
 * Serves a space's payouts to its owner, and a caller's own payouts across the shared route. The
 * owner routes resolve the space, crew or payout through ownSpace, ownCrew or ownPayout before the
 * payouts module reads or changes anything, and they reply with owner copies. The shared route
 * picks payouts by the caller and replies with member copies, which leave out member_id, brigade
 * and created_via.
 */
import {z} from 'zod';
import {MAX_PAYOUT, MAX_PAYOUT_LINES, PAYOUT_TEXT_MAX} from '#/server/formats/team/payouts';
import {AnyUuid} from '#/server/formats/team/values';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {readQuery} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import {ownSpace} from '../team/spaces';
import {ownCrew} from './crew';
import type {Payout} from './payouts';
import {
  cancelPayout,
  createPayouts,
  editPayout,
  findPayout,
  memberPayoutCopy,
  ownerPayoutCopy,
  payoutsOfMember,
  payoutsOfSpace,
} from './payouts';
import {Day, LongPaging, Remark} from './request-inputs';

/**
 * The amount is a whole number from 1 to MAX_PAYOUT, so 0 is refused. report_id may be null, for
 * an advance, but may not be absent.
 */
const Line = z.object({
  object_id: AnyUuid,
  report_id: AnyUuid.nullable(),
  amount: z.int().refine(amount => amount > 0 && amount <= MAX_PAYOUT, 'Проверьте сумму выплаты'),
});

const Head = z.object({pay_date: Day, note: z.string().max(PAYOUT_TEXT_MAX)});

const Batch = Head.extend({
  member_id: AnyUuid,
  batch_id: AnyUuid.nullable(),
  lines: z
    .array(Line.extend({id: AnyUuid}))
    .min(1)
    .max(MAX_PAYOUT_LINES),
});

/**
 * partial() makes these fields optional, so an edit carries just what changes; base_rev is added
 * after it and stays required. Neither id nor member_id is in the shape, and z.object drops
 * unknown keys, so editPayout can spread the result over the payout.
 */
const Edit = Line.extend(Head.shape).partial().extend({base_rev: z.int()});

export const payoutRoutes: Family = {
  routes: [
    route('GET /razu/spaces/:space/payouts', {
      access: 'account',
      read: incoming => readQuery(incoming, LongPaging),
      answer(call, page) {
        const space = ownSpace(call, call.params.space).id;
        return ownerList(call, payoutsOfSpace(call.store, space, page));
      },
    }),
    route('POST /razu/spaces/:space/payouts', {
      access: 'account',
      json: Batch,
      answer: (call, batch) =>
        ownerList(call, createPayouts(call, ownCrew(call, batch.member_id), batch, 'phone')),
    }),
    route('POST /razu/spaces/:space/payouts/:payout/edit', {
      access: 'account',
      json: Edit,
      answer: (call, edit) => ownerPayoutCopy(call.store, editPayout(call, ownPayout(call), edit)),
    }),
    route('POST /razu/spaces/:space/payouts/:payout/cancel', {
      access: 'account',
      json: z.object({reason: Remark}),
      answer: (call, {reason}) =>
        ownerPayoutCopy(call.store, cancelPayout(call, ownPayout(call), reason)),
    }),
    route('GET /razu/shared/payouts', {
      access: 'account',
      read: incoming => readQuery(incoming, LongPaging),
      answer: (call, page) => ({
        payouts: payoutsOfMember(call, page).map(memberPayoutCopy),
        enabled: true,
      }),
    }),
  ],
};

function ownerList({store}: Call<'account'>, payouts: Payout[]) {
  return {payouts: payouts.map(payout => ownerPayoutCopy(store, payout)), enabled: true};
}

/**
 * findPayout goes by id alone, so the space comparison is what keeps out a payout of another
 * space. An unknown id yields undefined, which fails the same comparison and gets the same 404.
 */
function ownPayout(call: Call<'account'>): Payout {
  const space = ownSpace(call, call.params.space).id;
  const payout = findPayout(call.store, call.params.payout ?? '');
  if (payout?.space_id !== space) throw new Refusal(404, 'Выплата не найдена');
  return payout;
}
