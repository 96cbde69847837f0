/*
 * Stores the team spaces and answers the routes that list, create and rename them. The UNIQUE
 * account_id limits an account to one space, so a caller's space is found by account and the id in
 * a path is only compared with it. The space routes answer through spaceView, which leaves the
 * account out.
 */
import {z} from 'zod';
import {DomainError} from '#/db/domain-error';
import {cleanOwnerName, OWNER_NAME_MAX, ownerDisplayName} from '#/ledger/crews/owner-name';
import {AnyUuid} from '#/server/formats/team/values';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';

export interface TeamSpace {
  id: string;
  account_id: number;
  name: string;
  /** That of its latest change. */
  revision: number;
}

export const spaces: Family = {
  tables: `
    CREATE TABLE spaces (
      id TEXT PRIMARY KEY,
      account_id INTEGER NOT NULL UNIQUE REFERENCES accounts ON DELETE CASCADE,
      name TEXT NOT NULL,
      revision INTEGER NOT NULL DEFAULT 0
    );`,
  routes: [
    route('GET /razu/status', {
      access: 'device',
      // A device that isn't signed in gets null for the account.
      answer: ({accountId}) => ({available: true, stage: 'stand-in', account_id: accountId}),
    }),
    route('GET /razu/spaces', {
      access: 'account',
      answer({store, accountId}) {
        const space = spaceOfAccount(store, accountId);
        return {spaces: space ? [spaceView(space)] : []};
      },
    }),
    route('POST /razu/spaces', {
      access: 'account',
      json: z.object({
        id: AnyUuid,
        name: z
          .string()
          .max(OWNER_NAME_MAX)
          .regex(/^\P{Cc}+$/u),
      }),
      answer({store, accountId}, {id, name}) {
        // OR IGNORE passes over a conflict on either key: the id is taken, or the account has a
        // space. Reading the account's space back tells the cases apart. With space A stored, a
        // request for A gives A under its old name, and a request for B finds A and is refused.
        const sql = 'INSERT OR IGNORE INTO spaces (id, account_id, name) VALUES (?, ?, ?)';
        store.run(sql, id, accountId, name);
        const space = spaceOfAccount(store, accountId);
        if (space?.id !== id) throw new Refusal(409, 'Общий учёт уже создан.');
        return spaceView(space);
      },
    }),
    route('PATCH /razu/spaces/:space', {
      access: 'account',
      json: z.object({name: z.string()}),
      answer(call, body) {
        // Ownership is checked before the name, so a foreign space gives 404 even with a bad name.
        const space = {...ownSpace(call, call.params.space), name: ownerName(body.name)};
        call.store.run('UPDATE spaces SET name = ? WHERE id = ?', space.name, space.id);
        return spaceView(space);
      },
    }),
  ],
};

/** The space that a path names. Another account's is refused like one that doesn't exist. */
export function ownSpace({store, accountId}: Call<'account'>, id: string | undefined): TeamSpace {
  const space = spaceOfAccount(store, accountId);
  if (!space || space.id !== id) throw new Refusal(404, 'Общий учёт не найден.');
  return space;
}

/** For an id that a row of the server holds. */
export function spaceWithId(store: Store, id: string): TeamSpace {
  // A missing row here means that the server's own data disagree, so this is a plain error and not
  // a refusal.
  const space = store.get<TeamSpace>('SELECT * FROM spaces WHERE id = ?', id);
  if (!space) throw new Error(`There is no space ${id}.`);
  return space;
}

export function listSpaces(store: Store): TeamSpace[] {
  // The id is text and not the rowid, so the order follows insertion and not the ids.
  return store.all('SELECT * FROM spaces ORDER BY rowid');
}

export function spaceOfAccount(store: Store, accountId: number): TeamSpace | undefined {
  return store.get('SELECT * FROM spaces WHERE account_id = ?', accountId);
}

function ownerName(typed: string): string {
  try {
    return cleanOwnerName(typed);
  } catch (error) {
    // Only the domain's own complaint becomes a 422 with its message; other errors pass through
    // unchanged.
    throw error instanceof DomainError ? new Refusal(422, error.message) : error;
  }
}

function spaceView({id, name, revision}: TeamSpace) {
  return {id, name, revision, owner_name: ownerDisplayName(name)};
}
