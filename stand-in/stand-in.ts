import {Hono} from 'hono';
import {accounts} from './account/accounts';
import {codeSignIn} from './account/code-sign-in';
import {consents} from './account/consents';
import {accountDeletion} from './account/deletion';
import {devices} from './account/devices';
import {maxSignIn} from './account/max-sign-in';
import {sourceSurvey} from './account/source-survey';
import {backups} from './backups';
import {content} from './content';
import {CREW_FAMILIES} from './crews/families';
import {feedback} from './feedback';
import type {Family} from './frame/family';
import {Refusal} from './frame/refusal';
import type {Services} from './frame/services';
import {notify} from './notify';
import {fiscalReceipts} from './recognition/fiscal-receipts';
import {imports} from './recognition/imports';
import {recognition} from './recognition/routes';
import {changes} from './team/changes';
import {outputDrafts} from './team/output-drafts';
import {spaceFiles} from './team/space-files';
import {spaces} from './team/spaces';
import {versions} from './versions';

export const API_PATH = '/api/kelo';

/** A new family of routes is one more line here. */
const FAMILIES: Family[] = [
  accounts,
  devices,
  codeSignIn,
  maxSignIn,
  consents,
  sourceSurvey,
  content,
  versions,
  feedback,
  notify,
  imports,
  recognition,
  fiscalReceipts,
  spaces,
  spaceFiles,
  changes,
  outputDrafts,
  ...CREW_FAMILIES,
  backups,
];

export type Fetch = (request: Request) => Promise<Response>;

/** A small server that stands in for the maker's: it does what the phones rely on and no more. */
export function createStandIn(services: Services): Fetch {
  const families = [...FAMILIES, accountDeletion(FAMILIES)];
  services.store.ensureTables(families.map(family => family.tables ?? '').join('\n'));

  const app = new Hono().basePath(API_PATH);
  for (const route of families.flatMap(family => family.routes)) {
    app.on(route.method, route.path, ({req}) => route.serve(req.raw, req.param(), services));
  }
  app.notFound(() => new Refusal(404, 'На сервере нет такого адреса.').toResponse());
  app.onError(error => {
    if (error instanceof Refusal) return error.toResponse();
    console.error(error);
    return new Refusal(500, 'Ошибка на сервере. Попробуйте позже.').toResponse();
  });
  return async request => app.fetch(request);
}
