/*
 * Checks the stock side of the output form against books filled through the ledger's own
 * functions. Each test buys material, sets norms or records work, and then compares the texts,
 * lines or quantities that the form would show with figures that can be worked out by hand.
 * Several tests go on to save or reopen the record, so that what the form foretells is held
 * against what is booked. Prices are in hundredths of a rouble, so 5000 is 50 ₽, and the texts
 * have a non-breaking space before the unit, which some tests turn into a plain one.
 */
import {expect, it, test} from 'vitest';
import {takenBy} from '#/domain';
import {
  beyondStock,
  correctedMaterial,
  normedWork,
  staleQtyText,
} from '#/ledger/output/corrected-material';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {normMaterials} from '#/ledger/output/norm-material';
import {createOutput} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {addObjectWork, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {lyingStock} from '#/ledger/stock/lying-stock';
import {listMaterials} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {getWriteoff} from '#/ledger/stock/writeoff-edits';
import {sourceText} from '#/ledger/stock/writeoff-warnings';
import {openBooks} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import type {OpenedOutput, OutputParams} from './open-output';
import {openOutput} from './open-output';
import type {OutputEntry, OutputState} from './output-state';
import {changeWorks, withSwap, withTypedWriteoff} from './output-state';
import {volumesOf} from './output-works';
import {returnedMaterial, UNREADABLE} from './output-writeoffs';
import {
  availableAt,
  formWriteoffs,
  leftOut,
  lyingForMissing,
  sourceLine,
  stockLine,
  toCountAnew,
  toolDoubts,
  toolPriceText,
  typedDoubts,
  writeoffWarnings,
} from './writeoff-stock';

/** All 10 m of cable that lay on the house have gone into a saved output. */
function editedBooks() {
  // The output takes all 10 m that were bought, so the stock itself is at 0. Whatever the tests
  // below find available comes from `returned`, the quantity that the edit gives back.
  const {db, deps, object, material, buy} = openBooks();
  const house = object('Дом');
  const cable = material();
  buy(cable, 10, 5000, house);
  const work = addObjectWork(db, house, {name: 'Прокладка', unit: 'м', price: 9000}, deps);
  const output = createOutput(
    db,
    {
      object_id: house,
      work_date: '2026-03-10',
      items: [{object_work_id: work, qty: 10}],
      writeoffs: [{material_id: cable, qty: 10}],
    },
    deps,
  );
  const returned = returnedMaterial(getOutputForEdit(db, output)!.writeoffs, house);
  const materials = new Map(listMaterials(db).map(listed => [listed.id, listed]));
  // Each quantity becomes a line of its own for the same cable, so a test can check that several
  // lines share one stock.
  const warn = (...quantities: number[]) =>
    writeoffWarnings(
      db,
      materials,
      quantities.map(qty => ({material_id: cable, qty})),
      house,
      returned,
    );
  // A null quantity stands for a line whose quantity isn't known. An empty map passed as `back`
  // shows the same stock without the edit giving anything back.
  const source = (qty: number | null, back = returned) =>
    sourceLine(db, materials.get(cable)!, house, qty, back);
  return {warn, source};
}

it('weighs an edit against the stock with what it gives back', () => {
  const {warn} = editedBooks();
  // The 10 m given back cover 10, and also 4 and 6 together. For 12 there are 2 too few, and the
  // text names that shortfall beside the 0 that lies there now, not the 12 that were asked for.
  expect(warn(10)).toEqual([]);
  expect(warn(4, 6)).toEqual([]);
  expect(warn(12)).toEqual([
    '«Кабель»: на объекте и складе 0\u00a0м, списываете 2 - склад уйдёт в минус. На других объектах его нет: внесите чек или приход, а если столько не ушло, исправьте количество или норму.',
  ]);
  // Two lines of 10 ask for 20 where 10 come back, so 10 are short. If each line were weighed by
  // itself, both would pass.
  expect(warn(10, 10)[0]).toContain('списываете 10 - склад уйдёт в минус');
});

it('tells where the material comes from once the edit is booked', () => {
  const {source} = editedBooks();
  // Of 12 m the object gives the 10 that come back, and the other 2 are put to the warehouse,
  // which hasn't got them. Without a quantity the text tells the total instead: 10 with the edit's
  // return, 0 without it.
  expect(source(10)).toBe('с объекта 10\u00a0м');
  expect(source(12)).toBe('с объекта 10\u00a0м · со склада 2\u00a0м - не хватает');
  expect(source(null)).toBe('всего 10\u00a0м');
  expect(source(0, new Map())).toBe('всего 0\u00a0м');
});

/**
 * Purchases in the order they are made. 'own' and 'customer' go to the object, 'stock' goes to the
 * warehouse.
 */
type Came = [whose: 'own' | 'customer' | 'stock', qty: number][];

// prettier-ignore
test.each<[string, before: Came, since: Came, source: string]>([
  ['the customer has brought some since', [['own', 20]], [['customer', 30]], 'с объекта 12 м'],
  ['some lay there, and he has brought more', [['own', 10]], [['customer', 30]], 'заказчика 2 м (0 ₽) · с объекта 10 м'],
  ['nothing lay there before he brought it', [], [['customer', 30]], 'заказчика 12 м (0 ₽)'],
  ['nothing lay there before it was bought', [], [['own', 11]], 'с объекта 11 м · со склада 1 м'],
  ['the warehouse had some, but he has brought his that day', [['stock', 30]], [['customer', 30]], 'заказчика 12 м (0 ₽)'],
  ['some was bought for that day, too', [['stock', 30]], [['own', 30]], 'с объекта 12 м'],
  ['his lay there', [['customer', 11], ['own', 20]], [], 'заказчика 11 м (0 ₽) · с объекта 1 м'],
])('corrected work says where its material will have come from: %s', (_, before, since, source) => {
  const {db, deps, object, priced, work, cable, later, buy} = editBooks();
  const house = object();
  const bring = (came: Came) => {
    for (const [whose, qty] of came) {
      // The customer's material is booked at a price of 0, which is why the expected texts say 0 ₽
      // for it. Only 'stock' is bought without an object.
      const input = {is_customer_supplied: whose === 'customer'};
      buy(qty, input.is_customer_supplied ? 0 : 100, whose === 'stock' ? null : house, input);
    }
  };
  // The order matters: the first purchases, then work that takes 10, then the later purchases, and
  // only then the correction to 12. With 10 of our own before and 30 of the customer's after, the
  // corrected 12 are 10 of ours and 2 of his. With 20 of our own before, his aren't touched.
  bring(before);
  later();
  const id = work(house, priced(house), {writeoffs: [{material_id: cable, qty: 10}]});
  bring(since);
  const {output, items, writeoffs} = getOutputForEdit(db, id)!;
  // Read before the correction is booked, as the form would show it. The record still holds 10 at
  // this point, and `returnedMaterial` gives them back.
  const said = sourceLine(db, listMaterials(db)[0]!, house, 12, returnedMaterial(writeoffs, house));
  later();
  const corrected = {...output, items, writeoffs: [{material_id: cable, qty: 12}]};
  const booked = getOutputForEdit(db, updateOutput(db, id, corrected, deps))!;
  // The foretold text must match what the booking then really took. Only the form says that
  // something is lacking, so those words are cut off before comparing: 11 bought for 12 reads as
  // 11 from the object and 1 from the warehouse in both.
  expect(sourceText(takenBy(booked.writeoffs).get(cable)!, 'м')).toBe(said.replace(' - не хватает', ''));
  expect(said.replaceAll('\u00a0', ' ')).toContain(source);
});

it('names the customer’s material that may be meant, but for another unit', () => {
  const {db, object, material, buy} = openBooks();
  const [house, own, unit] = [object(), material(), 'м'];
  // A function and not a value, since each call has to read the books again after another
  // purchase.
  const source = () => sourceLine(db, {id: own, name: 'Кабель', unit}, house, 10, new Map());
  buy(own, 20, 5000);
  const bring = (name: string, unit: string) =>
    buy(material({name, unit}), 60, 0, house, {is_customer_supplied: true});
  // The cable duct is called much like the cable, but it is counted in pieces while the cable is
  // in metres, so it isn't named. The next one is in metres, and its 60 m are added to the text,
  // though the 10 m still come from the warehouse.
  bring('Кабель-канал', 'шт');
  expect(source()).toBe('со склада 10\u00a0м');
  bring('Кабель 3×2,5', 'м');
  expect(source()).toBe(
    'со склада 10\u00a0м. На объекте лежит от заказчика: «Кабель 3×2,5», 60\u00a0м',
  );
});

it('names what was bought for the object under another name, while the warehouse gives', () => {
  const {db, object, material, buy} = openBooks();
  const [house, valve] = [object(), {name: 'Кран шаровой 1/2"', unit: 'шт'}];
  const id = material(valve);
  const source = () => sourceLine(db, {id, ...valve}, house, 2, new Map());
  // Four valves in the warehouse are enough for the 2 needed, so the hint isn't about a shortage.
  // It tells that a similar thing was bought for this very object. The 3/4" valve is passed over
  // because its size differs, while the one of 1/2" is named in spite of its longer name.
  buy(id, 4, 420_00);
  buy(material({name: 'Кран шаровой 3/4"', unit: 'шт'}), 4, 500_00, house);
  expect(source()).toBe('со склада 2\u00a0шт');
  buy(material({name: 'Кран Bugatti Oregon 1/2" ВН бабочка', unit: 'шт'}), 4, 780_00, house);
  expect(source()).toBe(
    'со склада 2\u00a0шт. На объекте лежит похожий материал: «Кран Bugatti Oregon 1/2" ВН бабочка», 4\u00a0шт',
  );
  // Now the object has 2 of the valve itself and gives all that is needed. Nothing comes from the
  // warehouse any more, and the hint goes.
  buy(id, 2, 420_00, house);
  expect(source()).toBe('с объекта 2\u00a0шт');
});

it('names the cable that was bought for the object, of another size, too, until some of it was used', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [house, thin] = [object(), {name: 'Кабель 3×1,5', unit: 'м'}];
  const [id, thick] = [material(thin), material({name: 'Кабель 3×2,5', unit: 'м'})];
  const source = () => sourceLine(db, {id, ...thin}, house, 63, new Map());
  // The warehouse has 85 m of the thin cable for the 63 needed. Even so the 100 m of thick cable
  // on the object are named, although 3×1,5 and 3×2,5 are different sizes; a valve of another size
  // isn't named in the test above.
  buy(id, 85, 63_00);
  buy(thick, 100, 98_00, house);
  expect(source()).toBe(
    'со склада 63\u00a0м. На объекте лежит похожий материал: «Кабель 3×2,5», 100\u00a0м',
  );
  // Once 30 of the 100 m are used, the thick cable counts as having a use of its own. The hint
  // goes, although 70 m still lie there.
  createManualWriteoff(db, {material_id: thick, object_id: house, qty: 30}, deps);
  expect(source()).toBe('со склада 63\u00a0м');
});

