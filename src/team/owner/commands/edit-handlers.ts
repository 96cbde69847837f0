/*
 * Carries out the owner's edit commands inside the transaction it is given, and answers with
 * references to the rows that each one touched. A typical handler first checks that what the
 * command names is still there, then passes the new values to a ledger function with `deps`. Kinds
 * whose payload has `expected` go through `seenRecord`, so the values the owner saw are compared
 * with the books before anything is written. Handlers keep no state between calls. Since the map
 * is typed by `EditKind`, a kind added to the payload schemas will not compile until it has a
 * handler.
 */
import type {Database} from '#/db/database';
import {
  addBuyItem,
  deleteBuyItem,
  getBuyItem,
  setBuyDone,
  updateBuyItem,
} from '#/ledger/buying/buy-list';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createObject, setObjectStatus} from '#/ledger/objects/objects';
import {deleteOutputTx} from '#/ledger/output/output-edits';
import {deleteMove, updateMove} from '#/ledger/stock/moves';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {openForTeamTx} from '#/sync/capture/opening';
import {DICTIONARY_HANDLERS} from './dictionary-handlers';
import type {EditKind} from './edit-payloads';
import type {Handlers} from './handler';
import {ref} from './handler';
import {attachPhoto, detachPhoto} from './photos';
import {purchaseInput} from './purchase-input';
import {assertUncorrected, found, liveObject, seenRecord} from './seen';

/**
 * Buy items carry no `expected` values, so their handlers ask only that the item is there, not
 * that it still reads as it was shown.
 */
const liveBuyItem = (db: Database, id: string) =>
  found(getBuyItem(db, id), 'Позиция «Купить» уже удалена');

export const EDIT_HANDLERS: Handlers<EditKind> = {
  output_delete(tx, {output_id, expected}, deps) {
    const {id} = seenRecord(tx, 'output', output_id, expected);
    deleteOutputTx(tx, id, deps);
    return [ref('outputs', id)];
  },

  // The checks run before `updatePurchase` writes, and their order decides which refusal is given
  // when several apply. `liveObject` looks at the object that the purchase is on now; the new
  // `object_id` goes on with the rest of the payload.
  purchase_edit(tx, payload, deps, context) {
    assertUncorrected(tx, 'purchase', payload.purchase_id);
    const old = seenRecord(tx, 'purchase', payload.purchase_id, payload.expected);
    liveObject(tx, old.object_id);
    updatePurchase(tx, old.id, purchaseInput(tx, payload, deps, context), deps);
    return [ref('purchases', old.id)];
  },

  purchase_delete(tx, {purchase_id, expected}, deps) {
    const {id} = seenRecord(tx, 'purchase', purchase_id, expected);
    deletePurchase(tx, id, deps);
    return [ref('purchases', id)];
  },

  // The rest pattern takes off the id and `expected`, so `writeoff` holds just the new values.
  writeoff_edit(tx, {writeoff_id, expected, ...writeoff}, deps) {
    const {id} = seenRecord(tx, 'writeoff', writeoff_id, expected);
    liveObject(tx, writeoff.object_id);
    updateWriteoff(tx, id, writeoff, deps);
    return [ref('writeoffs', id)];
  },

  writeoff_delete(tx, {writeoff_id, expected}, deps) {
    const {id} = seenRecord(tx, 'writeoff', writeoff_id, expected);
    deleteWriteoff(tx, id, deps);
    return [ref('writeoffs', id)];
  },

  stock_move_edit(tx, {move_id, expected, ...move}, deps) {
    const {id} = seenRecord(tx, 'move', move_id, expected);
    // Either end may be null, which stands for the warehouse.
    liveObject(tx, move.from_object_id);
    liveObject(tx, move.to_object_id);
    updateMove(tx, id, move, deps);
    return [ref('stock_moves', id)];
  },

  stock_move_delete(tx, {move_id, expected}, deps) {
    const {id} = seenRecord(tx, 'move', move_id, expected);
    deleteMove(tx, id, deps);
    return [ref('stock_moves', id)];
  },

  object_create(tx, object, deps) {
    const id = createObject(tx, object, deps);
    // The cabinet sees only what is open.
    openForTeamTx(tx, id, deps);
    return [ref('objects', id)];
  },

  object_status(tx, {object_id, status}, deps) {
    liveObject(tx, object_id);
    setObjectStatus(tx, object_id, status, deps);
    return [ref('objects', object_id)];
  },

  object_markup(tx, {object_id, works_pct, materials_pct}, deps) {
    liveObject(tx, object_id);
    // Compared with undefined, not tested for truth, because 0 is a real markup. With only
    // `materials_pct: 12.5` given, the works markup is left as it was.
    if (works_pct !== undefined) setObjectMarkup(tx, object_id, 'work', works_pct, deps);
    if (materials_pct !== undefined) {
      setObjectMarkup(tx, object_id, 'material', materials_pct, deps);
    }
    return [ref('objects', object_id)];
  },

  ...DICTIONARY_HANDLERS,

  buy_item_add(tx, item, deps) {
    liveObject(tx, item.object_id);
    return [ref('buy_items', addBuyItem(tx, item, deps))];
  },

  buy_item_edit(tx, {buy_item_id, ...item}, deps) {
    liveBuyItem(tx, buy_item_id);
    liveObject(tx, item.object_id);
    updateBuyItem(tx, buy_item_id, item, deps);
    return [ref('buy_items', buy_item_id)];
  },

  buy_item_done(tx, {buy_item_id, done}, deps) {
    liveBuyItem(tx, buy_item_id);
    setBuyDone(tx, buy_item_id, done, deps);
    return [ref('buy_items', buy_item_id)];
  },

  buy_item_delete(tx, {buy_item_id}, deps) {
    liveBuyItem(tx, buy_item_id);
    // The reference still names the removed item, so the caller learns which row went.
    deleteBuyItem(tx, buy_item_id, deps);
    return [ref('buy_items', buy_item_id)];
  },

  attach_photo: attachPhoto,
  detach_photo: detachPhoto,
};
