/*
 * Gives the account screen the signed-in account and the actions that change it. The account is
 * read from the local database, and the actions follow one path: ask the server, then store its
 * answer with `rememberAccount` or `rememberSignIn`. They share one `useBusy` flag with the phone
 * code form, so sending a code and confirming it lock the same buttons. Signing out is the
 * exception: it goes through its own dialog.
 */
import {useCallback, useEffect} from 'react';
import {usePhoneCode} from '#/account/sign-in/usePhoneCode';
import {appDb, seedDeps} from '#/db/app-db';
import {keloClient} from '#/server/clients';
import {KeloError} from '#/server/errors';
import type {AccountView} from '#/server/formats/account';
import {refreshAccount} from '#/server/identity/account-refresh';
import {
  currentAccount,
  ensureDataId,
  rememberAccount,
  rememberSignIn,
} from '#/server/identity/account-store';
import {attempt, showError} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {askToSignOut} from './sign-out';

const BOTH_WAYS = 'Теперь войти можно и по номеру, и по почте.';

/** The server refuses what another account has, though there is a way: `by` says with what to sign in. */
async function bind(request: Promise<AccountView | null>, by: string) {
  try {
    return await request;
  } catch (error) {
    // 409 alone means that another account has this number or address; other errors pass through
    // untouched.
    if (!(error instanceof KeloError) || error.status !== 409) throw error;
    const way = `Чтобы перейти в него, выйдите и войдите ${by}. Записи останутся на телефоне: их возьмёт с собой «Перенести в этот аккаунт».`;
    // Keeps the kind and status, so whoever handles the error can still tell what it was.
    throw new KeloError(error.kind, `${error.message} ${way}`, error.status);
  }
}

const askServer = () => refreshAccount(appDb, keloClient(), seedDeps);

export type AccountActions = ReturnType<typeof useAccount>;

/** The signed-in account and all that changes it; one request at a time. */
export function useAccount(onDeleted: () => void, onlyHere: () => string) {
  const {appAlert} = useWorkspaceActions();
  const [account] = useDbQuery(() => currentAccount(appDb));
  const [busy, run] = useBusy();
  // Given this hook's `busy` and `run` in place of its own.
  const phoneCode = usePhoneCode(busy, run);
  const {phone, code, resetSent} = phoneCode;
  const refresh = useScreenRefresh(askServer);

  // Whoever was signed out from another phone comes here to sign in, and must not find the old account.
  useEffect(() => {
    if (currentAccount(appDb)) askServer().catch(showError);
  }, []);

  // Keeps its identity between renders because `resetSent` does. `MaxLogin` restarts its watch
  // whenever its `onDone` changes, so a callback of this shape has to be stable.
  const loggedIn = useCallback(
    (signedIn: AccountView | null, dataId: string) => {
      rememberSignIn(appDb, signedIn, dataId, seedDeps);
      resetSent();
    },
    [resetSent],
  );
  const signIn = (request: (dataId: string) => Promise<AccountView | null>) =>
    run(async () => {
      // The request and `rememberSignIn` must use the same id, so it is read once, before the
      // wait.
      const dataId = ensureDataId(appDb, seedDeps);
      loggedIn(await request(dataId), dataId);
    });
  const remember = (changed: AccountView | null) => rememberAccount(appDb, changed, seedDeps);

  const changePhone = (closeCard: () => void) =>
    run(async () => {
      // If this throws, nothing below runs: the card stays open with the number and code still
      // typed in.
      remember(await bind(keloClient().authChangePhone(phone, code), 'этим номером'));
      resetSent();
      phoneCode.setPhone('');
      closeCard();
      // `account` is the value from the render that made this function, so it still shows the
      // state before `remember`. With a phone there the number was changed; without one it was
      // added beside the email.
      if (account?.phone) {
        appAlert(
          'Номер изменён',
          'Другие телефоны этого аккаунта отвязаны - на них войдите новым номером.',
        );
      } else {
        appAlert('Номер привязан', BOTH_WAYS);
      }
    });

  const bindEmail = (email: string, emailCode: string, closeCard: () => void) =>
    run(async () => {
      remember(await bind(keloClient().emailBind(email, emailCode), 'этой почтой'));
      closeCard();
      appAlert('Почта привязана', BOTH_WAYS);
    });

  // `onlyHere` is called at the press, so the dialog tells what is missing at that moment.
  const logout = () => askToSignOut(appAlert, onlyHere());

  const deleteAccount = (confirmText: string) =>
    run(async () => {
      // Must succeed first. If the server refuses, neither `onDeleted` nor the forgetting of the
      // account takes place.
      await keloClient().authDeleteAccount(confirmText);
      // The account is gone whether or not this step succeeds.
      attempt(onDeleted);
      remember(null);
      appAlert(
        'Аккаунт удалён',
        'Номер, почта, серверные копии и ссылки на отчёты удалены. Данные на этом телефоне остались - удалить их: «Ещё → Данные и копии → Начать сначала».',
      );
    });

  return {
    account,
    refresh,
    busy,
    phoneCode,
    loggedIn,
    verify: () => signIn(dataId => keloClient().authVerify(phone, code, dataId)),
    verifyEmail: (email: string, emailCode: string) =>
      signIn(dataId => keloClient().emailVerify(email, emailCode, dataId)),
    changePhone,
    bindEmail,
    logout,
    deleteAccount,
  };
}