it('offers for a missing coupling no fitting that the same record takes for itself', () => {
  const {db, object, material, buy} = openBooks();
  const house = object();
  const [coupling, fitting] = ['Муфта ППР 20 мм', 'Фитинг ППР 20 мм (угол / муфта)'].map(name =>
    material({name, unit: 'шт'}),
  ) as [string, string];
  buy(fitting, 5, 19_00);
  const card = listMaterials(db).find(({id}) => id === coupling)!;
  // The missing coupling needs 4. The names passed in are the materials that the record takes
  // already, 4 of each, so the fitting can be shown as free or as spoken for.
  const offered = (...taken: string[]) => {
    const lines = taken.map(material_id => ({material_id, qty: 4}));
    const used = {qty: 4, taken: lines};
    return lyingForMissing(db, card, house, new Map(), used).map(({id}) => id);
  };
  // Five fittings cover the 4 that are needed. If the record takes 4 of them for itself, only 1 is
  // left, and the list of offers is empty.
  expect([offered(coupling), offered(coupling, fitting)]).toEqual([[fitting], []]);
  // A rest of another job isn't enough.
  buy(coupling, 3, 40_00);
  // Three couplings in stock don't cover 4, so the fitting is still offered. With the fourth
  // bought the coupling has enough of its own, and the offer ends.
  expect(offered(coupling)).toEqual([fitting]);
  buy(coupling, 1, 40_00);
  expect(offered(coupling)).toEqual([]);
});

