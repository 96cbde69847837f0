import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {currentAccount} from '#/server/identity/account-store';
import {readTeamState} from '#/sync/capture/state';
import {signedInTeamAccount} from '#/team/passes/identity-watch';
import {IN_ACCOUNT} from './scope';

const LATER_STANDS =
  'что изменили или удалили на объектах после неё, таким и останется. Склад и общие деньги будут как в копии: внесённое позже внесите снова. Удалённую запись возвращает корзина: «Ещё → Данные и копии → Корзина».';

/** What a copy can't undo, as the account tells the books of it again; empty while nobody is signed in. */
export function accountAfterCopy(db: Database): string {
  return signedInTeamAccount(db) === null
    ? ''
    : ` Вы вошли в аккаунт: записи копии попадут и в него, а ${LATER_STANDS}`;
}

/** Nothing tells which device has made the copy. */
export const othersWarehouse = (db: Database): string =>
  hasOtherDevice(db)
    ? ' Если она с другого вашего устройства, которое ещё в работе, его склад окажется на обоих.'
    : '';

/**
 * What was done since the copy lies only in the account, and nobody has signed in. What waits in such
 * books may be booked long since, and who books it again has it twice.
 */
export function isBehindAccount(db: Database): boolean {
  return (
    getSetting(db, IN_ACCOUNT) === '1' && currentAccount(db) === null && readTeamState(db).restored
  );
}

/** For whoever can't sign in any more, or doesn't want to. */
export function goOnWithoutAccount(db: Database, deps: ServiceDeps): void {
  setSetting(db, IN_ACCOUNT, '', deps);
}
