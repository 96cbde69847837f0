/*
 * Gathers the app's database, server clients, file access and platform events into the one
 * `TeamPhone` that the team passes work with. `keloClient` is called once, as the module loads,
 * whereas `scopedKeloClient` is handed over uncalled.
 */
import {appDb, onAppTableChange, seedDeps} from '#/db/app-db';
import {onForeground} from '#/platform/app-state';
import {fileExists} from '#/platform/kept-files';
import {onOnline} from '#/platform/network';
import {
  breakOffTeamRequests,
  keloClient,
  memberBackgroundClient,
  scopedKeloClient,
} from '#/server/clients';
import {deviceApplyDeps, deviceCommandDeps} from '#/sync/files/attachments';
import {deviceTeamFiles} from '#/sync/files/device-files';
import type {TeamPhone} from '#/team/passes/team-phone';

export const thisPhone: TeamPhone = {
  db: appDb,
  deps: seedDeps,
  client: keloClient(),
  scopedClient: scopedKeloClient,
  sessionClient: memberBackgroundClient,
  breakOffTeam: breakOffTeamRequests,
  teamFiles: deviceTeamFiles,
  applyDeps: deviceApplyDeps,
  commandDeps: deviceCommandDeps,
  hasFile: fileExists,
  onForeground,
  onOnline,
  onChangeOf: onAppTableChange,
};
