import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sideId} from '#/db/deps';
import {roundQty} from '#/domain';
import {carriedWith, givenUsedFor} from '#/ledger/crews/carried-material';
import {isObjectShared} from '#/ledger/crews/sharing';
import type {Past} from '#/ledger/past/corrections';
import {changePast} from '#/ledger/past/corrections';
import {ancestors} from '#/ledger/trash/versions';
import type {StockMove} from './moves';
import {carryBack, getMove, insertMove} from './moves';
import type {PlaceId} from './places';
import {freeOwn} from './places';
import type {WriteoffInput} from './writeoff-booking';

const movesWith = (tx: Database, recordIds: readonly string[]) =>
  carriedWith(tx, recordIds).flatMap(id => getMove(tx, id) ?? []);

/** What was carried along with the work or write-off, in this version of it and all before. */
export function carriedSoFar(
  tx: Database,
  kind: 'output' | 'writeoff',
  recordId: string,
): StockMove[] {
  return movesWith(tx, [recordId, ...ancestors(tx, kind, [recordId]).get(recordId)!]);
}

type Used = Pick<WriteoffInput, 'material_id' | 'qty' | 'history' | 'taken'>;

/**
 * Takes what the crew has used of the material in its hands to where its record stands from now on, instead of
 * what was `carried` before. In `lines` the record then takes just that. Part of the caller's transaction.
 */
export function carryGiven<Line extends Used>(
  tx: Database,
  {id, carried}: {id: string; carried: readonly StockMove[]},
  {object_id, date, lines}: {object_id: PlaceId; date: string; lines: readonly Line[]},
  deps: ServiceDeps,
): Required<Past> & {lines: readonly Line[]} {
  for (const move of carried) carryBack(tx, move, deps);
  const gone = carried.map(move => move.id);
  const {object_id: from_object_id, used} = givenUsedFor(tx, id);
  if (!from_object_id || from_object_id === object_id) return {gone, stands: [], lines};
  // Other devices know nothing of an object that isn't shared.
  const to_object_id = object_id && isObjectShared(tx, object_id) ? object_id : null;
  const besides = {...deps, newId: () => sideId(deps)};
  const left = new Map(used);
  const stands: string[] = [];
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
