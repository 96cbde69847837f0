/*
 * Lets a computer in by a code that it shows and a signed-in phone types. `issuePairingCode`
 * stores the code's digest, inspecting tells which computer is asking, and approving opens a
 * session under the pairing's own id. Both routes look the code up through `tryCode` and end in
 * `miss` when it doesn't serve, so they share one count of wrong tries.
 */
import {randomUUID} from 'node:crypto';
import {z} from 'zod';
import type {PortalClient} from '#/server/formats/team/cabinet';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {countMiss, refuseGuesser} from '../frame/misses';
import {Refusal} from '../frame/refusal';
import {digestOf, randomText} from '../frame/secrets';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import {describedClient, liveSession, openSession} from './sessions';

/**
 * I, L, O, 0 and 1 are left out, as they are easily confused when read off a screen.
 */
const ALPHABET = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789';
const LIFE_SECONDS = 5 * 60;

/** It belongs to nobody until an account approves it. */
interface Pairing extends PortalClient {
  id: string;
  expires_at: string;
  used: 0 | 1;
}

const Typed = z.object({code: z.string()});

export const pairingCodes: Family = {
  tables: `
    CREATE TABLE pairing_codes (
      id TEXT PRIMARY KEY,
      code_digest TEXT NOT NULL UNIQUE,
      user_agent TEXT,
      ip_net TEXT,
      expires_at TEXT NOT NULL,
      used INTEGER NOT NULL DEFAULT 0
    );`,
  routes: [
    route('POST /razu/portal/inspect', {
      access: 'account',
      json: Typed,
      answer(call, {code}) {
        const pairing = tryCode(call, code);
        // Unknown, used and expired codes all count as misses and get the same answer.
        if (!pairing || !isOpen(call, pairing)) return miss(call);
        const {user_agent, ip_net, expires_at} = pairing;
        return {user_agent, ip_net, expires_at};
      },
    }),
    route('POST /razu/portal/approve', {
      access: 'account',
      json: Typed,
      answer(call, {code}) {
        const pairing = tryCode(call, code);
        // An open code is used up and turned into a session; a used one skips this step, so a
        // repeated approval opens no second session.
        if (pairing && isOpen(call, pairing)) {
          call.store.run('UPDATE pairing_codes SET used = 1 WHERE id = ?', pairing.id);
          openSession(call, call.accountId, 'code', pairing);
        }
        // Covers the new session and an earlier one alike. With no pairing, no live session or
        // another account's session, the ids differ and it is a miss.
        const session = pairing && liveSession(call, pairing.id);
        if (session?.account_id !== call.accountId) return miss(call);
        return {user_agent: session.user_agent, ip_net: session.ip_net, approved: true};
      },
    }),
  ],
};

/** What a computer gets to show; `id` becomes that of its session. */
export function issuePairingCode({store, clock}: Services, client: PortalClient) {
  const {user_agent, ip_net} = describedClient(client);
  const id = randomUUID();
  const code = `${randomText(ALPHABET, 5)}-${randomText(ALPHABET, 5)}`;
  // The values go in by position and must follow the order of the table's columns.
  store.run(
    'INSERT INTO pairing_codes VALUES (?, ?, ?, ?, ?, 0)',
    id,
    codeDigest(code),
    user_agent,
    ip_net,
    secondsFromNow(clock, LIFE_SECONDS),
  );
  // The plain code leaves only here; the table has just its digest.
  return {id, code};
}

/**
 * Issuing and looking up both pass through here, so `abcde fghjk` and `ABCDE-FGHJK` give one
 * digest.
 */
function codeDigest(code: string): string {
  return digestOf(code.toUpperCase().replace(/[\s-]/g, ''));
}

function isOpen({clock}: Services, pairing: Pairing): boolean {
  return !pairing.used && clock.now() < pairing.expires_at;
}

function tryCode(call: Call<'account'>, code: string): Pairing | undefined {
  // Must come before the lookup, so that a blocked account is refused even with a right code.
  refuseGuesser(call, guesserOf(call));
  return call.store.get('SELECT * FROM pairing_codes WHERE code_digest = ?', codeDigest(code));
}

function miss(call: Call<'account'>): Refusal {
  countMiss(call, guesserOf(call));
  return new Refusal(404, 'Код не найден или устарел - обновите страницу на компьютере');
}

/** All codes are open to every account, so it is the account that is counted. */
function guesserOf({accountId}: Call<'account'>): string {
  return `pairing by ${accountId}`;
}
