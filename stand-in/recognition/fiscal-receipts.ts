/*
 * Turns the QR code of a till receipt into the receipt's lines, each matched to a material by the
 * model. The code's three numbers find a receipt that fileFiscalReceipt stored earlier; its lines
 * go to the model numbered, and `matched` joins the answers back to them by that number. Names,
 * quantities and prices in the reply come from the stored receipt, and the model adds only the
 * match, the unit, the confidence and the warnings.
 */
import type {Money} from '#/domain';
import {lineAmount, parseFiscalQr} from '#/domain';
import type {ReceiptResult} from '#/server/formats/receipts';
import {ReceiptQrRequestSchema} from '#/server/formats/receipts';
import type {Family} from '../frame/family';
import {readJson} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';
import type {Reading} from './recognise';
import {recognitionRoute, words} from './recognise';
import {roomFor} from './uploads';

/** As a QR code names them. */
export interface FiscalNumbers {
  fn: string;
  i: string;
  fp: string;
}

/** The tax service's record of a receipt. */
export interface FiscalReceipt {
  supplier: string | null;
  doc_date: string;
  total: Money;
  /** `amount` where it isn't quantity times price. */
  items: {name: string; qty: number; price: Money; amount?: Money}[];
}

/** A QR code holds no lines, and no tax service is behind this server: it knows the receipts filed with it. */
export const fiscalReceipts: Family = {
  tables: `
    CREATE TABLE fiscal_receipts (
      fn TEXT NOT NULL,
      fd TEXT NOT NULL,
      fp TEXT NOT NULL,
      receipt TEXT NOT NULL,
      PRIMARY KEY (fn, fd, fp)
    );`,
  routes: [
    recognitionRoute('/llm/receipt-qr', {
      task: 'receipt_match',
      maxBytes: roomFor(0),
      // recognitionRoute runs this before it asks for a model, so a bad or unknown code gets its
      // 422 or 404 even where no model is connected.
      read(incoming, {store}) {
        const {qr, context} = readJson(incoming, ReceiptQrRequestSchema);
        const receipt = receiptOfCode(store, qr);
        // The index is the only link between a line and its match, so both sides have to count
        // from 0 in the stored order.
        const lines = receipt.items.map((item, index) => ({index, ...item}));
        return {context, receipt, parts: [words(`Строки чека:\n${JSON.stringify(lines)}`)]};
      },
      tidy: (reading, {receipt}) => matched(receipt, reading),
    }),
  ],
};

export function fileFiscalReceipt(
  store: Store,
  {fn, i, fp}: FiscalNumbers,
  receipt: FiscalReceipt,
): void {
  // `i` goes into the column `fd`, the name under which parseFiscalQr returns it. The insert is
  // plain, so filing the same three numbers twice fails on the primary key.
  store.run('INSERT INTO fiscal_receipts VALUES (?, ?, ?, ?)', fn, i, fp, JSON.stringify(receipt));
}

function receiptOfCode(store: Store, qr: string): FiscalReceipt {
  const code = parseFiscalQr(qr);
  if (!code) throw new Refusal(422, 'Это не QR-код кассового чека.');
  const row = store.get<{receipt: string}>(
    'SELECT receipt FROM fiscal_receipts WHERE fn = ? AND fd = ? AND fp = ?',
    code.fn,
    code.fd,
    code.fp,
  );
  if (!row) throw new Refusal(404, 'Чек не найден в ФНС');
  return JSON.parse(row.receipt) as FiscalReceipt;
}

function matched(
  receipt: FiscalReceipt,
  {matches, warnings}: Reading<'receipt_match'>,
): ReceiptResult {
  const items = receipt.items.map((item, index) => {
    // The receipt's own lines are walked, so a match with an unknown index is dropped, and the
    // first of two with the same index wins. A line without a match stays, with null, «шт» and
    // confidence 0. A stored amount of 0 also stays, as `??` replaces only null and undefined.
    const match = matches.find(own => own.index === index);
    return {
      ...item,
      amount: item.amount ?? lineAmount(item.qty, item.price),
      material_match: match?.material_match ?? null,
      unit: match?.unit ?? 'шт',
      confidence: match?.confidence ?? 0,
    };
  });
  return {...receipt, items, warnings, source: 'fns'};
}
