const MOST_SHOWN = 60;

/** The beginning of what was said, enough to know it by. */
export function inQuotes(said: string): string {
  return `«${said.length > MOST_SHOWN ? `${said.slice(0, MOST_SHOWN)}…` : said}»`;
}
