import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {reportLines} from '#/db/schema/records';
import type {ReportLine} from '#/domain';
import {chargesOfRoom, formatPeriod, isRoomPrice} from '#/domain';
import {billsInForce} from '#/ledger/bills/billing';
import {isLiveLineOf, linesInRooms} from '#/ledger/bills/stored-lines';
import {roomsOn} from '#/ledger/output/same-room';
import type {SentPeriod} from '#/reports/records/records';

/** What a sent bill charges by the user's own lines for whole rooms. */
export interface RoomPrices {
  bill: SentPeriod;
  lines: readonly ReportLine[];
}

/** Few bills have any: the others need not be read. */
const hasOwnLines = (db: Database, id: string): boolean =>
  hasAny(db, reportLines, and(isLiveLineOf(id), eq(reportLines.kind, 'extra')));

/** Those of the bills of the object, but for this one. */
export const pricesOfRooms = (db: Database, objectId: string, reportId?: string): RoomPrices[] =>
  billsInForce(db, objectId)
    .filter(({id}) => id !== reportId && hasOwnLines(db, id))
    .map(bill => {
      const lines = linesInRooms(db, objectId, bill);
      return {bill, lines: lines.filter(isRoomPrice)};
    })
    .filter(({lines}) => lines.length > 0);

/** The rooms of the object: of its work, the latest first, and those that were charged before any. */
export const roomsOfObject = (db: Database, objectId: string): string[] => [
  ...roomsOn(db, objectId).values(),
  ...pricesOfRooms(db, objectId).flatMap(({lines}) => lines.flatMap(({zone}) => zone ?? [])),
];

/** The customer would pay for a room at its price, and for its work as well. */
export function chargedTwice(bill: readonly ReportLine[], others: readonly RoomPrices[]): string[] {
  const billed = bill.filter(({kind, qty_billed}) => kind === 'work' && qty_billed > 0);
  const pricesIn = (lines: readonly ReportLine[]) =>
    new Set(billed.flatMap(work => chargesOfRoom(lines, work)).map(({name}) => name));
  const noteOn = (name: string, where = '') =>
    `Строка «${name}»${where} стоит за всю комнату, а работы в ней выставлены и здесь. Если они входят в эту цену, уберите их.`;
  return [
    ...Array.from(pricesIn(bill), name => noteOn(name)),
    ...others.flatMap(({bill: other, lines}) =>
      Array.from(pricesIn(lines), name => noteOn(name, ` в отчёте за ${formatPeriod(other)}`)),
    ),
  ];
}
