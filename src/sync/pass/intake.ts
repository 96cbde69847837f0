import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {DICTIONARIES, ENTITY_ORDER} from '#/sync/capture/entity-order';
import {openForTeamTx} from '#/sync/capture/opening';
import {withoutCapture} from '#/sync/capture/state';
import {hasVersion, literal, PARENTS} from '#/sync/capture/statements';
import {captureAdopted, dropSame} from './adopted-rows';
import {
  deletedPlacesOf,
  ENTERED,
  hasRecords,
  hasUnsentRecords,
  unsentDeletions,
} from './deleted-objects';
import {noteMerged} from './left-stock';
import {MovedRecords} from './moved-records';
import {withoutKnownPayouts} from './payout-expenses';
import {noteBought} from './received-prices';
import {applyRows, ClashError, recountStock} from './remote-rows';
import {RestoredStock} from './restored-stock';
import {RivalVersions} from './rival-versions';
import {EDITED_IN_PLACE, reviveDeletedWith, Settlement, waitingState} from './settlement';
import type {FindPulled} from './synced-stock';
import {isAlike} from './synced-stock';
import {laterTwins, retireTwins, takeInTwin} from './twins';
import type {Known} from './versions';
import {knownOf, leaveOutbox, newerRecords, setVersions} from './versions';

/** Pulled records of one entity. */
export interface Slice {
  entity: Entity;
  records: readonly RemoteRecord[];
}

/** In the order of applying: a row that goes makes room for the one that replaces it. */
export function slicesOf(records: readonly RemoteRecord[]): Slice[] {
  const sorted = [...records].sort((a, b) => Number(b.deleted) - Number(a.deleted));
  return ENTITY_ORDER.map(entity => ({
    entity,
    records: sorted.filter(record => record.entity === entity),
  })).filter(slice => slice.records.length > 0);
}

export function findIn(pulled: readonly RemoteRecord[]): FindPulled {
  return (entity, ids) =>
    pulled.filter(record => record.entity === entity && ids.includes(record.id));
}

/** An object counts as restored until the end, and its stock as not yet counted. */
export const LAST_ADOPTED: readonly Entity[] = ['material_stock', 'objects'];

/** A record that is newer than what the phone knows, beside the phone's own row. */
interface Arrival extends Known {
  record: RemoteRecord;
  /** When the phone's row was last changed; null when it has none. */
  changedAt: string | null;
  isDeletedHere: boolean;
  /** Those that the record belongs to. */
  objects: unknown[];
}

/** Both phones have heard the same: that a customer has accepted his bill, or what the desk has set. */
function isSameEdit(db: Database, record: RemoteRecord): boolean {
  if (record.deleted || !EDITED_IN_PLACE.includes(record.entity)) return false;
  const local = waitingState(db, record);
  return local !== null && isAlike(local, record);
}

/** The phone has the row, but never heard the server confirm it: it came from a restored copy. */
const isRestored = ({version, changedAt}: Arrival) => version === 0 && changedAt !== null;

/**
 * Decides what one pull does to the books. All slices go through `survey`, then all through `apply`,
 * those of stock through `count`, then all through `adopt`, and `finish` ends it. A restored row wins
 * over its record and only takes the revision, unless the copy of its object is behind the server.
 */
export class Intake {
  private readonly restoredObjects = new Set<unknown>();
  private readonly behind = new Set<unknown>();
  /** The restored objects that the server holds alive. */
  private readonly liveObjects = new Set<unknown>();
  /** Null once the survey is over. */
  private moved: MovedRecords | null = new MovedRecords();
  private readonly stock: RestoredStock;
  private deletedHere: ReadonlySet<string> | null = null;

  private readonly rivals: RivalVersions;
  /** Settles each slice before it is applied, so that nothing in it clashes. */
  private readonly settlement: Settlement | null;

  /** Unless it `settles`, it refuses what was changed on both sides. */
  constructor(
    private readonly deps: ServiceDeps,
    settles: boolean,
    pulled: FindPulled,
  ) {
    this.stock = new RestoredStock(deps, pulled);
    this.rivals = new RivalVersions(deps);
    this.settlement = settles ? new Settlement(deps, this.rivals) : null;
  }

  /** Without a restored object nothing can be behind. */
  needsSurveyOf(entity: Entity): boolean {
    return entity === 'objects' || this.restoredObjects.size > this.behind.size;
  }

