/*
 * Times one run of matching imported work names against a price list, with both lists generated
 * from the same words.
 */
import {WorkIndex} from '#/domain';
import {timed} from './ledger/timing';

const ACTIONS = ['Монтаж', 'Демонтаж', 'Прокладка', 'Подкл.', 'Замена', 'Уст-ка', 'Сверление'];
const THINGS = ['розетки', 'кабеля ВВГ 3х2,5', 'щитка', 'светильника', 'гофры ø20', 'датчика'];
const PLACES = [
  'в штробе',
  'по потолку',
  'на кухне',
  'открыто',
  'в коробе',
  'на фасаде',
  'в подвале',
];

/**
 * Each step is the product of the list lengths before it, 7 and 7 × 6 = 42, so the words run
 * through all 294 combinations before repeating; the number at the end keeps names distinct.
 * Number 50 takes the second word of each list.
 */
function workName(number: number): string {
  const pick = (words: string[], step: number) => words[Math.floor(number / step) % words.length];
  return `${pick(ACTIONS, 1)} ${pick(THINGS, 7)} ${pick(PLACES, 42)} тип ${number}`;
}

/** An imported list of 500 names against a price list of 2,000 works. */
export function matchImportedNames(): void {
  const known = Array.from({length: 2000}, (_, i) => ({
    id: String(i),
    name: workName(i),
    unit: i % 3 === 0 ? 'м' : 'шт',
  }));
  // Numbers run 1, 6, 11 up to 2496: the first 400 names have a counterpart in the list, the last
  // 100 lie beyond it.
  const imported = Array.from({length: 500}, (_, i) => ({
    name: `${workName(i * 5 + 1)} новый`,
    unit: 'шт',
  }));

  const took = timed(() => {
    // Building the index counts towards the time.
    const index = new WorkIndex(known);
    for (const item of imported) index.match(item);
  });
  console.log(`match 500 names with 2,000 works: ${took.toFixed(0)} ms (aim: 200)`);
}
