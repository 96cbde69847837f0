/*
 * Runs a long workbook through the whole chain: cut into pieces, sent by a test phone, answered by
 * a scripted model and merged again. `read` plays the model and works out its answer from the very
 * text it was sent, so a work missing from a piece would be missing from the result. The length of
 * each answer is noted on the way, to show that the cutting keeps them short.
 */
import {expect, test} from 'vitest';
import {XlsxPackage} from '#/reports/documents/workbook/xlsx-package';
import {testPhone} from '../../../../tests/server/phone';
import {testStandIn} from '../../../../tests/server/stand-in';
import type {Question} from '../../../../stand-in/model/model';
import {filePieces} from './file-pieces';
import {PriceReading} from './price-reading';

/** Lists what stands in the table that it gets, under the last heading, and calls its file the first. */
function read({messages}: Question): string {
  const [, asked] = messages;
  const texts =
    asked?.role === 'user' ? asked.parts.map(part => ('text' in part ? part.text : '')) : [];
  let heading = '';
  const works = texts
    .at(-1)!
    .split('\n')
    .flatMap(line => {
      const [name = '', unit = '', price = ''] = line.split(';');
      // A line without a unit is a heading, and holds for the lines below it. The row of column
      // names has a unit, but its price is no number, so it yields no work.
      if (!unit) heading = name;
      if (!Number(price)) return [];
      return {
        name: `${heading}: ${name}`,
        unit,
        price: Number(price) * 100,
        work_match: null,
        confidence: 1,
        src: [1],
      };
    });
  return JSON.stringify({works, materials: [], norms: [], warnings: []});
}

test('a list of three hundred works is read in answers of a size that a phone waits for', async () => {
  const places = ['Стены', 'Потолок', 'Пол', 'Фасад', 'Кровля'];
  // Quotes in the names make the CSV writer escape them. Prices start at 1, since `read` skips a
  // zero.
  const rows = places.flatMap(place => [
    [{value: place}],
    ...Array.from({length: 60}, (_, n) => [{value: `Слой "${n}"`}, {value: 'м2'}, {value: n + 1}]),
  ]);
  const columns = ['Наименование', 'Ед.', 'Цена'].map(value => ({value}));
  const sheet = {name: 'Цены', columns: columns.map(() => ({width: 9})), rows: [columns, ...rows]};
  const list = XlsxPackage({kind: 'price', sheets: [sheet]});

  const standIn = testStandIn();
  const {client, files} = await testPhone(standIn, {consent: true});
  const answers: number[] = [];
  standIn.services.model = {
    ask(question) {
      const text = read(question);
      answers.push(text.length);
      return Promise.resolve({text, toolCalls: []});
    },
  };
  // The photo goes first only to take number 1; its bytes come from the phone's files, while the
  // parts of the list carry their own.
  files.set('photo', new Uint8Array([0xff, 0xd8, 0xff]));
  const chosen = [
    {uri: 'photo', name: 'стр-1.jpg', type: 'image/jpeg'},
    {uri: 'list', name: 'Прайс.xlsx', type: ''},
  ];
  const reading = new PriceReading(await filePieces(chosen, () => Promise.resolve(list)));
  const ask = client.priceImport;
  await reading.read({ask: file => ask([file], {works: [], materials: []}), after: () => 'leave'});

  // In one answer, 300 works would take over 12,000 characters for the match, confidence and
  // source fields alone.
  expect(Math.max(...answers)).toBeLessThan(8000);
  const {works} = reading.result();
  // The model splits lines without undoing the quotes, so they stay in the names. It said source
  // 1, and the merging made that 2.
  expect(works.map(({name, src}) => [name, src])).toEqual(
    places.flatMap(place => Array.from({length: 60}, (_, n) => [`${place}: "Слой ""${n}"""`, [2]])),
  );
});
