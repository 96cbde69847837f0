import type {Database} from '#/db/database';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {lyingInPlaceOf} from '#/ledger/stock/lying-stock';
import {normMaterials} from './norm-material';

const MOST_SORTS = 3;

/** By work without a norm, what lies there and is just what it puts in: «Установка автомата» takes a breaker. */
export const putInBy = (db: Database, objectId: string, workIds: readonly string[]) =>
  objectWorksByIds(db, workIds).flatMap(({object_work_id, name, unit}) => {
    const isNormed = normMaterials(db, [{object_work_id, qty: 1}]).size > 0;
    const isTakenOut = /демонтаж/i.test(name);
    const lying = isNormed || isTakenOut ? [] : lyingInPlaceOf(db, objectId, {id: '', name, unit});
    return {object_work_id, parts: lying.slice(0, MOST_SORTS)};
  });
