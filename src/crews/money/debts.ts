import type {Money, UnbilledWork} from '#/domain';
import {formatRub, groupBy, sumKopecks} from '#/domain';
import type {Accounts} from '#/team/owner/payouts/accounts';
import type {PayoutRow} from '#/team/owner/payouts/payout-rows';
import type {Crew, Person} from './people';
import {hasAccess, isOneOfCrews, memberIds, peopleToPay} from './people';

export type ObjectNames = ReadonlyMap<string, string>;

/** What the owner owes one person, under the name of the crew that he is or was last. */
export interface Owed extends Crew {
  crews: readonly Crew[];
  /** On all objects together, that work included; below zero for an advance. */
  debt: Money;
  /** Accepted on objects to which he has no access any more, so that he can't report it. */
  unbilled: readonly UnbilledWork[];
}

export interface DebtRow extends Owed {
  value: string;
  figures: string;
  unsent: Money;
  /** Of the rows of one object: what he is owed on all of them, where that is another sum. */
  inAll?: DebtRow;
}

/** An advance on one object is for the work on the others, too: nobody is paid more than he has coming altogether. */
export const withTotals = (rows: readonly DebtRow[], all: readonly DebtRow[]): DebtRow[] =>
  rows.map(row => {
    const inAll = all.find(({crews}) => isOneOfCrews(crews)(row));
    return inAll && inAll.debt !== row.debt
      ? {...row, inAll, debt: Math.min(row.debt, inAll.debt)}
      : row;
  });

export const nothingOwed = ({member_id, brigade}: Crew): Owed => ({
  ...{member_id, brigade, crews: [{member_id, brigade}]},
  ...{debt: 0, unbilled: []},
});

/** Without an object, all of them. */
export function accountsOn(accounts: Accounts, object: string | undefined): Accounts {
  if (!object) return accounts;
  const {settlement, reports, counted} = accounts;
  const isOnIt = (row: {object_id: string}) => row.object_id === object;
  const rows = settlement.rows.filter(isOnIt);
  return {
    ...accounts,
    settlement: {...settlement, rows, members: rows},
    reports: reports.filter(isOnIt),
    counted: counted.filter(isOnIt),
  };
}

/** The same of payouts: one that has gone to another object is worth nothing here by now. */
export const paidOn = (payouts: readonly PayoutRow[], object: string | undefined): PayoutRow[] =>
  payouts.map(row => (!object || row.object_id === object ? row : {...row, amount: 0}));

/** Accepted work of the crews on the object that is in no report. */
type UnbilledOn = (crews: readonly string[], object: string) => Money;

/** A payout, its correction and its cancellation move the debt at once, and not when the server hears of them. */
export function debtRows(
  accounts: Accounts,
  payouts: readonly PayoutRow[],
  unbilledOn: UnbilledOn,
): DebtRow[] {
  const {settlement, members} = accounts;
  const counted = new Map(accounts.counted.map(({id, amount}) => [id, amount]));
  const since = payouts.map(({id, member_id, status, amount}) => ({
    member_id,
    late: (status === 'sent' ? amount : 0) - (counted.get(id) ?? 0),
    unsent: status === 'queued' ? amount : 0,
  }));
  return peopleToPay(settlement.members, members).map(crews => {
    const [{member_id, brigade}] = crews;
    const total = (figure: Figure) => sumKopecks(crews.map(account => account[figure]));
    const paid = since.filter(isOneOfCrews(crews));
    const late = sumKopecks(paid.map(row => row.late));
    const unsent = sumKopecks(paid.map(row => row.unsent));
    const accepted = acceptedWork(accounts, crews, unbilledOn);
    const unbilled = accepted.filter(work => !work.hasAccess);
    const unbilledTotal = sumOf(unbilled);
    const debt = total('debt') + unbilledTotal - late - unsent;
    const figures = [
      `принято ${formatRub(total('accepted'))}`,
      `выплачено ${formatRub(total('payouts') + late)}`,
      ...named('ожидает приёмки', total('potential') - sumOf(accepted), ' (ещё не долг)'),
      ...named('принято, ждёт отчёта бригады', sumOf(accepted) - unbilledTotal),
      ...named('принято без отчёта', unbilledTotal),
    ];
    return {
      ...{member_id, brigade, crews, debt, unsent, unbilled},
      value: debt < 0 ? `аванс ${formatRub(-debt)}` : formatRub(debt),
      figures: figures.join(' · '),
    };
  });
}

type Figure = 'potential' | 'accepted' | 'payouts' | 'debt';

const named = (label: string, amount: Money, remark = '') =>
  amount > 0 ? [`${label} ${formatRub(amount)}${remark}`] : [];

const sumOf = (work: readonly UnbilledWork[]) => sumKopecks(work.map(({amount}) => amount));

/** What no report of the crew lists yet. The server counts such work as waiting, and can't tell it apart. */
function acceptedWork(
  {settlement, members}: Accounts,
  crews: Person,
  unbilledOn: UnbilledOn,
): (UnbilledWork & {hasAccess: boolean})[] {
  const objects = groupBy(settlement.rows.filter(isOneOfCrews(crews)), row => row.object_id);
  return [...objects].flatMap(([object_id, rows]) => {
    const waiting = sumKopecks(rows.map(row => row.potential));
    if (waiting === 0) return [];
    const amount = Math.min(waiting, unbilledOn(memberIds(crews), object_id));
    if (amount === 0) return [];
    return {object_id, amount, hasAccess: hasAccess(members, crews[0], object_id)};
  });
}
