/*
 * Stores payouts and takes them through creation, editing and cancelling. checkBasis guards the
 * object and report that a payout rests on whenever one is created or edited, and revise raises
 * the revision when a stored one changes. A payout starts active at revision 1, and once cancelled
 * it has no way back here. Repeated calls are answered with the stored payout before the checks
 * that could refuse them.
 */
import {isDeepStrictEqual} from 'node:util';
import type {PayoutBatch, PayoutEdit} from '#/server/client/team/settlement-calls';
import type {MemberPayout, OwnerPayout} from '#/server/formats/team/payouts';
import type {Family} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import type {Crew} from './crew';
import {crewsWith, hasHadObject} from './crew';
import {jsonRows} from './json-rows';
import {idTaken} from './repeats';
import {findReport} from './reports';

/** Money that an owner has paid a crew, for one report or as an advance on an object. */
export type Payout = Omit<OwnerPayout, 'brigade'> & {account_id: number};

/**
 * The whole payout lives in one JSON column. space_id and account_id are generated from it, so
 * they can't drift from the JSON and can still be indexed for reading by space or by receiver.
 */
export const payouts: Family = {
  tables: `
    CREATE TABLE crew_payouts (
      id TEXT PRIMARY KEY,
      member_id TEXT NOT NULL REFERENCES crews ON DELETE CASCADE,
      changed INTEGER NOT NULL UNIQUE,
      payout TEXT NOT NULL,
      space_id TEXT AS (payout ->> 'space_id'),
      account_id INTEGER AS (payout ->> 'account_id')
    );
    CREATE INDEX crew_payouts_by_space ON crew_payouts (space_id, changed);
    CREATE INDEX crew_payouts_by_receiver ON crew_payouts (account_id, changed);`,
  routes: [],
};

const rows = jsonRows<Payout>('crew_payouts', 'payout');

export const {
  select: selectPayouts,
  find: findPayout,
  pageOfSpace: payoutsOfSpace,
  pageOfMember: payoutsOfMember,
} = rows;

/** Lines that are known stay as they are, whatever the batch says of them. */
export function createPayouts(
  {store, clock}: Services,
  crew: Crew,
  {batch_id, pay_date, note, lines}: Omit<PayoutBatch, 'member_id'>,
  created_via: Payout['created_via'],
): Payout[] {
  const {id: member_id, space_id, account_id} = crew;
  const now = clock.now();
  // A stored id is answered before checkBasis, so a resent batch succeeds even if its report or
  // object would no longer pass. Lines are saved one at a time, so taking a batch whole or not at
  // all relies on a transaction around this call.
  return lines.map(line => {
    const known = findPayout(store, line.id);
    // An id already used for another crew can't be answered with that crew's payout.
    if (known && known.member_id !== member_id) throw idTaken();
    if (known) return known;
    const payout: Payout = {
      ...{...line, space_id, member_id, account_id, batch_id, pay_date, note, created_via},
      ...{status: 'active', rev: 1, cancelled_at: null, cancel_reason: null},
      ...{created_at: now, updated_at: now},
    };
    checkBasis(store, payout);
    return rows.save(store, payout);
  });
}

export function editPayout(
  services: Services,
  payout: Payout,
  {base_rev, ...changes}: PayoutEdit,
): Payout {
  // base_rev has been split off, so it is compared below but never stored.
  const edited = {...payout, ...changes};
  // Must precede the status and revision checks: a phone that repeats an edit after losing the
  // answer still sends the old base_rev, and would otherwise get a 409 for its own change.
  if (isDeepStrictEqual(edited, payout)) return payout;
  if (payout.status === 'cancelled') throw new Refusal(409, 'Выплата отменена - внесите новую');
  if (base_rev !== payout.rev) {
    throw new Refusal(409, 'Выплата уже изменена - проверьте её и повторите');
  }
  // The merged payout is checked, not the changes alone: moving a payout to another object while
  // it keeps its report_id fails, since the report belongs to the old object.
  checkBasis(services.store, edited);
  return revise(services, edited);
}

export function cancelPayout(services: Services, payout: Payout, reason: string | null): Payout {
  // A repeat keeps the first reason and time, and the revision doesn't move.
  if (payout.status === 'cancelled') return payout;
  const cancelled_at = services.clock.now();
  return revise(services, {...payout, status: 'cancelled', cancelled_at, cancel_reason: reason});
}

function checkBasis(store: Store, {member_id, object_id, report_id}: Payout): void {
  if (!hasHadObject(store, member_id, object_id)) {
    throw new Refusal(422, 'Бригада не работает на этом объекте - выберите другой');
  }
  if (report_id === null) return;
  const report = findReport(store, report_id);
  // An unknown report gives undefined, which equals no member_id, so `fits` being true also proves
  // that the report exists.
  const fits = report?.member_id === member_id && report.object_id === object_id;
  if (!fits || report.status !== 'accepted') {
    throw new Refusal(422, 'У бригады нет такого принятого отчёта - внесите выплату авансом');
  }
}

function revise({store, clock}: Services, payout: Payout): Payout {
  return rows.save(store, {...payout, rev: payout.rev + 1, updated_at: clock.now()});
}

/** Field by field, so that nothing of the owner's slips in. */
export function memberPayoutCopy(payout: Payout): MemberPayout {
  const {id, space_id, object_id, report_id, batch_id, amount, pay_date, note} = payout;
  const {status, rev, created_at, updated_at, cancelled_at, cancel_reason} = payout;
  return {
    ...{id, space_id, object_id, report_id, batch_id, amount, pay_date, note},
    ...{status, rev, created_at, updated_at, cancelled_at, cancel_reason},
  };
}

/**
 * The crew's name is looked up for each copy and isn't stored in the payout. The lookup must find
 * a crew, which the table's reference from member_id to crews provides for.
 */
export function ownerPayoutCopy(store: Store, payout: Payout): OwnerPayout {
  const {member_id, created_via} = payout;
  const brigade = crewsWith(store, 'id', member_id)[0]!.name;
  return {...memberPayoutCopy(payout), member_id, brigade, created_via};
}
