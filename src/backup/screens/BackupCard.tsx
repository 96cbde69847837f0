/*
 * Gathers everything the user can do about copies: send one out, restore from one, take back the
 * last replacement of the books, and set up the folder and the cloud. One label runs through it:
 * while a piece of work has set it, it is the title of the first button and locks the others on
 * the card, and it is handed to the folder block as `busy`.
 */
import {accountAfterCopy} from '#/backup/after-copy';
import {safetyCopyDate, shareBackup, undoRestore} from '#/backup/backups';
import {onlyHereText} from '#/backup/only-here';
import {appDb} from '#/db/app-db';
import {formatDate, toIsoDate} from '#/domain';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card, Gap} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {AutoBackupBlock} from './AutoBackupBlock';
import {beginAnew} from './begin-anew';
import {CloudBackupBlock} from './CloudBackupBlock';
import {Cover} from './Cover';
import {useLabelledWork} from './useLabelledWork';

/**
 * Compared with the running label below, so that the cover lies over the card during an undo but
 * not while a copy is being prepared.
 */
const UNDOING = 'Возвращаю…';

/**
 * Null when there is nothing to go back to, which also hides the undo button.
 */
function safetyCopyDay(): string | null {
  const date = safetyCopyDate();
  return date && formatDate(toIsoDate(date));
}

export function BackupCard() {
  const {router} = useWorkspaceActions();
  const [label, run] = useLabelledWork();
  const [safetyDay] = useDbQuery(safetyCopyDay);
  const [onlyHere] = useDbQuery(() => onlyHereText(appDb));
  const busy = label !== null;

  const undo = () =>
    run(UNDOING, async () => {
      // Has to finish first: a failed undo must not announce success, and the text about the
      // account is read from the books that came back.
      await undoRestore();
      beginAnew('/', `Данные возвращены к состоянию до восстановления.${accountAfterCopy(appDb)}`);
    });
  const askToUndo = () =>
    askBeforeLoss(
      'Вернуть как было?',
      `Данные вернутся к состоянию на ${safetyDay} - перед восстановлением из копии или «Начать сначала». Всё, что внесено после, пропадёт.${accountAfterCopy(appDb)}`,
      'Вернуть',
      undo,
    );

  return (
    <Card>
      <Title>Резервная копия</Title>
      {onlyHere !== '' && <Muted>{onlyHere}</Muted>}
      <Muted>
        Сохраняйте копию в мессенджер или на диск - с неё можно восстановиться на новом телефоне.
      </Muted>
      <Button
        title={label ?? 'Сохранить копию'}
        disabled={busy}
        onPress={() => run('Готовлю копию…', shareBackup)}
      />
      <Button
        title="Восстановить из копии"
        kind="secondary"
        disabled={busy}
        onPress={() => router.push('/backup-restore')}
      />
      {safetyDay && (
        <Button
          title="Вернуть данные как было"
          kind="secondary"
          disabled={busy}
          onPress={askToUndo}
        />
      )}
      <AutoBackupBlock busy={busy} />
      <Gap />
      <CloudBackupBlock />
      {label === UNDOING && <Cover label={label} />}
    </Card>
  );
}
