// Who agrees one price for a room or a flat often pays it in parts, each a line of its own.

const OF_SO_MANY = /\s+из\s+(?:\d|дв|тр|чет|пят)[\p{L}\d]*/u.source;

const WHICH = /(перв|втор|трет|последн|оставш)\p{L}*|(\d+)-\p{L}+|(?<=,\s*)(\d+)/u.source;

const WHAT =
  /(половин|част(?=[ьие])|трет(?=[ьи](?!\p{L}))|этап|плат[её]ж|оплат|аванс|предоплат|остат|сейчас)\p{L}*/u
    .source;

/** «Первая половина», «2-й платёж», «часть 1 из 3», «остаток», and «1 этап» behind a comma: «Кабинет 1» is a room. */
const PART = new RegExp(
  `(?<!\\p{L})(?:(?:${WHICH})(?:${OF_SO_MANY})?\\s+)?${WHAT}(?:\\s+\\d+\\s?%|(?:\\s+(\\d+))?${OF_SO_MANY})?`,
  'giu',
);

/** The name of the whole price, where it has one. */
export const withoutPart = (name: string): string => name.replaceAll(PART, ' ');

const ORDINALS = ['перв', 'втор', 'трет'];

/** What part of the price it is called, however that is spelt: «1-я половина», «первую половину» and «половина» are one. */
export function partNamed(name: string): string | undefined {
  const [part] = name.toLowerCase().replaceAll('ё', 'е').matchAll(PART);
  if (!part) return undefined;
  const [, word, ofMany, stage, what, place] = part;
  const no = Number(ofMany ?? stage ?? place ?? 1);
  return `${word ?? ORDINALS[no - 1] ?? no} ${what}`;
}

export const isCalledPart = (name: string): boolean => withoutPart(name) !== name;

const HALF_AHEAD = /(?:аванс|предоплат)\p{L}*(?=\s+50\s?%)/iu;

/** «Половина» may be either, and is the first unless that was billed. */
export const isFirstHalf = (name: string): boolean =>
  /(?<!втор\p{L}*\s+)половин/iu.test(name) || HALF_AHEAD.test(name);

const SECOND = new Map([
  ['перв', 'втор'],
  ['Перв', 'Втор'],
  ['1-', '2-'],
]);

/** The customer has paid «Кухня, первая половина»: what is left is the second. */
export const asOtherHalf = (name: string): string =>
  name
    .replace(/(?:[Пп]ерв|1-)(?=\p{L}+\s+половин)/u, first => SECOND.get(first)!)
    .replace(HALF_AHEAD, ahead => (/^\p{Lu}/u.test(ahead) ? 'Остаток' : 'остаток'));
