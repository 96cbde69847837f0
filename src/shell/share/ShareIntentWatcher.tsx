/*
 * Passes files shared from other apps to the share screen of the current workspace. Each share
 * from watchShares goes through receive, which logs it, notes its id as the one being asked about
 * and sets its files as incoming under the workspace key; then a round of openShareScreen asks the
 * router until the screen has opened. A change of workspace stops both the watching and the asking
 * and starts them anew with the new key.
 */
import {router} from 'expo-router';
import {useEffect} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import type {IncomingFile, IncomingShare} from '#/platform/share-in';
import {watchShares} from '#/platform/share-in';
import type {SharedFile} from '#/recognition/shared-files';
import {setIncoming} from '#/recognition/shared-files';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useWorkspace} from '#/ui/workspace/context';
import {logShare} from './share-log';
import {openShareScreen} from './share-opening';
import {answered, askAbout, wasTaken} from './taken-shares';

const SETTLING_MS = 300;

const log = (text: string) => logShare(appDb, text, seedDeps);

/** Takes in what other apps share into this one and asks the user where it goes. */
export function ShareIntentWatcher() {
  const {key} = useWorkspace();
  useEffect(() => {
    // Cancels the latest round of asking. It starts as a no-op so that the first ask can call it
    // too, and each ask ends the round before it, so two retry loops never run at once.
    let stopAsking = () => {};
    const ask = (delayMs: number) => {
      stopAsking();
      const navigate = () => router.navigate('/share-in');
      stopAsking = openShareScreen(key, {navigate, log, delayMs});
    };
    // Files may already wait for this workspace at mount or after a switch; with none waiting the
    // round ends at its first check.
    ask(0);
    const stopWatching = watchShares({
      wasTaken: id => wasTaken(appDb, id),
      onShare: share => {
        if (receive(share, key)) ask(SETTLING_MS);
      },
      onError: refuse,
    });
    return () => {
      stopWatching();
      stopAsking();
    };
  }, [key]);
  return null;
}

/** Whether there are files for the user to direct. */
function receive(share: IncomingShare, key: string): boolean {
  const files = share.files.map(sharedFile);
  log(`пришло: ${describe(files, share.type)}`);
  // Must come before the empty check: answered stores the id that askAbout has set, and so a share
  // without files counts as taken.
  askAbout(appDb, share.id, seedDeps);
  if (files.length === 0) {
    appAlert(
      'Нечего принять',
      'Приложение принимает файлы: PDF, фото, Excel. Текст и ссылки - нет.',
    );
    answered(appDb, seedDeps);
    return false;
  }
  setIncoming(files, key);
  return true;
}

function refuse(message: string): void {
  log(`ошибка: ${message}`);
  appAlert(
    'Файл не принят',
    `${message}\n\nПопробуйте поделиться ещё раз или загрузите файл из приложения.`,
  );
}

function sharedFile({uri, name, type, size}: IncomingFile): SharedFile {
  // An empty name gets the default as well as a missing one.
  return {uri, name: name || 'файл', mime: type ?? '', size};
}

function describe(files: readonly SharedFile[], type: string | null): string {
  if (files.length === 0) return `без файлов, тип ${type || '?'}`;
  return files.map(({name, mime}) => `${name} (${mime || '?'})`).join(', ');
}
