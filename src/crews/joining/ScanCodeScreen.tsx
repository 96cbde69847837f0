/*
 * Reads a QR code with the camera and passes it to the form that needs it. The mode picks one of
 * two Wanted records, which hold the texts, the parser and the way out, so the scanning itself is
 * the same for both. A code that the parser refuses brings up an alert, from which scanning can go
 * on.
 */
import {router} from 'expo-router';
import {useRef} from 'react';
import {putScannedPortalCode} from '#/account/cabinet/pairing-code';
import {parseInviteQr, parsePortalQr} from '#/team/crews/codes';
import {appAlert} from '#/ui/dialogs/app-alert';
import {Body, Muted} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {QrScanner} from '#/widgets/qr/QrScanner';

interface Wanted {
  aim: string;
  hint: string;
  mistake: {title: string; message: string};
  /**
   * Null means that the text isn't of the wanted kind; the parsed code, not the raw text, goes to
   * handOver.
   */
  parse: (text: string) => string | null;
  handOver: (code: string) => void;
}

const INVITATION: Wanted = {
  aim: 'Наведите на QR приглашения',
  hint: 'Код подставится сам.',
  mistake: {
    title: 'Это не приглашение в бригаду',
    message: 'Наведите на QR приглашения от владельца.',
  },
  parse: parseInviteQr,
  // Replaces the scanner, so going back from the form doesn't start the camera again.
  handOver: code => router.replace({pathname: '/join/[code]', params: {code}}),
};

const CABINET_CODE: Wanted = {
  aim: 'Наведите на QR на экране компьютера',
  hint: 'Код подставится сам, потом проверим браузер и сеть.',
  mistake: {
    title: 'Это не код кабинета',
    message: 'Наведите на QR рядом с кодом на экране компьютера.',
  },
  parse: parsePortalQr,
  handOver(code) {
    // Put aside before leaving, since the route to the account carries no code.
    putScannedPortalCode(code);
    leave('/account');
  },
};

/** Reads an invitation or, in the mode "portal", a computer's code, and gives way to the form that takes it. */
export function ScanCodeScreen({mode}: {mode?: string}) {
  // Any other mode, "join" and none included, reads an invitation.
  const {aim, hint, mistake, parse, handOver} = mode === 'portal' ? CABINET_CODE : INVITATION;
  // The camera reports the code again before the screen is drawn anew.
  const isHandled = useRef(false);
  // The only way to open the latch again, and it hangs on the button of the alert.
  const scanAgain = () => {
    isHandled.current = false;
  };

  const onScanned = (text: string) => {
    if (isHandled.current) return;
    // Closed before parsing, so a wrong code held before the camera raises one alert and not a
    // pile of them.
    isHandled.current = true;
    const code = parse(text);
    // The latch stays closed here, so further reports do nothing while the screen gives way.
    if (code) return handOver(code);
    appAlert(mistake.title, mistake.message, [{text: 'Ещё раз', onPress: scanAgain}]);
  };

  return (
    <QrScanner reason="Камера нужна, чтобы прочитать QR-код." paused={false} onScanned={onScanned}>
      <Body bold>{aim}</Body>
      <Muted>{hint}</Muted>
    </QrScanner>
  );
}
