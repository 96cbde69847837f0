import {beforeEach, describe, expect, it, test} from 'vitest';
import type {Database} from '#/db/database';
import {materials as cards} from '#/db/schema/ledger';
import type {IncomingRow} from '#/domain';
import {TOO_MUCH} from '#/ledger/limits';
import {listNorms} from '#/ledger/prices/norms';
import {
  createWorkType,
  listWorkTypes,
  setWorkTypePrice,
  workTypeRefs,
} from '#/ledger/prices/work-types';
import {createMaterial, listMaterials} from '#/ledger/stock/materials';
import {deleteWorkType} from '#/ledger/trash/deletion';
import {buildPriceTemplateXlsx} from '#/reports/documents/prices/price-workbooks';
import type {PriceImportResult} from '#/server/formats/price-import';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {applyImport, applyReviewTx} from './apply-import';
import {readTemplates} from './price-files';
import {planImport, planRows} from './price-import';
import {setRowName} from './review-row';
import {importSummary, templateWarnings} from './review-texts';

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
  expect(outcome).toMatchObject({added: 1, replaced: 1, updates: [update]});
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

it.each(['Розетка', 'Щит'])('names the row with an impossible price: «%s»', name => {
  const rows = planRows(db, [row('Люстра', 100), row(name, 5e14)], 'excel');
  const accepted = rows.map(own => ({...own, accept: true}));
  expect(() => db.transaction(tx => applyReviewTx(tx, accepted, deps))).toThrow(
    `${TOO_MUCH}: «${name}»`,
  );
  expect(prices()).toEqual([['Розетка', 50000]]);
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

it('reads several price lists as one, and none when another file is among them', async () => {
  const template = buildPriceTemplateXlsx(workTypeRefs(db));
  const file = (name: string) => ({uri: name, name, type: ''});
  const read = (uri: string) => Promise.resolve(uri.startsWith('П') ? template : new Uint8Array(9));
  const files = [file('Прайс.XLSX'), file('Прайс 2.xlsx')];
  expect((await readTemplates(files, read))?.map(({id, src}) => [id, src])).toEqual([
    [socket, [1]],
    [socket, [2]],
  ]);
  expect(await readTemplates([...files, file('Смета.xlsx')], read)).toBeNull();
  expect(await readTemplates([...files, file('Прайс.pdf')], read)).toBeNull();
});

describe('a recognised price list', () => {
  const work = (name: string, price: number) => ({
    name,
    work_match: null,
    unit: 'шт',
    price,
    confidence: 1,
  });
  const material = (name: string, unit: string, material_match: string | null = null) => ({
    name,
    unit,
    material_match,
    confidence: 1,
  });
  const norm = (work_name: string, material_name: string) => ({
    work_name,
    material_name,
    qty_per_unit: 2,
  });
  const plan = (result: Partial<PriceImportResult>) =>
    planImport(db, {
      works: [work('Розетка', 50000)],
      materials: [],
      norms: [],
      warnings: [],
      ...result,
    });
  const norms = () => listNorms(db).map(own => [own.work_name, own.material_name]);
  const CABLE = 'Кабель ВВГнг-LS 3×1,5';
  let cable: string;

  beforeEach(() => {
    cable = createMaterial(db, {name: CABLE, unit: 'м', is_consumable: false}, deps);
  });

  it('makes each new material once, and knows the old ones however they are written', () => {
    createMaterial(db, {name: 'Клей жёлтый', unit: 'шт', is_consumable: false}, deps);
    const materials = [
      material(' клей  ЖЕЛТЫЙ', 'шт'),
      material('Клей жёлтый', ''),
      material('Дюбель', ' '),
      material('дюбель', 'шт', 'invented'),
      material('Дюбель', 'уп'),
    ];
    expect(applyImport(db, plan({materials}), deps)).toMatchObject({added: 0, materials: 2});
    expect(
      listMaterials(db)
        .map(({name, unit}) => `${name}, ${unit}`)
        .sort(),
    ).toEqual(['Дюбель, уп', 'Дюбель, шт', `${CABLE}, м`, 'Клей жёлтый, шт']);
  });

  it("writes a unit as the stock's own cards do, and keeps one of its own", () => {
    for (const [name, unit] of Object.entries({Рейка: 'шт', Лента: 'м.'})) {
      createMaterial(db, {name, unit, is_consumable: false}, deps);
    }
    const materials = [
      material('рейка', 'шт.'),
      material('Лента', 'м'),
      material('Гофра', 'п.м.'),
      material('Плёнка', 'кв.м'),
      material('Щебень', 'т.'),
    ];
    const norms = [norm('Розетка', 'Гофра')];
    expect(applyImport(db, plan({materials, norms}), deps)).toMatchObject({materials: 3, norms: 1});
    const units = listMaterials(db).map(({name, unit}) => [name, unit]);
    expect(Object.fromEntries(units)).toEqual({
      ...{[CABLE]: 'м', Рейка: 'шт', Лента: 'м.'},
      ...{Гофра: 'м', Плёнка: 'м²', Щебень: 'т'},
    });
  });

  it('makes no twin of a material that has come since the review opened', () => {
    const planned = plan({materials: [material('Рейка', 'шт')], norms: [norm('Розетка', 'Рейка')]});
    applyImport(db, planned, deps);
    expect(applyImport(db, planned, deps)).toMatchObject({materials: 0});
    expect([listMaterials(db).length, norms()]).toEqual([2, [['Розетка', 'Рейка']]]);
  });

  it('ties norms to works and materials by the names that were recognised', () => {
    const planned = plan({
      works: [work('Розетка', 90000), work('Щит', 450000), work('Люстра', 0)],
      materials: [
        material('кабель ввг 3х1,5', 'М.', cable),
        material('Рейка', 'шт'),
        material('Крюк', 'шт'),
      ],
      norms: [
        norm('розетка', 'Кабель ВВГ 3х1,5'),
        norm('Щит', CABLE),
        norm('Щит', 'Рейка'),
        norm('Щит', 'Крюк'),
        norm('Люстра', 'Рейка'),
      ],
    });
    const rows = planned.rows.map(own => setRowName(own, 'Сборка щита'));
    const materials = planned.materials.map(own => ({...own, include: own.name !== 'Крюк'}));
    const outcome = applyImport(db, {...planned, rows, materials}, deps);
    expect(outcome).toEqual({added: 1, replaced: 0, materials: 1, norms: 3, updates: []});
    expect(norms()).toEqual([
      ['Розетка', CABLE],
      ['Сборка щита', CABLE],
      ['Сборка щита', 'Рейка'],
    ]);
    expect(importSummary(outcome, 0)).toMatch(
      /^новых работ: 1\nматериалов добавлено: 1\nнорм расхода: 3\n\n/,
    );
  });

  test.each<[string, string, () => unknown]>([
    ['is counted in another unit', 'бухта', () => {}],
    ['has lost its work', 'м', () => deleteWorkType(db, socket, deps)],
    ['has lost its material', 'м', () => db.update(cards).set({deleted_at: deps.now()}).run()],
  ])('skips a norm that %s', (_, unit, meanwhile) => {
    const planned = plan({
      materials: [material('кабель', unit, cable)],
      norms: [norm('Розетка', 'кабель')],
    });
    meanwhile();
    expect(importSummary(applyImport(db, planned, deps), 0)).toMatch(/^Изменений нет\n/);
    expect(norms()).toEqual([]);
  });

  it('is saved whole or not at all', () => {
    const planned = plan({
      works: [work('Розетка', 60000)],
      materials: [material('Рейка', 'шт'), material(' ', 'шт')],
    });
    expect(() => applyImport(db, planned, deps)).toThrow('Укажите название материала');
    expect([prices(), listMaterials(db).length]).toEqual([[['Розетка', 50000]], 1]);
  });
});