it('counts for a write-off what its place can give, not what lies on other objects', () => {
  const {db, object, crewObject, material, buy} = openBooks();
  const [house, dacha, crew] = [object(), object('Дача'), crewObject()];
  const cable = material();
  buy(cable, 80, 5000, house);
  buy(cable, 20, 5000);
  const materials = new Map(listMaterials(db).map(listed => [listed.id, listed]));
  // The stock line comes first and any warnings follow, so a list of one text also proves that
  // nothing was warned about.
  const at = (place: string | null, qty: number) => [
    stockLine(db, materials.get(cable)!, place, new Map()),
    ...writeoffWarnings(db, materials, [{material_id: cable, qty}], place, new Map()),
  ];
  // The house can give its own 80 and the 20 of the warehouse, which makes 100. The dacha reaches
  // the warehouse only, so 80 are missing there, and the text advises moving them from the house.
  // For the warehouse itself, 21 is one too many, and the advice is to choose the house as the
  // place.
  expect(at(house, 100)).toEqual(['На объекте и складе 100\u00a0м, средняя 50\u00a0₽']);
  expect(at(dacha, 100)).toEqual([
    'На объекте и складе 20\u00a0м, средняя 50\u00a0₽',
    '«Кабель»: на объекте и складе 20\u00a0м, списываете 100. На объекте «Дом» лежит 80\u00a0м: переместите сюда, сколько взяли.',
  ]);
  expect(at(null, 21)).toEqual([
    'На складе 20\u00a0м, средняя 50\u00a0₽',
    '«Кабель»: на складе 20\u00a0м, списываете 21. На объекте «Дом» лежит 80\u00a0м: если взяли там, выберите его в «Куда».',
  ]);
  // The object of a crew doesn't draw on the warehouse: the 20 lying there aren't counted, and it
  // has 0. The quantity is 0 so that no warning joins the stock line.
  expect(at(crew, 0)).toEqual(['На объекте бригады 0\u00a0м, средняя 50\u00a0₽']);
});

test.each([
  ['the warehouse', false, 'На складе 65\u00a0м'],
  ['an object', true, 'На объекте и складе 65\u00a0м'],
])(
  'names what a write-off from %s can take once it is corrected, though stock is missing',
  (_, isOnObject, told) => {
    const {db, deps, object, material, buy} = openBooks();
    const [cable, object_id] = [material(), isOnObject ? object() : null];
    buy(cable, 100, 5000);
    const writeOff = (qty: number) =>
      createManualWriteoff(db, {material_id: cable, qty, object_id}, deps);
    // Of 100 m, 91 and then 35 are written off, which leaves the stock at minus 26. Correcting the
    // first gives its 91 back, so it can take 91 - 26 = 65. Counting the shortage as 0 would
    // wrongly promise all 91.
    const early = writeOff(91);
    writeOff(35);
    const returned = returnedMaterial([getWriteoff(db, early)], object_id);
    const [listed] = listMaterials(db);
    expect(stockLine(db, listed!, object_id, returned)).toBe(`${told}, средняя 50\u00a0₽`);
  },
);

