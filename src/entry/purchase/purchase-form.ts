import {storedJson} from '#/db/stored-json';
import type {Money} from '#/domain';
import {kopecksToInput, lineAmount, nearestKopeck, sumKopecks} from '#/domain';
import {costing} from '#/entry/receipt/paid-sum';
import {intoLine} from '#/widgets/materials/created-material';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import type {Material} from '#/ledger/stock/materials';
import {ReceiptResultSchema} from '#/server/formats/receipts';
import {newLineKey} from '#/ui/kit/line-key';
import {readAmount, readQty, totalOrNone, typedQty} from '#/ui/numbers/typed-numbers';
import type {ChosenPlace} from '#/widgets/places/place-options';

export interface PurchaseEntryLine {
  key: number;
  material_id: string | null;
  /** As typed, like the price. */
  qty: string;
  price: string;
  /** What a unit did cost, where that has parts of a kopeck: it holds as long as the price isn't typed anew. */
  paid?: number;
}

/** What the user entered, but for the date. */
export interface PurchaseEntry {
  /** The object, null for the warehouse. */
  place: string | null;
  supplier: string;
  lines: readonly PurchaseEntryLine[];
  photos: readonly string[];
  /** The switches as the user left them, whether they are shown or not. */
  fromCustomer: boolean;
  noDocument: boolean;
}

export function withNewLine(lines: readonly PurchaseEntryLine[]): PurchaseEntryLine[] {
  return [...lines, {key: newLineKey(lines), material_id: null, qty: '', price: ''}];
}

export function withMaterial(
  lines: readonly PurchaseEntryLine[],
  material_id: string,
  asking: number | null,
): PurchaseEntryLine[] {
  return intoLine(lines, material_id, asking, withNewLine);
}

/** Rounded as it will be booked; what a customer brings has no price, whatever was typed before. */
function readLine({material_id, qty, price, paid}: PurchaseEntryLine, fromCustomer: boolean) {
  const typed = readAmount(price).value;
  const isAsPaid = paid !== undefined && nearestKopeck(paid) === typed;
  return {
    material_id,
    qty: typedQty(qty),
    price: fromCustomer ? 0 : isAsPaid ? paid : typed,
  };
}

/** The lines to be booked; null while one of them lacks something. */
export function purchaseLines(
  lines: readonly PurchaseEntryLine[],
  fromCustomer: boolean,
): PurchaseLine[] | null {
  const complete = lines.flatMap(line => {
    const {material_id, qty, price} = readLine(line, fromCustomer);
    return material_id && qty > 0 && price !== null ? [{material_id, qty, price}] : [];
  });
  return complete.length === lines.length ? complete : null;
}

/** What the first line that has its material still lacks to be booked. */
export function lackingIn(
  lines: readonly PurchaseEntryLine[],
  fromCustomer: boolean,
  materials: readonly Pick<Material, 'id' | 'name'>[],
): string | null {
  for (const line of lines) {
    const {qty, price} = readLine(line, fromCustomer);
    const card = materials.find(({id}) => id === line.material_id);
    if (card && (qty <= 0 || price === null)) {
      return `Впишите ${qty > 0 ? 'цену' : 'количество'}: «${card.name}».`;
    }
  }
  return null;
}

/** Of a corrected purchase, without what went back to the shop whole. All of it isn't left out: that is a deletion. */
export function withoutReturned(lines: readonly PurchaseEntryLine[]): readonly PurchaseEntryLine[] {
  const left = lines.filter(({material_id, qty}) => !material_id || readQty(qty).value !== 0);
  return left.length > 0 ? left : lines;
}

/** Whether the purchase loses the card: another of its lines may still have some of it. */
export function isGone(
  id: string,
  lines: readonly PurchaseEntryLine[],
  left: readonly PurchaseEntryLine[],
): boolean {
  const isIn = (some: readonly PurchaseEntryLine[]) => some.some(line => line.material_id === id);
  return isIn(lines) && !isIn(left);
}

/** Corrected lines: one that went to another card counts as before until its quantity is typed anew. */
export function countedAsBefore(
  items: readonly PurchaseLine[],
  lines: readonly PurchaseEntryLine[],
  before: readonly PurchaseEntryLine[],
  materials: readonly Pick<Material, 'id' | 'unit'>[],
): PurchaseLine[] {
  return items.map((item, at) => {
    const old = before.find(({key, qty}) => key === lines[at]!.key && qty === lines[at]!.qty);
    return {...item, written_unit: materials.find(({id}) => id === old?.material_id)?.unit};
  });
}

/** Of the lines that can be read so far; null once it outgrows what the app can hold. */
export function purchaseTotal(
  lines: readonly PurchaseEntryLine[],
  fromCustomer: boolean,
): Money | null {
  const readable = lines.map(line => readLine(line, fromCustomer));
  return totalOrNone(() =>
    sumKopecks(readable.map(({qty, price}) => (price === null ? 0 : lineAmount(qty, price)))),
  );
}

/** The material turned out to be bought: lines without a price get that of their receipt, or what it costs on average. */
export function customerOff(
  lines: readonly PurchaseEntryLine[],
  materials: readonly Pick<Material, 'id' | 'avg_price'>[],
  llm_raw?: string | null,
): PurchaseEntryLine[] {
  const averages = new Map(materials.map(({id, avg_price}) => [id, avg_price]));
  const {data: read} = ReceiptResultSchema.safeParse(storedJson(llm_raw));
  // Only the order tells which line is which.
  const printed = read?.items.length === lines.length ? read.items : [];
  return lines.map((line, at) => {
    if ((readAmount(line.price).value ?? 0) > 0) return line;
    const paid = (printed[at]?.amount ?? 0) / (readQty(line.qty).value || 1);
    const average = averages.get(line.material_id ?? '') ?? 0;
    const price = paid > 0 ? paid : average;
    if (price <= 0) return line;
    return {
      ...line,
      price: kopecksToInput(nearestKopeck(price)),
      ...(!Number.isInteger(price) && {paid: price}),
    };
  });
}

export interface TypedPurchase extends Pick<PurchaseInput, 'expenses'> {
  items: PurchaseLine[];
  docDate: string;
  fromCustomer: boolean;
}

export function purchaseInput(
  {place, supplier, photos, noDocument}: PurchaseEntry,
  {items, docDate, fromCustomer, expenses}: TypedPurchase,
): PurchaseInput {
  return {
    object_id: place,
    supplier,
    doc_date: docDate,
    items: items.flatMap(line =>
      Number.isInteger(line.price) ? line : costing(line, lineAmount(line.qty, line.price)),
    ),
    expenses,
    photo_uris: photos,
    is_customer_supplied: fromCustomer,
    no_document: noDocument && photos.length === 0,
  };
}

/** Some of the lines go to another place, but never all of them. */
export function canSplit(
  marked: ReadonlySet<string>,
  items: readonly {id: string}[],
  place: ChosenPlace,
): boolean {
  const count = items.filter(item => marked.has(item.id)).length;
  return place !== undefined && count > 0 && count < items.length;
}
