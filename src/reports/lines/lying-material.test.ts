import {expect, test} from 'vitest';
import {readMove} from '#/entry/move/move-form';
import {openMove} from '#/entry/move/open-move';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {lyingMaterial} from './lying-material';

/** 100 m of a thick cable lie on the object. */
function openSite() {
  const books = openReportBooks();
  const {db, deps, site, material, object, buy} = books;
  const [thin, thick, paint] = [
    material({name: 'Кабель 3×1,5'}),
    material({name: 'Кабель 3×2,5'}),
    material({name: 'Краска', unit: 'л'}),
  ];
  const dacha = object('Дача');
  buy(thick, 100, 92_00, site);
  const spend = (material_id: string, qty: number, object_id = site) =>
    createManualWriteoff(db, {material_id, qty, object_id, for_date: '2026-03-12'}, deps);
  const lying = () => lyingMaterial(db, site, MARCH);
  return {...books, thin, thick, paint, dacha, spend, lying};
}

type Site = ReturnType<typeof openSite>;

const LABELS = ['Исправить списанное', 'Списать израсходованное'];

test.each<[string, (site: Site) => unknown, RegExp, string[]]>([
  [
    'nothing else was used',
    () => null,
    /^На объекте лежит материал на 9\s200\s₽: .+ Если он израсходован, спишите его\.$/,
    LABELS.slice(1),
  ],
  [
    'another cable was used that was never there',
    ({spend, thin}) => spend(thin, 84),
    /12\.03\.2026 уже списано: Кабель 3×1,5 84\sм, .+пошло «Кабель 3×2,5», замените материал/,
    LABELS,
  ],
  [
    'the same cable was used elsewhere, where it never was',
    ({spend, thick, dacha}) => spend(thick, 50, dacha),
    /На объекте «Дача» уже списано: Кабель 3×2,5 50\sм, .+переместите его туда/,
    ['Переместить', 'Списать израсходованное'],
  ],
  [
    'the other cable came from the warehouse',
    ({spend, thin, buy}) => (buy(thin, 84, 58_00), spend(thin, 84)),
    /спишите его\.$/,
    LABELS.slice(1),
  ],
  [
    'what was never there is no cable',
    ({spend, paint}) => spend(paint, 3),
    /спишите его\.$/,
    LABELS.slice(1),
  ],
  [
    'what was never there is of the same unit, but nothing like it',
    ({spend, material}) => spend(material({name: 'Гофра'}), 40),
    /спишите его\.$/,
    LABELS.slice(1),
  ],
  [
    'what was never there has another card of the same name',
    ({spend, material}) => spend(material({name: 'кабель 3×2,5'}), 40),
    /пошло «Кабель 3×2,5», замените материал/,
    LABELS,
  ],
])('asks after material that lies on the object: %s', (_, happens, text, labels) => {
  const site = openSite();
  happens(site);
  const {text: told, ways} = site.lying()!;
  expect(told).toMatch(text);
  expect(ways.map(({label}) => label)).toEqual(labels);
});

test('the record that took something else is put right, and then the rest alone lies there', () => {
  const site = openSite();
  const {db, deps, thin, thick, priced, work, lying, at} = site;
  const output = work(priced('Прокладка', 100_00, 'м'), 80, '2026-03-12', {
    writeoffs: [{material_id: thin, qty: 84}],
  });
  const [{route}] = lying()!.ways;
  expect(route).toEqual({
    pathname: '/output/new',
    params: {editId: output, objectId: site.site},
  });
  const {output: old, items} = getOutputForEdit(db, output)!;
  updateOutput(db, output, {...old, items, writeoffs: [{material_id: thick, qty: 84}]}, deps);
  expect([at(thin, null)[0], at(thick, site.site)[0]]).toEqual([0, 16]);
  expect(lying()!.text).toMatch(/на 1\s472\s₽: .+ Если он израсходован, спишите его\.$/);
});

test('what another object has used of one receipt is moved there, and the rest alone lies here', () => {
  const {db, deps, site, thick, dacha, spend, lying, at} = openSite();
  spend(thick, 50, dacha);
  spend(thick, 20, dacha);
  const [{route}] = lying()!.ways;
  const params = {materialId: thick, from: site, to: dacha, qty: '70'};
  expect(route).toEqual({pathname: '/move/new', params});
  const {start} = openMove(db, params, '2026-03-31')!;
  createMove(db, readMove(start, '2026-03-31')!, deps);
  expect([null, site, dacha].map(place => at(thick, place)[0])).toEqual([0, 30, 0]);
  expect(lying()!.text).toMatch(/на 2\s760\s₽: .+ Если он израсходован, спишите его\.$/);
});
