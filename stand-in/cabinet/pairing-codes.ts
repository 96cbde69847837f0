import {randomUUID} from 'node:crypto';
import {z} from 'zod';
import type {PortalClient} from '#/server/formats/team/cabinet';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {Refusal} from '../frame/refusal';
import {digestOf, randomText} from '../frame/secrets';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import {describedClient, liveSession, openSession} from './sessions';

const ALPHABET = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789';
const LIFE_SECONDS = 5 * 60;
const MOST_MISSES = 10;
const MISSES_SECONDS = 10 * 60;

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
    );
    CREATE TABLE pairing_misses (
      account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
      missed_at TEXT NOT NULL
    );`,
  routes: [
    route('POST /razu/portal/inspect', {
      access: 'account',
      json: Typed,
      answer(call, {code}) {
        const pairing = tryCode(call, code);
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
        if (pairing && isOpen(call, pairing)) {
          call.store.run('UPDATE pairing_codes SET used = 1 WHERE id = ?', pairing.id);
          openSession(call, call.accountId, 'code', pairing);
        }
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
  store.run(
    'INSERT INTO pairing_codes VALUES (?, ?, ?, ?, ?, 0)',
    id,
    codeDigest(code),
    user_agent,
    ip_net,
    secondsFromNow(clock, LIFE_SECONDS),
  );
  return {id, code};
}

function codeDigest(code: string): string {
  return digestOf(code.toUpperCase().replace(/[\s-]/g, ''));
}

function isOpen({clock}: Services, pairing: Pairing): boolean {
  return !pairing.used && clock.now() < pairing.expires_at;
}

function tryCode({store, clock, accountId}: Call<'account'>, code: string): Pairing | undefined {
  const forgiven = secondsFromNow(clock, -MISSES_SECONDS);
  store.run('DELETE FROM pairing_misses WHERE missed_at <= ?', forgiven);
  const misses = store.all('SELECT 1 FROM pairing_misses WHERE account_id = ?', accountId);
  if (misses.length >= MOST_MISSES) {
    throw new Refusal(429, 'Слишком много неверных кодов - попробуйте через 10 минут');
  }
  return store.get('SELECT * FROM pairing_codes WHERE code_digest = ?', codeDigest(code));
}

/** To be returned: a refusal that is thrown would take the count back. */
function miss({store, clock, accountId}: Call<'account'>): Refusal {
  store.run('INSERT INTO pairing_misses VALUES (?, ?)', accountId, clock.now());
  return new Refusal(404, 'Код не найден или устарел - обновите страницу на компьютере');
}
