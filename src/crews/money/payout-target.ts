import type {Money, PayoutLine} from '#/domain';
import {brigadeDebt, groupBy, reportsUnpaid, sumKopecks} from '#/domain';
import type {AcceptedCrewReport, Accounts} from '#/team/owner/payouts/accounts';
import type {ObjectNames, Owed} from './debts';
import type {Crew} from './people';
import {isOneOfCrews, memberIds} from './people';

export interface PayoutChoices {
  reports: AcceptedCrewReport[];
  /** Each with the crew that has or had it. */
  objects: {id: string; name: string; crew: Crew}[];
}

/** One person, and what he has coming. */
export interface PayoutTarget extends Owed, PayoutChoices {
  space: string;
  /** The one line of a payout for one report. */
  preset?: PayoutLine;
}

/** The reports and objects that a payout to these crews may go to; with `object`, that one's reports only. */
export function payoutChoices(
  accounts: Accounts | null,
  crews: readonly Crew[],
  names: ObjectNames,
  object?: string,
): PayoutChoices {
  const isPaid = isOneOfCrews(crews);
  const reports = (accounts?.accepted ?? []).filter(
    report => isPaid(report) && (!object || report.object_id === object),
  );
  // An advance before the first report is for the work that waits for it.
  const rows = (accounts?.settlement.rows.filter(isPaid) ?? []).sort(
    (a, b) => b.potential - a.potential,
  );
  const worked = [...rows, ...reports];
  const objects = [...new Set(worked.map(({object_id}) => object_id))].map(id => {
    const onObject = worked.filter(({object_id}) => object_id === id);
    const name = names.get(id) ?? rows.find(row => row.object_id === id)?.object_name ?? 'объект';
    return {id, name, crew: crews.find(crew => isOneOfCrews(onObject)(crew))!};
  });
  return {reports, objects};
}

/**
 * What is left to pay on each accepted report, by its id: no more than he has coming altogether, since an advance
 * on one object is for his work on the others, too.
 */
export function leftOnReports(
  accepted: readonly AcceptedCrewReport[],
  people: readonly Owed[],
  paidTo: (members: readonly string[]) => readonly PayoutLine[],
): Map<string, Money> {
  return new Map(
    people.flatMap(({crews, unbilled}) => {
      const [reports, paid] = [accepted.filter(isOneOfCrews(crews)), paidTo(memberIds(crews))];
      let due = brigadeDebt(reports, paid) + sumKopecks(unbilled.map(({amount}) => amount));
      return Array.from(reportsUnpaid(reports, paid), ([id, unpaid]): [string, Money] => {
        const left = Math.max(0, Math.min(unpaid, due));
        due -= left;
        return [id, left];
      });
    }),
  );
}

/** What each of his crews gets: the server takes a payout only for a crew's own reports and objects. */
export function linesByCrew(
  target: PayoutTarget,
  lines: readonly PayoutLine[],
): (Crew & {lines: PayoutLine[]})[] {
  const crewOf = ({object_id, report_id}: PayoutLine): Crew =>
    target.reports.find(({id}) => id === report_id) ??
    target.objects.find(({id}) => id === object_id)?.crew ??
    target;
  return [...groupBy(lines, line => crewOf(line).member_id).values()].map(paid => {
    const {member_id, brigade} = crewOf(paid[0]);
    return {member_id, brigade, lines: paid};
  });
}
