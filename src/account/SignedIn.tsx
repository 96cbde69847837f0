/*
 * Shows the account of somebody signed in: what it lacks, its ways to sign in, the menus to change
 * or leave it, and the cabinet section handed in by the parent. Choosing a change or the deletion
 * sets a flag that opens a card below the menu and takes the chosen row out of it. The cards do no
 * requests themselves: they call the actions from useAccount and share its busy flag, which locks
 * their cancel buttons while something runs.
 */
import type {ReactNode} from 'react';
import {useState} from 'react';
import {EmailCode} from '#/account/sign-in/EmailCode';
import {PhoneCode, PhoneResend} from '#/account/sign-in/PhoneCode';
import type {AccountView} from '#/server/formats/account';
import {supportIdOf} from '#/server/identity/account-texts';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import type {MenuRow} from '#/ui/kit/MenuGroup';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Row} from '#/ui/kit/Row';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {SupportIdRow} from './SupportIdRow';
import type {AccountActions} from './useAccount';

/**
 * Typed text is trimmed and put into capitals before it is compared, so « удалить » counts too.
 * The word itself must therefore stay in capitals.
 */
const DELETION_WORD = 'УДАЛИТЬ';

type SignedInProps = {
  account: AccountView;
  actions: AccountActions;
  emailLoginAvailable: boolean;
  /**
   * Returns an empty string when there is nothing to tell.
   */
  onlyHere: () => string;
  cabinet: ReactNode;
};

export function SignedIn({
  account,
  actions,
  emailLoginAvailable,
  onlyHere,
  cabinet,
}: SignedInProps) {
  // Read through useDbQuery, like the other values on these screens that come from the local
  // database.
  const [lacking] = useDbQuery(onlyHere);
  // The three flags are independent, so several cards can be open at once.
  const [changingPhone, setChangingPhone] = useState(false);
  const [bindingEmail, setBindingEmail] = useState(false);
  const [deleting, setDeleting] = useState(false);
  // A row whose card is open becomes false instead of being left out, hence the type.
  const changes: (MenuRow | false)[] = [
    !changingPhone && {
      icon: 'phone',
      title: phoneChange(account),
      onPress: () => setChangingPhone(true),
    },
    emailLoginAvailable &&
      !bindingEmail && {
        icon: 'mail',
        title: account.email ? 'Сменить почту' : 'Привязать почту',
        onPress: () => setBindingEmail(true),
      },
  ];
  const waysOut: (MenuRow | false)[] = [
    {
      icon: 'log-out',
      title: 'Выйти',
      hint: 'Данные на телефоне останутся',
      onPress: actions.logout,
    },
    !deleting && {
      icon: 'user-x',
      title: 'Удалить аккаунт',
      hint: 'Номер, почта, копии на сервере',
      onPress: () => setDeleting(true),
    },
  ];
  return (
    <>
      <Card>
        <Title>Аккаунт</Title>
        {lacking !== '' && <Muted>{lacking}</Muted>}
        <SupportIdRow id={supportIdOf(account)} />
      </Card>
      <WaysIn account={account} emailLoginAvailable={emailLoginAvailable} />
      <MenuGroup rows={changes} />
      {bindingEmail && (
        <EmailCard account={account} actions={actions} close={() => setBindingEmail(false)} />
      )}
      {changingPhone && (
        <PhoneCard account={account} actions={actions} close={() => setChangingPhone(false)} />
      )}
      {cabinet}
      <MenuGroup rows={waysOut} />
      {deleting && <DeletionCard actions={actions} close={() => setDeleting(false)} />}
    </>
  );
}

function phoneChange(account: AccountView): string {
  return account.phone ? 'Сменить номер' : 'Привязать номер';
}

/**
 * The email row also appears where email login is unavailable, as long as an address is bound, so
 * that the user still sees it.
 */