it('tells of one figure where another object has used what lies here', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [house, dacha, cable] = [object(), object('Дача'), material()];
  buy(cable, 8, 5000, house);
  // The dacha writes off 5 of the 8 m that were bought for the house. What is left is 3, and the
  // list of lying stock and the line in the form must both say so, not 8 in one place and 3 in the
  // other.
  createManualWriteoff(db, {material_id: cable, qty: 5, object_id: dacha}, deps);
  const told = stockLine(db, listMaterials(db)[0]!, house, new Map());
  expect(lyingStock(db, house)).toMatchObject([{own: 3}]);
  expect(told).toBe('На объекте и складе 3\u00a0м, средняя 50\u00a0₽');
});

it('opens a record as it was entered, with the material taken instead and without what was left out', () => {
  const {db, deps, object, material} = openBooks();
  const house = object();
  const [cable, thicker, clip] = [material(), material(), material({name: 'Клипса', unit: 'шт'})];
  const work = (name: string) => {
    const line = addObjectWork(db, house, {name, unit: 'м', price: 9000}, deps);
    const {work_type_id} = objectWorksByIds(db, [line])[0]!;
    // A norm belongs to the type of work and not to the object's line, so the type is looked up
    // from the line that was just added.
    const norm = (material_id: string, qty_per_unit: number) =>
      upsertNorm(db, {work_type_id, material_id, qty_per_unit}, deps);
    return {line, norm};
  };
  // Laying takes 1.05 m of cable and 2 clips a metre, fixing takes 1 clip. The saved 100 m took
  // 105 m of the thicker cable and no clips. That is just the norm's quantity, 100 × 1.05, so on
  // opening the thicker cable stands in the place of the norm's cable.
  const [laying, fixing] = [work('Прокладка'), work('Крепление')];
  laying.norm(cable, 1.05);
  laying.norm(clip, 2);
  fixing.norm(clip, 1);
  const output = createOutput(
    db,
    {
      object_id: house,
      work_date: '2026-03-10',
      items: [{object_work_id: laying.line, qty: 100}],
      writeoffs: [{material_id: thicker, qty: 105}],
    },
    deps,
  );
  const edit = openOutput(db, {editId: output}, '2026-03-12')!;
  const copy = openOutput(db, {copyId: output}, '2026-03-12')!;
  for (const {start} of [edit, copy]) {
    expect(start.entry).toMatchObject({wo: {[cable]: '105'}, woSwap: {[cable]: thicker}});
  }

  const volumes = (laid: number, fixed = 0) => [
    {object_work_id: laying.line, qty: laid},
    {object_work_id: fixing.line, qty: fixed},
  ];
  // The record had left out the clips of laying, so for 90 m it leaves out 90 × 2 = 180. The 10
  // clips for fixing aren't among them: that work wasn't in the record, and so nothing was decided
  // about its material. The cable isn't listed either, since another was taken for it.
  expect(leftOut(db, edit, volumes(90, 10))).toEqual({[clip]: 180});
  expect(leftOut(db, copy, volumes(90, 10))).toEqual({[clip]: 180});
});

it.each([
  ['takes what that of the right volume would have', 0, 58, [350, 340, 35], [0, 0, 1]],
  ['keeps what it has used, though half as much of another lies there', 35, 15, [35, 30], [0, 0]],
])('corrected work %s', (_, own, other, volumes, expected) => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  const [thin, thick] = ['Кабель 3х1,5', 'Кабель 3х2,5'].map(name => material({name}));
  const line = addObjectWork(db, house, {name: 'Прокладка', unit: 'м', price: 9000}, deps);
  const {work_type_id} = objectWorksByIds(db, [line])[0]!;
  upsertNorm(db, {work_type_id, material_id: thin!, qty_per_unit: 1}, deps);
  // The thin cable goes to the warehouse and the thick one to the object. In the first case no
  // thin cable is bought at all, though the saved work has written off 350 m of it.
  if (own > 0) buy(thin!, own, 5000);
  buy(thick!, other, 7000, house);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const taken = (opened: OpenedOutput, qty: number) => {
    const state = {objectId: house, entry: opened.start.entry};
    const {lines} = formWriteoffs(db, opened, state, [{object_work_id: line, qty}], cards);
    return lines.map(({material_id}) => material_id);
  };
  const work = {
    object_id: house,
    work_date: '2026-03-10',
    items: [{object_work_id: line, qty: volumes[0]!}],
  };
  const writeoffs = [{material_id: thin!, qty: volumes[0]!}];
  const editId = createOutput(db, {...work, writeoffs}, deps);
  const edit = openOutput(db, {editId}, '2026-03-12')!;
  // The expected numbers are places in the pair of thin and thick. With 58 m of the thick cable on
  // the object, volumes of 350 and 340 stay with the thin one, and 35 goes over to the thick,
  // which now suffices. In the second case the thin cable was really there, and 15 m of the other
  // don't cover 30, so both volumes keep it.
  expect(volumes.map(qty => taken(edit, qty))).toEqual(expected.map(at => [[thin, thick][at]]));
});

