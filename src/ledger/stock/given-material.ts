import {desc} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sideId} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {groupBy, localDay, roundQty, totalQty} from '#/domain';
import {carriedWith, givenUsedFor} from '#/ledger/crews/carried-material';
import {isHandoverMove} from '#/ledger/crews/reserve';
import {isObjectShared} from '#/ledger/crews/sharing';
import type {Past} from '#/ledger/past/corrections';
import {addUp} from '#/ledger/past/books';
import {changePast} from '#/ledger/past/corrections';
import {lyingSince, placesBefore, recordsAt, recordsOf} from '#/ledger/past/history';
import {inOrder, momentOf, placeInOrder} from '#/ledger/past/records';
import {ancestors} from '#/ledger/trash/versions';
import {reusableOf} from './materials';
import type {MoveHistory, StockMove} from './moves';
import {carryBack, getMove, insertMove} from './moves';
import type {PlaceId} from './places';
import {freeOwn, placeQty} from './places';
import type {Writeoff, WriteoffInput} from './writeoff-booking';
import {previewWriteoff} from './writeoff-booking';

const movesWith = (tx: Database, recordIds: readonly string[]) =>
  carriedWith(tx, recordIds).flatMap(id => getMove(tx, id) ?? []);

/**
 * What was carried along with the work or write-off, in this version of it and all before. For what a work has used
 * on the object that it is `leaving`, also what was brought there for it from the work's form.
 */
export function carriedSoFar(
  tx: Database,
  kind: 'output' | 'writeoff',
  recordId: string,
  leaving: readonly Writeoff[] = [],
): StockMove[] {
  const carried = movesWith(tx, [recordId, ...ancestors(tx, kind, [recordId]).get(recordId)!]);
  const ids = new Set(carried.map(({id}) => id));
  // What a crew was handed there is still in its hands.
  const {used: given} = givenUsedFor(tx, recordId);
  const own = leaving.filter(line => !given.has(line.material_id));
  const brought = own.flatMap(line => broughtFor(tx, line)).filter(id => !ids.has(id));
  return [...carried, ...brought.flatMap(id => getMove(tx, id) ?? [])];
}

/** The moves of that day right before it that brought no more than it used, and without which it had lacked some. */
function broughtFor(tx: Database, {id, object_id, material_id}: Writeoff): string[] {
  if (!object_id) return [];
  const records = recordsAt(tx, object_id, [material_id]).sort(inOrder);
  const until = records.slice(0, records.findIndex(record => record.id === id) + 1);
  const used = until.pop();
  if (used?.kind !== 'used') return [];
  const before = addUp(until).get(object_id)?.own ?? 0;
  const brought: string[] = [];
  let qty = 0;
  for (const move of until.reverse()) {
    const isForIt =
      move.kind === 'moved' &&
      move.to === object_id &&
      // The work takes it again from the warehouse of its own device.
      (move.from !== null || move.elsewhere === used.elsewhere) &&
      localDay(momentOf(move.at)) === localDay(momentOf(used.at)) &&
      roundQty(qty + move.qty) <= used.own &&
      !isHandoverMove(tx, move.id);
    if (!isForIt) break;
    qty = roundQty(qty + move.qty);
    brought.push(move.id);
  }
  return roundQty(before - qty) < used.own ? brought : [];
}

type Used = Pick<WriteoffInput, 'material_id' | 'qty' | 'history' | 'taken'>;

interface Standing<Line> {
  object_id: PlaceId;
  date: string;
  lines: readonly Line[];
}

interface Way {
  from: string;
  to: PlaceId;
  date: string;
}

const sideDeps = (deps: ServiceDeps) => ({...deps, newId: () => sideId(deps)});

/** Other devices know nothing of an object that isn't shared: between it and a shared one lies the warehouse. */
const wayTo = (tx: Database, from: string, to: PlaceId) =>
  to && isObjectShared(tx, from) === isObjectShared(tx, to) ? to : null;

/** As soon as so much lay there. */
function carry(
  tx: Database,
  {material_id, from, to, qty, date}: Pick<StockMove, 'material_id' | 'qty'> & Way,
  {entered_at, ...history}: MoveHistory & {entered_at: string},
  deps: ServiceDeps,
): string {
  const to_object_id = wayTo(tx, from, to);
  const move = {material_id, from_object_id: from, to_object_id, qty, move_date: date};
  const since = lyingSince(tx, {material_id, place: from, qty}, entered_at);
  return insertMove(tx, move, deps, {...history, entered_at: since});
}

/** What the object can't give for work of that moment: what its customer has brought since wasn't used. */
function lackingSince(
  tx: Database,
  materialId: string,
  objectId: PlaceId,
  qty: Quantity,
  at: string,
): Quantity {
  const {customer, warehouse} = previewWriteoff(tx, materialId, objectId, qty);
  const then = placesBefore(tx, materialId, at).get(objectId ?? null)?.customer ?? 0;
  return roundQty(warehouse + Math.max(0, customer - Math.max(0, then)));
}

/**
 * What work has used on the wrong object goes along to its right one, or it would lie there as if nobody had used
 * it. What the right one has itself is used first.
 */
