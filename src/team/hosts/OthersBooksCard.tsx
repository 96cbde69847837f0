/*
 * Shows a card while `othersBooks` has texts for the app's database, and nothing otherwise.
 * Pressing its button opens a dialog, and only the confirming choice there runs `takeOver`, which
 * changes the books.
 */
import {appDb, seedDeps} from '#/db/app-db';
import {othersBooks} from '#/team/passes/books-account';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {releaseBooks} from './deleted-account';
import {requestTeamRetry} from './team-sync';

function takeOver(): void {
  // The retry is asked for only when the release went through; after a failure the books still
  // belong to the other account and there is nothing to take over.
  if (attempt(() => releaseBooks(appDb, seedDeps))) requestTeamRetry();
}

/** Tells whoever has signed in beside the books of another account, and gives him the way to take them over. */
export function OthersBooksCard() {
  const {appAlert} = useWorkspaceActions();
  const [texts] = useDbQuery(() => othersBooks(appDb));
  if (!texts) return null;
  const ask = () =>
    appAlert('Перенести записи?', texts.question, [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Перенести', onPress: takeOver},
    ]);
  return (
    <Card>
      <Title>Записи из другого аккаунта</Title>
      <Muted>{texts.standing}</Muted>
      <Muted>{texts.advice}</Muted>
      <Button title="Перенести в этот аккаунт" kind="secondary" onPress={ask} />
    </Card>
  );
}
