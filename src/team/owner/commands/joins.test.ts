/*
 * Checks what commands do when their page still names cards that have since been joined with
 * others. `openJoined` builds books with such joins, and the tests then send the old ids through
 * `command`. Some commands must reach the surviving card, and others must be refused with the
 * books untouched. The later tests call `forgetSuccessors` first, so that the answer has to come
 * from the books themselves. The clock in `deps` matters: joins made at one moment are harder to
 * tell apart than joins made at different ones.
 */
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {mergeWorkTypes} from '#/assistant/audit/merge-works';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {addKnownWorkToObject, listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType, listWorkTypes} from '#/ledger/prices/work-types';
import {getWriteoff} from '#/ledger/stock/writeoff-edits';
import {forgetSuccessors, idSince} from '#/ledger/successors';
import {everything} from '../../../../tests/books/books';
import {DAY, openCabinetBooks} from '../../../../tests/team/cabinet-books';

/** A page that was loaded before "Штробление" became "Штроба" and "Провод" became "Кабель". */
function openJoined() {
  const books = openCabinetBooks();
  const {db, deps, house, chasing, cable, material, buy, command} = books;
  const work = {name: 'Штробление', unit: 'м' as const, default_price: 80_00};
  const dropped = createWorkType(db, work, deps);
  // The dropped work gets its own line on the house, so the join has to deal with two price lines,
  // and `droppedLine` is an id that only the old page knows.
  const droppedLine = addKnownWorkToObject(db, house, dropped, 80_00, deps);
  const wire = material({name: 'Провод'});
  buy(wire, 10, 50_00, house);
  // The joins get a later time than the cards they join.
  deps.at('2026-03-11T09:00:00.000Z');
  mergeWorkTypes(db, chasing, dropped, deps);
  mergeMaterials(db, cable, wire, deps);

  // Both payloads name only dropped ids, as the old page would send them.
  const bought = {object_id: house, doc_date: DAY, items: [{material_id: wire, qty: 5, price: 1}]};
  const priced = {object_id: house, items: [{work_type_id: dropped, price: 97_00}]};
  return {
    ...{...books, dropped, droppedLine, wire, bought, priced},
    /** Of the chasing: its default price, and on the house. */
    prices: () => [
      listWorkTypes(db).find(({id}) => id === chasing)!.default_price,
      ...listObjectPrice(db, house).map(line => line.price),
    ],
    // The whole books are compared before and after, so a command that writes something and then
    // fails is caught too. If the command went through, its records would come back in place of a
    // message and fail the caller's comparison.
    refusalOf: async (kind: string, payload: object) => {
      const before = everything(db);
      const refusal = await command(kind, payload).catch((error: Error) => error.message);
      expect(everything(db)).toEqual(before);
      return refusal;
    },
  };
}

test('prices, work and purchases go to what the page’s cards were joined with', async () => {
  const {db, command, house, chasing, cable, at, ...joined} = openJoined();
  const {dropped, droppedLine, wire, bought, priced, prices} = joined;
  await command('work_type_price', {work_type_id: dropped, price: 95_00});
  // The default price moved from 90.00 to 95.00, and the house kept its own 90.00. Two values in
  // all also show that the house has a single line left after the join.
  expect(prices()).toEqual([95_00, 90_00]);
  await command('object_work_price', {object_work_id: droppedLine, price: 96_00});
  expect(prices()).toEqual([95_00, 96_00]);
  await command('price_import', priced);
  // An import sets both prices: the default and the one on the house.
  expect(prices()).toEqual([97_00, 97_00]);

  const items = [{object_work_id: droppedLine, qty: 1}];
  const made = await command('output_create', {object_id: house, work_date: DAY, items});
  const output = made.find(({entity}) => entity === 'outputs')!;
  // One unit through the dropped line costs 97.00, the price now on the surviving line.
  expect(getOutputForEdit(db, output.id)?.output.total).toBe(97_00);
  expect(listObjectPrice(db, house).map(line => line.work_type_id)).toEqual([chasing]);

  const [there] = at(cable, house);
  await command('purchase_create', bought);
  const used = await command('writeoff', {material_id: wire, object_id: house, qty: 2});
  // 5 bought and 2 written off under the wire's id leave 3 more of the cable.
  expect(at(cable, house)).toEqual([there + 3, 0]);
  const writeoff = used.find(({entity}) => entity === 'writeoffs')!;
  expect(getWriteoff(db, writeoff.id).material_id).toBe(cable);
});

