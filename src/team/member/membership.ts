import type {SQL} from 'drizzle-orm';
import {and, eq, inArray, isNotNull, isNull, sql} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {brigadeReports, teamDrafts, teamState} from '#/db/schema/team';
import {unindexed} from '#/db/unindexed';
import {memberAccount} from '#/ledger/crews/joined-crews';
import {isSignedIn} from '#/server/identity/account-store';

export function memberSyncAllowed(db: Database): boolean {
  return isSignedIn(db);
}

/** The phone acts as a crew member again only once the server has confirmed the account. */
export function resetMemberAccount(db: Database): void {
  db.update(teamState).set({member_account: null}).where(isNotNull(teamState.member_account)).run();
}

export function setMemberHandoversEnabled(db: Database, enabled: boolean): void {
  const member_handovers = Number(enabled);
  db.insert(teamState)
    .values({id: 1, member_handovers})
    .onConflictDoUpdate({target: teamState.id, set: {member_handovers}})
    .run();
}

export const NO_ROOM =
  'У заказчика слишком много ваших нерассмотренных записей. Эта уйдёт сама, когда он решит по прежним';
export const NO_ACCESS =
  'Заказчик закрыл вам доступ к объекту. Запись уйдёт сама, когда он снова его откроет';

/** These stand as the errors of records that go by themselves in a later pass. */
export const PASSING_ERRORS = [NO_ROOM, NO_ACCESS];

const {body} = teamDrafts;

/** After a restore nobody knows whether a held draft has left since, and it goes like any other. */
export const IS_NOT_HELD = sql`iif(json_valid(${body}), ${body} ->> 'held' is null or ${body} ->> 'attempted', 1)`;

/** What an earlier account has left to send waits for that one, and keeps no other from its rest. */
function ofPresentAccount(db: Database, column: SQLiteColumn): SQL | undefined {
  const account = memberAccount(db);
  return account === null ? undefined : eq(unindexed(column), account);
}

/** A withdrawal is as urgent as a record: until it arrives the owner can accept what was deleted. */
export function hasOutgoingDrafts(db: Database): boolean {
  const {status, error} = teamDrafts;
  const isOutgoing = and(inArray(status, ['draft', 'cancelling']), isNull(error), IS_NOT_HELD);
  return hasAny(db, teamDrafts, and(ofPresentAccount(db, teamDrafts.account), isOutgoing));
}

export function hasOutgoingReports(db: Database): boolean {
  const {status, error} = brigadeReports;
  const isOutgoing = and(inArray(status, ['queued', 'withdrawing']), isNull(error));
  return hasAny(db, brigadeReports, and(ofPresentAccount(db, brigadeReports.account), isOutgoing));
}

/** What the phone has for any owner and he lacks, also what he refused or another account has left. */
export const UNSENT_WORK: [SQLiteTable, SQL][] = [
  [teamDrafts, inArray(teamDrafts.status, ['draft', 'cancelling'])],
  [brigadeReports, inArray(brigadeReports.status, ['queued', 'withdrawing'])],
];
