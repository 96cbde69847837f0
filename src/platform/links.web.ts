import {checkOpenable, LinkError} from './link-address';

export function openLink(address: string): Promise<void> {
  return new Promise(resolve => {
    checkOpenable(address);
    // With "noopener" a tab that opened couldn't be told from a blocked one.
    const tab = window.open(address, '_blank');
    if (!tab) throw new LinkError('Браузер не открыл новую вкладку. Разрешите всплывающие окна.');
    tab.opener = null;
    resolve();
  });
}

/** A browser doesn't tell whether an app took the address. */
export function openAppLink(): Promise<void> {
  return Promise.reject(new LinkError('Такую ссылку открыть нельзя.'));
}
