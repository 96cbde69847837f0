import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sideId} from '#/db/deps';
import {groupBy, localDay, roundQty, totalQty} from '#/domain';
import {carriedWith, givenUsedFor} from '#/ledger/crews/carried-material';
import {isHandoverMove} from '#/ledger/crews/reserve';
import {isObjectShared} from '#/ledger/crews/sharing';
import type {Past} from '#/ledger/past/corrections';
import {addUp} from '#/ledger/past/books';
import {changePast} from '#/ledger/past/corrections';
import {lyingSince, recordsAt, recordsOf} from '#/ledger/past/history';
import {inOrder} from '#/ledger/past/records';
import {ancestors} from '#/ledger/trash/versions';
import {reusableOf} from './materials';
import type {StockMove} from './moves';
import {carryBack, getMove, insertMove} from './moves';
import type {PlaceId} from './places';
import {freeOwn} from './places';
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
      localDay(move.at) === localDay(used.at) &&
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

/** Other devices know nothing of an object that isn't shared: between it and a shared one lies the warehouse. */
const wayTo = (tx: Database, from: string, to: PlaceId) =>
  to && isObjectShared(tx, from) === isObjectShared(tx, to) ? to : null;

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
    let lacking = isHere ? all : previewWriteoff(tx, material_id, object_id, all).warehouse;
    return [...addUp(before.get(material_id) ?? [], -1)].flatMap(([from_object_id, {own}]) => {
      if (!from_object_id || from_object_id === object_id) return [];
      const qty = roundQty(Math.min(lacking, own, freeOwn(tx, material_id, from_object_id)));
      if (qty <= 0) return [];
      lacking = roundQty(lacking - qty);
      const {entered_at, elsewhere} = same[0].history ?? {};
      const lying = {material_id, place: from_object_id, qty};
      const history = {elsewhere, entered_at: lyingSince(tx, lying, entered_at ?? deps.now())};
      const to_object_id = wayTo(tx, from_object_id, object_id);
      const move = {material_id, from_object_id, to_object_id, qty, move_date: date};
      return insertMove(tx, move, deps, history);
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
  const besides = {...deps, newId: () => sideId(deps)};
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

/** When the crew has it all in its hands again. Part of the caller's transaction. */
export function takeGivenBack(tx: Database, recordIds: readonly string[], deps: ServiceDeps): void {
  const moves = movesWith(tx, recordIds);
  const materials = moves.map(({material_id}) => material_id);
  changePast(tx, materials, deps, () => {
    for (const move of moves) carryBack(tx, move, deps);
    return {gone: moves.map(({id}) => id)};
  });
}
