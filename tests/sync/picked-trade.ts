/*
 * Fills empty books with a trade's price list and materials, then enters prices, outputs and
 * purchases on one object as chance allows, and tells which preset each live card comes from. The
 * cards must exist before the loops, which go through what the preset has brought. With `odds`
 * that always refuses, only the cards and the object remain.
 */
import {sql} from 'drizzle-orm';
import {seedShippedContent} from '#/content/shipped';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {listWorkTypes, setWorkTypePrice} from '#/ledger/prices/work-types';
import {listMaterials} from '#/ledger/stock/materials';
import {applyPresetFromCache} from '#/ledger/trades/onboarding';

/** The onboarding with the electrician's trade, and a first object; `odds` decides what is entered. */
export function pickTrade(
  {db, deps}: {db: Database; deps: ServiceDeps},
  odds: (probability: number) => boolean,
): void {
  seedShippedContent(db, deps);
  applyPresetFromCache(db, 'electrical', deps);
  // One draw for each card, so with seeded odds the order of the list decides which cards get the
  // price.
  for (const {id} of listWorkTypes(db)) {
    if (odds(0.2)) setWorkTypePrice(db, id, 777_00, deps);
  }
  const object_id = createObject(db, {name: 'Баня'}, deps);
  const day = deps.now().slice(0, 10);
  for (const {object_work_id} of listObjectPrice(db, object_id)) {
    const work = {object_id, work_date: day, writeoffs: [], photo_uris: []};
    if (odds(0.2)) createOutput(db, {...work, items: [{object_work_id, qty: 2}]}, deps);
  }
  for (const {id: material_id} of listMaterials(db)) {
    const items = [{material_id, qty: 5, price: 50_00}];
    if (odds(0.3)) createManualPurchase(db, {doc_date: day, object_id, items}, deps);
  }
}

/** What the live cards stand for, by their ids. */
export function presetCards(db: Database): Map<string, string> {
  // The table's name in the value keeps a work type and a material with the same key apart; two
  // ids with an equal value are one preset entered twice.
  return new Map(
    db.values<[string, string]>(sql`
      SELECT id, 'work_types ' || preset_key FROM work_types
      WHERE deleted_at IS NULL AND preset_key IS NOT NULL
      UNION ALL SELECT id, 'materials ' || preset_key FROM materials
      WHERE deleted_at IS NULL AND preset_key IS NOT NULL`),
  );
}

/** Presets that stand twice in a price list or among the materials. */
export function doubledPresets(db: Database): string[] {
  // `count(preset_key)` skips nulls, so cards without a preset, which all fall into one group,
  // count 0 and aren't reported.
  return db
    .values<[string]>(
      sql`SELECT preset_key FROM work_types WHERE deleted_at IS NULL GROUP BY 1 HAVING count(preset_key) > 1
        UNION ALL
        SELECT preset_key FROM materials WHERE deleted_at IS NULL GROUP BY 1 HAVING count(preset_key) > 1`,
    )
    .flat();
}
