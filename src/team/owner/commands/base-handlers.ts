/*
 * Carries out the base kinds of cabinet commands by turning a payload into calls of ledger
 * services. `carryOut` picks the handler by kind and runs it inside the command's transaction, so
 * a throw at any step undoes the steps before it. A handler returns refs to the rows it touched;
 * `carryOut` adds the records it finds under the drawn ids, so a handler that only creates may
 * return an empty list.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {objectWorks} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {editObjectFields, renameObject} from '#/ledger/objects/objects';
import {correctedMaterial} from '#/ledger/output/corrected-material';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {addKnownWorkToObject, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {setWorkTypePrice} from '#/ledger/prices/work-types';
import {isOffered, worksByName} from '#/ledger/prices/works-by-name';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {fixedId, shareDictionaryTx, toWorkUnit} from './dictionaries';
import type {Handler, Handlers} from './handler';
import {ref} from './handler';
import type {BaseKind, Payloads} from './payloads';
import {purchaseInput} from './purchase-input';
import {
  assertUncorrected,
  liveObject,
  liveRow,
  PRICE_LINE_GONE,
  seenRecord,
  WORK_TYPE_GONE,
} from './seen';

/** A hidden work takes its price as well, while an object has it: any other price would change no bill. */
function repriceWork(tx: Database, workTypeId: string, price: Money, deps: ServiceDeps): string {
  if (!isOffered(tx, workTypeId)) throw new DomainError(WORK_TYPE_GONE);
  setWorkTypePrice(tx, workTypeId, price, deps);
  return workTypeId;
}

/**
 * Without an `object_id` only the works are priced; with one, each work also gets a line in that
 * object's price list.
 */
const importPrices: Handler<'price_import'> = (tx, {object_id, items}, deps, {extraId}) => {
  liveObject(tx, object_id);
  const works = worksByName(tx);

  function pricedWork(line: Payloads['price_import']['items'][number], index: number): string {
    const {price} = line;
    if ('work_type_id' in line) return repriceWork(tx, line.work_type_id, price, deps);
    // The unit is normalized before the lookup, so a line in «нч» is looked up as «ч» and can
    // match a work the phone already has.
    const work = {...line.new_work_type, unit: toWorkUnit(line.new_work_type.unit)};
    const known = works.named(work);
    if (known) return repriceWork(tx, known, price, deps);
    // The index is the line's place in the payload, the same one `extraIds` hashed: a new work in
    // the third line takes the id kept under "work_type:2".
    const ownId = fixedId(deps, extraId('work_type', index));
    const id = works.add({...work, default_price: price}, ownId);
    shareDictionaryTx(tx, 'work_types', id);
    return id;
  }

  // Three lines give three refs without an object and six with one. Two lines may hit the same
  // work; `carryOut` drops the repeated ref.
  return items.flatMap((line, index) => {
    const work = ref('work_types', pricedWork(line, index));
    if (!object_id) return work;
    const lineId = addKnownWorkToObject(tx, object_id, work.id, line.price, deps);
    return [work, ref('object_works', lineId)];
  });
};

export const BASE_HANDLERS: Handlers<BaseKind> = {
  work_type_price: (tx, {work_type_id, price}, deps) => [
    ref('work_types', repriceWork(tx, work_type_id, price, deps)),
  ],

  object_work_price(tx, {object_work_id, price}, deps) {
    liveRow(tx, objectWorks, object_work_id, PRICE_LINE_GONE);
    setObjectWorkPrice(tx, object_work_id, price, deps);
    return [ref('object_works', object_work_id)];
  },

  output_create(tx, output, deps) {
    createOutput(tx, {...output, writeoffs: []}, deps);
    return [];
  },

  output_edit(tx, {output_id, ...edited}, deps) {
    assertUncorrected(tx, 'output', output_id);
    const old = getOutputForEdit(tx, output_id)!;
    // The cabinet has no way to name these.
    const writeoffs = correctedMaterial(tx, old, edited.items);
    // Spread last, so that the old photos and the computed write-offs win over anything in the
    // payload.
    const kept = {photo_uris: old.photos, writeoffs};
    // The lines already in the output may keep their works, even those since removed from the
    // object.
    const allow_removed_work_ids = old.items.map(line => line.object_work_id);
    // `note: null` comes first as a default: a payload that has no note clears the old one.
    updateOutput(tx, output_id, {note: null, ...edited, ...kept, allow_removed_work_ids}, deps);
    return [ref('outputs', output_id)];
  },

  purchase_create(tx, payload, deps, context) {
    // The attachment was fetched before the transaction began. `no_document` is true exactly when
    // there is none.
    const purchase = {
      ...purchaseInput(tx, payload, deps, context),
      photo_uris: context.file ? [context.file] : [],
      no_document: !context.file,
    };
    createManualPurchase(tx, purchase, deps);
    return [];
  },

  stock_move(tx, move, deps) {
    liveObject(tx, move.from_object_id);
    liveObject(tx, move.to_object_id);
    createMove(tx, move, deps);
    return [];
  },

  writeoff(tx, writeoff, deps) {
    liveObject(tx, writeoff.object_id);
    createManualWriteoff(tx, writeoff, deps);
    return [];
  },

  price_import: importPrices,

  object_rename(tx, {object_id, name}, deps) {
    renameObject(tx, object_id, name, deps);
    return [ref('objects', object_id)];
  },

  cash_op_create(tx, op, deps) {
    liveObject(tx, op.object_id);
    return [ref('cash_ops', createCashOp(tx, op, deps))];
  },

  cash_op_edit(tx, {cash_op_id, expected, ...op}, deps) {
    const old = seenRecord(tx, 'cash', cash_op_id, expected);
    liveObject(tx, op.object_id);
    // The report link survives only while the operation stays on its object; moving it from one
    // object to another passes null.
    const report_id = old.object_id === op.object_id ? old.report_id : null;
    const newId = updateCashOp(tx, old.id, {...op, report_id}, deps);
    // The update returns an id of its own, so both the old and the new one are reported.
    return [ref('cash_ops', old.id), ref('cash_ops', newId)];
  },

  cash_op_delete(tx, {cash_op_id, expected}, deps) {
    const {id} = seenRecord(tx, 'cash', cash_op_id, expected);
    deleteCashOp(tx, id, deps);
    return [ref('cash_ops', id)];
  },

  object_edit(tx, {object_id, fields, expected}, deps) {
    editObjectFields(tx, object_id, fields, expected, deps);
    return [ref('objects', object_id)];
  },
};
