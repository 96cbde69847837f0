/** The lists of a style sheet in their order; a cell names its look by the place in `cellXfs`. */
export interface StyleSheet {
  /**
   * Needed just for custom formats such as 164. Built-in ones such as 4 are named by number
   * without an entry.
   */
  numFmts?: readonly string[];
  fonts: readonly string[];
  fills: readonly string[];
  borders: readonly string[];
  cellStyleXfs: readonly string[];
  /**
   * Entries point into `fonts` and `borders` by place, so an insertion in the middle of those
   * lists changes the look of existing cells.
   */
  cellXfs: readonly string[];
  cellStyles?: readonly string[];
}

/** Spreadsheet programs expect these two to come first. */
const FILLS = ['none', 'gray125'].map(
  pattern => `<fill><patternFill patternType="${pattern}"/></fill>`,
);

const BLACK = '<color rgb="FF000000"/>';

function calibri({bold = false, color = '', size = 11}): string {
  return `<font>${bold ? '<b/>' : ''}<sz val="${size}"/>${color}<name val="Calibri"/></font>`;
}

const thinLine = (side: string) => `<${side} style="thin"><color rgb="FFD0D0D0"/></${side}>`;
/**
 * The order of the sides is fixed by the file format: left, right, top, bottom.
 */
const FRAME = `<border>${['left', 'right', 'top', 'bottom'].map(thinLine).join('')}</border>`;

/** Thousands apart, and as many decimals as the quantity has. */
const QTY_FORMAT = 164;
/** Built in: thousands apart, two decimals. */
const MONEY_FORMAT = 4;

/** A figure stands beside the first line of a long name. */
const AT_TOP = '<alignment vertical="top"/>';
/**
 * For texts that may take several lines; the top alignment keeps their first line level with the
 * figures beside them.
 */
const WRAPPED = '<alignment vertical="top" wrapText="1"/>';

/**
 * The numbers are places in `cellXfs` of `SUMMARY_STYLES`, so both must change together. `text`,
 * `money` and `qty` are also the column kinds by which the workbook builder looks a style up.
 */
export const SUMMARY_STYLE = {text: 0, title: 1, money: 2, qty: 3, total: 4} as const;

/**
 * The frame is the sole border here, so `borderId="0"` means framed, unlike in the other two style
 * sheets. A cell without a style falls to place 0 and looks like text.
 */
export const SUMMARY_STYLES: StyleSheet = {
  numFmts: [`<numFmt numFmtId="${QTY_FORMAT}" formatCode="#,##0.########"/>`],
  fonts: [calibri({color: BLACK}), calibri({bold: true, color: BLACK})],
  fills: FILLS,
  borders: [FRAME],
  cellStyleXfs: ['<xf/>'],
  cellXfs: [
    `<xf numFmtId="0" fontId="0" borderId="0" applyAlignment="1">${WRAPPED}</xf>`,
    '<xf numFmtId="0" fontId="1" borderId="0" applyFont="1" applyAlignment="1"><alignment wrapText="1"/></xf>',
    `<xf numFmtId="${MONEY_FORMAT}" fontId="0" borderId="0" applyNumberFormat="1" applyAlignment="1">${AT_TOP}</xf>`,
    `<xf numFmtId="${QTY_FORMAT}" fontId="0" borderId="0" applyNumberFormat="1" applyAlignment="1">${AT_TOP}</xf>`,
    `<xf numFmtId="${MONEY_FORMAT}" fontId="1" borderId="0" applyNumberFormat="1" applyFont="1" applyAlignment="1">${AT_TOP}</xf>`,
  ],
  cellStyles: ['<cellStyle name="Normal" xfId="0" builtinId="0"/>'],
};

export const PRICE_STYLE = {text: 0, title: 1, price: 2} as const;

/**
 * No `numFmts`, because the money format is built in. Place 0 among the borders is an empty one,
 * so cells have no frame.
 */
export const PRICE_STYLES: StyleSheet = {
  fonts: [calibri({}), calibri({bold: true})],
  fills: FILLS,
  borders: ['<border/>'],
  cellStyleXfs: ['<xf/>'],
  cellXfs: [
    `<xf applyAlignment="1">${WRAPPED}</xf>`,
    `<xf fontId="1" applyFont="1" applyAlignment="1">${WRAPPED}</xf>`,
    `<xf numFmtId="${MONEY_FORMAT}" applyNumberFormat="1" applyAlignment="1">${AT_TOP}</xf>`,
  ],
};

/** `font` is a place in the list of fonts. */
function reportLook({font = 0, format = 0, framed = true, align = 'general'}): string {
  // Fits `REPORT_STYLES` alone, where border 1 is the frame and border 0 is empty. For example,
  // font 1 with the money format gives a bold, framed sum with `numFmtId="4"`.
  return `<xf numFmtId="${format}" fontId="${font}" borderId="${framed ? 1 : 0}" applyNumberFormat="1" applyFont="1" applyBorder="1" applyAlignment="1"><alignment horizontal="${align}" vertical="top" wrapText="1"/></xf>`;
}

/**
 * Counts from 1 because place 0 holds the bare `<xf/>`, which cells without a style get. `sum: 9`
 * is therefore the tenth entry of `cellXfs`.
 */
export const REPORT_STYLE = {
  paragraph: 1,
  heading: 2,
  columnTitle: 3,
  text: 4,
  centered: 5,
  qty: 6,
  money: 7,
  strong: 8,
  sum: 9,
} as const;

/**
 * Font 2, the larger bold one, serves the heading; font 1 serves column titles, strong texts and
 * sums.
 */
export const REPORT_STYLES: StyleSheet = {
  fonts: [calibri({}), calibri({bold: true}), calibri({bold: true, size: 14})],
  fills: FILLS,
  borders: ['<border/>', FRAME],
  cellStyleXfs: ['<xf/>'],
  cellXfs: [
    '<xf/>',
    reportLook({framed: false}),
    reportLook({framed: false, font: 2}),
    reportLook({font: 1, align: 'center'}),
    reportLook({}),
    reportLook({align: 'center'}),
    reportLook({align: 'right'}),
    reportLook({format: MONEY_FORMAT}),
    reportLook({font: 1}),
    reportLook({font: 1, format: MONEY_FORMAT}),
  ],
};
