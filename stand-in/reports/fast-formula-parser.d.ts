/** The library ships no types; these are the calls that we use. */
declare module 'fast-formula-parser' {
  export interface Place {
    sheet: string;
    row: number;
    col: number;
  }

  export interface Area {
    sheet: string;
    from: {row: number; col: number};
    to: {row: number; col: number};
  }

  /** What a formula finds in a cell. */
  export type Found = string | number | boolean | null | undefined;

  export default class FormulaParser {
    static readonly DepParser: new () => {
      parse(formula: string, at: Place, partly: boolean): (Place | Area)[];
    };
    constructor(cells: {onCell: (place: Place) => Found; onRange: (area: Area) => Found[][]});
    /** Gives an object for an error of the formula's own, as a division by zero, and raises what it can't do. */
    parse(formula: string, at: Place): Found | object;
  }
}
