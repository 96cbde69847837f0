import type {Money, Quantity} from '#/domain';
import {amountOf, groupBy, roundMoney, roundQty} from '#/domain';
import type {WorkVolume} from '#/ledger/output/norm-material';
import type {OutputLine} from '#/ledger/output/outputs';
import type {UsageCounts} from '#/ledger/output/usage-frequency';
import {byFrequency} from '#/ledger/output/usage-frequency';
import type {PriceLineState} from '#/ledger/prices/object-price-list';
import type {TypedNumber} from '#/ui/numbers/typed-numbers';
import {qtyToInput, readQty, totalOrNone} from '#/ui/numbers/typed-numbers';
import {matchesQuery, SUGGESTED} from '#/widgets/materials/item-search';

/** As typed, by price line. */
export type Volumes = Readonly<Record<string, string>>;

type PricedLine = Required<OutputLine>;

export interface WorkRow extends PriceLineState {
  /** Joins the object's price list when the moved output is saved. */
  pending: boolean;
  /** Shown without being searched for. */
  pinned: boolean;
}

/** The part of the form in which works get their volumes. */
export interface PickedWorks {
  qty: Volumes;
  /** Works that the user picked or added, to give each a volume. */
  picked: readonly string[];
}

/** How the list of works is shown; no part of the record. */
export interface WorkList {
  /** New works that the user added while the form was open, in this order. */
  added: readonly string[];
  showAll: boolean;
  filter: string;
}

interface WorkSources {
  price: readonly Omit<PriceLineState, 'removed'>[];
  /** Works that the record or the draft holds, though they have left the price list since. */
  removed: readonly PriceLineState[];
  /** Works of a moved output that the other object's price list lacks. */
  pending: readonly PriceLineState[];
  /** Works that the record held when the form opened or was moved. */
  recorded: ReadonlySet<string>;
}

/** The works that have to be shown all the same, or their volumes would get lost unnoticed. */
export function worksOffList(
  price: readonly {object_work_id: string}[],
  recorded: readonly string[],
  qty: Volumes,
): string[] {
  const listed = new Set(price.map(work => work.object_work_id));
  const typed = Object.keys(qty).filter(id => qty[id]?.trim());
  return [...new Set([...recorded, ...typed])].filter(id => !listed.has(id));
}

export function workRows(
  {price, removed, pending, recorded}: WorkSources,
  uses: UsageCounts,
  added: readonly string[],
): WorkRow[] {
  const rows = [
    ...pending.map(work => ({...work, removed: false, pending: true})),
    ...removed.map(work => ({...work, pending: false})),
    ...price.map(work => ({...work, removed: false, pending: false})),
  ].map(work => {
    const id = work.object_work_id;
    return {...work, pinned: work.pending || recorded.has(id) || added.includes(id)};
  });
  return orderOutputWorks(
    byFrequency(rows, uses, row => row.work_type_id),
    recorded,
    added,
  );
}

/** The record's own works first, those just added last, where the user is looking. */
export function orderOutputWorks<Row extends {object_work_id: string}>(
  rows: readonly Row[],
  pinned: ReadonlySet<string>,
  added: readonly string[],
): Row[] {
  const place = ({object_work_id: id}: Row) => {
    const joined = added.indexOf(id);
    if (joined >= 0) return 2 + joined;
    return pinned.has(id) ? 0 : 1;
  };
  return [...rows].sort((a, b) => place(a) - place(b));
}

/** Whether a list is short enough to be shown whole. */
export function fewWorks(count: number): boolean {
  return count <= SUGGESTED + 1;
}

export function splitWorks(
  rows: readonly WorkRow[],
  {qty, picked}: PickedWorks,
  {showAll, filter}: WorkList,
): {shown: WorkRow[]; hidden: WorkRow[]} {
  const isShown = (row: WorkRow) =>
    fewWorks(rows.length) ||
    row.pinned ||
    picked.includes(row.object_work_id) ||
    Boolean(qty[row.object_work_id]) ||
    (showAll && matchesQuery(row, filter));
  return {shown: rows.filter(isShown), hidden: rows.filter(row => !isShown(row))};
}

