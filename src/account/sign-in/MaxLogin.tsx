/*
 * Signs in through the MAX messenger: it gets a token, a link and a number from the server, opens
 * the link, shows the number and polls until the login ends. `pending` drives it all: setting it
 * starts the watch and shows the number, clearing it stops the watch and brings the first button
 * back.
 */
import {useEffect, useEffectEvent, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {openLink} from '#/platform/links';
import {keloClient} from '#/server/clients';
import type {AccountView} from '#/server/formats/account';
import {ensureDataId} from '#/server/identity/account-store';
import {showError} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {watchMaxLogin} from './max-login';

type PendingLogin = {token: string; code: string; link: string; until: number; dataId: string};

type MaxLoginProps = {
  autoStart: boolean;
  onDone: (account: AccountView | null, dataId: string) => void;
};

export function MaxLogin({autoStart, onDone}: MaxLoginProps) {
  const {appAlert, isCurrent} = useWorkspaceActions();
  const [pending, setPending] = useState<PendingLogin | null>(null);
  const [, run] = useBusy();

  const start = () =>
    run(async () => {
      // The same id must go with the status requests and with the final `onDone`, so it is taken
      // once and kept in `pending`.
      const dataId = ensureDataId(appDb, seedDeps);
      const {token, link, confirm_code, expires_in} = await keloClient().authMaxStart();
      if (!isCurrent()) return;
      // `expires_in` is in seconds: 300 gives a deadline 300 000 ms from now, the unit that
      // `nowMs` is compared in.
      setPending({token, link, dataId, code: confirm_code, until: Date.now() + expires_in * 1000});
      // A link that won't open leaves `pending` set, so the polling goes on and the link can be
      // tried again.
      openLink(link).catch(() =>
        appAlert('Не открылся MAX', 'Установите MAX и попробуйте ещё раз.'),
      );
    });

  const opened = useEffectEvent(() => {
    if (autoStart) start();
  });
  useEffect(() => opened(), []);

  // The returned stop function is the cleanup, so cancelling, unmounting or a new `onDone` ends
  // this watch. Pass a stable `onDone`, or each render restarts the polling interval.
  useEffect(() => {
    if (!pending) return;
    const {token, dataId, until} = pending;
    return watchMaxLogin({
      until,
      nowMs: Date.now,
      askStatus: () => keloClient().authMaxStatus(token, dataId),
      onEnd: () => setPending(null),
      // May still come after a cancel, if the request under way then answers that the login is
      // done.
      onDone: account => onDone(account, dataId),
      onError: showError,
    });
  }, [pending, onDone]);

  if (!pending) return <Button title="Войти через MAX" onPress={start} />;
  return (
    <>
      <Body>Бот в MAX попросит число - введите его:</Body>
      <Title>{pending.code}</Title>
      <Muted>
        Потом нажмите в боте «Поделиться номером» - вход выполнится сам. Никому не сообщайте это
        число.
      </Muted>
      <Button
        title="Открыть MAX ещё раз"
        kind="secondary"
        onPress={() => void openLink(pending.link).catch(() => {})}
      />
      <Button title="Отмена" kind="secondary" onPress={() => setPending(null)} />
    </>
  );
}
