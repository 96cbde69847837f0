import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {localDay} from '#/domain';
import type {TeamApi} from '#/server/client/team/team-api';
import {OwnerReport, Settlement} from '#/server/formats/team/crew-reports';
import type {Member} from '#/server/formats/team/crews';
import {hasPulled} from '#/sync/capture/state';
import {lastCrews, loadCrews} from '#/team/crews/crew-list';
import {keepAnswer, lastAnswer} from '#/team/crews/last-answers';
import type {PayoutRow} from './payout-rows';
import {editBaseOf} from './payout-rows';
import {listPayouts} from './payouts';

const STATUSES = ['submitted', 'accepted', 'returned'] as const;

/** Of each status, the latest: those of years would be too much to keep. */
const KEPT_REPORTS = 30;

const {id, member_id, brigade, object_id, total, accepted_at} = OwnerReport.shape;
const AcceptedCrewReport = z.object({id, member_id, brigade, object_id, total, accepted_at});
export type AcceptedCrewReport = z.infer<typeof AcceptedCrewReport>;

const Answers = z.object({
  settlement: Settlement,
  accepted: z.array(AcceptedCrewReport),
  reports: z.array(OwnerReport),
  /** What the server had of each payout before it was asked, as far as the phone knew. */
  counted: z.array(z.object({id: z.string(), object_id: z.string(), amount: z.number()})),
});

/** What the server has said of the owner's accounts with his crews. */
export type Accounts = z.infer<typeof Answers> & {members: readonly Member[]; day: string};

function countedPayouts(db: Database): Accounts['counted'] {
  const counts = ({status}: PayoutRow) => status === 'sent' || status === 'cancel_queued';
  return listPayouts(db)
    .filter(counts)
    .map(row => {
      const {object_id, amount} = editBaseOf(row) ?? row;
      return {id: row.id, object_id, amount};
    });
}

/** Payouts are to be synced before it: those that come later count on top of the answer. */
export async function loadAccounts(
  db: Database,
  api: TeamApi,
  space: string,
  deps: ServiceDeps,
): Promise<Accounts> {
  const counted = countedPayouts(db);
  const [settlement, lists] = await Promise.all([
    api.settlement(space),
    Promise.all(STATUSES.map(status => api.allMemberReports(space, status))),
    loadCrews(db, api, space, deps),
  ]);
  const reports = lists.flat();
  const accepted = reports.filter(({status}) => status === 'accepted');
  const answers = {settlement, accepted, reports, counted};
  const kept = lists.flatMap(list => list.slice(0, KEPT_REPORTS));
  const slim = z.array(AcceptedCrewReport).parse(accepted);
  // Restored books lack payouts that the answer counts.
  if (hasPulled(db)) {
    keepAnswer(db, 'accounts', space, {...answers, accepted: slim, reports: kept}, deps);
  }
  const members = lastCrews(db, space)?.members ?? [];
  return {...answers, members, day: localDay(deps.now())};
}

/** As they were last loaded. */
export function lastAccounts(db: Database, space: string): Accounts | null {
  const known = lastAnswer(db, 'accounts', space, Answers);
  return known && {...known, members: lastCrews(db, space)?.members ?? []};
}

/** For the time without a network: once a day, and after a report was accepted or a payout made. */
export async function refreshAccounts(
  db: Database,
  api: TeamApi,
  space: string,
  deps: ServiceDeps,
): Promise<void> {
  if (!lastCrews(db, space)?.members.length) return;
  const known = lastAccounts(db, space);
  if (known?.day === localDay(deps.now())) {
    const present = {settlement: await api.settlement(space), counted: countedPayouts(db)};
    if (figures(known) === figures(present)) return;
  }
  await loadAccounts(db, api, space, deps);
}

function figures({settlement, counted}: Pick<Accounts, 'settlement' | 'counted'>): string {
  const rows = settlement.rows.map(({member_id, object_id, accepted, payouts}) => {
    return [member_id, object_id, accepted, payouts];
  });
  return JSON.stringify([rows, counted]);
}
