/** A browser's own Back belongs to its history. */
export function onBackButton(): () => void {
  return () => {};
}
