import type {CalledAlso} from '#/domain';
import {holdsWords, namesOf, searchedWords} from '#/domain';

/** Whatever is searched by name: materials, works. */
export interface NamedItem extends CalledAlso {
  id: string;
}

/** Frequent items offered before any search. */
export const SUGGESTED = 3;
/** The shortest query that searches. */
export const MIN_QUERY = 3;
const MOST_MATCHES = 8;

/** How many letters are still missing before a search starts. */
export function queryShort(query: string): number {
  const {length} = query.trim();
  return length > 0 && length < MIN_QUERY ? MIN_QUERY - length : 0;
}

export function isSearching(query: string): boolean {
  return query.trim() !== '' && queryShort(query) === 0;
}

export function matchesQuery(item: CalledAlso, query: string): boolean {
  return !isSearching(query) || isCalled(item, searchedWords(query));
}

/** The name of a new one: what was searched for and none of them has. */
export function missingName(items: readonly CalledAlso[], query: string): string {
  const isFound = !isSearching(query) || items.some(item => matchesQuery(item, query));
  return isFound ? '' : query.trim();
}

const isCalled = (item: CalledAlso, words: readonly string[], exactly?: boolean) =>
  holdsWords(namesOf(item).join(' '), words, exactly);

/** The items to offer out of a list in display order, and how many were left out. */
export function visibleMaterials<T extends NamedItem>(
  list: readonly T[],
  query: string,
  value: string | null | undefined,
  showAll: boolean,
  suggested = SUGGESTED,
): {items: T[]; hidden: number} {
  if (isSearching(query)) {
    const words = searchedWords(query);
    const exact = new Set(list.filter(item => isCalled(item, words, true)));
    const matches = [...exact, ...list.filter(item => !exact.has(item) && isCalled(item, words))];
    return {
      items: matches.slice(0, MOST_MATCHES),
      hidden: Math.max(matches.length - MOST_MATCHES, 0),
    };
  }
  if (showAll) return {items: [...list], hidden: 0};

  const items = list.slice(0, suggested);
  const chosen = list.slice(suggested).find(item => item.id === value);
  if (chosen) items.push(chosen);
  return {items, hidden: list.length - items.length};
}