it('repeats an output at another volume without what the first had left out', () => {
  const {db, deps, object, material} = openBooks();
  const house = object();
  const [cable, twisted] = [material(), material({name: 'Кабель UTP'})];
  const laying = addObjectWork(db, house, {name: 'Прокладка', unit: 'м', price: 9000}, deps);
  const {work_type_id} = objectWorksByIds(db, [laying])[0]!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1.05}, deps);
  // By the norm 100 m would take 105 m of cable, but the record took only 30 m of the twisted one.
  // The norm's cable was therefore left out on purpose, and a copy has to keep it so.
  const first = {
    object_id: house,
    work_date: '2026-03-10',
    items: [{object_work_id: laying, qty: 100}],
    writeoffs: [{material_id: twisted, qty: 30}],
  };
  const copy = openOutput(db, {copyId: createOutput(db, first, deps)}, '2026-03-12')!;
  const materials = new Map(listMaterials(db).map(listed => [listed.id, listed]));
  const type = (state: OutputState, text: string) =>
    changeWorks(
      state,
      old => ({...old, qty: {[laying]: text}}),
      qty => normMaterials(db, volumesOf(qty)),
    );
  const taken = (state: OutputState) => {
    const items = [{object_work_id: laying, qty: Number(state.entry.qty[laying])}];
    return formWriteoffs(db, copy, state, items, materials).lines;
  };

  // The volume is emptied before the new one is typed, as happens at the keyboard. The state
  // without any volume mustn't make the form forget that the cable is off, or 120 × 1.05 = 126 m
  // would be written off as well.
  const repeated = type(type(copy.start, ''), '120');
  expect(taken(repeated)).toEqual([{material_id: twisted, qty: 30}]);
  // Switched on by hand it stays on, and takes what the new volume needs.
  const entry = {...repeated.entry, woOff: {[cable]: false}};
  // False in `woOff` means switched on by hand, and this outlasts the change of volume: 200 × 1.05
  // = 210. The twisted cable isn't tied to a norm and stays at 30.
  expect(taken(type({...repeated, entry}, '200'))).toEqual([
    {material_id: cable, qty: 210},
    {material_id: twisted, qty: 30},
  ]);
});

test.each<[taken: string, unit: string, byNorm: number, typed: string]>([
  ['Краска моющаяся', 'л', 5, '5,4'],
  ['Краска Harmony A 2,7л', 'шт', 1.852, '2'],
  ['Краска Harmony A', 'шт', UNREADABLE, ''],
])(
  '%s in %s, taken for the paint of the norm, is counted as its own card is',
  (name, unit, ...is) => {
    const {db, deps, object, material} = openBooks();
    const house = object();
    const [paint, taken] = [material({name: 'Краска', unit: 'л'}), material({name, unit})];
    const line = addObjectWork(db, house, {name: 'Покраска', unit: 'м²', price: 350_00}, deps);
    const {work_type_id} = objectWorksByIds(db, [line])[0]!;
    upsertNorm(db, {work_type_id, material_id: paint, qty_per_unit: 0.25}, deps);
    const materials = new Map(listMaterials(db).map(listed => [listed.id, listed]));
    // The norm asks for 20 × 0.25 = 5 litres. Paint in litres takes over the 5 as it is. A can of
    // 2.7 litres counted in pieces makes it 5 / 2.7 = 1.852. With no size in the name there is
    // nothing to divide by, and the quantity is UNREADABLE.
    const items = [{object_work_id: line, qty: 20}];
    const [byNorm, typed] = is;

    const opened = openOutput(db, {objectId: house}, '2026-03-10')!;
    const {entry} = opened.start;
    const read = (filled: OutputEntry) =>
      formWriteoffs(db, opened, {objectId: house, entry: filled}, items, materials);
    // The line is read first, because the swap converts from what the norm line holds at that
    // moment, in the unit of the norm's own paint, to the unit of the card that was taken.
    const swapped = (filled: OutputEntry) => {
      const [norm] = read(filled).norms;
      return withSwap(filled, {...norm!, material: materials.get(paint)}, materials.get(taken)!);
    };
    const {norms, lines} = read(swapped(entry));
    expect(toCountAnew(norms[0]!, {unit})).toBe(
      byNorm === UNREADABLE ? 'по норме 5\u00a0л - пересчитайте количество в шт' : null,
    );
    expect(lines).toEqual([{material_id: taken, qty: byNorm}]);
    // A typed quantity is converted too: 5,4 litres are 2 cans of 2.7. Where no conversion can be
    // made the text is emptied, so that 5,4 litres don't turn into 5,4 pieces.
    expect(read(swapped(withTypedWriteoff(entry, paint, '5,4'))).norms[0]?.text).toBe(typed);
    // `postOutput` refuses an unreadable quantity, so this case has no record to go on with.
    if (byNorm === UNREADABLE) return;

    const day = {object_id: house, work_date: '2026-03-10', items, writeoffs: lines};
    const saved = createOutput(db, day, deps);
    const {start} = openOutput(db, {editId: saved}, '2026-03-10')!;
    expect(start.entry.woSwap).toEqual({[paint]: taken});
    const twice = correctedMaterial(db, getOutputForEdit(db, saved)!, [{...items[0]!, qty: 40}]);
    expect(twice).toEqual([{material_id: taken, qty: unit === 'л' ? 10 : 3.704}]);
  },
);

