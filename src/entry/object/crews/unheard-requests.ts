import type {OwnerSession} from '#/crews/requests/owner-session';
import {DomainError} from '#/db/domain-error';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {hasInbox} from '#/ledger/crews/inbox';
import {isObjectShared} from '#/ledger/crews/sharing';
import {isOffline, KeloError} from '#/server/errors';
import {unsettledRequests} from '#/team/owner/apply/acceptance';

const NEEDS_NETWORK =
  'Объект не удалён: сначала нужно узнать у сервера, нет ли на нём новых записей бригад. Удалите его, когда появится связь.';

/**
 * The phone knows of the crews' records only since its last look at the server. Before their object goes
 * it asks once more, and without an answer the object stays.
 */
export async function assertNoneUnheard(
  {
    db,
    client,
    space,
  }: Pick<OwnerSession, 'db' | 'space'> & {client: Pick<OwnerSession['client'], 'team'>},
  objectId: string,
): Promise<void> {
  const mayHaveCrews = hasInbox(db) || readBrigadeMap(db).has(objectId);
  if (!mayHaveCrews || !isObjectShared(db, objectId)) return;
  const waiting = await unsettledRequests(client.team, space, objectId).catch((error: unknown) => {
    throw isOffline(error) ? new KeloError('network', NEEDS_NETWORK) : error;
  });
  if (waiting === 0) return;
  throw new DomainError(
    `На объекте ждут решения записи бригад: ${waiting}. Примите или отклоните их - потом объект можно убрать.`,
  );
}
