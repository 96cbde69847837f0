import {appDb, expoDb, seedDeps} from '#/db/app-db';
import {onTableChange} from '#/db/connection';
import {sameDatabasePath} from '#/db/database-path';
import {onForeground} from '#/platform/app-state';
import {onNetworkChange} from '#/platform/network';
import {keloClient, memberBackgroundClient, scopedKeloClient} from '#/server/clients';
import {deviceTeamFiles} from '#/team/files/device-files';
import type {TeamPhone} from '#/team/passes/team-phone';

export const thisPhone: TeamPhone = {
  db: appDb,
  deps: seedDeps,
  client: keloClient(),
  scopedClient: scopedKeloClient,
  sessionClient: memberBackgroundClient,
  teamFiles: deviceTeamFiles,
  onForeground,
  onOnline: listener =>
    onNetworkChange(online => {
      if (online) listener();
    }),
  onChangeOf: (tables, listener) =>
    onTableChange(({tableName, databaseFilePath}) => {
      if (tables.includes(tableName) && sameDatabasePath(databaseFilePath, expoDb.databasePath)) {
        listener();
      }
    }),
};
