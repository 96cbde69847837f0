/*
 * Checks where the cursor lands once the mask has rewritten an edited date. Each case gives the
 * text before the edit and the raw input after it, and expects the masked text with a bar at the
 * cursor.
 */
import {expect, test} from 'vitest';
import {maskRuDate} from '#/domain';
import {cursorAfterEdit} from './date-mask';

/** The text with the cursor drawn in. */
function shown(before: string, typed: string): string {
  const masked = maskRuDate(typed);
  // Null stands for the end of the text, so the bar is drawn there.
  const cursor = cursorAfterEdit(before, typed) ?? masked.length;
  return `${masked.slice(0, cursor)}|${masked.slice(cursor)}`;
}

test.each([
  ['typing on', '12', '123', '12.3|'],
  ['typing the last digit', '12.03.202', '12.03.2026', '12.03.2026|'],
  ['deleting at the end', '12.3', '12.', '12|'],
  ['deleting in the middle', '12.03.2026', '12.3.2026', '12|.32.026'],
  ['deleting a point', '12.03.2026', '1203.2026', '12|.03.2026'],
  ['inserting in the middle', '12.32.026', '12.032.026', '12.0|3.2026'],
  ['deleting the first digit', '12.03.2026', '2.03.2026', '|20.32.026'],
  ['pasting over everything', '01.01.2025', '05.03.2026', '05.03.2026|'],
  ['pasting into an empty field', '', '05.03.2026', '05.03.2026|'],
  ['clearing', '12.03.2026', '', '|'],
])('%s: %s becomes %s', (_, before, typed, expected) => {
  expect(shown(before, typed)).toBe(expected);
});
