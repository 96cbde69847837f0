import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {KeloClient} from '#/server/client/kelo-client';
import type {AcceptedRates} from '#/server/client/team/request-calls';
import {scopedKeloClient} from '#/server/clients';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {spaceOf} from '#/sync/capture/state';
import {deviceApplyDeps} from '#/sync/files/attachments';
import {errorText} from '#/sync/pass/failures';
import {refreshOwnerInbox, teamExclusive} from '#/team/hosts/team-sync';
import {acceptRequest, applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {noteChoices} from '#/team/owner/apply/known-choices';
import type {MaterialChoices} from '#/team/owner/apply/material-choice';
import {atPricesOfDay} from '#/team/owner/apply/prices-of-day';
import {materialFirst} from '#/team/owner/apply/request-terms';
import {lostAcceptances} from '#/team/owner/inbox/waiting';
import type {Workspace} from '#/ui/workspace/context';

/** What the owner's decisions on his crews' requests go through. */
export interface OwnerSession {
  db: Database;
  account: number;
  client: KeloClient;
  space: string;
}

/** Null until somebody is signed in and the server has confirmed his space. */
export function ownerSession({db, account}: Workspace): OwnerSession | null {
  const space = spaceOf(db, account);
  if (account === null || space === null) return null;
  return {db, account, client: scopedKeloClient(account), space};
}

/** Enters what is accepted and not in the books. What fails is named on its record, and the next pass tries again. */
export async function bookAccepted({db, client, space}: OwnerSession): Promise<void> {
  const context = deviceApplyDeps(client.razu, space);
  await teamExclusive(() => applyApprovedRequests(db, client.team, space, context)).catch(() => {});
}

export async function acceptNow(
  session: OwnerSession,
  request: OwnerRequest,
  choices: MaterialChoices,
  rates: AcceptedRates,
): Promise<void> {
  const {db, client, space} = session;
  const context = deviceApplyDeps(client.razu, space);
  noteChoices(db, request, choices, seedDeps);
  await teamExclusive(() =>
    acceptRequest(db, client.team, space, request, context, choices, rates),
  );
  // What the crew has used of it may have waited for that.
  if (request.kind === 'purchase') await bookAccepted(session);
}

/** Never fails. A refresh ends in reversals, so no pass may overlap it. */
export function fetchInbox({account}: OwnerSession, forced = true): Promise<void> {
  return teamExclusive(() => refreshOwnerInbox(account, forced)).catch((error: unknown) =>
    console.warn('team inbox', errorText(error)),
  );
}

/** The object's requests that were accepted and are not in the books yet. */
export async function toApplyOn({db, client, space}: OwnerSession, objectId: string) {
  const requests = await client.team.toApply(space, objectId);
  return materialFirst([
    ...lostAcceptances(db, objectId),
    ...requests.filter(request => request.object_id === objectId),
  ]);
}

export async function pendingOn({db, client, space}: OwnerSession, objectId: string) {
  const pending = await client.team.requests(space, {status: 'pending', object: objectId});
  return materialFirst(atPricesOfDay(db, pending));
}
