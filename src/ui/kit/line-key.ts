/** A key that no line of the form has. */
export function newLineKey(lines: readonly {key: number}[]): number {
  return 1 + Math.max(-1, ...lines.map(line => line.key));
}
