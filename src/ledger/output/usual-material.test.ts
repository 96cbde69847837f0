/*
 * Checks which material new work takes in place of the one its norm names, depending on what lies
 * on the object and what earlier outputs took. The tests buy stock, set a norm and enter earlier
 * work on later days, then read the cards and ask for a proposal. The first table goes through the
 * output form, and the others call `usualInstead` on the drafted write-offs. The clock must move
 * forward between these steps, since the choice depends on whether something came before or after
 * the last record.
 */
import {expect, test} from 'vitest';
import {openOutput} from '#/entry/output/open-output';
import {formWriteoffs} from '#/entry/output/writeoff-stock';
import {upsertNorm} from '#/ledger/prices/norms';
import {addObjectWork, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {listMaterials} from '#/ledger/stock/materials';
import {openWorkBooks} from '../../../tests/books/work-books';
import {draftWriteoffs} from './norm-material';
import {createOutput} from './outputs';
import {usualInstead} from './usual-material';

const [PIPE, WALL, STONE] = ['Труба ППР 20 мм', 'Плитка белая настенная', 'Керамогранит'];
const CABLE = 'Кабель 3×1,5';
const REINFORCED = `${PIPE} армированная`;

/** The norm's material lies in the warehouse, the other one on the object. */
test.each<
  [
    string,
    norm: string,
    other: string,
    lying: number,
    before: (string | [string, typed: number])[],
    isCustomers: boolean,
    taken: string,
  ]
>([
  ['the namesake that was brought for it', PIPE, REINFORCED, 24, [], false, REINFORCED],
  ['that again the next day', PIPE, REINFORCED, 45, [REINFORCED], false, REINFORCED],
  ['that also before its next receipt', PIPE, REINFORCED, 24, [REINFORCED], false, REINFORCED],
  [
    'its own where it was taken though the other lay there',
    PIPE,
    REINFORCED,
    24,
    [PIPE],
    false,
    PIPE,
  ],
  [
    'the laminate of that floor',
    'Ламинат дуб',
    'Ламинат вяз 8 мм',
    24,
    [],
    false,
    'Ламинат вяз 8 мм',
  ],
  ['the size that was brought for it', PIPE, 'Труба ППР 25 мм', 24, [], false, 'Труба ППР 25 мм'],
  ['its own beside a scrap of another size', PIPE, 'Труба ППР 25 мм', 9, [], false, PIPE],
  ['its own beside another thing', CABLE, 'Кабель-канал 25×16', 24, [], false, CABLE],
  ['the customer’s that was taken last time', WALL, STONE, 60, [WALL, STONE], true, STONE],
  [
    'the same after a day with a typed quantity',
    WALL,
    STONE,
    90,
    [STONE, [STONE, 25]],
    true,
    STONE,
  ],
  ['its own as last time', WALL, STONE, 60, [STONE, WALL], true, WALL],
])('work takes by its norm %s', (_, norm, other, lying, before, isCustomers, taken) => {
  const {db, deps, object, material, buy, workType} = openWorkBooks('2026-03-01T09:00:00.000Z');
  const house = object();
  // Both cards get the same unit, so a quantity asked of one holds for the other without
  // conversion.
  const unit = [PIPE, CABLE].includes(norm) ? 'м' : 'м²';
  const cards = new Map([norm, other].map(name => [name, material({name, unit})]));
  const nameOf = (id: string) => [...cards].find(([, card]) => card === id)![0];
  // Bought for no object, so it lies in the warehouse. Were it on the object, `likelyFor` would
  // offer nothing that merely lies beside it.
  buy(cards.get(norm)!, 100, 70_00);
  // Beside a scrap there is more in the warehouse.
  if (lying < 10) buy(cards.get(other)!, 100, 90_00);
  // Of the 21 that will be asked, 24 is enough, but 9 is a scrap: 9 × 2 = 18 is less than 21.
  buy(cards.get(other)!, lying, isCustomers ? 0 : 90_00, house, {
    is_customer_supplied: isCustomers,
  });
  const work = addObjectWork(db, house, {name: 'Работа', unit, price: 300_00}, deps);
  // The norm belongs to the work type, while `addObjectWork` gives the id of the object's own
  // line, so the type is looked up.
  const {work_type_id} = objectWorksByIds(db, [work])[0]!;
  upsertNorm(db, {work_type_id, material_id: cards.get(norm)!, qty_per_unit: 1.05}, deps);
  // By the norm 20 × 1.05 = 21 is needed, which is the quantity expected throughout.
  const items = [{object_work_id: work, qty: 20}];
  // Here `taken` is one earlier record, not the expected name of the outer scope. The first falls
  // on 2 March and the next on 3 March, after the purchases and before the form is opened on 9
  // March.
  before.forEach((taken, at) => {
    // A plain name takes 21, just what the norm asks, so another material in that quantity reads
    // as a replacement. The typed 25 doesn't, and the record before it decides.
    const [name, typed = 21] = typeof taken === 'string' ? [taken] : taken;
    const day = `2026-03-0${at + 2}`;
    deps.at(`${day}T09:00:00.000Z`);
    const writeoffs = [{material_id: cards.get(name)!, qty: typed}];
    createOutput(db, {object_id: house, work_date: day, items, writeoffs}, deps);
  });
  const materials = new Map(listMaterials(db).map(card => [card.id, card]));
  const opened = openOutput(db, {objectId: house}, '2026-03-09')!;
  // `woSwap` maps the norm's material to the one the user picked. Left empty, it lets the form
  // choose.
  const proposed = (woSwap = {}) => {
    const entry = {...opened.start.entry, woSwap};
    const {lines} = formWriteoffs(db, opened, {objectId: house, entry}, items, materials);
    return lines.map(({material_id, qty}) => [nameOf(material_id), qty]);
  };
  // After one day with the reinforced pipe only 24 − 21 = 3 of it are left, yet it is still
  // proposed, because what was used last time stands even when it is short.
  expect(proposed()).toEqual([[taken, 21]]);
  // What the user picks himself stands.
  for (const [name, id] of cards) expect(proposed({[cards.get(norm)!]: id})).toEqual([[name, 21]]);

  // The rest concerns only what merely lies on the object. An earlier record would decide before
  // that.
  if (before.length > 0) return;
  // The norm is for another work type, and its 5 per unit plays no part: that the other material
  // has a norm at all is enough to leave it to that work.
  upsertNorm(db, {work_type_id: workType(), material_id: cards.get(other)!, qty_per_unit: 5}, deps);
  // It was brought for that work.
  expect(proposed()).toEqual([[norm, 21]]);
});

test.each([
  ['the norm’s own', PIPE],
  ['another size', 'Труба ППР 25 мм'],
  ['nothing', null],
])('once the material of last time has run out and %s was brought, work takes that', (_, came) => {
  const {db, deps, object, material, buy} = openWorkBooks('2026-03-01T09:00:00.000Z');
  const house = object();
  const idOf = new Map(
    [PIPE, REINFORCED, 'Труба ППР 25 мм'].map(name => [name, material({name, unit: 'м'})]),
  );
  buy(idOf.get(PIPE)!, 100, 70_00);
  buy(idOf.get(REINFORCED)!, 24, 90_00, house);
  const work = addObjectWork(db, house, {name: 'Работа', unit: 'м', price: 300_00}, deps);
  const {work_type_id} = objectWorksByIds(db, [work])[0]!;
  upsertNorm(db, {work_type_id, material_id: idOf.get(PIPE)!, qty_per_unit: 1.05}, deps);
  const items = [{object_work_id: work, qty: 20}];
  // This leaves 24 − 21 = 3 of the reinforced pipe, too little for the next 21.
  const writeoffs = [{material_id: idOf.get(REINFORCED)!, qty: 21}];
  deps.at('2026-03-02T09:00:00.000Z');
  createOutput(db, {object_id: house, work_date: '2026-03-02', items, writeoffs}, deps);
  // The new receipt must be later than the record of 2 March, or it would count as having lain
  // there already.
  deps.at('2026-03-03T09:00:00.000Z');
  if (came) buy(idOf.get(came)!, 50, 90_00, house);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const pipe = idOf.get(PIPE)!;
  const instead = usualInstead(db, house, draftWriteoffs(db, items), cards);
  // The result names only replacements, so a missing key means that the norm's own stays. When
  // another size came, its 50 is enough where 3 isn't. When nothing came, the choice falls back to
  // last time's pipe.
  expect(instead[pipe] ?? pipe).toBe(idOf.get(came ?? REINFORCED));
});

test.each([
  ['came to the object since', 100, 0, true],
  ['came since beside a scrap of it', 100, 5, true],
  ['is too little', 40, 0, false],
  ['lay there already', 0, 100, false],
  ['lay there already, if only for less work', 0, 55, false],
])('work takes the norm’s own cable instead of last time’s where it %s', (_, came, lay, isOwn) => {
  const {db, deps, object, material, buy} = openWorkBooks('2026-03-01T09:00:00.000Z');
  const house = object();
  const [own, thick] = [CABLE, 'Кабель 3×2,5'].map(name => material({name, unit: 'м'})) as [
    string,
    string,
  ];
  // After the 63 of the first day 137 are left, so the thick cable is never lacking in these
  // cases.
  buy(thick, 200, 101_00, house);
  if (lay) buy(own, lay, 64_00, house);
  const laying = addObjectWork(db, house, {name: 'Прокладка', unit: 'м', price: 90_00}, deps);
  const {work_type_id} = objectWorksByIds(db, [laying])[0]!;
  upsertNorm(db, {work_type_id, material_id: own, qty_per_unit: 1.05}, deps);
  const workOf = (qty: number) => [{object_work_id: laying, qty}];
  deps.at('2026-03-02T09:00:00.000Z');
  // 60 × 1.05 = 63 is what the norm asked, so the record shows the thick cable in place of the
  // norm's own.
  const writeoffs = [{material_id: thick, qty: 63}];
  const laid = {object_id: house, work_date: '2026-03-02', items: workOf(60), writeoffs};
  createOutput(db, laid, deps);
  deps.at('2026-03-09T09:00:00.000Z');
  if (came) buy(own, came, 64_00, house);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  // This time 48 × 1.05 = 50.4 is needed, so 40 is too little and 55 is enough.
  const instead = usualInstead(db, house, draftWriteoffs(db, workOf(48)), cards);
  // With 5 lying before and 100 brought since, 5 is less than the 63 needed last time: it was
  // lacking then, and its own is taken. With 55 that lay there all along, the comparison is with
  // the smaller of 63 and 55. Since 55 isn't less than 55, nothing has come since, and the thick
  // cable stays.
  expect(instead[own] ?? own).toBe(isOwn ? own : thick);
});
