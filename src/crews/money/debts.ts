import type {AcceptedReport, Money, UnbilledWork} from '#/domain';
import {debtWithoutAccess, formatRub, groupBy, sumKopecks} from '#/domain';
import type {OwnerReport, Settlement} from '#/server/formats/team/crew-reports';
import type {Member} from '#/server/formats/team/crews';
import type {PayoutRow} from '#/team/owner/payouts/payout-rows';
import {editBaseOf} from '#/team/owner/payouts/payout-rows';
import type {CrewWork} from '#/team/owner/payouts/unbilled-work';
import type {Crew, Person} from './people';
import {hasAccess, isOneOfCrews, peopleToPay} from './people';

export type ObjectNames = ReadonlyMap<string, string>;

/** What the server has said of the owner's accounts with his crews. */
export interface Accounts {
  settlement: Settlement;
  members: readonly Member[];
  accepted: readonly AcceptedCrewReport[];
  /** What it had of each payout before it was asked, as far as the phone knew. */
  counted: ReadonlyMap<string, Money>;
}

export type AcceptedCrewReport = Pick<OwnerReport, keyof AcceptedReport | keyof Crew>;

/** What the owner owes one person, under the name of the crew that he is or was last. */
export interface Owed extends Crew {
  crews: readonly Crew[];
  /** Below zero for an advance. */
  debt: Money;
  /** Accepted on objects to which he has no access any more, so that he can't report it. */
  unbilled: readonly UnbilledWork[];
  /** What no payment has covered of that. */
  unbilledLeft: Money;
}

export interface DebtRow extends Owed {
  value: string;
  figures: string;
  unsent: Money;
}

export const nothingOwed = ({member_id, brigade}: Crew): Owed => ({
  ...{member_id, brigade, crews: [{member_id, brigade}]},
  ...{debt: 0, unbilled: [], unbilledLeft: 0},
});

export function countedPayouts(payouts: readonly PayoutRow[]): Map<string, Money> {
  const counts = (row: PayoutRow) => row.status === 'sent' || row.status === 'cancel_queued';
  return new Map(
    payouts.map(row => [row.id, counts(row) ? (editBaseOf(row)?.amount ?? row.amount) : 0]),
  );
}

/** A payout, its correction and its cancellation move the debt at once, and not when the server hears of them. */
export function debtRows(
  accounts: Accounts,
  payouts: readonly PayoutRow[],
  unsentOf: (member: string) => Money,
  accepted: readonly CrewWork[],
): DebtRow[] {
  const {settlement, members, counted} = accounts;
  // Unsent ones are counted apart, and those of the cabinet are in the settlement before they are here.
  const since = payouts.map(({id, member_id, object_id, status, via, amount}) => {
    const now = status === 'sent' ? amount : 0;
    const late = now - (counted.get(id) ?? (via === 'phone' ? 0 : now));
    return {member_id, object_id, late, unsent: status === 'queued' ? amount : 0};
  });
  return peopleToPay(settlement.members, members).map(crews => {
    const [{member_id, brigade}] = crews;
    const isHis = isOneOfCrews(crews);
    const total = (figure: 'potential' | 'accepted' | 'payouts' | 'debt') =>
      sumKopecks(crews.map(account => account[figure]));
    const paidSince = since.filter(isHis);
    const late = sumKopecks(paidSince.map(row => row.late));
    const unsent = sumKopecks(crews.map(account => unsentOf(account.member_id)));

    const unbilled = workWithoutAccess(accounts, crews, accepted);
    const covered = unbilled.map(({object_id, amount}) => {
      const onObject = (row: {object_id: string}) => row.object_id === object_id;
      const owed = settlement.rows.filter(isHis).filter(onObject);
      const paid = paidSince.filter(onObject);
      const debt = sumKopecks([
        ...owed.map(row => row.debt),
        ...paid.map(row => -row.late - row.unsent),
      ]);
      return debtWithoutAccess(debt, amount) - debt;
    });
    const unbilledTotal = sumKopecks(unbilled.map(({amount}) => amount));
    const debt = total('debt') - late - unsent + sumKopecks(covered);
    const figures = [
      `принято ${formatRub(total('accepted'))}`,
      `выплачено ${formatRub(total('payouts') + late)}`,
      ...named('ожидает приёмки', total('potential') - unbilledTotal, ' (ещё не долг)'),
      ...named('принято без отчёта', unbilledTotal),
    ];
    return {
      ...{member_id, brigade, crews, debt, unsent, unbilled},
      unbilledLeft: unbilledTotal - sumKopecks(covered),
      value: debt < 0 ? `аванс ${formatRub(-debt)}` : formatRub(debt),
      figures: figures.join(' · '),
    };
  });
}

const named = (label: string, amount: Money, remark = '') =>
  amount > 0 ? [`${label} ${formatRub(amount)}${remark}`] : [];

/** The server counts such work as waiting, and has the last word on how much of it there is. */
function workWithoutAccess(
  {settlement, members}: Accounts,
  crews: Person,
  accepted: readonly CrewWork[],
): UnbilledWork[] {
  const isHis = isOneOfCrews(crews);
  const waiting = groupBy(settlement.rows.filter(isHis), row => row.object_id);
  return [...waiting].flatMap(([object_id, rows]) => {
    if (hasAccess(members, crews[0], object_id)) return [];
    const work = accepted.filter(row => isHis(row) && row.object_id === object_id);
    const amount = Math.min(
      sumKopecks(work.map(row => row.amount)),
      sumKopecks(rows.map(row => row.potential)),
    );
    return amount > 0 ? {object_id, amount} : [];
  });
}
