/*
 * Swaps each new card written into a receipt line for the id of a material created through the
 * given `tx`; other lines keep their own material.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {normalizeName} from '#/domain';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import {createMaterial} from '#/ledger/stock/materials';

/** A receipt may list one new thing twice: it gets one card. */
export function withNewCards(
  tx: Database,
  items: readonly PurchaseLine[],
  deps: ServiceDeps,
): PurchaseLine[] {
  const made = new Map<string, string>();
  return items.map(({new_material: card, ...line}) => {
    if (!card) return line;
    // The same name in another unit, or as a consumable, makes a card of its own.
    const key = JSON.stringify([normalizeName(card.name), card.unit, card.is_consumable]);
    const material_id = made.get(key) ?? createMaterial(tx, card, deps);
    made.set(key, material_id);
    return {...line, material_id};
  });
}