test.each<[string, bought: number, lacking: number[]]>([
  ['all there was', 7.5, [1.5]],
  ['some', 9, []],
  ['more than there was', 6, [3]],
])('an edit by the norm of work that took %s lacks what isn’t there', (_, bought, lacking) => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  const paint = material({name: 'Краска', unit: 'л'});
  buy(paint, bought, 700_00);
  const line = addObjectWork(db, house, {name: 'Покраска', unit: 'м²', price: 350_00}, deps);
  const {work_type_id} = objectWorksByIds(db, [line])[0]!;
  upsertNorm(db, {work_type_id, material_id: paint, qty_per_unit: 0.25}, deps);
  const work = (qty: number) => [{object_work_id: line, qty}];
  // The record has taken 30 × 0.25 = 7.5 litres, and 36 m² need 9. With 7.5 bought, 1.5 are
  // lacking, and with 9 none. With 6 bought the stock is at minus 1.5; the 7.5 given back raise it
  // to 6, and 3 are lacking.
  const writeoffs = [{material_id: paint, qty: 7.5}];
  const day = {object_id: house, work_date: '2026-03-10', items: work(30), writeoffs};
  const saved = getOutputForEdit(db, createOutput(db, day, deps))!;
  const returned = returnedMaterial(saved.writeoffs, house);
  const beyond = beyondStock(db, house, [{material_id: paint, qty: 9}], work(36), id =>
    availableAt(db, id, house, returned.get(id)),
  );
  expect(beyond.map(({qty}) => qty)).toEqual(lacking);
});

test('an edit of what came from the warehouse of another device misses nothing there', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [house, pipe] = [object(), material()];
  buy(pipe, 17.6, 70_00, object('Дача'));
  const used = {material_id: pipe, object_id: house, qty: 21};
  // The mark is set by hand here, since the books of the test know of no other device. By their
  // own figures only 17.6 m were ever bought, less than the 21 written off.
  const taken = {...getWriteoff(db, createManualWriteoff(db, used, deps)), elsewhere: true};
  const materials = new Map(listMaterials(db).map(card => [card.id, card]));
  const seen = (place: string, qty: number) => {
    const returned = returnedMaterial([taken], place, true);
    return [
      sourceLine(db, materials.get(pipe)!, place, qty, returned),
      ...writeoffWarnings(db, materials, [{material_id: pipe, qty}], place, returned),
    ];
  };
  // Going from 21 to 23.1 m would look like a shortage by the local stock. For marked material the
  // whole quantity is said to come from the warehouse with no warning, and this holds on another
  // object, too.
  expect(seen(house, 23.1)).toEqual(['со склада 23,1\u00a0м']);
  expect(seen(object('Баня'), 23.1)).toEqual(['со склада 23,1\u00a0м']);
});

test.each<[string, added: string, qty: string, bought: number, taken: [string, number][]]>([
  ['what lies there was added for it', '2,5', '47', 0, [['2,5', 47]]],
  // prettier-ignore
  ['a little of that was added', '2,5', '5', 0, [['1,5', 47.25], ['2,5', 5]]],
  // prettier-ignore
  ['what lies nowhere was added', '4', '47', 0, [['1,5', 47.25], ['4', 47]]],
  // prettier-ignore
  ['there is some of its own', '2,5', '47', 50, [['1,5', 47.25], ['2,5', 47]]],
])('a norm whose cable is missing takes it or not: %s', (_, added, qty, bought, taken) => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  // Each material id leads to its size, cut from the name after the × sign. The expected lists can
  // then name the cables by size, and `idOf` finds the way back.
  const sizes = new Map(
    ['ВВГ 3×1,5', '3×2,5', '3×4'].map(name => [
      material({name: `Кабель ${name}`}),
      name.split('×')[1]!,
    ]),
  );
  const idOf = (size: string) => [...sizes].find(([, one]) => one === size)![0];
  buy(idOf('2,5'), 100, 95_00, house);
  if (bought > 0) buy(idOf('1,5'), bought, 62_00);
  const line = addObjectWork(db, house, {name: 'Прокладка', unit: 'м', price: 90_00}, deps);
  const {work_type_id} = objectWorksByIds(db, [line])[0]!;
  upsertNorm(db, {work_type_id, material_id: idOf('1,5'), qty_per_unit: 1.05}, deps);
  // By the norm 45 m take 47.25 m of the 1,5 cable. If none is in stock, 47 m of the 2,5 added by
  // hand are taken in its place and the norm's line drops out. It stays when only 5 m were added,
  // when the added size lies nowhere, or when 50 m of its own are there.
  const items = [{object_work_id: line, qty: 45}];
  const materials = new Map(listMaterials(db).map(listed => [listed.id, listed]));
  const read = (params: OutputParams, woOff = {}) => {
    const opened = openOutput(db, params, '2026-03-10')!;
    const extraWo = [{key: 0, material_id: idOf(added), qty}];
    const entry = {...opened.start.entry, extraWo, woOff};
    const {lines} = formWriteoffs(db, opened, {objectId: house, entry}, items, materials);
    return lines.map(({material_id, qty: of}) => [sizes.get(material_id), of]);
  };
  expect(read({objectId: house})).toEqual(taken);
  // Who switches it on has used both.
  expect(read({objectId: house}, {[idOf('1,5')]: false})).toEqual([
    ['1,5', 47.25],
    [added, Number(qty)],
  ]);
  const writeoffs = [{material_id: idOf('1,5'), qty: 47.25}];
  const day = {object_id: house, work_date: '2026-03-10', items, writeoffs};
  const editId = createOutput(db, day, deps);
  // The record holds just what the norm gives, 47.25, so it counts as calculated, and the added
  // cable can take its place as in a new entry. The 30 m in the next record differ from the norm,
  // so they were really used and stay beside the added ones.
  expect(read({editId})).toEqual(taken);
  // What was recorded in a quantity of its own was used, too.
  const typed = [{material_id: idOf('1,5'), qty: 30}];
  expect(read({editId: createOutput(db, {...day, writeoffs: typed}, deps)})).toEqual([
    ['1,5', 30],
    [added, Number(qty)],
  ]);
});

