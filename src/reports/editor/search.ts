import {holdsWords, searchedWords} from '#/domain';

const MOST_FOUND = 30;

/** What the list of a panel offers for the text typed into its search. */
export function foundByName<Item extends {name: string}>(
  items: readonly Item[],
  search: string,
): Item[] {
  const words = searchedWords(search);
  return items.filter(({name}) => holdsWords(name, words)).slice(0, MOST_FOUND);
}
