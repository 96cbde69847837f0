/*
 * Gets a copy from a file or from the server, asks whether to replace the books, and replaces
 * them. Fetching is one labelled job, which ends when the question opens; agreeing starts a second
 * one under RESTORING. Between the two the picked copy is held, and confirm sees to it that a
 * refusal or a closed screen discards it.
 */
import {accountAfterCopy, othersWarehouse} from '#/backup/after-copy';
import type {PickedBackup} from '#/backup/archive/open';
import {discardPicked, pickBackup, restoreBackup} from '#/backup/backups';
import {downloadCloudBackup, rememberRestoredKey} from '#/backup/cloud/cloud-backup';
import {appDb} from '#/db/app-db';
import {formatDate, formatMoment, localDay} from '#/domain';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {beginAnew} from './begin-anew';
import {useLabelledWork} from './useLabelledWork';

/**
 * BackupRestoreScreen compares the label with this constant to know when to put up the Cover, so
 * the restoring job has to run under exactly this text.
 */
export const RESTORING = 'Восстанавливаю…';

/** The two ways to a copy, which end in the same question. */
export function useRestore() {
  const {appAlert, isCurrent} = useWorkspaceActions();
  const [label, run] = useLabelledWork();

  const confirm = (picked: PickedBackup, afterRestore = () => {}) => {
    const discard = () => void discardPicked(picked);
    // Picking and downloading can outlast the screen. There is nobody left to ask then, so the
    // copy is dropped.
    if (!isCurrent()) return discard();
    const {created_at, files, missing} = picked.manifest;
    const day = formatDate(localDay(created_at));
    // Put together before the restore, so accountAfterCopy reads the books that are about to be
    // replaced. The question and the closing message share the result.
    const later = ` Внесённого после ${formatMoment(created_at)} в ней нет.${accountAfterCopy(appDb)}`;
    const restore = async () => {
      // If this throws, the key is not remembered and beginAnew reports no success.
      const {rows} = await restoreBackup(picked);
      // The books are the new ones by now, whatever becomes of this step.
      attempt(afterRestore);
      beginAnew('/', `Данные восстановлены из копии от ${day} (записей: ${rows}).${later}`);
    };
    appAlert(
      'Заменить данные копией?',
      `Копия от ${day}, файлов: ${files}${missing ? ` (не хватает: ${missing})` : ''}.${othersWarehouse(appDb)} Все объекты, выработка, склад и деньги на этом телефоне будут заменены данными из копии.${later} Текущие данные сохраню - их можно будет вернуть: «Ещё → Данные и копии».`,
      [
        {text: 'Отмена', style: 'cancel', onPress: discard},
        {text: 'Заменить', style: 'destructive', onPress: () => run(RESTORING, restore)},
      ],
    );
  };

  // Given as the second argument of then, so it sees failures of picking or downloading but not
  // those of confirm. Once the screen has closed they are swallowed, the error that stops the
  // download among them.
  const unlessLeft = (error: unknown) => {
    if (isCurrent()) throw error;
  };

  const fromFile = () =>
    run('Читаю копию…', () => pickBackup().then(picked => picked && confirm(picked), unlessLeft));

  // The key comes back with the copy and is remembered only after a restore that went through, so
  // a cancelled question leaves the stored one alone.
  const fromServer = (typedKey: string) =>
    run('Ищу копию…', relabel =>
      downloadCloudBackup(typedKey, (done, total) => {
        // Ends the download: opened late, it would take the place of a copy picked meanwhile.
        if (!isCurrent()) throw new Error('The screen has closed');
        relabel(`Скачиваю ${done} из ${total}…`);
      }).then(({picked, key}) => confirm(picked, () => rememberRestoredKey(key)), unlessLeft),
    );

  return {label, fromFile, fromServer};
}
