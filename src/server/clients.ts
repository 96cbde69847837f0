import {appDb, seedDeps} from '#/db/app-db';
import {appVersion, deviceModel, versionLabel} from '#/platform/app-info';
import {formFile} from '#/platform/form-file';
import {sendRequest} from '#/platform/http';
import {serverOrigin} from '#/platform/server-origin';
import type {KeloClient} from '#/server/client/kelo-client';
import type {SessionCheck} from '#/server/client/sessions';
import {createClients} from '#/server/client/sessions';
import {withSentPhoto} from '#/server/files/sent-photo';

export {KeloError} from './errors';

export const PROD_ENDPOINT = `${serverOrigin}/api/kelo`;

const clients = createClients(
  appDb,
  {
    endpoint: PROD_ENDPOINT,
    fetch: sendRequest,
    formFile: file => withSentPhoto(file, formFile),
    appVersion,
    versionLabel,
    deviceModel,
  },
  seedDeps,
);

/** Speaks for whoever is signed in when a request leaves. */
export function keloClient(): KeloClient {
  return clients.client;
}

export function useWorkspaceClient(): () => KeloClient {
  return keloClient;
}

/** For a workspace's account: every call fails unless that account is the confirmed one. */
export function scopedKeloClient(accountId: number): KeloClient {
  return clients.scopedClient(accountId);
}

export function requireWorkspaceSession(accountId: number): Promise<SessionCheck> {
  return clients.requireWorkspaceSession(accountId);
}

/** For a crew screen: bound to the identity of this moment, and never registers the device. */
export const sharedSessionClient: () => KeloClient = clients.sessionClient;

/** Until the given function is called. */
export const breakOffTeamRequests = clients.breakOffTeam;

/** The same for a crew member's work in the background. */
export const memberBackgroundClient: () => KeloClient = clients.sessionClient;
