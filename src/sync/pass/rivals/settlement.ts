import {sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {DELETED_WITH, deletedWith} from '#/ledger/trash/object-tables';
import type {Entity, RemoteRecord, WireRecord} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {literal, touchRows} from '#/sync/capture/statements';
import type {Arrival} from '#/sync/pass/pull/arrivals';
import {arrivals, isRestored} from '#/sync/pass/pull/arrivals';
import {applyRows} from '#/sync/pass/pull/remote-rows';
import type {Slice} from '#/sync/pass/pull/slices';
import {leaveOutbox, newerRecords, setVersions} from '#/sync/pass/versions';
import {
  deletedPlacesOf,
  hasUnsentRecords,
  unsentDeletions,
  wentWithObject,
} from './deleted-objects';
import {keptRecord} from './field-changes';
import type {Change} from './later-change';
import {isLater, waitingState} from './later-change';
import {isHeldFromHere} from './rival-links';
import type {RivalVersions} from './rival-versions';
import {laterTwins} from './twins';

/** What is corrected of these on one device outlasts their deletion on another: nothing that was entered is lost. */
const OUTLASTING: readonly Entity[] = [
  'work_types',
  'materials',
  'consumption_norms',
  'object_works',
  'reports',
];

/**
 * Ends what an ordinary pull stops at: records that were changed both here and on the server. Of each
 * the later change wins, and a correction stands before a deletion. After it the slice clashes no more.
 */
export class Settlement {
  /** The server's deletions of rows that stay nevertheless, by id: what went with those stays, too. */
  private readonly lostDeletions = new Map<unknown, RemoteRecord>();
  /** What others have deleted, by id. */
  private readonly deletions = new Map<string, RemoteRecord>();
  /** When others have deleted which objects. */
  private readonly goneObjects = new Map<string, string>();
  /** The lines of bills that others have written, by id. */
  private readonly billLines = new Map<string, RemoteRecord>();
  /** The objects that were deleted here, and that others have gone on with. */
  private readonly comingBack = new Set<string>();
  /** Originals of rival versions, by their ids. */
  private readonly postponed = new Map<string, RemoteRecord>();

  constructor(private readonly rivals: RivalVersions) {}

  /** Before the first slice is settled. */
  survey(db: Database, {entity, records}: Slice): void {
    for (const record of records) {
      if (record.deleted) {
        this.deletions.set(record.id, record);
        if (entity === 'objects') this.goneObjects.set(record.id, record.updated_at);
      } else if (entity === 'report_lines') this.billLines.set(record.id, record);
    }
    const deleted = unsentDeletions(db);
    if (deleted.size === 0) return;
    for (const arrival of arrivals(db, {entity, records})) {
      for (const id of deletedPlacesOf(deleted, arrival)) this.comingBack.add(id);
    }
  }

  /** Right before the slice is applied, in the same transaction. */
  settle(tx: Database, {entity, records}: Slice): void {
    const newer = newerRecords(tx, records);
    for (const record of laterTwins(tx, entity, newer)) refuse(tx, record);
    const left = newerRecords(tx, newer);
    // The user may have deleted one meanwhile.
    this.survey(tx, {entity, records: left});
    for (const id of this.comingBack) withdrawDeletion(tx, id);
    this.comingBack.clear();
    const undone = undoneDeletions(tx);
    for (const arrival of arrivals(tx, {entity, records: left})) {
      const {record, waits, here} = arrival;
      if (isRestored(arrival) || !here) continue;
      if (!here.deleted && this.isOverruled(tx, record)) {
        this.keep(tx, arrival, here);
      } else if (!waits) continue;
      else if (this.rivals.note(record, here, {mayJoin: true})) {
        this.postponed.set(record.id, record);
      } else if (!undone.has(here.updated_at) && this.staysHere(tx, arrival, here)) {
        this.keep(tx, arrival, here);
      } else this.giveUp(tx, arrival, here);
    }
  }

  /** Until the end it takes no revision, so that the repeat of a pull that is cut short finds it. */
  isPostponed({id}: RemoteRecord): boolean {
    return this.postponed.has(id) || this.lostDeletions.has(id);
  }

  /** Right before the rival versions are settled, in the same transaction. */
  finish(tx: Database): void {
    for (const record of this.postponed.values()) {
      const local = waitingState(tx, record);
      if (!local || !isLater(local, record)) {
        leaveOutbox(tx, [record]);
        withoutCapture(tx, () => applyRows(tx, record.entity, [record]));
      }
      setVersions(tx, [record]);
    }
    this.postponed.clear();
    setVersions(tx, [...this.lostDeletions.values()]);
    this.lostDeletions.clear();
  }

  /** Whether one side has corrected what the other has deleted by itself, and not with its object. */
  isOutlasting(db: Database, {record, here, isHeard}: Arrival): boolean {
    return (
      OUTLASTING.includes(record.entity) &&
      here !== null &&
      here.deleted !== record.deleted &&
      !isHeard &&
      !wentWithObject(db, record, here, this.goneObjects)
    );
  }

  private staysHere(tx: Database, arrival: Arrival, here: Change): boolean {
    const {record} = arrival;
    if (this.isOutlasting(tx, arrival)) return record.deleted;
    if (record.entity !== 'reports') return isLater(here, record);
    const lines = [...this.billLines.values()].filter(({data}) => data.report_id === record.id);
    return isHeldFromHere(tx, record, lines) ?? isLater(here, record);
  }

  /** The phone's state stays, and goes to the server. */
  private keep(tx: Database, {record, waits}: Arrival, {deleted}: Change): void {
    if (!record.deleted || deleted) return setVersions(tx, [record]);
    const {entity, id} = record;
    this.lostDeletions.set(id, record);
    // A bill stands with the lines that it has here.
    const kept = entity === 'reports' ? null : keptRecord(tx, record, {waits});
    if (kept) withoutCapture(tx, () => applyRows(tx, entity, [kept]));
    if (kept || !waits) touch(tx, record);
  }

  /** The server's state is to come, as if the record had not been changed here. */
  private giveUp(tx: Database, arrival: Arrival, {deleted, updated_at}: Change): void {
    const {record} = arrival;
    if (!deleted || record.deleted) return;
    const local = this.isOutlasting(tx, arrival) && waitingState(tx, record);
    if (local) reviveNamed(tx, local);
    reviveDeletedWith(tx, {...record, updated_at});
  }

  /** Whether others had deleted the record by itself when the object went. */
  private goesBefore({updated_at}: RemoteRecord, local: WireRecord): boolean {
    const deletion = this.deletions.get(local.id);
    if (!deletion || deletion.updated_at === updated_at) return false;
    return !isLater(local, deletion);
  }

  /** A deletion that can't stand: it went with one that has lost, or would take new records along. */
  private isOverruled(tx: Database, record: RemoteRecord): boolean {
    if (!record.deleted) return false;
    if (record.entity === 'objects') {
      return hasUnsentRecords(tx, record.id, local => this.goesBefore(record, local));
    }
    const links = Object.values(DELETED_WITH).flat();
    const isPart = links.some(
      ([entity, link]) =>
        entity === record.entity &&
        this.lostDeletions.get(record.data[link])?.updated_at === record.updated_at,
    );
    return isPart || this.isStillNamed(tx, record);
  }

  /**
   * A price or a norm that went with the card was corrected here, and says nothing without it. What a merge has deleted
   * names the card that was kept.
   */
  private isStillNamed(tx: Database, {entity, id, updated_at}: RemoteRecord): boolean {
    return deletedWith(entity).some(([tie, link]) => {
      const waiting = tx.values<[string]>(sql`
        SELECT record_id FROM _team_dirty
        WHERE entity = ${tie} AND json_valid(body) AND body -> 'data' ->> ${link} = ${id}`);
      const records = waiting.flatMap(([one]) => this.deletions.get(one) ?? []);
      const along = records.filter(
        record => record.updated_at === updated_at && record.data[link] === id,
      );
      return arrivals(tx, {entity: tie as Entity, records: along}).some(arrival =>
        this.isOutlasting(tx, arrival),
      );
    });
  }
}

const idIs = (id: string) => `id = ${literal(id)}`;

/** Captures the row as it is. */
function touch(tx: Database, {entity, id}: RemoteRecord): void {
  tx.run(sql.raw(touchRows(entity, idIs(id))));
}

/** The record becomes a deleted one, here and on the server. */
export function refuse(tx: Database, record: RemoteRecord): void {
  if (!record.deleted) {
    withoutCapture(tx, () => applyRows(tx, record.entity, [{...record, deleted: true}]));
  }
  setVersions(tx, [record]);
  touch(tx, record);
}

/** The cards with which a price or a norm went here that another device has corrected. */
function reviveNamed(tx: Database, {entity, data, updated_at}: WireRecord): void {
  for (const card of ['work_types', 'materials'] as const) {
    for (const [tie, link] of DELETED_WITH[card]) {
      if (tie !== entity) continue;
      const id = data[link] as string;
      const back = tx.values(sql`
        UPDATE ${sql.identifier(card)} SET deleted_at = NULL
        WHERE id = ${id} AND deleted_at = ${updated_at} RETURNING id`);
      if (back.length > 0) reviveDeletedWith(tx, {entity: card, id, updated_at});
    }
  }
}

/** Of an object that the server still has. */
export function withdrawDeletion(tx: Database, id: string): void {
  const local = waitingState(tx, {entity: 'objects', id});
  if (!local?.deleted) return;
  changeRow(tx, objects, id, {deleted_at: null});
  reviveDeletedWith(tx, local);
}

/**
 * When this device deleted the objects that are back by now. Whatever still bears that time was not changed
 * then: the server's state of it holds.
 */
function undoneDeletions(tx: Database): ReadonlySet<string> {
  const times = tx.values<[string]>(sql`
    SELECT trash.created_at FROM trash JOIN objects ON objects.id = trash.record_id
    WHERE trash.kind = 'object' AND objects.deleted_at IS NULL`);
  return new Set(times.flat());
}

export function reviveDeletedWith(
  tx: Database,
  {entity, id, updated_at}: Pick<WireRecord, 'entity' | 'id' | 'updated_at'>,
): void {
  for (const [part, link] of deletedWith(entity)) {
    // A line that was set anew meanwhile keeps its place.
    tx.run(sql`
      UPDATE OR IGNORE ${sql.identifier(part)} SET deleted_at = NULL
      WHERE ${sql.identifier(link)} = ${id} AND deleted_at = ${updated_at}`);
  }
  if (entity !== 'objects') return;
  // Only a start over deletes the lines of the bills, too.
  tx.run(sql`
    UPDATE report_lines SET deleted_at = NULL
    WHERE report_id IN (SELECT id FROM reports WHERE object_id = ${id}) AND deleted_at = ${updated_at}`);
}
