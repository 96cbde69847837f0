/*
 * Hands an unregistered caller a device token and tells a registered device which account it holds
 * and which ways of signing in it can offer.
 */
import {RegisterDeviceRequestSchema} from '#/server/formats/account';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {digestOf, randomHex} from '../frame/secrets';
import {accountView} from './accounts';

export const devices: Family = {
  tables: `
    CREATE TABLE devices (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      token_digest TEXT UNIQUE,
      account_id INTEGER REFERENCES accounts ON DELETE SET NULL
    );`,
  routes: [
    route('POST /register-device', {
      access: 'anyone',
      json: RegisterDeviceRequestSchema,
      answer({store}) {
        const token = randomHex(64);
        // Only the digest is stored, so the token can't be read back from the table. account_id
        // starts out null: a fresh device has no account.
        store.insert('INSERT INTO devices (token_digest) VALUES (?)', digestOf(token));
        return {device_token: token};
      },
    }),
    route('GET /me', {
      access: 'device',
      // The MAX flag rests on the same null messenger that makes POST /auth/max/start refuse with
      // 409.
      answer: ({store, messenger, deviceId, accountId}) => ({
        device_id: deviceId,
        account: accountView(store, accountId),
        auth_available: true,
        max_login_available: messenger !== null,
        email_login_available: true,
      }),
    }),
  ],
};
