/*
 * Shows one crew request by its id, read from the local database. If the request is not stored,
 * the inbox is fetched, and the query can then find it. Without an owner session, or while there
 * is no request, a short explanation takes the place of the card.
 */
import {useEffect} from 'react';
import {inboxViews} from '#/team/owner/inbox/stored-requests';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspace} from '#/ui/workspace/context';
import {InboxCard} from './InboxCard';
import {fetchInbox, ownerSession} from './owner-session';

export function BrigadeInboxScreen({id}: {id: string}) {
  const workspace = useWorkspace();
  const {db} = workspace;
  const [req] = useDbQuery(() => inboxViews(db, {requestId: id})[0], [db, id]);
  const session = ownerSession(workspace);

  // A notification can be ahead of the stored copy.
  const isMissing = !req;
  // Depends on whether the request is missing, not on the request itself, so its updates start no
  // further fetch.
  useEffect(() => {
    const asking = isMissing && ownerSession(workspace);
    if (asking) void fetchInbox(asking);
  }, [isMissing, workspace]);

  return (
    <Screen>
      {req && session ? (
        <InboxCard key={req.id} session={session} req={req} />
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
