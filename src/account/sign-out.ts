/*
 * Asks before signing out, then ends the session on the server and forgets the account on the
 * phone.
 */
import {router} from 'expo-router';
import {appDb, seedDeps} from '#/db/app-db';
import {keloClient} from '#/server/clients';
import {rememberAccount} from '#/server/identity/account-store';
import type {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';

async function signOut(): Promise<void> {
  // Goes first: if it fails, the account stays remembered and the error is shown.
  await keloClient().authLogout();
  rememberAccount(appDb, null, seedDeps);
}

/** `onlyHere` tells what the account lacks, and would be lost with the phone. */
export function askToSignOut(ask: typeof appAlert, onlyHere: string): void {
  const toCopies = {text: 'Сначала сохранить копию', onPress: () => router.navigate('/menu/data')};
  // When `onlyHere` is empty, the trailing space is trimmed and the button for saving a copy is
  // left out.
  ask('Выйти из аккаунта?', `Данные на телефоне останутся. ${onlyHere}`.trim(), [
    {text: 'Отмена', style: 'cancel'},
    ...(onlyHere ? [toCopies] : []),
    {
      text: 'Выйти',
      style: 'destructive',
      onPress: () => void signOut().catch(showError),
    },
  ]);
}
