import {groupBy} from './group-by';
import {lineAmount, roundMoney, sumKopecks} from './money';
import type {Money} from './money';
import {isWorthReminding} from './object-finance';
import {requirePositiveQty, roundQty, totalQty} from './quantity';
import type {Quantity} from './quantity';
import {customerZone, reportZones} from './report-model';
import type {FactRow, ReportModel, ReportRow, UsedMaterial} from './report-model';

export type ReportLineKind = 'work' | 'material' | 'extra';

/** One line of a customer report: the fact from the ledger beside what the customer is billed. */
export interface ReportLine {
  kind: ReportLineKind;
  /** Material sold from stock in this report, as opposed to material used by the work. */
  stock?: boolean;
  reusable?: boolean;
  zone?: string;
  /** The work type or the material; lines of older versions and charges have none. */
  source_id?: string;
  /** On stored lines: that has been deleted since, or merged into another. */
  retired?: boolean;
  name: string;
  unit: string;
  /** 0 on lines that the ledger knows nothing of. */
  qty_fact: Quantity;
  /** On a charge, which has none, the percent of the material that it costs, in hundredths. */
  price_fact: Money;
  /** 0 leaves the line out of the bill. */
  qty_billed: Quantity;
  price_billed: Money;
  is_adjusted: boolean;
  /** The billed price was typed by hand; markups leave it alone. */
  price_overridden?: boolean;
  /** What a markup starts from when the fact price is 0: the material's average price. */
  price_base?: Money;
  /** Outputs recorded from this report. */
  output_ids?: string[];
  /** Write-offs made by this report. */
  writeoff_ids?: string[];
}

export interface LineTotals {
  fact: Money;
  billed: Money;
}

/** The order in which the bill shows its lines. */
const KINDS: readonly ReportLineKind[] = ['work', 'material', 'extra'];

export function factLines(rows: readonly FactRow[], kind: ReportLineKind = 'work'): ReportLine[] {
  return rows.map(({source_id, name, unit, qty, price, zone}) => ({
    kind,
    ...(zone && {zone}),
    ...(source_id && {source_id}),
    name,
    unit,
    qty_fact: qty,
    price_fact: price,
    qty_billed: qty,
    price_billed: price,
    is_adjusted: false,
  }));
}

/** A charge that the ledger knows nothing of, such as delivery. With a percent its price follows the material. */
export function extraLine(
  name: string,
  unit: string,
  qty: number,
  price: Money,
  percent = 0,
): ReportLine {
  const billed = roundQty(qty);
  requirePositiveQty('Количество', billed);
  return {
    kind: 'extra',
    name,
    unit,
    qty_fact: 0,
    price_fact: Math.round(percent * 100),
    qty_billed: billed,
    price_billed: price,
    is_adjusted: true,
  };
}

export function markAdjusted<Line extends ReportLine>(line: Line): Line {
  return {
    ...line,
    is_adjusted: line.qty_billed !== line.qty_fact || line.price_billed !== line.price_fact,
  };
}

/** Material by fact, as opposed to what this report has taken from stock. */
export function isUsedByWork({kind, stock, qty_fact}: ReportLine): boolean {
  return kind === 'material' && !stock && qty_fact > 0;
}

/** Work of the bill's own days. */
export const isRecordedWork = ({kind, qty_fact}: Pick<ReportLine, 'kind' | 'qty_fact'>): boolean =>
  kind === 'work' && qty_fact > 0;

/** Whether an earlier bill may have left it out. */
export const isFromEarlier = ({kind, stock, source_id, qty_fact}: ReportLine): boolean =>
  kind !== 'extra' && !stock && source_id !== undefined && qty_fact === 0;

/** Material used by the work is billed only when the customer pays for material by fact. */
function isVisible(line: ReportLine, includeMaterials: boolean): boolean {
  return includeMaterials || !isUsedByWork(line);
}

/** Stored without being shown, as opposed to a line that the user took out himself. */
export function isHiddenMaterial(stored: ReportLine): boolean {
  return isUsedByWork(stored) && stored.qty_billed === 0 && !stored.is_adjusted;
}

