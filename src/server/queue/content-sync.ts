import {isNull, max} from 'drizzle-orm';
import {parsePack} from '#/content/pack-formats';
import {storeContentBundle} from '#/content/pack-store';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {contentPacks} from '#/db/schema/records';
import type {KeloClient} from '#/server/client/kelo-client';

/** The highest version among the phone's packs, of whatever kind. */
export function cachedContentVersion(db: Database): number {
  const newest = db
    .select({version: max(contentPacks.version)})
    .from(contentPacks)
    .where(isNull(contentPacks.deleted_at))
    .get();
  return newest?.version ?? 0;
}

/** Stores the server's newer packs that this build can read, and tells how many they were. */
export async function syncContent(
  db: Database,
  client: Pick<KeloClient, 'content'>,
  deps: ServiceDeps,
): Promise<number> {
  const offered = await client.content(cachedContentVersion(db));
  const packs = offered.packs.flatMap(
    ({kind, key, version, payload}) => parsePack(kind, key, version, payload).pack ?? [],
  );
  return storeContentBundle(db, {packs}, deps);
}
