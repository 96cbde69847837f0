import {and, between, desc, eq, gt, gte, isNull, ne, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import {refusalOf} from '#/db/domain-error';
import {purchaseItems, purchases, stockMoves, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {groupBy, isWeighed, packSize, roundQty, totalQty, unitsAgree} from '#/domain';
import {givenUsedFor, isCarriedForCrew, neededFor} from '#/ledger/crews/carried-material';
import {crewRefusal} from '#/ledger/crews/guards';
import {isHandoverMove, reserveOf} from '#/ledger/crews/reserve';
import {isByNorm} from '#/ledger/output/corrected-material';
import {normMaterials} from '#/ledger/output/norm-material';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {placesBefore} from '#/ledger/past/history';
import {placeInOrder} from '#/ledger/past/records';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {getMove, undoMove, updateMove} from '#/ledger/stock/moves';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty, samePlace} from '#/ledger/stock/places';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {PurchaseForEdit} from './purchase-edits';
import type {Purchase, PurchaseInput} from './purchases';
import type {BoughtMaterial} from './same-purchase';
import {boughtMaterials, isOfOneSum, isPartOf} from './same-purchase';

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

const without = (some: readonly BoughtMaterial[], others: readonly BoughtMaterial[]) =>
  some.filter(({key}) => others.every(other => other.key !== key));

/**
 * On which card a material of the purchase stands now, and how many are one where it was counted in packs. `more` is
 * what came in the place of others, and `only` what did so alone, where it is enough for what was used.
 */
function turnedInto(
  db: Database,
  old: BoughtMaterial,
  after: readonly BoughtMaterial[],
  more: readonly BoughtMaterial[],
  only: BoughtMaterial | undefined,
): {material_id: string; times: number} {
  const {name, unit} = getMaterialOrThrow(db, old.key);
  const same = after.find(({key}) => key === old.key);
  if (same) {
    const times = roundQty(same.qty / old.qty);
    const size =
      packSize(name, unit) ?? (times >= LEAST_IN_PACK && isPaidAlike(old, same) ? times : 1);
    return {material_id: old.key, times: isWeighed(unit) && times === size ? times : 1};
  }
  const isRecounted = (line: BoughtMaterial) =>
    line.qty > 0 &&
    isPaidAlike(old, line) &&
    !unitsAgree(getMaterialOrThrow(db, line.key).unit, unit);
  const recounted = more.find(({qty}) => qty === old.qty) ?? more.find(isRecounted);
  if (recounted) return {material_id: recounted.key, times: recounted.qty / old.qty};
  const isOther = only && unitsAgree(getMaterialOrThrow(db, only.key).unit, unit);
  return {material_id: isOther ? only.key : old.key, times: 1};
}

type Use = Omit<Following, 'now'>;

const enteredSince = (purchase: Purchase, material_id: string, table: Table) =>
  and(
    eq(table.material_id, material_id),
    isNull(table.deleted_at),
    gte(placeOf(table), placeInOrder(purchase)),
  );

type Table = typeof writeoffs | typeof stockMoves;

const placeOf = ({entered_at, created_at}: Table) => sql`coalesce(${entered_at}, ${created_at})`;

/** What has moved the material since the purchase, and then what has used it, the last first. */
function usedSince(
  db: Database,
  purchase: Purchase,
  material_id: string,
  {isAnywhere}: {isAnywhere: boolean},
): Use[] {
  const since = (table: Table) => enteredSince(purchase, material_id, table);
  const part = purchase.is_customer_supplied ? 'customer_qty' : 'object_own_qty';
  const last = desc(writeoffs.created_at);
  const all = db.select().from(writeoffs).where(since(writeoffs)).orderBy(last).all();
  const used = all.filter(
    line => isAnywhere || (line.object_id === purchase.object_id && line[part] > 0),
  );
  const moved = isAnywhere ? db.select().from(stockMoves).where(since(stockMoves)).all() : [];
  const records = groupBy(used, line => line.output_id ?? line.id);
  return [
    ...moved.map(({id, qty, to_object_id: object_id}): Use => {
      return {kind: 'move', id, was: {material_id, qty, object_id}};
    }),
    ...Array.from(records, ([id, lines]): Use => {
      const [{output_id, object_id}] = lines;
      const qty = totalQty(lines);
      return {kind: output_id ? 'output' : 'writeoff', id, was: {material_id, qty, object_id}};
    }),
  ].filter(use => !isOfCrew(db, use));
}

/** What crews were handed stays with them. */
function isOfCrew(db: Database, {kind, id, was}: Use): boolean {
  if (kind === 'move') return isHandoverMove(db, id) || isCarriedForCrew(db, id);
  const refusal = crewRefusal(db, {entity: `${kind}s`, id}, null);
  return refusal !== null || givenUsedFor(db, id).used.has(was.material_id);
}

const isOfNorm = (db: Database, {kind, id, was}: Use) =>
  kind === 'output' &&
  isByNorm(normMaterials(db, getOutputForEdit(db, id)!.items), was.material_id, was.qty);

/** Those that were made of so much. What was there before it has its own part in a larger one. */
function madeOf(qty: Quantity, uses: readonly Use[]): Use[] {
  let left = qty;
  return uses.filter(({kind, was}) => {
    if (was.qty > left) return false;
    if (kind !== 'move') left = roundQty(left - was.qty);
    return true;
  });
}

function lowered(by: Quantity, uses: readonly Use[]): Following[] {
  let left = by;
  return uses.flatMap(use => {
    const less = Math.min(use.was.qty, left);
    left = roundQty(left - less);
    return less > 0 ? {...use, now: {...use.was, qty: roundQty(use.was.qty - less)}} : [];
  });
}

/**
 * What has moved on from the purchase's place since, and was most likely its own material: without it there, the move
 * would take along other such material. Where none lay there, the books know that by themselves.
 */
function movedOn(
  db: Database,
  purchase: Purchase,
  {material_id, qty}: Omit<Taken, 'object_id'>,
  isMeant: (to: PlaceId) => boolean = () => true,
): Following[] {
  const from = purchase.object_id;
  if (purchase.is_customer_supplied) return [];
  const moves = db
    .select()
    .from(stockMoves)
    .where(enteredSince(purchase, material_id, stockMoves))
    .orderBy(placeOf(stockMoves))
    .all()
    .filter(
      move =>
        samePlace(move.from_object_id, from) &&
        isMeant(move.to_object_id) &&
        // What came from the warehouse of another device was never in this one.
        (from || !move.elsewhere) &&
        !isHandoverMove(db, move.id) &&
        neededFor(db, [move.id]).size === 0,
    );
  let left = qty;
  return moves.flatMap((move): Following[] => {
    const lay = placesBefore(db, material_id, placeInOrder(move)).get(from)?.own ?? 0;
    const [less, hasOther] = [Math.min(left, move.qty), lay > left];
    left = roundQty(left - less);
    if (less === 0 || !hasOther) return [];
    const was = {material_id, qty: move.qty, object_id: move.to_object_id};
    return [{kind: 'move', id: move.id, was, now: {...was, qty: roundQty(move.qty - less)}}];
  });
}

/** The same of all that it brought, which is to be deleted. */
export const movedOfPurchase = (db: Database, {purchase, items}: PurchaseForEdit): Following[] =>
  boughtMaterials(items).flatMap(({key: material_id, qty}) =>
    movedOn(db, purchase, {material_id, qty}),
  );

/** Other purchases that count packs of it for its measure, too, as their price tells. */
function countedLikewise(db: Database, purchase: Purchase, {key, qty, amount}: BoughtMaterial) {
  const {material_id, purchase_id, price, deleted_at} = purchaseItems;
  const isPack = between(price, amount / qty / 2, (amount / qty) * 2);
  return db
    .select({object_id: purchases.object_id, qty: purchaseItems.qty})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchase_id))
    .where(
      and(
        eq(material_id, key),
        ne(purchase_id, purchase.id),
        isNull(deleted_at),
        isPack,
        gt(price, 0),
      ),
    )
    .all();
}

