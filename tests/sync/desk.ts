/*
 * Plays a second device that changes the same books as the phone, one random step at a time. The
 * dice choose both the task and the records, and the ledger's own functions carry it out, so its
 * rules apply as they do elsewhere. Each step returns a short description of what was done. A
 * separate purchase creates materials under a few fixed names, and the last function finds those
 * that ended up twice.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {addBuyItem, deleteBuyItem, updateBuyItem} from '#/ledger/buying/buy-list';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, getCashOp, updateCashOp} from '#/ledger/money/cash';
import {renameObject} from '#/ledger/objects/objects';
import {
  addKnownWorkToObject,
  removeObjectWork,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {setWorkTypePrice} from '#/ledger/prices/work-types';
import {getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteMaterial, deleteWorkType, hideWorkType} from '#/ledger/trash/deletion';
import {deleteDraft, saveDraft} from '#/reports/records/records';
import type {Dice} from '../books/random-bookkeeping';
import {column} from './syncing-books';

const DAY = '2026-03-10';

/**
 * Few names, so that two devices soon choose the same one.
 */
const NAMESAKES = ['Клей', 'Саморез', 'Затирка'];

/** He buys what he may have bought with another device, too, and which has a card of its own there. */
export function buyNamesake(dice: Dice, db: Database, deps: ServiceDeps): string {
  const name = dice.pick(NAMESAKES);
  const [site = null] = column(
    db,
    'SELECT id FROM objects WHERE deleted_at IS NULL AND shared_at IS NOT NULL ORDER BY id',
  );
  // Looks only in this device's database. If another device has made a card of that name which
  // hasn't arrived here, a second one is created.
  const [known] = column(
    db,
    `SELECT id FROM materials WHERE name = '${name}' AND deleted_at IS NULL ORDER BY id`,
  );
  const card = known
    ? {material_id: known}
    : {new_material: {name, unit: 'шт', is_consumable: false}};
  // Without a shared object the goods go to the warehouse, whichever way the roll falls.
  const object_id = dice.chance(0.5) ? site : null;
  const items = [{...card, qty: 1 + dice.upTo(9), price: 100}];
  createManualPurchase(db, {doc_date: DAY, object_id, items}, deps);
  return `buys ${name} for ${object_id ?? 'the warehouse'}`;
}

/** What an owner does in the browser on his desk, to the records that his phone has, too. */
export function workAtDesk(dice: Dice, db: Database, deps: ServiceDeps): string {
  // Sorting by id makes the choice depend on the dice and not on the order in which SQLite returns
  // rows. An empty result ends the step with a DomainError before anything has been changed. The
  // query must not bring its own ORDER BY.
  const any = (query: string): string => {
    const ids = column(db, `${query} ORDER BY id`);
    if (ids.length === 0) throw new DomainError('There is none');
    return dice.pick(ids);
  };
  const live = (table: string) => any(`SELECT id FROM ${table} WHERE deleted_at IS NULL`);
  // Picked before the task is known, so every step needs a shared object and a material that isn't
  // reusable, even one that only deletes a wish.
  const site = any('SELECT id FROM objects WHERE deleted_at IS NULL AND shared_at IS NOT NULL');
  const material_id = any('SELECT id FROM materials WHERE deleted_at IS NULL AND NOT is_reusable');
  // One roll feeds many tasks: a quantity of 4 also means a price of 400, a payment of 4 or 4 more
  // on each purchase line.
  const qty = 1 + dice.upTo(9);
  const label = `С ПК ${dice.upTo(99)}`;
  const wish = {name: label, object_id: site, who: 'self' as const};
  const line = {
    ...{kind: 'work' as const, name: label, unit: 'шт', qty_fact: qty, qty_billed: qty},
    ...{price_fact: 100, price_billed: 100, is_adjusted: false},
  };
  // Each task is a function, so its records are looked up only if it is chosen, and an empty table
  // stops no other task. The order matters: the first two entries are put into the draw twice
  // more, which gives buying and correcting a purchase three places each among 25, and the others
  // one.
  const works: Record<string, () => unknown> = {
    buys: () =>
      createManualPurchase(
        db,
        {doc_date: DAY, object_id: site, items: [{material_id, qty, price: 100}]},
        deps,
      ),
    'corrects a purchase'() {
      const id = live('purchases');
      const {purchase, items, photos} = getPurchaseForEdit(db, id)!;
      // Every line grows by the same quantity; the rest of the purchase goes back as it was read.
      const lines = items.map(item => ({...item, qty: item.qty + qty}));
      updatePurchase(db, id, {...purchase, items: lines, photo_uris: photos}, deps);
    },
    'deletes a purchase': () => deletePurchase(db, live('purchases'), deps),
    'writes off': () => createManualWriteoff(db, {material_id, object_id: site, qty}, deps),
    'renames an object': () => renameObject(db, site, label, deps),
    'sets a price': () => setObjectWorkPrice(db, live('object_works'), qty * 100, deps),
    'adds a work': () => addKnownWorkToObject(db, site, live('work_types'), qty * 100, deps),
    'removes a work': () => removeObjectWork(db, live('object_works'), deps),
    'wants something': () => addBuyItem(db, wish, deps),
    'changes a wish': () => updateBuyItem(db, live('buy_items'), wish, deps),
    'deletes a wish': () => deleteBuyItem(db, live('buy_items'), deps),
    'takes money': () =>
      createCashOp(
        db,
        {kind: 'in', category: 'customer_payment', amount: qty, op_date: DAY, object_id: site},
        deps,
      ),
    'corrects a payment'() {
      const id = live('cash_ops');
      // The stored payment is spread first, so that only its amount changes.
      updateCashOp(db, id, {...getCashOp(db, id), amount: qty}, deps);
    },
    'deletes a payment': () => deleteCashOp(db, live('cash_ops'), deps),
    'deletes a draft': () => deleteDraft(db, live('reports'), deps),
    'deletes a work': () => deleteWorkType(db, live('work_types'), deps),
    'hides a work': () => hideWorkType(db, live('work_types'), deps),
    'deletes a material': () => deleteMaterial(db, live('materials'), deps),
    'reprices a work': () => setWorkTypePrice(db, live('work_types'), qty * 100, deps),
    'changes a material'() {
      const id = live('materials');
      updateMaterial(db, id, {...getMaterialOrThrow(db, id), low_stock_threshold: qty}, deps);
    },
    'rewrites a report': () =>
      saveDraft(db, live('reports'), {period: {from: '2026-03-01', to: DAY}, lines: [line]}, deps),
  };
  // Stock is where two devices meet most.
  const [name, run] = dice.pick([
    ...Object.entries(works),
    ...Object.entries(works).slice(0, 2),
    ...Object.entries(works).slice(0, 2),
  ]);
  // An error passes through to the caller, so a name is returned only for a task that was carried
  // out.
  run();
  return name;
}

/** Rows that nobody could tell apart in a list. */
export function doubledNames(db: Database): string[] {
  // The names are constants without quotation marks, so they can go straight into the SQL. Cards
  // that share a name but differ in unit don't count as doubled.
  const names = NAMESAKES.map(name => `'${name}'`).join();
  return column(
    db,
    `SELECT name FROM materials WHERE name IN (${names}) AND deleted_at IS NULL
    GROUP BY name, unit HAVING count(*) > 1`,
  );
}
