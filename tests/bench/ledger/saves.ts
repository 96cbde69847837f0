/*
 * Maps the name of a case to a function that sets the case up and hands back the save, so that a
 * caller can leave the setup out of what it measures. The saves go through the ledger's own
 * services, with a fixed clock and counted ids that the cases share. Some cases first create the
 * record they change, dated TODAY; the month-old purchases are looked up among the generated books
 * instead. Setup writes to the same database as the save, and a returned edit or deletion is bound
 * to the one record prepared for it.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {addBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import {
  deletePurchase,
  getPurchaseForEdit,
  splitPurchase,
  updatePurchase,
} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {createObject, setObjectStatus} from '#/ledger/objects/objects';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import type {OutputInput} from '#/ledger/output/outputs';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createMaterial} from '#/ledger/stock/materials';
import {createMove, deleteMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import type {Books} from './ten-years';
import {NOW, TODAY} from './ten-years';

/**
 * Belongs to the module and is not reset, so the ids go on counting from one case or database to
 * the next.
 */
let ids = 0;
const deps: ServiceDeps = {
  now: () => NOW,
  // The generated books count from 1 in hex as well, but under 0190; the 01a0 at the front keeps
  // the two ranges from meeting. The tenth id ends in 00000000000a.
  newId: () => `01a00000-0000-7000-8000-${(++ids).toString(16).padStart(12, '0')}`,
};

/**
 * The works come from the price list of the house because an output line points to an
 * object_work_id, not to a work type. The house therefore needs a price list before this is
 * called.
 */
function outputInput(db: Database, {house, cable}: Books): OutputInput {
  const works = listObjectPrice(db, house).slice(0, 3);
  return {
    object_id: house,
    work_date: TODAY,
    items: works.map(({object_work_id}) => ({object_work_id, qty: 2})),
    writeoffs: [{material_id: cable, qty: 1}],
  };
}

/**
 * The cable is materials[0], so it is one of the five. Each line comes to 5 × 10 000 = 50 000 and
 * the whole purchase to 250 000.
 */
function purchaseInput({house, materials}: Books): PurchaseInput {
  const items = materials.slice(0, 5).map(material_id => ({material_id, qty: 5, price: 10_000}));
  return {doc_date: TODAY, object_id: house, supplier: 'База', items};
}

/** A purchase as it stands, ready to be saved again. */
function storedPurchase(db: Database, id: string): PurchaseInput {
  // The id must exist. Spreading the stored purchase keeps its other fields, so a case changes
  // just what it overrides.
  const {purchase, items} = getPurchaseForEdit(db, id)!;
  return {...purchase, items};
}

const wanted = {name: '', qty: 5, who: 'self'} as const;
const cash = {kind: 'out', category: 'fuel', amount: 100_000, op_date: TODAY} as const;