/** Who had counted the purchase in packs has counted the rest alike, wherever it went. */
function countedAlike(db: Database, purchase: Purchase, old: BoughtMaterial, isSameCard: boolean) {
  const uses = usedSince(db, purchase, old.key, {isAnywhere: true});
  const {stock_qty} = getMaterialOrThrow(db, old.key);
  if (!isSameCard) return madeOf(roundQty(old.qty + Math.max(0, -stock_qty)), uses);
  const others = countedLikewise(db, purchase, old);
  const theirs = new Set(others.flatMap(({object_id}) => object_id ?? []));
  const isOfOthers = ({was: {object_id}}: Use) =>
    theirs.has(object_id ?? '') && object_id !== purchase.object_id;
  // What a norm has worked out was kilos, and so was all if it is more than was bought.
  const packs = uses.filter(
    use => use.was.qty <= old.qty && !isOfOthers(use) && !isOfNorm(db, use),
  );
  const used = packs.flatMap(({kind, was}) => (kind === 'move' ? [] : was));
  let older = totalQty(used);
  if (older > totalQty([old, ...others])) return [];
  // What was used after this purchase was used up is of the others, and changes with them.
  return packs.filter(({kind, was}) => {
    if (kind === 'move') return true;
    older = roundQty(older - was.qty);
    return older < old.qty;
  });
}

