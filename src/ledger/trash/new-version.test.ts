/*
 * Checks that whatever replaces a purchase or an output, by edit, restore or split, carries over
 * the columns its input didn't mention. twoRecords enters one of each and fills their empty
 * columns with recognisable text. Each test then takes the record through edit, deletion and
 * restore, and compares the newest row with that first snapshot. Columns that belong to a single
 * version are blanked on both sides, so they can't cause a difference.
 */
import {eq, getTableColumns} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {outputs, purchases} from '#/db/schema/ledger';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {openWorkBooks} from '../../../tests/books/work-books';
import {restoreFromTrash} from './restore';
import {listTrash} from './trash';

const DAY = '2026-03-10';
/** What belongs to the version itself. */
const OWN = {id: '', created_at: '', updated_at: '', entered_at: '', deleted_at: '', total: 0};

/**
 * Two purchase lines are needed so that splitPurchase can move one and leave the other behind.
 */
function twoRecords() {
  const {db, deps, object, material, buy, priced, work} = openWorkBooks();
  const site = object();
  const [cable, pipe] = [material(), material({name: 'Труба'})];
  const lines = [cable, pipe].map(material_id => ({material_id, qty: 1, price: 100}));
  const purchase = buy(cable, 1, 100, site, {items: lines});
  const wiring = priced(site);
  const output = work(site, wiring, {material_checked: true});

  /** Fills every column that was left empty, so that a new one can't be forgotten here either. */
  function filled(table: typeof purchases | typeof outputs, id: string) {
    const row = db.select().from(table).where(eq(table.id, id)).get()!;
    // The columns come from the table's schema, so one added later is covered without touching
    // this test. A null that stayed null would prove nothing, as a forgotten column is null too.
    const empty = Object.keys(getTableColumns(table)).filter(
      name => !(name in OWN) && row[name as keyof typeof row] === null,
    );
    const texts = Object.fromEntries(empty.map(name => [name, `${name} as it was`]));
    db.update(table).set(texts).where(eq(table.id, id)).run();
    return {...row, ...texts, ...OWN};
  }
  const version = (table: typeof purchases | typeof outputs, id: string) => ({
    ...db.select().from(table).where(eq(table.id, id)).get()!,
    ...OWN,
  });
  const restore = () => restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  return {db, deps, purchase, output, wiring, site, filled, version, restore};
}

test('a new version of a purchase has all that its edit doesn’t name', () => {
  const {db, deps, purchase, filled, version, restore} = twoRecords();
  const before = filled(purchases, purchase);
  const {items} = getPurchaseForEdit(db, purchase)!;
  const edited = updatePurchase(db, purchase, {doc_date: DAY, items}, deps);
  expect(version(purchases, edited)).toEqual(before);
  deletePurchase(db, edited, deps);
  const restored = restore();
  expect(version(purchases, restored)).toEqual(before);
  const [line] = getPurchaseForEdit(db, restored)!.items;
  const [stays, goes] = splitPurchase(db, restored, [line!.id], null, deps);
  expect(version(purchases, stays)).toEqual(before);
  // The split was given null as its target, so the part that goes loses the object but keeps the
  // rest.
  expect(version(purchases, goes)).toEqual({...before, object_id: null});
});

test('a new version of an output has all that its edit doesn’t name', () => {
  const {db, deps, output, wiring, site, filled, version, restore} = twoRecords();
  const before = {...filled(outputs, output), material_checked: true};
  // The quantity goes from the helper's own to 2, and total is blanked in OWN, so a changed sum
  // doesn't count as a difference.
  const items = [{object_work_id: wiring, qty: 2}];
  const input = {object_id: site, work_date: DAY, items, writeoffs: []};
  const edited = updateOutput(db, output, input, deps);
  expect(version(outputs, edited)).toEqual(before);
  deleteOutput(db, edited, deps);
  expect(version(outputs, restore())).toEqual(before);
});