  survey(db: Database, slice: Slice): void {
    if (!this.needsSurveyOf(slice.entity)) return;
    for (const arrival of arrivals(db, slice)) {
      const {record, changedAt, objects} = arrival;
      if (slice.entity === 'objects' && isRestored(arrival)) {
        this.restoredObjects.add(record.id);
        if (!record.deleted) this.liveObjects.add(record.id);
        if (wasFoundBehind(db, record.id)) this.behind.add(record.id);
      } else if (changedAt === null && !record.deleted) {
        for (const id of objects) if (this.restoredObjects.has(id)) this.behind.add(id);
      }
      if (ENTERED.includes(slice.entity)) this.noteMove(arrival);
    }
  }

  private noteMove({record, changedAt, objects}: Arrival): void {
    for (const id of objects.filter(id => id !== null)) {
      if (changedAt === null) this.moved?.noteNew(record, id);
      if (record.deleted && this.restoredObjects.has(id)) this.moved?.noteDeleted(record, id);
    }
  }

  /** An object that a record has left is behind too, or the record would count on both. */
  private endSurvey(): void {
    for (const id of this.moved?.objectsLeft(this.liveObjects) ?? []) this.behind.add(id);
    this.moved = null;
  }

  /** The records that `apply` would write; refuses when one of them has changed here too. */
  toApply(db: Database, slice: Slice): RemoteRecord[] {
    const found = arrivals(db, withoutKnownPayouts(db, slice));
    return this.winners(db, found).map(({record}) => record);
  }

  apply(tx: Database, {entity, records: pulled}: Slice): void {
    const counted = new Set(this.toCount(tx, {entity, records: pulled}));
    const uncounted = pulled.filter(record => !counted.has(record));
    const slice = withoutKnownPayouts(tx, {entity, records: uncounted});
    this.settlement?.settle(tx, slice);
    if (entity === 'purchase_items') {
      const bought = pulled.map(({data}) => data.material_id as string);
      noteBought(tx, bought, this.deps);
    }
    const found = arrivals(tx, slice);
    const restored = found.filter(isRestored).map(({record}) => record);
    this.rivals.noteRestored(tx, entity, restored);
    const winners = this.winners(tx, found);
    this.stock.note(tx, entity, restored);
    if (entity === 'objects') this.markBehind(tx, slice);
    if (winners.length === 0) return;
    const arrived = winners.map(({record}) => record);
    const later = laterTwins(tx, entity, arrived);
    const records = arrived.map(record =>
      later.has(record) ? {...record, deleted: true} : record,
    );
    const twins = retireTwins(tx, entity, records, {settles: this.settlement !== null});
    noteMerged(tx, entity, records);
    const write = () => withoutCapture(tx, () => applyRows(tx, entity, records));
    if (this.restoredObjects.size > 0) this.stock.follow(tx, entity, records, write);
    else write();
    leaveOutbox(
      tx,
      winners.filter(({waits}) => waits).map(({record}) => record),
    );
    // A restored object stays at the version 0 until `adopt`, so that a repeat still knows it for one.
    setVersions(
      tx,
      records.filter(({id}) => entity !== 'objects' || !this.restoredObjects.has(id)),
    );
    for (const twin of twins) takeInTwin(tx, twin);
    if (entity === 'objects') for (const winner of winners) this.revive(tx, winner);
    if (entity === 'material_stock') {
      recountStock(
        tx,
        records.map(({data}) => data.material_id as string),
      );
    }
  }

  /** An object that a restored copy held as deleted comes back with its price list and reports. */
  private revive(tx: Database, arrival: Arrival): void {
    const {record, changedAt, isDeletedHere} = arrival;
    if (!isRestored(arrival) || !isDeletedHere || record.deleted) return;
    reviveDeletedWith(tx, {...record, updated_at: changedAt!});
    openForTeamTx(tx, record.id, this.deps);
  }

  /** With the version 0, for the repeat of a pull that is cut short: its new rows are new no more. */
  private markBehind(tx: Database, {entity, records}: Slice): void {
    const behind = records.filter(({id}) => this.behind.has(id));
    setVersions(
      tx,
      behind.map(({id}) => ({entity, id, revision: 0})),
    );
  }

  /** Before anything is adopted: what the server holds of the records must be known. */
  count(tx: Database, slice: Slice): void {
    this.stock.count(tx, this.toCount(tx, slice));
  }

  /** Stock that the server and the copy have both moved on, each by its own records. */
  private toCount(db: Database, {entity, records}: Slice): RemoteRecord[] {
    if (entity !== 'material_stock' || this.behind.size === 0) return [];
    const known = knownOf(db, records);
    return records.filter(
      ({data}, i) => known[i]!.version === 0 && this.behind.has(data.object_id),
    );
  }

