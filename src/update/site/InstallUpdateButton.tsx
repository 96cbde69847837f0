/*
 * Draws the button that downloads and installs the site's package and shows the progress on
 * itself. useDownload follows whichever download is running, and a failure ends in a dialog that
 * offers the browser instead.
 */
import {useEffect, useState} from 'react';
import type {AppVersion} from '#/content/app-version';
import {messageOf} from '#/domain';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {installingLabel} from '#/update/offers';
import {downloadAndInstall, isDownloading, subscribeProgress} from './app-packages';
import {openDownload} from './browser-download';

type InstallUpdateButtonProps = {info: AppVersion; title?: string};

export function InstallUpdateButton({info, title = 'Обновить'}: InstallUpdateButtonProps) {
  const download = useDownload();
  const [pressed, run] = useBusy();
  // Either is enough: a download begun by another button disables this one too.
  const busy = pressed || download !== null;
  return (
    <Button
      icon="download"
      title={busy ? installingLabel(download?.fraction ?? null) : title}
      disabled={busy}
      onPress={() => run(() => downloadAndInstall(info).catch(error => offerBrowser(info, error)))}
    />
  );
}

type Download = {fraction: number | null} | null;

/**
 * Only that something runs is known here, not how far, so the label has no percentage until the
 * next report.
 */
const currentDownload = (): Download => (isDownloading() ? {fraction: null} : null);

/** Whichever button has started it. */
function useDownload(): Download {
  const [download, setDownload] = useState(currentDownload);
  useEffect(() => {
    // Asks again instead of setting null: when one build's download ends, another's may still run.
    const reload = () => setDownload(currentDownload());
    // A download may have begun or ended between the render and this effect.
    reload();
    return subscribeProgress(fraction => setDownload({fraction}), reload);
  }, []);
  return download;
}

function offerBrowser(info: AppVersion, error: unknown): void {
  const reason = messageOf(error);
  appAlert('Не получилось обновить', `${reason}\n\nМожно скачать через браузер.`, [
    {text: 'Отмена', style: 'cancel'},
    {text: 'Через браузер', onPress: () => void openDownload(info)},
  ]);
}
