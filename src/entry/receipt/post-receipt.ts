import type {Handoff} from '#/assistant/handoffs/handoffs';
import {bookHandoff} from '#/assistant/handoffs/handoffs';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError, forRow} from '#/db/domain-error';
import type {Money} from '#/domain';
import {amountOf, isAboutSame, isFuel, isTool, mapById, sumKopecks, totalQty} from '#/domain';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import {createManualPurchase, enterPaidBeside} from '#/ledger/buying/purchases';
import type {Job} from '#/ledger/jobs/jobs';
import {confirmJob, discardJob, getJob, jobFiles, listJobs} from '#/ledger/jobs/jobs';
import {lineAmountToStore} from '#/ledger/limits';
import type {CashInput} from '#/ledger/money/cash';
import {listMaterials} from '#/ledger/stock/materials';
import {readLine} from '#/recognition/jobs/typed-lines';
import {namesThing} from '#/recognition/matching';
import type {ReceiptItem} from '#/server/formats/receipts';
import {readQty} from '#/ui/numbers/typed-numbers';
import {openForm} from '#/widgets/forms/form-state';
import {openCorrections} from './corrected-purchase';
import type {OpenedReceipt} from './open-receipt';
import {openJobReceipt} from './open-receipt';
import {makingSum} from './paid-sum';
import {readReceipt} from './read-receipt';
import type {ReceiptLine} from './receipt-lines';
import {isCorrection, isRecounted, paidFor, paidForLine, takenLines, unitOf} from './receipt-lines';

/** The form as the user has checked it. */
export interface ReceiptEntry {
  supplier: string;
  /** Null while the field names no day. */
  docDate: string | null;
  /** The object, null for the warehouse. */
  place: string | null;
  /** Off where the switch isn't offered. */
  fromCustomer: boolean;
  lines: readonly ReceiptLine[];
}

/** What is wrong with the first line that can't be booked as it is typed; null when all can. */
export function firstTrouble(
  {fromCustomer, lines}: Pick<ReceiptEntry, 'fromCustomer' | 'lines'>,
  from: OpenedReceipt['from'],
): {key: number; text: string} | null {
  // On a receipt a price of 0 is a gift; in speech and on a package it was never told.
  const needsPrice = !fromCustomer && (from === 'voice' || from === 'package');
  for (const line of takenLines(lines)) {
    const {key, name} = line;
    const figures = readLine(line);
    if (!figures || figures.qty <= 0) {
      return {key, text: `Проверьте количество и цену: «${name}»`};
    }
    if (needsPrice && figures.price === 0) {
      return {key, text: `Укажите цену: «${name}» (или отметьте «Материал заказчика»)`};
    }
  }
  return null;
}

/** `printed` is the document's own total, where it has one. */
export function receiptInput(
  entry: ReceiptEntry,
  from: OpenedReceipt['from'],
  printed: Money | null = null,
): PurchaseInput {
  const {supplier, docDate, place, fromCustomer, lines} = entry;
  if (!docDate) throw new DomainError('Проверьте дату документа');
  const trouble = firstTrouble(entry, from);
  if (trouble) throw new DomainError(trouble.text);
  const taken = takenLines(lines);
  const goods = taken.filter(({target}) => target !== 'expense');
  const expenses = taken.flatMap(line => {
    const amount = goods.includes(line) || fromCustomer ? 0 : paidForLine(line);
    return expenseOf(line.name, amount, {place, docDate});
  });
  if (goods.length + expenses.length === 0) throw new DomainError('Нет позиций для прихода');
  const total = fromCustomer ? null : paidFor(taken, printed);
  const paid = total === null ? null : total - sumKopecks(expenses.map(({amount}) => amount));
  const priced = goods.map(purchaseLine);
  // What 240 kilos don't make of the sum of their sacks is no matter of other lines.
  const amounts = goods.map((line, at) =>
    isRecounted(line) ? paidForLine(line) : amountOf([priced[at]!]),
  );
  const items = paid === null ? priced : makingSum(priced, paid, amounts);
  return {
    supplier,
    doc_date: docDate,
    object_id: place,
    items,
    expenses,
    is_customer_supplied: fromCustomer,
  };
}

/** What a purchase has beside material; nothing where it was free. */
export function expenseOf(
  note: string,
  amount: Money,
  {place, docDate}: {place: string | null; docDate: string},
): CashInput[] {
  if (amount <= 0) return [];
  const category = isTool(note) ? 'tools' : isFuel(note) ? 'fuel' : 'other';
  const object_id = category === 'tools' ? null : place;
  return [{kind: 'out', op_date: docDate, amount, note, category, object_id}];
}

