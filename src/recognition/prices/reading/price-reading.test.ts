/*
 * Drives `PriceReading` with short strings as the pieces and a scripted `ask` that answers late,
 * fails on demand or returns chosen prices. The tests cover the order and numbering of the merged
 * answer, repeated tries, taking over an earlier reading, stopping early, and the unit of the
 * prices. Since results are kept by content, the strings within a reading must differ.
 */
import {expect, test} from 'vitest';
import type {PriceImportResult} from '#/server/formats/price-import';
import {PriceImportResultSchema} from '#/server/formats/price-import';
import type {AfterFailure, Attempt} from './price-reading';
import {PriceReading} from './price-reading';

const NOTHING = {works: [], materials: [], norms: [], warnings: []};
const work = (name: string) => ({name, work_match: null, unit: 'шт', price: 100, confidence: 1});
const cable = {name: 'Кабель', material_match: null, unit: 'м', confidence: 1};

const answerTo = (name: string): PriceImportResult => ({
  ...NOTHING,
  works: [{...work(name), src: [1], variants: [{price: 100, src: [1], count: 1}]}],
  materials: [cable],
  warnings: ['Итог пропущен'],
});
/**
 * The length of a name serves as its file number, so «бб» and «вв» are two parts of file 2.
 */
const piecesOf = (...names: string[]) => names.map(content => ({source: content.length, content}));

/** The answers come last first, and those in `broken` fail so many times. */
function reader(broken: Record<string, number> = {}, after: AfterFailure = 'again') {
  const asked: string[] = [];
  const ask = async (name: string) => {
    asked.push(name);
    // The first four are asked at once and wait 15, 10, 5 and 0 ms, so the last one answers first.
    await new Promise(resolve => setTimeout(resolve, 20 - 5 * asked.length));
    // The current request is already in `asked`: with `broken` at 1 the first try fails and the
    // second succeeds.
    if (asked.filter(own => own === name).length <= (broken[name] ?? 0)) throw new Error(name);
    return answerTo(name);
  };
  // No piece gets a third try, whatever `after` says, or one that keeps failing would be asked for
  // endlessly.
  return {asked, ask, after: (_: unknown, {tries}: Attempt) => (tries < 2 ? after : 'leave')};
}

const namesIn = (reading: PriceReading<string>) => reading.result().works.map(({name}) => name);

test('each answer keeps its place and gets the number of its own file', async () => {
  const reading = new PriceReading(piecesOf('а', 'бб', 'вв', 'ггг'));
  const seen: number[] = [];
  await reading.read({...reader({бб: 1}), onProgress: () => seen.push(reading.done)});
  // The failed try of «бб» reports no progress, so four successes give four calls.
  expect(seen).toEqual([1, 2, 3, 4]);
  const {works, materials, warnings} = reading.result();
  expect(works.map(({name, src, variants}) => [name, src, variants?.[0]?.src])).toEqual([
    ['а', [1], [1]],
    ['бб', [2], [2]],
    ['вв', [2], [2]],
    ['ггг', [3], [3]],
  ]);
  // All four answers bring the same cable and warning, and each is kept once.
  expect([materials, warnings]).toEqual([[cable], ['Итог пропущен']]);
});

test('a material is the card that any of the pieces has found for it', async () => {
  const reading = new PriceReading(piecesOf('а', 'б'));
  const known = {...cable, material_match: 'cable'};
  // The answer without a match comes first, so keeping simply the first namesake would lose the
  // card.
  const ask = (name: string) =>
    Promise.resolve({...NOTHING, materials: [name === 'а' ? cable : known]});
  await reading.read({ask, after: () => 'leave'});
  expect(reading.result().materials).toEqual([known]);
});

test('what was read stays, and only the rest is asked for again', async () => {
  const pieces = piecesOf('а', 'б', 'в');
  const first = new PriceReading(pieces);
  // «б» fails both its tries, yet the error is raised only after the others are through, so their
  // answers are kept.
  await expect(first.read(reader({б: 9}))).rejects.toThrow('б');
  expect([first.done, first.total, namesIn(first)]).toEqual([2, 3, ['а', 'в']]);

  // «а» is no longer among the pieces: its answer is taken over but left out of the result. «в» is
  // known, which leaves «б» and «г» to ask for.
  const second = new PriceReading([...pieces.slice(1), {source: 4, content: 'г'}], first);
  const {asked, ...again} = reader();
  await second.read({...again});
  expect([asked, namesIn(second)]).toEqual([
    ['б', 'г'],
    ['б', 'в', 'г'],
  ]);
});

test('nothing more is asked for where it would be in vain, or nobody waits', async () => {
  const pieces = piecesOf('а', 'б', 'в', 'г', 'д', 'е');
  const spent = reader({а: 1, б: 1, в: 1, г: 1}, 'stop');
  await expect(new PriceReading(pieces).read(spent)).rejects.toThrow();
  // Four requests are under way before the first failure empties the queue, so «д» and «е» are
  // never sent.
  expect(spent.asked).toEqual(['а', 'б', 'в', 'г']);
  const left = reader();
  // `isWanted` is looked at before each request: two have gone out when the third is due, and the
  // reading ends without an error.
  await new PriceReading(pieces).read({...left, isWanted: () => left.asked.length < 2});
  expect(left.asked).toEqual(['а', 'б']);
});

test('one price with kopecks tells that the whole list came in rubles', async () => {
  // Only 1250.5 has a fraction. 4000 and 80 could pass for kopecks by themselves, so the answers
  // have to be judged together: 80 becomes 8000, in the variant too.
  const prices: Record<string, number> = {а: 4000, б: 1250.5, в: 80};
  const reading = new PriceReading(piecesOf('а', 'б', 'в'));
  const ask = (name: string) => {
    const price = prices[name];
    const variants = [{price, src: [1], count: 1}];
    const works = [{...work(name), price, ...(name === 'в' && {variants})}];
    return Promise.resolve(PriceImportResultSchema.parse({...NOTHING, works}));
  };
  await reading.read({ask, after: () => 'leave'});
  const {works, warnings} = reading.result();
  expect(works.map(({price}) => price)).toEqual([400_000, 125_050, 8000]);
  expect(works[2]?.variants).toMatchObject([{price: 8000}]);
  expect(warnings).toEqual(['Проверьте цены: модель могла ошибиться в сто раз.']);
});
