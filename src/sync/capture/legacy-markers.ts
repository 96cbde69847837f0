/*
 * Finds objects still blocked by a move that an earlier release left unfinished, words a notice
 * about them, and lifts a block where the data allows it. Markers come from two tables, transfers
 * and return marks, and are brought to one shape. Whether one can be released is worked out from
 * the database at each reading and stored nowhere.
 */
import {and, eq, getTableName, inArray, sql} from 'drizzle-orm';
import type {SQLiteTable} from 'drizzle-orm/sqlite-core';
import {z} from 'zod';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {objects} from '#/db/schema/ledger';
import {razuReturnMarks as returns, razuTransferMarkers as transfers} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {storedJson} from '#/db/stored-json';
import {EntityValue} from '#/server/formats/team-records';
import {syncColumn, syncTable} from './fields';

/** An earlier release began to move the object to a crew or back, and never finished. */
export interface LegacyMarker {
  id: string;
  object_id: string;
  phase: string;
  /** Null when the object is not on the phone. */
  name: string | null;
  /**
   * True just for an applied transfer whose object and archived rows are all found on the phone.
   */
  releasable: boolean;
}

export interface LegacyNotice {
  title: string;
  message: string;
  markers: LegacyMarker[];
}

/** The records that a move took along, by table. */
const Archive = z.array(z.tuple([EntityValue, z.array(z.object({id: z.string()}))]));

export function legacyMarkers(db: Database): LegacyMarker[] {
  return [...transferMarkers(db), ...returnMarks(db)];
}

/**
 * Either table may be absent from a database, and selecting from an absent one would throw.
 */
function hasTable(db: Database, table: SQLiteTable): boolean {
  return db.all(sql`SELECT 1 FROM sqlite_master WHERE name = ${getTableName(table)}`).length > 0;
}

/**
 * The left join keeps a marker whose object is gone, with a null name. The archive is looked
 * through last, when phase and name already allow a release, and is left out of the result.
 */
function transferMarkers(db: Database): LegacyMarker[] {
  if (!hasTable(db, transfers)) return [];
  const {id, object_id, phase, archive_json} = transfers;
  return db
    .select({id, object_id, phase, name: objects.name, archive_json})
    .from(transfers)
    .leftJoin(objects, eq(objects.id, object_id))
    .where(inArray(phase, ['active', 'applied', 'rolling_back']))
    .orderBy(storageOrder(transfers))
    .all()
    .map(({archive_json, ...marker}) => ({
      ...marker,
      releasable: marker.phase === 'applied' && marker.name !== null && isHere(db, archive_json),
    }));
}

/**
 * These rows get a phase name of their own, which tells them from transfers, and can't be
 * released.
 */
function returnMarks(db: Database): LegacyMarker[] {
  if (!hasTable(db, returns)) return [];
  return db
    .select({id: returns.id, object_id: returns.object_id, name: objects.name})
    .from(returns)
    .leftJoin(objects, eq(objects.id, returns.object_id))
    .where(eq(returns.phase, 'prepared'))
    .orderBy(storageOrder(returns))
    .all()
    .map(mark => ({...mark, phase: 'return_prepared', releasable: false}));
}

/**
 * An archive of the wrong shape counts as not here, while an empty list passes, as it names
 * nothing that could be missing. The schema admits entity names only, so `syncTable` gets no other
 * name.
 */
function isHere(db: Database, archiveJson: string): boolean {
  const archive = Archive.safeParse(storedJson(archiveJson)).data;
  return !!archive?.every(([entity, records]) =>
    records.every(({id}) => hasAny(db, syncTable(entity), eq(syncColumn(entity, 'id'), id))),
  );
}

export function markerName({name}: LegacyMarker): string {
  return `«${name ?? 'объект'}»`;
}

export function legacyNotice(db: Database): LegacyNotice | null {
  const markers = legacyMarkers(db);
  if (markers.length === 0) return null;
  // A condition that fails leaves `false` in the list, which is filtered out before joining. With
  // markers of both kinds both sentences appear.
  const sentences = [
    `Объекты ${markers.map(markerName).join(', ')} заблокированы старой версией «Бригады».`,
    markers.some(marker => marker.releasable) &&
      'Данные объекта на телефоне целы - блокировку можно снять.',
    markers.some(marker => !marker.releasable) &&
      'Часть данных осталась в старой базе бригады: ничего не удаляйте и напишите в поддержку («Ещё → Написать нам»).',
  ];
  return {
    title: 'Остался незавершённый перенос старой версии бригады',
    message: sentences.filter(Boolean).join(' '),
    markers,
  };
}

/** The object can be edited again. */
export function releaseLegacyMarker(db: Database, markerId: string): void {
  immediately(db, tx => {
    // Read anew inside the transaction, as rows may have gone since the notice was shown. An
    // unknown or already released id ends quietly.
    const marker = legacyMarkers(tx).find(({id}) => id === markerId);
    if (!marker) return;
    if (!marker.releasable) {
      throw new DomainError(
        'Эту блокировку снять нельзя: данные объекта не все на телефоне. Напишите в поддержку.',
      );
    }
    // The row stays, but `rolled_back` is not among the phases that `transferMarkers` selects, so
    // the marker leaves the list.
    tx.update(transfers)
      .set({phase: 'rolled_back'})
      .where(and(eq(transfers.id, markerId), eq(transfers.phase, 'applied')))
      .run();
  });
}
