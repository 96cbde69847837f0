import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {objects} from '#/db/schema/ledger';
import {reportLines} from '#/db/schema/records';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {literal, touchRows} from '#/sync/capture/statements';
import {deletedPlacesOf, hasUnsentRecords, unsentDeletions} from './deleted-objects';
import {hasPulled} from './incoming';
import type {Slice} from './intake';
import {addStock, stockMovedBy, undone} from './moved-stock';
import {applyRows, markDeleted} from './remote-rows';
import type {RivalVersions} from './rival-versions';
import {settleStock} from './settled-stock';
import {heldAtSync} from './synced-stock';
import {laterTwins} from './twins';
import type {RecordName} from './versions';
import {knownOf, leaveOutbox, newerRecords, setVersions} from './versions';

/** An edit puts a new record in the place of any other: what changes in that one is only its deletion. */
export const EDITED_IN_PLACE: readonly Entity[] = [
  'work_types',
  'materials',
  'objects',
  'consumption_norms',
  'object_works',
  'reports',
  'material_uses',
  'buy_items',
];

/** What is deleted together with a row, and the column that names it. */
const DELETED_WITH: Partial<Record<Entity, [Entity, string][]>> = {
  work_types: [
    ['consumption_norms', 'work_type_id'],
    ['object_works', 'work_type_id'],
  ],
  materials: [['consumption_norms', 'material_id']],
  objects: [
    ['object_works', 'object_id'],
    ['reports', 'object_id'],
  ],
};

/**
 * Ends what an ordinary pull stops at: records that were changed both here and on the server. Of each
 * the later change wins, and stock keeps what both sides have added. After it the slice clashes no more.
 */
export class Settlement {
  /** When the server deleted the rows that stay nevertheless, by their ids. */
  private readonly lostDeletions = new Map<unknown, string>();
  /** Originals of rival versions, by their ids: until the versions are settled, a repeat must find them. */
  private readonly postponed = new Map<string, RemoteRecord>();

  constructor(
    private readonly deps: ServiceDeps,
    private readonly rivals: RivalVersions,
  ) {}

  /** Right before the slice is applied, in the same transaction. */
  settle(tx: Database, {entity, records}: Slice): void {
    const newer = newerRecords(tx, records);
    if (newer.length === 0) return;
    if (entity === 'material_stock') return settleStock(tx, newer, this.deps);
    for (const record of laterTwins(tx, entity, newer)) this.refuse(tx, record);
    const left = newerRecords(tx, newer);
    const deleted = unsentDeletions(tx);
    for (const id of left.flatMap(record => deletedPlacesOf(deleted, record))) reviveObject(tx, id);
    const known = knownOf(tx, left);
    for (const [i, record] of left.entries()) {
      const {version, waits} = known[i]!;
      const local = waits ? waitingState(tx, record) : null;
      if (local && version > 0 && this.rivals.note(record, local)) {
        this.postponed.set(record.id, record);
      } else if (version > 0 && this.isOverruled(tx, record, local)) this.keep(tx, record, local);
      else if (entity === 'report_lines' && isRewrittenHere(tx, record)) this.refuse(tx, record);
      else if (local && version === 0 && isTakenBack(tx, record, local)) {
        this.takeBack(tx, record, local);
      } else if (local && version === 0) this.countOnce(tx, record);
      else if (local && isLater(local, record)) this.keep(tx, record, local);
      else if (waits) this.giveUp(tx, record, local);
    }
  }

  isPostponed({id}: RemoteRecord): boolean {
    return this.postponed.has(id);
  }

  /** Right before the rival versions are settled, in the same transaction. */
  finish(tx: Database): void {
    for (const record of this.postponed.values()) {
      const local = waitingState(tx, record);
      if (local && isLater(local, record)) {
        this.keep(tx, record, local);
      } else {
        this.giveUp(tx, record, local);
        withoutCapture(tx, () => applyRows(tx, record.entity, [record]));
        setVersions(tx, [record]);
      }
    }
    this.postponed.clear();
  }

  /** The phone's state stays, and goes to the server. */
  private keep(tx: Database, record: RemoteRecord, local: WireRecord | null): void {
    if (record.deleted && !local?.deleted) this.lostDeletions.set(record.id, record.updated_at);
    const before = local && stateBefore(tx, record, local);
    setVersions(tx, [record]);
    if (!local) return touch(tx, record);
    // The server has counted its own change already.
    const changes = [...stockMovedBy(tx, before), ...undone(stockMovedBy(tx, record))];
    addStock(
      tx,
      changes.filter(change => change.object_id),
      this.deps,
    );
  }

  /** The server's state is to come, as if the record had not been changed here. */
  private giveUp(tx: Database, record: RemoteRecord, local: WireRecord | null): void {
    leaveOutbox(tx, [record]);
    if (!local) return;
    const changes = [
      ...stockMovedBy(tx, stateBefore(tx, record, local)),
      ...undone(stockMovedBy(tx, local)),
    ];
    const isGone = record.deleted && local.deleted;
    // The warehouse is this phone's own, and a deletion that stands has moved it rightly.
    addStock(
      tx,
      changes.filter(change => change.object_id || !isGone),
      this.deps,
    );
    if (record.entity === 'reports') dropOwnLines(tx, record);
    if (local.deleted && !record.deleted) reviveDeletedWith(tx, local);
  }

