/*
 * Offers the ways back to earlier data: signing in, a copy from a file, or a copy on the server
 * found by its key. The last two go through useRestore, which owns the work, the question before
 * replacing and the way out of here, while this screen keeps the typed key and decides which
 * buttons can be pressed. One label ties them together: it stands on both buttons during a job,
 * and when it equals RESTORING the Cover goes up as well.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {appDb} from '#/db/app-db';
import {useOnline} from '#/platform/network';
import {currentAccount} from '#/server/identity/account-store';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {Cover} from './Cover';
import {KeyField} from './KeyField';
import {RESTORING, useRestore} from './useRestore';

export function BackupRestoreScreen() {
  const {label, fromFile, fromServer} = useRestore();
  const [typedKey, setTypedKey] = useState('');
  const online = useOnline();
  const [isSignedIn] = useDbQuery(() => currentAccount(appDb) !== null);
  // The label stands from the start of a job to its end, so it doubles as the busy flag. It is
  // null again while the question is open, because confirm only opens the dialog and returns.
  const busy = label !== null;
  return (
    <Screen>
      {!isSignedIn && <FromAccount disabled={busy} />}
      <Card>
        <Title>Из файла копии</Title>
        <Muted>Zip, который вы сохраняли в мессенджер, на диск или в папку автокопии.</Muted>
        <Button title={label ?? 'Выбрать файл копии'} disabled={busy} onPress={fromFile} />
      </Card>
      <Card>
        <Title>С сервера по ключу</Title>
        <Muted>
          Если была включена копия на сервере: введите ключ восстановления - 24 символа, который вы
          сохраняли.
        </Muted>
        <KeyField value={typedKey} onChange={setTypedKey} />
        <Button
          title={label ?? 'Найти и восстановить'}
          disabled={busy || !typedKey.trim() || !online}
          onPress={() => fromServer(typedKey)}
        />
        {!online && <Muted>Нужна сеть.</Muted>}
      </Card>
      {label === RESTORING && <Cover label={label} />}
    </Screen>
  );
}

/** Most need no copy. The sign-in takes this screen's place, and leads back to where the user came from. */
function FromAccount({disabled}: {disabled: boolean}) {
  return (
    <Card>
      <Title>Из аккаунта</Title>
      <Muted>
        Входили по номеру или почте на прежнем телефоне? Войдите - записи по объектам вернутся сами.
        Склад, общие доходы и расходы - только из копии.
      </Muted>
      <Button
        title="Войти в аккаунт"
        disabled={disabled}
        onPress={() => router.replace({pathname: '/account', params: {back: '1'}})}
      />
    </Card>
  );
}
