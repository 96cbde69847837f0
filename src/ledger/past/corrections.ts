import {and, eq, isNull, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {materialUses, stockMoves, writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {DAY_MS, groupBy, qtyWithUnit, roundQty, totalQty} from '#/domain';
import {isCarriedForCrew, neededFor} from '#/ledger/crews/carried-material';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {recordOrigins} from '#/ledger/crews/origins';
import {
  FREE_RESERVED,
  givenRowsOf,
  isHandoverMove,
  RESERVED_MATERIAL,
} from '#/ledger/crews/reserve';
import {amountToStore} from '#/ledger/limits';
import type {Material} from '#/ledger/stock/materials';
import {materialForRevert} from '#/ledger/stock/materials';
import {changeStock, placesOf} from '#/ledger/stock/places';
import {BrigadeShortError} from '#/ledger/stock/writeoff-booking';
import type {Moment, Places} from './books';
import {addUp, NEVER} from './books';
import type {Beginning} from './history';
import {beginningOf, FIRST, heldUntil, recordsAfter, recordsOf, givenInstead} from './history';
import type {Moved, StockRecord, Used} from './records';
import {movedElsewhere} from './records';
import type {Ground, Replayed} from './replay';
import {replay} from './replay';

/** Purchases, write-offs, moves and uses, by their ids. */
export interface Past {
  /** They stand no more. */
  gone?: readonly string[];
  /** They stand since then, as if they had been entered at their place in the order. */
  stands?: readonly string[];
}

interface Reordered extends Past {
  /** They stood at another place in the order than now. */
  were?: readonly StockRecord[];
}

/** A card and its places, as they were before the change. */
interface Before {
  card: Material;
  places: Places;
}

/**
 * Runs an act that changes what was entered earlier, and then makes the books what they would be had
 * it been so from the start: later records of these materials may take from elsewhere, or cost
 * something else. The act itself moves stock as any entry or its undoing does. Gives back what has changed so.
 */
export function changePast(
  tx: Database,
  materialIds: readonly string[],
  deps: ServiceDeps,
  act: () => Reordered,
): Replayed['changed'] {
  const before = [...new Set(materialIds)].map((id): Before => {
    return {card: materialForRevert(tx, id), places: placesOf(tx, id)};
  });
  const {gone = [], stands = [], were = []} = act();
  if (before.length === 0) return [];
  const left = groupBy([...recordsOf(tx, gone), ...were], record => record.material_id);
  const came = groupBy(recordsOf(tx, stands), record => record.material_id);
  return before.flatMap(material => {
    const {id} = material.card;
    return follow(tx, material, left.get(id) ?? [], came.get(id) ?? [], deps);
  });
}

/** The same for an act that enters a record; gives its id. */
export function enterInPast(
  tx: Database,
  materialIds: readonly string[],
  deps: ServiceDeps,
  enter: () => string,
): string {
  let id = '';
  changePast(tx, materialIds, deps, () => {
    id = enter();
    return {stands: [id]};
  });
  return id;
}

function follow(
  tx: Database,
  before: Before,
  left: readonly StockRecord[],
  came: readonly StockRecord[],
  deps: ServiceDeps,
): Replayed['changed'] {
  const {card} = before;
  if (isAlike(left, came)) {
    changeStock(tx, card.id, addUp([]), deps, card.avg_price);
    return [];
  }
  const replayed = replayInstead(tx, before, left, came);
  if (replayed.owing) refuse(tx, card, replayed.owing, came, deps);
  const moved: Places = new Map([[null, {own: bookedForOthers(left, came), customer: 0}]]);
  saveChanged(tx, replayed, moved, deps);
  changeStock(tx, card.id, moved, deps, replayed.average);
  return replayed.changed;
}

/** Of records that stand, `came` does so instead of what has `left`. */
function replayInstead(
  tx: Database,
  before: Before,
  left: readonly StockRecord[],
  came: readonly StockRecord[],
): Replayed {
  const changed = [...left, ...came];
  // A purchase also serves what was used before it was entered.
  const served = changed.flatMap(
    record => (record.kind === 'brought' && givenInstead(tx, record, left.includes(record))) || [],
  );
  const [first = ''] = [...changed.map(({at}) => at), ...served].sort();
  const new_ = new Set(came.map(({id}) => id));
  const {start, were, are} = tell(tx, before, first, are => {
    return [...are.filter(({id}) => !new_.has(id)), ...left];
  });
  return replay(start, were, are, termsOf(before.card), groundOf(tx, [...were, ...came]));
}

/**
 * Where one device has used material at the prices of purchases that are gone, it gets those of the ones that
 * stand instead; `usedThere` are its write-offs and uses.
 */
export function priceInstead(
  tx: Database,
  {gone = [], stands = []}: Past,
  usedThere: readonly string[],
  deps: ServiceDeps,
): void {
  const left = groupBy(recordsOf(tx, gone), record => record.material_id);
  const came = groupBy(recordsOf(tx, stands), record => record.material_id);
  for (const id of new Set([...left.keys(), ...came.keys()])) {
    const [were, are] = [left.get(id) ?? [], came.get(id) ?? []];
    if (isAlike(were, are)) continue;
    const places = addUp(were, 1, addUp(are, -1, placesOf(tx, id)));
    const {changed} = replayInstead(tx, {card: materialForRevert(tx, id), places}, were, are);
    for (const [was, is] of changed) {
      if (!usedThere.includes(is.id)) continue;
      if (is.kind === 'served') save(tx, is, deps);
      // Where it was taken from stays as it is.
      if (was.kind === 'used' && is.kind === 'used') {
        saveUsed(tx, [{...was, cost: is.cost, priced: is.priced}], deps);
      }
    }
  }
}

/** Adds to what was `moved` how the records now move stock otherwise than before. */
function saveChanged(
  tx: Database,
  {changed}: Pick<Replayed, 'changed'>,
  moved: Places,
  deps: ServiceDeps,
): void {
  const used: Used[] = [];
  for (const [was, is] of changed) {
    if (is.kind === 'used') used.push(is);
    else save(tx, is, deps);
    addUp([was], -1, moved);
    addUp([is], 1, moved);
  }
  saveUsed(tx, used, deps);
}

/** Something has come to an object from another device, which may have been used there already. */
export function makeGood(tx: Database, materialId: string, deps: ServiceDeps): void {
  const card = materialForRevert(tx, materialId);
  const {start, were, are} = tell(tx, {card, places: placesOf(tx, materialId)}, '', are => are);
  const moved: Places = new Map();
  saveChanged(tx, replay(start, were, are, termsOf(card), groundOf(tx, are)), moved, deps);
  changeStock(tx, materialId, moved, deps, card.avg_price);
}

/** The act has moved it all in this device's warehouse. */
function bookedForOthers(left: readonly StockRecord[], came: readonly StockRecord[]): Quantity {
  const movedBy = (records: readonly StockRecord[]) =>
    records.reduce((sum, record) => sum + movedElsewhere(record), 0);
  return roundQty(movedBy(left) - movedBy(came));
}

interface Told {
  start: Moment;
  were: StockRecord[];
  are: StockRecord[];
}

export const owesSome = (places: Places) =>
  [...places.values()].some(({own, customer}) => Math.min(own, customer) < 0);

const WEEK = 7 * DAY_MS;

/** What has happened since some moment before the given one, and what was told of it till now. */
function tell(
  tx: Database,
  {card, places}: Before,
  first: string,
  asTold: (are: StockRecord[]) => StockRecord[],
): Told {
  const since = ({after, average}: Beginning): Told => {
    const are = recordsAfter(tx, card.id, after);
    const were = asTold(are);
    const held = heldUntil(tx, card.id, after);
    return {start: {places: addUp(were, -1, new Map(places)), held, average}, were, are};
  };
  // What has worn a reusable material is told from the beginning only.
  if (card.is_reusable) return since(FIRST);
  let beginning = beginningOf(tx, card.id, first);
  let told = since(beginning);
  // What was used before it was there gets its price later, and perhaps another place: so it has to be told.
  for (let back = WEEK; beginning.after && owesSome(told.start.places); back *= 4) {
    const before = new Date(Date.parse(beginning.after) - back).toISOString();
    beginning = card.merged_at === null ? beginningOf(tx, card.id, before) : FIRST;
    told = since(beginning);
  }
  return told;
}

const termsOf = ({is_reusable, resource_objects, avg_price}: Material) => ({
  isReusable: is_reusable,
  resource: resource_objects,
  average: avg_price,
});

/** Another card was merged into this one at that moment: what one of them owed may lie on the other. */
export function paySinceMerge(
  tx: Database,
  materialId: string,
  at: string,
  deps: ServiceDeps,
): void {
  const card = materialForRevert(tx, materialId);
  const apart = ({merged}: StockRecord) => merged && merged.replace(at, NEVER);
  const {start, were, are} = tell(tx, {card, places: placesOf(tx, materialId)}, at, are =>
    are.map(record => ({...record, merged: apart(record)})),
  );
  const replayed = replay(start, were, are, termsOf(card), groundOf(tx, are));
  const moved: Places = new Map();
  const used = replayed.changed.filter(([, is]) => is.kind === 'used');
  saveChanged(tx, {changed: used}, moved, deps);
  changeStock(tx, materialId, moved, deps, card.avg_price);
}

/** As when only the supplier was corrected. */
function isAlike(left: readonly StockRecord[], came: readonly StockRecord[]): boolean {
  const content = (records: readonly StockRecord[]) =>
    records
      .map(({id: _, row: __, ...record}) => JSON.stringify(record))
      .sort()
      .join();
  return content(left) === content(came);
}

function groundOf(tx: Database, records: readonly StockRecord[]): Ground {
  const crewObjects = brigadeObjectIds(tx);
  const idsOf = (record: StockRecord) =>
    record.kind === 'used' && record.output_id ? [record.id, record.output_id] : [record.id];
  let origins: ReturnType<typeof recordOrigins> | undefined;
  let moments: Map<string, readonly StockRecord[]> | undefined;
  let needed: ReturnType<typeof neededFor> | undefined;
  // All at once, since there may be years of them.
  const originOf = (record: StockRecord) => {
    origins ??= recordOrigins(tx, records.flatMap(idsOf));
    return idsOf(record)
      .map(id => origins!.get(id))
      .find(origin => origin?.member_id);
  };
  return {
    isCrewObject: place => place !== null && crewObjects.has(place),
    isCrews(record) {
      if (record.kind === 'moved') {
        return isHandoverMove(tx, record.id) || isCarriedForCrew(tx, record.id);
      }
      return originOf(record) !== undefined;
    },
    neededFor({id}) {
      const moves = () => records.flatMap(record => (record.kind === 'moved' ? record.id : []));
      needed ??= neededFor(tx, moves());
      return needed.get(id);
    },
    handed(record) {
      const used = {own: 0, customer: 0};
      // Beside another line of its material nothing tells which of them has used it.
      moments ??= groupBy(records, ({kind, at}) => `${kind} ${at}`);
      if (moments.get(`used ${record.at}`)!.length > 1) return used;
      for (const row of givenRowsOf(tx, originOf(record)!.request_id, 'writeoff')) {
        if (row.object_id !== record.place || row.material_id !== record.material_id) continue;
        const part = row.part === 'own' ? 'own' : 'customer';
        used[part] = roundQty(used[part] - row.qty);
      }
      return used;
    },
  };
}

function refuse(
  tx: Database,
  card: Material,
  {place, qty}: NonNullable<Replayed['owing']>,
  came: readonly StockRecord[],
  {byOwner}: ServiceDeps,
): void {
  const {id, name, unit} = card;
  if (!brigadeObjectIds(tx).has(place!)) {
    throw new DomainError(
      `${RESERVED_MATERIAL}. «${name}»: на объекте не хватит ${qtyWithUnit(qty, unit)} - ${FREE_RESERVED}`,
    );
  }
  if (byOwner) return;
  if (came.some(({kind}) => kind === 'used')) {
    throw new BrigadeShortError(tx, card, place!, qty);
  }
  const used = tx
    .select({qty: writeoffs.qty})
    .from(writeoffs)
    .where(
      and(
        eq(writeoffs.object_id, place!),
        eq(writeoffs.material_id, id),
        isNull(writeoffs.deleted_at),
      ),
    )
    .all();
  throw new DomainError(
    `Сначала уменьшите списания: уже списано ${qtyWithUnit(totalQty(used), unit)} «${name}», ` +
      `после правки закупки на объекте бригады не хватит ${qtyWithUnit(qty, unit)}`,
  );
}

/** The price of what is used all the time is in hundreds of them. */
function saveUsed(tx: Database, records: readonly Used[], deps: ServiceDeps): void {
  if (records.length === 0) return;
  const rows = records.map(({id, customer, own, cost, priced}) => {
    return [id, customer, own, amountToStore(cost), priced];
  });
  tx.run(sql`
    UPDATE writeoffs SET customer_qty = record.value ->> 1, object_own_qty = record.value ->> 2,
      cost = record.value ->> 3, priced_at = record.value ->> 4, updated_at = ${deps.now()}
    FROM json_each(${JSON.stringify(rows)}) record WHERE writeoffs.id = record.value ->> 0`);
}

function save(tx: Database, record: StockRecord, deps: ServiceDeps): void {
  const updated_at = deps.now();
  if (record.kind === 'served') {
    changeRow(tx, materialUses, record.id, {cost: amountToStore(record.cost), updated_at});
  } else if (record.kind === 'moved') {
    changeRow(tx, stockMoves, record.id, {...carried(record, updated_at), updated_at});
  }
}

/** A move that carries nothing is none, until a correction gives it something to carry again. */
function carried({qty, asked}: Moved, now: string): Partial<typeof stockMoves.$inferInsert> {
  return {
    qty,
    asked_qty: qty === asked ? null : asked,
    deleted_at: qty === 0 ? now : null,
  };
}
