/*
 * Puts stock material and forgotten work into a March report, corrects and removes them again, and
 * compares what the books hold afterwards. Each test opens its own books, changes them through the
 * take and add shortcuts or by calling the functions directly, and then reads stock cards,
 * write-offs, outputs or trash. Where the report itself matters, its lines are built anew from the
 * books, so a change that only the returned line knew of would show up as a difference.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import {addGiven} from '#/ledger/crews/reserve';
import {getWriteoff} from '#/ledger/stock/writeoff-edits';
import {expectPlacesMatchCards, expectRefused} from '../../../tests/books/books';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {
  addPeriodWork,
  addStockMaterial,
  removePeriodWork,
  removeStockMaterial,
  stockFor,
  writeOffAsBilled,
} from './additions';
import {reportDraft} from './draft-lines';
import {getReportModel} from './period-model';

/**
 * The shortcuts default to March and no markup, and take also to the books' own site with a
 * write-off. The lines are read for that site and March alone, so what is taken for another object
 * or added to another period need not appear in them.
 */
function open() {
  const books = openReportBooks();
  const {db, deps, site} = books;
  const cable = books.material();
  const laying = books.priced('Прокладка', 50, 'м');
  return {
    ...books,
    cable,
    laying,
    take: (qty: number, {writeoff = true, markupPct = 0, period = MARCH, objectId = site} = {}) =>
      addStockMaterial(db, {objectId, period, materialId: cable, qty, writeoff, markupPct}, deps),
    add: (qty: number, {markupPct = 0, period = MARCH, note = ''} = {}) =>
      addPeriodWork(db, {objectId: site, period, objectWorkId: laying, qty, markupPct, note}, deps),
    lines: () => {
      const {rows} = getReportModel(db, site, MARCH, deps.now());
      return reportDraft(db, site, MARCH, rows).lines;
    },
  };
}

