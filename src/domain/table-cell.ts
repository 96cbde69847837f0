/** Longer than any name of a work. A table from outside may hold megabytes in a cell, and in each. */
const MAX_CELL_LENGTH = 500;

export function cutCell(text: string): string {
  return text.slice(0, MAX_CELL_LENGTH);
}
