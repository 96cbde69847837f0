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

/** The words that are searched for, ready to be compared with many names. «16а» finds «16 А». */
export function searchedWords(query: string): string[] {
  return typeable(query)
    .split(/\s+|(?<=\d)(?=[а-яa-wyz])/)
    .filter(Boolean);
}

/** «Розетка», «розеток» and «розетки» share what is before it. */
const ENDING = /(?<=^[а-я]{3,})(?:[ое]к|к?(?:ами|ах|ам|ов|ой|[аеиоуыйьюя]))$/;

/** `exactly` leaves out those with other forms of the words: «Прокладка кабеля» for «кабель». */
export function holdsWords(name: string, words: readonly string[], exactly = false): boolean {
  const text = typeable(name);
  const read = inOneAlphabet(text);
  return words.every(word => {
    const said = inOneAlphabet(word);
    return text.includes(word) || read.includes(exactly ? said : said.replace(ENDING, ''));
  });
}
