export const SHORTEST_WORD = 3;

/** Units, numbers and the filler of a spoken report. «Садовая семь» names no Семён. */
const STOP_WORDS = new Set(
  `один одна одно два две три четыре пять шесть семь восемь девять десять двадцать тридцать сорок
  сто двести триста метр метра метров метры штук штуки штука штучек рублей рубля рубль тысяч тысячи
  погонных квадрат квадратов кубов плюс минус итого всего ещё еще сегодня вчера после потом сделал сделали
  положил положили`.split(/\s+/),
);

/** The words that tell one work from another. */
export function wordsIn(text: string): string[] {
  return text
    .toLowerCase()
    .replaceAll('ё', 'е')
    .split(/[^a-zа-я0-9]+/)
    .filter(word => word.length >= SHORTEST_WORD && /\D/.test(word) && !STOP_WORDS.has(word));
}

export const withoutEnding = (word: string): string => word.replace(/[аеиоуыйьюя]+$/, '');

/** «У Павла» is «Павел», and «котла» is «котёл». */
export const withoutFleeting = (word: string): string => word.replace(/[ео](?=[клнц]$)/, '');
