/** An iPhone installs no package, so there is none to compare. */
export function buildCode(): number | null {
  return null;
}
