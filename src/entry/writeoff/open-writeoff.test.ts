/*
 * Checks how stored records and material lying on an object are turned into the starting values of
 * the forms. Each test fills a set of test books through the ledger's own functions, then opens a
 * form from them and compares its fields. Several go on to change the books and open or follow the
 * form again, so the order of the steps matters. The cases cover deleted records, the split
 * between own and customer's material, quantities from norms, and typed input that must outlive a
 * refresh.
 */
import {expect, it} from 'vitest';
import {writeoffs} from '#/db/schema/ledger';
import {upsertNorm} from '#/ledger/prices/norms';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {createUse, deleteUse} from '#/ledger/stock/reusable';
import {createManualWriteoff, writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {changedLine} from '#/ui/kit/line-key';
import {followBooks, openForm} from '#/widgets/forms/form-state';
import {openWorkBooks} from '../../../tests/books/work-books';
import {itemLine, openOwnerBooks} from '../../../tests/team/owner-books';
import {bookLying, openUse, openWriteoff, readLying} from './open-writeoff';
import {usedByNorm} from './writeoff-form';

// Half past ten in the evening UTC on 9 March is already 10 March in the local zone, so an undated
// write-off opens on the 10th. The dated one keeps 1 March whenever it was recorded.
it('opens a write-off for editing, on its own day or on the local day of its recording', () => {
  const {db, deps, object, material, priced, work} = openWorkBooks('2026-03-09T22:30:00.000Z');
  const [house, cable] = [object(), material()];
  const input = {material_id: cable, qty: 1.5, object_id: house};
  const dated = createManualWriteoff(db, {...input, for_date: '2026-03-01'}, deps);
  expect(openWriteoff(db, dated)).toMatchObject({
    date: '2026-03-01',
    start: {material_id: cable, place: house, qty: '1,5'},
  });
  // The third argument replaces the stored 1.5 as the quantity shown; nothing in the books
  // changes.
  expect(openWriteoff(db, dated, '2')?.start.qty).toBe('2');
  const undated = createManualWriteoff(db, input, deps);
  expect(openWriteoff(db, undated)?.date).toBe('2026-03-10');

  // Deleting leaves no live row to find, so the same id now opens nothing.
  deleteWriteoff(db, dated, deps);
  expect(openWriteoff(db, dated)).toBeNull();
  // A write-off that belongs to an output is refused as well, though it is live, because it
  // changes only together with that output.
  const output_id = work(house, priced(house));
  expect(openWriteoff(db, writeoffMaterial(db, {...input, output_id}, deps))).toBeNull();
});

it('opens the use of a tool while it is there', () => {
  const {db, deps, object, material} = openWorkBooks();
  const [house, drill] = [object(), material({is_reusable: true})];
  const use = {material_id: drill, object_id: house, use_date: '2026-03-05'};
  const {id} = createUse(db, use, deps);
  expect(openUse(db, id)).toMatchObject({
    edited: {kind: 'use', objectId: house},
    date: '2026-03-05',
    start: {material_id: drill, place: house},
  });
  deleteUse(db, id, deps);
  expect(openUse(db, id)).toBeNull();
});

// The customer's 40 and the user's own 10 lie side by side. The first booking asks for 10, which
// the own stock covers, so all of it is taken from there and costs 10 × 1100.00 = 11,000.00. The
// second asks for 5 with no own stock left, so the line goes on without a fixed split and takes 5
// of the customer's at no cost.
it('takes one’s own where it is asked after, though the customer has brought some of the same', () => {
  const {db, deps, object, material, buy} = openWorkBooks();
  const [house, floor] = [object(), material({name: 'Ламинат', unit: 'м²'})];
  buy(floor, 40, 0, house, {is_customer_supplied: true});
  buy(floor, 10, 1100_00, house);
  bookLying(db, [{material_id: floor, object_id: house, qty: 10, for_date: '2026-03-10'}], deps);
  bookLying(db, [{material_id: floor, object_id: house, qty: 5, for_date: '2026-03-10'}], deps);
  // Sorted by creation so that the rows match the order of the two bookings.
  const used = db.select().from(writeoffs).orderBy(writeoffs.created_at).all();
  expect(used.map(({cost, customer_qty}) => [cost, customer_qty])).toEqual([
    [11_000_00, 0],
    [0, 5],
  ]);
});

// The sockets came with the crew's purchase and get no line at all; the cable is offered with the
// 100 m that is left to the owner.
it('leaves to a crew what it has bought itself', async () => {
  const {db, house, purchase, apply} = openOwnerBooks();
  const socket = itemLine({name: 'Розетка', unit: 'шт', qty: 4});
  await apply(purchase({lines: [socket, itemLine({qty: 20})]}));
  // With no date given, the day passed in is used. The result would be null if nothing were left
  // to the owner.
  const {lines} = readLying(db, house, undefined)('2026-03-10')!.start;
  expect(lines.map(({wording}) => wording)).toEqual(['Кабель: 100\u00a0м']);
});

// The norm gives 1.05 per unit, and 60 units of work ask for 63. It names the 3х1,5 cable, but
// only the 3х2,5 lies there, so the 63 lands on that line, while the glue, which no norm asks for,
// stays empty.
it('knows what the norms ask for, for work that came before its receipt, also in another size', () => {
  const {db, deps, object, material, buy, priced, work} = openWorkBooks();
  const [site, thin] = [object(), material({name: 'Кабель ВВГ 3х1,5'})];
  const wiring = priced(site);
  const work_type_id = listWorkTypes(db)[0]!.id;
  upsertNorm(db, {work_type_id, material_id: thin, qty_per_unit: 1.05}, deps);
  // Recorded before anything is bought, so this work has taken no material and its norm is still
  // unmet.
  work(site, wiring, {items: [{object_work_id: wiring, qty: 60}]});
  const thick = material({name: 'Кабель ВВГ 3х2,5'});
  buy(thick, 100, 80_00, site);
  buy(material({name: 'Клей'}), 5, 50_00, site);
  const used = () => {
    const lines = readLying(db, site, undefined)('2026-03-10')!.start.lines;
    return usedByNorm(lines).map(line => line.qty);
  };
  expect(used()).toEqual(['63', '']);
  const taken = {material_id: thick, object_id: site, qty: 63, for_date: '2026-03-10'};
  bookLying(db, [taken], deps);
  // After the booking 37 of the cable still lie there, so its line remains, but the norm no longer
  // proposes a quantity for it.
  expect(used()).toEqual(['', '']);
});

// Lines are matched by material when the books are read again. Key 1 is the glue at first; once
// the anchor arrives and takes the first place, the glue moves to the third and must still carry
// the typed 7. Matching by position would give it to the cable.
it('leaves what was typed with its material when another one comes to the object', () => {
  const {db, object, material, buy} = openWorkBooks();
  const site = object();
  const [anchor, cable, glue] = ['Анкер', 'Кабель', 'Клей'].map(name => material({name}));
  for (const id of [cable!, glue!]) buy(id, 10, 50_00, site);
  const [read, today] = [readLying(db, site, undefined), '2026-03-10'];
  const form = openForm(read, today)!;
  const lines = changedLine(form.fields.lines, 1, {qty: '7'});
  buy(anchor!, 3, 50_00, site);
  const {fields} = followBooks(db, {...form, fields: {...form.fields, lines}}, read, today);
  expect(fields.lines.map(({material_id, qty}) => [material_id, qty])).toEqual([
    [anchor, ''],
    [cable, ''],
    [glue, '7'],
  ]);
});
