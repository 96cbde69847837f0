import {parseQty, roundQty} from '#/domain';

const NUMBER = String.raw`[\d.,]+`;
const SUM = new RegExp(`^-?${NUMBER}(?:[+-]${NUMBER})+$`);

/** «12+8+15» worked out as text; null when the text is no sum, as for a single number. */
export function evalSum(text: string): string | null {
  const typed = text.replace(/\s/g, '').replaceAll('\u2212', '-');
  if (!SUM.test(typed)) return null;
  let total = 0;
  for (const term of typed.match(/[+-]?[^+-]+/g) ?? []) {
    const value = parseQty(term.replace(/^\+/, ''));
    if (value === null) return null;
    total += value;
  }
  const result = String(roundQty(total)).replace('.', ',');
  // Past 21 digits a number is written with an exponent or as a word, which no field reads back.
  return parseQty(result) === null ? null : result;
}

/** Whether a field shows its «+», «−» and «=» keys for this value; a minus in front is no sum yet. */
export function holdsOperator(value: string): boolean {
  return /[+\u2212-]/.test(value.replace(/^-/, ''));
}
