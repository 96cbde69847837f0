import type {PortalClient, PortalComputer} from '#/server/formats/team/cabinet';
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import type {Store} from '../frame/store';

const HOUR = 60 * 60;
/** How long a computer stays in, by the way in which it came. */
const LIFE_SECONDS = {code: 12 * HOUR, number: 90 * 24 * HOUR};
const LONGEST_DESCRIPTION = 200;

/** A computer that was let in. It has the id of the code or the request that it came with. */
export interface Session extends PortalComputer {
  account_id: number;
  way: keyof typeof LIFE_SECONDS;
  ended_at: string | null;
}

export const SESSION_TABLES = `
  CREATE TABLE cabinet_sessions (
    id TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    way TEXT NOT NULL,
    user_agent TEXT,
    ip_net TEXT,
    created_at TEXT NOT NULL,
    last_used_at TEXT,
    expires_at TEXT NOT NULL,
    ended_at TEXT
  );`;

/** What a computer says of itself, made fit to be kept and shown. */
export function describedClient({user_agent, ip_net}: PortalClient): PortalClient {
  const tidy = (text: string | null) =>
    text && [...text.replace(/[\p{Cc}\p{Cf}]/gu, '')].slice(0, LONGEST_DESCRIPTION).join('');
  return {user_agent: tidy(user_agent), ip_net: tidy(ip_net)};
}

export function openSession(
  {store, clock}: Services,
  accountId: number,
  way: Session['way'],
  {id, user_agent, ip_net}: PortalClient & {id: string},
): void {
  store.run(
    'INSERT INTO cabinet_sessions VALUES (?, ?, ?, ?, ?, ?, NULL, ?, NULL)',
    id,
    accountId,
    way,
    user_agent,
    ip_net,
    clock.now(),
    secondsFromNow(clock, LIFE_SECONDS[way]),
  );
}

export function isLive({clock}: Services, session: Session): boolean {
  return session.ended_at === null && clock.now() < session.expires_at;
}

export function liveSession(services: Services, id: string): Session | undefined {
  const session = services.store.get<Session>('SELECT * FROM cabinet_sessions WHERE id = ?', id);
  return session && isLive(services, session) ? session : undefined;
}

/** For all that a computer does in the cabinet. */
export function enterSession(services: Services, id: string): Session {
  const session = liveSession(services, id);
  if (!session) throw new Refusal(403, 'Войдите в кабинет');
  const sql = 'UPDATE cabinet_sessions SET last_used_at = ? WHERE id = ?';
  services.store.run(sql, services.clock.now(), id);
  return session;
}

/** Oldest first, those that are over too. */
export function sessionsOf(store: Store, accountId: number): Session[] {
  return store.all('SELECT * FROM cabinet_sessions WHERE account_id = ? ORDER BY rowid', accountId);
}
