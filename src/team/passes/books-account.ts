import type {Database} from '#/db/database';
import {readTeamState} from '#/sync/capture/state';
import {accountName} from './account-names';
import {signedInTeamAccount} from './identity-watch';

/** Whose account holds the books of this phone. */
interface BooksAccount {
  /** `none`: whoever signs in gets them; `others`: neither side of the signed-in account's sync gets anything. */
  is: 'none' | 'signed in' | 'signed out' | 'others';
  /** The number or address of that account, as far as the phone knows: another device may have changed it. */
  name: string | null;
}

export function booksAccount(db: Database): BooksAccount {
  const {account, space} = readTeamState(db);
  if (account === null && space === null) return {is: 'none', name: null};
  const signedIn = signedInTeamAccount(db);
  const name = accountName(db, account);
  if (signedIn === null) return {is: 'signed out', name};
  if (signedIn === account) return {is: 'signed in', name};
  // One number has one account: the first has another by now, or is deleted.
  return {is: 'others', name: name === accountName(db, signedIn) ? null : name};
}

/** What to say to whoever has signed in beside the books of another account; null in every other case. */
export function othersBooks(db: Database) {
  const {is, name} = booksAccount(db);
  if (is !== 'others') return null;
  const present = accountName(db, signedInTeamAccount(db));
  const hasMoved = present !== null && present === accountName(db, readTeamState(db).account);
  const theirs = name ? `аккаунта ${name}` : 'другого аккаунта';
  const mine = present ? `в ${present}` : 'в другой';
  const whose = hasMoved
    ? `из прежнего аккаунта ${present}, а сейчас с этим входом уже другой аккаунт`
    : `из ${theirs}, а вы вошли ${mine}`;
  const wayBack = hasMoved
    ? 'Сменили номер на другом устройстве - выйдите и войдите новым.'
    : `Вошли не туда - выйдите и войдите ${name ? `в ${name}` : 'в прежний аккаунт'}, а если номер там сменили - новым номером.`;
  return {
    standing: `Записи на этом телефоне - ${whose}. Пока это так, новое остаётся только на телефоне, а записи нынешнего аккаунта сюда не приходят.`,
    advice: `${wayBack} Нужен нынешний - перенесите записи в него.`,
    question:
      'Записи с телефона попадут в нынешний аккаунт, а его записи придут сюда. В прежнем останется то, что в нём уже есть. Бригады с их отчётами остаются в прежнем: рассчитайтесь с ними и пригласите заново.',
  };
}
