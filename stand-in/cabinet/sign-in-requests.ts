/*
 * Keeps short-lived requests to sign in on a computer, each of which the account confirms by
 * picking the number that the computer shows. `askSignIn` stores a request with three numbers and
 * returns the right one; the account then lists its open requests, and approves or denies one.
 * Both answers pass through `end`, which closes the row before a session is opened. The state is
 * shared between the `cabinet_sign_ins` table and the sessions, since a live session under a
 * request's id marks it as approved.
 */
import {randomInt, randomUUID} from 'node:crypto';
import {z} from 'zod';
import type {PortalClient, PortalRequest} from '#/server/formats/team/cabinet';
import {PortalChoice} from '#/server/formats/team/cabinet';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import type {Store} from '../frame/store';
import {describedClient, liveSession, openSession} from './sessions';

const LIFE_SECONDS = 2 * 60;
const CHOICES = 3;

interface Row extends PortalClient {
  id: string;
  number: number;
  choices: string;
  expires_at: string;
  ended: 0 | 1;
}

export const signInRequests: Family = {
  tables: `
    CREATE TABLE cabinet_sign_ins (
      id TEXT PRIMARY KEY,
      account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
      user_agent TEXT,
      ip_net TEXT,
      number INTEGER NOT NULL,
      choices TEXT NOT NULL,
      expires_at TEXT NOT NULL,
      ended INTEGER NOT NULL DEFAULT 0
    );`,
  routes: [
    route('GET /razu/portal/requests', {
      access: 'account',
      answer: call => ({
        requests: requestsOf(call)
          .filter(request => isOpen(call, request))
          .map(requestView),
      }),
    }),
    route('POST /razu/portal/requests/:request/approve', {
      access: 'account',
      json: z.object({number: PortalChoice}),
      answer(call, {number}) {
        const request = ownRequest(call);
        const isRight = number === request.number;
        // A repeated approval with the right number succeeds again while its session lives.
        // Without this line the repeat would reach `end` and get its 409.
        if (isRight && liveSession(call, request.id)) return {ok: true};
        // Runs for a right and a wrong number alike, so one wrong pick uses the request up. It
        // throws for an approved, ended or expired request, and then no session is opened.
        end(call, request);
        // Returned, not thrown: the request stays ended, and there is no second guess.
        if (!isRight) {
          return new Refusal(403, 'Число не совпало - вход отклонён. Начните заново на компьютере');
        }
        openSession(call, call.accountId, 'number', request);
        return {ok: true};
      },
    }),
    route('POST /razu/portal/requests/:request/deny', {
      access: 'account',
      answer(call) {
        end(call, ownRequest(call));
        return {ok: true};
      },
    }),
  ],
};

/** Gives the number that the computer shows; `id` becomes that of its session. */
export function askSignIn({store, clock}: Services, accountId: number, client: PortalClient) {
  const {user_agent, ip_net} = describedClient(client);
  const id = randomUUID();
  const choices = drawChoices();
  // `randomInt` leaves out its upper bound, so the index is 0, 1 or 2 and the element exists.
  const number = choices[randomInt(CHOICES)]!;
  store.run(
    'INSERT INTO cabinet_sign_ins VALUES (?, ?, ?, ?, ?, ?, ?, 0)',
    id,
    accountId,
    user_agent,
    ip_net,
    number,
    JSON.stringify(choices),
    secondsFromNow(clock, LIFE_SECONDS),
  );
  return {id, number};
}

export function endSignInRequests(store: Store, accountId: number): void {
  store.run('UPDATE cabinet_sign_ins SET ended = 1 WHERE account_id = ?', accountId);
}

function drawChoices(): number[] {
  const drawn = new Set<number>();
  // The set swallows duplicates, so the loop draws until there are three different numbers, each
  // from 10 to 99.
  while (drawn.size < CHOICES) drawn.add(randomInt(10, 100));
  return [...drawn];
}

function requestsOf({store, accountId}: Call<'account'>): Row[] {
  return store.all('SELECT * FROM cabinet_sign_ins WHERE account_id = ? ORDER BY rowid', accountId);
}

function ownRequest(call: Call<'account'>): Row {
  // Searching only the account's own rows makes another account's request look the same as an
  // unknown id: 404.
  const request = requestsOf(call).find(({id}) => id === call.params.request);
  if (!request) throw new Refusal(404, 'Запрос на вход не найден');
  return request;
}

function isOpen({clock}: Services, request: Row): boolean {
  // Both moments are compared as strings, and at the very moment of expiry the request is already
  // closed.
  return !request.ended && clock.now() < request.expires_at;
}

/** A request takes one answer. */
function end(services: Services, request: Row): void {
  // Comes before the check below, because an approved request has also ended and would otherwise
  // be reported as out of date.
  if (liveSession(services, request.id)) {
    throw new Refusal(409, 'Этот вход уже разрешён - отзовите компьютер в «Аккаунте»');
  }
  if (!isOpen(services, request)) throw new Refusal(410, 'Запрос на вход устарел');
  services.store.run('UPDATE cabinet_sign_ins SET ended = 1 WHERE id = ?', request.id);
}

function requestView({id, user_agent, ip_net, expires_at, choices}: Row): PortalRequest {
  // Leaves out `number`, so that the list shows the three choices but not which of them is right.
  return {id, user_agent, ip_net, expires_at, choices: JSON.parse(choices) as number[]};
}
