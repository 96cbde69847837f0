import {appAlert} from './app-alert';

/** Goes on at once, or after a question where something speaks against it. */
export function askDespite(
  title: string,
  doubts: readonly string[],
  proceed: {text: string; onPress: () => void},
  advice?: string,
): void {
  if (doubts.length === 0) {
    proceed.onPress();
    return;
  }
  const message = advice ? [...doubts, advice] : doubts;
  appAlert(title, message.join('\n\n'), [
    {text: 'Вернуться', style: 'cancel'},
    {...proceed, style: 'destructive'},
  ]);
}
