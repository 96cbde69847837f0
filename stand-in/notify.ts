/*
 * Serves a device its notification settings and registers its push tokens. A change to the
 * settings runs from the request's schema through choicesOf, which reads what is stored, to one
 * row that is written back whole; prefsOf then builds the reply from that row and the defaults.
 * holderOf decides for both reading and writing whether the row is the account's or the device's,
 * so the two can't disagree. Tokens hang on the device alone, whoever is signed in, and
 * listPushTokens hands out those of all devices.
 */
import {z} from 'zod';
import {DEFAULT_GROUPS, SERVER_GROUPS} from '#/notify/prefs/groups';
import type {NotifyPrefs, PrefsPatch, PushProvider} from '#/server/formats/notify';
import {DELIVERY_CHANNELS, PUSH_PROVIDERS, PUSH_TOKEN_MAX} from '#/server/formats/notify';
import {accountView} from './account/accounts';
import {hasMax} from './account/max-sign-in';
import type {Call, Family} from './frame/family';
import {route} from './frame/family';
import {readQuery} from './frame/incoming';
import type {Store} from './frame/store';

const ChoicesSchema = z.partialRecord(z.enum(DELIVERY_CHANNELS), z.boolean());
/**
 * Both levels are partial, so a request may name one group and one channel of it and leave the
 * rest unsaid.
 */
const PatchSchema = z.object({groups: z.partialRecord(z.enum(SERVER_GROUPS), ChoicesSchema)});
const ProviderSchema = z.object({provider: z.enum(PUSH_PROVIDERS)});
const TokenSchema = ProviderSchema.extend({token: z.string().min(1).max(PUSH_TOKEN_MAX)});

/** Keeps the choices and the push tokens; it sends nothing to anybody. */
export const notify: Family = {
  tables: `
    CREATE TABLE notify_choices (
      account_id INTEGER UNIQUE REFERENCES accounts ON DELETE CASCADE,
      device_id INTEGER UNIQUE REFERENCES devices,
      choices TEXT NOT NULL
    );
    CREATE TABLE push_tokens (
      device_id INTEGER NOT NULL REFERENCES devices,
      provider TEXT NOT NULL,
      token_json TEXT NOT NULL,
      PRIMARY KEY (device_id, provider),
      UNIQUE (provider, token_json)
    );`,
  routes: [
    route('GET /notify/prefs', {access: 'device', answer: prefsOf}),
    route('PUT /notify/prefs', {
      access: 'device',
      json: PatchSchema,
      answer(call, {groups}) {
        const kept = choicesOf(call);
        // The row is replaced as a whole, so the stored choices have to be merged in first. With
        // {a: true, b: false} stored for a group and {b: true} sent, {a: true, b: true} is
        // written.
        const choices = SERVER_GROUPS.map(id => [id, {...kept[id], ...groups[id]}]);
        call.store.run(
          'INSERT OR REPLACE INTO notify_choices VALUES (?, ?, ?)',
          ...holderOf(call),
          JSON.stringify(Object.fromEntries(choices)),
        );
        return prefsOf(call);
      },
    }),
    route('PUT /push/token', {
      access: 'device',
      json: TokenSchema,
      answer({store, deviceId}, {provider, token}) {
        // Replaces the device's earlier token, and takes this one from the device that held it.
        const sql = 'INSERT OR REPLACE INTO push_tokens VALUES (?, ?, ?)';
        // The token is stored as JSON text, quotes included, and listPushTokens parses it back.
        // UNIQUE compares this text, so every writer has to encode tokens the same way.
        store.run(sql, deviceId, provider, JSON.stringify(token));
      },
    }),
    route('DELETE /push/token', {
      access: 'device',
      read: incoming => readQuery(incoming, ProviderSchema),
      answer({store, deviceId}, {provider}) {
        const sql = 'DELETE FROM push_tokens WHERE device_id = ? AND provider = ?';
        store.run(sql, deviceId, provider);
      },
    }),
  ],
};

/** Choices belong to the account, and to the device while nobody is signed in. */
function holderOf({accountId, deviceId}: Call<'device'>): (number | null)[] {
  // Exactly one of the two is set. SQLite lets a UNIQUE column hold many nulls, so REPLACE hits
  // only the row of the same account or the same device.
  return accountId === null ? [null, deviceId] : [accountId, null];
}

function choicesOf(call: Call<'device'>): PrefsPatch {
  // One of the two values is null, and `= NULL` matches no row in SQL; `IS` does.
  const row = call.store.get<{choices: string}>(
    'SELECT choices FROM notify_choices WHERE account_id IS ? AND device_id IS ?',
    ...holderOf(call),
  );
  return row ? (JSON.parse(row.choices) as PrefsPatch) : {};
}

function prefsOf(call: Call<'device'>): NotifyPrefs {
  const {store, accountId, deviceId} = call;
  const choices = choicesOf(call);
  // Stored choices override the defaults channel by channel. A group without stored choices
  // spreads undefined, which adds nothing, and keeps its defaults.
  return {
    groups: DEFAULT_GROUPS.map(group => ({...group, ...choices[group.id]})),
    channels: {max: hasMax(store, accountId), email: Boolean(accountView(store, accountId)?.email)},
    push: store.get('SELECT 1 FROM push_tokens WHERE device_id = ?', deviceId) !== undefined,
  };
}

export function listPushTokens(store: Store) {
  return store
    .all<{device_id: number; provider: PushProvider; token_json: string}>(
      'SELECT * FROM push_tokens ORDER BY device_id, provider',
    )
    .map(({device_id, provider, token_json}) => ({
      deviceId: device_id,
      provider,
      token: JSON.parse(token_json) as string,
    }));
}