/**
 * Whether the customer pays for the material that the work used: unless the user has left it out, also for
 * what is still to come. Older versions left out lines of his choice altogether, and gave none a source.
 */
export function billsUsedMaterial(stored: readonly ReportLine[]): boolean {
  const used = stored.filter(isUsedByWork);
  if (used.length > 0) return !used.some(isHiddenMaterial);
  return stored.every(line => line.qty_fact === 0 || line.source_id !== undefined);
}

/** The figures by which a line is known for what it is. */
export type LineFigures = Pick<
  ReportLine,
  'kind' | 'name' | 'qty_fact' | 'price_fact' | 'qty_billed' | 'price_billed' | 'price_overridden'
>;

/** How many percent of the billed material the charge costs; null for one with a price of its own. */
export function percentOfMaterial(line: LineFigures): number | null {
  const {kind, price_fact, price_overridden} = line;
  return kind === 'extra' && price_fact !== 0 && !price_overridden ? price_fact / 100 : null;
}

export function shareOfMaterial(material: Money, percent: number): Money {
  return roundMoney((material * percent) / 100);
}

/** The lines that go into the bill, in its order. Charges in percent are priced by the material among them. */
export function visibleLines<Line extends ReportLine>(
  lines: readonly Line[],
  includeMaterials: boolean,
): Line[] {
  const visible = lines.filter(line => isVisible(line, includeMaterials));
  const ofKind = (kind: ReportLineKind) => visible.filter(line => line.kind === kind);
  const priced = (line: Line): Line => {
    const percent = percentOfMaterial(line);
    if (percent === null) return line;
    const price_billed = shareOfMaterial(reportTotals(ofKind('material')).billed, percent);
    return price_billed === line.price_billed ? line : {...line, price_billed};
  };
  return KINDS.flatMap(ofKind).map(priced);
}

/**
 * The lines as they are stored: hidden material too, with a billed quantity of 0, or a price typed for
 * it would be gone when it is shown again. It counts as adjusted only if the user took it out himself and
 * left others in: who shows it again after he had taken all out wants it back.
 */
export function linesToStore(
  lines: readonly ReportLine[],
  includeMaterials: boolean,
): ReportLine[] {
  const hidden = lines.filter(line => !isVisible(line, includeMaterials));
  const isLeftIn = ({qty_billed}: ReportLine) => qty_billed > 0;
  const isPartlyOut = hidden.some(isLeftIn);
  return [
    ...visibleLines(lines, includeMaterials),
    ...hidden.map(line => ({
      ...line,
      qty_billed: 0,
      is_adjusted: isPartlyOut && !isLeftIn(line),
    })),
  ];
}

/** The stored line as it was before it was hidden. */
export function shownAgain(stored: ReportLine): ReportLine {
  return isHiddenMaterial(stored) ? markAdjusted({...stored, qty_billed: stored.qty_fact}) : stored;
}

/** Free work is still work done; free material would only raise questions. */
export function isNamedOnBill(line: LineFigures): boolean {
  const isMaterial = line.kind === 'material' || percentOfMaterial(line) !== null;
  return line.qty_billed > 0 && (line.price_billed !== 0 || !isMaterial);
}

/** Everything that went into the object, with a price where the customer pays for it. */
export function usedMaterials(
  lines: readonly ReportLine[],
  includeMaterials: boolean,
): UsedMaterial[] {
  return lines
    .filter(line => line.kind === 'material')
    .flatMap((line): UsedMaterial[] => {
      const {name, unit, qty_fact, qty_billed, price_billed} = line;
      if (isVisible(line, includeMaterials) && isNamedOnBill(line)) {
        const amount = lineAmount(qty_billed, price_billed);
        return [{name, unit, qty: qty_billed, price: price_billed, amount}];
      }
      return qty_fact > 0 ? [{name, unit, qty: qty_fact, price: null, amount: null}] : [];
    });
}

