import type {Database} from '#/db/database';
import type {CalledAlso, Counted, Money} from '#/domain';
import {countedOn, formatRub, isSheet, similarMaterials, unitsAgree} from '#/domain';
import {draftWriteoffs} from '#/ledger/output/norm-material';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {lyingFor} from '#/ledger/stock/lying-stock';
import {boughtPack} from '#/recognition/bought-pack';
import type {LiveLists} from './draft';

export interface PricedWork extends CalledAlso {
  /** The line of the object's price list. */
  id: string;
  unit: string;
  price: Money;
  label: string;
}

export function pricedWorks(db: Database, objectId: string): PricedWork[] {
  return listObjectPrice(db, objectId).map(({object_work_id: id, ...work}) => {
    return {...work, id, label: `${work.name} · ${formatRub(work.price)}/${work.unit}`};
  });
}

/** «Четырнадцать розеток поставил»: of several that may be meant it is what was brought to the object. */
export const inStockOn =
  (db: Database, objectId: string): LiveLists['inStock'] =>
  ({qty, ...said}, meant) => {
    if ((meant?.stock_qty ?? 0) >= qty) return meant;
    const lying = lyingFor(db, objectId, {...said, id: ''}, {alike: similarMaterials});
    const [only = null, ...others] = lying.filter(one => one.qty >= qty);
    return others.length === 0 ? only : null;
  };

/** Two sheets cover as much as one then. */
const LAYERS = /сло[йяеёи]|сторон/i;

/** «Двенадцать листов прикрутил»: as many square metres as sheets of the work's own material have. */
export function coveredBySheets(db: Database, works: readonly PricedWork[], transcript: string) {
  return (workId: string | null, told: Counted): Counted => {
    const work = works.find(({id}) => id === workId);
    if (!work || !isSheet(told.unit) || LAYERS.test(transcript)) return told;
    const norms = draftWriteoffs(db, [{object_work_id: work.id, qty: 1}]);
    const [sheet, ...others] = norms.filter(({unit}) => unitsAgree(unit, work.unit));
    if (!sheet || others.length > 0) return told;
    return countedOn(sheet, told, () => boughtPack(db, sheet.material_id));
  };
}
