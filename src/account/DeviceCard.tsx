/*
 * Shows which device and account the server knows this phone as, with ways to sign in while there
 * is no account. An answer can come from the card's own request or from the parent through fresh.
 * Both are first held against the current sign-in epoch, then the one asked for later is shown.
 * Until there is one, the card shows a loading or offline text and the support id from the local
 * database.
 */
import {router} from 'expo-router';
import {useCallback, useState} from 'react';
import {appDb} from '#/db/app-db';
import {keloClient} from '#/server/clients';
import type {DeviceMe} from '#/server/formats/account';
import {authEpoch, currentAccount} from '#/server/identity/account-store';
import {accountLabel, supportIdOf} from '#/server/identity/account-texts';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useOnlineFocus} from '#/ui/hooks/useOnlineFocus';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';
import {SupportIdRow} from './SupportIdRow';

/** An answer of the server, with the time in milliseconds at which it was asked for, and for whom. */
export type FreshDeviceView = {me: DeviceMe; startedAt: number; epoch: string | null};

/** The request that left last decides, in whatever order the answers come. */
function newer(shown?: FreshDeviceView, arrived?: FreshDeviceView) {
  // With shown asked at 2000 and arrived at 1000, shown stays. At equal times arrived wins, and a
  // missing side yields to the other.
  return shown && (!arrived || arrived.startedAt < shown.startedAt) ? shown : arrived;
}

/** What was asked before the last sign-in or logout tells of somebody else, whatever the clock said then. */
const ofNow = (view: FreshDeviceView | undefined, epoch: string | null) =>
  view?.epoch === epoch ? view : undefined;

type DeviceCardProps = {
  fresh?: FreshDeviceView;
  /** Names the running script, in a build that can replace it. */
  scriptLabel: string | null;
};

export function DeviceCard({fresh, scriptLabel}: DeviceCardProps) {
  // Only the card's own answers are kept here; fresh is merged in at each render and never copied
  // into the state.
  const [asked, setAsked] = useState<FreshDeviceView>();
  const [failed, setFailed] = useState(false);
  const [epoch] = useDbQuery(() => authEpoch(appDb));
  useOnlineFocus(
    useCallback(() => {
      const startedAt = Date.now();
      keloClient()
        .me()
        .then(me => {
          // The epoch in the closure is that of the moment the request left. If somebody has
          // signed in or out since, the answer is dropped.
          if (epoch !== authEpoch(appDb)) return;
          // The updater compares with the latest state, so of two overlapping requests the slow
          // older one can't overwrite the newer.
          setAsked(shown => newer(ofNow(shown, epoch), {me, startedAt, epoch}));
        })
        .catch(() => setFailed(true));
    }, [epoch]),
  );
  // The epoch is checked before the times: otherwise a later answer for the previous account could
  // push out a valid one and leave nothing to show.
  const view = newer(ofNow(asked, epoch), ofNow(fresh, epoch));
  return (
    <Card>
      <Title>Устройство и аккаунт</Title>
      {view ? (
        <DeviceRows me={view.me} scriptLabel={scriptLabel} />
      ) : (
        <>
          <Muted>
            {failed ? 'Нет связи с сервером. Данные появятся, когда будет сеть.' : 'Загружаю…'}
          </Muted>
          <SupportIdRow id={supportIdOf(currentAccount(appDb))} />
        </>
      )}
    </Card>
  );
}

/**
 * Goes without via, so the account screen opens without starting a login by itself.
 */
const openAccount = () => router.push('/account');

function DeviceRows({me, scriptLabel}: {me: DeviceMe; scriptLabel: string | null}) {
  return (
    <>
      <Row label="Устройство" value={`№ ${me.device_id}`} />
      {scriptLabel ? <Row label="Код приложения" value={scriptLabel} /> : null}
      <Row label="Аккаунт" value={accountLabel(me.account)} />
      <SupportIdRow id={supportIdOf(me.account)} />
      {me.account ? (
        <Button title="Аккаунт" kind="secondary" onPress={openAccount} />
      ) : (
        <SignInButtons me={me} />
      )}
    </>
  );
}

/**
 * Only the MAX button passes via, with which the account screen starts that login at once. The
 * others open the same screen, where the way is chosen. MAX and email appear only if the server's
 * answer offers them.
 */
function SignInButtons({me}: {me: DeviceMe}) {
  return (
    <>
      {me.max_login_available && (
        <Button
          title="Войти через MAX"
          onPress={() => router.push({pathname: '/account', params: {via: 'max'}})}
        />
      )}
      <Button title="Войти - код звонком" kind="secondary" onPress={openAccount} />
      <Button title="Войти по SMS" kind="secondary" onPress={openAccount} />
      {me.email_login_available && (
        <Button title="Войти по почте" kind="secondary" onPress={openAccount} />
      )}
    </>
  );
}