export function reportTotals(lines: readonly LineFigures[]): LineTotals {
  return {
    fact: sumKopecks(lines.map(line => lineAmount(line.qty_fact, line.price_fact))),
    billed: sumKopecks(lines.map(line => lineAmount(line.qty_billed, line.price_billed))),
  };
}

export function sectionTotals(
  lines: readonly ReportLine[],
): Record<ReportLineKind | 'all', LineTotals> {
  const totalsOf = (kind: ReportLineKind) => reportTotals(lines.filter(line => line.kind === kind));
  return {
    work: totalsOf('work'),
    material: totalsOf('material'),
    extra: totalsOf('extra'),
    all: reportTotals(lines),
  };
}

/** A bill has the same work in several rooms; «Спальня под ключ» names its own. */
export function lineTitle({zone, name}: {zone?: string | null; name: string}): string {
  return zone && !name.startsWith(zone) ? `${zone} · ${name}` : name;
}

/** The line that brings a bill to the price that was agreed for everything. */
export const FOR_ALL = 'Округление';

export const isForAll = ({name}: Pick<ReportLine, 'name'>): boolean => name === FOR_ALL;

function billedRow(line: ReportLine): ReportRow {
  const {unit, qty_billed: qty, price_billed: price} = line;
  const amount = lineAmount(qty, price);
  // A customer wonders at thousands that are called rounding.
  const isAgreed = isForAll(line) && isWorthReminding(Math.abs(amount));
  const row = {name: isAgreed ? 'По договорённости' : line.name, unit, qty, price, amount};
  if (line.kind === 'material') return {...row, section: 'material'};
  const zone = customerZone(line.zone);
  return {...row, section: 'work', ...(zone && {zone})};
}

/**
 * The rows of the bill that these lines make. A discount or a visit belongs to no room, and stands below them without a
 * heading.
 */
export function billedRows(lines: readonly ReportLine[]): ReportRow[] {
  const named = lines.filter(isNamedOnBill);
  const isCharge = ({kind, zone}: ReportLine) => kind === 'extra' && !customerZone(zone);
  const own = lines.filter(isRecordedWork);
  const isWhole = own.length > 0 && own.every(({zone}) => !customerZone(zone));
  // A bill that isn't split by rooms only names those which earlier ones have left out.
  const titleOf = (line: ReportLine) => (line.kind === 'work' ? lineTitle(line) : line.name);
  const inRooms = isWhole
    ? named.map(line => ({...line, name: titleOf(line), zone: undefined}))
    : named;
  const recorded = inRooms.filter(line => !isCharge(line)).map(billedRow);
  const zones = reportZones(recorded);
  if (!zones) return inRooms.map(line => billedRow({...line, zone: undefined}));
  return [
    ...zones.flatMap(({title, rows: own}) => own.map(row => ({...row, zone: title}))),
    ...named.filter(isCharge).map(billedRow),
    ...recorded.filter(row => row.section === 'material'),
  ];
}

/** The report as billed: its rows and total come from the given lines. */
export function applyReportLines(model: ReportModel, lines: readonly ReportLine[]): ReportModel {
  const rows = billedRows(lines);
  return {...model, rows, total: sumKopecks(rows.map(row => row.amount))};
}

/** The customer reads what is alike as one row, whatever it cost; only where the sum would be kopecks off, it stays apart. */
export function joinAlike<Row extends UsedMaterial & Pick<ReportRow, 'zone' | 'section'>>(
  rows: readonly Row[],
): Row[] {
  const alike = groupBy(rows, ({section, zone, name, unit, price}) =>
    [section, zone, name, unit, price].join('\0'),
  );
  return [...alike.values()].flatMap(group => {
    const [{price}] = group;
    const qty = totalQty(group);
    const amount = price === null ? null : lineAmount(qty, price);
    const sum = sumKopecks(group.map(row => row.amount ?? 0));
    return sum === (amount ?? 0) ? {...group[0], qty, amount} : group;
  });
}
