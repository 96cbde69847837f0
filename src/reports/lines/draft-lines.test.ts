/*
 * Checks how the lines of a report draft follow the books and keep what was typed on them. A test
 * opens books, records purchases, used material or work, and in most cases creates a report and
 * saves or sends its lines. It then changes the records and reads the draft again; as the draft is
 * worked out anew from the database at that moment, a difference between two reads comes from the
 * step between them. The order of steps therefore matters, above all whether a purchase comes
 * before or after the use that it prices. The clock is moved where the day or time of an entry
 * counts.
 */
import {describe, expect, it, test} from 'vitest';
import {writeoffs} from '#/db/schema/ledger';
import type {ReportLine} from '#/domain';
import {extraLine, factLines, linesToStore, markAdjusted, overrideLinePrice} from '#/domain';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {MAX_AMOUNT, MAX_QTY} from '#/ledger/limits';
import {updateOutput} from '#/ledger/output/output-edits';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {
  createReport,
  getReportHead,
  saveDraft,
  setReportSplitZones,
} from '#/reports/records/records';
import {acceptReport, sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {expectRefused, livePurchases, TOO_MUCH} from '../../../tests/books/books';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {reportDraft, startLines} from './draft-lines';
import {getReportModel} from './period-model';

/**
 * The helpers share one database, object and clock, so a record made through one of them shows in
 * the next draft().
 */
function open() {
  const books = openReportBooks();
  const {db, deps, site} = books;
  return {
    ...books,
    /** As the screen of the report, or of a new one, gets its lines. */
    draft: (reportId?: string, period = MARCH) => {
      // The rows are read on every call, never kept, so a draft taken after a change includes it.
      // Without a reportId, reportDraft falls back to the last changed report of these days, if
      // there is one.
      const {rows} = getReportModel(db, site, period, deps.now());
      return reportDraft(db, site, period, rows, reportId);
    },
    // The days are chosen by createReport and handed to the callback, so the starting lines cover
    // the same period as the report that stores them.
    newReport: () => createReport(db, site, period => startLines(db, site, period), deps),
    // The default date only replaces undefined. An explicit null gets through and records a use
    // without a day of its own.
    use: (material_id: string, qty: number, for_date: string | null = '2026-03-10') =>
      createManualWriteoff(db, {material_id, qty, object_id: site, for_date}, deps),
    /** As another device has entered what was used, which knew no price. */
    loseCosts: () => void db.update(writeoffs).set({cost: 0}).run(),
  };
}

/**
 * The order is recorded quantity and price, then billed quantity and price. The expected rows
 * below rely on it, and on nothing else of a line being compared.
 */
const short = ({name, qty_fact, price_fact, qty_billed, price_billed}: ReportLine) =>
  [name, qty_fact, price_fact, qty_billed, price_billed] as const;

describe('material', () => {
  it('is billed without what the customer supplied, by unit price', () => {
    const {site, material, buy, use, draft} = open();
    const cable = material({name: 'Кабель'});
    buy(cable, 2, 0, site, {is_customer_supplied: true});
    buy(cable, 10, 100);
    use(cable, 1);
    use(cable, 5);
    use(cable, 2);
    buy(cable, 5, 340);
    use(cable, 1);
    const {lines, includeMaterials} = draft();
    // Eight are used before the second purchase: 2 from the customer's stock and 6 at 100. The 4
    // left at 100 and the 5 at 340 average 2,100 / 9 = 233, the price of the last one. The two
    // prices can't share a line.
    expect(lines.map(short)).toEqual([
      ['Кабель', 6, 100, 6, 100],
      ['Кабель', 1, 233, 1, 233],
    ]);
    expect(includeMaterials).toBe(true);
  });

  it('is one line where one price explains what each day cost, and keeps its typed price', () => {
    const {db, deps, material, buy, use, draft, newReport} = open();
    const paint = material({name: 'Краска'});
    buy(paint, 3, 512_33);
    use(paint, 0.375);
    const id = newReport();
    const [first] = draft(id).lines;
    // The cost is rounded before the price is derived from it: 0.375 × 512_33 gives 192_12, and
    // 192_12 / 0.375 gives 512_32. With more used, the price settles at 512_33, and the typed
    // 600_00 has to survive that shift of the recorded price.
    expect(short(first!)).toEqual(['Краска', 0.375, 512_32, 0.375, 512_32]);
    saveDraft(db, id, {period: MARCH, lines: [overrideLinePrice(first!, 600_00)]}, deps);
    use(paint, 0.5);
    use(paint, 0.75);
    expect(draft(id).lines.map(short)).toEqual([['Краска', 1.625, 512_33, 1.625, 600_00]]);

    // This purchase moves the average to about 512_92. No single price explains the old and the
    // new costs any more, so the line splits.
    buy(paint, 10, 513_00);
    use(paint, 2);
    expect(draft(id).lines).toHaveLength(2);
  });

  it('that was used before any work is in the first bill', () => {
    const {db, material, buy, use, priced, work, newReport} = open();
    const cable = material();
    buy(cable, 10, 100);
    work(priced('Розетка', 350), 1, '2026-03-12');
    // Every call creates another report, since the first day is settled when a report is created.
    // Reading the first one again would not show the earlier use.
    const begins = () => getReportHead(db, newReport())?.period_from;
    expect(begins()).toBe('2026-03-12');
    use(cable, 1, '2026-03-11');
    expect(begins()).toBe('2026-03-11');
  });

  it('belongs to the day of its work, else to its own, else to that of its record', () => {
    // The quantities are powers of two, so the sum tells which uses were counted: 24 can only be 8
    // + 16.
    const {deps, material, buy, priced, work, use, draft} = open();
    const cable = material();
    buy(cable, 100, 100);
    const laying = priced('Прокладка', 50);
    work(laying, 1, '2026-04-01', {writeoffs: [{material_id: cable, qty: 1}]});
    use(cable, 2, '2026-04-01');
    // At this moment the local date is already 1 April, so the 4 without a date fall outside
    // March. The 8 entered at the same time still count, because their work is dated 31 March. An
    // hour earlier it is still March, which brings in the 16.
    deps.at('2026-03-31T21:30:00.000Z');
    use(cable, 4, null);
    work(laying, 1, '2026-03-31', {writeoffs: [{material_id: cable, qty: 8}]});
    deps.at('2026-03-31T20:30:00.000Z');
    use(cable, 16, null);
    const material24 = draft().lines.filter(line => line.kind === 'material');
    expect(material24.map(line => line.qty_fact)).toEqual([24]);
  });

  it('keeps its changes by hand when the zone of its work is corrected', () => {
    const {db, deps, site, material, buy, priced, work, draft, newReport} = open();
    const used = ['Гофра', 'Кабель'].map(name => ({material_id: material({name}), qty: 2.5}));
    for (const {material_id} of used) buy(material_id, 10, 33_33);
    const laying = priced('Прокладка', 50_00);
    const output = work(laying, 1, '2026-03-10', {writeoffs: used, note: 'Кухня'});
    const id = newReport();
    // The order is fixed: work comes before material, and the two materials follow by name. The
    // cast relies on there being exactly three lines.
    const [labour, pipe, cable] = draft(id).lines as [ReportLine, ReportLine, ReportLine];
    const takenOut = {...cable, qty_billed: 0, is_adjusted: true};
    const lines = [labour, overrideLinePrice(pipe, 40_00), takenOut];
    saveDraft(db, id, {period: MARCH, lines}, deps);

    // Bought before the correction on purpose. If saving the output again priced its material anew
    // over both purchases, the recorded price would move from 33_33 to about 51_67 and the
    // comparison would fail.
    for (const {material_id} of used) buy(material_id, 10, 70_00);
    const items = [{object_work_id: laying, qty: 1}];
    const corrected = {object_id: site, work_date: '2026-03-10', items, writeoffs: used};
    // The note gives the work its zone, so only the room changes here; day, work and quantities
    // are the same.
    updateOutput(db, output, {...corrected, note: 'Зал'}, deps);
    expect(draft(id).lines.map(short)).toEqual(lines.map(short));
  });

  // 60 are used with 40 in stock, so the missing 20 are first priced like the rest, at 18_00. The
  // receipt then prices those 20 at 30_00: (40 × 18_00 + 20 × 30_00) / 60 = 22_00. Once the
  // customer has accepted the bill, this no longer reaches it.
  it.each([
    ['a draft follows', false, 22_00],
    ['an accepted bill keeps its price', true, 18_00],
  ])('costs what its late receipt says: %s', (_, isAccepted, price) => {
    const {db, deps, material, buy, use, draft, newReport} = open();
    const cable = material();
    buy(cable, 40, 18_00);
    use(cable, 60);
    const id = newReport();
    const {lines} = draft(id);
    expect(lines.map(short)).toEqual([['Кабель', 60, 18_00, 60, 18_00]]);
    if (isAccepted) {
      sendReport(db, id, {period: MARCH, lines, format: 'pdf'}, deps);
      acceptReport(db, id, deps);
    }
    deps.at('2026-04-06T09:00:00.000Z');
    buy(cable, 100, 30_00);
    expect(draft(id).lines.map(short)).toEqual([['Кабель', 60, price, 60, price]]);
  });

  it('written off at no cost is billed at its average price', () => {
    const {db, deps, site, material, buy, use, loseCosts, draft} = open();
    const cable = material();
    use(cable, 3);
    buy(cable, 10, 500);
    // Has to come after the purchase, as a receipt also prices what was used before it and would
    // fill the cost in again. The recorded price then stays 0, while the billed one is the average
    // of 500 plus 10 %.
    loseCosts();
    setObjectMarkup(db, site, 'material', 10, deps);
    expect(draft().lines.map(short)).toEqual([['Кабель', 3, 0, 3, 550]]);
  });

  it('written off at no cost keeps the price in a sent bill when its average moves', () => {
    const {db, deps, material, buy, use, loseCosts, draft, newReport} = open();
    const cable = material();
    use(cable, 3);
    buy(cable, 10, 500);
    loseCosts();
    const id = newReport();
    sendReport(db, id, {period: MARCH, lines: draft(id).lines, format: 'pdf'}, deps);
    buy(cable, 10, 700);
    // A sent line with a billed price but no recorded cost is treated as if its price had been
    // typed (see asAgreed), so the second purchase can't move it.
    expect(draft(id).lines.map(short)).toEqual([['Кабель', 3, 0, 3, 500]]);
  });

  it('written off at no cost stays at none where its average is more than a bill can hold', () => {
    const {deps, material, buy, use, loseCosts, draft, newReport} = open();
    const cable = material();
    use(cable, MAX_QTY);
    deps.at('2026-04-06T09:00:00.000Z');
    // The average becomes MAX_AMOUNT for one unit, which MAX_QTY units would take far beyond the
    // limit. The price stays 0, so that a report can still be created and read.
    buy(cable, 1, MAX_AMOUNT);
    loseCosts();
    expect(draft(newReport()).lines.map(short)).toEqual([['Кабель', MAX_QTY, 0, MAX_QTY, 0]]);
  });

  it('that can be used again is billed at its own price, whatever the markup', () => {
    const {db, deps, site, material, buy, use, draft} = open();
    const drill = material({name: 'Бур', is_reusable: true, bill_price: 400_00});
    const ladder = material({name: 'Лестница', is_reusable: true});
    for (const id of [drill, ladder]) {
      buy(id, 1, 2_000_00);
      createUse(db, {material_id: id, object_id: site, use_date: '2026-03-10'}, deps);
    }
    // With the markup applied, the prices would be 440_00 and 2_200_00. The drill takes the
    // bill_price of its card; the ladder has none and takes what it was bought for.
    setObjectMarkup(db, site, 'material', 10, deps);
    // Worn out, it isn't billed once more.
    use(drill, 1);
    expect(draft().lines.map(short)).toEqual([
      ['Бур', 1, 500_00, 1, 400_00],
      ['Лестница', 1, 500_00, 1, 2_000_00],
    ]);
  });

  it('that is worn out stays in a bill that went out with it', () => {
    const {db, deps, material, buy, use, draft, newReport} = open();
    const drill = material({name: 'Бур', unit: 'шт', is_reusable: true});
    buy(drill, 1, 2_000_00);
    use(drill, 1);
    const id = newReport();
    const bought = {name: 'Бур', unit: 'шт', source_id: drill, qty: 1, price: 2_000_00};
    // Only the recorded price is cleared. The billed price that factLines took from the purchase
    // stays, which gives a sent line that charges 2_000_00 with no cost in the books.
    const lines = factLines([bought], 'material').map(line => ({...line, price_fact: 0}));
    sendReport(db, id, {period: MARCH, lines, format: 'pdf'}, deps);
    expect(draft(id).lines.map(short)).toEqual([['Бур', 1, 0, 1, 2_000_00]]);
  });
});

describe('changes made by hand', () => {
  it('stay when more work is recorded, which is billed beside them', () => {
    const {db, deps, site, priced, work, newReport, draft} = open();
    setObjectMarkup(db, site, 'work', 10, deps);
    const [socket, lamp, switch_] = ['Розетка', 'Светильник', 'Выключатель'].map(name =>
      priced(name, 1_000),
    );
    for (const id of [socket!, lamp!, switch_!]) work(id, 2);
    const id = newReport();
    const [changedQty, changedPrice, untouched] = draft(id).lines;
    const delivery = extraLine('Доставка', 'усл', 1, 500);
    const lines = [
      {...changedQty!, qty_billed: 1, is_adjusted: true},
      overrideLinePrice(changedPrice!, 1_500),
      untouched!,
      delivery,
    ];
    saveDraft(db, id, {period: MARCH, lines}, deps);
    for (const more of [socket!, lamp!, switch_!]) work(more, 3);
    // Two sockets were recorded and one billed, so the three new ones add to that: 1 + 3 = 4. The
    // typed price of the lamp covers all five, and the untouched switch takes the markup, 1_000 +
    // 10 %. The delivery has nothing recorded behind it and is carried as typed.
    expect(draft(id).lines.map(short)).toEqual([
      ['Розетка', 5, 1_000, 4, 1_100],
      ['Светильник', 5, 1_000, 5, 1_500],
      ['Выключатель', 5, 1_000, 5, 1_100],
      ['Доставка', 0, 0, 1, 500],
    ]);
    // The edits are found by the id, so they also hold for days other than those the draft was
    // saved with.
    expect(draft(id, {from: '2026-03-10', to: '2026-03-11'}).lines.map(short)).toContainEqual([
      'Светильник',
      5,
      1_000,
      5,
      1_500,
    ]);
  });

  it('hold for a zone however it is spelled later', () => {
    const {db, deps, priced, work, newReport, draft} = open();
    const socket = priced('Розетка', 350_00);
    work(socket, 1, '2026-03-10', {note: 'Кухня'});
    work(socket, 1, '2026-03-10', {note: 'Зал'});
    const id = newReport();
    setReportSplitZones(db, id, true, deps);
    const lines = draft(id).lines.map(line =>
      line.zone === 'Кухня' ? overrideLinePrice(line, 500_00) : line,
    );
    saveDraft(db, id, {period: MARCH, lines}, deps);
    work(socket, 1, '2026-03-11', {note: 'КУХНЯ'});
    work(socket, 1, '2026-03-11', {note: 'КУХНЯ'});
    const prices = draft(id).lines.map(({zone, price_billed}) => [zone, price_billed]);
    // Both spellings fall into one line, which shows the later one and still has the price typed
    // for the earlier.
    expect(prices).toEqual([
      ['КУХНЯ', 500_00],
      ['Зал', 350_00],
    ]);
  });

  it('meet a second room: a price holds there too, and a quantity where it was typed', () => {
    const {db, deps, priced, work, newReport, draft} = open();
    const [socket, lamp] = [priced('Розетка', 350_00), priced('Лампа', 100_00)];
    for (const id of [socket, lamp]) work(id, 10, '2026-03-10', {note: 'Кухня'});
    const id = newReport();
    const [sockets, lamps] = draft(id).lines;
    const lines = [overrideLinePrice(sockets!, 500_00), markAdjusted({...lamps!, qty_billed: 8})];
    saveDraft(db, id, {period: MARCH, lines}, deps);
    expect(draft(id).dropped).toEqual([]);

    for (const more of [socket, lamp]) work(more, 5, '2026-03-11', {note: 'Спальня'});
    const {lines: now, dropped} = draft(id);
    // The typed price goes along into the bedroom. The typed 8 stays with the 10 lamps of the
    // kitchen, and the 5 in the bedroom are billed in full.
    expect(now.map(line => [line.zone, ...short(line)])).toEqual([
      ['Кухня', 'Розетка', 10, 350_00, 10, 500_00],
      ['Кухня', 'Лампа', 10, 100_00, 8, 100_00],
      ['Спальня', 'Розетка', 5, 350_00, 5, 500_00],
      ['Спальня', 'Лампа', 5, 100_00, 5, 100_00],
    ]);
    expect(dropped).toEqual([]);

    // The kitchen now has 12 lamps and the bedroom 5, so neither matches the 10 that the 8 was
    // typed against. The user is told of it through dropped.
    work(lamp, 2, '2026-03-11', {note: 'Кухня'});
    expect(draft(id).dropped).toEqual([{name: 'Лампа', unit: 'шт', qty: 8}]);
  });

  it('of an older draft do not come into a new one', () => {
    const {db, deps, priced, work, newReport, draft} = open();
    work(priced('Розетка', 350_00), 1);
    const old = newReport();
    const lines = draft(old).lines.map(line => overrideLinePrice(line, 500_00));
    saveDraft(db, old, {period: {from: '2026-03-10', to: '2026-04-05'}, lines}, deps);
    const fresh = newReport();
    // Both reports read the same recorded work; only their stored lines differ, so 500_00 can come
    // from nowhere but the old draft.
    expect(draft(fresh).lines.map(short)).toEqual([['Розетка', 1, 350_00, 1, 350_00]]);
    expect(draft(old).lines.map(short)).toEqual([['Розетка', 1, 350_00, 1, 500_00]]);
  });

  it('that take each material out keep those out, and no other that is used later', () => {
    const {db, deps, material, buy, use, newReport, draft} = open();
    const [cable, pipe] = [material(), material({name: 'Труба'})];
    for (const one of [cable, pipe]) buy(one, 10, 100);
    use(cable, 1);
    const id = newReport();
    expect(draft(id)).toMatchObject({includeMaterials: true});
    // The lines stay in the draft with a quantity of 0, so it still counts as one that bills
    // material. That is why the pipe used afterwards is billed.
    const lines = draft(id).lines.map(line => ({...line, qty_billed: 0, is_adjusted: true}));
    saveDraft(db, id, {period: MARCH, lines}, deps);
    use(pipe, 2);
    const now = [{qty_billed: 0}, {qty_billed: 2}];
    expect(draft(id)).toMatchObject({includeMaterials: true, lines: now});
  });

  it('leave as much material out when the price of a receipt is corrected', () => {
    const {db, deps, material, buy, use, newReport, draft} = open();
    const cable = material({name: 'Кабель'});
    buy(cable, 5, 100_00);
    use(cable, 5);
    deps.at('2026-04-05T10:00:00.000Z');
    buy(cable, 5, 100_00);
    use(cable, 5);
    const id = newReport();
    // Two of the ten are left out. That difference has to last while the one line splits by price
    // and joins again.
    const lines = draft(id).lines.map(line => markAdjusted({...line, qty_billed: 8}));
    saveDraft(db, id, {period: MARCH, lines}, deps);
    const correctTo = (price: number) => {
      const items = [{material_id: cable, qty: 5, price}];
      updatePurchase(db, livePurchases(db)[0]!.id, {doc_date: '2026-03-10', items}, deps);
    };

    deps.at('2026-04-06T09:00:00.000Z');
    correctTo(120_00);
    const now = draft(id);
    // The split keeps the sum at 5 + 3 = 8, with the two left out taken from the line at the new
    // price.
    expect(now.lines.map(short)).toEqual([
      ['Кабель', 5, 100_00, 5, 100_00],
      ['Кабель', 5, 120_00, 3, 120_00],
    ]);
    expect(now.dropped).toEqual([]);

    // Stores the two lines as they are now, so that joining them has to add up 5 and 3 rather than
    // find the old 8.
    saveDraft(db, id, {period: MARCH, lines: now.lines}, deps);
    correctTo(100_00);
    expect(draft(id)).toMatchObject({lines: [{qty_fact: 10, qty_billed: 8}], dropped: []});
  });

  it('that had nothing but material keep it out, whatever is used later', () => {
    const {db, deps, material, buy, use, newReport, draft} = open();
    const [cable, pipe] = [material(), material({name: 'Труба'})];
    for (const one of [cable, pipe]) buy(one, 10, 100);
    use(cable, 1);
    const id = newReport();
    // The false is includeMaterials. It isn't saved by itself but read back from the stored lines,
    // and so also covers a material that had no line at the time. The draft still lists what was
    // used.
    saveDraft(db, id, {period: MARCH, lines: linesToStore(draft(id).lines, false)}, deps);
    for (const one of [cable, pipe]) use(one, 1);
    const lines = [{qty_fact: 2}, {qty_fact: 1}];
    expect(draft(id)).toMatchObject({includeMaterials: false, lines});
  });
});

test.each([500, 0, 12.5, 501, -1, NaN])('a markup of %d %%', percent => {
  const {db, deps, site, draft} = open();
  const set = () => setObjectMarkup(db, site, 'work', percent, deps);
  // Written as a negated range because of NaN: each comparison with it is false, so it ends up
  // among the refused values. Testing for below 0 or above 500 would let it through.
  if (!(percent >= 0 && percent <= 500)) {
    return expectRefused(db, set, 'Наценка - от 0 до 500 %');
  }
  set();
  expect(draft().markup).toEqual({work: percent, material: 0});
});

it.each([0, 10, 12.5])('a sent bill keeps the markup that it went out with, as %d', percent => {
  const {db, deps, site, priced, work, draft, newReport} = open();
  setObjectMarkup(db, site, 'work', percent, deps);
  // The markup of a sent bill is worked out from its lines, whose prices are rounded: at 12.5 %,
  // 333_33 becomes 375_00 and 90_50 becomes 101_81. Uneven prices show that the exact percentage
  // is still found.
  const [socket, lamp] = [priced('Розетка', 333_33), priced('Лампа', 90_50)];
  work(socket, 3);
  work(lamp, 2);
  const id = newReport();
  const {lines: sent} = draft(id);
  sendReport(db, id, {period: MARCH, lines: sent, format: 'pdf'}, deps);

  setObjectMarkup(db, site, 'work', 20, deps);
  expect(draft(id)).toMatchObject({lines: sent, markup: {work: percent}});
  work(priced('Щит', 1_000), 1);
  // Work added after sending takes the markup of the bill, not the 20 % of today: at 12.5 % it is
  // 1_000 + 125.
  expect(draft(id).lines.at(-1)).toMatchObject({price_billed: 1_000 + 10 * percent});
  withdrawReport(db, id, deps);
  // Once withdrawn, the report is a draft again and follows the object: 333_33 + 20 % rounds to
  // 400_00.
  expect(draft(id).lines[0]).toMatchObject({price_billed: 400_00});
});

// Price, quantity, line and total are each held to a limit of their own. 0.001 of a price just
// over it comes to little, and 2 × MAX_AMOUNT less a discount of MAX_AMOUNT gives a total that
// would fit, yet both are refused. In the last case each line fits and only the sum is 1 too much.
test.each<[string, [qty: number, price: number][]]>([
  ['a price', [[0.001, MAX_AMOUNT + 1]]],
  ['a discount', [[1, -MAX_AMOUNT - 1]]],
  ['a quantity', [[MAX_QTY + 1, 0]]],
  [
    'a line that a discount makes up for',
    [
      [2, MAX_AMOUNT],
      [1, -MAX_AMOUNT],
    ],
  ],
  [
    'a total',
    [
      [1, MAX_AMOUNT],
      [1, 1],
    ],
  ],
])('a report does not take %s beyond the limit', (_, charges) => {
  const {db, deps, newReport} = open();
  const id = newReport();
  const lines = charges.map(([qty, price]) => extraLine('Доставка', 'усл', qty, price));
  expectRefused(db, () => saveDraft(db, id, {period: MARCH, lines}, deps), TOO_MUCH);
});
