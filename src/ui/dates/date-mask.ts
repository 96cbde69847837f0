import {maskRuDate} from '#/domain';

const digitsIn = (text: string) => text.replace(/\D/g, '').length;

/**
 * Where the cursor belongs after an edit inside a date: the mask rewrites the text, and an input
 * whose text is rewritten puts its cursor to the end. Null when the end is where it belongs.
 */
export function cursorAfterEdit(before: string, typed: string): number | null {
  const shorter = Math.min(before.length, typed.length);
  let start = 0;
  while (start < shorter && before[start] === typed[start]) start++;
  let kept = 0;
  while (kept < shorter - start && before.at(-1 - kept) === typed.at(-1 - kept)) kept++;

  const digits = digitsIn(maskRuDate(typed.slice(0, typed.length - kept)));
  const masked = maskRuDate(typed);
  const cursor = digits + Number(digits > 2) + Number(digits > 4);
  return cursor < masked.length ? cursor : null;
}
