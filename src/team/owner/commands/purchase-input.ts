/*
 * Turns the purchase of a cabinet command into the ledger's input, where each line names a
 * material by id. The object is checked first, since resolving the lines may already write new
 * material cards.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {fixedId} from './dictionaries';
import type {CommandContext} from './handler';
import type {Payloads} from './payloads';
import {liveObject} from './seen';

/** All of a new or edited purchase that the cabinet can say. */
export function purchaseInput(
  tx: Database,
  {object_id, doc_date, supplier, customer, items}: Payloads['purchase_create'],
  deps: ServiceDeps,
  context: CommandContext,
): PurchaseInput {
  liveObject(tx, object_id);
  const lines = purchaseLines(tx, items, deps, context);
  return {object_id, doc_date, supplier, is_customer_supplied: customer, items: lines};
}

/** A material that the phone has no card for gets one. */
export function purchaseLines(
  tx: Database,
  items: Payloads['purchase_create']['items'],
  deps: ServiceDeps,
  {extraId}: CommandContext,
): PurchaseLine[] {
  const cards = cardsByName(tx);
  return items.map((line, index) => {
    if ('material_id' in line) return line;
    const {new_material: named, qty, price} = line;
    // The index counts all lines, including those with a card, so each new material of a command
    // has its own number.
    const ownId = fixedId(deps, extraId('material', index));
    // The first card found under that name is used; a card is added only when there is none.
    const [known] = cards.named(named);
    return {material_id: known ?? cards.add({...named, is_consumable: false}, ownId), qty, price};
  });
}
