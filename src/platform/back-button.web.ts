import {holdBack} from './page-history.web';

/** While it is listened to, the browser's Back does this and goes no further. */
export function onBackButton(act: () => void): () => void {
  return holdBack(() => act());
}
