import {isNotNull, sql} from 'drizzle-orm';
import {z} from 'zod';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {immediately, inBulk} from '#/db/immediately';
import {objects} from '#/db/schema/ledger';
import {
  teamAnswers,
  teamDirty,
  teamFiles,
  teamPending,
  teamQuarantine,
  teamVersions,
} from '#/db/schema/team';
import {DEFAULT_SPACE_NAME} from '#/ledger/crews/owner-name';
import {RecordId} from '#/server/formats/team-records';
import type {TeamState} from '#/sync/capture/state';
import {readTeamState, withoutCapture, writeTeamState} from '#/sync/capture/state';
import {forgetIncoming} from '#/sync/pass/pull/incoming';
import {NO_FAILURE} from './store';

export interface SpacesApi {
  spaces(): Promise<readonly {id: string}[]>;
  createSpace(id: string, name: string): Promise<{id: string}>;
}

const AccountId = z.int().min(1);

export const ANOTHERS_BOOKS = 'Общий учёт на этом телефоне принадлежит другому аккаунту';

export const ANOTHERS_BOOKS_ADVICE = `${ANOTHERS_BOOKS}. Войдите в тот аккаунт или перенесите записи в нынешний: кнопка на главной.`;

/** The books stay with their first account, also while their space is being rebuilt. */
function requireOwner(state: TeamState, account: number): void {
  if (state.account !== account && (state.account !== null || state.space !== null)) {
    throw new DomainError(ANOTHERS_BOOKS);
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
  const found = await findOrCreate(api, working);
  return immediately(db, tx => {
    const {space, account: owner, space_confirmed} = readTeamState(tx);
    // A pass and a screen ask side by side, and the first answer counts.
    if (owner === account && space !== null && space_confirmed) return space;
    if (space !== working || owner !== account) {
      throw new DomainError('Общий учёт изменился во время создания');
    }
    writeTeamState(tx, {space: found, space_confirmed: 1});
    return found;
  });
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

/**
 * Forgets all about the space but its account. The objects are closed, as in a restored copy, so that
 * whatever is cut short the next pass finds what it still has to open and send.
 */
export function resetLostSpace(db: Database): void {
  inBulk(db, tx => {
    withoutCapture(tx, () => {
      tx.update(objects).set({shared_at: null}).where(isNotNull(objects.shared_at)).run();
    });
    const ofSpace = [teamVersions, teamDirty, teamPending, teamFiles, teamQuarantine, teamAnswers];
    for (const table of ofSpace) {
      tx.run(sql`DELETE FROM ${table}`);
    }
    const unknown = {space: null, space_confirmed: 0, cursor: 0, pulled: 0, conflict: null};
    writeTeamState(tx, {...unknown, ...NO_FAILURE});
  });
}

/**
 * Whether all that is left of the space are the deletions with which a start over has emptied it. Of a
 * pull that was cut short there would be rows, too.
 */
export function isEmptied(db: Database): boolean {
  const {account, cursor} = readTeamState(db);
  if (account === null || cursor > 0 || !hasAny(db, teamVersions)) return false;
  return (
    db.all(sql`
      SELECT 1 FROM _team_versions WHERE (entity, record_id) NOT IN (
        SELECT entity, record_id FROM _team_dirty
        WHERE json_valid(body) AND body ->> '$.deleted') LIMIT 1`).length === 0
  );
}

/** For a space that went with its account: the next one to sign in gets the books as a first one would. */
export function releaseSpace(db: Database): void {
  inBulk(db, tx => {
    resetLostSpace(tx);
    writeTeamState(tx, {account: null});
  });
}
