import {openURL} from 'expo-linking';
import {checkOpenable, LinkError} from './link-address';

/** Opens a web page, or a new mail for a "mailto:" address. */
export async function openLink(address: string): Promise<void> {
  checkOpenable(address);
  try {
    await openURL(address);
  } catch (cause) {
    throw new LinkError('На телефоне нет приложения, которое откроет эту ссылку.', {cause});
  }
}

/** For an address in another app's own scheme, and never for one from outside: nothing is checked. */
export async function openAppLink(address: string): Promise<void> {
  await openURL(address);
}