type Card = 'cable' | 'thick' | 'glue' | 'socket' | 'panel';
/**
 * A function of the ids, because the table of cases is built before any test has opened its books
 * and created the materials.
 */
type Typed = (ids: Record<Card, string>) => Partial<OutputEntry>;

/**
 * One line added by hand, outside the norms.
 */
const added =
  (card: Card, qty: string): Typed =>
  ids => ({extraWo: [{key: 0, material_id: ids[card], qty}]});

// prettier-ignore
const TYPED: [string, Typed, doubt: string | undefined][] = [
  ['a digit too many', ({cable}) => ({wo: {[cable]: '52'}}), '«Кабель 3×1,5»: по норме нужно 5,25 м, а списываете 52 м.'],
  ['twice the norm', ({cable}) => ({wo: {[cable]: '10,5'}}), undefined],
  ['a digit too many in the work', ({cable}) => ({wo: {[cable]: '0,5'}}), '«Кабель 3×1,5»: по норме нужно 5,25 м, а списываете 0,5 м. Проверьте объём работы и норму.'],
  ['the rest of one cable beside another', ids => ({wo: {[ids.cable]: '0,5'}, ...added('thick', '4,75')(ids)}), undefined],
  ['a digit too many of what is taken instead', ({cable, thick}) => ({wo: {[cable]: '52'}, woSwap: {[cable]: thick}}), '«Кабель 3×2,5»: по норме нужно 5,25 м, а списываете 52 м.'],
  ['a digit too many of what was added instead', ids => ({woOff: {[ids.cable]: true}, ...added('thick', '52')(ids)}), '«Кабель 3×2,5»: по норме нужно 5,25 м, а списываете 52 м.'],
  ['a whole tube where the norm takes a drop', ({glue}) => ({wo: {[glue]: '1'}}), undefined],
  ['what the norm takes already', added('cable', '5'), '«Кабель 3×1,5»: по норме уже списывается 5,25 м, а вы добавили ещё 5 м.'],
  ['many times what was ever used', added('socket', '120'), '«Розетка»: за раз уходило не больше 22 шт, а списываете 120 шт.'],
  ['some more than ever', added('socket', '50'), undefined],
  ['what was never used', added('panel', '120'), undefined],
];

test.each(TYPED)('a typed quantity is doubted or not: %s', (_, typed, doubt) => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  // For 5 m of work the norm needs 5.25 m of cable and 0.05 of the sealant. Typing 52 or 0,5 is
  // about ten times off and is doubted, while 10,5 is only double. The rest of one cable, 0,5,
  // beside 4,75 of another adds up to 5,25 and passes. A whole tube is twenty times the norm, yet
  // it passes as well, since less than one piece can't be opened.
  const ids = {
    cable: material({name: 'Кабель 3×1,5'}),
    thick: material({name: 'Кабель 3×2,5'}),
    glue: material({name: 'Герметик', unit: 'шт'}),
    socket: material({name: 'Розетка', unit: 'шт'}),
    panel: material({name: 'Щит', unit: 'шт'}),
  };
  const laying = addObjectWork(db, house, {name: 'Прокладка', unit: 'м', price: 9000}, deps);
  const {work_type_id} = objectWorksByIds(db, [laying])[0]!;
  upsertNorm(db, {work_type_id, material_id: ids.cable, qty_per_unit: 1.05}, deps);
  upsertNorm(db, {work_type_id, material_id: ids.glue, qty_per_unit: 0.01}, deps);
  buy(ids.socket, 100, 300_00);
  // The doubt goes by the largest single write-off, 22, and not by the sum of 27. So 120 sockets
  // are asked about and 50 aren't. The panel has no earlier write-off to compare with, and no
  // quantity of it is doubted.
  for (const qty of [5, 22]) {
    createManualWriteoff(db, {object_id: house, material_id: ids.socket, qty}, deps);
  }
  const items = [{object_work_id: laying, qty: 5}];
  const materials = new Map(listMaterials(db).map(one => [one.id, one]));
  const doubts = (opened: OpenedOutput, changed: Partial<OutputEntry>) => {
    const entry = {...opened.start.entry, ...changed};
    const {norms} = formWriteoffs(db, opened, {objectId: house, entry}, items, materials);
    const texts = typedDoubts(db, opened, materials, norms, entry, normedWork(db, items));
    return texts.map(text => text.replaceAll('\u00a0', ' '));
  };
  const fresh = openOutput(db, {objectId: house}, '2026-03-10')!;
  // The whole list is compared, so a case fails as well if a second doubt turns up beside the
  // expected one.
  expect(doubts(fresh, typed(ids))).toEqual(doubt ? [doubt] : []);

  // What was booked all the same isn't asked about again.
  const writeoffs = [{material_id: ids.cable, qty: 52}];
  // The same 52 m that are doubted in a new entry are part of the saved record here. Opened
  // without a change they raise no question.
  const day = {object_id: house, work_date: '2026-03-10', items, writeoffs};
  const editId = createOutput(db, day, deps);
  expect(doubts(openOutput(db, {editId}, '2026-03-10')!, {})).toEqual([]);
});

