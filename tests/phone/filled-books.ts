/*
 * Seeds the app's own database through ledger calls and returns the ids from which tests build
 * screen addresses. The order follows the references: the object, the material and the object's
 * work come first, then the purchase, output, write-off, wish and payment that name them. Two
 * jobs, a receipt and a dictation, are queued and settled by hand with ready answers in place of a
 * recognition. A shared object and a team request come last.
 */
import {appDb as db, seedDeps as deps} from '#/db/app-db';
import {teamInbox} from '#/db/schema/team';
import {localDay} from '#/domain';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {createMaterial} from '#/ledger/stock/materials';
import {writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {applyPresetFromCache} from '#/ledger/trades/onboarding';
import {enqueueReceipt} from '#/recognition/receipts/receipt-jobs';
import {startLines} from '#/reports/lines/draft-lines';
import {createReport} from '#/reports/records/records';
import {startDatabase} from '#/shell/start/start-database';
import {RECEIPT, receiptItem} from '../server/receipts';
import {requestWith, WORK_LINE} from '../team/owner-requests';
import {shareObject} from '../team/shared-object';

export type FilledBooks = ReturnType<typeof fillBooks>;

/** Enters a record of each kind, dated today, into the app's own database. Gives their ids. */
export function fillBooks() {
  startDatabase(db, deps, null);
  applyPresetFromCache(db, null, deps);
  // The purchase, the output, the payments and the request share this one day, so a test that
  // fixes the clock has to do so before the call.
  const today = localDay(deps.now());
  const object_id = createObject(db, {name: 'Дом на Лесной'}, deps);
  const material_id = createMaterial(db, {name: 'Гофра', unit: 'м', is_consumable: false}, deps);
  const object_work_id = addObjectWork(
    db,
    object_id,
    {name: 'Штроба', unit: 'м', price: 30000},
    deps,
  );

  // 100 m come in, 12 go out with the output and 3 by the separate write-off, so 85 m are left for
  // the forms that draw on this material.
  const bought = [{material_id, qty: 100, price: 1250}];
  const purchase = createManualPurchase(db, {doc_date: today, items: bought}, deps);
  const worked = {items: [{object_work_id, qty: 12}], writeoffs: [{material_id, qty: 12}]};
  const output = createOutput(db, {object_id, work_date: today, ...worked}, deps);
  const writeoff = writeoffMaterial(db, {object_id, material_id, qty: 3}, deps);
  const wanted = addBuyItem(db, {name: '', material_id, qty: 7, object_id, who: 'customer'}, deps);

  const paid = {kind: 'in', category: 'customer_payment', op_date: today, object_id} as const;
  const payment = createCashOp(db, {...paid, amount: 200000}, deps);
  // A second payment is entered and deleted at once. Its id is not returned: `payment` is the one
  // of 200000 that stays.
  deleteCashOp(db, createCashOp(db, {...paid, amount: 5000}, deps), deps);
  const report = createReport(db, object_id, period => startLines(db, object_id, period), deps);

  const receipt = enqueueReceipt(db, object_id, {photos: ['file:///receipt.jpg']}, deps);
  const items = [receiptItem(), receiptItem({material_match: material_id})];
  takeJob(db, receipt, 0);
  settleJob(db, receipt, {status: 'done', result_json: JSON.stringify({...RECEIPT, items})});

  const context = {kind: 'voice_output', object_id, ctx: {}} as const;
  const dictation = enqueueJob(db, {payload_uri: null, context}, deps);
  // Spread into all three lists below, so the work, the write-off and the wish each carry 5 m and
  // the same material.
  const said = {qty: 5, unit: 'м', material_match: material_id};
  // The amount follows the object's own price, 5 × 30000 = 150000. The spoken price differs from
  // it on purpose of the data: 5 × 35000 would give 175000.
  const prices = {price: 30000, amount: 150000, spoken_price: 35000};
  const heard = {
    transcript: 'штробил пять метров',
    items: [{...said, ...prices, work_name: 'штроба', work_match: object_work_id, confidence: 1}],
    writeoffs: [{...said, material_name: 'гофра', reason: ''}],
    buys: [{...said, name: 'гофра', who: 'self', due_date: null, note: null}],
    warnings: [],
  };
  takeJob(db, dictation, 0);
  settleJob(db, dictation, {status: 'done', result_json: JSON.stringify(heard)});

  // Not the object created above: the crew forms are addressed by this one together with its
  // space.
  const {space, object_id: sharedObject} = shareObject(db);

  const request = requestWith({object_id, date: today, lines: [WORK_LINE]});
  const view = JSON.stringify(request);
  // The row holds the request twice: spread into columns, and whole as JSON in `view`.
  db.insert(teamInbox)
    .values({...request, request_id: request.id, space, view, fetched_at: deps.now()})
    .run();

  return {
    request: request.id,
    space,
    sharedObject,
    receipt,
    dictation,
    object: object_id,
    material: material_id,
    purchase,
    output,
    writeoff,
    wanted,
    payment,
    report,
    // Crews and their invites are kept by the server alone.
    crew: deps.newId(),
    inviteCode: 'ABCDEF-GH2345',
  };
}
