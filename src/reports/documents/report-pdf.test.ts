/*
 * Checks how the PDF's file is named and which photos reach it. Printing and photo reading are
 * replaced by mocks: the first records each page and name in `printed`, the second answers after a
 * delay and fails for one photo. The page itself is rendered by the real code, so the photos can
 * be read back from its HTML.
 */
import {beforeEach, describe, expect, it, test, vi} from 'vitest';
import {buildReportModel} from '#/domain';
import {fileBaseName} from './file-names';
import {sharePdf} from './report-pdf';

/**
 * vi.mock is lifted above the imports, so an object its factory uses has to be created through
 * vi.hoisted.
 */
const printed = vi.hoisted(() => ({pages: [] as {html: string; name: string}[]}));

vi.mock('#/platform/print', () => ({
  printAndShare: (html: string, {name}: {name: string}) => {
    printed.pages.push({html, name});
    return Promise.resolve();
  },
}));
// Later photos are read faster.
vi.mock('./printed-photos', () => ({
  printedPhoto: (uri: string) =>
    new Promise(resolve => {
      // Photo 1 takes 19 ms and photo 12 only 8 ms, so collecting results as they arrive would
      // reverse the order.
      setTimeout(() => resolve(uri === '2.jpg' ? null : `data:${uri}`), 20 - parseInt(uri));
    }),
}));

function modelOf(name: string, photos: string[] = []) {
  const nobody = {name: '', phone: null};
  const parties = {performer: nobody, customer: nobody, foreman: nobody};
  const period = {from: '2025-03-01', to: '2025-03-31'};
  const object = {name, address: null};
  return buildReportModel({...parties, object, period, lines: [], photos, generatedAt: ''});
}

beforeEach(() => {
  // The array is emptied in place because the mock holds on to this same one.
  printed.pages.length = 0;
});

describe('the name of the file', () => {
  // A run of other characters becomes one underscore, and the cut to 40 comes after that: 38
  // letters leave room for «_б». The last case counts 𝟙, two UTF-16 units, as one character and
  // does not split it.
  it.each([
    ['Дом/баня (№2)', 'Дом_баня_2_'],
    ['…!', '_'],
    ['', 'objekt'],
    ['2½-этажный дом', '2½-этажный_дом'],
    [`${'а'.repeat(38)} / бв`, `${'а'.repeat(38)}_б`],
    [`${'а'.repeat(39)}𝟙𝟙`, `${'а'.repeat(39)}𝟙`],
  ])('of «%s» holds %s', (name, part) => {
    expect(fileBaseName(modelOf(name))).toBe(`Отчёт_${part}_01.03.2025-31.03.2025`);
  });
});

test('the first twelve photos go into the PDF, in order, and the unreadable are named', async () => {
  const photos = Array.from({length: 15}, (_, i) => `${i + 1}.jpg`);
  // Rejecting stands for the user declining; the error carries the names passed in, and nothing
  // may have been printed by then.
  const refused = sharePdf(modelOf('Дом', photos), uris => Promise.reject(new Error(uris.join())));
  await expect(refused).rejects.toThrow('2.jpg');
  expect(printed.pages).toEqual([]);
  await sharePdf(modelOf('Дом', photos), () => Promise.resolve());
  const [{html, name} = {html: '', name: ''}] = printed.pages;
  expect(name).toBe('Отчёт_Дом_01.03.2025-31.03.2025');
  const shown = [...html.matchAll(/<img src="data:(\d+)/g)].map(([, number]) => Number(number));
  // Photo 2 could not be read, and 13 to 15 are over the limit of twelve.
  expect(shown).toEqual([1, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]);
});
