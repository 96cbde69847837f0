/** The closed value sets of the books, in the order in which their values are offered. */

export const OBJECT_STATUSES = ['active', 'done', 'archived'] as const;
export type ObjectStatus = (typeof OBJECT_STATUSES)[number];

export const WORK_UNITS = ['м', 'шт', 'точка', 'м²', 'компл', 'ч'] as const;
export const EXTRA_WORK_UNITS = ['м³', 'кг', 'л', 'упак', 'рейс', 'смена'] as const;
/** Every unit a work can have; the extra ones reach the price list only from outside this phone. */
export const ALL_WORK_UNITS = [...WORK_UNITS, ...EXTRA_WORK_UNITS] as const;
export type WorkUnit = (typeof ALL_WORK_UNITS)[number];

export const EXTRA_UNITS_ON: boolean = false;

/** The units a user chooses from. */
export function workUnits(withExtra = EXTRA_UNITS_ON): readonly WorkUnit[] {
  return withExtra ? ALL_WORK_UNITS : WORK_UNITS;
}

export const PURCHASE_SOURCES = ['receipt_llm', 'manual', 'voice_llm'] as const;
export type PurchaseSource = (typeof PURCHASE_SOURCES)[number];

export const OUTPUT_SOURCES = ['voice_llm', 'manual'] as const;
export type OutputSource = (typeof OUTPUT_SOURCES)[number];

export const CASH_KINDS = ['in', 'out'] as const;
export type CashKind = (typeof CASH_KINDS)[number];

export const CASH_CATEGORIES = [
  'customer_payment',
  'material',
  'consumables',
  'fuel',
  'tools',
  'other',
  'brigade_payout',
] as const;
export type CashCategory = (typeof CASH_CATEGORIES)[number];

export const CONSUMABLES_MODES = ['items', 'monthly_sum'] as const;
export type ConsumablesMode = (typeof CONSUMABLES_MODES)[number];

export const CONTENT_PACK_KINDS = [
  'preset',
  'norms',
  'onboarding',
  'rules',
  'report_extras',
  'insights',
] as const;

export const LLM_JOB_KINDS = ['voice_output', 'receipt', 'voice_receipt', 'report_text'] as const;

export const LLM_JOB_STATUSES = ['pending', 'processing', 'done', 'failed'] as const;
export type LlmJobStatus = (typeof LLM_JOB_STATUSES)[number];

/** Why a request to the server failed. */
export const SERVER_ERROR_KINDS = [
  'network',
  'server',
  'rejected',
  'quota',
  'invalid_output',
  'consent',
] as const;
export type ServerErrorKind = (typeof SERVER_ERROR_KINDS)[number];

export const RENDER_MODES = ['device', 'server'] as const;
