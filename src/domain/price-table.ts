import {rublesToKopecks} from './money';
import type {Money} from './money';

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
