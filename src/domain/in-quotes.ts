const MOST_SHOWN = 60;

/** The beginning of what was said, enough to know it by. */
export function inQuotes(said: string, most = MOST_SHOWN): string {
  const letters = [...said];
  return `«${letters.length > most ? `${letters.slice(0, most).join('')}…` : said}»`;
}
