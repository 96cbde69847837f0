/*
 * Builds the whole client from its dependencies. One pipeline is created and handed to each group
 * of calls, so they share its token handling and connection. Most groups are spread into one flat
 * object, while notifications, `razu` and `team` keep their own namespaces.
 */
import {createRazuApi} from '#/server/client/team/razu-api';
import {createTeamApi} from '#/server/client/team/team-api';
import {accountCalls} from './account-calls';
import {backupCalls} from './backup-calls';
import {deviceCalls} from './device-calls';
import {feedbackCalls} from './feedback-calls';
import {importCalls} from './import-calls';
import {modelCalls} from './model-calls';
import {createNotifyApi} from './notify-api';
import type {KeloClientDeps} from './pipeline';
import {Pipeline} from './pipeline';
import {reportCalls} from './report-calls';

/** One method for each operation of the server. Token and address are read anew for every request. */
export function createKeloClient(deps: KeloClientDeps) {
  // Create one pipeline per client: calls that start together share a single registration through
  // it. In the spreads below, a method name used by two groups would silently go to the later one.
  const pipeline = new Pipeline(deps);
  return {
    ...deviceCalls(pipeline),
    ...accountCalls(pipeline),
    ...feedbackCalls(pipeline, deps),
    ...modelCalls(pipeline),
    ...importCalls(pipeline),
    ...reportCalls(pipeline),
    ...backupCalls(pipeline),
    notify: createNotifyApi(pipeline),
    razu: createRazuApi(pipeline),
    team: createTeamApi(pipeline),
  };
}

export type KeloClient = ReturnType<typeof createKeloClient>;
