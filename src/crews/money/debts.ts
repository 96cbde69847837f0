import type {AcceptedReport, Money, PayoutLine} from '#/domain';
import {formatRub, reportsUnpaid, sumKopecks} from '#/domain';
import type {OwnerReport, Settlement} from '#/server/formats/team/crew-reports';
import type {PayoutRow} from '#/team/owner/payouts/payout-rows';
import {editBaseOf} from '#/team/owner/payouts/payout-rows';

export type ObjectNames = ReadonlyMap<string, string>;

export interface Crew {
  member_id: string;
  brigade: string | null;
}

/** What the server has said of the owner's accounts with his crews. */
export interface Accounts {
  settlement: Settlement;
  accepted: readonly AcceptedCrewReport[];
  /** What it had of each payout before it was asked, as far as the phone knew. */
  counted: ReadonlyMap<string, Money>;
}

type AcceptedCrewReport = Pick<OwnerReport, keyof AcceptedReport | keyof Crew>;

export interface DebtRow extends Crew {
  debt: Money;
  value: string;
  figures: string;
  unsent: Money;
}

export interface PayoutChoices {
  reports: AcceptedReport[];
  objects: {id: string; name: string}[];
}

export interface PayoutTarget extends Crew, PayoutChoices {
  space: string;
  /** Below 0 where an advance has been paid. */
  debt: Money;
  /** The one line of a payout for one report. */
  preset?: PayoutLine;
}

export const crewName = ({brigade}: Pick<Crew, 'brigade'>) => brigade || 'Бригада';

export function countedPayouts(payouts: readonly PayoutRow[]): Map<string, Money> {
  const counts = (row: PayoutRow) => row.status === 'sent' || row.status === 'cancel_queued';
  return new Map(
    payouts.map(row => [row.id, counts(row) ? (editBaseOf(row)?.amount ?? row.amount) : 0]),
  );
}

/** A payout, its correction and its cancellation move the debt at once, and not when the server hears of them. */
export function debtRows(
  {settlement, counted}: Accounts,
  payouts: readonly PayoutRow[],
  unsentOf: (member: string) => Money,
): DebtRow[] {
  // Unsent ones are counted apart, and those of the cabinet are in the settlement before they are here.
  const since = payouts.map(({id, member_id, status, via, amount}) => {
    const now = status === 'sent' ? amount : 0;
    return {member_id, amount: now - (counted.get(id) ?? (via === 'phone' ? 0 : now))};
  });
  return settlement.members.map(account => {
    const {member_id, brigade, accepted, potential} = account;
    const late = sumKopecks(
      since.filter(row => row.member_id === member_id).map(row => row.amount),
    );
    const unsent = unsentOf(member_id);
    const debt = account.debt - late - unsent;
    const waiting = potential > 0 ? ` · ожидает приёмки ${formatRub(potential)} (ещё не долг)` : '';
    return {
      ...{member_id, brigade, debt, unsent},
      value: debt < 0 ? `аванс ${formatRub(-debt)}` : formatRub(debt),
      figures: `принято ${formatRub(accepted)} · выплачено ${formatRub(account.payouts + late)}${waiting}`,
    };
  });
}

/** The reports and objects that a payout to the crew may go to; with `object`, that one's reports only. */
export function payoutChoices(
  accounts: Accounts | null,
  member: string,
  names: ObjectNames,
  object?: string,
): PayoutChoices {
  const reports = (accounts?.accepted ?? [])
    .filter(report => report.member_id === member && (!object || report.object_id === object))
    .map(({id, object_id, total, accepted_at}) => ({id, object_id, total, accepted_at}));
  const rows = accounts?.settlement.rows.filter(row => row.member_id === member) ?? [];
  const ids = new Set([...rows, ...reports].map(({object_id}) => object_id));
  const nameOf = (id: string) =>
    names.get(id) ?? rows.find(row => row.object_id === id)?.object_name ?? 'объект';
  return {reports, objects: [...ids].map(id => ({id, name: nameOf(id)}))};
}

/** What is left to pay on one report, as the line that pays it. */
export function reportPreset(
  {id, object_id, total}: AcceptedReport,
  reports: readonly AcceptedReport[],
  paid: readonly PayoutLine[],
): PayoutLine {
  return {object_id, report_id: id, amount: reportsUnpaid(reports, paid).get(id) ?? total};
}
