import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {MaterialQty, Quantity} from '#/domain';
import {allocateGiven, roundQty} from '#/domain';
import {crewsOfPerson} from '#/ledger/crews/former-crews';
import type {RecordRef} from '#/ledger/crews/origins';
import type {CrewReserve} from '#/ledger/crews/reserve';
import {addGiven, reserveOf, reserveOfPerson} from '#/ledger/crews/reserve';
import type {Taken} from '#/ledger/stock/writeoff-booking';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {uuid5} from '#/sync/name-ids';
import {genOf, materialLines} from './request-terms';

/** What one line has used up of the material that the owner handed to the crew. */
export interface UsedGiven {
  material_id: string;
  customer: Quantity;
  own: Quantity;
}

const PARTS = ['customer', 'own'] as const;

const givenLines = (request: OwnerRequest): MaterialQty[] =>
  materialLines(request).flatMap(({given, ref, qty}) =>
    given && ref ? {material_id: ref, qty} : [],
  );

export const hasGivenLines = (request: OwnerRequest) => givenLines(request).length > 0;

/** Takes the material out of the crew's reserve. */
export function journalGiven(
  db: Database,
  request: OwnerRequest & {object_id: string},
  entries: readonly UsedGiven[],
  now: string,
): void {
  const {id: ref_id, object_id} = request;
  const idOf = (index: number) => uuid5(ref_id, `given:${genOf(request)}:${index}`);
  let index = 0;
  for (const {material_id, ...taken} of entries) {
    const held = reserveOfPerson(db, object_id, material_id, request.member_id);
    const {customer, objectOwn: own} = ofHolding(taken, held);
    const used = {customer, own};
    for (const part of PARTS) {
      for (const {member_id, qty} of holders(db, request, material_id, part, used[part])) {
        const row = {id: idOf(index++), member_id, object_id, material_id, part, qty: -qty};
        addGiven(db, {...row, source: 'writeoff', ref_id}, now);
      }
    }
  }
}

/** What was handed as the owner's may have turned out to be the customer's since, or the other way round. */
export function ofHolding(taken: CrewReserve, held: CrewReserve): Taken {
  const qty = roundQty(taken.customer + taken.own);
  const asTaken = {customer: taken.customer, objectOwn: taken.own};
  if (qty <= 0) return asTaken;
  const used = allocateGiven({objectCustomer: held.customer, objectOwn: held.own}, taken, qty);
  // The handover may come only later.
  return used.short > 0 ? asTaken : used;
}

/** Under which of his crews he holds so much: the present one's comes first, as the server counts it. */
function holders(
  db: Database,
  {member_id: present, object_id}: OwnerRequest & {object_id: string},
  material_id: string,
  part: (typeof PARTS)[number],
  qty: Quantity,
) {
  let left = qty;
  const shares = crewsOfPerson(db, present).map(member_id => {
    const share = Math.min(left, reserveOf(db, object_id, material_id, member_id)[part]);
    left = roundQty(left - share);
    return {member_id, qty: share};
  });
  shares[0]!.qty = roundQty(shares[0]!.qty + left);
  return shares.filter(share => share.qty > 0);
}

/** What the planner once decided, read back from the write-offs that it led to. */
export function givenFromRecords(
  db: Database,
  request: OwnerRequest,
  records: readonly RecordRef[],
): UsedGiven[] {
  const ids = records.map(({id}) => id);
  const booked = db
    .select()
    .from(writeoffs)
    .where(isOneOf(writeoffs.id, ids))
    .orderBy(storageOrder(writeoffs))
    .all()
    .map(({material_id, qty, customer_qty: customer}) => ({
      material_id,
      customer,
      own: roundQty(qty - customer),
    }));
  return givenLines(request).map(line => takeFrom(booked, line));
}

/** Lowers `booked` by what it takes. Since then the write-off may have gone over to another card, or got smaller. */
function takeFrom(booked: UsedGiven[], {material_id, qty}: MaterialQty): UsedGiven {
  const taken = {material_id, customer: 0, own: 0};
  for (const left of booked.filter(row => row.material_id === material_id)) {
    for (const part of PARTS) {
      const share = Math.min(left[part], roundQty(qty - taken.customer - taken.own));
      left[part] = roundQty(left[part] - share);
      taken[part] = roundQty(taken[part] + share);
    }
  }
  return {...taken, own: roundQty(qty - taken.customer)};
}
