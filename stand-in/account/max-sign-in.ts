/*
 * Signs a device in by a phone number that comes from the MAX messenger. The start route creates a
 * pending login and hands out a token and a three-digit code; confirmMaxLogin adds the number and
 * makes the login confirmed; the device's next status request turns that into a sign-in and closes
 * the login as done. Token and code are stored as digests, so every lookup digests what it was
 * given.
 */
import {z} from 'zod';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {Refusal} from '../frame/refusal';
import {digestOf, randomDigits, randomHex} from '../frame/secrets';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import type {Store} from '../frame/store';
import {accountView, DataIdSchema, signIn} from './accounts';
import {phoneNumber} from './addresses';

const LOGIN_SECONDS = 5 * 60;

interface Login {
  /**
   * A pending login has an empty phone, a confirmed one holds the number, and a done one has had
   * it blanked again.
   */
  state: 'pending' | 'confirmed' | 'done';
  /** Held from the confirmation until the device has asked. */
  phone: string;
  /**
   * Compared as text with clock.now(), so both need one format that sorts by time.
   */
  expires_at: string;
}

export const maxSignIn: Family = {
  tables: `
    CREATE TABLE max_logins (
      token_digest TEXT PRIMARY KEY,
      device_id INTEGER NOT NULL REFERENCES devices,
      code_digest TEXT NOT NULL,
      expires_at TEXT NOT NULL,
      state TEXT NOT NULL DEFAULT 'pending',
      phone TEXT NOT NULL DEFAULT ''
    );
    CREATE TABLE max_accounts (
      account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE
    );`,
  routes: [
    route('POST /auth/max/start', {
      access: 'device',
      answer({store, clock, messenger, deviceId}) {
        if (!messenger) throw new Refusal(409, 'Вход через MAX на этом сервере не подключён.');
        const token = randomHex(32);
        const code = randomDigits(3);
        store.insert(
          'INSERT INTO max_logins (token_digest, device_id, code_digest, expires_at) VALUES (?, ?, ?, ?)',
          digestOf(token),
          deviceId,
          digestOf(code),
          secondsFromNow(clock, LOGIN_SECONDS),
        );
        return {
          token,
          link: messenger.linkTo(token),
          confirm_code: code,
          expires_in: LOGIN_SECONDS,
        };
      },
    }),
    route('POST /auth/max/status', {
      access: 'device',
      json: z.object({token: z.string(), data_id: DataIdSchema}),
      answer(call, {token, data_id}) {
        const {store, clock, deviceId, accountId} = call;
        // With the device in the condition, a right token sent from another device gets the same
        // 404 as an unknown one.
        const login = store.get<Login>(
          'SELECT state, phone, expires_at FROM max_logins WHERE token_digest = ? AND device_id = ?',
          digestOf(token),
          deviceId,
        );
        if (!login) throw new Refusal(404, 'Вход через MAX не найден. Начните заново.');
        // Expiry comes before the state, so even a done login answers 410 in the end. The bound is
        // inclusive: a login started at second 0 is over at second 300.
        if (login.expires_at <= clock.now()) {
          throw new Refusal(410, 'Время на вход через MAX вышло. Начните заново.');
        }
        if (login.state === 'pending') return {state: 'pending'};
        // A repeat tells how things stand, and undoes no logout.
        if (login.state === 'done') return {state: 'done', account: accountView(store, accountId)};
        // Blanking the phone here loses nothing, as signIn below takes it from the row already
        // read.
        store.run(
          `UPDATE max_logins SET state = 'done', phone = '' WHERE token_digest = ?`,
          digestOf(token),
        );
        const account = signIn(call, 'phone', login.phone, data_id);
        // Has to follow signIn, because the account is read from the device's row; the accountId
        // in the call dates from before the sign-in. OR IGNORE lets an account that is already
        // listed pass.
        store.run(
          'INSERT OR IGNORE INTO max_accounts SELECT account_id FROM devices WHERE id = ?',
          deviceId,
        );
        return {state: 'done', account};
      },
    }),
  ],
};

/** An account has the messenger bound once somebody signed in to it through MAX. */
export function hasMax(store: Store, accountId: number | null): boolean {
  // A null accountId gives false, since a comparison with NULL matches no row.
  return store.get('SELECT 1 FROM max_accounts WHERE account_id = ?', accountId) !== undefined;
}

/** The messenger's side: its user has typed the three digits and shared a number. False when refused. */
export function confirmMaxLogin(
  {store, clock}: Services,
  {token, code, phone}: {token: string; code: string; phone: string},
): boolean {
  const number = phoneNumber(phone);
  if (!number) return false;
  // One statement both checks and changes. An unknown token, wrong digits, an expired login and a
  // second confirmation each match no row, so changed stays 0 and the login is left as it was.
  const changed = store.run(
    `UPDATE max_logins SET state = 'confirmed', phone = ?
     WHERE token_digest = ? AND code_digest = ? AND state = 'pending' AND expires_at > ?`,
    number,
    digestOf(token),
    digestOf(code),
    clock.now(),
  );
  return changed > 0;
}
