import type {LineTotals, Money, ReportLine} from '#/domain';
import {formatRub, isUsedByWork, kopecks, sectionTotals} from '#/domain';
import type {EditedLine, ReportEditState} from '#/reports/lines/edited-lines';
import {billedLines, materialsBilled} from '#/reports/lines/edited-lines';

export interface TotalRow {
  label: string;
  sums: string[];
}

interface EditorView {
  works: EditedLine[];
  materials: EditedLine[];
  extras: EditedLine[];
  /** How much material the work used, whether it is billed or not. */
  materialHint: string;
  /** Otherwise there is nothing to leave out yet, and no line to remember the choice. */
  hasUsedMaterial: boolean;
  /** What a charge in percent is taken of. */
  materialsBilled: Money;
  totals: TotalRow[];
}

/** The cards and the totals of the editor, which show what the customer is billed for. */
export function editorView(state: ReportEditState): EditorView {
  const visible = billedLines(state);
  const ofKind = (kind: ReportLine['kind']) => visible.filter(line => line.kind === kind);
  const materials = ofKind('material');
  const used = state.lines.filter(isUsedByWork).length;
  return {
    works: ofKind('work'),
    materials: [
      ...materials.filter(isUsedByWork),
      ...materials.filter(line => !isUsedByWork(line)),
    ],
    extras: ofKind('extra'),
    materialHint:
      used > 0
        ? `списано на объект за период: ${used} поз.`
        : 'за период материал на объект не списывали',
    hasUsedMaterial: used > 0,
    materialsBilled: materialsBilled(state),
    totals: totalRows(visible),
  };
}

function totalRows(lines: readonly ReportLine[]): TotalRow[] {
  const {work, material, extra, all} = sectionTotals(lines);
  const hasExtras = lines.some(line => line.kind === 'extra');
  return [
    {label: 'Работы', sums: comparison(work)},
    {label: 'Материалы', sums: comparison(material)},
    ...(hasExtras ? [{label: 'Сверх учёта', sums: ['нет в учёте', formatRub(extra.billed)]}] : []),
    {label: 'Итого', sums: comparison(all)},
  ];
}

/** By fact, in the report and, where they differ, the difference. */
export function comparison({fact, billed}: LineTotals): string[] {
  const difference = formatRub(kopecks(billed - fact));
  return [
    formatRub(fact),
    formatRub(billed),
    ...(billed === fact ? [] : [billed > fact ? `+${difference}` : difference]),
  ];
}
