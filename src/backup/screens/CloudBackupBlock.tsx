/*
 * Turns the copy on the server on and off, sends one on demand and shows how the last one went.
 * The stored state is read in one query, and the first view that fits it wins: a key still to be
 * saved, a former key to type in, the offer to switch on, or the settings. Switching on passes
 * through the consent dialog, and the first sending starts once the key is confirmed as saved or
 * the former key is accepted.
 */
import {useState} from 'react';
import {
  acceptConsent,
  cloudEnabled,
  disableCloud,
  enableCloud,
  keySaved,
  keyToSave,
  needsReconsent,
  runCloudBackup,
} from '#/backup/cloud/cloud-backup';
import {hadKey, isWifiOnly} from '#/backup/cloud/cloud-settings';
import {CLOUD_CONSENT_TEXT} from '#/backup/cloud/consent';
import {lastCopy} from '#/backup/due';
import {appDb, seedDeps} from '#/db/app-db';
import {setSetting} from '#/db/settings';
import {formatMoment} from '#/domain';
import {CONSENT_URL, LEGAL_PUBLISHED, PRIVACY_URL} from '#/domain/maker';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {openPage} from '#/ui/navigation/open-page';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {FormerKey} from './FormerKey';
import {KeyCard} from './KeyCard';
import {MissingFiles} from './MissingFiles';

/**
 * Read in one go, so that the choice of view rests on values taken together. The spread of
 * lastCopy brings in the fields that the settings show: at, missing and error.
 */
function readCloud() {
  return {
    enabled: cloudEnabled(),
    hadKey: hadKey(appDb),
    keyToSave: keyToSave(),
    reconsent: needsReconsent(),
    ...lastCopy(appDb, 'cloud'),
    wifiOnly: isWifiOnly(appDb),
  };
}

export function CloudBackupBlock() {
  const {appAlert} = useWorkspaceActions();
  const [cloud] = useDbQuery(readCloud);
  const [busy, run] = useBusy();
  const [label, setLabel] = useState<string | null>(null);
  // Set only by consent on a phone that had a key. It is not stored, so a block mounted anew
  // starts from the offer and asks for consent again.
  const [asksKey, setAsksKey] = useState(false);

  // Only the last button calls give; the other two leave the copy settings as they are. The link
  // to the whole document appears only when LEGAL_PUBLISHED is set.
  const askConsent = (title: string, give: () => void) =>
    appAlert(title, CLOUD_CONSENT_TEXT, [
      ...(LEGAL_PUBLISHED
        ? [{text: 'Документ целиком', onPress: () => openPage(CONSENT_URL)}]
        : []),
      {text: 'Не сейчас', style: 'cancel'},
      {text: 'Даю согласие', onPress: () => void attempt(give)},
    ]);
  // Where a key was used before, consent enables nothing yet: it opens FormerKey, which leaves the
  // choice between that key and a new one. Otherwise consent calls enableCloud directly.
  const askToEnable = () =>
    askConsent('Хранить копию на сервере?', cloud.hadKey ? () => setAsksKey(true) : enableCloud);
  const askAgain = () => askConsent('Обновились условия копии на сервере', acceptConsent);

  const sendNow = () =>
    run(async () => {
      setLabel('Готовлю копию…');
      try {
        // Progress goes into the button title: with done 3 and total 10 it reads «Отправляю 3 из
        // 10…».
        const result = await runCloudBackup(true, (done, total) =>
          setLabel(`Отправляю ${done} из ${total}…`),
        );
        // This result is an answer and not an error, so nothing is thrown, and the user gets the
        // same dialog as from «Посмотреть и принять».
        if (result === 'reconsent') askAgain();
      } finally {
        // Cleared after a failure too, or the button would go on showing the progress of a sending
        // that has ended.
        setLabel(null);
      }
    });
  // Goes through the same run as the sending, so one busy flag turns off both buttons whichever of
  // the two is at work.
  const askToDisable = () =>
    askBeforeLoss(
      'Выключить копию на сервере?',
      'Все копии этого ключа будут удалены с сервера. Копия в папку на телефоне продолжит работать.',
      'Выключить и удалить',
      () => run(disableCloud),
    );

  // Comes before every other view: until the key is confirmed as saved, the user gets neither the
  // settings nor the button that sends.
  if (cloud.keyToSave) {
    const sendFirst = () => {
      // The sending depends on keySaved having gone through, so a failure there starts no copy.
      if (attempt(keySaved)) sendNow();
    };
    return <KeyCard keyText={cloud.keyToSave} onDone={sendFirst} />;
  }
  // Stands before the check of enabled: copies can still be off while the key is being asked for,
  // and the offer would then take the place of the field.
  if (cloud.hadKey && asksKey) {
    return <FormerKey onContinued={sendNow} />;
  }
  if (!cloud.enabled) return <CloudOffer onEnable={askToEnable} />;
  return (
    <>
      <Title>Копия на сервере</Title>
      {cloud.reconsent && (
        <>
          <Body danger>
            Обновились условия копии на сервере - пока вы их не примете, копии не отправляются.
          </Body>
          <Button title="Посмотреть и принять" onPress={askAgain} />
        </>
      )}
      <Muted>
        {cloud.at
          ? `Последняя копия на сервере: ${formatMoment(cloud.at)}`
          : 'Копии на сервере ещё нет.'}
      </Muted>
      <MissingFiles count={cloud.missing} />
      {cloud.error && <Body danger>{`Последняя копия на сервер не удалась: ${cloud.error}`}</Body>}
      <Toggle
        label="Только по Wi-Fi"
        hint={
          cloud.wifiOnly ? 'По мобильной сети не отправляется' : 'Отправляется и по мобильной сети'
        }
        value={cloud.wifiOnly}
        onChange={on =>
          attempt(() => setSetting(appDb, 'cloud_backup_wifi_only', on ? '1' : '0', seedDeps))
        }
      />
      <Button
        title={label ?? 'Отправить копию сейчас'}
        kind="secondary"
        disabled={busy}
        onPress={sendNow}
      />
      <Button
        title="Выключить и удалить с сервера"
        kind="danger"
        disabled={busy}
        onPress={askToDisable}
      />
    </>
  );
}

function CloudOffer({onEnable}: {onEnable: () => void}) {
  return (
    <>
      <Title>Копия на сервере</Title>
      <Muted>
        Потеряете телефон - локальные копии пропадут вместе с ним. Копия на сервере шифруется на
        телефоне, прочитать её можете только вы.
      </Muted>
      <Button title="Включить копию на сервере" kind="secondary" onPress={onEnable} />
      {LEGAL_PUBLISHED && (
        <Button
          title="Политика обработки данных"
          kind="secondary"
          onPress={() => openPage(PRIVACY_URL)}
        />
      )}
    </>
  );
}
