/*
 * Lets a computer in by a code that is typed or scanned, and can end all cabinet sessions. A code
 * is first inspected, which shows the asking browser and network; approval comes after that and a
 * confirming dialog. Approving or signing out raises version, which makes PortalComputers fetch
 * its list again. Server calls go through useCabinetTask, whose busy flag disables the buttons.
 */
import {useFocusEffect} from 'expo-router';
import {useState} from 'react';
import type {PortalClient} from '#/server/formats/team/cabinet';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceActions} from '#/ui/workspace/context';
import type {CabinetView} from './cabinet-view';
import {PC_CABINET_TITLE} from './cabinet-view';
import {browserLabel, networkLabel} from './computers';
import {isWholePortalCode, takeScannedPortalCode, typedPortalCode} from './pairing-code';
import {PortalComputers} from './PortalComputers';
import {useCabinetTask} from './useCabinetTask';

type PortalPairingProps = CabinetView & {account: number; onApproved: () => void};

/**
 * Keeps the code beside the answer it produced, so approval sends the code that was inspected and
 * not whatever the field holds.
 */
type Inspected = PortalClient & {code: string};

export function PortalPairing({line, hint, fallback, account, onApproved}: PortalPairingProps) {
  const {router, appAlert} = useWorkspaceActions();
  const [busy, run] = useCabinetTask(account);
  const [typed, setTyped] = useState('');
  const [inspected, setInspected] = useState<Inspected | null>(null);
  const [message, setMessage] = useState<string | null>(null);
  // A counter and not a flag: each change gives a new value, so PortalComputers refetches after
  // every one.
  const [version, setVersion] = useState(0);

  // Any edit drops the inspected computer. Otherwise its browser and network would stay on screen
  // beside a different code.
  const enter = (text: string) => {
    setTyped(typedPortalCode(text));
    setInspected(null);
  };
  const changed = (text: string) => {
    setMessage(text);
    setVersion(count => count + 1);
  };

  // The code is a parameter because a scanned one is inspected in the same pass that calls
  // setTyped, when typed still holds the old text.
  const inspect = (code: string) =>
    run(async api => {
      // A failed inspection throws before this is set, so the approve button doesn't appear, and
      // the earlier message stays.
      setInspected({...(await api.inspectPortal(code)), code});
      setMessage(null);
    });
  const approve = (code: string) =>
    run(async api => {
      // Nothing below runs unless the server accepts the code. After that the parent is told, the
      // field and the inspected computer are cleared, and the message and list are renewed.
      await api.approvePortal(code);
      onApproved();
      enter('');
      changed('Компьютер подключён. Вернитесь в браузер.');
    });
  const signOutAll = () =>
    run(async api => {
      await api.revokePortal();
      changed('Все сессии на компьютерах завершены, компьютеры забыты.');
    });

  // It runs after every drawing in focus, which does no harm: a code is taken once.
  useFocusEffect(() => {
    // Taking the code also empties its slot, so the next run finds null and stops. Without that,
    // the state set below would cause a render that inspects the same code again.
    const code = takeScannedPortalCode();
    if (!code) return;
    enter(code);
    inspect(code);
  });

  // The code is fixed when the dialog opens, so the confirm button approves that one.
  const askToApprove = (code: string) =>
    appAlert(
      'Пустить этот компьютер в кабинет?',
      'Подтверждайте только код со своего экрана. Кабинет на 12 часов получит доступ к объектам бригад: деньги, работы, материалы, отчёты. В кабинете можно менять данные: принимать и отклонять записи бригад, менять бригады и расценки.',
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Подтвердить', onPress: () => approve(code)},
      ],
    );
  // This reaches every computer, unlike the revoke button in PortalComputers, which takes the id
  // of one.
  const askToSignOut = () =>
    appAlert(
      'Завершить все сессии кабинета?',
      'Кабинет закроется на всех компьютерах, и они забудутся: войти снова можно будет только с подтверждением на телефоне. Изменения с компьютеров, которые ещё не дошли до телефона, пропадут. Приложение продолжит работать.',
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Выйти', onPress: signOutAll},
      ],
    );

  return (
    <>
      <Card>
        <Title>{PC_CABINET_TITLE}</Title>
        <Body>{line}</Body>
        <Muted>{hint}</Muted>
        <Body bold>{fallback.title}</Body>
        <Muted>{fallback.hint}</Muted>
        <Field
          label="Код с компьютера"
          value={typed}
          onChangeText={enter}
          placeholder="ABCDE-FG234"
          autoCorrect={false}
        />
        {inspected ? (
          <AskingComputer
            computer={inspected}
            busy={busy}
            onApprove={() => askToApprove(inspected.code)}
            onCancel={() => setInspected(null)}
          />
        ) : (
          <>
            <Button
              title="Сканировать QR с экрана ПК"
              kind="secondary"
              disabled={busy}
              onPress={() => router.push({pathname: '/scan-code', params: {mode: 'portal'}})}
            />
            <Button
              title="Проверить код"
              disabled={busy || !isWholePortalCode(typed)}
              onPress={() => inspect(typed)}
            />
          </>
        )}
        <Button
          title="Выйти из всех кабинетов на ПК"
          kind="secondary"
          disabled={busy}
          onPress={askToSignOut}
        />
        {message && <Body>{message}</Body>}
      </Card>
      <PortalComputers account={account} version={version} />
    </>
  );
}

type AskingComputerProps = {
  computer: PortalClient;
  busy: boolean;
  onApprove: () => void;
  onCancel: () => void;
};

/**
 * Both labels have their own words for a missing value, so a computer that tells nothing of itself
 * still gets two readable lines above the warning.
 */
function AskingComputer({computer, busy, onApprove, onCancel}: AskingComputerProps) {
  return (
    <>
      <Body bold>Вход просит:</Body>
      <Muted>{browserLabel(computer.user_agent)}</Muted>
      <Muted>{networkLabel(computer.ip_net)}</Muted>
      <Muted>Не узнаёте браузер или сеть - не подтверждайте.</Muted>
      <Button title="Подтвердить вход" disabled={busy} onPress={onApprove} />
      <Button title="Отмена" kind="secondary" disabled={busy} onPress={onCancel} />
    </>
  );
}
