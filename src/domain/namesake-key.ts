/** Letter case, blanks, «ё» and the sign in «3×1,5» make no other work or material; any other spelling does. */
export function namesakeKey({name, unit}: {name: string; unit: string}): string {
  return `${plain(name)}|${plain(unit)}`;
}

function plain(text: string): string {
  return text.trim().replace(/\s+/g, ' ').toLowerCase().replaceAll('ё', 'е').replace(/[×*х]/g, 'x');
}
