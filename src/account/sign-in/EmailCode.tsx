/*
 * Proves an email address in two steps, asking for a code and then handing the address and the
 * code to the parent. Whether `sent` is set decides which half shows: before it the button that
 * requests a code, after it the hint, the code field and the ways to resend or start over. The
 * confirming request belongs to the parent, which reports it through `busy`; the sending request
 * runs here under its own flag.
 */
import {useState} from 'react';
import {keloClient} from '#/server/clients';
import type {AuthCodeSent} from '#/server/formats/account';
import {isEmail, normalizeEmail} from '#/server/identity/account-texts';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import {channelHint, isWholeCode} from './codes';

type EmailCodeProps = {
  busy: boolean;
  confirmTitle: string;
  /** Its success takes this form off the screen. */
  onConfirm: (email: string, code: string) => void;
};

export function EmailCode({busy, confirmTitle, onConfirm}: EmailCodeProps) {
  const [email, setEmail] = useState('');
  const [sent, setSent] = useState<AuthCodeSent | null>(null);
  const [code, setCode] = useState('');
  const [sending, run] = useBusy();
  // Either request locks all the buttons, but each has its own title to turn into dots: `busy` the
  // confirm button, `sending` the first one.
  const waiting = busy || sending;
  const send = () =>
    run(async () => {
      // Runs only once the server has answered, so a failed resend leaves the earlier hint and the
      // typed digits in place.
      setSent(await keloClient().emailRequest(normalizeEmail(email)));
      setCode('');
    });
  return (
    <>
      <Field
        label="Почта"
        value={email}
        onChangeText={setEmail}
        keyboardType="email-address"
        placeholder="name@example.com"
      />
      {sent ? (
        <>
          <Muted>{channelHint(sent)}</Muted>
          <Field
            label="Код из письма"
            value={code}
            onChangeText={setCode}
            keyboardType="number-pad"
          />
          <Button
            title={busy ? '…' : confirmTitle}
            disabled={waiting || !isWholeCode(code, sent)}
            onPress={() => onConfirm(normalizeEmail(email), code.trim())}
          />
          <Button title="Прислать ещё раз" kind="secondary" disabled={waiting} onPress={send} />
          <Button
            title="Другая почта"
            kind="secondary"
            disabled={waiting}
            onPress={() => setSent(null)}
          />
        </>
      ) : (
        <Button
          title={sending ? '…' : 'Получить код на почту'}
          disabled={waiting || !isEmail(email)}
          onPress={send}
        />
      )}
    </>
  );
}
