import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import {currentAccount} from '#/server/identity/account-store';

const SETTING = 'account_names';

const Names = z.record(z.string(), z.string()).catch({});

const namesIn = (db: Database) => Names.parse(getJsonSetting(db, SETTING));

/** The number or address with which this account last signed in on this phone. */
export function accountName(db: Database, account: number | null): string | null {
  return namesIn(db)[String(account)] ?? null;
}

/** For the signed-in account: the books may be its own when another one has signed in. */
export function rememberAccountName(db: Database, account: number, deps: ServiceDeps): void {
  const view = currentAccount(db);
  const name = view?.phone ?? view?.email;
  if (!name || name === accountName(db, account)) return;
  setJsonSetting(db, SETTING, {...namesIn(db), [account]: name}, deps);
}
