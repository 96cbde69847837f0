/*
 * Shows a dismissible card while the workspace has unmirrored objects and the stored mark does not
 * say that the hint was read.
 */
import {seedDeps} from '#/db/app-db';
import {getSetting, setSetting} from '#/db/settings';
import {unmirroredObjects} from '#/team/member/routing/targets';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/**
 * The mark is stored under this name, so a renamed key would bring the hint back to those who have
 * dismissed it.
 */
const READ = 'razu_team_member_hint';

/** Tells a crew member, until he has read it, where his records for the owner are entered. */
export function MemberHint() {
  const db = useWorkspaceDb();
  // The mark is checked first, so after a dismissal the objects are no longer looked up.
  const [isDue] = useDbQuery(
    () => getSetting(db, READ) !== '1' && unmirroredObjects(db).length > 0,
    [db],
  );
  if (!isDue) return null;
  const dismiss = () => attempt(() => setSetting(db, READ, '1', seedDeps));
  return (
    <Card>
      <Body bold>Вы в бригаде</Body>
      <Muted>
        Работы и закупки по объектам бригады уходят владельцу на проверку, в ваш учёт не попадают.
        Выбирайте объект с пометкой «Бригада» - в голосе, выработке и закупке.
      </Muted>
      <Button title="Понятно" kind="secondary" onPress={dismiss} />
    </Card>
  );
}
