/*
 * Sets up the books that the sync tests work on and ties them to a simulated server. The report
 * books are opened first, then a phone is put on the same database, clock and file map, so
 * whatever a test enters through the ledger is what that phone syncs. Further phones join the same
 * server with databases of their own. The patterns tell requests apart by method and path.
 */
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {queryHandle} from '#/db/database';
import type {SqlConnection} from '#/db/sql-connection';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createObject} from '#/ledger/objects/objects';
import {teamSpace} from '#/sync/capture/state';
import {openReportBooks} from '../books/report-books';
import type {Contents} from '../server/phone';
import {JPEG} from '../server/pictures';
import {testStandIn} from '../server/stand-in';
import type {Waiting} from './syncing-phone';
import {syncingPhone} from './syncing-phone';

/**
 * Push and pull share one path and differ only by method, so the method belongs in the pattern.
 */
export const PUSH = /^POST .*\/changes$/;
export const PULL = /^GET .*\/changes$/;
export const UPLOAD = /^PUT .*\/files\//;
export const DOWNLOAD = /^GET .*\/files\//;

export function connectionOf(db: Database): SqlConnection {
  return (db as Database & {$client: SqlConnection}).$client;
}

/** The same file as a new process sees it: nothing is remembered under this handle. */
export function reopened(db: Database): Database {
  return queryHandle(connectionOf(db));
}

export function column<T = string>(db: Database, query: string): T[] {
  // Rows come as arrays and only the first value is kept; `T` is taken on trust.
  return db.values<[T]>(sql.raw(query)).map(([value]) => value);
}

/** A signed-in owner with one object, and the server. */
export async function openSyncingBooks(waiting?: Waiting) {
  const standIn = testStandIn();
  const books = openReportBooks();
  const {db, deps, site} = books;
  const files: Contents['files'] = new Map();
  const phone = await syncingPhone(standIn, {contents: {db, deps, files}, waiting});
  // Looked up at each call, and presumes that these books already have a team space.
  const space = () => teamSpace(db)!;

  return {
    ...books,
    ...phone,
    standIn,
    space,
    onServer: (entity?: string) =>
      standIn.spaceRecords(space()).filter(record => !entity || record.entity === entity),
    photo: (name: string): string => {
      const uri = `file:///photos/${name}.jpg`;
      // The name is appended to the JPEG bytes, so photos of different names also differ in
      // content and in digest.
      files.set(uri, Uint8Array.of(...JPEG, ...new TextEncoder().encode(name)));
      return uri;
    },
    /** The smallest record there is. */
    wish: (name = 'Клеммы', object_id: string | null = site, note: string | null = null) =>
      addBuyItem(db, {name, object_id, who: 'self', note}, deps),
    later: (seconds: number): void => {
      // Counts from the clock's present time, so calls add up: 60 and then 60 is two minutes.
      deps.at(new Date(Date.parse(deps.now()) + seconds * 1000).toISOString());
    },
    /** Of the same account, with an object of its own: without one it would pull nothing. */
    secondPhone: async (waiting?: Waiting) => {
      const second = await syncingPhone(standIn, {waiting});
      createObject(second.db, {name: 'Баня'}, second.deps);
      return second;
    },
  };
}