  /** Made under one id on both phones, as from a crew's request: each has counted it. */
  private countOnce(tx: Database, record: RemoteRecord): void {
    this.rivals.noteCommon(record);
    const changes = stockMovedBy(tx, record).filter(change => change.object_id);
    const objects = changes.map(change => ({entity: 'objects', id: change.object_id!}));
    // A restored object's stock is counted apart.
    if (objects.length === 0 || knownOf(tx, objects).some(({version}) => version === 0)) return;
    setVersions(tx, [record]);
    addStock(tx, undone(changes), this.deps);
  }

  /** Made under one id on both phones, it is gone on the other. */
  private takeBack(tx: Database, record: RemoteRecord, local: WireRecord): void {
    leaveOutbox(tx, [record]);
    addStock(tx, undone(stockMovedBy(tx, local)), this.deps);
    withoutCapture(tx, () => markDeleted(tx, record.entity, [record]));
    setVersions(tx, [record]);
  }

  /** The record becomes a deleted one, here and on the server. */
  private refuse(tx: Database, record: RemoteRecord): void {
    if (!record.deleted) {
      withoutCapture(tx, () => applyRows(tx, record.entity, [{...record, deleted: true}]));
    }
    setVersions(tx, [record]);
    touch(tx, record);
  }

  /** A deletion that can't stand: it went with one that has lost, or would take new records along. */
  private isOverruled(tx: Database, record: RemoteRecord, local: WireRecord | null): boolean {
    if (!record.deleted || local) return false;
    if (record.entity === 'objects') return hasUnsentRecords(tx, record.id);
    const links = Object.values(DELETED_WITH).flat();
    return links.some(
      ([entity, link]) =>
        entity === record.entity && this.lostDeletions.get(record.data[link]) === record.updated_at,
    );
  }
}

const idIs = (id: string) => `id = ${literal(id)}`;

/** Captures the row as it is. */
function touch(tx: Database, {entity, id}: RemoteRecord): void {
  tx.run(sql.raw(touchRows(entity, idIs(id))));
}

/** Null when it is damaged. */
export function waitingState(tx: Database, {entity, id}: RecordName): WireRecord | null {
  const [row] = tx.values<[string]>(sql`
    SELECT body FROM _team_dirty
    WHERE entity = ${entity} AND record_id = ${id} AND json_valid(body)`);
  return row ? (JSON.parse(row[0]) as WireRecord) : null;
}

/** The server's change stands when both are equally late: it is there already. */
function isLater(local: WireRecord, record: RemoteRecord): boolean {
  if (local.deleted !== record.deleted && !EDITED_IN_PLACE.includes(record.entity)) {
    return local.deleted;
  }
  return Date.parse(local.updated_at) > Date.parse(record.updated_at);
}

/** As both sides knew the record, as far as its stock goes: of a deleted one its data tell. */
function stateBefore(tx: Database, record: RemoteRecord, local: WireRecord): WireRecord {
  const changed = local.deleted || !record.deleted ? local : record;
  const held = record.entity === 'writeoffs' ? heldAtSync(tx, record.id) : undefined;
  const shares = held && {object_own_qty: held.own_qty, customer_qty: held.customer_qty};
  return {...changed, data: {...changed.data, ...shares}, deleted: false};
}

/** What a restored copy holds was made before the deletion, too, but is to come back. */
function isTakenBack(tx: Database, record: RemoteRecord, local: WireRecord): boolean {
  return record.deleted && !local.deleted && !isLater(local, record) && hasPulled(tx);
}

/** A report's lines are replaced as a whole: those of the version that has lost go with it. */
function isRewrittenHere(tx: Database, {data}: RemoteRecord): boolean {
  return knownOf(tx, [{entity: 'reports', id: data.report_id as string}])[0]!.waits;
}

function dropOwnLines(tx: Database, {id, deleted}: RemoteRecord): void {
  const lines = tx
    .select({id: reportLines.id, deleted_at: reportLines.deleted_at})
    .from(reportLines)
    .where(eq(reportLines.report_id, id))
    .all()
    .map(line => ({...line, entity: 'report_lines' as const}));
  const known = knownOf(tx, lines);
  for (const [i, line] of lines.entries()) {
    const {version, waits} = known[i]!;
    if (!waits) continue;
    const isOne = eq(reportLines.id, line.id);
    if (version === 0) {
      const deleted_at = line.deleted_at ?? sql`${reportLines.updated_at}`;
      withoutCapture(tx, () => tx.update(reportLines).set({deleted_at}).where(isOne).run());
      leaveOutbox(tx, [line]);
    } else if (line.deleted_at && !deleted) {
      tx.update(reportLines).set({deleted_at: null}).where(isOne).run();
    }
  }
}

export function reviveObject(tx: Database, id: string): void {
  const local = waitingState(tx, {entity: 'objects', id});
  if (!local?.deleted) return;
  tx.update(objects).set({deleted_at: null}).where(eq(objects.id, id)).run();
  reviveDeletedWith(tx, local);
}

export function reviveDeletedWith(
  tx: Database,
  {entity, id, updated_at}: Pick<WireRecord, 'entity' | 'id' | 'updated_at'>,
): void {
  for (const [part, link] of DELETED_WITH[entity] ?? []) {
    // A line that was set anew meanwhile keeps its place.
    tx.run(sql`
      UPDATE OR IGNORE ${sql.identifier(part)} SET deleted_at = NULL
      WHERE ${sql.identifier(link)} = ${id} AND deleted_at = ${updated_at}`);
  }
}
