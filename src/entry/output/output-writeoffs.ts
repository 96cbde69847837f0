import type {Quantity, WriteoffAllocation} from '#/domain';
import {NOTHING_TAKEN, qtyOn, roundQty, takenBy} from '#/domain';
import type {ManualOutputDraft} from '#/ledger/output/output-drafts';
import {takenInstead} from '#/ledger/output/corrected-material';
import type {DraftWriteoff} from '#/ledger/output/norm-material';
import {placeInOrder} from '#/ledger/past/records';
import type {Material} from '#/ledger/stock/materials';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import {qtyByMaterial} from '#/ledger/output/outputs';

/** What the user made of the proposed write-offs, and what they added. */
export type WriteoffChoices = Pick<ManualOutputDraft, 'wo' | 'woOff' | 'woSwap' | 'extraWo'>;

/** A line that the consumption norms propose, or that the record came with. */
export interface NormLine {
  /** The proposed material. */
  id: string;
  name: string;
  /** So much of the proposed material. */
  asked: {qty: Quantity; unit: string};
  /** None when what is typed is no quantity, or the norm's can't be told in the unit of what is taken instead. */
  qty: Quantity | null;
  /** What the quantity field shows. */
  text: string;
  off: boolean;
  /** What is written off: the proposed material, or the one taken in its place. */
  material_id: string;
}

type Proposal = Pick<DraftWriteoff, 'material_id' | 'name' | 'qty' | 'unit'>;
type Quantities = Readonly<Record<string, Quantity>>;
type Materials = ReadonlyMap<string, Pick<Material, 'name' | 'unit'>>;
type Typed = Pick<WriteoffChoices, 'wo' | 'woSwap'>;

/** Stands for a quantity that can't be read; saving stops at it. */
export const UNREADABLE = -1;

/** What stands for material taken in place of a proposed one gets the line of that one. */
export function recognizeSwaps(
  {wo, woSwap}: Typed,
  proposals: readonly Proposal[],
  materials: ReadonlyMap<string, Pick<Material, 'id' | 'name' | 'unit' | 'is_reusable'>>,
): Typed {
  const swapped = {wo: {...wo}, woSwap: {...woSwap}};
  const used = new Map(Object.entries(wo).map(([id, text]) => [id, readQty(text).value]));
  for (const [material_id, taken] of takenInstead(used, proposals, materials)) {
    swapped.wo[material_id] = wo[taken]!;
    delete swapped.wo[taken];
    swapped.woSwap[material_id] = taken;
  }
  return swapped;
}

export function isLineOff(
  materialId: string,
  qty: Quantity,
  woOff: Readonly<Record<string, boolean>>,
  offByDefault: Quantities,
): boolean {
  const left = offByDefault[materialId];
  return woOff[materialId] ?? (left !== undefined && Math.abs(left - qty) < 1e-9);
}

/** `fromRecord`: the form began with the write-offs of a saved output, which all get a line. */
export function normLines(
  proposals: readonly Proposal[],
  {wo, woOff, woSwap}: WriteoffChoices,
  materials: Materials,
  offByDefault: Quantities,
  fromRecord: boolean,
): NormLine[] {
  const proposed = new Set(proposals.map(line => line.material_id));
  const others = Object.entries(fromRecord ? wo : {}).flatMap(([material_id, text]) => {
    const material = materials.get(material_id);
    if (!material || proposed.has(material_id)) return [];
    return {...material, material_id, qty: readQty(text).value ?? 0};
  });
  return [...proposals, ...others].map(({material_id: id, name, unit, qty}) => {
    const typed = wo[id];
    const swapped = woSwap[id] ?? id;
    // The material taken instead may have left the stock list since.
    const taken = materials.get(swapped);
    const asked = {qty, unit};
    const counted = taken ? qtyOn(taken, asked) : qty;
    return {
      id,
      name,
      asked,
      qty: typed === undefined ? counted : readQty(typed).value,
      text: typed ?? (counted === null ? '' : qtyToInput(counted)),
      off: isLineOff(id, qty, woOff, offByDefault),
      material_id: taken ? swapped : id,
    };
  });
}

function toWriteOff(material_id: string, qty: Quantity | null): WriteoffLine {
  return {material_id, qty: qty === null || qty < 0 ? UNREADABLE : qty};
}

export function writeoffLines(
  norms: readonly NormLine[],
  extra: WriteoffChoices['extraWo'],
): WriteoffLine[] {
  return [
    ...norms.filter(line => !line.off).map(line => toWriteOff(line.material_id, line.qty)),
    // A material that was picked and got no quantity yet can't be read either: dropped, it would stay in stock.
    ...extra.flatMap(({material_id, qty}) =>
      material_id ? toWriteOff(material_id, readQty(qty).value) : [],
    ),
  ];
}

/** What an edit gives back before it books anew. */
export interface Returned {
  /** Of this, what can be taken for the object of the form. */
  qty: Quantity;
  /** Of this, what is taken again from where it came. */
  again: WriteoffAllocation;
  /** Where the record stands in the order of entries, unless it goes to another object. */
  at?: string;
  /** It came from the warehouse of another device: only that one knows what is left there. */
  isElsewhere?: boolean;
}

export const NOTHING_RETURNED: Returned = {qty: 0, again: NOTHING_TAKEN};

export function returnedMaterial(
  writeoffs: readonly Writeoff[],
  objectId: string | null,
  goesAlong = false,
): Map<string, Returned> {
  // What lay on another object stays there, but work takes along what it has used.
  const isHere = writeoffs.every(line => line.object_id === objectId);
  const at = writeoffs.map(placeInOrder)[0];
  const isOfOther = writeoffs.some(line => line.elsewhere);
  return new Map(
    Array.from(takenBy(writeoffs), ([id, taken]) => {
      const {customer, objectOwn, warehouse} = taken;
      const from = isOfOther && warehouse > 0 && {isElsewhere: true};
      const all = roundQty(customer + objectOwn + warehouse);
      if (isHere) return [id, {qty: all, again: taken, at, ...from}];
      const again = {...NOTHING_TAKEN, objectOwn: goesAlong ? objectOwn : 0};
      return [id, {qty: roundQty(again.objectOwn + warehouse), again, ...from}];
    }),
  );
}

/** What has to come out of the stock as it is now: a sum a material, less what the edit gives back. */
export function linesToCheck(
  lines: readonly WriteoffLine[],
  returned: ReadonlyMap<string, Returned>,
): WriteoffLine[] {
  const isKnown = ({material_id, qty}: WriteoffLine) =>
    qty > 0 && !returned.get(material_id)?.isElsewhere;
  const taken = lines.filter(isKnown);
  const sums = qtyByMaterial(taken);
  return Array.from(sums, ([material_id, qty]) => ({
    material_id,
    qty: roundQty(qty - (returned.get(material_id)?.qty ?? 0)),
  })).filter(line => line.qty > 0);
}
