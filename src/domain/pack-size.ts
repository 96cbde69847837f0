import {isMix} from './material-groups';
import {parseQty, roundQty} from './quantity';
import {countsAs, isMeasure, unitKey, unitsAgree} from './work-units';

/** A coil is longer, and shops print «шт» for the metres cut from it, too. */
const LONGEST_STICK = 6;
/** «Плинтус 50х2000 мм» is two metres long; on pipes shops leave out the «мм». */
const STICK =
  /(?<=[хx*×])(?:[5-9]\d\d|\d{4})(?=\s*мм(?!\p{L}))|(?<=труб.*[хx*×l=])(?:[2-9]\d\d|\d{4})(?![.,]?\d|[хx*×]\d)/iu;
/** «Гипсокартон 2500х1200х12,5» is 3 м²; doors, lamps and tiles aren't so wide, nor is a cupboard so thin. */
const BOARD = /(?<!\d|\d{3}[хx*×])(\d{4})\s?[хx*×]\s?(\d{4})(?!\d|[хx*×]\d{3})/iu;
/** «Клей 250 г» and «Ламинат 2,13 м²» are packs themselves; one of skirting boards holds several. */
const IS_PACK = /\d\s*(кг|гр?|м?л|м²|м2)(?![\p{L}\d])/iu;
/** Is used as one, whatever it is made of. */
const SET = /набор|комплект/i;

/**
 * What one package or piece holds, where its name says it once: «Клей плиточный 25 кг», «Плинтус 2,5 м». Of a length
 * that only a coil has, `longest` has to allow for it.
 */
export function packSize(name: string, unit: string, longest = LONGEST_STICK): number | null {
  if (SET.test(name) && unitsAgree('шт', unit)) return null;
  const amounts = name.matchAll(
    /(?<![\p{L}\d.,])([\d.,хx*×]*\d)\s*(кг|л|м²|м2|м|шт)(?![\p{L}\d])/giu,
  );
  const [amount, ...more] = [...amounts].filter(([, , written]) => unitsAgree(written!, unit));
  const size = amount && more.length === 0 ? parseQty(amount[1]!) : null;
  const [, long, wide] = (!amount && unitsAgree('м²', unit) && BOARD.exec(name)) || [];
  if (long) return roundQty((Number(long) * Number(wide)) / 1e6);
  if (!unitsAgree('м', unit)) return size;
  const length = amount ? size : Number(STICK.exec(name)?.[0] ?? 0) / 1000;
  return length && length <= longest ? length : null;
}

export const isSheet = (unit: string): boolean => /^лист/i.test(unit.trim());

const isCoil = (unit: string): boolean => /^бухт/i.test(unit.trim());

/** «Кабель 3х2,5 (50 м)», where the paper counts coils of it, or the price is that of one; unpriced its name tells. */
export function coilLength(
  name: string,
  unit: string,
  isPriced = (_: number) => /(?<!\p{L})бухт/iu.test(name),
) {
  const length = packSize(name, 'м', Infinity);
  return length && (isCoil(unit) || isPriced(length)) ? length : null;
}

/** What a set holds is no size of it. */
export const isInPacks = (unit: string): boolean =>
  unit.trim() !== '' && !isMeasure(unit) && !unitsAgree(unit, 'компл');

/**
 * Laminate is sold in packs and paint in cans, but used by what these hold. Paint that tells how far it goes is no
 * area.
 */
export function usedIn({name, unit: counted}: {name: string; unit: string}): string | undefined {
  if (!isInPacks(counted)) return undefined;
  if (coilLength(name, counted)) return 'м';
  // Windows are as wide as a board.
  if (BOARD.test(name) && !isSheet(counted)) return undefined;
  const unit = ['л', 'кг', 'м²'].find(measure => packSize(name, measure) !== null);
  return unit === 'м²' || isMix(name) ? unit : undefined;
}

/** Whether sacks and cans of it may pass for its measure; nobody counts cable by the coil. */
export const isWeighed = (unit: string): boolean => isMeasure(unit) && !countsAs('м', unit);

export interface Counted {
  qty: number;
  unit: string;
}

/** «Десяток розеток» and «сотня хомутов». */
const NUMBERS: readonly [RegExp, number][] = [
  [/^пар(а|ы|у)?$/i, 2],
  [/^десят(ок|ка|ков)$/i, 10],
  [/^дюжин(а|ы|у)?$/i, 12],
  [/^полсотни$/i, 50],
  [/^сот(ня|ни|ню|ен)$/i, 100],
];

/** What was told by a word that is a number and no unit. */
export function inPieces(said: Counted): Counted {
  const number = NUMBERS.find(([word]) => word.test(said.unit.trim()));
  return number ? {qty: roundQty(said.qty * number[1]), unit: 'шт'} : said;
}

/**
 * «Пять мешков» of «Ротбанд 30 кг» are 150 кг, 5,4 л of «Краска 2,7 л» are two cans, and two packs of what is sold
 * by the two kilos are two pieces. `bought` knows packs whose card doesn't name their size.
 */
export function countedOn(
  {name, unit}: {name: string; unit: string},
  told: Counted,
  bought: () => number | null = () => null,
): Counted {
  const said = unitsAgree(told.unit, unit) ? told : inPieces(told);
  if (countsAs(said.unit, unit)) return said;
  // «Сотня кабеля» are metres: nobody buys as many coils.
  if (said.qty / told.qty >= 50 && isMeasure(unit)) return {qty: said.qty, unit};
  if (isMeasure(said.unit)) {
    const held = isMeasure(unit) ? null : packSize(name, said.unit);
    return held ? {qty: roundQty(said.qty / held), unit} : said;
  }
  const isPack = unitKey(said.unit) === 'упак' && countsAs('шт', unit);
  if (!isMeasure(unit) && !isPack) return said;
  const size = (isPack ? IS_PACK.test(name) && 1 : packSize(name, unit)) || bought();
  return size ? {qty: roundQty(said.qty * size), unit} : said;
}

/** So much as the card counts it; null where its name doesn't tell. */
export function qtyOn(card: {name: string; unit: string}, said: Counted): number | null {
  const {qty, unit} = countedOn(card, said);
  return countsAs(unit, card.unit) ? qty : null;
}
