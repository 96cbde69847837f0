import {and, eq, gte, isNull, lte, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {stockMoves, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {aboutSum, groupBy, isWeighed, packSize, roundQty} from '#/domain';
import {givenUsedFor, isCarriedForCrew} from '#/ledger/crews/carried-material';
import {crewRefusal} from '#/ledger/crews/guards';
import {isHandoverMove} from '#/ledger/crews/reserve';
import {isByNorm, summedQty} from '#/ledger/output/corrected-material';
import {normMaterials} from '#/ledger/output/norm-material';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {placeInOrder} from '#/ledger/past/records';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {getMove, updateMove} from '#/ledger/stock/moves';
import {getWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {PurchaseForEdit} from './purchase-edits';
import type {PurchaseLine} from './purchases';
import {materialOf} from './same-purchase';

/** A work with what it took, a write-off or a move whose quantity was counted in sacks, as its purchase was. */
export interface CountedAlike {
  kind: 'output' | 'writeoff' | 'move';
  id: string;
  material_id: string;
  qty: Quantity;
  /** The same in the unit of the card. */
  now: Quantity;
}

const LEAST_IN_PACK = 4;

/** How many times more a corrected purchase brings of a material, where that is what a pack of it holds. */
function packsCounted(
  db: Database,
  material_id: string,
  before: readonly PurchaseLine[],
  next: readonly PurchaseLine[],
): number | null {
  const {name, unit} = getMaterialOrThrow(db, material_id);
  const of = (lines: readonly PurchaseLine[]) =>
    lines.filter(line => line.material_id === material_id);
  const [old, now] = [before, next].map(lines => materialOf(of(lines)).get(material_id) ?? 0);
  if (!isWeighed(unit) || !old || !now) return null;
  const times = roundQty(now / old);
  const size = packSize(name, unit);
  if (size !== null) return times === size && size > 1 ? size : null;
  const [paid, sum] = [before, next].map(lines =>
    of(lines).reduce((total, line) => total + line.qty * line.price, 0),
  );
  const [least, most] = aboutSum(paid!);
  return times >= LEAST_IN_PACK && sum! >= least && sum! <= most ? times : null;
}

/**
 * What was used and moved since a purchase that was counted in sacks, and is corrected to kilos: who had counted it so
 * has counted the rest alike. What a norm has worked out was kilos, and what crews were handed stays with them.
 */
export function countedAlike(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  next: readonly PurchaseLine[],
): CountedAlike[] {
  return [...materialOf(items)].flatMap(([material_id, bought]) => {
    const times = packsCounted(db, material_id, items, next);
    if (times === null) return [];
    const since = (table: typeof writeoffs | typeof stockMoves) =>
      and(
        eq(table.material_id, material_id),
        lte(table.qty, bought),
        isNull(table.deleted_at),
        gte(sql`coalesce(${table.entered_at}, ${table.created_at})`, placeInOrder(purchase)),
      );
    const moved = db
      .select()
      .from(stockMoves)
      .where(since(stockMoves))
      .all()
      .filter(({id}) => !isHandoverMove(db, id) && !isCarriedForCrew(db, id));
    const used = db.select().from(writeoffs).where(since(writeoffs)).all();
    const alone = used.filter(({output_id}) => output_id === null);
    const worked = groupBy(
      used.filter(({output_id}) => output_id !== null),
      ({output_id}) => output_id!,
    );
    const records = [
      ...moved.map(({id, qty}) => ({kind: 'move' as const, id, qty})),
      ...alone.map(({id, qty}) => ({kind: 'writeoff' as const, id, qty})),
      ...Array.from(worked, ([id, lines]) => {
        const qty = summedQty(lines.map(line => [material_id, line.qty])).get(material_id)!;
        return {kind: 'output' as const, id, qty};
      }),
    ].filter(({kind, id, qty}) => kind === 'move' || isOwnCount(db, kind, id, material_id, qty));
    const total = records.reduce((sum, {kind, qty}) => (kind === 'move' ? sum : sum + qty), 0);
    // More than was bought can't have been sacks.
    if (total > bought) return [];
    return records.map(one => ({...one, material_id, now: roundQty(one.qty * times)}));
  });
}

function isOwnCount(
  db: Database,
  kind: 'output' | 'writeoff',
  id: string,
  material_id: string,
  qty: Quantity,
): boolean {
  if (crewRefusal(db, {entity: `${kind}s`, id}, null) !== null) return false;
  if (givenUsedFor(db, id).used.has(material_id)) return false;
  const work = kind === 'output' && getOutputForEdit(db, id);
  return !work || !isByNorm(normMaterials(db, work.items), material_id, qty);
}

/** Part of the transaction that has corrected the purchase. */
export function countAnew(
  tx: Database,
  records: readonly CountedAlike[],
  clock: ServiceDeps,
): void {
  const next = separateMoments(clock);
  for (const {kind, id, material_id, now: qty} of records) {
    const deps = next();
    if (kind === 'move') updateMove(tx, id, {...getMove(tx, id)!, qty}, deps);
    if (kind === 'writeoff') {
      const {object_id} = getWriteoff(tx, id);
      updateWriteoff(tx, id, {material_id, qty, object_id}, deps);
    }
    if (kind === 'output') {
      const saved = asSaved(getOutputForEdit(tx, id)!);
      const others = saved.writeoffs.filter(line => line.material_id !== material_id);
      updateOutput(tx, id, {...saved, writeoffs: [...others, {material_id, qty}]}, deps);
    }
  }
}
