import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {MaterialQty, Quantity} from '#/domain';
import {allocateGiven, roundQty} from '#/domain';
import type {RecordRef} from '#/ledger/crews/origins';
import type {CrewReserve} from '#/ledger/crews/reserve';
import {addGiven, reserveOfPerson, sharesOfPerson} from '#/ledger/crews/reserve';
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

export const givenLines = (request: OwnerRequest): MaterialQty[] =>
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
  const {id: ref_id, object_id, member_id: crew} = request;
  const idOf = (index: number) => uuid5(ref_id, `given:${genOf(request)}:${index}`);
  let index = 0;
  for (const {material_id, ...taken} of entries) {
    const held = reserveOfPerson(db, object_id, material_id, crew);
    const {customer, objectOwn: own} = ofHolding(taken, held);
    const used = {customer, own};
    for (const part of PARTS) {
      const shares = sharesOfPerson(db, object_id, material_id, crew, part, used[part]);
      for (const {member_id, qty} of shares) {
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
