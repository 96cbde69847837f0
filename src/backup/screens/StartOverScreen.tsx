/*
 * Deletes all the data once the user has typed the word. The button hands deleteAll to
 * useLabelledWork, whose label puts up the Cover before startOver begins; then beginAnew clears
 * the screens and opens the onboarding. Where the deletion would reach the account as well, a
 * warning above the form offers to sign out first.
 */
import {useState} from 'react';
import {askToSignOut} from '#/account/sign-out';
import {startOver} from '#/backup/backups';
import {cloudEnabled} from '#/backup/cloud/cloud-backup';
import {onlyHereText} from '#/backup/only-here';
import {clearsSpace} from '#/backup/restore/reset-all-data';
import {appDb} from '#/db/app-db';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {beginAnew} from './begin-anew';
import {Cover} from './Cover';
import {useLabelledWork} from './useLabelledWork';

/**
 * The typed text is trimmed and put in upper case before it is compared, so « удалить » passes and
 * «удалит» does not.
 */
const WORD = 'УДАЛИТЬ';

async function deleteAll(): Promise<void> {
  // Has to finish first: beginAnew leaves this screen and reports the data as deleted, which must
  // not happen when startOver fails.
  await startOver();
  beginAnew(
    '/onboarding',
    'Данные удалены. Если передумали - «Ещё → Данные и копии → Вернуть данные как было».',
  );
}

export function StartOverScreen() {
  const [typed, setTyped] = useState('');
  // The label is cleared when the work ends, whether it succeeded or not, so a failed deletion
  // takes the Cover away and gives the form back.
  const [label, run] = useLabelledWork();
  // Decides only whether the server copy is mentioned. Starting over leaves the earlier copies on
  // the server, while switching off in CloudBackupBlock deletes them.
  const [sendsCopies] = useDbQuery(cloudEnabled);
  return (
    <Screen>
      <AccountWarning />
      <Card>
        <Title>Начать сначала</Title>
        <Body>
          Удалятся все объекты, выработка, склад, закупки, деньги, отчёты, прайс и нормы, а также
          неразобранные голосовые и чеки в очереди. Приложение откроется как новое.
        </Body>
        <Muted>
          Останутся: тема и папка автокопии. Сразу после удаления данные ещё можно вернуть: «Ещё →
          Данные и копии → Вернуть данные как было».
        </Muted>
        <Muted>Автокопии в папке со временем заменятся новыми - старые не вечны.</Muted>
        {sendsCopies && (
          <Muted>
            Копия на сервере на этом телефоне выключится. Прежние копии останутся на сервере, и
            откроет их только ваш ключ восстановления.
          </Muted>
        )}
        <Field
          label={`Чтобы подтвердить, напишите ${WORD}`}
          placeholder={WORD}
          value={typed}
          onChangeText={setTyped}
        />
        <Button
          title="Удалить всё и начать сначала"
          kind="danger"
          disabled={typed.trim().toUpperCase() !== WORD}
          onPress={() => run('Удаляю…', deleteAll)}
        />
      </Card>
      <Button title="Отмена" kind="secondary" onPress={() => leave('/menu/data')} />
      {label && <Cover label={label} />}
    </Screen>
  );
}

/** Whoever gives an old phone away means to empty that phone alone. */
function AccountWarning() {
  const {appAlert} = useWorkspaceActions();
  // The same condition steers whatReturns in StartOverCard, so the dialog there and this warning
  // agree on whether the account keeps its records.
  const [isShown] = useDbQuery(() => clearsSpace(appDb));
  if (!isShown) return null;
  return (
    <WarnCard>
      <Body bold>
        Вы вошли в аккаунт: записи удалятся и на сервере, и на других ваших устройствах.
      </Body>
      <Button
        title="Сначала выйти из аккаунта"
        kind="secondary"
        onPress={() => askToSignOut(appAlert, onlyHereText(appDb))}
      />
    </WarnCard>
  );
}
