/*
 * Draws the version details, the developer card and a menu from which the user can look for an
 * update. The search goes through the channel the build belongs to and its result is kept in local
 * state. An update found puts an offer with the matching install button into the first card, while
 * an empty result raises an alert with the current version.
 */
import {useState} from 'react';
import {AGE_MARK, HELP_URL, LEGAL_PUBLISHED, OFFER_URL, PRIVACY_URL} from '#/domain/maker';
import {versionLabel} from '#/platform/app-info';
import {buildCode} from '#/platform/build-code';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useBusy} from '#/ui/hooks/useBusy';
import {Card} from '#/ui/kit/Card';
import type {MenuRow} from '#/ui/kit/MenuGroup';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Row} from '#/ui/kit/Row';
import {Title} from '#/ui/kit/Text';
import {openPage} from '#/ui/navigation/open-page';
import {InstallUpdateButton} from '#/update/site/InstallUpdateButton';
import {isRuStoreBuild, ruStoreApi} from '#/update/store/app-store';
import {checkRuStore} from '#/update/store/flow';
import {RuStoreUpdateButton} from '#/update/store/RuStoreUpdateButton';
import {checkNow} from './app-checks';
import {DeveloperCard} from './DeveloperCard';
import {Offer} from './Offer';
import type {FoundUpdate} from './offers';
import {foundInStore, foundOnSite, siteTitle, storeTitle} from './offers';

/**
 * Joined to the menu only when LEGAL_PUBLISHED is set.
 */
const LEGAL_ROWS: readonly MenuRow[] = [
  {icon: 'file-text', title: 'Оферта', onPress: () => openPage(OFFER_URL)},
  {icon: 'file-text', title: 'Политика обработки данных', onPress: () => openPage(PRIVACY_URL)},
];

/**
 * A store build needs two answers, from RuStore and from the app's own check. Both calls are made
 * before foundInStore receives their results, so neither waits for the other here.
 */
function findUpdate(): Promise<FoundUpdate | null> {
  return isRuStoreBuild()
    ? foundInStore(checkRuStore(ruStoreApi), checkNow(), buildCode())
    : foundOnSite(checkNow(), buildCode());
}

export function AppVersionCard() {
  const [found, setFound] = useState<FoundUpdate | null>(null);
  const [checking, run] = useBusy();
  // A null result is stored too, which removes an offer left from an earlier search. If the search
  // rejects, neither step after it runs: the earlier offer stays, and no alert claims that the
  // version is the latest.
  const check = async () => {
    const update = await findUpdate();
    setFound(update);
    if (!update) appAlert('Обновлений нет', `У вас последняя версия: ${versionLabel()}.`);
  };
  return (
    <>
      <Card>
        <Title>Zurade Doda</Title>
        <Row label="Версия" value={versionLabel()} />
        <Row label="Возраст" value={AGE_MARK} />
        {isRuStoreBuild() && <Row label="Источник" value="RuStore" />}
        {found && <Found update={found} />}
      </Card>
      <DeveloperCard />
      <MenuGroup
        rows={[
          {
            icon: 'download',
            title: checking ? 'Проверяю…' : 'Проверить обновление',
            onPress: () => run(check),
          },
          {
            icon: 'circle-help',
            title: 'Все возможности',
            hint: 'справка на сайте',
            onPress: () => openPage(HELP_URL),
          },
          ...(LEGAL_PUBLISHED ? LEGAL_ROWS : []),
        ]}
      />
    </>
  );
}

/**
 * Comparing the channel narrows the type: only a site update carries the info that its install
 * button needs, and a store offer has no notes to show.
 */
function Found({update}: {update: FoundUpdate}) {
  return update.channel === 'site' ? (
    <>
      <Offer title={siteTitle(update.info)} notes={update.info.notes} />
      <InstallUpdateButton info={update.info} />
    </>
  ) : (
    <>
      <Offer title={storeTitle(update.name)} />
      <RuStoreUpdateButton />
    </>
  );
}
