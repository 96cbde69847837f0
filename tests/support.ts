import {onTestFinished} from 'vitest';
import type {Database} from '#/db/database';
import {queryHandle} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {migrateTo} from '#/db/migrate';
import {setCrewInbox} from '#/ledger/crews/inbox';
import {setCrewRecordHooks} from '#/ledger/crews/record-hooks';
import {forgetSuccessors} from '#/ledger/successors';
import {recordDrafting} from '#/team/member/drafts/record-drafts';
import {storedInbox} from '#/team/owner/inbox/waiting';
import {memoryConnection, snapshotOf} from './sqlite';

const snapshots = new Map<number | undefined, Uint8Array>();

/** A fresh database at the current schema; with a number, only the first so many migrations have run. */
export function memoryDb(upTo?: number): Database {
  setCrewRecordHooks(recordDrafting);
  setCrewInbox(storedInbox);
  forgetSuccessors();
  let snapshot = snapshots.get(upTo);
  if (!snapshot) {
    const connection = memoryConnection();
    migrateTo(queryHandle(connection), upTo);
    snapshot = snapshotOf(connection);
    connection.closeSync();
    snapshots.set(upTo, snapshot);
  }
  return openSnapshot(snapshot);
}

/** A database of its own with what `snapshotOf` returned. */
export function openSnapshot(snapshot: Uint8Array): Database {
  const connection = memoryConnection(snapshot);
  try {
    // The next test reuses the memory, which costs far more than the database.
    onTestFinished(() => connection.closeSync());
  } catch {
    // Opened outside a test, for several of them: it lives as long as their file.
  }
  return queryHandle(connection);
}

/** Runs the migrations that are still pending. */
export function migrate(db: Database): void {
  migrateTo(db);
}

/** A clock that stands still until `at` moves it, and valid ids in ascending order. */
export function fixedDeps(iso = '2026-03-10T09:00:00.000Z'): ServiceDeps & {at(iso: string): void} {
  let now = iso;
  let count = 0;
  return {
    now: () => now,
    newId: () => `01900000-0000-7000-8000-${(++count).toString(16).padStart(12, '0')}`,
    at(next) {
      now = next;
    },
  };
}
