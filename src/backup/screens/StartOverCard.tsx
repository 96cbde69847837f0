/*
 * Leads to the start-over screen through two dialogs: a warning of the loss, then the offer to
 * save a copy. Nothing is deleted here; that waits for the typed word on StartOverScreen.
 */
import {shareBackup} from '#/backup/backups';
import {onlyHereText} from '#/backup/only-here';
import {clearsSpace} from '#/backup/restore/reset-all-data';
import {appDb} from '#/db/app-db';
import {teamSpace} from '#/sync/capture/state';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {useLabelledWork} from './useLabelledWork';

function whatReturns(): string {
  // Without a team space there is no account to bring records back, and where clearsSpace holds,
  // the deletion reaches the account too. Either way only a copy helps.
  if (teamSpace(appDb) === null || clearsSpace(appDb)) {
    return 'Копия - единственный способ вернуть данные позже.';
  }
  // The trim drops the leading space that would be left if onlyHereText had nothing to say.
  return `${onlyHereText(appDb)} Записи из аккаунта вернутся, когда войдёте в него.`.trim();
}

export function StartOverCard() {
  const {router, appAlert} = useWorkspaceActions();
  const [label, run] = useLabelledWork();

  const goOn = () => router.push('/start-over');
  const askForCopy = () =>
    appAlert(
      'Сначала сохранить копию?',
      `${whatReturns()} Копию можно сохранить в мессенджер, на диск или в папку.`,
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Без копии', style: 'destructive', onPress: goOn},
        {
          text: 'Сохранить копию',
          // The next screen opens only after shareBackup has resolved. If it fails, the user stays
          // on this card with the data still in place.
          onPress: () => run('Готовлю копию…', () => shareBackup().then(goOn)),
        },
      ],
    );
  const ask = () =>
    askBeforeLoss(
      'Удалить все данные?',
      'Объекты, выработка, склад, закупки, деньги, отчёты, прайс и нормы будут удалены. Это для полного перезапуска, например, после теста.',
      'Дальше',
      askForCopy,
    );

  return (
    <Card>
      <Title>Начать сначала</Title>
      <Muted>Удалить все данные приложения и пройти быстрый старт заново.</Muted>
      <Button
        title={label ?? 'Начать сначала'}
        kind="danger"
        disabled={label !== null}
        onPress={ask}
      />
    </Card>
  );
}
