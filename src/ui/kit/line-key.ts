/** A key that no line of the form has. */
export function newLineKey(lines: readonly {key: number}[]): number {
  return 1 + Math.max(-1, ...lines.map(line => line.key));
}

/** The other lines stay the same records, so that their cards need not be drawn again. */
export function changedLine<Line extends {key: number}>(
  lines: readonly Line[],
  key: number,
  changed: Partial<Line>,
): Line[] {
  return lines.map(line => (line.key === key ? {...line, ...changed} : line));
}
