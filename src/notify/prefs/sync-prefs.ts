/*
 * Exchanges the notification choices with the server, one call at a time, and reports the result
 * together with the view to show. The pending patch goes out, the answer replaces the stored
 * preferences, and the choices that were sent leave the patch. Errors become a status and a text
 * for the user.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {messageOf} from '#/domain';
import {SerialChain} from '#/domain/waiting/serial-chain';
import type {NotifyApi} from '#/server/client/notify-api';
import {KeloError} from '#/server/errors';
import {PROFILE_TITLE} from '#/server/identity/account-texts';
import {isEmptyPatch, withoutSent} from './patch';
import {loadView, ownerOf, readPending, writeOwned, writePending} from './stored-prefs';
import type {PrefsView} from './view';

export const OFFLINE_TEXT =
  'Нет связи с сервером - показаны последние сохранённые настройки. Изменения сохранятся, когда появится сеть.';

export type SyncOutcome = {status: 'ok'} | {status: 'offline' | 'error'; message: string};

/**
 * Shared by all calls in the module; a chain for each call would order nothing.
 */
const syncs = new SerialChain();

/**
 * Sends the unsent choices, or only asks when there are none. Calls run one after another, or an
 * older choice could reach the server after a newer one. A failure is the outcome, and isn't thrown.
 */
export function syncPrefs(
  db: Database,
  api: NotifyApi,
  deps: ServiceDeps,
): Promise<SyncOutcome & {view: PrefsView}> {
  return syncs.run(async () => {
    const outcome = await exchange(db, api, deps).catch(failure);
    // Read after the exchange, so the view also shows choices made while the request was out.
    return {...outcome, view: loadView(db)};
  });
}

async function exchange(db: Database, api: NotifyApi, deps: ServiceDeps): Promise<SyncOutcome> {
  // Noted before the request, because the user may change accounts while it is out; the answer
  // then belongs to somebody else.
  const owner = ownerOf(db);
  const sent = readPending(db);
  // Reads the patch again instead of clearing it, or choices made during the request would be
  // lost.
  const dropSent = (tx: Database) => writePending(tx, withoutSent(readPending(tx), sent), deps);
  try {
    const prefs = await (isEmptyPatch(sent) ? api.prefs() : api.savePrefs(sent));
    // One transaction, so that the sent choices don't leave the patch without the server's new
    // values being stored.
    db.transaction(tx => {
      if (ownerOf(tx) !== owner) return;
      writeOwned(tx, prefs, deps);
      dropSent(tx);
    });
    return {status: 'ok'};
  } catch (error) {
    // The server would refuse them every time, and every later choice with them.
    if (error instanceof KeloError && error.status === 422 && ownerOf(db) === owner) dropSent(db);
    throw error;
  }
}

function failure(error: unknown): SyncOutcome {
  const status = error instanceof KeloError && error.retryable ? 'offline' : 'error';
  return {status, message: prefsErrorText(error)};
}

export function prefsErrorText(error: unknown): string {
  // Comes before the status, since an answer that can't be read says nothing useful by its code.
  if (!(error instanceof KeloError) || error.kind === 'invalid_output') {
    return 'Не удалось прочитать ответ сервера. Попробуйте позже.';
  }
  if (error.retryable) return OFFLINE_TEXT;
  switch (error.status) {
    case 401:
      return `Сервер не узнал телефон. Откройте «Ещё → ${PROFILE_TITLE}» и попробуйте снова.`;
    case 422:
      return 'Сервер не принял настройки - похоже, приложение устарело. Обновите его в «О приложении».';
    default:
      return `Сервер не сохранил настройки: ${messageOf(error)}`;
  }
}