test('what stayed as it was is asked about with the work that it is called like', () => {
  const {db, deps, object} = openBooks();
  const house = object();
  const works = ['Электроточка (розетка/выключатель)', 'Установка подрозетника'].map(name =>
    addObjectWork(db, house, {name, unit: 'шт', price: 350_00}, deps),
  );
  const workOf = (...volumes: number[]) =>
    normedWork(
      db,
      works.map((object_work_id, i) => ({object_work_id, qty: volumes[i]!})),
    );
  const isAsked = (name: string, ...after: number[]) => {
    const material = {name, unit: 'шт', is_reusable: false};
    // The material stays at 24 while the volumes of the works go from 24 and 24 to those passed
    // in. A text means that the old quantity is asked about.
    return (
      staleQtyText(material, {qty: 24, normOf: null}, workOf(24, 24), workOf(...after)) !== null
    );
  };
  // The socket is matched to the first work by its name, so only a change of that volume raises
  // the question. The second work merely has the word inside a longer one, and that doesn't count
  // as the same name.
  expect([isAsked('Розетка белая', 26, 24), isAsked('Розетка белая', 24, 26)]).toEqual([
    true,
    false,
  ]);
  // The screw is called like neither work, so there is no telling which of them it belongs to. It
  // is asked about only when both volumes have changed.
  expect([isAsked('Саморез', 26, 24), isAsked('Саморез', 26, 26)]).toEqual([false, true]);
});

test('cable without a norm is asked about once another length was laid', () => {
  const {db, deps, object} = openBooks();
  const laying = {name: 'Прокладка вводного кабеля', unit: 'м', price: 150_00} as const;
  const object_work_id = addObjectWork(db, object(), laying, deps);
  // The three volumes serve as before and after. At 31 m of cable for 30 m of work, 10 m need 31 /
  // 30 × 10 = 10.333, and this is the figure in the question.
  const [thirty, ten, slip] = [30, 10, 300].map(qty => normedWork(db, [{object_work_id, qty}]));
  const asked = (name: string, unit: string) =>
    staleQtyText({name, unit, is_reusable: false}, {qty: 31, normOf: null}, thirty!, ten!);
  expect(asked('Кабель ВВГнг 5х6', 'м')).toMatch(/31.м, а при таком же расходе нужно 10,333.м\.$/);
  // The gasket shares its first word with the work, but it is counted in pieces and isn't cable,
  // so the length that was laid says nothing about it.
  expect(asked('Прокладка резиновая', 'шт')).toBeNull();
  const cable = {name: 'Кабель ВВГнг 5х6', unit: 'м', is_reusable: false};
  // Here the volume is corrected from 300 to 30. In proportion 34 m of cable would shrink to 3.4,
  // too little for 30 m of work. The 34 already suit the corrected length, and nothing is asked.
  expect(staleQtyText(cable, {qty: 34, normOf: null}, slip!, thirty!)).toBeNull();
});

test.each([
  ['ten panels', true, 10, ['«Щит» 10 шт']],
  ['one panel', true, 1, []],
  ['ten panels that are used up', false, 10, []],
])('what counts once on an object says so: %s', (_, is_reusable, qty, named) => {
  const {db, material} = openBooks();
  const panel = material({name: 'Щит', unit: 'шт', is_reusable});
  const materials = new Map(listMaterials(db).map(one => [one.id, one]));
  const doubts = toolDoubts(materials, [{material_id: panel, qty}]);
  // Cuts the text down to name, quantity and unit, so the test doesn't depend on the rest of the
  // wording. A text of another shape would stay whole and fail the comparison.
  const told = doubts.map(text => text.replace(/^(«Щит»).* (\d+)\s(шт)\..*$/u, '$1 $2 $3'));
  expect(told).toEqual(named);
});

test.each([
  [
    'the price of its purchase',
    {},
    /^Заказчику в отчёт один раз за объект: 8\s900\s₽, вся цена покупки\. .*карточке/,
  ],
  ['the price on its card', {bill_price: 500_00}, /^Заказчику в отчёт один раз за объект: 500\s₽$/],
  ['nothing of its own', {bill_price: 0}, /^$/],
  ['for what is used up', {is_reusable: false}, /^$/],
])('the form tells what the customer pays for a tool: %s', (_, card, said) => {
  const {db, object, crewObject, material, buy} = openBooks();
  // The card is spread last, so a case can override `is_reusable` or set a price. The purchase
  // costs 8 900 ₽, which is what the customer pays if the card has no price. A price of 0 on the
  // card is a price too: it doesn't fall back on the purchase.
  buy(material({name: 'Плиткорез', unit: 'шт', is_reusable: true, ...card}), 1, 8900_00);
  const [cutter] = listMaterials(db);
  // A null is turned into an empty text, so that the cases without a price can be matched by a
  // pattern as well.
  expect(toolPriceText(db, cutter!, object()) ?? '').toMatch(said);
  // On the object of a crew the answer is null in every case, even where the card has a price.
  expect(toolPriceText(db, cutter!, crewObject())).toBeNull();
});
