/*
 * A button that runs updateViaRuStore and turns its result into what the user sees. While the run
 * lasts it is disabled and its label follows the download fraction. A 'store' result opens the
 * app's page in RuStore, and a dialog with manual steps takes over if the link fails.
 */
import {useState} from 'react';
import {RUSTORE_APP_URL} from '#/domain/maker';
import {openLink} from '#/platform/links';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {storeUpdatingLabel} from '#/update/offers';
import {ruStoreApi} from './app-store';
import {updateViaRuStore} from './flow';

/** Never fails. */
export function openRuStoreCard(): Promise<void> {
  return openLink(RUSTORE_APP_URL).catch(() =>
    appAlert(
      'Обновление',
      'Откройте RuStore и обновите Zurade Doda: «Моё» - «Обновления». Данные сохранятся.',
    ),
  );
}

type RuStoreUpdateButtonProps = {title?: string; immediate?: boolean};

export function RuStoreUpdateButton({title = 'Обновить', immediate}: RuStoreUpdateButtonProps) {
  const [busy, run] = useBusy();
  const [fraction, setFraction] = useState<number | null>(null);
  const update = async () => {
    const result = await updateViaRuStore(ruStoreApi, {immediate, onProgress: setFraction});
    // Without this the next press would begin with the last run's fraction in its label.
    setFraction(null);
    if (result === 'store') await openRuStoreCard();
    // 'installing', 'started' and 'cancelled' end without a message.
    if (result === 'none') {
      appAlert('Обновлений нет', 'В RuStore пока нет новой версии. Загляните позже.');
    }
  };
  return (
    <Button
      icon="download"
      title={busy ? storeUpdatingLabel(fraction) : title}
      disabled={busy}
      onPress={() => run(update)}
    />
  );
}
