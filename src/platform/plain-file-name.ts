/**
 * Turns a file name into plain ASCII: Russian letters are transliterated, and each run of other
 * unsuitable characters becomes one underscore.
 */
const LATIN: Record<string, string> = {
  ...{а: 'a', б: 'b', в: 'v', г: 'g', д: 'd', е: 'e', ё: 'e', ж: 'zh', з: 'z', и: 'i', й: 'y'},
  ...{к: 'k', л: 'l', м: 'm', н: 'n', о: 'o', п: 'p', р: 'r', с: 's', т: 't', у: 'u', ф: 'f'},
  ...{х: 'h', ц: 'ts', ч: 'ch', ш: 'sh', щ: 'sch', ъ: '', ы: 'y', ь: '', э: 'e', ю: 'yu', я: 'ya'},
};

/** The name in letters that every program leaves as they are. */
export function plainFileName(name: string): string {
  // Composing comes first: an "й" stored as "и" plus a combining breve would otherwise end as
  // `i_`, not `y`.
  return name
    .normalize()
    .replace(/[а-яё]/gi, letter => {
      const latin = LATIN[letter.toLowerCase()]!;
      // "Щ" gives `Sch`; "Ъ" stays empty.
      return letter === letter.toLowerCase()
        ? latin
        : latin.charAt(0).toUpperCase() + latin.slice(1);
    })
    .replace(/[^\w.-]+/g, '_');
}
