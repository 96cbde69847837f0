/*
 * Proves that a device's user can read messages at an address, then signs in, or changes the
 * address of an account. `sendCode` stores the digest of a new code and delivers the code itself;
 * a later request brings it back, and `spendCode` checks it. The verifying routes share one
 * pattern: a refusal from `spendCode` is the answer, and its null lets the step after `??` run.
 */
import {z} from 'zod';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {countMiss, refuseGuesser} from '../frame/misses';
import {Refusal} from '../frame/refusal';
import {digestOf, randomDigits} from '../frame/secrets';
import type {SentCode} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import type {AddressKind} from './accounts';
import {accountView, DataIdSchema, ownerOf, signIn} from './accounts';
import {EmailSchema, PhoneSchema} from './addresses';

const CODE_SECONDS = 5 * 60;
const CODE_TRIES = 5;

const TAKEN: Record<AddressKind, string> = {
  phone: 'Этот номер привязан к другому аккаунту.',
  email: 'Эта почта привязана к другому аккаунту.',
};

/**
 * Spaces around the code are cut off before it is digested, since they would change the digest.
 */
const PhoneCodeSchema = z.object({phone: PhoneSchema, code: z.string().trim()});
const EmailCodeSchema = z.object({email: EmailSchema, code: z.string().trim()});

export const codeSignIn: Family = {
  tables: `
    CREATE TABLE codes (
      device_id INTEGER NOT NULL REFERENCES devices,
      address TEXT NOT NULL,
      code_digest TEXT NOT NULL,
      tries_left INTEGER NOT NULL,
      expires_at TEXT NOT NULL,
      PRIMARY KEY (device_id, address)
    );`,
  routes: [
    route('POST /auth/request', {
      access: 'device',
      json: z.object({phone: PhoneSchema, channel: z.enum(['call', 'sms', 'voice'])}),
      answer: (call, {phone, channel}) => sendCode(call, phone, channel),
    }),
    route('POST /auth/email/request', {
      access: 'device',
      json: z.object({email: EmailSchema}),
      answer: (call, {email}) => sendCode(call, email, 'email'),
    }),
    route('POST /auth/verify', {
      access: 'device',
      json: PhoneCodeSchema.extend({data_id: DataIdSchema}),
      answer: (call, {phone, code, data_id}) =>
        spendCode(call, phone, code) ?? {account: signIn(call, 'phone', phone, data_id)},
    }),
    route('POST /auth/email/verify', {
      access: 'device',
      json: EmailCodeSchema.extend({data_id: DataIdSchema}),
      answer: (call, {email, code, data_id}) =>
        spendCode(call, email, code) ?? {account: signIn(call, 'email', email, data_id)},
    }),
    route('POST /auth/change-phone', {
      access: 'account',
      json: PhoneCodeSchema,
      answer: (call, {phone, code}) => spendCode(call, phone, code) ?? changePhone(call, phone),
    }),
    route('POST /auth/email/bind', {
      access: 'account',
      json: EmailCodeSchema,
      answer: (call, {email, code}) => spendCode(call, email, code) ?? bind(call, 'email', email),
    }),
  ],
};

function sendCode(call: Call<'device'>, address: string, channel: SentCode['channel']) {
  // It could not be used before it expires.
  refuseGuesser(call, address);
  const {store, clock, deliverCode, deviceId} = call;
  const code = randomDigits(channel === 'email' ? 6 : 4);
  // Clears what has expired for every device, not just this one. `expires_at` is TEXT, so the
  // comparison follows time only while both values share a format that sorts by time.
  store.run('DELETE FROM codes WHERE expires_at <= ?', clock.now());
  // The key is the device with the address, so a new request replaces the code before it and gives
  // five fresh tries. The earlier code stops working at once.
  store.run(
    'INSERT OR REPLACE INTO codes VALUES (?, ?, ?, ?, ?)',
    deviceId,
    address,
    digestOf(code),
    CODE_TRIES,
    secondsFromNow(clock, CODE_SECONDS),
  );
  deliverCode({address, channel, code});
  return {channel, length: code.length, expires_in: CODE_SECONDS};
}

/** Null for the right code. The refusal is returned and not thrown, so that a wrong try stays counted. */
function spendCode(call: Call<'device'>, address: string, code: string): Refusal | null {
  refuseGuesser(call, address);
  const {store, clock, deviceId} = call;
  // Takes a try and reads the digest in one statement, before the code is compared, so a right
  // code uses one up as well. Five wrong codes bring `tries_left` from 5 to 0, and the sixth try
  // finds no row, even with the right code. A code also finds none on another device, or at the
  // very moment it expires.
  const sent = store.get<{code_digest: string}>(
    `UPDATE codes SET tries_left = tries_left - 1
     WHERE device_id = ? AND address = ? AND tries_left > 0 AND expires_at > ?
     RETURNING code_digest`,
    deviceId,
    address,
    clock.now(),
  );
  if (!sent) return new Refusal(400, 'Код больше не действует. Запросите новый.');
  if (sent.code_digest !== digestOf(code)) {
    // Counted per address apart from `tries_left`, which a newly sent code sets back to five.
    countMiss(call, address);
    return new Refusal(400, 'Неверный код.');
  }
  // A code works once: the row goes before the caller acts on the success.
  store.run('DELETE FROM codes WHERE device_id = ? AND address = ?', deviceId, address);
  return null;
}

function changePhone(call: Call<'account'>, phone: string) {
  const {store, accountId, deviceId} = call;
  const before = accountView(store, accountId)?.phone;
  // Moving from one number to another signs out the account's other devices, while the one that
  // asked stays. A first number, or the same one again, leaves them signed in.
  if (before && before !== phone) {
    store.run(
      'UPDATE devices SET account_id = NULL WHERE account_id = ? AND id <> ?',
      accountId,
      deviceId,
    );
  }
  return bind(call, 'phone', phone);
}

function bind({store, accountId}: Call<'account'>, kind: AddressKind, address: string) {
  // A free address falls back to the account's own id, so one comparison lets through both a free
  // address and one the account already has. Just an address of another account is refused.
  if ((ownerOf(store, kind, address) ?? accountId) !== accountId) {
    throw new Refusal(409, TAKEN[kind]);
  }
  store.run(`UPDATE accounts SET ${kind} = ? WHERE id = ?`, address, accountId);
  return {account: accountView(store, accountId)};
}
