import type {Database} from '#/db/database';
import {signedInTeamAccount} from '#/team/passes/identity-watch';

const LATER_STANDS =
  'что изменили или удалили после неё, таким и останется. Удалённую запись возвращает корзина: «Ещё → Данные и копии → Корзина».';

/** What a copy can't undo, as the account tells the books of it again; empty while nobody is signed in. */
export function accountAfterCopy(db: Database): string {
  return signedInTeamAccount(db) === null
    ? ''
    : ` Вы вошли в аккаунт: записи копии попадут и в него, а ${LATER_STANDS}`;
}
