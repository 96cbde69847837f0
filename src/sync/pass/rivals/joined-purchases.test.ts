/*
 * Has the phone join two purchases into one while the desk, which hasn't heard of it, corrects or
 * deletes the old ones. Four acts, an hour before or after, with either device sending first, make
 * 16 runs. Whatever the order, the devices must end with the same stock, the same payments and the
 * same records.
 */
import {expect, test} from 'vitest';
import {deletePurchase, updatePurchase, updatePurchases} from '#/ledger/buying/purchase-edits';
import {placeQty} from '#/ledger/stock/places';
import {column} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';
import {DAY, openDevices} from '../../../../tests/sync/three-devices';

/** What the desk does to the purchases of which the phone makes one. */
type Act = (desk: Device, told: readonly string[]) => unknown;

/**
 * Saves the chosen purchases with a shop's name and the lines they already have, so quantities and
 * prices stay as they were.
 */
const namesShop =
  (...which: number[]): Act =>
  ({db, deps}, told) => {
    const input = (id: string) => ({
      ...{doc_date: DAY, supplier: 'База'},
      items: linesOf(db, id),
    });
    for (const i of which) updatePurchase(db, told[i]!, input(told[i]!), deps);
  };

/**
 * Reads just the first line, which is enough here as each purchase is made with one.
 */
const linesOf = (db: Device['db'], id: string) => {
  const [line] = column(
    db,
    `SELECT json_object('material_id', material_id, 'qty', qty, 'price', price)
    FROM purchase_items WHERE purchase_id = '${id}'`,
  );
  return [JSON.parse(line!) as {material_id: string; qty: number; price: number}];
};

const ACTS: [string, Act][] = [
  ['corrects the first', namesShop(0)],
  ['corrects the second', namesShop(1)],
  ['corrects both', namesShop(0, 1)],
  ['deletes the second', ({db, deps}, told) => deletePurchase(db, told[1]!, deps)],
];

test.each(
  ACTS.flatMap(([name, act]) =>
    ['phone', 'desk'].flatMap(first => [-1, 1].map(hours => [name, hours, first, act] as const)),
  ),
)(
  'two purchases that the phone has made one stand whole though the desk %s %d h later: the %s sends first',
  async (_, hours, first, does) => {
    const {devices, act, site, buy, material, expectSameEverywhere} = await openDevices();
    const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
    const cards = [material({name: 'Гофра'}), material({name: 'Лоток'})];
    const told = cards.map((card, i) => {
      phone.deps.at(`2026-04-06T08:0${i}:00.000Z`);
      return buy(card, 100, 70 + i, site);
    });
    for (const device of [phone, desk, tablet]) await device.sync();
    act('phone', [], 2);
    const items = told.flatMap(id => linesOf(phone.db, id));
    const paper = {doc_date: DAY, supplier: 'ООО База', items, replaces: told[0]!};
    updatePurchases(phone.db, [paper], [told[1]!], phone.deps);
    // The phone's act has the hour 2, so the desk's comes at 1 or at 3.
    act('desk', [], 2 + hours);
    does(desk, told);
    const inTurn = first === 'phone' ? [phone, desk] : [desk, phone];
    for (const device of [...inTurn, ...inTurn, tablet, ...inTurn]) await device.sync(true);
    for (const {db} of Object.values(devices)) {
      expect(cards.map(card => placeQty(db, card, site).own)).toEqual([100, 100]);
      const paid = `SELECT sum(amount) FROM cash_ops WHERE deleted_at IS NULL AND purchase_id IS NOT NULL`;
      // 7000 and 7100 for the joined lines, plus 1900 that doesn't come from these two purchases,
      // make 16,000. If an old purchase still counted beside the joined one, its 7000 or 7100
      // would be in the sum twice.
      expect(column<number>(db, paid)).toEqual([100 * 70 + 100 * 71 + 1900]);
    }
    expectSameEverywhere();
  },
);