describe('material from stock', () => {
  it('is written off to the object and comes back with its line', () => {
    const {db, deps, site, cable, buy, at, card, take, lines} = open();
    buy(cable, 10, 100);
    // One metre lies on the site and ten in the warehouse, so taking 3 uses up the site's metre
    // first and then 2 of the warehouse, which leaves 0 and 8.
    buy(cable, 1, 100, site);
    // The quantity is rounded before anything is booked: 3.0004 becomes 3. The markup touches only
    // the billed price, 100 + 10% = 110, while the cost stays 100.
    const line = take(3.0004, {markupPct: 10});
    const fact = {qty_fact: 3, price_fact: 100, qty_billed: 3, price_billed: 110};
    expect(line).toMatchObject({kind: 'material', stock: true, ...fact, is_adjusted: true});
    expect([at(cable, site), at(cable, null)]).toEqual([
      [0, 0],
      [8, 0],
    ]);
    expect(lines()).toMatchObject([{stock: true, qty_fact: 3, writeoff_ids: line.writeoff_ids}]);

    removeStockMaterial(db, line, deps);
    // Removing the same line twice must give the material back once: the card returns to 11, not
    // 14.
    removeStockMaterial(db, line, deps);
    expect([at(cable, site), card(cable)]).toEqual([
      [1, 0],
      [11, 0, 100],
    ]);
    expect(lines()).toEqual([]);
    expectPlacesMatchCards(db);
  });

  // The difference between billed and taken is settled from the last write-off backwards. With 12
  // and 8 billed as 15, the 5 too many come off the 8 and leave 3. Billed as 5, the 15 too many
  // use up the 8, which is reverted, and the other 7 come off the 12. Billed as 25, the missing 5
  // are added to the last one, making 13.
  it.each([
    {taken: [20], billed: 12, left: [12]},
    {taken: [20], billed: 25, left: [25]},
    {taken: [12, 8], billed: 15, left: [12, 3]},
    {taken: [12, 8], billed: 12, left: [12]},
    {taken: [12, 8], billed: 5, left: [5]},
    {taken: [12, 8], billed: 25, left: [12, 13]},
  ])('mistyped, is written off as corrected: $taken as $billed', ({taken, billed, left}) => {
    const {db, deps, site, cable, buy, card, take, lines} = open();
    buy(cable, 30, 100);
    for (const qty of taken) take(qty);
    deps.at('2026-04-05T10:00:00.000Z');
    // Several takes of one material come back as a single line that carries the ids of all its
    // write-offs, which is what the correction works through.
    const [line] = lines();
    expect(line).toMatchObject({qty_fact: 20});
    const corrected = writeOffAsBilled(db, site, {...line!, qty_billed: billed}, deps);
    const {writeoff_ids} = corrected;
    // A corrected write-off stays on the last day of March and marked as coming from the report,
    // and the ids keep their order although they are handled in reverse.
    expect(writeoff_ids!.map(id => getWriteoff(db, id))).toMatchObject(
      left.map(qty => ({qty, for_date: MARCH.to, from_report: true})),
    );
    expect(lines()).toMatchObject([{qty_fact: billed, writeoff_ids}]);
    expect(card(cable)).toEqual([30 - billed, 0, 100]);
    expectPlacesMatchCards(db);

    removeStockMaterial(db, corrected, deps);
    expect(card(cable)).toEqual([30, 0, 100]);
    expect(lines()).toEqual([]);
  });

  // Only the difference has to be in stock: after 20 of 22 are taken, 2 are left, and billing 23
  // needs 3 more.
  it('is not corrected to more than there is', () => {
    const {db, deps, site, cable, buy, take} = open();
    buy(cable, 22, 100);
    const line = {...take(20), qty_billed: 23};
    expectRefused(
      db,
      () => writeOffAsBilled(db, site, line, deps),
      'На объекте и складе 2\u00a0м - больше не списать. Материал на другом объекте сначала переместите.',
    );
  });

  it('can be billed without leaving the warehouse', () => {
    const {db, cable, buy, card, take} = open();
    buy(cable, 10, 100);
    // Billing 50 with 10 on the card passes, since availability is checked only for a write-off.
    // The books know nothing of this material, so quantity and cost are 0, and the average price
    // is kept as the base.
    expect(take(50, {writeoff: false, markupPct: 10})).toMatchObject({
      stock: true,
      qty_fact: 0,
      price_fact: 0,
      price_base: 100,
      qty_billed: 50,
      price_billed: 110,
      is_adjusted: true,
    });
    expect(card(cable)).toEqual([10, 0, 100]);
    expect(db.all(sql`select id from writeoffs`)).toEqual([]);
  });

  // The warehouse's 2 and the site's 5 make 7. A material that lies only on another object has
  // nothing available and drops out of the list.
  it('is offered as far as it can be taken, without what lies on other objects', () => {
    const {db, site, object, cable, material, buy} = open();
    buy(cable, 2, 100);
    buy(cable, 5, 100, site);
    buy(cable, 90, 100, object('Дача'));
    buy(material({name: 'Светильник'}), 4, 100, object('Магазин'));
    expect(stockFor(db, site)).toMatchObject([{id: cable, available: 7}]);
  });

  it('is refused when there is not enough, crews keeping what they hold', () => {
    const {db, deps, site, object, cable, buy, take} = open();
    buy(cable, 2, 100);
    buy(cable, 5, 100, site);
    buy(cable, 90, 100, object('Дача'));
    // The crew member's 4 come off the 7 on the site and in the warehouse, so 3 can be taken and
    // 3.5 can't.
    const held = {id: 'given', member_id: 'ivan', object_id: site, part: 'own', qty: 4} as const;
    addGiven(db, {...held, material_id: cable, source: 'handover', ref_id: 'h'}, deps.now());
    expectRefused(
      db,
      () => take(3.5),
      'На объекте и складе 3\u00a0м - больше не списать. Материал на другом объекте сначала переместите.',
    );
    take(3);
    // 0.0004 rounds to zero, and NaN fails the check because it is written as not greater than
    // zero. The quantity is tested before stock, which is why this message appears although
    // nothing is left.
    for (const qty of [0, -1, NaN, 0.0004]) {
      expectRefused(db, () => take(qty), 'Количество должно быть больше нуля');
    }
    // Billing without a write-off skips the stock check, so the markup range is what refuses here.
    expect(() => take(1, {writeoff: false, markupPct: 501})).toThrow('Наценка вне диапазона: 501');
  });

  it('is no tool, which one object doesn’t use up', () => {
    const {db, deps, site, material, buy} = open();
    const drill = material({name: 'Бур', is_reusable: true});
    buy(drill, 1, 2_000_00);
    const input = {objectId: site, period: MARCH, materialId: drill, qty: 1, markupPct: 0};
    expectRefused(
      db,
      () => addStockMaterial(db, {...input, writeoff: true}, deps),
      '«Бур» - многоразовое: отметьте использование в дни отчёта («Склад» → «Списать»), и оно встанет в отчёт.',
    );
    // The refusal of reusable material belongs to the write-off alone; billing the drill is
    // allowed.
    expect(addStockMaterial(db, {...input, writeoff: false}, deps)).toMatchObject({qty_billed: 1});
  });

  it('is refused when the customer supplied some, and on a crew object when it lacks', () => {
    const {db, site, cable, buy, crewObject, take} = open();
    buy(cable, 10, 100);
    const owners = crewObject();
    buy(cable, 1, 100, owners);
    // On a crew object only its own metre counts: 2.5 less 1 leaves 1.5 short, whatever the
    // warehouse holds.
    expectRefused(
      db,
      () => take(2.5, {objectId: owners}),
      'Не хватает на объекте бригады: 1,5\u00a0м «Кабель». Внесите закупку на этот объект - со своего склада сюда не списывается',
    );
    // Customer material on the site blocks the take even with 10 of our own in the warehouse,
    // because it is looked for before availability.
    buy(cable, 1, 0, site, {is_customer_supplied: true});
    expectRefused(
      db,
      () => take(1),
      '«Кабель» на объекте есть от заказчика - его не выставляют. Спишите выработкой или вручную.',
    );
  });
});

