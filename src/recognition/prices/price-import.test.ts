import {beforeEach, expect, it, test} from 'vitest';
import type {Database} from '#/db/database';
import type {IncomingRow} from '#/domain';
import {
  createWorkType,
  listWorkTypes,
  setWorkTypePrice,
  workTypeRefs,
} from '#/ledger/prices/work-types';
import {buildPriceTemplateXlsx} from '#/reports/documents/prices/price-workbooks';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {readTemplates} from './price-files';
import {applyReviewTx, planRows} from './price-import';
import {setRowName} from './review-row';
import {templateWarnings} from './review-texts';

const deps = fixedDeps();
let db: Database;
let socket: string;

beforeEach(() => {
  db = memoryDb();
  socket = createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 50000}, deps);
});

const row = (name: string, price: number | null, id: string | null = null): IncomingRow => ({
  key: name,
  id,
  name,
  unit: 'шт',
  price,
});
const prices = () => listWorkTypes(db).map(({name, default_price}) => [name, default_price]);

it('writes what was accepted', () => {
  const rows = planRows(
    db,
    [row('Розетка', 60000, socket), row('Щит', 450000), row('Люстра', null)],
    'excel',
  );
  const outcome = db.transaction(tx => applyReviewTx(tx, rows, deps));
  const update = {work_type_id: socket, name: 'Розетка', old_price: 50000, price: 60000};
  expect(outcome).toEqual({added: 1, updates: [update]});
  expect(prices()).toEqual([
    ['Розетка', 60000],
    ['Щит', 450000],
  ]);
});

test.each([
  [
    'another price',
    () => setWorkTypePrice(db, socket, 55000, deps),
    'Цену «Розетка» уже поменяли - откройте проверку заново',
  ],
  [
    'the same new work',
    () => createWorkType(db, {name: 'ЩИТ', unit: 'шт', default_price: 1}, deps),
    '«ЩИТ» уже есть в прайсе - откройте проверку заново',
  ],
])('writes nothing over %s that came meanwhile', (_, meanwhile, message) => {
  const rows = planRows(db, [row('Розетка', 60000, socket), row('Щит', 450000)], 'excel');
  meanwhile();
  const before = prices();
  expect(() => db.transaction(tx => applyReviewTx(tx, rows, deps))).toThrow(message);
  expect(prices()).toEqual(before);
});

it('does not make a second work of a new row renamed to a known one', () => {
  const rows = planRows(db, [row('Щит', 450000)], 'excel').map(own => setRowName(own, 'розетка'));
  expect(() => applyReviewTx(db, rows, deps)).toThrow('«Розетка» уже есть в прайсе');
});

it('says which edits of the spreadsheet it leaves out', () => {
  const rows = planRows(db, [row('Розетка двойная', null, socket)], 'excel');
  expect(templateWarnings(rows)).toEqual([
    'Цена пуста или не читается, останется прежняя: «Розетка».',
    'Из файла беру только цены, названия и единицы меняются в самом прайсе: «Розетка».',
  ]);
  expect(templateWarnings(planRows(db, [row('Розетка', 1, socket)], 'excel'))).toEqual([]);
});

it('reads several price lists as one and names the files that are none', async () => {
  const template = buildPriceTemplateXlsx(workTypeRefs(db));
  const file = (name: string) => ({uri: name, name, type: ''});
  const read = (uri: string) => Promise.resolve(uri.startsWith('П') ? template : new Uint8Array(9));
  const files = [file('Прайс.XLSX'), file('Прайс 2.xlsx')];
  const {rows, foreign} = await readTemplates(files, read);
  expect(rows.map(({id, src}) => [id, src])).toEqual([
    [socket, [1]],
    [socket, [2]],
  ]);
  expect(foreign).toEqual([]);
  const mixed = await readTemplates([...files, file('Смета.xlsx'), file('Прайс.pdf')], read);
  expect(mixed.foreign).toEqual(['Смета.xlsx', 'Прайс.pdf']);
});
