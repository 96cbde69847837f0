/*
 * Turns the state of an output form into what is posted: it gathers the work rows, reads the
 * volumes typed on them and derives the write-offs from these.
 */
import type {Database} from '#/db/database';
import type {OpenedOutput} from '#/entry/output/open-output';
import type {OutputState} from '#/entry/output/output-state';
import {readVolumes, withSavedLines, workRows, worksOffList} from '#/entry/output/output-works';
import {formWriteoffs} from '#/entry/output/writeoff-stock';
import {listObjectPrice, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {listMaterials} from '#/ledger/stock/materials';

/** What the output's screen hands over when it is saved. */
export function filledOutput(db: Database, opened: OpenedOutput, state: OutputState) {
  const {entry, prices, objectId} = state;
  const saved = opened.saved?.items ?? [];
  const price = listObjectPrice(db, objectId!);
  // Works of the saved lines count as recorded. Those that `worksOffList` returns are fetched by
  // id, as `price` alone doesn't supply them.
  const savedWorks = saved.map(line => line.object_work_id);
  const left = worksOffList(price, savedWorks, entry.qty);
  const sources = {price, recorded: new Set(savedWorks), removed: objectWorksByIds(db, left)};
  const rows = workRows({...sources, pending: []}, new Map(), []);
  const {items, refused} = readVolumes(rows, entry, prices);
  const materials = new Map(listMaterials(db).map(material => [material.id, material]));
  // Write-offs are formed from `items` as read, before the saved lines are joined to them.
  return {
    state,
    refused,
    items: withSavedLines(items, saved),
    writeoffs: formWriteoffs(db, opened, state, items, materials).lines,
  };
}
