import {router} from 'expo-router';
import {appAlert} from '#/ui/dialogs/app-alert';

/** After the books were replaced: no screen of the old ones stays for Back to find. */
export function beginAnew(route: '/' | '/onboarding', message: string): void {
  if (router.canDismiss()) router.dismissAll();
  router.replace(route);
  appAlert('Готово', message);
}
