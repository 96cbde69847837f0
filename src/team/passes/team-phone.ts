import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {KeloClient} from '#/server/client/kelo-client';
import type {RazuApi} from '#/server/client/team/razu-api';
import {authStampOf} from '#/server/identity/account-store';
import type {VerifiedTeamFiles} from '#/sync/files/verified-files';
import type {ApplyContext} from '#/team/owner/apply/application';
import type {CabinetDeps} from '#/team/owner/commands/runner';

export type Stop = () => void;

/** What team work takes from the phone that it runs on. */
export interface TeamPhone {
  db: Database;
  deps: ServiceDeps;
  /** Speaks for whoever is signed in. */
  client: KeloClient;
  scopedClient: (account: number) => KeloClient;
  sessionClient: () => KeloClient;
  /** Ends the requests of both, and lets none begin until the way back is taken. */
  breakOffTeam: () => Stop;
  teamFiles: (api: RazuApi) => VerifiedTeamFiles;
  applyDeps: (api: RazuApi, space: string) => ApplyContext;
  commandDeps: (api: RazuApi, space: string) => CabinetDeps;
  hasFile: (uri: string) => boolean;
  onForeground: (listener: () => void) => Stop;
  onOnline: (listener: () => void) => Stop;
  /** Called row by row, for tables of `db` only. */
  onChangeOf: (tables: readonly string[], listener: () => void) => Stop;
}

/** Lets a burst of changes come to its end. */
export const CHANGE_DELAY_MS = 1500;

export function nowMs({deps}: Pick<TeamPhone, 'deps'>): number {
  return Date.parse(deps.now());
}

/** Calls back when the device, the signed-in identity or the server has become another one. */
export function onSessionChange({db, onChangeOf}: TeamPhone, listener: () => void): Stop {
  let known = authStampOf(db);
  return onChangeOf(['settings'], () => {
    const stamp = authStampOf(db);
    if (stamp === known) return;
    known = stamp;
    listener();
  });
}