/**
 * Which records must change with a corrected purchase: who had it wrong has written its material off so, too. It is
 * for another place, brings less, has another material in a line, or kilos where sacks were counted.
 */
export function followingRecords(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  next: Pick<PurchaseInput, 'object_id' | 'items'>,
): Following[] {
  const [from, to] = [purchase.object_id, next.object_id];
  const part = purchase.is_customer_supplied ? 'customer' : 'own';
  const [before, after] = [boughtMaterials(items), boughtMaterials(next.items)];
  let more = after.map(line => {
    const {qty = 0, amount = 0} = before.find(({key}) => key === line.key) ?? {};
    return {...line, qty: roundQty(line.qty - qty), amount: line.amount - amount};
  });
  const [gone, come] = [without(before, after), without(after, before)];
  const [only] = gone.length === 1 && come.length === 1 ? come : [];
  return before.flatMap(old => {
    const {key, qty: bought} = old;
    const free = placeQty(db, key, from)[part] - reserveOf(db, from, key)[part];
    const isEnough = only && roundQty(bought - free) <= only.qty;
    const {material_id, times} = turnedInto(db, old, after, more, isEnough ? only : undefined);
    const isOther = material_id !== key;
    // Of two wrong lines of one quantity each has become its own.
    if (isOther) more = more.filter(line => line.key !== material_id);
    const stays = after.find(line => line.key === key)?.qty ?? 0;
    const isMoved = from && to && !samePlace(from, to) && (isOther || stays > 0);
    const changed = (use: Use): Following => {
      const {qty, object_id} = use.was;
      // Work stays where it was done.
      const isAlong = isMoved && use.kind === 'writeoff' && object_id === from;
      const place = isAlong ? to : object_id;
      return {...use, now: {material_id, qty: roundQty(qty * times), object_id: place}};
    };
    if (times !== 1) return countedAlike(db, purchase, old, !isOther).map(changed);
    const moved = movedOn(db, purchase, {material_id: key, qty: stays}, one => samePlace(one, to));
    const isInWarehouse = !from && !to && isOther;
    if ((!from || !to) && !isInWarehouse) return moved;
    const carried = totalQty(moved.map(({was}) => was));
    const lacking = roundQty(bought - carried - (isMoved ? 0 : stays) - free);
    if (lacking <= 0) return moved;
    // The warehouse gives to all objects.
    if (isInWarehouse) {
      return madeOf(lacking, usedSince(db, purchase, key, {isAnywhere: true})).map(changed);
    }
    const uses = usedSince(db, purchase, key, {isAnywhere: false});
    const wrong = isOther ? uses : uses.filter(({kind}) => kind === 'writeoff');
    if (isOther || isMoved) return [...moved, ...madeOf(lacking, wrong).map(changed)];
    // What went back to the shop was used by nobody.
    if (isPartOf(stays, bought) && more.every(({qty}) => qty <= 0)) return [];
    // What another card has now was bought and used as well; of which work, only the user knows.
    const isElsewhere = more.some(({qty}) => qty === roundQty(bought - stays));
    return isElsewhere ? [] : lowered(lacking, wrong);
  });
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
  if (qty === 0) return undoMove(tx, move, deps);
  refusalOf(() => updateMove(tx, id, {...move, material_id, qty}, deps));
}
