/*
 * Carries out the cabinet's changes to works, object price lists, materials and consumption norms.
 * The handlers look up the rows a payload names or search for a namesake, then call the ledger
 * services and return refs to what changed. Handlers that add or edit a work or material finish
 * through `shared`, which also queues the row for the cabinet. All steps run in the caller's
 * transaction, so a refusal halfway leaves nothing behind.
 */
import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import {consumptionNorms, objectWorks, workTypes} from '#/db/schema/ledger';
import {deleteNorm, upsertNorm} from '#/ledger/prices/norms';
import {
  addKnownWorkToObject,
  applyObjectPrices,
  removeObjectWork,
} from '#/ledger/prices/object-price-list';
import {renameWorkType, setWorkTypePrice} from '#/ledger/prices/work-types';
import {worksByName} from '#/ledger/prices/works-by-name';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {createMaterial, getMaterialOrThrow, updateMaterial} from '#/ledger/stock/materials';
import {deleteWorkType, setWorkTypeUnit} from '#/ledger/trash/deletion';
import {shareDictionaryTx} from './dictionaries';
import type {Handlers} from './handler';
import {ref} from './handler';
import {
  assertSeen,
  liveObject,
  liveRow,
  PRICE_LINE_GONE,
  PRICES_CHANGED,
  WORK_TYPE_GONE,
} from './seen';

const liveWork = (db: Database, id: string) => liveRow(db, workTypes, id, WORK_TYPE_GONE);

function shared(tx: Database, dictionary: 'work_types' | 'materials', id: string) {
  shareDictionaryTx(tx, dictionary, id);
  return [ref(dictionary, id)];
}

/** Works, price lists, materials and norms. */
export const DICTIONARY_HANDLERS = {
  object_work_add(tx, payload, deps) {
    const {object_id, price} = payload;
    // Both ways of naming a work, by id or as a new one, end here, so the price line and the work
    // are reported alike.
    const addKnown = (workTypeId: string) => [
      ref('object_works', addKnownWorkToObject(tx, object_id, workTypeId, price, deps)),
      ref('work_types', workTypeId),
    ];
    liveObject(tx, object_id);
    if ('work_type_id' in payload) return addKnown(liveWork(tx, payload.work_type_id).id);
    const works = worksByName(tx);
    const work = {...payload.new_work_type, default_price: price};
    // Either way the work gets this price as its default; `also_default` decides whether it is
    // added openly or hidden.
    return addKnown(payload.also_default ? works.add(work, deps) : works.addHidden(work, deps));
  },

  object_work_remove(tx, {object_work_id}, deps) {
    liveRow(tx, objectWorks, object_work_id, PRICE_LINE_GONE);
    removeObjectWork(tx, object_work_id, deps);
    return [ref('object_works', object_work_id)];
  },

  work_type_create(tx, {name, unit, price}, deps) {
    const works = worksByName(tx);
    if (works.named({name, unit})) {
      throw new DomainError(`Работа «${name}» с единицей «${unit}» уже есть в прайсе`);
    }
    return shared(tx, 'work_types', works.add({name, unit, default_price: price}, deps));
  },

  work_type_edit(tx, {work_type_id: id, ...edited}, deps) {
    const work = liveWork(tx, id);
    // A field missing from the payload falls back to the current value, and the comparisons below
    // then skip its service. A payload with only a new price thus calls `setWorkTypePrice` alone.
    const {name = work.name, unit = work.unit, price = work.default_price} = edited;
    if (name !== work.name) renameWorkType(tx, id, name, deps);
    if (unit !== work.unit) setWorkTypeUnit(tx, id, unit, deps);
    if (price !== work.default_price) setWorkTypePrice(tx, id, price, deps);
    return shared(tx, 'work_types', id);
  },

  work_type_delete(tx, {work_type_id}, deps) {
    liveWork(tx, work_type_id);
    deleteWorkType(tx, work_type_id, deps);
    return [ref('work_types', work_type_id)];
  },

  work_price_cascade(tx, {work_type_id, expected_price, price, object_works}, deps) {
    // The work and all the lines are compared with what the owner saw before anything is written;
    // a single mismatch refuses the whole cascade.
    assertSeen(liveWork(tx, work_type_id), {default_price: expected_price}, PRICES_CHANGED);
    for (const seen of object_works) {
      const line = liveRow(tx, objectWorks, seen.object_work_id, PRICES_CHANGED);
      // Checking `work_type_id` as well keeps a line of some other work from being repriced.
      assertSeen(line, {work_type_id, price: seen.expected_price}, PRICES_CHANGED);
    }
    // The default may already be right while lines differ: with 400 expected and 400 asked, a line
    // at 350 is still repriced below.
    if (price !== expected_price) setWorkTypePrice(tx, work_type_id, price, deps);
    const lines = object_works.map(line => line.object_work_id);
    applyObjectPrices(tx, lines, price, deps);
    return [...shared(tx, 'work_types', work_type_id), ...lines.map(id => ref('object_works', id))];
  },

  material_create(tx, card, deps) {
    if (cardsByName(tx).named(card).length > 0) {
      throw new DomainError(`Материал «${card.name}» (${card.unit}) уже есть`);
    }
    return shared(tx, 'materials', createMaterial(tx, card, deps));
  },

  material_edit(tx, {material_id, fields}, deps) {
    // The current card fills in whatever `fields` leaves out, as the service is given a whole
    // card.
    updateMaterial(tx, material_id, {...getMaterialOrThrow(tx, material_id), ...fields}, deps);
    return shared(tx, 'materials', material_id);
  },

  norm_set(tx, norm, deps) {
    liveWork(tx, norm.work_type_id);
    getMaterialOrThrow(tx, norm.material_id);
    upsertNorm(tx, norm, deps);
    const {id, work_type_id, material_id, deleted_at} = consumptionNorms;
    const isThatNorm = and(eq(work_type_id, norm.work_type_id), eq(material_id, norm.material_id));
    // The norm is found by its pair of work and material, since a norm that was merely updated has
    // no newly drawn id for `carryOut` to find.
    return tx
      .select({id})
      .from(consumptionNorms)
      .where(and(isThatNorm, isNull(deleted_at)))
      .all()
      .map(row => ref('consumption_norms', row.id));
  },

  norm_delete(tx, {norm_id}, deps) {
    liveRow(tx, consumptionNorms, norm_id, 'Норма уже удалена');
    deleteNorm(tx, norm_id, deps);
    return [ref('consumption_norms', norm_id)];
  },
} satisfies Partial<Handlers>;
