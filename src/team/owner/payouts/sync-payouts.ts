import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {TeamApi} from '#/server/client/team/team-api';
import {sentLength} from '#/server/formats/team/rows';
import {hasPulled} from '#/sync/capture/state';
import {readPages} from '#/sync/pass/pages';
import {mergePayouts} from './merge';
import type {SendingApi} from './sends';
import {sendPayouts} from './sends';

type ListingApi = Pick<TeamApi, 'payouts'>;

/** The list is read whatever became of the sending: it tells what a lost answer would have. */
export async function syncPayouts(
  db: Database,
  api: SendingApi & ListingApi,
  space: string,
  clock: ServiceDeps,
): Promise<void> {
  // In restored books the pull would bring back the expense of a payout that was just found cancelled.
  if (!hasPulled(db)) return;
  try {
    await sendPayouts(db, api, space, clock);
  } finally {
    await readPages(async paging => {
      const page = await api.payouts(space, paging);
      mergePayouts(db, page, clock);
      return sentLength(page.payouts);
    });
  }
}
