import {openLink} from '#/platform/links';
import {showError} from '#/ui/errors/show-error';

/** Leads out of the app: to a web page, or to a letter. */
export function openPage(address: string): void {
  void openLink(address).catch(showError);
}
