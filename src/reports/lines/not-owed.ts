import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {ReportLine} from '#/domain';
import {
  groupBy,
  hasPriceForMore,
  isSumForAll,
  isWorkAmong,
  roomKey,
  sumLeftOut,
  workIn,
} from '#/domain';
import {billsInForce} from '#/ledger/bills/billing';
import {storedLines} from '#/ledger/bills/stored-lines';
import {hideFinding, readDismissed} from '#/ledger/dismissed-findings';
import {getReportHead} from '#/reports/records/records';
import type {LeftOut} from './draft-lines';

export const NOT_OWED = 'Заказчик не должен';

export interface PerhapsOwed extends LeftOut {
  /** Under which the answer is kept that he doesn't owe it. */
  answerKey: string;
  /** What was promised to the customer on the days of that bill. */
  promised?: readonly string[] | undefined;
}

/** Another price is owed, or the other half of one, though what was taken out beside it may be in a price. */
export const partOfRoom = ({line, billedAt}: LeftOut): string =>
  `${roomKey(line.zone) ?? ''}${billedAt === undefined && !isSumForAll(line) ? '' : ':rest'}`;

/**
 * Without what the user has said that the customer doesn't owe: a lower price was agreed for a job that was given up. He
 * answers for a room of a bill, and of another sum he is asked anew.
 */
export function perhapsOwed(db: Database, left: readonly LeftOut[]): PerhapsOwed[] {
  if (left.length === 0) return [];
  const answered = readDismissed(db);
  const bills = new Set(left.map(({bill}) => bill.id));
  const inPrices = new Map(Array.from(bills, id => [id, stillInPrices(db, answered, id)]));
  // Of what was billed in part he has taken some back in: the rest may only wait.
  const isInPrice = ({bill, line, billedAt}: LeftOut) =>
    billedAt === undefined && isWorkAmong(inPrices.get(bill.id)!, line);
  const open = left.filter(one => !isInPrice(one));
  const roomOf = (one: LeftOut) => `left_out:${one.bill.id}:${partOfRoom(one)}`;
  const rooms = groupBy(open, roomOf);
  return open.flatMap(one => {
    const room = roomOf(one);
    const answerKey = `${room}=${sumLeftOut(rooms.get(room)!.map(({line}) => line))}`;
    return answered.includes(answerKey) ? [] : {...one, answerKey};
  });
}

/** Neither a draft nor the closing of the object asks again. */
export function takeAsNotOwed(db: Database, left: readonly PerhapsOwed[], deps: ServiceDeps): void {
  db.transaction(tx => {
    for (const key of new Set(left.map(({answerKey}) => answerKey))) hideFinding(tx, key, deps);
  });
}

const inPriceKey = (reportId: string, works: string) => `in_price:${reportId}:${works}`;

/** Works that the user has taken out of this bill because they are in a price that stands beside them. */
export function takeAsInPrice(
  db: Database,
  reportId: string,
  works: readonly ReportLine[],
  deps: ServiceDeps,
): void {
  hideFinding(db, inPriceKey(reportId, JSON.stringify(works.map(workIn))), deps);
}

function saidInPrices(answered: readonly string[], reportId: string): string[] {
  const key = inPriceKey(reportId, '');
  return answered
    .filter(answer => answer.startsWith(key))
    .flatMap(answer => JSON.parse(answer.slice(key.length)) as string[]);
}

/** Once the price has gone from all bills they may wait, too. */
function stillInPrices(db: Database, answered: readonly string[], reportId: string): string[] {
  const said = saidInPrices(answered, reportId);
  if (said.length === 0) return said;
  const bills = billsInForce(db, getReportHead(db, reportId)!.object_id);
  return bills.some(({id}) => hasPriceForMore(storedLines(db, id))) ? said : [];
}

/** All that he has taken out of this bill so, each as a work in its room. */
export const worksInPrices = (db: Database, reportId: string): string[] =>
  saidInPrices(readDismissed(db), reportId);
