/*
 * Shows the server's notification groups with a switch for each delivery channel. The stored view,
 * the account and the phone's push state go through groupsBlock, which gives the hints, the word
 * on missing push and the groups to draw. A changed switch is written to the local database and
 * only then synced, so the choice doesn't wait for the server. The outcome of a sync is kept apart
 * from the view and is drawn only when it isn't ok, with a button to repeat.
 */
import {useFocusEffect} from 'expo-router';
import {useCallback, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {RUSTORE_INSTALL_URL} from '#/domain/maker';
import {SingleFlight} from '#/domain/waiting/single-flight';
import {loadView, setChoice} from '#/notify/prefs/stored-prefs';
import type {SyncOutcome} from '#/notify/prefs/sync-prefs';
import {syncPrefs} from '#/notify/prefs/sync-prefs';
import type {LocalPushState} from '#/notify/prefs/view';
import {NO_PUSH_TEXT, RUSTORE_INSTALL_TEXT} from '#/notify/prefs/view';
import {localPushState} from '#/notify/push/device-providers';
import {pushServices} from '#/platform/push';
import {keloClient} from '#/server/clients';
import type {DeliveryChannel} from '#/server/formats/notify';
import {currentAccount} from '#/server/identity/account-store';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useOnlineFocus} from '#/ui/hooks/useOnlineFocus';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {openPage} from '#/ui/navigation/open-page';
import type {ShownGroup} from './groups-block';
import {groupsBlock} from './groups-block';

export function NotifyGroupsBlock() {
  const [stored] = useDbQuery(() => ({
    view: loadView(appDb),
    signedIn: currentAccount(appDb) !== null,
  }));
  const [outcome, sync] = usePrefsSync();
  const localPush = useLocalPush();
  const block = groupsBlock({...stored, localPush, platform: pushServices.platform});

  const choose = (groupId: string, channel: DeliveryChannel, on: boolean) => {
    // A choice that couldn't be stored starts no sync, as there would be nothing new to send.
    if (attempt(() => setChoice(appDb, groupId, channel, on, seedDeps))) sync();
  };
  return (
    <>
      {block.hints.length > 0 && (
        <Card>
          {block.hints.map(hint => (
            <Muted key={hint}>{hint}</Muted>
          ))}
        </Card>
      )}
      {block.noPush && <NoPushCard offersRustore={block.offersRustore} />}
      {outcome && outcome.status !== 'ok' && (
        <Card>
          <Body danger={outcome.status === 'error'}>{outcome.message}</Body>
          <Button title="Повторить" kind="secondary" onPress={sync} />
        </Card>
      )}
      {block.groups.map(group => (
        <GroupCard
          key={group.id}
          group={group}
          onChoose={(channel, on) => choose(group.id, channel, on)}
        />
      ))}
    </>
  );
}

/** Syncs while the screen is in front; there is no outcome until the first sync has ended. */
function usePrefsSync(): [outcome: SyncOutcome | null, sync: () => void] {
  const [outcome, setOutcome] = useState<SyncOutcome | null>(null);
  // Kept in state so that later renders use the same SingleFlight and useOnlineFocus gets the same
  // function. A new flight for each render would know nothing of a sync already running.
  const [sync] = useState(() => {
    const flight = new SingleFlight({
      async pass() {
        setOutcome(await syncPrefs(appDb, keloClient().notify, seedDeps));
      },
      // Sets no outcome, so whatever the screen showed before stays there.
      failed: error => console.warn('настройки уведомлений:', error),
    });
    return () => void flight.run();
  });
  useOnlineFocus(sync);
  return [outcome, sync];
}

function useLocalPush(): LocalPushState {
  // Null means not known yet, unlike false: while both are null, groupsBlock doesn't report push
  // as missing.
  const [state, setState] = useState<LocalPushState>({fcm: null, rustore: null});
  useFocusEffect(
    useCallback(() => {
      // Asked again at each focus, as the answer may have changed while the user was elsewhere. A
      // failed check counts as no push by either service. The empty dependency list matters: with
      // a new callback for each render, setting the state here would start the check over and
      // over.
      localPushState().then(setState, () => setState({fcm: false, rustore: false}));
    }, []),
  );
  return state;
}

/**
 * The installation is offered only where groupsBlock allows it; elsewhere the card just tells that
 * push is missing.
 */
function NoPushCard({offersRustore}: {offersRustore: boolean}) {
  return (
    <Card>
      <Body>{NO_PUSH_TEXT}</Body>
      {offersRustore && (
        <>
          <Muted>{RUSTORE_INSTALL_TEXT}</Muted>
          <Button
            title="Установить RuStore"
            kind="secondary"
            onPress={() => openPage(RUSTORE_INSTALL_URL)}
          />
        </>
      )}
    </Card>
  );
}

type GroupCardProps = {
  group: ShownGroup;
  onChoose: (channel: DeliveryChannel, on: boolean) => void;
};

/**
 * The switches hold no state of their own: their values come from the stored view, and a change
 * goes up through onChoose.
 */
function GroupCard({group, onChoose}: GroupCardProps) {
  return (
    <Card>
      <Title>{group.title}</Title>
      {group.hint !== null && <Muted>{group.hint}</Muted>}
      {group.switches.map(({channel, label, on, enabled}) => (
        <Toggle
          key={channel}
          label={label}
          value={on}
          disabled={!enabled}
          onChange={next => onChoose(channel, next)}
        />
      ))}
      {group.unsaved && <Muted>Сохранится, когда появится связь с сервером.</Muted>}
    </Card>
  );
}
