/*
 * Keeps a log of consents given and revoked. The route checks each event and adds it as a row of
 * JSON, with the device, the account and the time beside it; `listConsentEvents` reads the events
 * back. Rows are added and not updated, so a revocation stands after the consent it ends.
 */
import {z} from 'zod';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import type {Store} from '../frame/store';

const ConsentEventSchema = z.object({
  kind: z.string().min(1).max(40),
  version: z.union([z.int(), z.string().min(1).max(40)]),
  event: z.enum(['given', 'revoked']),
});
type ConsentEvent = z.infer<typeof ConsentEventSchema>;

/** A record only. No route asks for it: a new device or a restored phone never sends its consent again. */
export const consents: Family = {
  tables: `
    CREATE TABLE consent_events (
      id INTEGER PRIMARY KEY,
      device_id INTEGER NOT NULL REFERENCES devices,
      account_id INTEGER REFERENCES accounts ON DELETE CASCADE,
      event TEXT NOT NULL,
      created_at TEXT NOT NULL
    );`,
  routes: [
    route('POST /auth/consent', {
      access: 'device',
      json: ConsentEventSchema,
      answer({store, clock, deviceId, accountId}, event) {
        // NULL for the id lets SQLite assign the next one, by which the list is later ordered. The
        // account's column may be empty, as a device can send its consent before anyone signs in.
        store.insert(
          'INSERT INTO consent_events VALUES (NULL, ?, ?, ?, ?)',
          deviceId,
          accountId,
          JSON.stringify(event),
          clock.now(),
        );
      },
    }),
  ],
};

export function listConsentEvents(store: Store): ConsentEvent[] {
  return store
    .all<{event: string}>('SELECT event FROM consent_events ORDER BY id')
    .map(row => JSON.parse(row.event) as ConsentEvent);
}
