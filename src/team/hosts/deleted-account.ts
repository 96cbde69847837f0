import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {inBulk} from '#/db/immediately';
import {teamInbox} from '#/db/schema/team';
import {releaseReserves} from '#/ledger/crews/reserve';
import {readTeamState} from '#/sync/capture/state';
import {releaseSpace} from '#/sync/pass/space';
import {revokeBrigadeObjects} from '#/team/member/mirror/materialize';

/**
 * The books leave their account, and whoever is signed in next takes them over. What waited for an
 * answer of its crews is let go.
 */
export function releaseBooks(db: Database, deps: ServiceDeps): void {
  inBulk(db, tx => {
    releaseSpace(tx);
    releaseReserves(tx, deps);
    tx.delete(teamInbox).run();
  });
}

/**
 * The server has deleted the account with its space, its crews and its places in others' crews, and
 * will never answer for it again. The records stay.
 */
export function forgetTeamAccount(db: Database, account: number, deps: ServiceDeps): void {
  inBulk(db, tx => {
    revokeBrigadeObjects(tx, account, deps.now());
    if (readTeamState(tx).account === account) releaseBooks(tx, deps);
  });
}
