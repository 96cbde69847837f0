/*
 * Joins the route families into one Hono app and returns it as a plain function from request to
 * response. Creating the server first ensures the tables of all families, then mounts their routes
 * under the API path and their pages at the root of the origin. The services are handed to each
 * route as it serves a request, so state lives there and not in this module. Refusals become
 * responses in a single place.
 */
import {Hono} from 'hono';
import {accounts} from './account/accounts';
import {codeSignIn} from './account/code-sign-in';
import {consents} from './account/consents';
import {accountDeletion} from './account/deletion';
import {devices} from './account/devices';
import {maxSignIn} from './account/max-sign-in';
import {sourceSurvey} from './account/source-survey';
import {assistant} from './assistant';
import {backups} from './backups';
import {CABINET_FAMILIES} from './cabinet/families';
import {content} from './content';
import {CREW_FAMILIES} from './crews/families';
import {feedback} from './feedback';
import type {Family, Route} from './frame/family';
import {misses} from './frame/misses';
import {Refusal} from './frame/refusal';
import type {Services} from './frame/services';
import {notify} from './notify';
import {fiscalReceipts} from './recognition/fiscal-receipts';
import {imports} from './recognition/imports';
import {recognition} from './recognition/routes';
import {reportCommands} from './reports/commands';
import {customerVisits} from './reports/customer-visits';
import {LINK_PATH, reportLinks} from './reports/links';
import {reportSheets} from './reports/render';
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
  misses,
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
  reportLinks,
  customerVisits,
  reportSheets,
  reportCommands,
  assistant,
  spaces,
  spaceFiles,
  changes,
  outputDrafts,
  ...CREW_FAMILIES,
  ...CABINET_FAMILIES,
  backups,
];

/** Whether an address of the origin is the server's; all others are the app's. */
export function isServerPath(pathname: string): boolean {
  // The slash added to both sides makes the match end at a whole segment: '/api/kelo' and
  // '/api/kelo/me' belong to the server, '/api/kelox' does not.
  return [API_PATH, LINK_PATH].some(path => `${pathname}/`.startsWith(`${path}/`));
}

export type Fetch = (request: Request) => Promise<Response>;

/** A small server that stands in for the maker's: it does what the phones rely on and no more. */
export function createStandIn(services: Services): Fetch {
  // Deletion takes the list of the other families as its input, so it is built from the list and
  // cannot be an entry in it.
  const families = [...FAMILIES, accountDeletion(FAMILIES)];
  // The tables have to be there before a request can reach a route. A family without tables adds
  // an empty line to the script.
  services.store.ensureTables(families.map(family => family.tables ?? '').join('\n'));

  const app = new Hono();
  const mount = (base: string, route: Route) =>
    app.on(route.method, base + route.path, ({req}) => route.serve(req.raw, req.param(), services));
  for (const {routes, pages = []} of families) {
    for (const route of routes) mount(API_PATH, route);
    // Pages carry their full path from the origin, hence the empty base.
    for (const page of pages) mount('', page);
  }
  app.notFound(() => new Refusal(404, 'На сервере нет такого адреса.').toResponse());
  // A refusal thrown anywhere in a route keeps its own status and text. Any other error goes to
  // the log, and the phone sees just a general 500.
  app.onError(error => {
    if (error instanceof Refusal) return error.toResponse();
    console.error(error);
    return new Refusal(500, 'Ошибка на сервере. Попробуйте позже.').toResponse();
  });
  // Hono may return a response or a promise of one; the async wrapper makes it a promise in both
  // cases.
  return async request => app.fetch(request);
}
