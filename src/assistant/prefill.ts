import {lineAmount, toIsoDate} from '#/domain';
import {unitsAgree} from '#/recognition/voice-buys';
import type {ReceiptItem, ReceiptResult} from '#/server/formats/receipts';
import {totalOrNone} from '#/ui/numbers/typed-numbers';
import type {MatchedLine} from './handoffs';

const SOME_ARE_NEW =
  'Часть позиций не нашёл на складе - станут новыми материалами, проверьте названия';

/** Low enough for the line to be marked for a look. */
const UNMATCHED_CONFIDENCE = 0.5;

/** The assistant's lines as if they had been read from a receipt. */
export function receiptPrefill(lines: readonly MatchedLine[], now = new Date()): ReceiptResult {
  return {
    supplier: null,
    doc_date: toIsoDate(now),
    total: null,
    source: 'voice',
    transcript: null,
    warnings: lines.some(line => !line.materialId) ? [SOME_ARE_NEW] : [],
    items: lines.map(receiptItem),
  };
}

function receiptItem({name, qty, unit, materialUnit, ...line}: MatchedLine): ReceiptItem {
  const price = line.price ?? 0;
  return {
    name,
    material_match: line.materialId,
    qty,
    unit: materialUnit && unitsAgree(unit, materialUnit) ? materialUnit : unit,
    price,
    // The form refuses such a line by its name; it has to open for that.
    amount: totalOrNone(() => lineAmount(qty, price)) ?? 0,
    confidence: line.confidence || UNMATCHED_CONFIDENCE,
  };
}
