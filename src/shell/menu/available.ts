/** Names what lies behind a row: the parts that this build has. */
export function availableParts(parts: readonly (string | false)[]): string {
  return parts.filter(Boolean).join(', ');
}
