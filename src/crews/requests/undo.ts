/*
 * Undoes an accepted request in two steps: the server takes the acceptance back, then the owner's
 * books are cleared of it. The order matters, because the second step works on the request as the
 * server returned it, and a refusal by the server leaves the books untouched.
 */
import {seedDeps} from '#/db/app-db';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {teamExclusive} from '#/team/hosts/team-sync';
import {finishUnaccept} from '#/team/owner/inbox/unaccept';
import {appAlert} from '#/ui/dialogs/app-alert';
import {FormError} from '#/ui/errors/form-error';
import type {OwnerSession} from './owner-session';
import type {Decisions} from './useDecisions';

/** Takes out of the books what an undo or a correction that has begun has left there. */
export async function reverse(
  {db, client, space}: OwnerSession,
  request: OwnerRequest,
  failure: string,
): Promise<void> {
  const result = await teamExclusive(() =>
    finishUnaccept(db, client.team, space, request, seedDeps),
  );
  // Any other result counts as done. The error travels through the decision's runner, which shows
  // it and reads the request again.
  if (result === 'failed') throw new FormError(`${failure} - причина на записи`);
}

export function askToUndo(session: OwnerSession, {id}: OwnerRequest, run: Decisions['run']): void {
  const undo = async () => {
    // Only the id comes from the request on screen.
    const request = await session.client.team.unaccept(session.space, id);
    await reverse(session, request, 'Отменить приёмку не вышло');
  };
  appAlert(
    'Отменить приёмку?',
    'Запись уйдёт из вашего учёта и снова будет ждать приёмки. Бригада сможет её изменить. Если вы её правили, после приёмки поправьте снова.',
    [
      {text: 'Нет', style: 'cancel'},
      {text: 'Отменить приёмку', style: 'destructive', onPress: () => run(undo)},
    ],
  );
}