describe('forgotten work', () => {
  // The books' clock stands at 5 April. A period already over gets its last day, one that is
  // running gets today, and one yet to begin gets its first day.
  it.each([
    [MARCH, '2026-03-31'],
    [{from: '2026-03-01', to: '2026-04-30'}, '2026-04-05'],
    [{from: '2026-04-10', to: '2026-04-30'}, '2026-04-10'],
  ])('of %o is recorded on %s', (period, day) => {
    const {db, add} = open();
    const line = add(2, {period, markupPct: 10, note: ' Кухня '});
    expect(line).toMatchObject({
      kind: 'work',
      name: 'Прокладка',
      unit: 'м',
      qty_fact: 2,
      price_fact: 50,
      qty_billed: 2,
      price_billed: 55,
      is_adjusted: true,
    });
    // The books keep the work at its own price, 2 × 50 = 100, without the markup, and the note
    // trimmed.
    expect(db.all(sql`select id, work_date, note, total from outputs`)).toEqual([
      {id: line.output_ids?.[0], work_date: day, note: 'Кухня', total: 100},
    ]);
  });

  it('goes into the trash with its line, once', () => {
    const {db, deps, add, lines} = open();
    const [first, second] = [add(2), add(0.125)];
    const merged = {...first, output_ids: [...first.output_ids!, ...second.output_ids!]};
    expect(removePeriodWork(db, merged, deps)).toBe(2.125);
    // Records already gone are skipped and add nothing to the returned quantity, so a repeated
    // removal yields 0 and puts nothing more into the trash.
    expect(removePeriodWork(db, merged, deps)).toBe(0);
    expect(lines()).toEqual([]);
    expect(db.all(sql`select kind from trash`)).toEqual([{kind: 'output'}, {kind: 'output'}]);
    expectRefused(db, () => add(0), 'Объём должен быть больше нуля');
  });

  it('stays whole when one of its records can not be taken out', () => {
    const {db, deps, add, lines} = open();
    const output_ids = [add(2), add(3)].flatMap(line => line.output_ids!);
    // The trigger fails the second record, after the first has been deleted in the same
    // transaction. That deletion must be rolled back too, so the line still shows 2 + 3 + 1 = 6.
    db.run(
      sql.raw(`CREATE TEMP TRIGGER held BEFORE UPDATE ON outputs WHEN old.id = '${output_ids[1]}'
      BEGIN SELECT raise(ABORT, 'held'); END`),
    );
    const line = {...add(1), output_ids};
    expect(() => removePeriodWork(db, line, deps)).toThrow();
    expect(lines().map(line => line.qty_fact)).toEqual([6]);
  });
});
