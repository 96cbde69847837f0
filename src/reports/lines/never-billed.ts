import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {isWorkLeftOut, kopecks, reportsInForce, reportTotals} from '#/domain';
import {countedReportsByObject} from '#/ledger/bills/billing';
import {isBrigadeObject} from '#/ledger/crews/links';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {nextReportPeriod} from '#/reports/records/records';
import {startLines, storedLines} from './draft-lines';

export interface NeverBilled {
  work: Money;
  /** As a report made today would charge it. */
  material: Money;
}

/** The work that the reports of the object cover and don't charge, as it was taken out of them. */
function workLeftOut(db: Database, objectId: string): Money {
  const sent = countedReportsByObject(db, [objectId]).get(objectId) ?? [];
  const lines = reportsInForce(sent).flatMap(({id}) => storedLines(db, id));
  return reportTotals(lines.filter(isWorkLeftOut)).fact;
}

/** What no report has charged the customer for; what a crew's owner owes is told by his answers. */
export function neverBilled(db: Database, objectId: string, today: string): NeverBilled {
  if (isBrigadeObject(db, objectId)) return {work: 0, material: 0};
  const period = nextReportPeriod(db, objectId, today);
  const lines = period ? startLines(db, objectId, period) : [];
  return {
    work: kopecks(getObjectFinance(db, objectId).unbilled + workLeftOut(db, objectId)),
    material: reportTotals(lines.filter(line => line.kind === 'material')).billed,
  };
}
