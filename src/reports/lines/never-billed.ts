import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {reportTotals} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {nextReportPeriod} from '#/reports/records/records';
import {startLines} from './draft-lines';

export interface NeverBilled {
  work: Money;
  /** As a report made today would charge it. */
  material: Money;
}

/** What no report has charged the customer for; what a crew's owner owes is told by his answers. */
export function neverBilled(db: Database, objectId: string, today: string): NeverBilled {
  if (isBrigadeObject(db, objectId)) return {work: 0, material: 0};
  const period = nextReportPeriod(db, objectId, today);
  const lines = period ? startLines(db, objectId, period) : [];
  return {
    work: getObjectFinance(db, objectId).unbilled,
    material: reportTotals(lines.filter(line => line.kind === 'material')).billed,
  };
}
