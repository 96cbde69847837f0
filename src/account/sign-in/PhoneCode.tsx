/*
 * Draws the phone number form and the tiles for when a code is late, while all the state lives in
 * `usePhoneCode` and comes in as props. Both parts follow `sent`: null shows the two ways to get a
 * code and no tiles, a value shows the hint, the code field and the tiles. The confirming step is
 * the caller's, so the same form can serve different requests.
 */
import type {ActionTile} from '#/ui/kit/ActionTiles';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import {Muted} from '#/ui/kit/Text';
import {channelHint, isWholeCode, isWholePhone} from './codes';
import type {PhoneCodeState} from './usePhoneCode';

type PhoneCodeProps = PhoneCodeState & {confirmTitle: string; confirm: () => void};

export function PhoneCode(props: PhoneCodeProps) {
  const {phone, setPhone, sent, code, setCode, busy, send, confirmTitle, confirm} = props;
  // Holds back both the call and the SMS button, since they send the same number.
  const cannotSend = busy || !isWholePhone(phone);
  return (
    <>
      <Field
        label="Номер телефона"
        value={phone}
        onChangeText={setPhone}
        keyboardType="phone-pad"
        placeholder="+7 900 000-00-00"
      />
      {sent ? (
        <>
          <Muted>{channelHint(sent)}</Muted>
          <Field label="Код" value={code} onChangeText={setCode} keyboardType="number-pad" />
          <Button
            title={busy ? '…' : confirmTitle}
            disabled={busy || !isWholeCode(code, sent)}
            onPress={confirm}
          />
        </>
      ) : (
        <>
          <Button
            title={busy ? '…' : 'Получить код звонком'}
            disabled={cannotSend}
            onPress={() => send('call')}
          />
          <Button
            title="Прислать SMS"
            kind="secondary"
            disabled={cannotSend}
            onPress={() => send('sms')}
          />
        </>
      )}
    </>
  );
}

/** The ways on when a code doesn't come. */
export function PhoneResend({sent, busy, send, resetSent}: PhoneCodeState) {
  if (!sent) return null;
  // Offered only while the last code went by call. Once the server answers with the `voice`
  // channel, `sent` changes and the tile goes.
  const dictate: ActionTile = {
    icon: 'mic',
    label: 'Продиктовать код',
    onPress: () => send('voice'),
  };
  // Changing the number is ignored while a request runs, or its answer would set `sent` again and
  // bring back the code field just left.
  return (
    <ActionTiles
      tiles={[
        ...(sent.channel === 'call' ? [dictate] : []),
        {icon: 'message-square', label: 'Не пришло - SMS', onPress: () => send('sms')},
        {icon: 'pencil', label: 'Другой номер', onPress: () => busy || resetSent()},
      ]}
    />
  );
}
