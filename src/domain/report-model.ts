import {formatDate} from './dates';
import type {Period} from './dates';
import {groupBy} from './group-by';
import {formatRub, kopecks, lineAmount, sumKopecks} from './money';
import type {Money} from './money';
import {isWorthReminding} from './object-finance';
import {totalQty} from './quantity';
import type {Quantity} from './quantity';
import {capitalized} from './capitalized';
import {trimEnd} from './trim-end';

/** Work done or material used in the period, as the ledger holds it. */
export interface FactRow {
  /** The work type or the material. */
  source_id?: string;
  name: string;
  unit: string;
  qty: Quantity;
  price: Money;
  zone?: string | null;
}

export interface ReportRow {
  /** Only on rows as the books have them; no document carries it. */
  source_id?: string;
  name: string;
  unit: string;
  qty: Quantity;
  price: Money;
  amount: Money;
  /** Only while the rows are split by zones. */
  zone?: string;
  /** Only on rows made from report lines. */
  section?: 'work' | 'material';
}

export interface CustomerMaterial {
  name: string;
  unit: string;
  qty: Quantity;
}

/** Price and amount are null for material that was used but is not billed. */
export interface UsedMaterial {
  name: string;
  unit: string;
  qty: Quantity;
  price: Money | null;
  amount: Money | null;
}

export interface ReportParty {
  name: string;
  phone: string | null;
}

export interface ReportModel {
  performer: ReportParty;
  customer: ReportParty;
  foreman: ReportParty;
  object: {name: string; address: string | null};
  period: Period;
  rows: ReportRow[];
  total: Money;
  photos: string[];
  intro: string | null;
  generated_at: string;
  customer_materials: CustomerMaterial[];
  used_materials?: UsedMaterial[];
}

export interface ReportModelInput extends Pick<
  ReportModel,
  'performer' | 'customer' | 'foreman' | 'object' | 'period'
> {
  lines: readonly FactRow[];
  photos: readonly string[];
  intro?: string | null;
  generatedAt: string;
  customerMaterials?: readonly CustomerMaterial[];
  zones?: boolean;
}

/** A titled part of the report: a section or a zone. */
export interface ReportSection {
  title: string;
  rows: ReportRow[];
  subtotal: Money;
}

/** Title of the rows without a zone while the report is split by zones. */
export const NO_ZONE = 'Без зоны';

const CREW_PREFIX = /^\s*бригада(?:\s*«[^»]*»+)?\s*(?::|$)/i;
const ORDINAL = /(\d)\s*-?\s*(?:ый|ой|ий|й)(?=\s|$)/g;
const ANY_ORDINAL = /(\d)\s*-?\s*(?:[ыои]?й|[аь]?я|[оь]?е)(?=\s|$)/g;
const TEENS = 'один две три четыр пят шест сем восем девят'.split(' ').map(n => `${n}надцат`);
const ORDINALS = [
  ...'перв втор трет четверт пят шест седьм восьм девят десят'.split(' '),
  ...TEENS,
  'двадцат',
];

/** What the customer reads of an output's note: the crew's name in front is not his business. */
export function customerZone(note: string | null | undefined): string | null {
  return note?.replace(CREW_PREFIX, '').trim() || null;
}

/** Where a bill in rooms lists work with this note. */
export const roomInBill = (note: string | null | undefined): string =>
  customerZone(note) ?? NO_ZONE;

/** The crew that an output's note names in front; null for the user's own work. */
export function crewInNote(note: string | null | undefined): string | null {
  return zoneKey(note?.match(CREW_PREFIX)?.[0]);
}

/** The same for two names that are written alike. It goes into what is stored: `roomKey` tells rooms apart. */
export function zoneKey(zone: string | null | undefined): string | null {
  const folded = (zone ?? '').toLowerCase().replaceAll('ё', 'е').replace(/\s+/g, ' ');
  return trimEnd(folded, '.,;:!').trim().replace(ORDINAL, '$1-й') || null;
}

function numberInWords(word: string): string {
  const index = ORDINALS.indexOf(word.replace(/.[йяе]$/, ''));
  return index < 0 ? word : String(index + 1);
}

/** «с/у», «с.у.» and «сан. узел» are a «санузел». */
export const bathroomSpelt = (name: string): string =>
  name.replace(/(?<![а-я])с(?:ан)?[./ ]*у(?:зел)?(?![а-я])\.?/gi, 'санузел');

/** «Гостинная» is «Гостиная», «Кладовка» is «Кладовая», and «Ванна» is «Ванная». */
const asHeard = (word: string): string =>
  word.replace(/([а-я])\1/g, '$1').replace(/(?:ка|ая)$/, 'а');

/**
 * Two texts with one key name the same room: «4 группа», «Группа 4», «4-я группа» and «Четвёртая группа», or «Ванная»
 * and «Ванная комната».
 */
export function roomKey(zone: string | null | undefined): string | null {
  const key = zoneKey(zone);
  if (!key) return null;
  const spelt = bathroomSpelt(key).replace(ANY_ORDINAL, '$1');
  const all = spelt.split(' ').map(word => asHeard(numberInWords(word)));
  const named = all.filter(word => word !== 'комната');
  // «Комната 2 этаж» is but one of those on «2 этаж».
  const words = named.some(word => /\p{L}/u.test(word) && word !== 'этаж') ? named : all;
  // Of several numbers the place tells which is whose.
  const isInAnyOrder = words.filter(word => /\d/.test(word)).length < 2;
  return (isInAnyOrder ? words.sort() : words).join(' ');
}

