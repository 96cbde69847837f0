/*
 * Covers the whole app with a demand to update when the stored answer says that the installed
 * build is no longer accepted. The host reads that answer and withholds it while a screen is held;
 * the modal turns what is left into a demand or nothing. Inside the demand, the build's channel
 * decides between the RuStore buttons and the site download. The only other action is a new check,
 * which shares its busy state with the button's title.
 */
import {useSyncExternalStore} from 'react';
import {Modal, ScrollView, StyleSheet, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import type {AppVersion} from '#/content/app-version';
import {appDb, seedDeps} from '#/db/app-db';
import {buildCode} from '#/platform/build-code';
import {DialogHost} from '#/ui/dialogs/DialogHost';
import {isAnyHeld, subscribeHeld} from '#/ui/hooks/held-screens';
import {useBackCloses} from '#/ui/hooks/useBackCloses';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Column} from '#/ui/kit/Column';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import {openDownload} from '#/update/site/browser-download';
import {InstallUpdateButton} from '#/update/site/InstallUpdateButton';
import {appChannel, isRuStoreBuild} from '#/update/store/app-store';
import {openRuStoreCard, RuStoreUpdateButton} from '#/update/store/RuStoreUpdateButton';
import {checkNow} from './app-checks';
import {requiredUpdate} from './check';
import {useStoredAnswer} from './useStoredAnswer';

/**
 * Serves as the visible heading and as the name that a screen reader gives the modal.
 */
const TITLE = 'Нужно обновить приложение';
const UPDATE_NOW = 'Обновить сейчас';

/**
 * The clock is read inside the function, so each reading judges the age of the stored answer
 * afresh.
 */
const readRequired = () => requiredUpdate(appDb, buildCode(), seedDeps.now(), appChannel());
/**
 * Does nothing on purpose: it is handed to both ways of going back, so neither the back button nor
 * a close request dismisses the demand.
 */
const stay = () => {};

/**
 * Blocks from the stored answer, so from the first screen on and without a network too. A form that holds
 * something unsaved is finished first: under the demand, and after the update, it would be lost.
 */
export function RequiredUpdateHost() {
  const [info] = useStoredAnswer(readRequired);
  // Subscribing makes the host draw again when the hold ends, and the demand then appears without
  // a new check.
  const isHeld = useSyncExternalStore(subscribeHeld, isAnyHeld);
  return <RequiredUpdateModal info={isHeld ? null : info} onRecheck={checkNow} />;
}

type DemandProps = {info: AppVersion; onRecheck: () => Promise<unknown>};

/**
 * The demand is mounted only while there is info, so its back handler is in force only then.
 * Calling those hooks here would block the back button with nothing on screen.
 */
export function RequiredUpdateModal({
  info,
  onRecheck,
}: Omit<DemandProps, 'info'> & {info: AppVersion | null}) {
  return info && <Demand info={info} onRecheck={onRecheck} />;
}

function Demand({info, onRecheck}: DemandProps) {
  // The modal extends under the status and navigation bars, so these insets have to keep the
  // scrolling area clear of them.
  const {top, bottom} = useSafeAreaInsets();
  const [checking, run] = useBusy();
  useBackCloses(stay);
  return (
    <Modal
      aria-label={TITLE}
      animationType="fade"
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={stay}
    >
      <Column>
        <ScrollView
          style={{marginTop: top, marginBottom: bottom}}
          contentContainerStyle={styles.page}
        >
          {/* The focus comes to the card: an Enter meant for a form must not start the update. */}
          <View tabIndex={-1}>
            <Card>
              <Title>{TITLE}</Title>
              {isRuStoreBuild() ? <ThroughStore info={info} /> : <FromSite info={info} />}
              <Button
                title={checking ? 'Проверяю…' : 'Проверить снова'}
                kind="secondary"
                disabled={checking}
                onPress={() => run(onRecheck)}
              />
            </Card>
          </View>
        </ScrollView>
        {/* A dialog that was open already would stay under this layer. */}
        <DialogHost />
      </Column>
    </Modal>
  );
}

/**
 * The second button opens the store's card, which leaves a way forward when the update inside the
 * app does not start.
 */
function ThroughStore({info: {latest, notes}}: {info: AppVersion}) {
  return (
    <>
      <Body>{`Эта версия устарела. Обновите приложение до ${latest} через RuStore - данные сохранятся.`}</Body>
      {notes ? <Muted>{notes}</Muted> : null}
      <RuStoreUpdateButton title={UPDATE_NOW} immediate />
      <Button title="Открыть в RuStore" kind="secondary" onPress={() => void openRuStoreCard()} />
    </>
  );
}

/**
 * The browser download takes the same info as the install button, so both lead to the build named
 * in the text.
 */
function FromSite({info}: {info: AppVersion}) {
  const {latest, code, notes} = info;
  return (
    <>
      <Body>{`Эта сборка устарела. Установите ${latest} (${code}) поверх - данные сохранятся.`}</Body>
      {notes ? <Muted>{notes}</Muted> : null}
      <InstallUpdateButton info={info} title={UPDATE_NOW} />
      <Button
        title="Скачать через браузер"
        kind="secondary"
        onPress={() => void openDownload(info)}
      />
    </>
  );
}

/**
 * Growing to the full height lets a short card stand in the middle, while one taller than the
 * screen still scrolls.
 */
const styles = StyleSheet.create({
  page: {flexGrow: 1, justifyContent: 'center', padding: spacing.md},
});
