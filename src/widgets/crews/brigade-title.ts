/**
 * Quotes the trimmed name; a null, missing or blank one gives the bare word.
 */
export function brigadeTitle(name: string | null | undefined): string {
  const trimmed = name?.trim();
  return trimmed ? `Бригада «${trimmed}»` : 'Бригада';
}
