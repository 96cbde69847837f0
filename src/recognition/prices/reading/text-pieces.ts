import type {TableLines} from './document-tables';

/** A model writes out so many works well within the time that the phone waits. */
const MOST_LINES = 50;

/** A sheet has a title and names its columns, and a section seldom lies three deep. */
const MOST_REPEATED = 3;

/**
 * A long list in pieces of about the same length. Each reads like a price list of its own: what its
 * first line stands under, the names of the columns and the last heading, is said again above it.
 */
export function textPieces(tables: readonly TableLines[]): string[] {
  // A heading reaches no further than the empty line after its table.
  const lines = tables
    .flatMap(table => [...withHeadings(table), {text: '', above: []}])
    .slice(0, -1);
  const count = Math.ceil(lines.length / MOST_LINES);
  const start = (piece: number) => Math.round((piece * lines.length) / count);
  return Array.from({length: count}, (_, piece) => {
    const own = lines.slice(start(piece), start(piece + 1));
    return [...own.slice(0, 1).flatMap(({above}) => above), ...own.map(({text}) => text)].join(
      '\n',
    );
  });
}

interface Line {
  text: string;
  above: readonly string[];
}

function withHeadings(table: TableLines): Line[] {
  const separator = ['\t', ';'].find(mark => table.some(line => line.includes(mark)));
  let columns: string[] = [];
  let headings: string[] = [];
  let last: LineKind = 'work';
  let areWorks = false;
  return table.map(text => {
    const above = [...columns, ...headings];
    const kind = separator ? rowKind(text.split(separator)) : paragraphKind(text);
    if (kind === 'heading')
      headings = [...(last === kind ? headings : []), text].slice(-MOST_REPEATED);
    if (kind === 'work') areWorks = true;
    if (kind === 'words' && !areWorks) {
      columns = [...columns, ...headings, text].slice(-MOST_REPEATED);
      headings = [];
    }
    last = kind;
    return {text, above};
  });
}

/** Words in several cells without a price name the columns, or a work whose price is agreed upon. */
type LineKind = 'work' | 'heading' | 'words';

/** Before the name of a work may stand its number, and after it "м2" as well as the price. */
function rowKind(cells: readonly string[]): LineKind {
  const written = cells.map(cell => cell.trim()).filter(Boolean);
  const name = written.findIndex(hasWords);
  if (written.slice(name + 1).some(cell => /^\D{0,3}\d/.test(cell))) return 'work';
  return written.filter(hasWords).length > 1 ? 'words' : 'heading';
}

/** "Грунтовка стен - 100 руб/м2". */
function paragraphKind(text: string): LineKind {
  return /\d{2,}\s*(₽|р\.?|руб\S*)?(\s*(\/|за)\s*\S+)?$/i.test(text) ? 'work' : 'heading';
}

function hasWords(cell: string): boolean {
  return /\p{L}/u.test(cell);
}