/** What the user saves. Each prepares its case and returns the save itself. */
export const SAVES: Record<string, (db: Database, books: Books) => () => unknown> = {
  'output: new'(db, books) {
    const input = outputInput(db, books);
    return () => createOutput(db, input, deps);
  },
  'output: edited'(db, books) {
    const input = outputInput(db, books);
    const id = createOutput(db, input, deps);
    // The works, quantities and write-off go in as they were stored; the note is what differs.
    return () => updateOutput(db, id, {...input, note: 'Кухня'}, deps);
  },
  'output: deleted'(db, books) {
    const id = createOutput(db, outputInput(db, books), deps);
    return () => deleteOutput(db, id, deps);
  },
  'output: brought back'(db, books) {
    deleteOutput(db, createOutput(db, outputInput(db, books), deps), deps);
    // The case needs the output just deleted to come first in this list, as the generated books
    // put entries of their own in the trash.
    const [line] = listTrash(db, deps);
    return () => restoreFromTrash(db, line!.id, deps);
  },
  'purchase: new, 5 lines': (db, books) => () =>
    createManualPurchase(db, purchaseInput(books), deps),
  'purchase: other supplier'(db, books) {
    const id = createManualPurchase(db, purchaseInput(books), deps);
    return () => updatePurchase(db, id, {...purchaseInput(books), supplier: 'Рынок'}, deps);
  },
  'purchase: other quantity'(db, books) {
    const id = createManualPurchase(db, purchaseInput(books), deps);
    const {items, ...purchase} = purchaseInput(books);
    // Each of the five lines drops from 5 to 4 at the same price, which takes the purchase from
    // 250 000 to 200 000.
    const fewer = items.map(item => ({...item, qty: 4}));
    return () => updatePurchase(db, id, {...purchase, items: fewer}, deps);
  },
  'purchase: other supplier, a month old'(db, {connection}) {
    // The comparison is strict, so the newest match is dated 1 March or earlier, at least 30 days
    // before TODAY.
    const id = purchaseBefore(connection, '2026-03-02');
    const input = storedPurchase(db, id);
    return () => updatePurchase(db, id, {...input, supplier: 'Рынок'}, deps);
  },
  'purchase: other price, a month old'(db, {connection}) {
    const id = purchaseBefore(connection, '2026-03-02');
    const {items, ...purchase} = storedPurchase(db, id);
    // The quantities stay, and each line becomes 100 dearer, so each material on the purchase is
    // affected.
    const dearer = items.map(item => ({...item, price: item.price + 100}));
    return () => updatePurchase(db, id, {...purchase, items: dearer}, deps);
  },
  'purchase: price of the material used most'(db, {connection, cable}) {
    // Passing the cable narrows the search to purchases with at least one line of it; otherwise
    // the change below might touch nothing.
    const id = purchaseBefore(connection, '2026-03-02', cable);
    const {items, ...purchase} = storedPurchase(db, id);
    // A price of 9000 becomes 90 000. If the cable stands on two lines, both change, and the other
    // materials keep their prices.
    const mended = items.map(item =>
      item.material_id === cable ? {...item, price: item.price * 10} : item,
    );
    return () => updatePurchase(db, id, {...purchase, items: mended}, deps);
  },
  'purchase: split'(db, books) {
    const id = createManualPurchase(db, purchaseInput(books), deps);
    // Of the five lines the first three stay and the last two are split off.
    const lines = getPurchaseForEdit(db, id)!
      .items.slice(3)
      .map(item => item.id);
    return () => splitPurchase(db, id, lines, null, deps);
  },
  'purchase: deleted'(db, books) {
    const id = createManualPurchase(db, purchaseInput(books), deps);
    return () => deletePurchase(db, id, deps);
  },
  'write-off: new':
    (db, {house, cable}) =>
    () =>
      createManualWriteoff(db, {material_id: cable, object_id: house, qty: 2}, deps),
  'write-off: edited'(db, {house, cable}) {
    const used = {material_id: cable, object_id: house, qty: 2};
    const id = createManualWriteoff(db, used, deps);
    return () => updateWriteoff(db, id, {...used, qty: 3}, deps);
  },
  'write-off: deleted'(db, {cable}) {
    // No object is named here, unlike in the two cases above.
    const id = createManualWriteoff(db, {material_id: cable, qty: 2}, deps);
    return () => deleteWriteoff(db, id, deps);
  },
  'move: new':
    (db, {house, cable}) =>
    () =>
      createMove(db, {material_id: cable, to_object_id: house, qty: 2, move_date: TODAY}, deps),
  'move: deleted'(db, {house, cable}) {
    const move = {material_id: cable, to_object_id: house, qty: 2, move_date: TODAY};
    const id = createMove(db, move, deps);
    return () => deleteMove(db, id, deps);
  },
  'money: new': db => () => createCashOp(db, cash, deps),
  'money: edited'(db) {
    const id = createCashOp(db, cash, deps);
    return () => updateCashOp(db, id, {...cash, amount: 200_000}, deps);
  },
  'money: deleted'(db) {
    const id = createCashOp(db, cash, deps);
    return () => deleteCashOp(db, id, deps);
  },
  'object: new, 120 works': db => () => createObject(db, {name: 'Дом'}, deps),
  'object: done':
    (db, {house}) =>
    () =>
      setObjectStatus(db, house, 'done', deps),
  'object: price of a work'(db, {house}) {
    const [line] = listObjectPrice(db, house);
    // The generated price lists hold 15 000 for each work, so this is a real change of price.
    return () => setObjectWorkPrice(db, line!.object_work_id, 20_000, deps);
  },
  'material: new': db => () =>
    createMaterial(db, {name: 'Труба', unit: 'м', is_consumable: false}, deps),
  'buy list: new':
    (db, {cable}) =>
    () =>
      addBuyItem(db, {...wanted, material_id: cable}, deps),
  'buy list: bought'(db, {cable}) {
    const id = addBuyItem(db, {...wanted, material_id: cable}, deps);
    return () => setBuyDone(db, id, true, deps);
  },
};

/**
 * Finds the newest purchase dated before the day. The dates are ISO text, so comparing them as
 * text puts them in order. With the default '%' a line of any material will do; a full id has no
 * wildcards and matches just itself. A purchase without lines is passed over either way.
 */
function purchaseBefore(connection: Books['connection'], day: string, material = '%'): string {
  const [purchase] = connection.getAllSync<{id: string}>(
    `SELECT id FROM purchases WHERE doc_date < ? AND EXISTS (
      SELECT 1 FROM purchase_items WHERE purchase_id = purchases.id AND material_id LIKE ?)
    ORDER BY doc_date DESC LIMIT 1`,
    [day, material],
  );
  // Throws when no purchase fits, so the books must reach back before the day asked for.
  return purchase!.id;
}
