import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {objects, outputs} from '#/db/schema/ledger';
import {recordOrigins} from '#/ledger/crews/origins';
import {putInTrash} from '#/ledger/trash/trash';
import {descendants, live} from '#/ledger/trash/versions';

/**
 * Work that another device has deleted lies in this one's trash, too: who did it may have another phone than who
 * deleted it by mistake. Other records may stand without an object there, of which nobody hears here, and a crew's
 * work comes back by its acceptance.
 */
export function trashDeletedWork(tx: Database, gone: readonly string[], deps: ServiceDeps): void {
  const origins = recordOrigins(tx, gone);
  for (const id of gone) {
    const versions = descendants(tx, 'output', [id]);
    if (origins.has(id) || live(versions).length > 0) continue;
    // It may have been corrected there first.
    const last = versions.at(-1)!.id;
    const isThere = eq(objects.id, findRow(tx, outputs, last)!.object_id);
    if (hasLive(tx, objects, isThere)) putInTrash(tx, 'output', last, deps);
  }
}
