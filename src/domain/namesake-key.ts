/**
 * Letter case, blanks, «ё», the sign in «3×1,5», its decimal point and the kind of hyphen make no other
 * work or material; any other spelling does.
 */
export function namesakeKey({name, unit}: {name: string; unit: string}): string {
  return `${plain(name)}|${plain(unit)}`;
}

function plain(text: string): string {
  return text
    .trim()
    .replace(/\s+/g, ' ')
    .toLowerCase()
    .replaceAll('ё', 'е')
    .replace(/[×*х]/g, 'x')
    .replace(/(\d)\.(?=\d)/g, '$1,')
    .replace(/[\u2010-\u2015−]/g, '-');
}
