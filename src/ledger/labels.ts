import type {CashCategory, CashKind, LLM_JOB_KINDS, ObjectStatus} from '#/domain';

export const CASH_CATEGORY_LABEL: Record<CashCategory, string> = {
  customer_payment: 'Оплата заказчика',
  material: 'Материал',
  consumables: 'Расходка',
  fuel: 'Топливо',
  tools: 'Инструмент',
  other: 'Прочее',
  brigade_payout: 'Выплата бригаде',
};

export const CASH_KIND_LABEL: Record<CashKind, string> = {in: 'Приход', out: 'Расход'};

export const OBJECT_STATUS_LABEL: Record<ObjectStatus, string> = {
  active: 'В работе',
  done: 'Завершён',
  archived: 'Архив',
};

export const JOB_KIND_LABEL: Record<(typeof LLM_JOB_KINDS)[number], string> = {
  voice_output: 'Голос',
  receipt: 'Чек / накладная',
  voice_receipt: 'Приход голосом',
  report_text: 'Текст отчёта',
};

/** A newer version of the app may have written categories that this one doesn't know. */
export function cashCategoryLabel(category: string): string {
  return Object.hasOwn(CASH_CATEGORY_LABEL, category)
    ? CASH_CATEGORY_LABEL[category as CashCategory]
    : CASH_CATEGORY_LABEL.other;
}

/** For a record whose material has no row any more. */
export const MATERIAL_GONE = 'материал удалён';
