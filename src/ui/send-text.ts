/*
 * Shares a text, and tells the user to paste it if it was copied instead.
 */
import {shareText} from '#/platform/share';
import {appAlert} from './dialogs';
import {showError} from './errors';

export function sendText(text: string): void {
  shareText(text)
    .then(way => {
      if (way === 'copied') appAlert('Текст скопирован', 'Вставьте его в сообщение.');
    })
    .catch(showError);
}