function WaysIn({
  account: {phone, email},
  emailLoginAvailable,
}: Omit<SignedInProps, 'actions' | 'onlyHere' | 'cabinet'>) {
  // A missing email counts only where email login is available. With a phone, no email and no
  // email login, the hint stays away, since it would ask for something that can't be done here.
  const lacksOne = !phone || (emailLoginAvailable && !email);
  return (
    <Card>
      <Title>Способы входа</Title>
      <Row label="Номер" value={phone || 'не привязан'} strong={!!phone} />
      {(emailLoginAvailable || !!email) && (
        <Row label="Почта" value={email || 'не привязана'} strong={!!email} />
      )}
      {lacksOne && <Muted>Привяжите и номер, и почту - если потеряете один, войдёте другим.</Muted>}
    </Card>
  );
}

/**
 * What the email and phone cards share; close only clears the parent's flag, which unmounts the
 * card.
 */
type CardProps = {account: AccountView; actions: AccountActions; close: () => void};

/**
 * Confirming doesn't close the card here: close goes along to bindEmail as its last argument, and
 * the action decides when to call it. Cancelling calls it directly.
 */
function EmailCard({account, actions: {busy, bindEmail}, close}: CardProps) {
  return (
    <Card>
      <Title>{account.email ? 'Новая почта' : 'Привязать почту'}</Title>
      <Muted>Код придёт на почту.</Muted>
      <EmailCode
        busy={busy}
        confirmTitle="Привязать почту"
        onConfirm={(email, code) => bindEmail(email, code, close)}
      />
      <Button title="Отмена" kind="secondary" disabled={busy} onPress={close} />
    </Card>
  );
}

/**
 * The state of the code comes from useAccount and not from this card, so it outlives the card. The
 * resend part stands below as a sibling and works on the same phoneCode.
 */
function PhoneCard({account, actions: {busy, phoneCode, changePhone}, close}: CardProps) {
  const cancel = () => {
    // Closing alone would leave the sent code remembered, and the card would open again in the
    // middle of the old attempt.
    phoneCode.resetSent();
    close();
  };
  return (
    <>
      <Card>
        <Title>{account.phone ? 'Новый номер' : 'Привязать номер'}</Title>
        <Muted>
          {account.phone
            ? 'Код придёт на новый номер. Другие телефоны аккаунта будут отвязаны.'
            : 'Код придёт на номер.'}
        </Muted>
        <PhoneCode
          {...phoneCode}
          confirmTitle={phoneChange(account)}
          confirm={() => changePhone(close)}
        />
        <Button title="Отмена" kind="secondary" disabled={busy} onPress={cancel} />
      </Card>
      <PhoneResend {...phoneCode} />
    </>
  );
}

/**
 * Deletion needs two steps, the menu row and then the typed word. The text lives in this card, so
 * closing it discards what was typed, and the next opening starts empty. While busy, both buttons
 * are locked, so a second tap can't send the request again.
 */
function DeletionCard({actions: {busy, deleteAccount}, close}: Omit<CardProps, 'account'>) {
  const [confirmText, setConfirmText] = useState('');
  return (
    <Card>
      <Title>Удалить аккаунт?</Title>
      <Body>
        С сервера навсегда удалятся номер и почта, привязка всех телефонов, копии данных и ссылки на
        отчёты.
      </Body>
      <Body>Ваши бригады и участие в чужих бригадах тоже удалятся.</Body>
      <Muted>
        Данные на этом телефоне останутся: удалить их - «Ещё → Данные и копии → Начать сначала».
      </Muted>
      <Field
        label={`Чтобы подтвердить, введите ${DELETION_WORD}`}
        value={confirmText}
        onChangeText={setConfirmText}
        placeholder={DELETION_WORD}
      />
      <Button
        title={busy ? 'Удаляю…' : 'Удалить навсегда'}
        kind="danger"
        disabled={busy || confirmText.trim().toUpperCase() !== DELETION_WORD}
        onPress={() => deleteAccount(confirmText)}
      />
      <Button title="Отмена" kind="secondary" disabled={busy} onPress={close} />
    </Card>
  );
}
