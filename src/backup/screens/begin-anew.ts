import {router} from 'expo-router';
import {appAlert} from '#/ui/dialogs/app-alert';
import {copiesOffer} from './copies-offer';

/** After the books were replaced: no screen of the old ones stays for Back to find. */
export function beginAnew(route: '/' | '/onboarding', message: string): void {
  if (router.canDismiss()) router.dismissAll();
  router.replace(route);
  // Books that came back are worth copies again; emptied ones are not yet.
  const offer = route === '/' ? copiesOffer() : null;
  if (!offer) return appAlert('Готово', message);
  appAlert('Готово', `${message}\n\n${offer.text}`, [
    {text: 'Понятно', style: 'cancel'},
    offer.button,
  ]);
}
