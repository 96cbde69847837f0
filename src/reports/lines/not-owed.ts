import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {ReportLine} from '#/domain';
import {groupBy, isRoomPrice, isSumForAll, roomKey, sumLeftOut, workIn} from '#/domain';
import {billsInForce} from '#/ledger/bills/billing';
import {storedLines} from '#/ledger/bills/stored-lines';
import {hideFinding, readDismissed} from '#/ledger/dismissed-findings';
import {liveReport, periodOf} from '#/reports/records/records';
import type {LeftOut} from './draft-lines';
import type {InPrices} from './waiting-material';
import {NONE_IN_PRICES, stillWaiting, usedMaterial} from './waiting-material';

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
  const open = outsidePrices(db, left, answered);
  const roomOf = (one: LeftOut) => `left_out:${one.bill.id}:${partOfRoom(one)}`;
  const rooms = groupBy(open, roomOf);
  return open.flatMap(one => {
    const room = roomOf(one);
    const answerKey = `${room}=${sumLeftOut(rooms.get(room)!.map(({line}) => line))}`;
    return answered.includes(answerKey) ? [] : {...one, answerKey};
  });
}

/** Without what belongs to a price of its bill. */
function outsidePrices(
  db: Database,
  left: readonly LeftOut[],
  answered: readonly string[],
): LeftOut[] {
  const {object_id} = liveReport(db, left[0]!.bill.id);
  const bills = billsInForce(db, object_id).map(({id}) => ({id, lines: storedLines(db, id)}));
  return [...groupBy(left, ({bill}) => bill.id)].flatMap(([id, own]) => {
    const others = bills.filter(bill => bill.id !== id);
    const lines = bills.find(bill => bill.id === id)?.lines ?? [];
    const restOf = stillWaiting(takenForPrices(db, id, {answered, lines}), {lines}, others);
    return own.flatMap(one => {
      const qty_billed = restOf(one.line, one.line.qty_billed);
      return qty_billed > 0 ? {...one, line: {...one.line, qty_billed}} : [];
    });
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

/** All that he has taken out of this bill so, each as a work in its room. */
export function worksInPrices(answered: readonly string[], reportId: string): string[] {
  const key = inPriceKey(reportId, '');
  return answered
    .filter(answer => answer.startsWith(key))
    .flatMap(answer => JSON.parse(answer.slice(key.length)) as string[]);
}

interface Known {
  answered: readonly string[];
  lines: readonly ReportLine[];
}

/** The same with the material that may belong to it. */
export function takenForPrices(
  db: Database,
  reportId: string,
  {answered = readDismissed(db), lines = storedLines(db, reportId)}: Partial<Known> = {},
): InPrices {
  const works = worksInPrices(answered, reportId);
  if (works.length === 0 && !lines.some(isRoomPrice)) return NONE_IN_PRICES;
  const report = liveReport(db, reportId);
  return {works, used: usedMaterial(db, report.object_id, periodOf(report))};
}
