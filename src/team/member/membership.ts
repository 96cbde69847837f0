import {and, eq, inArray, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {brigadeReports, teamDrafts, teamState} from '#/db/schema/team';
import {isSignedIn} from '#/server/identity/account-store';

export function memberSyncAllowed(db: Database): boolean {
  return isSignedIn(db);
}

/** The phone acts as a crew member again only once the server has confirmed the account. */
export function resetMemberAccount(db: Database): void {
  db.update(teamState).set({member_account: null}).where(isNotNull(teamState.member_account)).run();
}

export function hasOutgoingDrafts(db: Database): boolean {
  return hasAny(db, teamDrafts, and(eq(teamDrafts.status, 'draft'), isNull(teamDrafts.error)));
}

export function hasOutgoingReports(db: Database): boolean {
  const {status, error} = brigadeReports;
  return hasAny(db, brigadeReports, and(inArray(status, ['queued', 'withdrawing']), isNull(error)));
}
