/*
 * Shows the notice stored in the workspace's database as a card, and clears it there when pressed.
 */
import {seedDeps} from '#/db/app-db';
import {readOr} from '#/db/read-or';
import {setTeamNotice, teamNotice} from '#/server/attention/team-notice';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Pressable} from '#/ui/kit/Pressable';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** What team sync has to tell the owner; it stays until he taps it away. */
export function TeamNotice() {
  const db = useWorkspaceDb();
  // The fallback is the same null that stands for no notice, so a read that fails leaves the card
  // out.
  const [notice] = useDbQuery(() => readOr(null, () => teamNotice(db)), [db]);
  if (notice === null) return null;
  // Storing null removes the notice itself, not just this card.
  const hide = () => attempt(() => setTeamNotice(db, null, seedDeps));
  return (
    <Pressable role="button" aria-label={`${notice}. Нажмите, чтобы скрыть`} onPress={hide}>
      <Card>
        <Muted>{`${notice} · скрыть`}</Muted>
      </Card>
    </Pressable>
  );
}
