import {appDb, seedDeps} from '#/db/app-db';
import {keloClient} from '#/server/clients';
import {rememberAccount} from '#/server/identity/account-store';
import type {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';

async function signOut(): Promise<void> {
  await keloClient().authLogout();
  rememberAccount(appDb, null, seedDeps);
}

export function askToSignOut(ask: typeof appAlert, onDone: () => void): void {
  ask('Выйти из аккаунта?', 'Данные на телефоне останутся.', [
    {text: 'Отмена', style: 'cancel'},
    {
      text: 'Выйти',
      style: 'destructive',
      onPress: () => void signOut().then(onDone, showError),
    },
  ]);
}
