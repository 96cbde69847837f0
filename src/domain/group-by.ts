/** Keys in order of first appearance. `Map.groupBy` is not there on every phone. */
export function groupBy<Item, Key>(
  items: readonly Item[],
  keyOf: (item: Item) => Key,
): Map<Key, [Item, ...Item[]]> {
  const groups = new Map<Key, [Item, ...Item[]]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}

/** Of two with the same id the later one. */
export function mapById<Item extends {id: unknown}>(items: readonly Item[]): Map<Item['id'], Item> {
  return new Map(items.map(item => [item.id, item]));
}
