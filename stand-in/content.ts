/*
 * Serves the content packs that are newer than the version a device already has. The packs shipped
 * with the program are the base, and those added by `publishPack` are laid over them at each
 * request, so a new one shows up in the next answer.
 */
import {z} from 'zod';
import {parseContentBundle} from '#/content/bundle-format';
import {bundledFiles, bundledManifest} from '#/content/shipped';
import type {Family} from './frame/family';
import {route} from './frame/family';
import {readQuery} from './frame/incoming';
import type {Store} from './frame/store';

export interface Pack {
  kind: string;
  key: string;
  version: number;
  payload: unknown;
}

const QuerySchema = z.object({since: z.coerce.number().int().min(0).default(0)});

const SHIPPED: Pack[] = parseContentBundle(bundledManifest, bundledFiles).packs;

export const content: Family = {
  tables: 'CREATE TABLE published_packs (id INTEGER PRIMARY KEY, pack TEXT NOT NULL);',
  routes: [
    route('GET /content', {
      access: 'device',
      read: incoming => readQuery(incoming, QuerySchema),
      answer({store}, {since}) {
        const packs = currentPacks(store);
        // Taken over all packs, before the filter. A device that is up to date thus gets an empty
        // list along with the current version.
        return {
          version: Math.max(...packs.map(pack => pack.version)),
          packs: packs.filter(pack => pack.version > since),
        };
      },
    }),
  ],
};

/** It takes the place of the pack of its kind and key. Checking the payload is the phone's business. */
export function publishPack(store: Store, pack: Pack): void {
  store.insert('INSERT INTO published_packs (pack) VALUES (?)', JSON.stringify(pack));
}

function currentPacks(store: Store): Pack[] {
  const published = store
    .all<{pack: string}>('SELECT pack FROM published_packs ORDER BY id')
    .map(row => JSON.parse(row.pack) as Pack);
  // A later entry of a `Map` replaces an earlier one with the same key. Published packs follow the
  // shipped ones in order of id, so the last one published wins, even if its version is lower.
  const byName = new Map(
    [...SHIPPED, ...published].map(pack => [`${pack.kind}/${pack.key}`, pack]),
  );
  return [...byName.values()];
}
