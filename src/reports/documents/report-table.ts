/*
 * Flattens a report into the list of lines that its table shows, from headings and numbered items
 * to sums and the total. Grouping and subtotals come from reportSections and reportZones; the code
 * here only sets the order, the titles and the numbers.
 */
import type {Money, ReportModel, ReportRow, ReportSection} from '#/domain';
import {reportSections, reportZones} from '#/domain';

type PartKind = 'section' | 'zone';

/** A line of the bill's table, whichever document draws it. */
export type TableLine =
  | {kind: PartKind | 'none'; title: string}
  | {kind: 'item'; number: number; row: ReportRow}
  | {kind: `${PartKind}-sum` | 'total'; title: string; sum: Money};

/** The rows, numbered through, under their sections and zones with the sum of each; last the total. */
export function reportTable({rows, total}: ReportModel): TableLine[] {
  let count = 0;
  // Numbers are given out at the moment of the call through the shared `count`, so calls must run
  // in the order in which the rows are shown.
  const items = (own: readonly ReportRow[]) =>
    own.map((row): TableLine => ({kind: 'item', number: ++count, row}));
  // Rows without a zone follow the zones with no heading of their own, as a discount does.
  const worked = (own: readonly ReportRow[]) => {
    const zones = reportZones(own.filter(row => row.zone));
    if (!zones) return items(own);
    return [
      ...zones.flatMap(zone => part('zone', zone, items(zone.rows), `Итого: ${zone.title}`)),
      ...items(own.filter(row => !row.zone)),
    ];
  };
  // When reportSections gives nothing, the works stand without section headings or section sums.
  const lines =
    reportSections(rows)?.flatMap(section =>
      section.title === 'Работы'
        ? part('section', section, worked(section.rows), 'Итого по работам')
        : part('section', section, items(section.rows), 'Итого по материалам'),
    ) ?? worked(rows);
  if (lines.length === 0) lines.push({kind: 'none', title: 'За период работ нет'});
  return [...lines, {kind: 'total', title: 'Итого', sum: total}];
}

function part(
  kind: PartKind,
  {title, subtotal}: ReportSection,
  lines: readonly TableLine[],
  sumTitle: string,
): TableLine[] {
  return [{kind, title}, ...lines, {kind: `${kind}-sum`, title: sumTitle, sum: subtotal}];
}