function purchaseLine(line: ReceiptLine): PurchaseLine {
  const {
    name,
    printed: written_name = name,
    unit,
    target,
    consumable,
    perPack: pack,
    unlike,
  } = line;
  const figures = readLine(line)!;
  forRow(name, () => lineAmountToStore(figures.qty, figures.price));
  const card =
    target === 'new'
      ? {new_material: {name, unit, is_consumable: consumable}, unlike}
      : {material_id: target};
  return {...card, ...figures, written_unit: unitOf(line), written_name, pack};
}

/** A paper may name nothing but a drill, which makes no purchase. */
export function bookReceipt(
  db: Database,
  input: PurchaseInput,
  deps: ServiceDeps,
  from?: Job | null,
): void {
  if (input.items.length > 0) createManualPurchase(db, input, deps);
  else enterPaidBeside(db, deps.now(), input, deps);
  if (input.source !== 'voice_llm') closeTold(db, input, from, deps);
}

/** Photos and a PDF pass to the purchase. Gives the files that no purchase has, which the caller deletes. */
export function postJobReceipt(
  db: Database,
  jobId: string,
  input: PurchaseInput,
  deps: ServiceDeps,
): string[] {
  const write = (tx: Database) => {
    const job = getJob(tx, jobId)!;
    const isVoice = job.kind === 'voice_receipt';
    const files = jobFiles(job);
    const source = isVoice ? 'voice_llm' : 'receipt_llm';
    const photo_uris = isVoice ? [] : files;
    const booked = {...input, source, photo_uris, llm_raw: job.result_json} as const;
    bookReceipt(tx, booked, deps, job);
    return isVoice || input.items.length === 0 ? files : [];
  };
  return confirmJob(db, jobId, write, deps);
}

/** What was told of the goods before their receipt was photographed or typed is in the books with that. */
function closeTold(
  tx: Database,
  {doc_date, object_id = null, items}: PurchaseInput,
  from: Job | null | undefined,
  deps: ServiceDeps,
): void {
  const cards = mapById(listMaterials(tx));
  // «Ротбанд» may be on the paper only.
  const printed = ({written_name, new_material, material_id}: PurchaseLine) =>
    [written_name, (new_material ?? cards.get(material_id!))!.name].join(' ');
  // Another brand was bought than he had the card of.
  const isOf = ({name, material_match}: ReceiptItem, line: PurchaseLine) =>
    (material_match && material_match === line.material_id) || namesThing(name, printed(line));
  // Who told of two coils, one by one, has yet to book the other.
  let left = items;
  const isBooked = (opened: OpenedReceipt) => {
    const {day, objectId, isReturn, result} = opened;
    const {total, items: told} = result;
    const isOther = day !== doc_date || objectId !== object_id;
    // What it changes in another purchase is yet to be put right there.
    if (isOther || isReturn || told.some(one => one.is_correction)) return false;
    const lines = told.map(one => left.filter(line => isOf(one, line)));
    if (told.length === 0 || lines.some(({length}) => length === 0)) return false;
    const sum = total ?? sumKopecks(told.map(({amount}) => amount));
    if (sum) return isAboutSame(sum, amountOf([...new Set(lines.flat())]));
    // Fewer sacks than he told are another purchase; a bucket is booked as its litres.
    const {fields} = openForm(readReceipt(tx, opened), day)!;
    return fields.lines.every(({qty}, at) => {
      const {value} = readQty(qty);
      return value !== null && value <= totalQty(lines[at]!);
    });
  };
  for (const job of listJobs(tx, ['done'])) {
    const isBefore = from ? job.id !== from.id && job.created_at <= from.created_at : true;
    const told = isBefore && job.kind === 'voice_receipt' && openJobReceipt(job);
    if (!told || !isBooked(told)) continue;
    left = left.filter(line => !told.result.items.some(one => isOf(one, line)));
    discardJob(tx, job.id, deps);
  }
}

/** What only corrected purchases that stand by now is done, also for who leaves it without a word. */
export function closeCorrected(db: Database, jobId: string, deps: ServiceDeps): void {
  const opened = openJobReceipt(getJob(db, jobId));
  const lines = opened?.draft?.fields.lines ?? [];
  // What he hasn't gone to correct may only look like it: its purchase is yet to be entered.
  const isSettled = lines.every(
    ({target, corrects}) => target === 'skip' || corrects?.purchase || corrects?.expense,
  );
  const isDone =
    isSettled &&
    isCorrection(lines) &&
    openCorrections(db, lines, listMaterials(db), opened!.day).length === 0;
  if (isDone) discardJob(db, jobId, deps);
}

/** False, and nothing booked, when another form has booked the proposal already. */
export function postProposedReceipt(
  db: Database,
  handoff: Handoff<'receipt'>,
  input: PurchaseInput,
  deps: ServiceDeps,
): boolean {
  return bookHandoff(handoff, () => {
    const llm_raw = JSON.stringify({assistant: handoff.lines});
    bookReceipt(db, {...input, source: 'voice_llm', llm_raw}, deps);
    return `позиций ${input.items.length}`;
  });
}
