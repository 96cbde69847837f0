import {useCallback, useState} from 'react';
import {keloClient} from '#/server/clients';
import type {AuthCodeSent, PhoneChannel} from '#/server/formats/account';
import type {RunBusy} from '#/ui/hooks/useBusy';

export type PhoneCodeState = ReturnType<typeof usePhoneCode>;

/** A number and the code that proves it, for the sign-in and the change of number alike. */
export function usePhoneCode(busy: boolean, run: RunBusy) {
  const [phone, setPhone] = useState('');
  const [sent, setSent] = useState<AuthCodeSent | null>(null);
  const [code, setCode] = useState('');
  const resetSent = useCallback(() => setSent(null), []);
  const send = (channel: PhoneChannel) =>
    run(async () => {
      setSent(await keloClient().authRequest(phone, channel));
      setCode('');
    });
  return {phone, setPhone, sent, resetSent, code, setCode, busy, send};
}
