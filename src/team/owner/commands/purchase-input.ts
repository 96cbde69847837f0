import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import {createMaterial} from '#/ledger/stock/materials';
import {existingByKey, fixedId, normKey} from './dictionaries';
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
  let known: Map<string, string> | undefined;
  return items.map((line, index) => {
    if ('material_id' in line) return line;
    const {name, unit} = line.new_material;
    const key = normKey(name, unit);
    known ??= existingByKey(tx, 'materials');
    const ownId = fixedId(deps, extraId('material', index));
    const material_id =
      known.get(key) ?? createMaterial(tx, {name, unit, is_consumable: false}, ownId);
    known.set(key, material_id);
    return {material_id, qty: line.qty, price: line.price};
  });
}
