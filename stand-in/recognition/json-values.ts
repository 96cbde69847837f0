/** A text in quotes, whose brackets count for nothing, or a bracket. */
const TOKEN = /"[^"\\]*(?:\\.[^"\\]*)*"|[{}[\]]/gs;

/** The outermost JSON records and lists in a text. Models like to explain theirs, or to set it as a block of code. */
export function jsonValues(
  text: string,
  reviver?: (key: string, value: unknown) => unknown,
): unknown[] {
  return bracketed(text).flatMap(piece => {
    try {
      return [JSON.parse(piece, reviver) as unknown];
    } catch {
      return [];
    }
  });
}

function bracketed(text: string): string[] {
  const pieces: string[] = [];
  const token = new RegExp(TOKEN);
  let depth = 0;
  let start = 0;
  for (let found = token.exec(text); found; found = token.exec(text)) {
    const [first] = found[0];
    if (first === '{' || first === '[') {
      if (depth === 0) start = found.index;
      depth += 1;
    } else if (depth === 0) {
      // Between the pieces a quote may stand alone, and a bracket closes nothing.
      token.lastIndex = found.index + 1;
    } else if (first !== '"') {
      depth -= 1;
      if (depth === 0) pieces.push(text.slice(start, token.lastIndex));
    }
  }
  return pieces;
}
