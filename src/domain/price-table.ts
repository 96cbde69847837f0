import {rublesToKopecks} from './money';
import type {Money} from './money';
import {cutCell} from './table-cell';
import {normalizeUnit} from './work-units';

interface PriceRow {
  key: string;
  name: string;
  /** As written in the table; may be empty. */
  unit: string;
  price: Money;
}

/** A number as Russian price lists write it, also with its rubles; null for anything else. */
export function writtenNumber(text: string): number | null {
  const written = text.replace(/\s/g, '').replace(/(?:₽|руб|р)\.?$/i, '');
  const grouped = /^\d{1,3}(?:\.\d{3})+,\d+$/.test(written);
  const number = (grouped ? written.replaceAll('.', '') : written).replace(',', '.');
  return /^\d+(?:\.\d+)?(?:e[+-]?\d+)?$/i.test(number) ? Number(number) : null;
}

export function parsePriceCell(text: string): Money | null {
  const rubles = writtenNumber(text);
  if (rubles === null) return null;
  return rubles * 100 <= Number.MAX_SAFE_INTEGER ? rublesToKopecks(rubles) : null;
}

/** Columns of a table whose header names them; −1 for a column that is not there. */
interface Header {
  name: number;
  unit: number;
  price: number;
}

const TOTALS = /итого|всего|ндс|(?<![а-яёa-z])в\s*т\.?\s*ч(?![а-яёa-z])/i;

/** Prices from a table pasted out of a document or a spreadsheet. */
export function parsePastedTable(text: string): PriceRow[] {
  const lines = text.split(/\r?\n/).filter(line => line.trim() !== '');
  const separator = lines.some(line => line.includes('\t')) ? '\t' : ';';
  const rows: PriceRow[] = [];
  let header: Header | null = null;

  lines.forEach((line, index) => {
    const cells = line.split(separator).map(cell => cutCell(cell.trim()));
    if (cells.filter(cell => cell !== '').length < 2) return;
    const found = readHeader(cells);
    if (found) {
      header = found;
      return;
    }
    if (TOTALS.test(line)) return;
    const row = header ? readRow(cells, header) : guessRow(cells);
    if (row) rows.push({key: `p${index}`, ...row});
  });
  return rows;
}

function readHeader(cells: readonly string[]): Header | null {
  if (cells.some(cell => parsePriceCell(cell) !== null)) return null;
  const price = cells.findIndex(
    cell => /цена|стоимость|расценка/i.test(cell) && !/сумма|итог/i.test(cell),
  );
  if (price < 0) return null;
  const unit = cells.findIndex((cell, i) => i !== price && /^ед|единиц|изм/i.test(cell));
  const name = cells.findIndex(
    (cell, i) => i !== price && i !== unit && /наименов|работ|название|услуг/i.test(cell),
  );
  return {name, unit, price};
}

function readRow(cells: readonly string[], header: Header): Omit<PriceRow, 'key'> | null {
  const guess = guessRow(cells);
  const name = (header.name < 0 ? guess?.name : cells[header.name]) ?? '';
  const unit = (header.unit < 0 ? guess?.unit : cells[header.unit]) ?? '';
  const price = parsePriceCell(cells[header.price] ?? '');
  return name === '' || price === null ? null : {name, unit, price};
}

/** Without a header, the numbers and the texts themselves tell which is which. */
function guessRow(cells: readonly string[]): Omit<PriceRow, 'key'> | null {
  const prices = cells.map(parsePriceCell);
  // The first of several cells is the row's own number.
  const numbers = prices.slice(cells.length > 2 ? 1 : 0).filter(price => price !== null);
  const texts = cells.filter((cell, i) => cell !== '' && prices[i] === null);

  const price = unitPrice(numbers);
  const unit = texts.find(cell => normalizeUnit(cell) !== null) ?? '';
  const name = texts
    .filter(cell => cell !== unit)
    .reduce((longest, cell) => (cell.length > longest.length ? cell : longest), '');
  return name === '' || price === null ? null : {name, unit, price};
}

/** The last number, unless the last three are quantity, price and sum. */
function unitPrice(numbers: readonly Money[]): Money | null {
  const [qty, price, sum] = numbers.slice(-3);
  if (qty !== undefined && price !== undefined && sum !== undefined) {
    const isProduct = Math.abs((qty / 100) * price - sum) <= Math.max(100, sum * 0.01);
    return isProduct ? price : sum;
  }
  return numbers.at(-1) ?? null;
}
