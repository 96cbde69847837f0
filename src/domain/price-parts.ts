// Who agrees one price for a room or a flat often pays it in parts, each a line of its own.

/** «Первая половина», «2-й платёж», «остаток», and «1 этап» behind a comma: «Кабинет 1» is a room. */
const PART =
  /(?<!\p{L})(?:(?:(перв|втор|трет|последн|оставш)\p{L}*|(\d+)-\p{L}+|(?<=,\s*)(\d+))\s+)?(половин|част(?=[ьи])|этап|плат[её]ж|оплат|аванс|предоплат|остат|сейчас)\p{L}*(?:\s+\d+\s?%)?/giu;

/** The name of the whole price, where it has one. */
export const withoutPart = (name: string): string => name.replaceAll(PART, ' ');

const ORDINALS = ['перв', 'втор', 'трет'];

/** What part of the price it is called, however that is spelt: «1-я половина», «первую половину» and «половина» are one. */
export function partNamed(name: string): string | undefined {
  const [part] = name.toLowerCase().replaceAll('ё', 'е').matchAll(PART);
  if (!part) return undefined;
  const [, word, ofMany, stage, what] = part;
  const no = Number(ofMany ?? stage ?? 1);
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
