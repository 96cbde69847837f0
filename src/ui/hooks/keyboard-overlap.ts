/**
 * How much of the window's bottom the keyboard covers beyond what the layout has given up.
 * A window that did not shrink also leaves its bottom inset under the keyboard.
 */
export function keyboardOverlap(
  keyboardHeight: number,
  windowShrink: number,
  bottomInset: number,
  addInset: boolean,
): number {
  if (keyboardHeight <= 0) return 0;
  const pad = Math.max(0, keyboardHeight - windowShrink);
  return addInset && windowShrink < 1 ? pad + bottomInset : pad;
}
