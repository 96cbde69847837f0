import type {ReactNode} from 'react';
import {useEffect, useEffectEvent, useRef, useState} from 'react';
import {PcCabinetSection} from '#/account/cabinet/PcCabinetSection';
import {EmailCode} from '#/account/sign-in/EmailCode';
import {MaxLogin} from '#/account/sign-in/MaxLogin';
import {PhoneCode, PhoneResend} from '#/account/sign-in/PhoneCode';
import {useSignInWays} from '#/account/sign-in/useSignInWays';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useInFront} from '#/ui/navigation/useInFront';
import {AgeFooter} from './AgeFooter';
import {SignedIn} from './SignedIn';
import {useAccount} from './useAccount';

type AccountScreenProps = {
  /** With "max" the login through the messenger starts by itself. */
  via?: string;
  /** Whoever was sent here to sign in goes back to what he needs it for. */
  back?: string;
  /** What there is to say of the books when another account holds them. */
  othersBooks: ReactNode;
  /** The server has deleted the account, with all that it kept for it. */
  onDeleted: () => void;
  /** Tells what the account lacks, and would be lost with the phone. */
  onlyHere: () => string;
  /** A computer has been let into the web cabinet. */
  onComputerApproved: () => void;
};

/** Leads back as soon as it is done, but not on from a screen that he has come to by himself. */
function useReturn(isDone: boolean): void {
  const wasDone = useRef(isDone);
  const isInFront = useInFront();
  const goBack = useEffectEvent(() => {
    if (isInFront()) leave('/');
  });
  useEffect(() => {
    if (isDone && !wasDone.current) goBack();
    wasDone.current = isDone;
  }, [isDone]);
}

export function AccountScreen({
  via,
  back,
  othersBooks,
  onDeleted,
  onlyHere,
  onComputerApproved,
}: AccountScreenProps) {
  const actions = useAccount(onDeleted, onlyHere);
  const {account, busy, phoneCode} = actions;
  const ways = useSignInWays();
  const [emailOpen, setEmailOpen] = useState(false);
  // Not again after a logout.
  const [autoStart, setAutoStart] = useState(via === 'max');
  if (account && autoStart) setAutoStart(false);
  useReturn(account !== null && back !== undefined);

  if (account) {
    return (
      <Screen key="signed-in" onRefresh={actions.refresh}>
        {othersBooks}
        <SignedIn
          account={account}
          actions={actions}
          emailLoginAvailable={ways.email}
          onlyHere={onlyHere}
          cabinet={<PcCabinetSection loggedIn onApproved={onComputerApproved} />}
        />
      </Screen>
    );
  }
  return (
    <Screen>
      <Card>
        <Title>Вход по номеру</Title>
        <Muted>Данные останутся на телефоне, а записи по объектам будут и в аккаунте.</Muted>
        <Muted>
          Другой номер - это другой аккаунт, без прежних бригад и копий. Номер сменился? Войдите
          {ways.email ? ' старым номером или по почте' : ' старым номером'} и нажмите «Сменить
          номер». Уже сменили на другом устройстве - входите сразу новым.
        </Muted>
        {ways.max && <MaxLogin autoStart={autoStart} onDone={actions.loggedIn} />}
        <PhoneCode {...phoneCode} confirmTitle="Подтвердить" confirm={actions.verify} />
      </Card>
      <PhoneResend {...phoneCode} />
      {ways.email && (
        <Card>
          <Title>Войти по почте</Title>
          {emailOpen ? (
            <EmailCode busy={busy} confirmTitle="Войти" onConfirm={actions.verifyEmail} />
          ) : (
            <>
              <Muted>
                Если почта уже привязана к аккаунту - войдёте в него. Номер тогда не нужен.
              </Muted>
              <Button title="Войти по почте" kind="secondary" onPress={() => setEmailOpen(true)} />
            </>
          )}
        </Card>
      )}
      <AgeFooter />
    </Screen>
  );
}
