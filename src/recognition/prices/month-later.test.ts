/*
 * Puts one generated list of 300 lines through planning, review and saving twice, a month apart,
 * and compares the books by work id and price. The second pass reads the same list respelled and
 * dearer, so a line that failed to find its work would show as an extra id or an unraised price.
 * Both passes share one database and one clock.
 */
import {expect, test} from 'vitest';
import {groupBy, isSettled} from '#/domain';
import {listObjectPrice, syncObjectPrice} from '#/ledger/prices/object-price-list';
import {listWorkTypes, workTypeRefs} from '#/ledger/prices/work-types';
import {hideWorkType} from '#/ledger/trash/deletion';
import type {PriceImportResult} from '#/server/formats/price-import';
import {PriceImportResultSchema} from '#/server/formats/price-import';
import {openBooks} from '../../../tests/books/books';
import {applyImport} from './apply-import';
import {planImport} from './price-import';
import {setRowPrice} from './review-row';

const SECTIONS = ['1. Стены', '2. Потолок', '3. Пол', '4. Откосы', '5. Фасад', '6. Цоколь'];
const REPEATED = ['Грунтовка', 'Штукатурка', 'Шпаклёвка', 'Покраска', 'Демонтаж старой отделки'];
const ACTIONS = ['Монтаж', 'Демонтаж', 'Замена', 'Прокладка', 'Сборка'];
/**
 * Some of these differ by a sign or a comma alone («<5» and «>5», «1,5» and «15»), so a comparison
 * that dropped punctuation would make one work of two.
 */
const THINGS = ['кабель-канала', 'щита <5 кг', 'щита >5 кг', 'розетки', 'трубы 1,5', 'трубы 15'];

type Work = PriceImportResult['works'][number];

/** 300 lines, as a model reads them: under headings, with repeats and one price «по договорённости». */
function priceList(raise = 0): Work[] {
  const work = (name: string, section: string | null, index: number): Work => ({
    ...{name, section, work_match: null, unit: 'м²', confidence: 0.95, src: [1]},
    price: 10_000 + index * 100 + raise,
  });
  const headed = SECTIONS.flatMap(section => REPEATED.map(name => ({name, section})));
  const plain = Array.from({length: 9}, (_, floor) =>
    ACTIONS.flatMap(action => THINGS.map(thing => `${action} ${thing}, этаж ${floor + 1}`)),
  ).flat();
  // 30 headed lines, 269 plain ones and one without a price make 300. Without a raise the headed
  // prices run from 10 000 to 12 900 and the plain ones start at 20 000, so no two priced lines
  // cost the same.
  return [
    ...headed.map(({name, section}, index) => work(name, section, index)),
    ...plain.slice(0, 269).map((name, index) => work(name, '7. Электрика', 100 + index)),
    {...work('Вывоз мусора', '8. Прочее', 0), price: 0},
  ];
}

/** The same list, typed anew by somebody else and read with less luck. */
function typedAnew(works: readonly Work[], someId: string): Work[] {
  // Six lines, at 0, 50 and so on to 250, carry the id of one and the same work. At least five of
  // them are wrong, and the name has to outweigh the id.
  return works.map((own, index) => ({
    ...own,
    name: own.name.replace('-', '\u2011').replace('Монтаж', 'МОНТАЖ').replace('ё', 'е'),
    section: own.section?.replace(/^\d+\. /, '').toUpperCase(),
    work_match: index % 50 === 0 ? someId : null,
  }));
}

test('a price list of 300 lines comes whole, and a month later doubles and loses nothing', () => {
  const {db, deps, object} = openBooks('2026-03-10T08:00:00.000Z');
  const site = object();
  const read = (works: readonly Work[]) =>
    planImport(db, PriceImportResultSchema.parse({works, materials: [], norms: [], warnings: []}));

  const first = read(priceList());
  expect(first.rows).toHaveLength(300);
  expect(first.rows.filter(({accept}) => !accept).map(({name}) => name)).toEqual(['Вывоз мусора']);
  const rows = first.rows.map(row => (row.accept ? row : setRowPrice(row, 500_000)));
  expect(applyImport(db, {...first, rows}, deps)).toMatchObject({added: 300, rest: null});
  expect(syncObjectPrice(db, site, deps)).toBe(300);
  // Taken before a work is hidden, so the ids compared at the end include the hidden one.
  const before = workTypeRefs(db);
  expect(before.map(({name}) => name)).toContain('Грунтовка (Потолок)');

  const [hidden] = listWorkTypes(db).filter(({name}) => name === 'Покраска (Пол)');
  hideWorkType(db, hidden!.id, deps);
  deps.at('2026-04-10T08:00:00.000Z');
  const second = read(typedAnew(priceList(1_000), before[7]!.id));
  const statuses = groupBy(second.rows, ({status}) => status);
  // The hidden work counts as new and the line without a price as the same; the other 298 are
  // dearer.
  expect([...statuses].map(([status, same]) => [status, same.length])).toEqual([
    ['change', 298],
    ['new', 1],
    ['same', 1],
  ]);
  expect(second.rows.every(isSettled)).toBe(true);
  expect(applyImport(db, second, deps)).toMatchObject({added: 1, replaced: 298, rest: null});

  const after = workTypeRefs(db);
  expect(after.map(({id}) => id).sort()).toEqual(before.map(({id}) => id).sort());
  const old = new Map(before.map(({id, price}) => [id, price]));
  // The 298 replaced prices and the returned work make 299. The line without a price keeps the 500
  // 000 that was set by hand.
  const raised = after.filter(({id, price}) => price - old.get(id)! === 1_000);
  expect(raised).toHaveLength(299);
  expect(syncObjectPrice(db, site, deps)).toBe(0);
  expect(listObjectPrice(db, site)).toHaveLength(300);
});
