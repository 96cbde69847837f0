import {router} from 'expo-router';
import {showOwnWrites} from '#/db/noted-tables';
import {appAlert} from '#/ui/dialogs/app-alert';
import {describeError} from './error-texts';

export function showError(error: unknown): void {
  const {title, message, asksConsent, unexpected} = describeError(error);
  if (unexpected) console.error(error);
  if (asksConsent) {
    appAlert(title, message, [
      {text: 'Не сейчас', style: 'cancel'},
      {text: 'Посмотреть', onPress: () => router.push('/ai-consent')},
    ]);
  } else {
    appAlert(title, message);
  }
}

/**
 * Runs a ledger call from a button: a refusal becomes a dialog and the form keeps what was typed.
 * The open screens show at once what it has written.
 * Synchronous only: work that `action` starts and does not finish is the caller's to catch.
 */
export function attempt(action: () => void): boolean {
  try {
    action();
  } catch (error) {
    showError(error);
    return false;
  }
  showOwnWrites();
  return true;
}
