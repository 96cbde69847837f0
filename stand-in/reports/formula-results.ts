import type {Area, Found, Place} from 'fast-formula-parser';
import FormulaParser from 'fast-formula-parser';
import type {Cell, Sheet, Workbook} from 'xlsx-populate';

/** Of all cells that the formulas read: a small file can ask for the same sheet a thousand times. */
const MOST_READ = 1_000_000;

/** Works out the formulas of a workbook. One that goes beyond the common ones has no result. */
export class FormulaResults {
  private readonly known = new Map<Cell, Found>();
  private readonly references = new FormulaParser.DepParser();
  private readonly parser = new FormulaParser({
    onCell: place => this.valueAt(place),
    onRange: area => this.rowsOf(area).map(row => row.map(cell => this.valueOf(cell))),
  });
  private left = MOST_READ;

  constructor(private readonly workbook: Workbook) {}

  resultOf(cell: Cell): Found {
    const formula = cell.formula();
    if (!formula) return undefined;
    if (this.known.has(cell)) return this.known.get(cell);
    // A formula that leads back to itself finds nothing there.
    this.known.set(cell, undefined);
    const at = {sheet: cell.sheet().name(), row: cell.rowNumber(), col: cell.columnNumber()};
    try {
      // First what it reads: the parser can't begin a formula in the middle of another.
      for (const read of this.references.parse(formula, at, true)) this.workOut(read);
      const result = this.parser.parse(formula, at);
      if (typeof result !== 'object') this.known.set(cell, result);
    } catch {
      // The spreadsheet program of whoever opens the file knows more.
    }
    return this.known.get(cell);
  }

  private workOut(read: Place | Area): void {
    const cells = 'from' in read ? this.rowsOf(read).flat() : [this.cellAt(read)];
    for (const cell of cells) if (cell) this.resultOf(cell);
  }

  private valueAt(place: Place): Found {
    return this.valueOf(this.cellAt(place));
  }

  private valueOf(cell: Cell | undefined): Found {
    if (!cell) return null;
    if (cell.formula()) {
      const result = this.known.get(cell);
      if (result === undefined) throw new Error(`${cell.address()} has no result`);
      return result;
    }
    const value = cell.value() ?? null;
    return typeof value === 'object' ? (value?.text?.() ?? null) : value;
  }

  private cellAt({sheet, row, col}: Place): Cell | undefined {
    return this.sheetNamed(sheet)._rows[row]?._cells[col];
  }

  /** As far as the sheet goes: a whole column has a million rows. */
  private rowsOf({sheet, from, to}: Area): (Cell | undefined)[][] {
    const rows = this.sheetNamed(sheet)._rows.slice(from.row, to.row + 1);
    const width = Math.max(0, ...Object.values(rows).map(row => row?._cells.length ?? 0));
    const end = Math.min(to.col + 1, Math.max(width, from.col + 1));
    this.left -= rows.length * (end - from.col);
    if (this.left < 0) throw new Error('The formulas read too much');
    return Array.from(rows, row =>
      Array.from({length: end - from.col}, (_, index) => row?._cells[from.col + index]),
    );
  }

  private sheetNamed(name: string): Sheet {
    const sheet = this.workbook.sheet(name);
    if (!sheet) throw new Error(`There is no sheet ${name}`);
    return sheet;
  }
}
