import {router} from 'expo-router';
import {useRef} from 'react';
import {parseInviteQr} from '#/team/crews/codes';
import {appAlert} from '#/ui/dialogs/app-alert';
import {Body, Muted} from '#/ui/kit/Text';
import {QrScanner} from '#/widgets/qr/QrScanner';

/** Reads an invitation, and gives way to the join form with its code. */
export function ScanCodeScreen() {
  // The camera reports the code again before the screen is drawn anew.
  const isHandled = useRef(false);
  const scanAgain = () => {
    isHandled.current = false;
  };

  const onScanned = (text: string) => {
    if (isHandled.current) return;
    isHandled.current = true;
    const code = parseInviteQr(text);
    if (code) return router.replace({pathname: '/join/[code]', params: {code}});
    appAlert('Это не приглашение в бригаду', 'Наведите на QR приглашения от владельца.', [
      {text: 'Ещё раз', onPress: scanAgain},
    ]);
  };

  return (
    <QrScanner reason="Камера нужна, чтобы прочитать QR-код." paused={false} onScanned={onScanned}>
      <Body bold>Наведите на QR приглашения</Body>
      <Muted>Код подставится сам.</Muted>
    </QrScanner>
  );
}
