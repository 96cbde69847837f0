import type {Quantity, ReportLine} from '#/domain';
import {
  asRecorded,
  chargesOfRoom,
  isFromEarlier,
  isPriceOfWork,
  markAdjusted,
  mergeAddedLine,
  roomKey,
  roundQty,
} from '#/domain';
import type {EditedLine} from '#/reports/lines/edited-lines';
import {withUid} from '#/reports/lines/edited-lines';

type Lines = readonly EditedLine[];

export function replaceLine(lines: Lines, changed: EditedLine): EditedLine[] {
  return lines.map(line => (line.uid === changed.uid ? changed : line));
}

export function addLine(lines: Lines, added: ReportLine): EditedLine[] {
  return mergeAddedLine(lines, added, withUid);
}

/** Work just recorded, under the title that its zone has in the report. */
export function addWork(lines: Lines, added: ReportLine): EditedLine[] {
  const known = lines.find(line => roomKey(line.zone) === roomKey(added.zone));
  return addLine(lines, known?.zone ? {...added, zone: known.zone} : added);
}

export function withoutLine(lines: Lines, uid: number): EditedLine[] {
  return lines.filter(line => line.uid !== uid);
}

/** What the books have comes back with them, so it stays as a line that bills nothing. */
export function leaveOut(lines: Lines, line: EditedLine): EditedLine[] {
  return line.qty_fact > 0
    ? replaceLine(lines, markAdjusted({...line, qty_billed: 0}))
    : withoutLine(lines, line.uid);
}

/** The works with the material that came with them out of earlier bills. */
export function leaveOutWorks(lines: Lines, works: Lines): Lines {
  const rooms = new Set(works.filter(isFromEarlier).map(({zone}) => roomKey(zone)));
  const isAlong = (line: EditedLine) =>
    line.kind === 'material' && isFromEarlier(line) && rooms.has(roomKey(line.zone));
  return works.reduce(
    leaveOut,
    lines.filter(line => !isAlong(line)),
  );
}

/** `removed` is how much of the line's work has left the books; other work may remain in it. */
export function takeOutWork(lines: Lines, line: EditedLine, removed: Quantity): EditedLine[] {
  const qty_fact = roundQty(line.qty_fact - removed);
  if (!(qty_fact > 0)) return withoutLine(lines, line.uid);
  const qty_billed = Math.max(0, roundQty(line.qty_billed - removed));
  const {output_ids: _, ...remaining} = line;
  return replaceLine(lines, markAdjusted({...remaining, qty_fact, qty_billed}));
}

/** What `before` a change had no price for all of a room is in that price now; what has lost its price is as it was. */
export function followRoomPrices(before: Lines, lines: Lines): Lines {
  const pricesIn = (of: Lines) => {
    // A recorded price that is put off stands for the work of its room all the same.
    const prices = of.map(asRecorded).filter(isPriceOfWork);
    return (line: EditedLine) => chargesOfRoom(prices, line).length > 0;
  };
  const [hadPrice, hasPrice] = [pricesIn(before), pricesIn(lines)];
  return lines.flatMap(line => {
    if (line.kind !== 'work' || hadPrice(line) === hasPrice(line)) return line;
    const {qtyWithoutPrice = line.qty_fact, ...own} = line;
    return hasPrice(line)
      ? leaveOut([line], {...line, qtyWithoutPrice: line.qty_billed})
      : markAdjusted({...own, qty_billed: qtyWithoutPrice});
  });
}
