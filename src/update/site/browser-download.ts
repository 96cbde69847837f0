import type {AppVersion} from '#/content/app-version';
import {openLink} from '#/platform/links';
import {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';
import {FOREIGN_ADDRESS, isTrustedUpdateUrl} from './origin';

/** A browser downloads out of sight, and each further press would start one more copy. */
const GUARD_MS = 60_000;

let startedAt = 0;

/** Leaves the download to the browser; never fails. */
export async function openDownload({url, latest, code}: AppVersion): Promise<void> {
  if (!isTrustedUpdateUrl(url)) return appAlert('Обновление', `${FOREIGN_ADDRESS} - не открываю.`);
  if (Date.now() - startedAt < GUARD_MS) {
    return appAlert(
      'Загрузка уже идёт',
      'Смотрите шторку уведомлений: когда файл скачается, нажмите на него и «Установить». Данные сохранятся.',
    );
  }
  startedAt = Date.now();
  try {
    await openLink(url);
    appAlert(
      'Загрузка началась',
      `Сборка ${latest} (${code}) качается в браузере (~80 МБ). Нажимать ещё раз не нужно: когда скачается - откройте файл из шторки и «Установить».`,
    );
  } catch (error) {
    startedAt = 0;
    showError(error);
  }
}
