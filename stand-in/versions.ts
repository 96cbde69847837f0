/*
 * Keeps at most one app version per channel, as JSON text: publishVersion writes it, and the route
 * gives it to anyone who asks.
 */
import {z} from 'zod';
import type {AppVersion} from '#/content/app-version';
import type {Family} from './frame/family';
import {route} from './frame/family';
import {readQuery} from './frame/incoming';
import {Refusal} from './frame/refusal';
import type {Store} from './frame/store';

/**
 * A query without a channel means "site".
 */
const QuerySchema = z.object({channel: z.string().default('site')});

export const versions: Family = {
  tables: 'CREATE TABLE app_versions (channel TEXT PRIMARY KEY, record TEXT NOT NULL);',
  routes: [
    route('GET /version', {
      access: 'anyone',
      read: incoming => readQuery(incoming, QuerySchema),
      answer({store}, {channel}) {
        const row = store.get<{record: string}>(
          'SELECT record FROM app_versions WHERE channel = ?',
          channel,
        );
        if (!row) throw new Refusal(404, 'Версия не опубликована.');
        return JSON.parse(row.record) as AppVersion;
      },
    }),
  ],
};

/** Null takes the channel's record back. */
export function publishVersion(store: Store, channel: string, record: AppVersion | null): void {
  // Deleting first frees the primary key for the new record. With null it ends here, and the route
  // answers 404 for the channel.
  store.run('DELETE FROM app_versions WHERE channel = ?', channel);
  if (record)
    store.insert('INSERT INTO app_versions VALUES (?, ?)', channel, JSON.stringify(record));
}
