const asRead = (name: string) => name.trim().toLowerCase();

/** Of namesakes, those that came from an owner say whose they are: a record on the wrong one reaches him. */
export function tellApart<Item extends {id: string; name: string}>(
  items: readonly Item[],
  ownerOf: (id: string) => string | undefined,
): Item[] {
  const seen = new Set<string>();
  const shared = new Set<string>();
  for (const {name} of items) (seen.has(asRead(name)) ? shared : seen).add(asRead(name));
  return items.map(item => {
    const owner = shared.has(asRead(item.name)) && ownerOf(item.id);
    return owner ? {...item, name: `${item.name} · ${owner}`} : item;
  });
}
