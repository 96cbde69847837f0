import type {Database} from '#/db/database';
import {readOr} from '#/db/read-or';
import type {Money} from '#/domain';
import {bookDay} from '#/domain';
import {crewRefusal} from '#/ledger/crews/guards';
import {isBrigadeObject} from '#/ledger/crews/links';
import {
  acceptedToReport,
  acceptedWithoutReport,
  brigadePotential,
  refusedWork,
} from '#/ledger/crews/potential';
import type {BuildingObject} from '#/ledger/objects/objects';
import type {HandoverNotice, PayoutNotice} from '#/team/member/notices';
import {handoverNotices, payoutNotices} from '#/team/member/notices';
import type {CabinetSummary} from '#/team/owner/cabinet';
import {cabinetSummary} from '#/team/owner/cabinet';
import {handoversNeedingOwner} from '#/team/owner/handovers/handover-rows';
import {pendingInbox, pendingTotal} from '#/team/owner/inbox/waiting';
import type {Twin} from './twin';
import {readTwin} from './twin';

/** What a crew member sees of an object that belongs to his crew's owner. */
export interface MemberSide {
  /** Why nothing can be recorded on it now; null while it can. */
  refusal: string | null;
  /** What he has recorded and the owner has not accepted yet. */
  waiting: Money;
  /** What the owner has accepted and he has yet to report. */
  toReport: Money;
  /** What he has accepted and the member can't report any more. */
  unbilled: Money;
  /** What of his work the owner has refused: his revenue still holds it. */
  refused: Money;
  payouts: PayoutNotice[];
  handovers: HandoverNotice[];
}

/** What crews have sent to the owner of the object and he has yet to answer. */
export interface WaitingForOwner {
  total: Money;
  rows: number;
  handovers: {member_id: string}[];
}

/** An object has one side or the other. */
export interface CrewData {
  member: MemberSide | null;
  waiting: WaitingForOwner | null;
  cabinet: CabinetSummary;
  twin: Twin | null;
}

/** Damaged records of a crew must not take the object's own books off the screen. */
export function readCrewData(db: Database, object: BuildingObject, now: Date): CrewData {
  const {id} = object;
  const isMember = isBrigadeObject(db, id);
  return {
    member: isMember
      ? {
          refusal: crewRefusal(db, null, id),
          waiting: readOr(0, () => brigadePotential(db, id)),
          toReport: readOr(0, () => acceptedToReport(db, id)),
          unbilled: readOr(0, () => acceptedWithoutReport(db, id)),
          refused: readOr(0, () => refusedWork(db, id)),
          payouts: readOr([], () => payoutNotices(db, id)),
          handovers: readOr([], () => handoverNotices(db, id)),
        }
      : null,
    waiting: isMember ? null : readOr(null, () => waitingForOwner(db, id)),
    cabinet: readOr({applied: 0, failed: 0}, () => cabinetSummary(db, id)),
    twin: isMember ? null : readOr(null, () => readTwin(db, object, bookDay(now))),
  };
}

function waitingForOwner(db: Database, objectId: string): WaitingForOwner {
  const rows = pendingInbox(db, objectId);
  return {
    total: pendingTotal(rows),
    rows: rows.length,
    handovers: handoversNeedingOwner(db, objectId),
  };
}
