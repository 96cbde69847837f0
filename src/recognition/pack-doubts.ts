import {and, eq, lte} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {materials, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {isWeighed, packSize, qtyWithUnit, roundQty} from '#/domain';
import type {WriteoffIssue, WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {boughtPack} from './bought-pack';

/** So many packs are seldom used in a day; more kilos often are. */
const FEW_IN_PACK = 4;

interface PackDoubt extends WriteoffIssue {
  /** What as many packs hold. */
  inPacks: Quantity;
}

/**
 * Names typed or told quantities that may count sacks, unless so little of the material was used before, or so many
 * sacks aren't there to be moved.
 */
export function packDoubts(
  db: Database,
  lines: readonly WriteoffLine[],
  available: Quantity = Infinity,
): PackDoubt[] {
  const {id, name, unit} = materials;
  const named = isOneOf(
    id,
    lines.map(line => line.material_id),
  );
  const cards = db.select({id, name, unit}).from(materials).where(named).all();
  return lines.flatMap(({material_id, qty}) => {
    const card = cards.find(one => one.id === material_id);
    if (!card || !isWeighed(card.unit) || !Number.isInteger(qty) || qty <= 0) return [];
    const {name, unit} = card;
    const pack = packSize(name, unit) ?? boughtPack(db, material_id);
    if (!pack || qty * FEW_IN_PACK > pack) return [];
    const inPacks = roundQty(qty * pack);
    if (inPacks > available) return [];
    const isSoLittle = and(eq(writeoffs.material_id, material_id), lte(writeoffs.qty, qty));
    if (hasLive(db, writeoffs, isSoLittle)) return [];
    const [typed, held, all] = [qty, pack, inPacks].map(some => qtyWithUnit(some, unit));
    const text = `«${name}»: ${typed}. Если это ${qty} уп. по ${held}, нужно ${all}.`;
    return {material_id, text, inPacks};
  });
}
