import type {ReceiptItem} from '#/server/formats/receipts';

export const RECEIPT_ROUTE = '/llm/receipt';

/** The context of a job for a photographed receipt. */
export const RECEIPT_JOB = {kind: 'receipt', object_id: null, ctx: {materials: []}} as const;

/** What the model reads on it. */
export const RECEIPT = {supplier: 'База', doc_date: null, total: null, items: [], warnings: []};

/** The body of a 402. */
export function limitUntil(resets_at: string) {
  const message = 'Лимит чеков исчерпан.';
  return {detail: {code: 'quota_exceeded', category: 'receipt', remaining: 0, resets_at, message}};
}

/** A line of it: ten dowels at 2 ₽, which match no material. */
export function receiptItem(values: Partial<ReceiptItem> = {}): ReceiptItem {
  const item = {name: 'Дюбель', material_match: null, qty: 10, unit: 'шт', price: 200, ...values};
  return {amount: Math.round(item.qty * (item.price ?? 0)), confidence: 0.9, ...item};
}
