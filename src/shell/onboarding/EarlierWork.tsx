/*
 * Offers the ways in for someone who already has records: signing in, or joining a crew by
 * invitation. While the local database says that the signed-in account may have worked before, a
 * search asks the server and a card tells how it stands. A positive reply goes to the caller
 * through onFound and is never shown; a negative or failed one is kept as the answer and picks the
 * text and the extra row.
 */
import {router} from 'expo-router';
import {useEffect, useEffectEvent, useState} from 'react';
import {appDb, nowIso} from '#/db/app-db';
import {useOnline} from '#/platform/network';
import {scopedKeloClient} from '#/server/clients';
import {currentAccount} from '#/server/identity/account-store';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Muted} from '#/ui/kit/Text';
import {useWorkspace} from '#/ui/workspace/context';
import {hasWorked, mayHaveWorked} from './earlier-work';

const toAccount = () => router.push({pathname: '/account', params: {back: '1'}});

const TEXTS = {
  searching: 'Вы вошли. Ищу ваши записи…',
  offline: 'Вы вошли. Записи придут, когда появится сеть.',
  failed: 'Вы вошли, но сервер не отвечает.',
  new: 'Вы вошли. Записей в этом аккаунте ещё нет - начните с выбора ниже.',
};

/**
 * For whoever isn't new: an owner's books come with his account, a worker's objects with his invitation.
 * `onFound` is called once the signed-in account has any, which are then on their way to this phone.
 */
export function EarlierWork({onFound}: {onFound: () => void}) {
  // Read apart from isSought: an account can be signed in with nothing to look for, and then
  // neither the sign-in row nor the card is shown.
  const [isSignedIn] = useDbQuery(() => currentAccount(appDb) !== null);
  const [isSought] = useDbQuery(() => mayHaveWorked(appDb, nowIso()));
  const {answer, askAgain} = useSearch(isSought, onFound);
  const online = useOnline();
  // A stored answer wins over the network state, so a failure stays on view with its retry button
  // even after the phone goes offline.
  const state = answer ?? (online ? 'searching' : 'offline');
  return (
    <>
      {isSought && (
        <Card>
          <Muted>{TEXTS[state]}</Muted>
          {state === 'failed' && <Button title="Повторить" kind="secondary" onPress={askAgain} />}
        </Card>
      )}
      <MenuGroup
        rows={[
          !isSignedIn && {
            icon: 'user',
            title: 'Войти в аккаунт',
            hint: 'Вернёт ваши записи',
            onPress: toAccount,
          },
          isSought &&
            state === 'new' && {
              icon: 'user',
              title: 'Записи были?',
              hint: 'Выйдите и войдите прежним номером',
              onPress: toAccount,
            },
          {
            icon: 'users',
            title: 'Меня пригласили в бригаду',
            hint: 'По QR или коду от владельца',
            onPress: () => router.push('/brigade'),
          },
        ]}
      />
    </>
  );
}

/** Asks the server about the signed-in account; no answer while there is none, or no network. */
function useSearch(isSought: boolean, onFound: () => void) {
  const {account} = useWorkspace();
  const online = useOnline();
  // The answer is kept with the account it was given to. After a switch to another account it no
  // longer matches, reads as null, and the search runs again without any reset.
  const [given, setGiven] = useState<{to: number | null; answer: 'new' | 'failed'} | null>(null);
  const answer = given?.to === account ? given.answer : null;
  // Lets the effect call the latest onFound without depending on it; a callback made anew on each
  // render would otherwise restart the request.
  const found = useEffectEvent(onFound);
  // Having an answer turns this false, which is what stops repeated requests. Clearing the answer
  // in askAgain turns it true again and so starts the next one.
  const canAsk = isSought && account !== null && online && answer === null;
  useEffect(() => {
    if (!canAsk) return;
    let isWanted = true;
    hasWorked(scopedKeloClient(account)).then(
      worked => {
        // A reply that arrives after the account changed, the network went or the screen closed is
        // dropped; the cleanup below has cleared the flag by then.
        if (!isWanted) return;
        if (worked) found();
        else setGiven({to: account, answer: 'new'});
      },
      () => isWanted && setGiven({to: account, answer: 'failed'}),
    );
    return () => {
      isWanted = false;
    };
  }, [account, canAsk]);
  return {answer, askAgain: () => setGiven(null)};
}
