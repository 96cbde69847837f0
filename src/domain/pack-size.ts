import {parseQty} from './quantity';
import {unitsAgree} from './work-units';

/** A coil is longer, and shops print «шт» for the metres cut from it, too. */
const LONGEST_STICK = 6;

/** What one package or piece holds, where its name says it once: «Клей плиточный 25 кг», «Плинтус 2,5 м». */
export function packSize(name: string, unit: string): number | null {
  const amounts = name.matchAll(/(?<![\p{L}\d.,])([\d.,хx*×]*\d)\s*(кг|л|м²|м2|м)(?![\p{L}\d])/giu);
  const [amount, ...more] = [...amounts].filter(([, , written]) => unitsAgree(written!, unit));
  const size = amount && more.length === 0 ? parseQty(amount[1]!) : null;
  return size !== null && unitsAgree('м', unit) && size > LONGEST_STICK ? null : size;
}
