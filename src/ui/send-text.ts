import {shareText} from '#/platform/share';
import {appAlert} from '#/ui/dialogs';
import {showError} from '#/ui/errors';

export function sendText(text: string): void {
  shareText(text)
    .then(way => {
      if (way === 'copied') appAlert('Текст скопирован', 'Вставьте его в сообщение.');
    })
    .catch(showError);
}
