/** What customers pay for beside work and material, as their bill calls it, by the beginnings of the words for it. */
const SERVICES = {
  Доставка: 'достав',
  Подъём: 'подъ[её]м',
  Погрузка: 'погруз',
  Разгрузка: 'разгруз',
  Грузчики: 'грузчик',
  Манипулятор: 'манипулятор',
  'Вывоз мусора': '(?:вывоз |вынос )?мусор',
  Вывоз: 'вывоз(?! мусор)',
  Контейнер: 'контейнер',
  Утилизация: 'утилизац',
  Аренда: 'аренд',
  Парковка: 'парковк',
};
const ANY = `(?:${Object.values(SERVICES).join('|')})`;
/** «Мусорные мешки» and «подъёмник» are other words. */
const ENDING = '\\p{L}{0,2}(?!\\p{L})';

const SPOKEN = new RegExp(ANY, 'iu');
const NAMED = new RegExp(`^${ANY}${ENDING}|доставк`, 'iu');
const TOLD = Object.entries(SERVICES).map(([name, said]) => {
  return {name, told: new RegExp(`(?<!\\p{L})за (?:${said})${ENDING}`, 'iu')};
});

/** For a comment, which may come to it anywhere: «оплатил грузчиков». */
export const speaksOfService = (words: string): boolean => SPOKEN.test(words);

/**
 * For a line of a receipt or a bill, which begins with it: «Мешки для мусора» are goods, «Демонтаж и вывоз мусора» is work.
 */
export const isService = (name: string): boolean => NAMED.test(name);

/** Just as the bill calls it, and not what somebody said or noted of it. */
export const isServiceName = (name: string): boolean => Object.hasOwn(SERVICES, name);

/** In a comment, before the words that have put its sum right. */
export const THEN = ', потом: ';

/**
 * «За парковку у Леонида заплатил» is «Парковка» for the customer, who reads of no correction. Who names more by one sum
 * is left his words.
 */
export function asCustomerReads(comment: string): string {
  const words = comment.split(THEN)[0]!;
  const isMore = /[,+]|\sи(?:ли)?\s/.test(words);
  return (!isMore && TOLD.find(({told}) => told.test(words))?.name) || words;
}
