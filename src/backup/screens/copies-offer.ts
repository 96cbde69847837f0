import {router} from 'expo-router';
import {acceptConsent, cloudEnabled, runCloudBackup} from '#/backup/cloud/cloud-backup';
import {storedKey} from '#/backup/cloud/cloud-settings';
import {ONLY_HERE_IS_LOST} from '#/backup/only-here';
import {appDb} from '#/db/app-db';
import {getSetting} from '#/db/settings';
import {canPickFolder} from '#/platform/can-pick-folder';
import {signedInTeamAccount} from '#/team/passes/identity-watch';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {attempt, showError} from '#/ui/errors/show-error';

interface Offer {
  text: string;
  button: DialogButton;
}

function switchOn(): void {
  if (attempt(acceptConsent)) void runCloudBackup().catch(showError);
}

/** What to say to the user of a phone that makes no copies, and the way to have them. */
export function copiesOffer(): Offer | null {
  if (cloudEnabled()) return null;
  // The copy under the key was sent with his consent: here it goes on.
  if (storedKey(appDb)) {
    return {
      text: 'Копии на сервер с этого телефона выключены. Включить их под тем же ключом и на тех же условиях?',
      button: {text: 'Включить копии', onPress: switchOn},
    };
  }
  if (canPickFolder && getSetting(appDb, 'backup_dir_uri')) return null;
  const lost = signedInTeamAccount(appDb) === null ? 'пропадут записи' : ONLY_HERE_IS_LOST;
  return {
    text: `Копии на этом телефоне выключены: потеряется телефон - ${lost}.`,
    button: {text: 'Включить копии', onPress: () => router.push('/menu/data')},
  };
}
