// One for all: on the phone `localeCompare` builds a collator for each comparison.
const russian = new Intl.Collator('ru');

/** The order of the Russian alphabet, for `sort`. */
export function inRussian(a: string, b: string): number {
  return russian.compare(a, b);
}