function carryUsed(
  tx: Database,
  written: readonly Writeoff[],
  carried: readonly StockMove[],
  {object_id, date, lines}: Standing<Used>,
  deps: ServiceDeps,
): string[] {
  const ids = [...written, ...carried].map(({id}) => id);
  const before = groupBy(recordsOf(tx, ids), record => record.material_id);
  const isHere = written.every(line => line.object_id === object_id);
  const tools = reusableOf(tx, lines);
  const used = lines.filter(({material_id}) => !tools.includes(material_id));
  return [...groupBy(used, line => line.material_id)].flatMap(([material_id, same]) => {
    const all = totalQty(same);
    const {elsewhere, ...history} = same[0].history ?? {};
    const entered_at = history.entered_at ?? deps.now();
    let lacking = isHere ? all : lackingSince(tx, material_id, object_id, all, entered_at);
    const then = placesBefore(tx, material_id, entered_at);
    const lay = (place: PlaceId) => Math.max(0, then.get(place ?? null)?.own ?? 0);
    return [...addUp(before.get(material_id) ?? [], -1)].flatMap(([from_object_id, {own}]) => {
      if (!from_object_id || from_object_id === object_id) return [];
      // What came there only later, while the warehouse had enough, was the wrong object's own.
      const used = own - Math.min(Math.max(0, own - lay(from_object_id)), lay(null));
      const qty = roundQty(Math.min(lacking, used, freeOwn(tx, material_id, from_object_id)));
      if (qty <= 0) return [];
      lacking = roundQty(lacking - qty);
      const way = {material_id, from: from_object_id, to: object_id, qty, date};
      return carry(tx, way, {elsewhere, entered_at}, deps);
    });
  });
}

/**
 * Takes what the record has used to where it stands from now on, instead of what was `carried` before: what a crew
 * had in its hands, and what else the work had `written` off. In `lines` the record then takes just that of the
 * crew's. Part of the caller's transaction.
 */
export function carryAlong<Line extends Used>(
  tx: Database,
  {id, carried}: {id: string; carried: readonly StockMove[]},
  used: Standing<Line>,
  deps: ServiceDeps,
  written: readonly Writeoff[] = [],
): Required<Past> & {lines: readonly Line[]} {
  for (const move of carried) carryBack(tx, move, deps);
  const gone = carried.map(move => move.id);
  const {object_id, date, lines} = used;
  const {object_id: from_object_id, used: given} = givenUsedFor(tx, id);
  const besides = sideDeps(deps);
  const others = {...used, lines: lines.filter(line => !given.has(line.material_id))};
  const stands = carryUsed(tx, written, carried, others, besides);
  if (!from_object_id || from_object_id === object_id) return {gone, stands, lines};
  const to_object_id = wayTo(tx, from_object_id, object_id);
  const left = new Map(given);
  const taking = lines.map(line => {
    const {material_id, history} = line;
    // What the record had left there may have been used since.
    const lying = Math.max(0, freeOwn(tx, material_id, from_object_id));
    const qty = roundQty(Math.min(line.qty, left.get(material_id) ?? 0, lying));
    if (qty <= 0) return line;
    left.set(material_id, roundQty(left.get(material_id)! - qty));
    const move = {material_id, from_object_id, to_object_id, qty, move_date: date};
    stands.push(insertMove(tx, move, besides, {...history, agreed: true}));
    const isAll = to_object_id !== null && qty === roundQty(line.qty);
    return isAll ? {...line, taken: {customer: 0, objectOwn: qty}} : line;
  });
  return {gone, stands, lines: taking};
}

interface Bought {
  object_id?: PlaceId;
  doc_date: string;
}

/**
 * A purchase has gone from a wrong object to its right one. What was used of it there is carried back, as far as the
 * warehouse owes it since: as for work that moves, and with it from then on. `changed` tells what the correction has
 * done to the uses. Part of the caller's transaction.
 */
export function leaveUsed(
  tx: Database,
  changed: ReturnType<typeof changePast>,
  {object_id: from, doc_date: date}: Bought,
  deps: ServiceDeps,
): void {
  if (!from) return;
  const took = new Map(
    changed.flatMap(([was]) => (was.kind === 'used' ? [[was.id, was.own]] : [])),
  );
  const lost = (use: Writeoff) => took.get(use.id)! - use.object_own_qty;
  const uses = tx
    .select()
    .from(writeoffs)
    .where(isOneOf(writeoffs.id, [...took.keys()]))
    .orderBy(desc(writeoffs.created_at))
    .all();
  const tools = reusableOf(tx, uses);
  const lacking = uses.filter(
    use =>
      use.object_id &&
      lost(use) > 0 &&
      !tools.includes(use.material_id) &&
      // Once that is undone, the crew has it in its hands where it was handed it.
      !givenUsedFor(tx, use.output_id ?? use.id).used.has(use.material_id),
  );
  const materials = lacking.map(({material_id}) => material_id);
  changePast(tx, materials, deps, () => {
    const owed = new Map(materials.map(id => [id, -placeQty(tx, id, null).own]));
    const stands = lacking.flatMap(use => {
      const {material_id, object_id: to, created_at, elsewhere} = use;
      const owes = owed.get(material_id)!;
      // What the warehouse of another device owes, only that one knows.
      const lacks = elsewhere ? lost(use) : Math.min(lost(use), owes);
      const qty = roundQty(Math.min(lacks, freeOwn(tx, material_id, from)));
      if (qty <= 0) return [];
      if (!elsewhere) owed.set(material_id, roundQty(owes - qty));
      const history = {created_at, elsewhere, entered_at: placeInOrder(use)};
      return carry(tx, {material_id, from, to, qty, date}, history, sideDeps(deps));
    });
    return {stands};
  });
}

/** When the crew has it all in its hands again. Part of the caller's transaction. */
export function takeGivenBack(tx: Database, recordIds: readonly string[], deps: ServiceDeps): void {
  const moves = movesWith(tx, recordIds);
  const materials = moves.map(({material_id}) => material_id);
  changePast(tx, materials, deps, () => {
    for (const move of moves) carryBack(tx, move, deps);
    return {gone: moves.map(({id}) => id)};
  });
}