  /** In the order of `LAST_ADOPTED`. */
  adopt(tx: Database, {entity, records}: Slice): void {
    const taken = newerRecords(tx, records).filter(record => !this.isOpen(record));
    setVersions(tx, taken);
    captureAdopted(tx, entity, taken, this.deps);
    dropSame(tx, entity, taken);
  }

  /** Until `finish`. */
  isOpen(record: RemoteRecord): boolean {
    return this.rivals.isOpen(record) || (this.settlement?.isPostponed(record) ?? false);
  }

  /** After the last slice has been adopted. */
  finish(tx: Database): void {
    this.settlement?.finish(tx);
    this.rivals.settle(tx);
  }

  private winners(db: Database, found: readonly Arrival[]): Arrival[] {
    this.endSurvey();
    return found.filter(arrival => {
      const {record} = arrival;
      if (this.isOpen(record)) return false;
      if (isRestored(arrival)) return this.overrules(db, arrival);
      if (!this.settlement) this.assertNoClash(db, arrival);
      return true;
    });
  }

  private assertNoClash(db: Database, {record, waits, version, changedAt}: Arrival): void {
    const {entity, id, deleted} = record;
    // A start over leaves no row, and the server may have heard of it though its answer was lost.
    if (deleted && changedAt === null) return;
    if (waits && !isSameEdit(db, record)) throw new ClashError(record);
    if (entity === 'objects' && deleted && version > 0 && hasUnsentRecords(db, id)) {
      throw new ClashError(record);
    }
    this.deletedHere ??= unsentDeletions(db);
    const [place] = deletedPlacesOf(this.deletedHere, record);
    if (place) throw new ClashError({entity: 'objects', id: place});
  }

  private overrules(db: Database, arrival: Arrival): boolean {
    const {record, changedAt, isDeletedHere, objects} = arrival;
    const lead = Date.parse(record.updated_at) - Date.parse(changedAt!);
    // Rows of the copy may need a card that was deleted since.
    if (DICTIONARIES.includes(record.entity)) {
      return this.behind.size > 0 && !record.deleted && lead > 0;
    }
    if (!objects.some(id => this.behind.has(id))) return false;
    // What was entered on the object since would vanish with it.
    if (record.entity === 'objects' && record.deleted) {
      if (hasRecords(db, record.id, record.updated_at)) return false;
    }
    // What went for a new version never comes back, though a merge may have touched it since.
    if (isReplacedByEdits(record.entity) && record.deleted !== isDeletedHere) return record.deleted;
    // Some deletions leave the time of the row as it was.
    return record.deleted && !isDeletedHere ? lead >= 0 : lead > 0;
  }
}

const isReplacedByEdits = (entity: Entity) =>
  entity !== 'material_stock' && !EDITED_IN_PLACE.includes(entity);

function arrivals(db: Database, {entity, records}: Slice): Arrival[] {
  const parent = PARENTS[entity];
  const ids = JSON.stringify(records.map(({id, data}) => [id, parent && data[parent.link]]));
  const objectOfParent = parent
    ? sql`(SELECT object_id FROM ${sql.identifier(parent.entity)} WHERE id = ids.value ->> 1)`
    : sql`NULL`;
  const local = db.values<[string | null, number, string | null]>(sql`
    SELECT here.updated_at, here.deleted_at IS NOT NULL, ${objectOfParent}
    FROM json_each(${ids}) ids
    LEFT JOIN ${sql.identifier(entity)} here ON here.id = ids.value ->> 0
    ORDER BY ids.key`);
  return knownOf(db, records)
    .map(({version, waits}, i): Arrival => {
      const record = records[i]!;
      const [changedAt, isDeletedHere, object] = local[i]!;
      const objects = parent ? [object] : objectsOf(record);
      return {version, waits, record, changedAt, isDeletedHere: isDeletedHere === 1, objects};
    })
    .filter(({record, version}) => record.revision > version);
}

function objectsOf({entity, id, data}: RemoteRecord): unknown[] {
  if (DICTIONARIES.includes(entity)) return [];
  if (entity === 'stock_moves') return [data.from_object_id, data.to_object_id];
  return [entity === 'objects' ? id : data.object_id];
}

function wasFoundBehind(db: Database, objectId: string): boolean {
  return db.all(sql.raw(`SELECT 1 WHERE ${hasVersion('objects', literal(objectId))}`)).length > 0;
}
