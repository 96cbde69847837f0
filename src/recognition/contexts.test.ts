/*
 * Fills a fresh set of books through `openWorkBooks`, then checks what the context builders make
 * of it: which rows are listed, in what order, under whose ids and with which keys. The tests on
 * objects and price lists share the rows of `books`, while those on rooms and joined cards set up
 * their own. The last two join cards first, then look for the dropped names both in the app's own
 * search and matching and in the contexts.
 */
import {expect, it} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {similarMaterials} from '#/domain';
import {deleteNorm, listNorms, upsertNorm} from '#/ledger/prices/norms';
import {removeObjectWork} from '#/ledger/prices/object-price-list';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import {visibleMaterials} from '#/widgets/materials/item-search';
import {openWorkBooks} from '../../tests/books/work-books';
import {
  buildObjectPricesContext,
  buildPriceImportContext,
  buildReceiptContext,
  buildVoiceContext,
} from './contexts';
import {matchMaterial, workCandidates} from './matching';
import {pricedWorks} from './voice/what-is-meant';

/**
 * Leaves one of each case on the object: chasing has a live price line, laying had one that was
 * removed, drilling never had any.
 */
function books() {
  const {db, deps, object, workType, priced, material, buy} = openWorkBooks();
  const site = object();
  const [chase, drill, lay] = [workType('Штроба'), workType('Бурение'), workType('Прокладка')];
  const line = priced(site, 450_00, chase);
  removeObjectWork(db, priced(site, 70_00, lay), deps);
  const cable = material();
  buy(cable, 50, 62_00);
  const norm = (work_type_id: string, qty_per_unit: number) =>
    upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit}, deps);
  // This norm of 9 is deleted before the others are entered, so a context that still took deleted
  // norms would show it beside the 1.1.
  norm(chase, 9);
  deleteNorm(db, listNorms(db)[0]!.id, deps);
  // All three works get a norm, but a dictation is told only that of chasing: the other two have
  // no live line on the object to hang it on.
  for (const work of [chase, drill, lay]) norm(work, 1.1);
  return {db, site, chase, drill, lay, line, cable: {id: cable, name: 'Кабель', unit: 'м'}};
}

it("tells a dictation the object's price lines, their norms, the stock and the day", () => {
  const {db, site, line, cable} = books();
  // Months count from zero, so 2 is March. The strict comparison also fails on a `rooms` key that
  // is there but undefined.
  expect(buildVoiceContext(db, site, new Date(2026, 2, 15, 12))).toStrictEqual({
    works: [{id: line, name: 'Штроба', unit: 'м', price: 450_00}],
    materials: [{...cable, stock: 50}],
    norms: [{work_id: line, material_id: cable.id, qty_per_unit: 1.1}],
    today: '2026-03-15',
    weekday: 'воскресенье',
  });
});

it('tells a dictation the rooms that the object has by now', () => {
  const {db, object, priced, work} = openWorkBooks();
  const site = object();
  const socket = priced(site, 350_00);
  // The first two notes come down to one room, without the crew's name and spelled as in the later
  // note; the null adds none.
  for (const note of ['квартира 4', 'Бригада «Север»: Квартира 4', 'Холл', null]) {
    work(site, socket, {note});
  }
  expect(buildVoiceContext(db, site).rooms).toEqual(['Холл', 'Квартира 4']);
});

it("lists an object's works by their types: its own, the removed, then the others", () => {
  const {db, site, chase, drill, lay} = books();
  // The ids are those of work types, not of price lines. The removed work keeps its 70_00 from the
  // object, and drilling comes with the price of its type.
  expect(buildObjectPricesContext(db, site).works.map(({id, price}) => [id, price])).toEqual([
    [chase, 450_00],
    [lay, 70_00],
    [drill, 100],
  ]);
});

it('leaves out the keys that do not apply', () => {
  const {db, cable, chase, drill, lay} = books();
  expect(buildReceiptContext(db)).toStrictEqual({materials: [cable]});
  expect(buildReceiptContext(db, 'package')).toStrictEqual({materials: [cable], mode: 'package'});
  const {works, ...rest} = buildPriceImportContext(db);
  // Ordered by name, Бурение, Прокладка, Штроба, and not as they were created.
  expect(works.map(work => work.id)).toEqual([drill, lay, chase]);
  expect(rest).toStrictEqual({materials: [cable]});
});

it('finds a card by the name of one that was joined to it, until another card bears that name', () => {
  const {db, deps, object, material} = openWorkBooks();
  const [printed, told] = [
    material({name: 'BERGAUF Easy Boden'}),
    material({name: 'Наливной пол'}),
  ];
  // The first card stays and the second is joined to it, so each search below has to lead to
  // `printed`.
  mergeMaterials(db, printed, told, deps);
  // A function, because the cards have to be read anew once another one is added.
  const found = () => {
    const cards = nameableMaterials(db);
    return {
      searched: visibleMaterials(cards, 'налив', null, false).items.map(({id}) => id),
      meant: matchMaterial('наливной пол', cards).material?.id,
      alike: similarMaterials('пол наливной 25 кг', cards).map(({id}) => id),
      model: buildVoiceContext(db, object()).materials.map(({name}) => name),
    };
  };
  expect(found()).toEqual({
    searched: [printed],
    meant: printed,
    alike: [printed],
    model: ['BERGAUF Easy Boden, он же Наливной пол'],
  });
  // A card's own name outweighs a joined one. Only the search and the match are compared here, but
  // the list must hold `own` and nothing else.
  const own = material({name: 'Наливной пол'});
  expect(found()).toMatchObject({searched: [own], meant: own});
});

it('finds a work by the name of one that was joined to it', () => {
  const {db, deps, object, workType, priced} = openWorkBooks();
  const house = object();
  const [kept, dropped, last] = ['Электроточка', 'Подрозетник', 'Стакан'].map(name =>
    workType(name),
  );
  const line = priced(house, 100, kept);
  // Joined in a chain: the last into the dropped one, then that into the kept one. The name
  // «Стакан» has to survive both steps.
  mergeWorkTypes(db, dropped!, last!, deps);
  mergeWorkTypes(db, kept!, dropped!, deps);
  const works = pricedWorks(db, house);
  const found = [
    ...visibleMaterials(works, 'подроз', null, false).items,
    ...workCandidates('поставил стаканы', works, null),
  ];
  // Both ways end at the price line, which is what an output is booked on, and not at the work
  // type.
  expect(found.map(({id}) => id)).toEqual([line, line]);
  // One entry also means that neither of the joined works is listed by itself.
  const told = [{name: 'Электроточка, он же Подрозетник, он же Стакан'}];
  expect(buildVoiceContext(db, house).works).toMatchObject(told);
  expect(buildPriceImportContext(db).works).toMatchObject(told);
});
