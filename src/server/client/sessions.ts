import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {KeloError} from '#/server/errors';
import {authStampOf, teamAccountOf} from '#/server/identity/account-store';
import {hasAiConsent} from '#/server/identity/ai-consent';
import {ownedClient} from '#/server/identity/owned-client';
import type {KeloClient} from './kelo-client';
import {createKeloClient} from './kelo-client';
import {Line} from './line';
import type {KeloClientDeps} from './pipeline';

/** What a client takes from the device that it runs on. */
export interface ClientDevice extends Pick<
  KeloClientDeps,
  'fetch' | 'formFile' | 'appVersion' | 'versionLabel' | 'deviceModel'
> {
  /** Unless the settings name another. */
  endpoint: string;
}

/** Whether the identity for which a client was made is still the phone's. */
export type SessionCheck = () => boolean;

/** A network error, so that queued work stays on the phone. */
export function sessionChanged(): KeloError {
  return new KeloError('network', 'Сеанс изменился. Задача сохранена на телефоне.');
}

/** The clients of one phone, over its personal database. */
export function createClients(db: Database, device: ClientDevice, deps: ServiceDeps) {
  const {endpoint, fetch, ...described} = device;
  const teamLine = new Line();

  function makeClient(
    allowed: SessionCheck,
    {line = teamLine, autoRegister = true} = {},
  ): KeloClient {
    return createKeloClient({
      line,
      ...described,
      platform: 'android',
      autoRegister,
      fetch: (address, request) =>
        allowed() ? fetch(address, request) : Promise.reject(sessionChanged()),
      getEndpoint: () => getSetting(db, 'llm_endpoint') || endpoint,
      getToken: () => getSetting(db, 'device_token'),
      setToken(token) {
        if (!allowed()) throw new KeloError('network', 'Сеанс изменился.');
        setSetting(db, 'device_token', token, deps);
      },
      hasAiConsent: () => hasAiConsent(db),
    });
  }

  function stillStamped(stamp: string): SessionCheck {
    return () => authStampOf(db) === stamp;
  }

  function requireWorkspaceSession(accountId: number): Promise<SessionCheck> {
    return teamAccountOf(db) === accountId
      ? Promise.resolve(stillStamped(authStampOf(db)))
      : Promise.reject(sessionChanged());
  }

  const client = makeClient(() => true, {line: new Line()});
  return {
    client,
    requireWorkspaceSession,
    scopedClient: (accountId: number) =>
      ownedClient(client, () => requireWorkspaceSession(accountId), makeClient),
    sessionClient: () => makeClient(stillStamped(authStampOf(db)), {autoRegister: false}),
    /** Breaks off all requests but those of `client`, and lets none begin until the way back is taken. */
    breakOffTeam: teamLine.cut,
  };
}
