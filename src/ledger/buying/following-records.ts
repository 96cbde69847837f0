import {and, desc, eq, gt, gte, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {stockMoves, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {groupBy, isWeighed, packSize, roundQty, unitsAgree} from '#/domain';
import {givenUsedFor, isCarriedForCrew} from '#/ledger/crews/carried-material';
import {crewRefusal} from '#/ledger/crews/guards';
import {isHandoverMove, reserveOf} from '#/ledger/crews/reserve';
import {isByNorm} from '#/ledger/output/corrected-material';
import {normMaterials} from '#/ledger/output/norm-material';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {placeInOrder} from '#/ledger/past/records';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {getMove, updateMove} from '#/ledger/stock/moves';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty, samePlace} from '#/ledger/stock/places';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {PurchaseForEdit} from './purchase-edits';
import type {Purchase, PurchaseInput} from './purchases';
import type {BoughtMaterial} from './same-purchase';
import {boughtMaterials, isOfOneSum} from './same-purchase';

/** A work with what it took, a write-off or a move that was as wrong as its purchase, and changes with it. */
export interface Following {
  kind: 'output' | 'writeoff' | 'move';
  id: string;
  was: Taken;
  now: Taken;
}

interface Taken {
  material_id: string;
  qty: Quantity;
  /** Where it was used, or moved to. */
  object_id: PlaceId;
}

const LEAST_IN_PACK = 4;

const isPaidAlike = (one: BoughtMaterial, other: BoughtMaterial) =>
  one.amount === other.amount || isOfOneSum(one, other);

/** On which card a material of the purchase stands now, and how many are one where it was counted in packs. */
function turnedInto(
  db: Database,
  old: BoughtMaterial,
  before: readonly BoughtMaterial[],
  after: readonly BoughtMaterial[],
): {material_id: string; times: number} {
  const {name, unit} = getMaterialOrThrow(db, old.key);
  const same = after.find(({key}) => key === old.key);
  if (same) {
    const times = roundQty(same.qty / old.qty);
    const size = packSize(name, unit);
    const isPack =
      size === null ? times >= LEAST_IN_PACK && isPaidAlike(old, same) : times === size;
    return {material_id: old.key, times: isWeighed(unit) && isPack ? times : 1};
  }
  const more = after.map(line => {
    const {qty = 0, amount = 0} = before.find(({key}) => key === line.key) ?? {};
    return {...line, qty: roundQty(line.qty - qty), amount: line.amount - amount};
  });
  const isRecounted = (line: BoughtMaterial) =>
    line.qty > 0 &&
    isPaidAlike(old, line) &&
    !unitsAgree(getMaterialOrThrow(db, line.key).unit, unit);
  const instead = more.find(({qty}) => qty === old.qty) ?? more.find(isRecounted);
  return instead
    ? {material_id: instead.key, times: instead.qty / old.qty}
    : {material_id: old.key, times: 1};
}

type Use = Omit<Following, 'now'>;

/** What has used the material since the purchase, the last first, after what has moved it. */
function usedSince(
  db: Database,
  {object_id: from, is_customer_supplied, ...purchase}: Purchase,
  material_id: string,
  {isAnywhere}: {isAnywhere: boolean},
): Use[] {
  const since = (table: typeof writeoffs | typeof stockMoves) =>
    and(
      eq(table.material_id, material_id),
      isNull(table.deleted_at),
      gte(sql`coalesce(${table.entered_at}, ${table.created_at})`, placeInOrder(purchase)),
    );
  const moved = isAnywhere ? db.select().from(stockMoves).where(since(stockMoves)).all() : [];
  const taken = is_customer_supplied ? writeoffs.customer_qty : writeoffs.object_own_qty;
  const used = db
    .select()
    .from(writeoffs)
    .where(
      and(
        since(writeoffs),
        isAnywhere ? undefined : and(eq(writeoffs.object_id, from!), gt(taken, 0)),
      ),
    )
    .orderBy(desc(writeoffs.created_at))
    .all();
  return [
    ...moved.map(({id, qty, to_object_id: object_id}): Use => {
      return {kind: 'move', id, was: {material_id, qty, object_id}};
    }),
    ...Array.from(
      groupBy(used, line => line.output_id ?? line.id),
      ([id, lines]): Use => {
        const [{output_id, object_id}] = lines;
        const qty = roundQty(lines.reduce((sum, line) => sum + line.qty, 0));
        return {kind: output_id ? 'output' : 'writeoff', id, was: {material_id, qty, object_id}};
      },
    ),
  ].filter(use => !isOfCrew(db, use));
}

/** What crews were handed stays with them. */
function isOfCrew(db: Database, {kind, id, was}: Use): boolean {
  if (kind === 'move') return isHandoverMove(db, id) || isCarriedForCrew(db, id);
  const refusal = crewRefusal(db, {entity: `${kind}s`, id}, null);
  return refusal !== null || givenUsedFor(db, id).used.has(was.material_id);
}

const isOfNorm = (db: Database, {id, was}: Use) =>
  isByNorm(normMaterials(db, getOutputForEdit(db, id)!.items), was.material_id, was.qty);

/**
 * Which records must change with a corrected purchase: who had it wrong has written its material off so, too. It is
 * for another object, brings less, has another material in a line, or kilos where sacks were counted.
 */
export function followingRecords(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  next: Pick<PurchaseInput, 'object_id' | 'items'>,
): Following[] {
  const [from, to] = [purchase.object_id, next.object_id];
  const [before, after] = [boughtMaterials(items), boughtMaterials(next.items)];
  return before.flatMap(old => {
    const {key, qty: bought} = old;
    const {material_id, times} = turnedInto(db, old, before, after);
    const [isOther, isRecounted] = [material_id !== key, times !== 1];
    if (!isRecounted && (!from || !to)) return [];
    const stays = after.find(line => line.key === key)?.qty ?? 0;
    const isMoved = from && to && !samePlace(from, to) && (isOther || stays > 0);
    const isWhole = isMoved || isOther || isRecounted;
    const isUnpacked = isRecounted && !isOther;
    let lacking = roundQty(
      isRecounted
        ? bought + (isOther ? Math.max(0, -getMaterialOrThrow(db, key).stock_qty) : 0)
        : bought - (isMoved ? 0 : stays) - freeAt(db, key, purchase),
    );
    if (lacking <= 0) return [];
    const uses = usedSince(db, purchase, key, {isAnywhere: isRecounted}).filter(use => {
      if (isUnpacked && use.was.qty > bought) return false;
      // Work takes another material, and else stays as it is; what a norm has worked out was kilos.
      return use.kind !== 'output' || isOther || (isUnpacked && !isOfNorm(db, use));
    });
    const following = uses.flatMap((use): Following[] => {
      const {qty, object_id} = use.was;
      // What was there before the purchase has its own part in a larger one.
      if (lacking <= 0 || (isWhole && qty > lacking)) return [];
      const less = Math.min(qty, lacking);
      if (use.kind !== 'move') lacking = roundQty(lacking - less);
      const left = roundQty(isWhole ? qty * times : qty - less);
      const isAlong = isMoved && use.kind === 'writeoff' && object_id === from;
      return [{...use, now: {material_id, qty: left, object_id: isAlong ? to : object_id}}];
    });
    // More than was bought can't have been sacks.
    return isUnpacked && following.length < uses.length ? [] : following;
  });
}

/** Of what the purchase brought there, as far as no crew holds it. */
function freeAt(db: Database, material_id: string, {object_id, is_customer_supplied}: Purchase) {
  const part = is_customer_supplied ? 'customer' : 'own';
  return placeQty(db, material_id, object_id)[part] - reserveOf(db, object_id, material_id)[part];
}

/** Part of the transaction that has corrected the purchase. */
export function changeFollowing(
  tx: Database,
  following: readonly Following[],
  clock: ServiceDeps,
): void {
  const next = separateMoments(clock);
  for (const [id, changes] of groupBy(following, one => one.id)) {
    const [{kind, now}] = changes;
    const deps = next();
    if (kind === 'move') {
      moveAnew(tx, id, now, deps);
    } else if (kind === 'output') {
      const saved = asSaved(getOutputForEdit(tx, id)!);
      const others = saved.writeoffs.filter(line =>
        changes.every(({was}) => was.material_id !== line.material_id),
      );
      const writeoffs = [...others, ...changes.map(change => change.now)];
      updateOutput(tx, id, {...saved, writeoffs}, deps);
    } else if (now.qty > 0) updateWriteoff(tx, id, now, deps);
    else deleteWriteoff(tx, id, deps);
  }
}

/** Where less lies than is to be carried, as something has used it already, the old move stands. */
function moveAnew(tx: Database, id: string, {material_id, qty}: Taken, deps: ServiceDeps): void {
  const move = getMove(tx, id, {orWaiting: true})!;
  try {
    updateMove(tx, id, {...move, material_id, qty}, deps);
  } catch (error) {
    if (!(error instanceof DomainError)) throw error;
  }
}
