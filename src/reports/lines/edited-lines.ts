import type {Money, ReportLine} from '#/domain';
import {
  formatRub,
  groupBy,
  lineAmount,
  lineKey,
  reportTotals,
  sumKopecks,
  visibleLines,
} from '#/domain';
import type {ObjectMarkup} from '#/reports/records/markup';

/** A line while it is edited; the number is its own for as long as the app runs and is never stored. */
export type EditedLine = ReportLine & {uid: number};

/** What the editor and the voice commands work on. */
export interface ReportEditState {
  lines: readonly EditedLine[];
  markup: ObjectMarkup;
  /** Whether the customer pays for the material that the work used. */
  includeMaterials: boolean;
}

let lastUid = 0;

export function newLineUid(): number {
  lastUid += 1;
  return lastUid;
}

export function withUid(line: ReportLine): EditedLine {
  return {...line, uid: newLineUid()};
}

/** What is stored and sent. */
export function billedLines({lines, includeMaterials}: ReportEditState): EditedLine[] {
  return visibleLines(lines, includeMaterials);
}

/** What a percent of the material is taken of. */
export function materialsBilled(state: ReportEditState): Money {
  return reportTotals(billedLines(state).filter(line => line.kind === 'material')).billed;
}

/** Material that costs the object and that the customer doesn't pay for. */
export function materialWarning({lines, includeMaterials}: ReportEditState): string | null {
  if (includeMaterials) return null;
  const unbilled = lines.filter(
    line => line.kind === 'material' && !line.stock && line.qty_fact > 0,
  );
  if (unbilled.length === 0) return null;
  const cost = sumKopecks(unbilled.map(line => lineAmount(line.qty_fact, line.price_fact)));
  return `Материал по факту (${unbilled.length} поз., ${formatRub(cost)} по закупке) в отчёт не включён - заказчику он не продаётся, в марже останется только расходом.`;
}

/** What is stored, with the lines of these keys as they were edited; one taken away stays away. */
export function withEdited(
  stored: readonly ReportLine[],
  edited: readonly EditedLine[],
  keys: ReadonlySet<string>,
): ReportLine[] {
  return [
    ...stored.filter(line => !keys.has(lineKey(line))),
    ...edited.filter(line => keys.has(lineKey(line))),
  ];
}

/**
 * The lines as read again, in place of those on the screen: each stays where it is, under its own
 * number, so that nothing jumps and no field that is typed in starts afresh. New ones follow.
 */
export function renewLines(
  shown: readonly EditedLine[],
  fresh: readonly ReportLine[],
): readonly EditedLine[] {
  const waiting = new Map([...groupBy(fresh, lineKey)].map(([key, lines]) => [key, [...lines]]));
  const kept = shown.flatMap((line): EditedLine[] => {
    const renewed = waiting.get(lineKey(line))?.shift();
    const {uid, output_ids} = line;
    return renewed ? [{...renewed, ...(output_ids && {output_ids}), uid}] : [];
  });
  return [...kept, ...[...waiting.values()].flat().map(withUid)];
}