/** As it will be recorded; −1 stands for one that can't be, such as less than a thousandth. */
function volumeOf({kind, value}: TypedNumber): Quantity {
  const rounded = roundQty(value ?? 0);
  return kind === 'bad' || (rounded === 0 && value) ? -1 : rounded;
}

/** `refused` names the works whose volumes can't be recorded, and those that were picked and got none. */
export function readVolumes(
  rows: readonly WorkRow[],
  {qty, picked}: PickedWorks,
  prices: Readonly<Record<string, Money>>,
): {items: PricedLine[]; refused: string[]} {
  const lines = rows.map(({object_work_id, price}) => {
    return {
      object_work_id,
      qty: volumeOf(readQty(qty[object_work_id] ?? '')),
      price: prices[object_work_id] ?? price,
    };
  });
  return {
    items: lines.filter(line => line.qty > 0),
    refused: rows
      .filter(({object_work_id: id}, index) => {
        const volume = lines[index]!.qty;
        return volume < 0 || (volume === 0 && picked.includes(id));
      })
      .map(row => row.name),
  };
}

/** Who had no price when the object began may have put it into his price list since. */
export const askedPrice = ({price, default_price}: WorkRow): Money => price || default_price;

/** What the price list asks for the work, where the form has another price for it. */
export function listedPrice(work: WorkRow, prices: Readonly<Record<string, Money>>): Money | null {
  const asked = askedPrice(work);
  const own = prices[work.object_work_id] ?? work.price;
  return own === asked || work.removed || work.pending ? null : asked;
}

/** The form has one volume and one price for a work, while a dictated output may hold it twice. */
export function mergedLines(lines: readonly PricedLine[]): PricedLine[] {
  const byWork = groupBy(lines, line => line.object_work_id);
  return Array.from(byWork, ([object_work_id, own]) => {
    const qty = own.reduce((sum, line) => sum + line.qty, 0);
    const worth = own.reduce((sum, line) => sum + line.qty * line.price, 0);
    return {object_work_id, qty: roundQty(qty), price: roundMoney(worth / qty)};
  });
}

/** A work that the edit has left as it was keeps the lines it was saved with, and so its sum. */
export function withSavedLines(
  items: readonly PricedLine[],
  saved: readonly PricedLine[],
): PricedLine[] {
  return items.flatMap(item => {
    const own = saved.filter(line => line.object_work_id === item.object_work_id);
    const [merged] = mergedLines(own);
    if (merged?.qty !== item.qty || merged.price !== item.price) return [item];
    return own.map(({object_work_id, qty, price}) => ({object_work_id, qty, price}));
  });
}

/** Those that can be recorded. */
export function volumesOf(qty: Volumes): WorkVolume[] {
  return Object.entries(qty).flatMap(([object_work_id, text]) => {
    const volume = volumeOf(readQty(text));
    return volume > 0 ? {object_work_id, qty: volume} : [];
  });
}

/** None when a mistyped volume comes to more than money can hold. */
export function outputTotal(items: readonly PricedLine[]): Money | null {
  return totalOrNone(() => amountOf(items));
}

/** The works without what is recorded already. */
export function onlyNew(
  {qty, picked}: PickedWorks,
  again: ReadonlyMap<string, Quantity>,
): PickedWorks {
  const rest = Object.entries(qty).flatMap(([id, text]) => {
    if (!again.has(id)) return [[id, text] as const];
    const more = roundQty((readQty(text).value ?? 0) - again.get(id)!);
    return more > 0 ? [[id, qtyToInput(more)] as const] : [];
  });
  const left = Object.fromEntries(rest);
  return {qty: left, picked: picked.filter(id => id in left || !again.has(id))};
}
