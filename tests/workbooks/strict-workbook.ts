/*
 * Unpacks a workbook and holds it to strict rules, failing the running test at the first breach.
 * The parts are parsed into trees, then checked for the order of elements, for the relations that
 * tie the parts together, and last for the cells of each worksheet. The parsed parts are returned
 * by their path in the archive, so a test can go on to look inside them.
 */
import path from 'node:path';
import {strFromU8, unzipSync} from 'fflate';
import {expect} from 'vitest';
import type {XmlNode} from './strict-xml';
import {parseStrictXml} from './strict-xml';

/** The elements that may stand in one, in their order. */
const CHILDREN: Record<string, string[]> = {
  workbook: ['sheets', 'definedNames'],
  styleSheet: ['numFmts', 'fonts', 'fills', 'borders', 'cellStyleXfs', 'cellXfs', 'cellStyles'],
  font: ['b', 'sz', 'color', 'name'],
  border: ['left', 'right', 'top', 'bottom'],
  worksheet: [
    'sheetPr',
    'sheetViews',
    'cols',
    'sheetData',
    'autoFilter',
    'printOptions',
    'pageMargins',
    'pageSetup',
  ],
};
const NEVER_EMPTY = ['sheets', 'definedNames', 'cols', 'numFmts', 'cellStyles', 'row'];
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/';
const CONTENT = 'application/vnd.openxmlformats-officedocument.spreadsheetml.';
const CONTENT_TYPES: Record<string, string> = {
  officeDocument: 'sheet.main',
  worksheet: 'worksheet',
  styles: 'styles',
};

type Parts = Map<string, XmlNode>;

/** The parts of a workbook in which no spreadsheet program finds anything to repair. */
export function openStrictly(bytes: Uint8Array): Parts {
  const parts: Parts = new Map(
    Object.entries(unzipSync(bytes)).map(([name, part]) => [name, parseStrictXml(strFromU8(part))]),
  );
  for (const part of parts.values()) checkElement(part);
  checkRelations(parts);
  const styles = parts.get('xl/styles.xml')!;
  // Spreadsheet programs reserve the first two fills for these patterns. Comparing the whole list
  // also means that a workbook with a fill of its own fails here.
  const patterns = listOf(styles, 'fills').map(fill => fill.children[0]!.attributes.patternType);
  expect(patterns).toEqual(['none', 'gray125']);
  const looks = listOf(styles, 'cellXfs').length;
  for (const part of parts.values()) if (part.name === 'worksheet') checkCells(part, looks);
  return parts;
}

/** What stands in the list of that name. */
export function listOf(parent: XmlNode, name: string): XmlNode[] {
  // A missing list counts as empty. Without cellXfs the number of looks is 0, and then any cell
  // fails its style check.
  return parent.children.find(child => child.name === name)?.children ?? [];
}

function checkElement({name, attributes, children}: XmlNode): void {
  const names = children.map(child => child.name);
  const order = CHILDREN[name];
  // Comparing with the filtered order catches three things at once: a wrong order, an unknown
  // element and a repeated one. A font with 'sz' before 'b' fails.
  if (order) expect(names).toEqual(order.filter(known => names.includes(known)));
  if (NEVER_EMPTY.includes(name)) expect(names, name).not.toEqual([]);
  if ('count' in attributes) expect(Number(attributes.count), name).toBe(children.length);
  children.forEach(checkElement);
}

/** Each part is led to by a relation and has the content type that belongs to it. */
function checkRelations(parts: Parts): void {
  const types = parts.get('[Content_Types].xml')!.children;
  const typeOf = new Map(types.map(({attributes: own}) => [own.PartName, own.ContentType]));
  const found = new Map<string, string>();
  for (const [folder, name] of [
    ['', '_rels/.rels'],
    ['xl', 'xl/_rels/workbook.xml.rels'],
  ] as const) {
    for (const {attributes} of parts.get(name)!.children) {
      const target = path.posix.join(folder, attributes.Target!);
      const type = attributes.Type!.replace(OFFICE, '');
      expect(typeOf.get(`/${target}`)).toBe(`${CONTENT}${CONTENT_TYPES[type]}+xml`);
      // The folder is part of the key because the two relation files number their ids separately
      // and may both use the same one.
      found.set(`${folder}#${attributes.Id}`, target);
    }
  }
  const frame = ['[Content_Types].xml', '_rels/.rels', 'xl/_rels/workbook.xml.rels'];
  // Works both ways: a part that no relation leads to fails, and so does a relation whose part is
  // absent or already taken.
  expect([...found.values(), ...frame].sort()).toEqual([...parts.keys()].sort());

  const sheets = listOf(parts.get('xl/workbook.xml')!, 'sheets').map(sheet => sheet.attributes);
  for (const sheet of sheets) {
    expect(sheet.name).toMatch(/^[^:\\/?*[\]]{1,31}$/);
    expect(parts.get(found.get(`xl#${sheet['r:id']}`)!)?.name).toBe('worksheet');
  }
  expect(new Set(sheets.map(sheet => sheet.name)).size).toBe(sheets.length);
}

function checkCells(sheet: XmlNode, looks: number): void {
  let lastRow = 0;
  for (const row of listOf(sheet, 'sheetData')) {
    const number = Number(row.attributes.r);
    expect(number).toBeGreaterThan(lastRow);
    lastRow = number;
    let lastColumn = '';
    for (const {attributes, children} of row.children) {
      // Removing the row's number leaves the column: 'B7' in row 7 gives 'B'. A cell that claims
      // another row, such as 'B8', keeps its digit and fails the pattern. Single letters also keep
      // the comparison below right, as 'AA' would sort before 'B'.
      const column = attributes.r!.replace(String(number), '');
      expect(column).toMatch(/^[A-Z]$/);
      expect(column > lastColumn).toBe(true);
      lastColumn = column;
      expect(Number(attributes.s ?? 0)).toBeLessThan(looks);
      const [value] = children;
      if (attributes.t === 'inlineStr') {
        expect(value?.children[0]?.text.length).toBeLessThanOrEqual(32_767);
      } else if (value) {
        // Accepts numbers as JavaScript prints them, 1e-7 and 1e+21 included, but not NaN,
        // Infinity or a decimal comma.
        expect(value.text).toMatch(/^-?\d+(\.\d+)?(e[+-]\d+)?$/);
      }
    }
  }
}
