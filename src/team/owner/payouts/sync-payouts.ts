import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {TeamApi} from '#/server/client/team/team-api';
import {mergePayouts} from './merge';
import type {SendingApi} from './sends';
import {sendPayouts} from './sends';

type ListingApi = Pick<TeamApi, 'payouts'>;

const PAGE = 500;
const MOST_READ = 5000;

/** The list is read whatever became of the sending: it tells what a lost answer would have. */
export async function syncPayouts(
  db: Database,
  api: SendingApi & ListingApi,
  space: string,
  clock: ServiceDeps,
): Promise<void> {
  try {
    await sendPayouts(db, api, space, clock);
  } finally {
    await reconcilePayouts(db, api, space, clock);
  }
}

/** Gives the number of payouts that were new or changed. */
export async function reconcilePayouts(
  db: Database,
  api: ListingApi,
  space: string,
  clock: ServiceDeps,
): Promise<number> {
  let changed = 0;
  for (let offset = 0; offset < MOST_READ; offset += PAGE) {
    const page = await api.payouts(space, {limit: PAGE, offset});
    changed += mergePayouts(db, page, clock);
    if (page.payouts.length < PAGE) break;
  }
  return changed;
}
