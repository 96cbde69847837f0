/** What customers pay for beside work and material, by the beginnings of the words. */
const SERVICES =
  'достав|подъ[её]м|погруз|разгруз|грузчик|манипулятор|(?:вынос )?мусор|контейнер|вывоз|утилизац|аренд|парковк';

const SPOKEN = new RegExp(SERVICES, 'iu');
const NAMED = new RegExp(`^(?:${SERVICES})\\p{L}{0,2}(?!\\p{L})|доставк`, 'iu');

/** For a comment, which may come to it anywhere: «оплатил грузчиков». */
export const speaksOfService = (words: string): boolean => SPOKEN.test(words);

/**
 * For a line of a receipt or a bill, which begins with it: «Мешки для мусора» and «Подъёмник» are goods, «Демонтаж и вывоз
 * мусора» is work.
 */
export const isService = (name: string): boolean => NAMED.test(name);
