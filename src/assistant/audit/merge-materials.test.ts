/*
 * Checks the merging of two material cards on real books: a test fills both cards, merges them and
 * reads back stock, price, history, drafts, jobs, norms and uses. Most start from `openPair`,
 * where `keep` is the card that stays and `drop` the one that goes. Quantities at a place are read
 * as own and customer parts, while a card gives its whole stock, the customer's part of it and the
 * average price. The last group holds the cases in which the merge must be refused.
 */
import {isNull} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {materials, materialUses, purchaseItems} from '#/db/schema/ledger';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {addGiven, reserveOf} from '#/ledger/crews/reserve';
import {enqueueJob, getJob, jobContext, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {createWorkType} from '#/ledger/prices/work-types';
import type {MaterialCard} from '#/ledger/stock/materials';
import {listMaterials} from '#/ledger/stock/materials';
import {insertMove} from '#/ledger/stock/moves';
import {changeStock} from '#/ledger/stock/places';
import {deleteUse, getUse, useOnObject} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {openDictation} from '#/recognition/voice/dictation';
import {expectPlacesMatchCards, expectRefused, openBooks} from '../../../tests/books/books';
import {auditFindings} from './audit-data';
import {mergeMaterials} from './merge-materials';

/**
 * Both cards get the same overrides, which keeps them alike in unit and kind, as a merge requires.
 * `merge` and `spend` are closures over the pair, so `merge` can be handed as it is to a check
 * that expects it to throw.
 */
function openPair(card: Partial<MaterialCard> = {}) {
  const books = openBooks();
  const {db, deps, material} = books;
  const [keep, drop] = [material(card), material({name: 'Кабель ВВГ', ...card})];
  return {
    ...books,
    keep,
    drop,
    merge: () => mergeMaterials(db, keep, drop, deps),
    spend: (material_id: string, qty: number) => createManualWriteoff(db, {material_id, qty}, deps),
  };
}

describe('two materials become one', () => {
  it('however the unit is written on their cards', () => {
    const {db, deps, material} = openBooks();
    const [keep, twin] = [material(), material({unit: 'пог. м'})];
    // The audit itself must propose this merge, so it has to see `м` and `пог. м` as one unit just
    // as the merge does. The kept card's spelling stays.
    expect(auditFindings(db)).toMatchObject([{fix: {op: 'merge_materials'}}]);
    mergeMaterials(db, keep, twin, deps);
    expect(listMaterials(db)).toMatchObject([{id: keep, unit: 'м'}]);
  });

  it('from the card that came later, and with the stock at which the other one ran short', () => {
    const {db, deps, material, buy} = openBooks();
    const used = material({name: 'Сифон бутылочный', unit: 'шт', low_stock_threshold: 10});
    buy(used, 12, 300_00);
    const again = material({name: 'Бутылочный сифон', unit: 'шт'});
    // The names have the same words in another order, and the audit points at the later card. That
    // one is kept here and has no threshold, so it takes the 10 of the card that goes.
    expect(auditFindings(db)).toMatchObject([{target: {screen: 'material', id: again}}]);
    mergeMaterials(db, again, used, deps);
    expect(listMaterials(db)).toMatchObject([{id: again, low_stock_threshold: 10}]);
  });

  it('with their stock at every place, own and customer parts apart', () => {
    const {db, object, buy, at, card, keep, drop, merge} = openPair();
    const site = object();
    buy(keep, 10, 10_000);
    buy(drop, 25, 20_000);
    buy(drop, 5, 20_000, site);
    buy(drop, 7, 0, site, {is_customer_supplied: true});
    merge();
    // The whole stock is 10 + 25 + 5 + 7 = 47, with 7 of it the customer's. Only own stock counts
    // for the price: 10 at 10 000 and 30 at 20 000 make 700 000 / 40 = 17 500.
    expect(card(keep)).toEqual([47, 7, 17_500]);
    expect([at(keep, null), at(keep, site), at(drop, site)]).toEqual([
      [35, 0],
      [5, 7],
      [0, 0],
    ]);
    expectPlacesMatchCards(db);
  });

  it.each<[string, number, number, [number, number, number]]>([
    ['less than nothing', 10, 5, [5, 0, 10_000]],
    ['nothing on either side', 0, 0, [0, 0, 10_000]],
  ])('at the price of what there is, with %s of the other', (_, kept, short, expected) => {
    const {buy, card, keep, drop, merge, spend} = openPair();
    buy(keep, 10, 10_000);
    buy(drop, 10, 20_000);
    // In the first case 10 on the kept card meet -5 on the other, which leaves 5 at the price of
    // the 10. In the second both are used up, and the kept card's last price stays rather than
    // falling to 0.
    if (kept < 10) spend(keep, 10 - kept);
    spend(drop, 10 + short);
    merge();
    expect(card(keep)).toEqual(expected);
  });

  it('at a price that a purchase leaves as it was when it is deleted again', () => {
    const {db, deps, buy, card, keep, drop, merge, spend} = openPair();
    // Moves the clock on by an hour, so that purchases, write-off, merge and deletion have an
    // order in time when the past is worked out again.
    const later = () => deps.at(new Date(Date.parse(deps.now()) + 3_600_000).toISOString());
    buy(drop, 10, 5_000);
    later();
    spend(keep, 10);
    later();
    buy(keep, 20, 10_000);
    // The kept card holds 20 - 10 = 10 at 10 000 and the other 10 at 5 000, hence 7 500 for the
    // 20.
    merge();
    expect(card(keep)).toEqual([20, 0, 7_500]);
    later();
    const mistake = buy(keep, 20, 20_000);
    later();
    // Undoing the purchase must lead back to the price that the merge set. A mean over the two
    // purchases that remain would be 250 000 / 30, about 8 333, because it forgets the 10 already
    // used.
    deletePurchase(db, mistake, deps);
    expect(card(keep)).toEqual([20, 0, 7_500]);
  });

  it.each([
    ['nothing else', 0],
    ['enough elsewhere', 30],
  ])('and what was used of one lay there on the other, with %s', (_, elsewhere) => {
    const {db, deps, object, buy, at, card, keep, drop, merge} = openPair();
    const [site, other] = [object(), object('Дача')];
    if (elsewhere) buy(drop, elsewhere, 10_000, other);
    // Nothing of this card lies on the site, so its place there goes to -10, and the 15 of the
    // kept card make it 5. With 30 elsewhere the card as a whole is not short, only this place is:
    // the shortage has to be looked for place by place.
    createManualWriteoff(db, {material_id: drop, qty: 10, object_id: site}, deps);
    buy(keep, 15, 10_000, site);
    merge();
    expect([at(keep, null), at(keep, site), at(keep, other)]).toEqual([
      [0, 0],
      [5, 0],
      [elsewhere, 0],
    ]);
    expect(card(keep)).toEqual([5 + elsewhere, 0, 10_000]);
    expectPlacesMatchCards(db);
  });

  it('at the price of what was bought, where the other lay in another device’s warehouse', () => {
    const {db, deps, object, buy, card, keep, drop, merge} = openPair();
    const to_object_id = object();
    const move = {material_id: drop, to_object_id, qty: 10, move_date: '2026-03-10'};
    insertMove(db, move, deps, {elsewhere: true});
    // These 10 come with no purchase, so they have no price of their own. Counting them at 0 would
    // halve the average to 5 000; instead the price of the 10 that were bought holds for the 20.
    changeStock(db, drop, [[null, {own: 10}]], deps);
    buy(keep, 10, 10_000);
    merge();
    expect(card(keep)).toEqual([20, 0, 10_000]);
  });

  it('with the history, also what is deleted, and the buy list', () => {
    const {db, deps, buy, keep, drop, merge} = openPair();
    buy(drop, 1, 100);
    buy(drop, 1, 100);
    // Marks the purchase lines as deleted directly in the table. They must still change owner, or
    // a restored line would point at a closed card.
    db.update(purchaseItems).set({deleted_at: deps.now()}).run();
    addBuyItem(db, {name: '', material_id: drop, who: 'self'}, deps);
    merge();
    const owners = db.select({id: purchaseItems.material_id}).from(purchaseItems).all();
    expect(owners).toEqual([{id: keep}, {id: keep}]);
    expect(listOpenBuy(db)).toMatchObject([{name: 'Кабель', material_id: keep}]);
    expect(db.select().from(materials).where(isNull(materials.deleted_at)).all()).toHaveLength(1);
  });

  it('with what unfinished work has typed for it', () => {
    const {db, deps, object, keep, drop, merge} = openPair();
    const [site, other] = [object(), object()];
    // The material is named in four ways here: as a key with a quantity, as a key with a switch,
    // as the value of a swap and as a field of an extra line. For `woOff` both cards have an
    // entry, and the kept one's `false` must win.
    const draft = {
      date: null,
      note: 'Кухня',
      qty: {},
      wo: {[drop]: '12'},
      woOff: {[keep]: false, [drop]: true},
      woSwap: {other: drop},
      extraWo: [{material_id: drop, qty: '3'}],
      photos: [],
    };
    saveManualDraft(db, site, draft, deps);
    // A draft that names neither card has to come through the merge unchanged.
    const untouched = {...draft, wo: {}, woOff: {}, woSwap: {}, extraWo: []};
    saveManualDraft(db, other, untouched, deps);
    merge();
    expect(readManualDraft(db, site)).toMatchObject({
      wo: {[keep]: '12'},
      woOff: {[keep]: false},
      woSwap: {other: keep},
      extraWo: [{material_id: keep, qty: '3'}],
    });
    expect(readManualDraft(db, other)).toMatchObject(untouched);
  });

  it('also for a recording that waits, and in what was understood of one', () => {
    const {db, deps, object, keep, drop, merge} = openPair();
    const ctx = {materials: [{id: drop, name: 'Кабель ВВГ', unit: 'м', stock: 0}]};
    const context = {kind: 'voice_output', object_id: object(), ctx} as const;
    // The first job is taken and settled before the merge, so its result names the dropped card.
    // The second stays in the queue, and there it is the context, the list of materials to choose
    // from, that names it.
    const [read, waiting] = [1, 2].map(() => enqueueJob(db, {payload_uri: null, context}, deps));
    const used = {material_name: 'кабель', material_match: drop, qty: 2, unit: 'м', reason: ''};
    const heard = {transcript: '', items: [], writeoffs: [used], warnings: []};
    takeJob(db, read!, 0);
    settleJob(db, read!, {status: 'done', result_json: JSON.stringify(heard)});
    merge();
    expect(openDictation(db, read!)?.start.writeoffs).toMatchObject([
      {include: true, material_id: keep},
    ]);
    expect(jobContext(getJob(db, waiting!)!)?.ctx).toMatchObject({materials: [{id: keep}]});
  });

  it('with one norm for a work, the kept one', () => {
    const {db, deps, keep, drop, merge} = openPair();
    const [socket, lamp] = ['Розетка', 'Светильник'].map(name =>
      createWorkType(db, {name, unit: 'шт', default_price: 0}, deps),
    ) as [string, string];
    const norm = (work_type_id: string, material_id: string, qty_per_unit: number) =>
      upsertNorm(db, {work_type_id, material_id, qty_per_unit}, deps);
    // Both cards have a norm for the socket: the kept 1 stays and is neither replaced by 2 nor
    // raised to 3. The lamp has a norm only from the dropped card, which goes over as it is.
    norm(socket, keep, 1);
    norm(socket, drop, 2);
    norm(lamp, drop, 3);
    merge();
    expect(listNorms(db)).toMatchObject([
      {work_name: 'Розетка', material_id: keep, qty_per_unit: 1},
      {work_name: 'Светильник', material_id: keep, qty_per_unit: 3},
    ]);
  });

  it('with one use on an object, at the cost of both', () => {
    const {db, deps, object, buy, keep, drop, merge} = openPair({is_reusable: true});
    buy(keep, 1, 400);
    buy(drop, 1, 800);
    const [site, other] = [object(), object('Дача')];
    const use = (material_id: string, object_id: string) =>
      useOnObject(db, {material_id, object_id, use_date: '2026-03-10'}, deps);
    use(keep, site);
    use(drop, site);
    use(drop, other);
    merge();
    const uses = db.select().from(materialUses).where(isNull(materialUses.deleted_at)).all();
    // Both cards were used on the site, so their costs add up to 300 in one use. On the other
    // object only the dropped card was used, and that use keeps its cost of 200 under the new
    // owner.
    expect(uses).toMatchObject([
      {material_id: keep, object_id: site, cost: 300},
      {material_id: keep, object_id: other, cost: 200},
    ]);
  });

  it('with the uses in the trash, which can still come back', () => {
    const {db, deps, object, keep, drop, merge} = openPair({is_reusable: true});
    const use = {material_id: drop, object_id: object(), use_date: '2026-03-10'};
    // The use is already in the trash when the merge runs. Restoring it afterwards works only if
    // the merge has put deleted uses under the kept card too.
    deleteUse(db, useOnObject(db, use, deps).id, deps);
    merge();
    const restored = restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    expect(getUse(db, restored)).toMatchObject({...use, material_id: keep});
  });
});

describe('a merge is refused', () => {
  it('for materials that differ in kind', () => {
    const {db, deps, material, keep} = openPair();
    // Returns a function instead of merging at once, because the check has to make the call itself
    // to catch the error. The cases differ from the kept card in one respect at a time, so the
    // message shows which rule applied.
    const merge = (drop: string) => () => mergeMaterials(db, keep, drop, deps);
    expectRefused(db, merge(keep), 'Нечего объединять');
    expectRefused(db, merge('gone'), 'Материал уже удалён или объединён');
    expectRefused(db, merge(material({unit: 'шт'})), 'Разные единицы: м и шт - объединять нельзя');
    expectRefused(
      db,
      merge(material({is_reusable: true})),
      'Многоразовое и обычное не объединяются - у них разный учёт себестоимости',
    );
  });

  it('the second time, and for a card that a crew still holds, unless that is the one to stay', () => {
    const {db, deps, object, buy, at, keep, drop, merge} = openPair();
    const site = object();
    const given = {member_id: 'ivan', object_id: site, part: 'own'} as const;
    const give = (material_id: string, id: string, qty: number) =>
      addGiven(db, {...given, material_id, id, qty, source: 'handover', ref_id: id}, deps.now());
    buy(keep, 10, 100, site);
    buy(drop, 5, 100, site);
    // Only the dropped card is with the crew, so the advice is to merge the other way round.
    give(drop, 'given', 1);
    const held = '«Кабель ВВГ» выдан бригаде и ещё у неё. ';
    const other = 'Объедините наоборот: откройте «Кабель» и выберите «Кабель ВВГ»';
    expectRefused(db, merge, held + other);
    // Now the crew holds both cards and swapping them would not help, so the advice changes to
    // waiting.
    give(keep, 'usual', 4);
    expectRefused(db, merge, `${held}Сначала дождитесь списаний или возврата`);
    // 1 given and 1 returned make nothing held, and the merge goes through although the crew still
    // has 4 of the kept card. Those 4 stay in the reserve.
    give(drop, 'returned', -1);
    merge();
    expect(at(keep, site)).toEqual([15, 0]);
    expect(reserveOf(db, site, keep)).toEqual({own: 4, customer: 0});
    expectRefused(db, merge, 'Материал уже удалён или объединён');
  });
});
