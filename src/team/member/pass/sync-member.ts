/*
 * Reads the member's shared objects first and then runs the steps one after another, each awaited
 * before the next. A failed read is kept and thrown only at the end, so it does not hold up what
 * is to be sent. No step runs once the phone has no member account.
 */
import type {Database} from '#/db/database';
import {memberAccount} from '#/ledger/crews/joined-crews';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import type {TeamApi} from '#/server/client/team/team-api';
import {isPermanentTeamError} from '#/sync/pass/failures';
import {syncMemberHandovers} from '#/team/member/handovers/sync-handovers';
import {refreshBrigadePayouts} from '#/team/member/payouts/received-payouts';
import {refreshBrigadeReports, sendBrigadeReports} from '#/team/member/reports/report-pass';
import type {PassContext} from './pass-context';
import {refreshMemberObjects} from './refresh-objects';
import {sendDrafts} from './sends';
import {refreshDraftStatuses} from './statuses';

type Step = (db: Database, api: TeamApi, context: PassContext) => Promise<unknown>;

/** In this order; the failure of one ends the pass. */
const STEPS: readonly Step[] = [
  sendDrafts,
  (db, api, context) => sendBrigadeReports(db, api, brigadeReportWriter, context),
  (db, api, {now, newId}) => refreshDraftStatuses(db, api, now, newId),
  (db, api, context) => refreshBrigadeReports(db, api, brigadeReportWriter, context),
  refreshBrigadePayouts,
  syncMemberHandovers,
];

/** Brings a crew member's phone and the server into step. */
export async function syncMember(db: Database, api: TeamApi, context: PassContext): Promise<void> {
  // Records leave even when the objects could not be read.
  const failure = await refreshMemberObjects(db, api, context.now).then(
    () => null,
    (error: unknown) => ({error}),
  );
  if (memberAccount(db) === null) {
    if (failure) throw failure.error;
    return;
  }
  // Sending precedes the reading of statuses, so a draft that a decision sets free leaves with the
  // next pass.
  for (const step of STEPS) await step(db, api, context);
  // A lasting refusal is dropped here; only a failure that may pass is reported to the caller.
  if (failure && !isPermanentTeamError(failure.error)) throw failure.error;
}