/** The most frequent spelling of each room, by room key in order of first appearance. */
export function zoneTitles(rows: readonly Pick<FactRow, 'zone'>[]): Map<string, string> {
  const counts = new Map<string, number>();
  const leaders = new Map<string, {title: string; count: number}>();
  for (const {zone} of rows) {
    const key = roomKey(zone);
    if (!zone || !key) continue;
    // It heads a part of the bill, and a crew often writes it small.
    const title = capitalized(zone.replace(/\s+/g, ' ').trim());
    const count = (counts.get(title) ?? 0) + 1;
    counts.set(title, count);
    if (count > (leaders.get(key)?.count ?? 0)) leaders.set(key, {title, count});
  }
  return new Map([...leaders].map(([key, {title}]) => [key, title]));
}

function mergeRows(rows: readonly FactRow[]): ReportRow[] {
  const groups = groupBy(rows, ({source_id, name, unit, price}) =>
    [source_id, name, unit, price].join('\0'),
  );
  return [...groups.values()].map(group => {
    const {source_id, name, unit, price} = group[0];
    const qty = totalQty(group);
    return {...(source_id && {source_id}), name, unit, qty, price, amount: lineAmount(qty, price)};
  });
}

function totalAmount(rows: readonly ReportRow[]): Money {
  return sumKopecks(rows.map(row => row.amount));
}

/**
 * Merges equal rows. They are split by zones, those without one last: when there are at least two, or any at
 * all where that is asked for.
 */
export function aggregateReportRows(
  rows: readonly FactRow[],
  options: {zones?: boolean} = {},
): ReportRow[] {
  const located = rows.map(row => ({...row, zone: customerZone(row.zone)}));
  const titles = zoneTitles(located);
  const fewest = options.zones ? 1 : 2;
  if (options.zones === false || titles.size < fewest) return mergeRows(located);

  const byZone = groupBy(located, row => roomKey(row.zone));
  return [...titles, [null, NO_ZONE] as const].flatMap(([key, zone]) =>
    mergeRows(byZone.get(key) ?? []).map(row => ({...row, zone})),
  );
}

export function aggregateCustomerMaterials<Material extends CustomerMaterial>(
  materials: readonly Material[],
): Material[] {
  const groups = groupBy(materials, material => [material.name, material.unit].join('\0'));
  return [...groups.values()]
    .map(group => ({...group[0], qty: totalQty(group)}))
    .filter(material => material.qty > 0);
}

export function buildReportModel(input: ReportModelInput): ReportModel {
  const {performer, customer, foreman, object, period} = input;
  const rows = aggregateReportRows(input.lines, {zones: input.zones});
  return {
    performer,
    customer,
    foreman,
    object,
    period,
    rows,
    total: totalAmount(rows),
    photos: [...input.photos],
    intro: input.intro ?? null,
    generated_at: input.generatedAt,
    customer_materials: aggregateCustomerMaterials(input.customerMaterials ?? []),
  };
}

function section(title: string, rows: ReportRow[]): ReportSection {
  return {title, rows, subtotal: totalAmount(rows)};
}

/** Null when the report has no material rows, and so needs no sections. */
export function reportSections(rows: readonly ReportRow[]): ReportSection[] | null {
  const materials = rows.filter(row => row.section === 'material');
  if (materials.length === 0) return null;
  const works = rows.filter(row => row.section !== 'material');
  return [section('Работы', works), section('Материалы', materials)].filter(
    ({rows: own}) => own.length > 0,
  );
}

/** The rows outside the material section by zone, or null when none of them has one, as the price of a whole flat. */
export function reportZones(rows: readonly ReportRow[]): ReportSection[] | null {
  const works = rows.filter(row => row.section !== 'material');
  if (!works.some(row => row.zone && row.zone !== NO_ZONE)) return null;
  const zones = [...groupBy(works, row => roomKey(row.zone) ?? roomKey(NO_ZONE)).values()].map(
    own => section(own[0].zone || NO_ZONE, own),
  );
  return [
    ...zones.filter(({title}) => title !== NO_ZONE),
    ...zones.filter(({title}) => title === NO_ZONE),
  ];
}

/** What the customer has paid of this total before, and what is left; null where that is nothing to speak of. */
export const paidLine = (total: Money, paid: Money): string | null =>
  total > 0 && isWorthReminding(paid)
    ? `Уже оплачено: ${formatRub(paid)}, к оплате ${formatRub(restToPay(total, paid))}`
    : null;

export const restToPay = (total: Money, paid: Money): Money => Math.max(0, kopecks(total - paid));

/** The report in a few words, to be sent as a message. */
export function customerText({object, period, rows, total}: ReportModel, paid: Money = 0): string {
  const sections =
    reportSections(rows) ?? (rows.length > 0 ? [{title: 'Работы', subtotal: total}] : []);
  return [
    `${object.name}, ${formatDate(period.from)} - ${formatDate(period.to)}`,
    ...sections.map(
      ({title, subtotal}) =>
        `${title === 'Материалы' ? 'Материал' : title}: ${formatRub(subtotal)}`,
    ),
    `Итого: ${formatRub(total)}`,
    paidLine(total, paid),
  ]
    .filter(line => line !== null)
    .join('\n');
}
