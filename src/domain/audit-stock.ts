/*
 * Finds what is wrong with material cards and their stock: cards that seem to be one material, and
 * quantities below zero in the warehouse or on an object. The two checks don't depend on each
 * other, and both leave out cards handed over by another owner. Each builds its ids from record
 * ids, so the same trouble keeps its id from one run to the next.
 */
import {duplicates, pairKey, similarMaterialPairs} from './audit-names';
import type {AuditData, AuditFinding, AuditTarget} from './audit-records';
import {mapById} from './group-by';
import {qtyWithUnit} from './quantity';
import {PERHAPS_ENTERED} from './under-other-name';

export function materialTwins(all: AuditData['materials']): AuditFinding[] {
  const materials = all.filter(material => !material.is_handed_over);
  const twins = duplicates(materials);
  // `duplicates` has to run first: the pairs it found are skipped in the looser search, or they
  // would be told twice. An exact twin gets a ready merge, a similar one only a card to open.
  const skip = new Set(twins.map(([kept, other]) => pairKey(kept, other)));
  return [
    ...twins.map(([kept, other]): AuditFinding => ({
      id: `dup-mat:${pairKey(kept, other)}`,
      kind: 'duplicate_material',
      severity: 'warn',
      title: `Задвоен материал «${kept.name}»`,
      detail: `«${other.name}» - то же самое. Объединю: остатки сложатся, средняя пересчитается, приходы и списания перейдут на «${kept.name}».`,
      fix: {op: 'merge_materials', keep: kept.id, drop: other.id},
    })),
    ...similarMaterialPairs(materials, skip).map(([a, b]): AuditFinding => ({
      id: `sim-mat:${pairKey(a, b)}`,
      kind: 'similar_material',
      severity: 'info',
      title: `Похоже, один материал: «${a.name}» и «${b.name}»`,
      detail:
        'Названия разные, а слова и размеры совпадают. Если это одно и то же, откройте карточку и внизу нажмите «Объединить с другим материалом».',
      // What is joined there goes into the other one, which is to be the card in use.
      target: {screen: 'material', id: a.refs < b.refs ? a.id : b.id},
    })),
  ];
}

const TAKEN_FROM_OBJECT =
  'Со склада списали больше, чем там было, а на объектах этот материал ещё лежит. Если взяли оттуда, переместите на склад, сколько взяли.';

/** Where all places together have too little, there is no `place`. */
export const negativeStockId = (materialId: string, place: string | null = null): string =>
  ['neg', materialId, place].filter(Boolean).join(':');

export function negativeStock({materials, elsewhere, overdrawn}: AuditData): AuditFinding[] {
  const own = materials.filter(is => !is.is_reusable && !is.is_handed_over);
  const came = elsewhere ? 'пришло на это устройство' : 'пришло';
  const ofMinus = {kind: 'negative_stock', severity: elsewhere ? 'warn' : 'error'} as const;
  const toEnter = `Заведите приход (чек или вручную) или поправьте списание. ${PERHAPS_ENTERED}`;
  const onObjects = overdrawn.filter(({place}) => place !== null);
  // An entry without a place concerns the card as a whole and refines its finding below; one with
  // a place becomes a finding of its own.
  const ofStock = mapById(overdrawn.filter(({place}) => place === null));
  const ofCards = own
    .filter(({stock_qty, warehouse_qty = 0}) => stock_qty < 0 || warehouse_qty < 0)
    .map(material => {
      const {id, name, stock_qty, warehouse_qty, unit} = material;
      // The filter let the card through for one of two minuses, so a stock of zero or more means
      // that `warehouse_qty` is set and negative. With a stock of 3 and a warehouse at -2, the
      // finding tells of -2 and offers to move 2 there.
      const isOnObjects = stock_qty >= 0;
      const lacking = ofStock.get(id);
      // The overdrawn quantity goes before the card's own figures where there is one.
      const qty = lacking?.own_qty ?? (isOnObjects ? warehouse_qty! : stock_qty);
      // Advice for this material comes before the general hint, and the request to enter a receipt
      // is left for when there is neither.
      const found = lacking?.advice ?? elsewhere;
      const target: AuditTarget = isOnObjects
        ? {screen: 'to_warehouse', material_id: id, qty: -qty}
        : {screen: 'material', id};
      return {
        ...ofMinus,
        id: negativeStockId(id),
        amount: qty,
        title: `Минус на складе: «${name}» ${qtyWithUnit(qty, unit)}`,
        detail: isOnObjects
          ? `${TAKEN_FROM_OBJECT}${elsewhere ? ` ${elsewhere}.` : ''}`
          : `Списали больше, чем ${came}. ${found ?? toEnter}.`,
        target,
      };
    });
  // One material can stand in both lists without a clash of ids: «neg:m1» for the card,
  // «neg:m1:o7» for the object.
  return [
    ...ofCards,
    ...onObjects.map(({id, name, unit, own_qty, place, place_name, advice}) => ({
      ...ofMinus,
      id: negativeStockId(id, place),
      amount: own_qty,
      title: `Минус на объекте «${place_name}»: «${name}» ${qtyWithUnit(own_qty, unit)}`,
      detail: `Списали больше, чем там было. ${advice ?? toEnter}.`,
      target: {screen: 'material' as const, id},
    })),
  ];
}
