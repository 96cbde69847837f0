/*
 * Lets an account see the computers that it let in and put them out. Both revoking routes go
 * through `revoke`, which ends the session and cancels its waiting commands. Sessions are marked
 * as ended rather than deleted, so lists must filter them by `isLive`.
 */
import type {PortalComputer} from '#/server/formats/team/cabinet';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import {cancelCommandsOf} from './commands';
import type {Session} from './sessions';
import {isLive, SESSION_TABLES, sessionsOf} from './sessions';
import {endSignInRequests} from './sign-in-requests';

export const computers: Family = {
  tables: SESSION_TABLES,
  routes: [
    route('GET /razu/portal/computers', {
      access: 'account',
      answer: call => ({
        computers: remembered(call)
          .filter(session => isLive(call, session))
          .map(computerView),
      }),
    }),
    route('POST /razu/portal/computers/:computer/revoke', {
      access: 'account',
      answer(call) {
        // Ended sessions are searched too, so a repeated revocation answers ok. A session opened
        // by code, or another account's, gives 404.
        const session = remembered(call).find(({id}) => id === call.params.computer);
        if (!session) throw new Refusal(404, 'Компьютер не найден');
        revoke(call, session);
        return {ok: true};
      },
    }),
    route('POST /razu/portal/revoke', {
      access: 'account',
      answer(call) {
        // Takes sessions of both ways, unlike the list, and then ends the requests that could
        // still let a computer in.
        for (const session of sessionsOf(call.store, call.accountId)) revoke(call, session);
        endSignInRequests(call.store, call.accountId);
        return {ok: true};
      },
    }),
  ],
};

function remembered({store, accountId}: Call<'account'>): Session[] {
  return sessionsOf(store, accountId).filter(session => session.way === 'number');
}

function revoke({store, clock}: Services, {id}: Session): void {
  // `coalesce` keeps the first end time when a session is revoked again.
  const sql = 'UPDATE cabinet_sessions SET ended_at = coalesce(ended_at, ?) WHERE id = ?';
  store.run(sql, clock.now(), id);
  cancelCommandsOf(store, id);
}

/**
 * Names its fields one by one to keep `account_id`, `way` and `ended_at` out of the answer.
 */
function computerView(session: Session): PortalComputer {
  const {id, user_agent, ip_net, created_at, last_used_at, expires_at} = session;
  return {id, user_agent, ip_net, created_at, last_used_at, expires_at};
}
