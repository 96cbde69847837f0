/*
 * Keeps the accounts, the data ids tied to them and the link from a device to its account. An
 * account is found by phone or email, and `signIn` makes one when the address is new, then ties
 * the device and the data to it. The routes here need a device or an account already known to the
 * call; proving an address is left to the callers of `signIn`.
 */
import {randomInt} from 'node:crypto';
import {z} from 'zod';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {randomDigits} from '../frame/secrets';
import type {Store} from '../frame/store';

export const DataIdSchema = z.string().regex(/^[0-9a-f]{32}$/);

export type AddressKind = 'phone' | 'email';

interface Account {
  phone: string | null;
  email: string | null;
  support_id: string;
}

export const accounts: Family = {
  tables: `
    CREATE TABLE accounts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      phone TEXT UNIQUE,
      email TEXT UNIQUE,
      support_id TEXT NOT NULL UNIQUE
    );
    CREATE TABLE account_data (
      account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
      data_id TEXT NOT NULL,
      PRIMARY KEY (account_id, data_id)
    );`,
  routes: [
    route('POST /auth/claim-data', {
      access: 'account',
      json: z.object({data_id: DataIdSchema}),
      answer({store, accountId}, {data_id}) {
        tieData(store, accountId, data_id);
        return {account: accountView(store, accountId)};
      },
    }),
    route('POST /auth/logout', {
      access: 'device',
      answer({store, deviceId}) {
        // Unties this device alone: the account, its data and its other devices stay as they are.
        store.run('UPDATE devices SET account_id = NULL WHERE id = ?', deviceId);
      },
    }),
  ],
};

/**
 * In SQL a comparison with NULL matches no row, so a null id gives null, just as an unknown one
 * does.
 */
export function accountView(store: Store, accountId: number | null): Account | null {
  const sql = 'SELECT phone, email, support_id FROM accounts WHERE id = ?';
  return store.get<Account>(sql, accountId) ?? null;
}

export function ownerOf(store: Store, kind: AddressKind, address: string): number | undefined {
  // A column name can't be a bound parameter, so `kind` goes into the text of the query, limited
  // by its type to two names. The address is bound.
  return store.get<{id: number}>(`SELECT id FROM accounts WHERE ${kind} = ?`, address)?.id;
}

/** For an address that the caller has proved to be theirs: finds or makes its account. */
export function signIn(
  {store, deviceId}: Call<'device'>,
  kind: AddressKind,
  address: string,
  dataId: string,
): Account | null {
  // A new account gets one address, and the other column stays NULL. UNIQUE allows many NULLs in
  // SQLite, so accounts without an email don't collide.
  const accountId =
    ownerOf(store, kind, address) ??
    store.insert(
      `INSERT INTO accounts (${kind}, support_id) VALUES (?, ?)`,
      address,
      freeSupportId(store),
    );
  store.run('UPDATE devices SET account_id = ? WHERE id = ?', accountId, deviceId);
  tieData(store, accountId, dataId);
  return accountView(store, accountId);
}

function tieData(store: Store, accountId: number, dataId: string): void {
  // Tying the same pair again does nothing. The key covers both columns, so one data id may belong
  // to several accounts.
  store.run('INSERT OR IGNORE INTO account_data VALUES (?, ?)', accountId, dataId);
}

/** Its letters look the same in Russian, since it is read out to support. */
function freeSupportId(store: Store): string {
  // The bound of `randomInt` is exclusive and has to match the number of letters, which is ten.
  const letter = () => 'ABCEHKMPTX'.charAt(randomInt(10));
  // Draws again until an id is free; the UNIQUE column would refuse a repeated one.
  for (;;) {
    const id = `${letter()}${letter()} ${randomDigits(3)}-${randomDigits(3)}`;
    if (!store.get('SELECT 1 FROM accounts WHERE support_id = ?', id)) return id;
  }
}
