/** What there is to say of a thing, in one line. */
export function inLine(...parts: readonly (string | number | false | null | undefined)[]): string {
  return parts.filter(Boolean).join(' · ');
}
