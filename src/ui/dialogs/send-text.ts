/*
 * Passes a text to the platform's share function and opens a dialog where it was copied or
 * refused; other outcomes end silently, and a rejected promise goes to `onFailure`.
 */
import {shareText} from '#/platform/share';
import {showError} from '#/ui/errors/show-error';
import {appAlert} from './app-alert';

export function sendText(text: string, onFailure = showError): void {
  shareText(text)
    .then(way => {
      if (way === 'copied') appAlert('Текст скопирован', 'Вставьте его в сообщение.');
      if (way === 'refused') showText(text);
    })
    .catch(onFailure);
}

function showText(text: string): void {
  appAlert('Скопируйте текст', text, [
    {text: 'Закрыть', style: 'cancel'},
    {text: 'Скопировать', onPress: () => sendText(text)},
  ]);
}
