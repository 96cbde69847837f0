import {sql} from 'drizzle-orm';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {refusalOf} from '#/db/domain-error';
import {immediately, inBulk} from '#/db/immediately';
import {materials} from '#/db/schema/ledger';
import {DAY_MS} from '#/domain';
import type {Pause} from '#/domain/waiting/pause';
import {idSince} from '#/ledger/successors';
import {reviveMaterial} from '#/ledger/trash/revive';
import type {Entity} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';
import {hasVersion} from '#/sync/capture/statements';
import {recountStock} from '#/sync/pass/pull/remote-rows';
import {MOVES_STOCK} from './object-stock';

// Another device may merge or delete a material of which this one has stock or records that it doesn't know
// of: in the warehouse, which is each phone's own, or not sent yet. Nobody sees the stock of a deleted card,
// and what names one can't be corrected.

/** Gives them to the card that has taken over, or else brings its own one back. */
export async function keepLeftStock(db: Database, deps: ServiceDeps, pause: Pause): Promise<void> {
  for (const id of cardsLeft(db, deps.now())) {
    const heir = idSince(db, id);
    if (heir === id || !handOver(db, id, heir, deps)) {
      immediately(db, tx => {
        reviveMaterial(tx, id, deps);
        recountStock(tx, [id]);
      });
    }
    await pause();
  }
}

/**
 * Without those of which the rest of a merge is still on its way: records that the server had before name them. What
 * another device has sent in between isn't among the rest, as shows by the next day. But what this device has deleted
 * was merged by nobody.
 */
function cardsLeft(db: Database, now: string): string[] {
  const yesterday = new Date(Date.parse(now) - DAY_MS).toISOString();
  const waits = (entity: Entity, id: string) =>
    `EXISTS (SELECT 1 FROM _team_dirty WHERE entity = '${entity}' AND record_id = ${id})`;
  const isNamed = (which: (entity: Entity) => string) =>
    [...MOVES_STOCK, 'material_uses' as const]
      .map(
        entity => `EXISTS (SELECT 1 FROM ${entity} r
          WHERE r.material_id = card.id AND r.deleted_at IS NULL AND ${which(entity)})`,
      )
      .join(' OR ');
  const revision = (entity: Entity, id: string) =>
    `(SELECT revision FROM _team_versions WHERE entity = '${entity}' AND record_id = ${id})`;
  const isOnItsWay = (entity: Entity) =>
    `${revision(entity, 'r.id')} < ${revision('materials', 'card.id')} AND NOT ${waits(entity, 'r.id')}`;
  return db
    .values<[string]>(
      sql`SELECT id FROM materials card
      WHERE deleted_at IS NOT NULL AND ${sql.raw(hasVersion('materials', 'card.id'))}
        AND (${sql.raw(isNamed(() => '1'))} OR EXISTS (SELECT 1 FROM material_stock here
          WHERE here.material_id = card.id AND here.deleted_at IS NULL
            AND (here.own_qty <> 0 OR here.customer_qty <> 0)))
        AND (${sql.raw(waits('materials', 'card.id'))} OR deleted_at < ${yesterday}
          OR NOT (${sql.raw(isNamed(isOnItsWay))})
          OR EXISTS (SELECT 1 FROM trash
            WHERE record_id = card.id AND restored_at IS NULL AND created_at >= card.deleted_at))`,
    )
    .flat();
}

/** With another unit by now, or in a crew's hands, they stay two. */
function handOver(db: Database, id: string, heir: string, deps: ServiceDeps): boolean {
  const refusal = refusalOf(() =>
    inBulk(db, tx => {
      withoutCapture(tx, () => changeRow(tx, materials, id, {deleted_at: null}));
      recountStock(tx, [id, heir]);
      mergeMaterials(tx, heir, id, deps, true);
    }),
  );
  return refusal === null;
}
