import {and, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {refusalOf} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {trash} from '#/db/schema/records';
import {carriedWith} from '#/ledger/crews/carried-material';
import {restoredFrom} from '#/ledger/trash/restored-ids';
import type {TrashKind} from '#/ledger/trash/trash';
import {putInTrash} from '#/ledger/trash/trash';
import type {Version} from '#/ledger/trash/versions';
import {descendants, live, versionsSince} from '#/ledger/trash/versions';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {applyRows} from '#/sync/pass/pull/remote-rows';
import type {CorrectedPrices} from '#/sync/pass/stock/corrected-prices';
import type {TouchedPlaces} from '#/sync/pass/stock/object-stock';
import {followHeirs, followInWarehouse} from '#/sync/pass/stock/own-warehouse';
import {isMadeHere, knownOf, setVersions} from '#/sync/pass/versions';
import type {Correction} from './both-versions';
import {correctionOf, leavesPrice, saysAll} from './both-versions';
import type {Change} from './later-change';
import {carriesNothing} from './later-change';
import {restoreAskedQty, retireVersions} from './retired-versions';

// An edit deletes a record and makes a new one. Where two devices have edited the same one, both new
// ones would stand, and its money and material would count twice. The earlier one goes into the trash.

export const KINDS: Partial<Record<Entity, TrashKind>> = {
  purchases: 'purchase',
  outputs: 'output',
  writeoffs: 'writeoff',
  cash_ops: 'cash',
  stock_moves: 'move',
  material_uses: 'use',
};

/** None for a record that an edit leaves in its place. */
export function entityOf(kind: TrashKind): Entity | undefined {
  return (Object.keys(KINDS) as Entity[]).find(entity => KINDS[entity] === kind);
}

interface Rivals {
  record: RemoteRecord;
  /** When this side has edited or deleted the record. */
  here: string;
  /** Both sides have made the same of it. */
  areAlike: boolean;
  /** The server has this side's act, too. */
  isSent: boolean;
  /** Both changes may stand, where they contradict each other in nothing. */
  mayJoin: boolean;
}

/** Two versions that contradict each other in nothing: the one that stands takes over what the `lost` one says. */
interface Pair {
  rivals: Rivals;
  lost: string;
  /** When the last of the two was made. */
  at: string;
  correct: Correction;
}

/** What one side has made of a record. */
interface Outcome {
  /** When it has edited or deleted the record. */
  goneAt: string;
  /** None after a deletion. */
  standing: string[];
  /** Those of them that were brought back from the trash. */
  restored: string[];
  versions: Version[];
  /** When it has last edited or deleted what came of the record. */
  at: string;
}

/** What this device had made of a record and told, until another one, which hadn't heard of it, overruled it. */
export interface Overruled {
  /** None where it had deleted the record. */
  own: Version | undefined;
  /** None where the other one has deleted it. */
  stands: string | undefined;
}

/** What belongs to a purchase or an output changes with it. */
export const isPart = ({entity, data}: WireRecord) =>
  entity !== 'material_uses' && Boolean(data.purchase_id ?? data.output_id);

/** Of a record that two devices have edited, or one has deleted, the later act stands alone. */
export class RivalVersions {
  private readonly found: Rivals[] = [];
  /** Those that no revision tells of yet. */
  private readonly open = new Set<string>();
  private readonly pairs: Pair[] = [];

  constructor(
    private readonly deps: ServiceDeps,
    private readonly prices: CorrectedPrices,
    /** Called where one change gives way to the other. */
    private readonly tell: (tx: Database, record: RemoteRecord, overruled?: Overruled) => void,
  ) {}

  /** For a record that has changed on both sides. */
  note(record: RemoteRecord, local: Change, how: Partial<Rivals> = {}): boolean {
    const {entity, deleted, updated_at} = record;
    if (!KINDS[entity] || isPart(record) || !deleted || !local.deleted) return false;
    if (carriesNothing(record)) return false;
    if (Date.parse(local.updated_at) === Date.parse(updated_at)) return false;
    const others = {areAlike: false, isSent: false, mayJoin: false, ...how};
    this.found.push({...others, record, here: local.updated_at});
    return true;
  }

  /**
   * For a record that a restored copy has, too, that two devices have corrected alike, or of which this one
   * has sent its act.
   */
  noteOpen(record: RemoteRecord, local: Change, how: Partial<Rivals> = {}): void {
    if (this.note(record, local, how)) this.open.add(record.id);
  }

  /** Until it is settled it takes no revision, so that the repeat of a pull that is cut short finds it. */
  isOpen({id}: RemoteRecord): boolean {
    return this.open.has(id);
  }

  /** Once all that was pulled is in the books. Capture must be on: the server still has the loser. */
  settle(tx: Database, places?: TouchedPlaces): void {
    const noted = this.found.splice(0);
    withoutCapture(tx, () => {
      for (const {record, isSent} of noted) if (isSent) applyRows(tx, record.entity, [record]);
    });
    for (const rivals of inOrder(tx, noted)) this.settleOne(tx, rivals, noted, places);
  }

  private settleOne(
    tx: Database,
    rivals: Rivals,
    all: readonly Rivals[],
    places?: TouchedPlaces,
  ): void {
    const {record, areAlike, isSent, mayJoin} = rivals;
    const {entity, id: old} = record;
    const [here, there] = sidesOf(tx, rivals);
    const lead = Date.parse(here.at) - Date.parse(there.at);
    const joinsHere = hasJoined(tx, all, record, here);
    const joinsThere = hasJoined(tx, all, record, there);
    const isWinnerHere = joinsHere === joinsThere ? lead > 0 : joinsHere;
    const [winner, loser] = isWinnerHere ? [here, there] : [there, here];
    // After a settling both roads end in one act. If it was another device's, the server has the winner;
    // of one of its own that a copy has made, the server may not have heard.
    const isSettledHere =
      lead === 0 && !isSent && this.isOpen(record) && hasUnsentDeletion(tx, entity, there);
    // To delete the original once more says nothing of what has been brought back of it.
    const isGone = winner.standing.length + winner.versions.length === 0;
    const staying = isGone ? loser.restored : winner.standing;
    const losing = (isSettledHere ? [] : loser.standing).filter(id => !staying.includes(id));
    const [stands, gives] = [staying[0], losing[0]];
    const isPair = !joinsHere && !joinsThere && losing.length === 1 && staying.length === 1;
    const pair = mayJoin && isPair ? {entity, old, stands: stands!, gives: gives!} : null;
    const correct = pair && correctionOf(tx, pair);
    if (correct) this.pairs.push({rivals, lost: gives!, at: winner.at, correct});
    const isWhole = correct && !leavesPrice(tx, pair);
    if (mayJoin && !areAlike && !isWhole) this.tell(tx, record);
    const overruled = isSent ? overruledHere(tx, record, here, there) : null;
    if (overruled) this.tell(tx, record, overruled);
    if (entity === 'purchases' && losing.length > 0) {
      this.prices.note(isWinnerHere ? 'there' : 'here', losing, staying);
    }
    // As if the later act had been done to it.
    retireVersions(tx, {entity, ids: losing, at: winner.at}, this.deps, places);
    this.carryBack(tx, loser, winner, places);
    if (entity === 'outputs' || entity === 'writeoffs') {
      this.bringAgain(tx, entity, loser, winner, places);
    }
    if (entity === 'stock_moves' && lead !== 0) restoreAskedQty(tx, loser.versions);
    // Nobody misses what still stands.
    if (!areAlike) for (const id of losing) putInTrash(tx, KINDS[entity]!, id, this.deps);
    if (this.isOpen(record)) setVersions(tx, [record]);
    if (lead !== 0 && winner.versions.length > 0) setGoneAt(tx, record, winner.goneAt);
    followHeirs(tx, entity, [old, ...loser.versions.map(({id}) => id)], this.deps);
  }

  /** Once stock is summed, as it is before any edit. */
  correctPairs(tx: Database): void {
    let moment = Date.parse(this.deps.now());
    for (const {rivals, lost, at, correct} of this.pairs.splice(0)) {
      // What an edit has made of a record is found by its moment, which no other may have.
      moment = Math.max(moment, Date.parse(at));
      const now = () => new Date(++moment).toISOString();
      const refusal = refusalOf(() => tx.transaction(edit => correct(edit, {...this.deps, now})));
      if (refusal === null) tx.delete(trash).where(eq(trash.record_id, lost)).run();
      else if (!rivals.areAlike) this.tell(tx, rivals.record);
    }
  }

  /** A crew's material that only the version which gave way had taken to another object. */
  private carryBack(tx: Database, loser: Outcome, winner: Outcome, places?: TouchedPlaces): void {
    const stay = new Set(winner.versions.map(({id}) => id));
    const lost = loser.versions.flatMap(({id}) => (stay.has(id) ? [] : id));
    const moves = {entity: 'stock_moves' as const, ids: carriedWith(tx, lost), at: winner.at};
    retireVersions(tx, moves, this.deps, places);
  }

  /** What had been brought for a work to where it stands, and went back with the version that gave way. */
  private bringAgain(
    tx: Database,
    entity: 'outputs' | 'writeoffs',
    loser: Outcome,
    winner: Outcome,
    places?: TouchedPlaces,
  ): void {
    const link = sql.identifier(entity === 'outputs' ? 'output_id' : 'id');
    const moments = [loser.goneAt, ...loser.versions.flatMap(({deleted_at}) => deleted_at ?? [])];
    // What the winner has taken along itself is there.
    const along = carriedWith(
      tx,
      winner.versions.map(({id}) => id),
    );
    const ids = tx
      .values<[string]>(
        sql`SELECT id FROM stock_moves
          WHERE ${isOneOf(sql`deleted_at`, moments)} AND NOT ${isOneOf(sql`created_at`, moments)}
            AND (material_id, to_object_id) IN (SELECT material_id, object_id FROM writeoffs
              WHERE ${isOneOf(sql`${link}`, winner.standing)})
            AND material_id NOT IN (SELECT material_id FROM stock_moves WHERE ${isOneOf(sql`id`, along)})`,
      )
      .flat();
    followInWarehouse(tx, 'stock_moves', ids, this.deps, () =>
      tx.run(sql`
        UPDATE stock_moves SET deleted_at = NULL, updated_at = ${winner.at} WHERE ${isOneOf(sql`id`, ids)}`),
    );
    places?.note(tx, 'stock_moves', ids);
  }
}

/**
 * What came of a record may be disputed, too, and is settled after it. But two versions that may both stand are
 * compared with the latest one that both were made of.
 */
function inOrder(tx: Database, noted: readonly Rivals[]): Rivals[] {
  const firstGone = ({record, here}: Rivals) =>
    Math.min(Date.parse(here), Date.parse(record.updated_at));
  const isPair = (one: Rivals) => sidesOf(tx, one).every(({standing}) => standing.length === 1);
  const last = new Set(noted.filter(one => one.isSent && isPair(one)));
  return [...noted].sort(
    (a, b) => Number(last.has(a)) - Number(last.has(b)) || firstGone(a) - firstGone(b),
  );
}

const later = (a: string, b: string) => (Date.parse(b) > Date.parse(a) ? b : a);

/**
 * Whether the side's version stands for other purchases, too: they would go with it, so it stands whatever the
 * other side has done to one. Those that are versions of the same purchase have its time of making.
 */
function hasJoined(
  tx: Database,
  all: readonly Rivals[],
  {entity, data}: RemoteRecord,
  {goneAt, versions}: Outcome,
): boolean {
  if (entity !== 'purchases' || versions.length === 0) return false;
  const created_at = data.created_at as string;
  const isOther = ({record: other, here}: Rivals) =>
    other.entity === 'purchases' &&
    other.data.created_at !== created_at &&
    [here, other.updated_at].includes(goneAt);
  const others = tx.values(sql`
    SELECT 1 FROM purchases WHERE deleted_at = ${goneAt} AND created_at <> ${created_at} LIMIT 1`);
  return others.length > 0 || all.some(isOther);
}

/** The time of the original tells which versions came of it, also where the other side deleted it later. */
function setGoneAt(tx: Database, {entity, id}: RemoteRecord, at: string): void {
  const table = sql.identifier(entity);
  tx.run(sql`
    UPDATE ${table} SET deleted_at = ${at}, updated_at = ${at} WHERE id = ${id} AND deleted_at <> ${at}`);
}

function hasUnsentDeletion(tx: Database, entity: Entity, {versions}: Outcome): boolean {
  const gone = versions.filter(({deleted_at}) => deleted_at !== null);
  return knownOf(
    tx,
    gone.map(({id}) => ({entity, id})),
  ).some(({waits}) => waits);
}

/** Null where all that this device had said of the record stands. */
function overruledHere(
  tx: Database,
  {entity, id: old}: RemoteRecord,
  here: Outcome,
  there: Outcome,
): Overruled | null {
  const [stands] = there.standing;
  const theirs = there.versions.map(({id}) => id);
  const ours = here.versions.filter(({id}) => !theirs.includes(id));
  const ids = [old, ...ours.map(({id}) => id)];
  const isGone = and(isOneOf(trash.record_id, ids), isNull(trash.restored_at));
  const isDeletedHere = hasAny(tx, trash, isGone);
  if (isDeletedHere) return stands === undefined ? null : {own: undefined, stands};
  const own = ours.filter(({id}) => isMadeHere(tx, {entity, id})).at(-1);
  if (!own?.deleted_at || live(ours).length > 0) return null;
  return stands && saysAll(tx, {entity, old, stands, gives: own.id}) ? null : {own, stands};
}

/** What came of the record by this device's act, and by the one that the server tells of. */
function sidesOf(tx: Database, {record, here}: Rivals): [here: Outcome, there: Outcome] {
  const {entity, id, updated_at} = record;
  const kind = KINDS[entity]!;
  const back = restoredFrom(tx, entity, id).map(restored => ({entity, id: restored}));
  const known = knownOf(tx, back);
  const outcome = (goneAt: string, isHere: boolean): Outcome => {
    const cameOf = (rows: readonly {id: string}[]) => {
      const ids = rows.map(row => row.id);
      return descendants(tx, kind, ids);
    };
    const restored = cameOf(back.filter((_, i) => isHere === (known[i]!.version === 0)));
    const versions = cameOf(versionsSince(tx, kind, goneAt));
    const all = [...versions, ...restored];
    return {
      ...{goneAt, versions},
      standing: live(all),
      restored: live(restored),
      at: all.map(({deleted_at}) => deleted_at ?? goneAt).reduce(later, goneAt),
    };
  };
  return [outcome(here, true), outcome(updated_at, false)];
}
