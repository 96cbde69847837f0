const MOST_FOUND = 30;

/** What the list of a panel offers for the text typed into its search. */
export function foundByName<Item extends {name: string}>(
  items: readonly Item[],
  search: string,
): Item[] {
  const text = search.trim().toLowerCase();
  return items.filter(({name}) => name.toLowerCase().includes(text)).slice(0, MOST_FOUND);
}
