/** The library ships no types; these are the calls that we use. */
declare module 'xlsx-populate' {
  export interface Cell {
    address(): string;
    rowNumber(): number;
    columnNumber(): number;
    /** Text in several styles is an object that tells its words. */
    value(): string | number | boolean | {text?: () => string} | undefined;
    value(value: string | number): Cell;
    formula(): string | undefined;
    formula(formula: string): Cell;
    clear(): Cell;
    sheet(): Sheet;
    /** No call tells which cells share a formula; the one with its text has the range of all. */
    _sharedFormulaId?: number;
    _formulaRef?: string;
    /** What goes into the file as it is, since no call stores the result of a formula. */
    _remainingAttributes?: Record<string, string>;
    _remainingChildren?: {name: string; children: (string | number)[]}[];
  }

  export interface Range {
    startCell(): Cell;
    endCell(): Cell;
    merged(merged: boolean): Range;
    /** One formula that all cells share, each in its own place. */
    formula(formula: string): Range;
  }

  export interface Sheet {
    name(): string;
    name(name: string): Sheet;
    cell(address: string): Cell;
    cell(row: number, column: string | number): Cell;
    range(address: string): Range;
    /** No call lists the merged ranges, or the cells without making all between them. */
    _mergeCells: Record<string, unknown>;
    _rows: ({_cells: (Cell | undefined)[]} | undefined)[];
  }

  export interface Workbook {
    sheet(nameOrIndex: string | number): Sheet | undefined;
    sheets(): Sheet[];
    outputAsync(): Promise<Buffer<ArrayBuffer>>;
  }

  const XlsxPopulate: {
    fromBlankAsync(): Promise<Workbook>;
    fromDataAsync(bytes: Uint8Array): Promise<Workbook>;
  };
  export default XlsxPopulate;
}
