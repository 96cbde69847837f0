/*
 * Builds an .xlsx workbook in memory by writing its XML parts as strings and zipping them. The
 * sheets and the styles are made first, then the frame parts that type, link and name them. The
 * parts refer to one another by path and by rId number, so a change to the order or naming in one
 * must be matched in the others. The kind of workbook picks the styles and also decides the order
 * of the parts, their XML declarations and the print areas.
 */
import {strToU8, zipSync} from 'fflate';
import type {StyleSheet} from './cell-styles';
import {PRICE_STYLES, REPORT_STYLES, SUMMARY_STYLES} from './cell-styles';
import {markupText} from './markup-text';
import type {Sheet} from './sheet-xml';
import {lastCell, sheetXml, SPREADSHEET} from './sheet-xml';

const STYLES = {summary: SUMMARY_STYLES, price: PRICE_STYLES, report: REPORT_STYLES};

interface Workbook {
  /** The cells of a summary are framed, and its sheets are ready to filter and to print. */
  kind: keyof typeof STYLES;
  sheets: readonly Sheet[];
}

/**
 * Each name ends the Type of a relationship. Worksheet and styles serve as content type names too,
 * while the workbook part needs `sheet.main` there and is listed by hand.
 */
type PartType = 'officeDocument' | 'worksheet' | 'styles';

/** A part's path in the folder of the workbook, and its text. */
interface Part {
  type: PartType;
  path: string;
  xml: string;
}

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const CONTENT = 'application/vnd.openxmlformats';

const DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>';
const STANDALONE = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

/** The same workbook always gives the same bytes. */
const PACKED_AT = new Date(1980, 0, 1);

/** The bytes of an .xlsx file. */
export function XlsxPackage({kind, sheets}: Workbook): Uint8Array {
  const printed = kind === 'summary';
  const drawn = sheets.map((sheet, index): Part => {
    // In a summary only the sheets get a declaration. In the other kinds `start` puts one before
    // every part, so adding it here as well would give a sheet two, which is not well-formed XML.
    const xml = (printed ? DECLARATION : '') + sheetXml(sheet, {printed});
    return {type: 'worksheet', path: `worksheets/sheet${index + 1}.xml`, xml};
  });
  const styles: Part = {
    type: 'styles',
    path: 'styles.xml',
    xml: stylesXml(STYLES[kind]),
  };
  // Styles come last in the relationships of the workbook, so that the sheets keep the first ids:
  // with two sheets they take rId1 and rId2, and styles take rId3.
  const frame = [
    ['[Content_Types].xml', contentTypesXml(printed ? [styles, ...drawn] : [...drawn, styles])],
    ['_rels/.rels', relationsXml([{type: 'officeDocument', path: 'xl/workbook.xml'}])],
    ['xl/workbook.xml', workbookXml(sheets, {printed})],
    ['xl/_rels/workbook.xml.rels', relationsXml([...drawn, styles])],
  ] as const;
  const inBook = ({path, xml}: Part) => [`xl/${path}`, xml] as const;
  const entries = printed
    ? [...drawn.map(inBook), ...frame, inBook(styles)]
    : [...frame, ...drawn.map(inBook), inBook(styles)];
  const start = printed ? '' : STANDALONE;
  // Keys like these paths keep their insertion order, so the archive holds the parts in the order
  // of `entries`.
  const files = Object.fromEntries(entries.map(([path, xml]) => [path, strToU8(start + xml)]));
  // Without a fixed time the entries would be stamped with the current one. ZIP dates cannot be
  // earlier than 1980.
  return zipSync(files, {mtime: PACKED_AT});
}

function contentTypesXml(parts: readonly Part[]): string {
  const byEnding = (ending: string, type: string) =>
    `<Default Extension="${ending}" ContentType="${type}"/>`;
  const ofPart = (path: string, type: string) =>
    `<Override PartName="/xl/${path}" ContentType="${CONTENT}-officedocument.spreadsheetml.${type}+xml"/>`;
  return `<Types xmlns="${PACKAGE}/content-types">${[
    byEnding('rels', `${CONTENT}-package.relationships+xml`),
    byEnding('xml', 'application/xml'),
    ofPart('workbook.xml', 'sheet.main'),
    ...parts.map(({path, type}) => ofPart(path, type)),
  ].join('')}</Types>`;
}

/** Their ids follow the order: rId1, rId2 and so on. */
function relationsXml(parts: readonly Pick<Part, 'type' | 'path'>[]): string {
  const relations = parts.map(
    ({type, path}, index) =>
      `<Relationship Id="rId${index + 1}" Type="${RELATIONS}/${type}" Target="${path}"/>`,
  );
  return `<Relationships xmlns="${PACKAGE}/relationships">${relations.join('')}</Relationships>`;
}

function workbookXml(sheets: readonly Sheet[], {printed}: {printed: boolean}): string {
  const named = sheets.map(({name}, index) => {
    const number = index + 1;
    // The r:id must be the one that `relationsXml` gives this sheet; both number the same list
    // from 1.
    return `<sheet name="${markupText(name)}" sheetId="${number}" r:id="rId${number}"/>`;
  });
  const areas = sheets.map((sheet, index) => {
    const {column, row} = lastCell(sheet);
    // localSheetId counts from 0, unlike sheetId. If the last cell of the first sheet is F20, its
    // area is $A$1:$F$20 with localSheetId 0.
    return `<definedName name="_xlnm.Print_Area" localSheetId="${index}">'${markupText(sheet.name)}'!$A$1:$${column}$${row}</definedName>`;
  });
  const printAreas = printed ? `<definedNames>${areas.join('')}</definedNames>` : '';
  return `<workbook xmlns="${SPREADSHEET}" xmlns:r="${RELATIONS}"><sheets>${named.join('')}</sheets>${printAreas}</workbook>`;
}

/**
 * Turns each property into an element of the same name, and a list of three entries gets a count
 * of 3. The elements follow the order of the properties, and the spreadsheet schema prescribes
 * that order.
 */
function stylesXml(sheet: StyleSheet): string {
  const lists = Object.entries(sheet).map(
    ([name, children]: [string, readonly string[]]) =>
      `<${name} count="${children.length}">${children.join('')}</${name}>`,
  );
  return `<styleSheet xmlns="${SPREADSHEET}">${lists.join('')}</styleSheet>`;
}
