/*
 * Tells the user of restored books that newer records are in the account, and offers to sign in or
 * to go on without it. The card does not check whether it is due: whoever renders it has to ask
 * useBehindAccount first.
 */
import {router} from 'expo-router';
import {goOnWithoutAccount, isBehindAccount} from '#/backup/after-copy';
import {appDb, seedDeps} from '#/db/app-db';
import {readOr} from '#/db/read-or';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';

export function useBehindAccount(): boolean {
  const [isBehind] = useDbQuery(() => readOr(false, () => isBehindAccount(appDb)));
  return isBehind;
}

/** For the home screen after a restore, before anything is entered a second time. */
export function BehindAccountCard() {
  // The sign-in is pushed, so the screen with this card stays beneath it, unlike on
  // BackupRestoreScreen, where the sign-in takes the screen's place.
  return (
    <Card>
      <Title>Записи новее копии - в аккаунте</Title>
      <Muted>
        Войдите, и записи по объектам придут сюда. До этого не вносите их заново: запишутся дважды.
        Приходы на склад, общие доходы и расходы новее копии внесите сами: в аккаунте их нет.
      </Muted>
      <Button
        title="Войти в аккаунт"
        onPress={() => router.push({pathname: '/account', params: {back: '1'}})}
      />
      <Button
        title="Продолжить без входа"
        kind="secondary"
        onPress={() => attempt(() => goOnWithoutAccount(appDb, seedDeps))}
      />
    </Card>
  );
}
