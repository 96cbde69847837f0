const asRead = (name: string) => name.trim().toLowerCase();

/** Of namesakes, those for which `more` has something to say carry it: a record must not land on the wrong one. */
export function tellApart<Item extends {name: string}>(
  items: readonly Item[],
  more: (item: Item) => string | null | undefined,
): Item[] {
  const seen = new Set<string>();
  const shared = new Set<string>();
  for (const {name} of items) (seen.has(asRead(name)) ? shared : seen).add(asRead(name));
  return items.map(item => {
    const added = shared.has(asRead(item.name)) && more(item);
    return added ? {...item, name: `${item.name} · ${added}`} : item;
  });
}
