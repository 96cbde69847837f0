/*
 * Shows how fresh the copies are and, where the platform can pick a folder, lets the user choose
 * one and save there at once. All it shows comes from one database query, which tells copies kept
 * by the user from those on the server. Choosing a folder and saving share one busy state, so
 * neither can start during the other.
 */
import {useState} from 'react';
import {
  areCopiesForgotten,
  BACKUP_STALE_DAYS,
  daysWithoutCopy,
  lastCopy,
  lastDeliveryAt,
} from '#/backup/due';
import {chooseBackupFolder, runAutoBackup} from '#/backup/folder/auto-backup';
import {backupFolderLabel, liesOnPhone} from '#/backup/folder/copy-names';
import {appDb, nowIso} from '#/db/app-db';
import {getSetting} from '#/db/settings';
import {formatMoment} from '#/domain';
import {canPickFolder} from '#/platform/can-pick-folder';
import {askFolderAccess} from '#/platform/user-folder';
import {useBusy} from '#/ui/hooks/useBusy';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Gap} from '#/ui/kit/Card';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {MissingFiles} from './MissingFiles';
import {labelDrawn} from './useLabelledWork';

/**
 * `at` is the last copy that went to the folder or out of the phone by hand, `onServer` the last
 * one in the cloud. With only the latter the block gives no date, but doesn't claim either that
 * there are no copies.
 */
function readCopies() {
  const {error, missing} = lastCopy(appDb, 'local');
  return {
    error,
    missing,
    at: lastDeliveryAt(appDb, ['local', 'phone']),
    onServer: lastDeliveryAt(appDb, ['cloud']),
    areForgotten: areCopiesForgotten(appDb),
    age: daysWithoutCopy(appDb, nowIso()),
    folder: getSetting(appDb, 'backup_dir_uri'),
  };
}

export function AutoBackupBlock({busy}: {busy: boolean}) {
  const [copies] = useDbQuery(readCopies);
  const {at, onServer, areForgotten, age, folder, error, missing} = copies;
  return (
    <>
      {at && <Muted>{`Последняя копия: ${formatMoment(at)}`}</Muted>}
      {!at && !onServer && (
        <Muted>{areForgotten ? 'Новых копий ещё не было.' : 'Копий ещё не было.'}</Muted>
      )}
      {age > BACKUP_STALE_DAYS && (
        <Body danger>{`Копии нет ${age} дн. - сохраните, пока телефон цел.`}</Body>
      )}
      <MissingFiles count={missing} />
      {canPickFolder && <FolderCopies folder={folder} error={error} busy={busy} />}
    </>
  );
}

type FolderCopiesProps = {folder: string | null; error: string | null; busy: boolean};

function FolderCopies({folder, error, busy}: FolderCopiesProps) {
  // `acting` lasts through the folder picker and the access question as well, and locks both
  // buttons; `saving` covers just the copy and changes the title of one.
  const [acting, run] = useBusy();
  const [saving, setSaving] = useState(false);
  const disabled = busy || acting;

  const save = async () => {
    setSaving(true);
    try {
      await labelDrawn();
      await runAutoBackup(true);
    } finally {
      // Also after a failed copy, or the button would go on saying that it saves.
      setSaving(false);
    }
  };
  // A picker that was left without a choice gives something falsy, and no copy is made. A new
  // folder gets its first copy right away.
  const choose = () => run(async () => (await chooseBackupFolder()) && save());
  // The copy waits for the access question; if that fails, `save` isn't reached.
  const saveNow = (chosen: string) => run(() => askFolderAccess(chosen).then(save));

  return (
    <>
      <Gap />
      <Title>Автокопия в папку</Title>
      <Muted>
        {folder
          ? `Папка: ${backupFolderLabel(folder)}. Раз в сутки при открытии приложения, если были изменения; хранятся 7 последних.`
          : 'Выберите папку - например, «Копии» внутри «Загрузок» или на Google Диске. Саму «Загрузки» телефон не отдаёт: создайте в ней новую. Копия будет сохраняться туда сама раз в сутки.'}
      </Muted>
      {folder && liesOnPhone(folder) && (
        <Muted>Эта папка на самом телефоне: потеряется он - пропадут и копии в ней.</Muted>
      )}
      {error ? <Body danger>{`Последняя автокопия не удалась: ${error}`}</Body> : null}
      <Button
        title={folder ? 'Сменить папку' : 'Выбрать папку'}
        kind="secondary"
        disabled={disabled}
        onPress={choose}
      />
      {folder ? (
        <Button
          title={saving ? 'Сохраняю…' : 'Сделать копию сейчас'}
          kind="secondary"
          disabled={disabled}
          onPress={() => saveNow(folder)}
        />
      ) : null}
    </>
  );
}
