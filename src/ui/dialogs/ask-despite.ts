import type {DialogButton} from './app-alert';
import {appAlert} from './app-alert';

interface Help {
  advice?: string;
  /** Leads to what speaks against it. */
  way?: DialogButton | null;
}

/** Goes on at once, or after a question where something speaks against it. */
export function askDespite(
  title: string,
  doubts: readonly string[],
  proceed: {text: string; onPress: () => void},
  {advice, way}: Help = {},
): void {
  if (doubts.length === 0) {
    proceed.onPress();
    return;
  }
  const message = advice ? [...doubts, advice] : doubts;
  appAlert(title, message.join('\n\n'), [
    ...(way ? [way] : []),
    {text: 'Вернуться', style: 'cancel'},
    {...proceed, style: 'destructive'},
  ]);
}
