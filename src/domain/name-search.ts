import {inOneAlphabet} from './one-alphabet';

/** As any keyboard can type it: none has the sign of «3×1,5», and many write a point in it. */
function typeable(text: string): string {
  return text.toLowerCase().replaceAll('ё', 'е').replace(/[×*х]/g, 'x').replaceAll('.', ',');
}

/** A card, with what the cards were called that were joined to it. */
export interface CalledAlso {
  name: string;
  other_names?: readonly string[];
}

export const namesOf = ({name, other_names = []}: CalledAlso): string[] => [name, ...other_names];

/** The words that are searched for, ready to be compared with many names. */
export function searchedWords(query: string): string[] {
  return typeable(query).split(/\s+/).filter(Boolean);
}

export function holdsWords(name: string, words: readonly string[]): boolean {
  const text = typeable(name);
  const read = inOneAlphabet(text);
  // A word that is still being typed is found as it is written.
  return words.every(word => text.includes(word) || read.includes(inOneAlphabet(word)));
}
