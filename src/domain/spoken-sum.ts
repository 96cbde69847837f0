import type {Money} from './money';

const [TENS, HUNDREDS] = [
  'десять двадцать тридцать сорок пятьдесят шестьдесят семьдесят восемьдесят девяносто',
  'сто двести триста четыреста пятьсот шестьсот семьсот восемьсот девятьсот',
].map(names => ['', ...names.split(' ')]) as [string[], string[]];
const ONES = [
  '',
  ...'одну две три четыре пять шесть семь восемь девять десять'.split(' '),
  ...['один', 'две', 'три', 'четыр', 'пят', 'шест', 'сем', 'восем', 'девят'].map(
    stem => `${stem}надцать`,
  ),
];

/** A pattern of the words for a number below a thousand. */
function spelt(number: number): string {
  const rest = number % 100;
  const [tens, ones] = rest < 20 ? [0, rest] : [Math.floor(rest / 10), rest % 10];
  return [HUNDREDS[Math.floor(number / 100)], TENS[tens], ONES[ones]].filter(Boolean).join(' ');
}

/** «Две пятьсот» and «полторы» are thousands, too. */
function spokenWays(rubles: number): string[] {
  const [thousands, rest] = [Math.floor(rubles / 1000), rubles % 1000];
  if (thousands === 0) return [String(rest), spelt(rest)];
  const before = thousands === 1 ? '(?:одну )?тысячу' : `${spelt(thousands)}(?: тысяч[иу]?)?`;
  const half = thousands === 1 ? 'полторы' : `${spelt(thousands)} с половиной`;
  return [
    `${thousands}\\s?${String(rest).padStart(3, '0')}`,
    `${before} ${spelt(rest)}`.trim(),
    ...(rest === 0 ? [`${thousands} тысяч[иу]?`] : []),
    ...(rest === 500 ? [`${half}(?: тысячи?)?`] : []),
  ];
}

/** What was told of it before the sum: «доставка пятьсот» is «доставка». */
export function withoutSum(words: string, sum: Money): string {
  const rubles = sum / 100;
  if (!Number.isInteger(rubles) || rubles >= 1_000_000) return words;
  const said = `(?:${spokenWays(rubles).join('|')})(?:\\s?(?:рубл\\p{L}*|р\\.?|₽))?`;
  return words.replace(new RegExp(`(?<=\\p{L})[\\s,-]+(?:(?:за|на)\\s)?${said}\\.?$`, 'iu'), '');
}

/** «Двадцать восемь триста» beside 283 ₽: models are asked for kopecks, and some answer in rubles. */
export const tellsHundredfold = (words: string, sum: Money): boolean =>
  withoutSum(words, sum * 100) !== words;
