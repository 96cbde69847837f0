interface Line {
  key: number;
  material_id: string | null;
}

/** The line that asked for the new material, else the first that has none yet. */
export function lineTaking<Own extends Line>(
  lines: readonly Own[],
  asking: number | null,
): Own | undefined {
  return lines.find(({key}) => key === asking) ?? lines.find(line => !line.material_id);
}

export function intoLine<Own extends Line>(
  lines: readonly Own[],
  material_id: string,
  asking: number | null,
  withNewLine: (lines: readonly Own[]) => readonly Own[],
): Own[] {
  const all = lineTaking(lines, asking) ? lines : withNewLine(lines);
  const taking = lineTaking(all, asking);
  return all.map(line => (line === taking ? {...line, material_id} : line));
}
