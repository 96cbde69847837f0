import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {reportLines} from '#/db/schema/records';
import type {ReportLine} from '#/domain';
import {chargesOfRoom, formatPeriod, formatRub, isRoomPrice, reportTotals} from '#/domain';
import {billsInForce} from '#/ledger/bills/billing';
import {isLiveLineOf, linesInRooms} from '#/ledger/bills/stored-lines';
import {roomsOn} from '#/ledger/output/same-room';
import type {SentPeriod} from '#/reports/records/records';

export interface OtherBill {
  bill: SentPeriod;
  lines: readonly ReportLine[];
}

const hasOwnLines = (db: Database, id: string): boolean =>
  hasAny(db, reportLines, and(isLiveLineOf(id), eq(reportLines.kind, 'extra')));

/** Those with prices for rooms, which are few, or all where this bill has one: its room may be charged in any. */
export const billsOfRooms = (
  db: Database,
  objectId: string,
  own?: {reportId: string; hasPrice: boolean},
): OtherBill[] =>
  billsInForce(db, objectId)
    .filter(({id}) => id !== own?.reportId && (own?.hasPrice || hasOwnLines(db, id)))
    .map(bill => ({bill, lines: linesInRooms(db, objectId, bill)}));

/** The rooms of the object: of its work, the latest first, and those that were charged before any. */
export const roomsOfObject = (db: Database, objectId: string): string[] => [
  ...roomsOn(db, objectId).values(),
  ...billsOfRooms(db, objectId).flatMap(({lines}) =>
    lines.filter(isRoomPrice).flatMap(({zone}) => zone ?? []),
  ),
];

/** The prices for whole rooms whose work is billed as well, with what it comes to. */
const besideWork = (prices: readonly ReportLine[], lines: readonly ReportLine[]) =>
  prices.flatMap(price => {
    const works = lines.filter(
      line =>
        line.kind === 'work' && line.qty_billed > 0 && chargesOfRoom([price], line).length > 0,
    );
    return works.length > 0 ? [{name: price.name, work: reportTotals(works).billed}] : [];
  });

/** The customer would pay for a room at its price, and for its work as well. */
export function chargedTwice(bill: readonly ReportLine[], others: readonly OtherBill[]): string[] {
  const noteOn = (price: string, where: string, way: string) =>
    `Строка ${price} стоит за всю комнату, а работы в ней выставлены и ${where}. Если они входят в эту цену, ${way}.`;
  const noteHere = (price: string) => noteOn(price, 'здесь', 'уберите их');
  const notes = [
    ...besideWork(bill, bill).map(({name}) => noteHere(`«${name}»`)),
    ...others.flatMap(other => {
      const there = `в отчёте за ${formatPeriod(other.bill)}`;
      return [
        ...besideWork(other.lines, bill).map(({name}) => noteHere(`«${name}» ${there}`)),
        ...besideWork(bill, other.lines).map(({name, work}) =>
          noteOn(`«${name}»`, `${there} на ${formatRub(work)}`, 'уменьшите её'),
        ),
      ];
    }),
  ];
  return [...new Set(notes)];
}