test('what was joined is not removed or changed in the place of what the page has shown', async () => {
  // The first four kinds are listed in `OF_CARD_SHOWN`, so their ids are left as sent and no
  // longer match a live card. The import is refused for another reason: both its works now mean
  // the chasing, but one line says 99.00 and the other 88.00.
  const {refusalOf, dropped, droppedLine, chasing, wire, house} = openJoined();
  expect([
    await refusalOf('material_edit', {material_id: wire, fields: {unit: 'бухта'}}),
    await refusalOf('work_type_edit', {work_type_id: dropped, name: 'Борозда'}),
    await refusalOf('work_type_delete', {work_type_id: dropped}),
    await refusalOf('object_work_remove', {object_work_id: droppedLine}),
    await refusalOf('price_import', {
      object_id: house,
      items: [
        {work_type_id: chasing, price: 99_00},
        {work_type_id: dropped, price: 88_00},
      ],
    }),
  ]).toEqual([
    'Материал не найден',
    'Вид работ не найден на телефоне - обновите страницу кабинета',
    'Вид работ не найден на телефоне - обновите страницу кабинета',
    'Работа уже убрана из прайса объекта',
    'Цены уже поменяли на телефоне - обновите страницу',
  ]);
});

test('after a restart the books tell of the joins, and what they can’t tell is refused', async () => {
  const {db, deps, command, refusalOf, prices, at, ...joined} = openJoined();
  const {dropped, droppedLine, cable, house, chasing, wire, bought, priced} = joined;
  // This work is never put on an object, so there is no price line through which its join could be
  // traced.
  const unpriced = createWorkType(db, {name: 'Борозда', unit: 'м', default_price: 1}, deps);
  const cord = joined.material({name: 'Шнур'});
  deps.at('2026-03-12T09:00:00.000Z');
  mergeWorkTypes(db, chasing, unpriced, deps);
  deps.at('2026-03-13T09:00:00.000Z');
  forgetSuccessors();

  await command('price_import', priced);
  await command('object_work_price', {object_work_id: droppedLine, price: 96_00});
  await command('work_type_price', {work_type_id: dropped, price: 95_00});
  // The import sets both to 97.00, then the line goes to 96.00 and the default to 95.00. Each of
  // the three old ids was resolved without the memory of the joins.
  expect(prices()).toEqual([95_00, 96_00]);
  const [there] = at(cable, house);
  await command('purchase_create', bought);
  expect(at(cable, house)).toEqual([there + 5, 0]);

  // A second material joins the cable at a later time. The wire still led to the cable in the
  // purchase above, but after this join the books no longer tell, and the write-off is refused.
  deps.at('2026-03-14T09:00:00.000Z');
  mergeMaterials(db, cable, cord, deps);
  forgetSuccessors();
  expect([
    await refusalOf('work_type_price', {work_type_id: unpriced, price: 1}),
    await refusalOf('writeoff', {material_id: wire, object_id: house, qty: 1}),
  ]).toEqual([
    'Вид работ не найден на телефоне - обновите страницу кабинета',
    'Материал не найден',
  ]);
});

test('of cards that were joined at one moment none is taken for another’s', () => {
  // Two pairs of materials and two of works are joined at the same time, so the time alone cannot
  // say which card took in which.
  const {db, deps, house, material} = openCabinetBooks();
  const work = (name: string) => createWorkType(db, {name, unit: 'м', default_price: 1}, deps);
  const [wire, cord, flex, twine] = ['Провод', 'Шнур', 'ПВС', 'Бечёвка'].map(name =>
    material({name}),
  );
  const [groove, slot, cut, notch] = ['Борозда', 'Паз', 'Рез', 'Насечка'].map(work);
  addKnownWorkToObject(db, house, slot!, 1, deps);
  deps.at('2026-03-11T09:00:00.000Z');
  mergeMaterials(db, wire!, cord!, deps);
  mergeMaterials(db, flex!, twine!, deps);
  mergeWorkTypes(db, groove!, slot!, deps);
  mergeWorkTypes(db, cut!, notch!, deps);
  deps.at('2026-03-12T09:00:00.000Z');
  // A later join touches `flex`, the card that took in `twine`, while `wire` still bears only the
  // earlier moment. `twine` must not be taken for `wire`'s on that ground.
  mergeMaterials(db, flex!, material({name: 'ШВВП'}), deps);
  forgetSuccessors();
  // An id that cannot be resolved comes back unchanged, and no guess is made.
  expect([twine!, notch!].map(id => idSince(db, id))).toEqual([twine, notch]);
});
