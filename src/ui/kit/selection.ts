/** Ticks over a list: a set of keys while choosing, a flag on each line while reviewing. */

export function toggleOne(selected: ReadonlySet<string>, key: string): Set<string> {
  const next = new Set(selected);
  if (!next.delete(key)) next.add(key);
  return next;
}

export function allSelected(keys: readonly string[], selected: ReadonlySet<string>): boolean {
  return keys.length > 0 && keys.every(key => selected.has(key));
}

/** Touches the given keys only: what a search hides stays as it is. */
export function toggleAll(keys: readonly string[], selected: ReadonlySet<string>): Set<string> {
  const next = new Set(selected);
  const isOff = allSelected(keys, selected);
  for (const key of keys) {
    if (isOff) next.delete(key);
    else next.add(key);
  }
  return next;
}

export interface TickedLine {
  key: string;
  on: boolean;
}

export function toggleLine<Line extends TickedLine>(lines: readonly Line[], key: string): Line[] {
  return lines.map(line => (line.key === key ? {...line, on: !line.on} : line));
}

export function toggleLines<Line extends TickedLine>(lines: readonly Line[]): Line[] {
  const on = !lines.every(line => line.on);
  return lines.map(line => ({...line, on}));
}
