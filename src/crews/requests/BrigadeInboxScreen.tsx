import {useEffect} from 'react';
import {inboxViews} from '#/team/owner/inbox/stored-requests';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspace} from '#/ui/workspace/context';
import {InboxCard} from './InboxCard';
import {fetchInbox, ownerSession} from './owner-session';

export function BrigadeInboxScreen({id}: {id: string}) {
  const workspace = useWorkspace();
  const {db} = workspace;
  const version = useTableVersion(['_team_inbox']);
  const [req, reload] = useDbQuery(() => inboxViews(db, {requestId: id})[0], [db, id, version]);
  const session = ownerSession(workspace);

  // A notification can be ahead of the stored copy.
  const isMissing = !req;
  useEffect(() => {
    const asking = isMissing && ownerSession(workspace);
    if (asking) void fetchInbox(asking).then(reload);
  }, [isMissing, workspace, reload]);

  return (
    <Screen>
      {req && session ? (
        <InboxCard key={`${req.id}:${req.status}`} session={session} req={req} onChanged={reload} />
      ) : (
        <Card>
          <Muted>
            {req
              ? 'Записи бригад видит владелец, который вошёл в аккаунт и работает с бригадами.'
              : 'Запись уже принята, отклонена или отменена - она в ленте объекта.'}
          </Muted>
        </Card>
      )}
    </Screen>
  );
}
