import {and, asc, isNotNull, isNull, sql} from 'drizzle-orm';
import {z} from 'zod';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {immediately, inBulk} from '#/db/immediately';
import {objects} from '#/db/schema/ledger';
import {teamDirty, teamFiles, teamPending, teamQuarantine, teamVersions} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import type {Pause} from '#/domain/waiting/pause';
import {giveWay} from '#/domain/waiting/pause';
import {DEFAULT_SPACE_NAME} from '#/ledger/crews/owner-name';
import {RecordId} from '#/server/formats/team-records';
import {DICTIONARIES} from '#/sync/capture/entity-order';
import {touchObjectRows} from '#/sync/capture/opening';
import type {TeamState} from '#/sync/capture/state';
import {readTeamState, writeTeamState} from '#/sync/capture/state';
import {hasVersion, ofObject, quote, touchRows} from '#/sync/capture/statements';
import {armCapture} from '#/sync/capture/triggers';
import {forgetIncoming} from './incoming';
import {NO_FAILURE} from './store';

export interface SpacesApi {
  spaces(): Promise<readonly {id: string}[]>;
  createSpace(id: string, name: string): Promise<{id: string}>;
}

const AccountId = z.int().min(1);

/** The books stay with their first account, also while their space is being rebuilt. */
function requireOwner(state: TeamState, account: number): void {
  if (state.account !== account && (state.account !== null || state.space !== null)) {
    throw new DomainError('Общий учёт на этом телефоне принадлежит другому аккаунту');
  }
}

/** The id is stored before the server hears of it, so that a repeat makes no second space. */
export function claimTeamSpace(db: Database, account: number, newId: () => string): string {
  AccountId.parse(account);
  return immediately(db, tx => {
    const state = readTeamState(tx);
    requireOwner(state, account);
    if (state.space !== null) return state.space;
    const space = RecordId.parse(newId());
    writeTeamState(tx, {space, account, space_confirmed: 0});
    forgetIncoming(db);
    return space;
  });
}

/** The one space of the account, known to be on the server. */
export async function ensureTeamSpace(
  db: Database,
  api: SpacesApi,
  account: number,
  newId: () => string,
): Promise<string> {
  const working = claimTeamSpace(db, account, newId);
  if (readTeamState(db).space_confirmed) return working;
  const space = await findOrCreate(api, working);
  immediately(db, tx => {
    const state = readTeamState(tx);
    if (state.space !== working || state.account !== account) {
      throw new DomainError('Общий учёт изменился во время создания');
    }
    writeTeamState(tx, {space, space_confirmed: 1});
  });
  return space;
}

async function findOrCreate(api: SpacesApi, working: string): Promise<string> {
  const ids = (await api.spaces()).map(({id}) => id);
  if (ids.includes(working)) return working;
  if (ids.length > 1) {
    throw new DomainError('На сервере несколько общих учётов аккаунта. Нужна сверка.');
  }
  if (ids[0]) return ids[0];
  const created = await api.createSpace(working, DEFAULT_SPACE_NAME);
  if (created.id !== working) throw new DomainError('Сервер создал другой общий учёт');
  return working;
}

/** Forgets all about the space but its account, which marks the rebuild until a new one is claimed. */
export function resetLostSpace(db: Database): void {
  inBulk(db, tx => {
    // The new space won't get deleted objects: nothing may name them, and one that is back is opened anew.
    tx.update(objects)
      .set({shared_at: null})
      .where(and(isNotNull(objects.shared_at), isNotNull(objects.deleted_at)))
      .run();
    for (const table of [teamVersions, teamDirty, teamPending, teamFiles, teamQuarantine]) {
      tx.run(sql`DELETE FROM ${table}`);
    }
    writeTeamState(tx, {space: null, space_confirmed: 0, cursor: 0, conflict: null, ...NO_FAILURE});
  });
}

/** For a space that went with its account: the next one to sign in gets the books as a first one would. */
export function releaseSpace(db: Database): void {
  inBulk(db, tx => {
    tx.update(objects).set({shared_at: null}).where(isNotNull(objects.shared_at)).run();
    resetLostSpace(tx);
    writeTeamState(tx, {account: null});
  });
}

/** Captures every shared row again, and gives the number of objects. */
export async function rescanTeam(db: Database, pause: Pause = giveWay): Promise<number> {
  immediately(db, armCapture);
  const shared = db
    .select({id: objects.id})
    .from(objects)
    .where(and(isNotNull(objects.shared_at), isNull(objects.deleted_at)))
    .orderBy(asc(objects.created_at), storageOrder(objects))
    .all();
  for (const {id} of shared) {
    inBulk(db, tx => {
      tx.run(sql.raw(touchRows('objects', ofObject('objects', 'objects', id))));
      touchObjectRows(tx, id);
    });
    await pause();
  }
  immediately(db, tx => {
    for (const entity of DICTIONARIES) {
      tx.run(sql.raw(touchRows(entity, hasVersion(entity, `${quote(entity)}.id`))));
    }
  });
  return shared.length;
}
