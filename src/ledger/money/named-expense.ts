/*
 * Picks a cash category from the words of a comment: fuel, tools and other are tried in this
 * order, the first match wins, and null means that nothing matched.
 */
import type {CashCategory} from '#/domain';
import {isTool} from '#/domain';

const NAMED = {
  fuel: /бензин|заправ|топлив|соляр|дизел/i,
  tools: /инструмент|св[её]рл[оа]/i,
  other: /парковк|такси|возврат заказчику/i,
} satisfies Partial<Record<CashCategory, RegExp>>;

/** What the comment says that the money was spent on. */
export function namedExpense(note: string | null | undefined): keyof typeof NAMED | null {
  const words = note ?? '';
  if (NAMED.fuel.test(words)) return 'fuel';
  if (NAMED.tools.test(words) || isTool(words)) return 'tools';
  return NAMED.other.test(words) ? 'other' : null;
}
