/*
 * Runs the billing code against a small set of books and checks how an agreed price for a room, or
 * for the whole flat, affects the work and material beside it. A test records work, write-offs and
 * prices, sends bills for successive periods, then reads what the next bill starts with, what it
 * offers from before, which notes it shows and what the finances count. Sums are in kopecks, so
 * 350_00 is 350 roubles. Order matters: bills change what later reads return, and corrections to
 * earlier records mostly come after moving the clock forward. Expected texts are Russian, matched
 * by fragments, with \s for the space inside sums.
 */
import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {separateMoments} from '#/db/deps';
import {reportLines} from '#/db/schema/records';
import type {Period, ReportLine} from '#/domain';
import {extraLine, inRoom, markAdjusted, overrideLinePrice, reportTotals, roomsOf} from '#/domain';
import {billedOn} from '#/ledger/bills/billed-on';
import {unbilledParts} from '#/ledger/bills/billed-work';
import {billsInForce} from '#/ledger/bills/billing';
import {unbilledMaterial} from '#/ledger/bills/material-lines';
import {roomsOfObject} from '#/ledger/bills/room-prices';
import {agreedSumNote} from '#/ledger/bills/sent-report-warning';
import {getHomeMoney} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {
  billedAtOldPrice,
  correctRecordedPrices,
  workAtOldPrice,
} from '#/ledger/output/recorded-price';
import {createOutput} from '#/ledger/output/outputs';
import {inItsRooms} from '#/ledger/output/same-room';
import {applyObjectPrices} from '#/ledger/prices/object-price-list';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {followRoomPrices, leaveOut} from '#/reports/editor/line-changes';
import {createReport, deleteDraft, liveReport, saveDraft} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {leftOutBefore, reportDraft, startLines} from './draft-lines';
import {leftOutWarning, withUid} from './edited-lines';
import {atLastPrices, lastBilledWork} from './last-prices';
import {neverBilled} from './never-billed';
import {recordOf, workRows} from './period-model';
import {changedReports, linesAnew} from './report-changes';
import {besidePrices, billsOfRooms, chargedTwice, inRoomPrices} from './room-prices';
import {materialInPrices, usedMaterial, waitingMaterial} from './waiting-material';
import {waitingRooms} from './waiting-rooms';

/**
 * The three periods adjoin without sharing a day, so a record falls on the days of exactly one of
 * them. The books open on 16 April, the day after THIRD ends, which is why {from: '2026-04-16'} is
 * used further down to ask what is left once all three could have been billed.
 */
const FIRST = {from: '2026-04-01', to: '2026-04-05'};
const SECOND = {from: '2026-04-06', to: '2026-04-10'};
const THIRD = {from: '2026-04-11', to: '2026-04-15'};

/** Two rooms wait with their paint after the first bill; the second charges the bedroom at one price. */
function openPricedBedroom() {
  // The clock starts here for each test that uses these books. A report counts as changed when a
  // record's last change is strictly later than the moment the report was edited or sent, so a
  // test that corrects something after sending has to move the clock with deps.at first.
  const {db, deps, site, priced, work, material, buy} = openReportBooks('2026-04-16T09:00:00.000Z');
  const paint = material({name: 'Краска', unit: 'л'});
  buy(paint, 100, 500_00);
  const painting = priced('Покраска', 350_00, 'м²');
  // Object.entries keeps the order in which the keys are written, and the destructuring skips the
  // first id to keep the second, that of the bedroom. Putting the rooms in another order would
  // silently rename the wrong record later. Each room has 20 m² at 350, which is 7,000 roubles,
  // and the paint adds up to 27 + 12 + 8 = 47 litres.
  const [, bedroom] = Object.entries({Зал: 27, Спальня: 12, Кабинет: 8}).map(([note, qty]) =>
    work(painting, 20, FIRST.from, {note, writeoffs: [{material_id: paint, qty}]}),
  );
  // The same lines make the draft and go out with it, so the sent bill holds exactly what the test
  // passed in. The id comes back because several tests make that bill anew or send it a second
  // time.
  const send = (period: Period, lines: readonly ReportLine[]) => {
    const id = createReport(db, site, () => [...lines], deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    return id;
  };
  // The first bill charges the hall alone: its work for 7,000 and its 27 litres for 13,500,
  // together 20,500. The paint of the rooms is dealt with before the zone is looked at, since its
  // quantity is lowered to the hall's share and not switched off. The work and paint of the
  // bedroom and the study are left, four offers in all.
  const lines = startLines(db, site, FIRST).map(line => {
    if (line.kind === 'material') return markAdjusted({...line, qty_billed: 27});
    return line.zone === 'Зал' ? line : markAdjusted({...line, qty_billed: 0});
  });
  const first = send(FIRST, lines);
  // The price has its room set and not only named in its text. Other tests leave the room out on
  // purpose, because a line that merely mentions a room is treated differently.
  const price = inRoom(extraLine('Спальня под ключ', 'усл', 1, 50_000_00), 'Спальня');
  return {
    ...{db, deps, site, priced, work, material, buy, paint, first, lines, bedroom: bedroom!},
    send,
    // Called without lines, this bills the agreed 50,000 for the bedroom and nothing else. The
    // parameter hides the outer `lines`, which are those of the first bill.
    charge: (lines = [price]) => send(SECOND, lines),
    // Looks back from the second period, so it is meant for use before `charge`, while `offered`
    // looks back from the third and also sees what `charge` has billed.
    left: () => leftOutBefore(db, site, SECOND).map(({line}) => line),
    rename: () => {
      deps.at('2026-04-16T10:00:00.000Z');
      const {items, output} = getOutputForEdit(db, bedroom!)!;
      const writeoffs = [{material_id: paint, qty: 12}];
      updateOutput(db, bedroom!, {...output, items, writeoffs, note: 'Детская'}, deps);
    },
    // Reduced to room, name and quantity so that expectations stay short. The books are read again
    // on each call, so the same function can be asked before and after a bill.
    offered: () =>
      leftOutBefore(db, site, THIRD).map(({line}) => [line.zone, line.name, line.qty_billed]),
    // By default it leaves from the first bill's point of view. Tests that ask on behalf of
    // another bill pass its id, and those whose own bill holds a price of a room set the second
    // argument, too.
    others: (reportId = first, hasPrice = false) => billsOfRooms(db, site, {reportId, hasPrice}),
  };
}

/**
 * Derived from the function itself, so the callbacks in the table below stay typed when the helper
 * gains or loses a member.
 */
type Books = ReturnType<typeof openPricedBedroom>;

// Each row does something to the books after the price has gone out. The second clears the room of
// every stored line, and `void` discards the result of that statement. The third gives the record
// of the bedroom another room name, by which it no longer matches the name in the price.
test.each<[string, (books: Books) => void]>([
  ['as it was', () => {}],
  ['by another device', ({db}) => void db.update(reportLines).set({zone: null}).run()],
  ['and named otherwise since', ({rename}) => rename()],
])(
  'a room that was charged at one price is offered no more, nor is its material: %s',
  (_, change) => {
    // Four offers are checked first, so that the shorter list afterwards is known to come from the
    // price. Of them the bedroom's work and its 12 litres disappear, while the study keeps its 20
    // m² and 8 litres.
    const books = openPricedBedroom();
    expect(books.offered()).toHaveLength(4);
    books.charge();
    change(books);
    expect(books.offered()).toEqual([
      ['Кабинет', 'Покраска', 20],
      ['Кабинет', 'Краска', 8],
    ]);
  },
);

test('of the paint of two rooms, that of the one which was billed is gone', () => {
  const {left, charge, offered} = openPricedBedroom();
  const ofStudy = left().filter(({zone}) => zone === 'Кабинет');
  // For a line of work this gives false, and spreading false adds nothing, so the work goes out in
  // full. The paint is lowered to 5 of the study's 8 litres and marked as adjusted, which leaves
  // 3.
  const inPart = ({kind}: ReportLine) => kind === 'material' && {qty_billed: 5, is_adjusted: true};
  charge(ofStudy.map(line => ({...line, ...inPart(line)})));
  // The default sort compares the rows as joined text, so they come by room and then by name. The
  // bedroom keeps all of its 12 litres: what was billed for the study must not be taken from the
  // paint of another room.
  expect(offered().sort()).toEqual([
    ['Кабинет', 'Краска', 3],
    ['Спальня', 'Краска', 12],
    ['Спальня', 'Покраска', 20],
  ]);
});

test('paint that another device has billed by itself is that of its room', () => {
  const {db, left, charge, offered} = openPricedBedroom();
  charge(left().filter(({kind, zone}) => kind === 'material' && zone === 'Кабинет'));
  // Without its room the billed line says only that 8 litres were charged. The expectation shows
  // that they are still matched to the study, since the bedroom's 12 remain and the study's are
  // gone.
  db.update(reportLines).set({zone: null}).run();
  expect(offered().filter(([, name]) => name === 'Краска')).toEqual([['Спальня', 'Краска', 12]]);
});

test('a room that was charged at one price since is no silent part of the bill that had left it out', () => {
  const {lines, charge, others} = openPricedBedroom();
  // Puts each line back to its recorded quantity, so the bedroom is billed by the metre again in
  // the first bill. The hall's line was at that quantity already.
  const switchedOn = lines.map(line => ({...line, qty_billed: line.qty_fact}));
  // Nothing is charged twice yet, because no other bill has a price. The same lines give a warning
  // below once `charge` has run; the lines with the bedroom switched off give none either way.
  // `others()` is called anew each time since it reads the sent bills.
  expect(chargedTwice(switchedOn, others())).toEqual([]);
  charge();
  expect(chargedTwice(lines, others())).toEqual([]);
  expect(chargedTwice(switchedOn, others())).toEqual([
    expect.stringContaining('«Спальня под ключ» в отчёте за 06.04.2026 - 10.04.2026'),
  ]);
});

test('the work of a room that was billed before its price was agreed is named beside that price', () => {
  const {charge, others} = openPricedBedroom();
  // The second bill has prices for the hall and the bedroom, but the first bill charged work only
  // in the hall, 20 m² at 350. So one warning is expected, with 7,000, and the bedroom, which
  // stood at zero there, is not named.
  const lines = ['Зал', 'Спальня'].map(zone =>
    inRoom(extraLine(`${zone} под ключ`, 'усл', 1, 90_000_00), zone),
  );
  expect(chargedTwice(lines, others(charge(lines), true))).toEqual([
    expect.stringMatching(/«Зал под ключ».*выставлены и в отчёте за .* на 7\s000/),
  ]);
});

test('a bill whose own lines name no room is not read for prices of rooms', () => {
  const {charge, others} = openPricedBedroom();
  const names = ['Вынос мусора', 'Выезд в субботу'];
  // Neither line has a room or names one, so there is nothing by which they could stand for work
  // in a room, and the list of bills with such prices stays empty.
  charge(names.map(name => extraLine(name, 'усл', 1, 2_000_00)));
  expect(others()).toEqual([]);
});

test('the material of a room with a price can be taken out where nothing else was worked on', () => {
  const {db, site, charge, others, priced, work, paint} = openPricedBedroom();
  charge();
  const writeoffs = [{material_id: paint, qty: 3}];
  // The new work is 10 m² at 300, but the bedroom has been charged at a price, so the work starts
  // at zero. Its 3 litres of paint still start as billed, at 500 each.
  work(priced('Покраска потолка', 300_00, 'м²'), 10, THIRD.from, {note: 'Спальня', writeoffs});
  const lines = startLines(db, site, THIRD);
  const bill = {lines, includeMaterials: true, charged: others().flatMap(other => other.lines)};
  const without = waitingMaterial(bill, usedMaterial(db, site, THIRD));
  // First the bill as it starts, where only the paint counts and makes 1,500. Then the same bill
  // with the offered change applied, which takes the paint out and leaves zero.
  expect([lines, without!.lines].map(all => reportTotals(all).billed)).toEqual([1_500_00, 0]);
});

// The columns are where the new work is recorded, which room the earlier price was for, and what
// the offer should name. An undefined room makes the price one for the whole flat, which covers
// work anywhere. In the first row the price is for the bedroom while work goes on in the hall and
// the study, so there is no offer.
test.each([
  ['another room', 'Зал', 'Спальня', null],
  ['its room', 'Спальня', 'Спальня', 'Краска, 9 л'],
  ['the flat that it was for', 'Зал', undefined, 'Краска, 9 л'],
])(
  'material of no record may be part of a price that was billed before, where work goes on in %s',
  (_, note, room, named) => {
    const {db, deps, site, charge, others, priced, work, paint} = openPricedBedroom();
    const name = `${room ?? 'Квартира'} под ключ`;
    charge([inRoom(extraLine(name, 'усл', 1, 50_000_00), room)]);
    work(priced('Шпаклёвка', 300_00, 'м²'), 10, THIRD.from, {note});
    work(priced('Откосы', 300_00, 'м'), 10, THIRD.from, {note: 'Кабинет'});
    // These 9 litres are written off to the object by hand and belong to no record of work, so
    // nothing says which room they went into. That is why the offer can only say that they may be
    // part of the price.
    const used = {material_id: paint, qty: 9, object_id: site, for_date: THIRD.to};
    createManualWriteoff(db, used, deps);
    const charged = others('').flatMap(({lines}) => lines);
    const bill = {lines: startLines(db, site, THIRD), includeMaterials: true, charged};
    const offer = materialInPrices(bill, usedMaterial(db, site, THIRD));
    // The text has non-breaking spaces between number and unit, which are replaced so that the
    // expected text can be typed plainly. Where no offer is due, both sides come down to null, so
    // the first row also checks that nothing is suggested.
    expect(offer && offer.text.replaceAll('\u00a0', ' ')).toEqual(
      named && expect.stringContaining(`: ${named}.`),
    );
  },
);

// `isWhole` means that the bedroom is the only room painted, `isCharged` that its paint was left
// on in the second bill. The three rows cover a choice to leave the material out, a choice to keep
// charging it, and a draft that billed nothing and was deleted, after which the material still has
// to stay out.
test.each<[string, isWhole: boolean, isCharged: boolean]>([
  ['left out of the last bill', false, false],
  ['charged by the last bill', false, true],
  ['left out of a bill of nothing, which was deleted', true, false],
])('the material of a room with a price goes on as it was: %s', (_, isWhole, isCharged) => {
  const books = openReportBooks('2026-04-16T09:00:00.000Z');
  const {db, deps, site, priced, work, material, buy} = books;
  const paint = material({name: 'Краска', unit: 'л'});
  buy(paint, 100, 500_00);
  const painting = priced('Покраска', 350_00, 'м²');
  // One day of painting uses the given litres in the bedroom, the same again in the hall unless
  // the bedroom is alone, and one more litre that no record of work has. The sums below are made
  // of these three parts.
  const paintRooms = (day: string, litres: number) => {
    const writeoffs = [{material_id: paint, qty: litres}];
    work(painting, 10, day, {note: 'Спальня', writeoffs});
    if (!isWhole) work(painting, 10, day, {note: 'Зал', writeoffs});
    createManualWriteoff(db, {material_id: paint, qty: 1, object_id: site, for_date: day}, deps);
  };
  // Gives one entry for each line of material, so comparing with a list of one number also checks
  // that the paint of all rooms stays in a single line.
  const litresIn = (lines: readonly ReportLine[]) =>
    lines.flatMap(line => (line.kind === 'material' ? line.qty_billed : []));
  const make = (period: Period, lines: readonly ReportLine[], isSent = true) => {
    const id = createReport(db, site, () => lines, deps, period);
    if (isSent) sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    return id;
  };
  // The price goes out before any painting, so all the work that follows in the bedroom comes
  // after its price.
  make(FIRST, [inRoom(extraLine('Спальня под ключ', 'усл', 1, 50_000_00), 'Спальня')]);

  paintRooms(SECOND.from, 4);
  const lines = startLines(db, site, SECOND);
  // What remains when the bedroom's 4 litres are taken out: the hall's 4 and the litre without a
  // record, so 5. With the bedroom alone the loose litre goes with it, and nothing remains.
  const ofOthers = isWhole ? 0 : 5;
  expect(litresIn(lines)).toEqual([5 + (isWhole ? 0 : 4)]);
  const typed = lines.map(line =>
    line.kind === 'material' && !isCharged ? markAdjusted({...line, qty_billed: ofOthers}) : line,
  );
  const id = make(SECOND, typed, !isWhole);
  if (isWhole) deleteDraft(db, id, deps);

  deps.at('2026-04-17T09:00:00.000Z');
  paintRooms(THIRD.from, 6);
  // On the third period's first day 6 litres go into each room, and 1 has no record. If the paint
  // was charged before, all 13 are billed. If it was left out, the bedroom's 6 are off and 7
  // remain. With the bedroom alone it is zero.
  const billed = isCharged ? 13 : isWhole ? 0 : 7;
  const next = startLines(db, site, THIRD);
  expect(litresIn(next)).toEqual([billed]);
  const notes = inRoomPrices(next, billsOfRooms(db, site)).join();
  expect(notes.includes('Выключен материал: Краска.')).toBe(!isCharged);
  // The finances must agree with the bill: what counts as still to be billed is the same number of
  // litres at 500 each, so 3,500 roubles where 7 are billed. The next check asks the same of the
  // list of what was never billed.
  expect(unbilledMaterial(db, site, billsInForce(db, site))).toBe(billed * 500_00);
  expect(neverBilled(db, site, THIRD.to).material).toBe(billed * 500_00);

  // What is recorded while the draft is open follows, too.
  const draft = make(THIRD, next, false);
  deps.at('2026-04-18T09:00:00.000Z');
  paintRooms(THIRD.to, 2);
  // The second painting adds 2 litres for each room and 1 without a record, so a draft that
  // charges everything grows by 5, one that leaves the bedroom out by 3, and one with the bedroom
  // alone by nothing.
  const more = isCharged ? 5 : isWhole ? 0 : 3;
  expect(litresIn(linesAnew(db, liveReport(db, draft)))).toEqual([billed + more]);
  // But for what he switches on at that moment.
  const change = (stored: ReportLine[]) =>
    stored.map(line => markAdjusted({...line, qty_billed: line.qty_fact}));
  // The change is applied while the draft is being made, and switches all material to its recorded
  // quantity. The rule that takes the bedroom's share out must not undo that: 13 + 5 gives 18
  // litres, and with the bedroom alone 7 + 3 gives 10.
  const {lines: switchedOn} = reportDraft(db, site, THIRD, [], draft, {change});
  expect(litresIn(switchedOn)).toEqual([isWhole ? 10 : 18]);
});

test('material that is typed lower is no part of a price where no room of the bill has one', () => {
  const {db, site, charge, others, priced, work, paint} = openPricedBedroom();
  charge();
  const painting = priced('Покраска потолка', 300_00, 'м²');
  // Lowers the paint to 4 litres each time it is called and keeps just the notes about material,
  // because notes about work that is off would appear as well once the bedroom has some.
  const notesOn = () => {
    const lines = startLines(db, site, THIRD).map(line =>
      line.kind === 'material' ? markAdjusted({...line, qty_billed: 4}) : line,
    );
    return inRoomPrices(lines, others()).filter(note => note.includes('Выключен материал'));
  };
  const writeoffs = [{material_id: paint, qty: 5}];
  // Neither of these rooms has a price, so typing 4 of their 10 litres is an ordinary correction
  // and says nothing about a price. Only when the bedroom, which was charged at one, is among the
  // rooms of the bill does the same lowered line earn a note.
  for (const note of ['Холл', 'Кухня']) work(painting, 10, THIRD.from, {note, writeoffs});
  expect(notesOn()).toEqual([]);
  work(painting, 10, THIRD.from, {note: 'Спальня', writeoffs});
  expect(notesOn()).toHaveLength(1);
});

test.each([
  ['after', 'an own line', false, 0],
  ['before', 'an own line', true, 0],
  ['after', 'work', false, 0],
  ['before', 'work', true, 0],
  ['before', 'an own line beside another room', true, 3_000_00],
])(
  'material without a record goes out with that of the room, written off %s it, at a price that is %s',
  (_, price, isBefore, other) => {
    const kind = price.startsWith('work') ? 'work' : 'extra';
    const books = openReportBooks('2026-04-16T09:00:00.000Z');
    const {db, deps, site, priced, work, material, buy} = books;
    const glue = material({name: 'Клей', unit: 'кг'});
    // 110 kg is as much as the fullest rows use: 10 with the tiling, 10 with the recorded price
    // and 90 written off by hand. Where the price is an own line it is 100.
    buy(glue, 110, 50_00, site, {doc_date: FIRST.from});
    const writeoffs = [{material_id: glue, qty: 10}];
    const inBathroom = {note: 'Санузел', writeoffs};
    work(priced('Плитка', 1_500_00, 'м²'), 10, FIRST.from, inBathroom);
    if (kind === 'work') work(priced('Санузел под ключ', 90_000_00), 1, FIRST.from, inBathroom);
    if (other > 0) work(priced('Демонтаж', other), 1, FIRST.from, {note: 'Кухня'});
    const writeOff = () => {
      const used = {material_id: glue, qty: 90, object_id: site, for_date: FIRST.to};
      createManualWriteoff(db, used, deps);
    };
    // The write-off happens either here, where the offer already sees it, or after the draft has
    // been made. In both orders the draft made anew has to end at the same sum.
    if (isBefore) writeOff();
    const ownLine = inRoom(extraLine('Санузел под ключ', 'усл', 1, 90_000_00), 'Санузел');
    const begun = startLines(db, site, FIRST);
    // A recorded price takes the tiling of its room out by itself when the bill is started. With a
    // typed price the test switches off the 15,000 of tiling by hand, and leaves the demolition in
    // the kitchen alone.
    const lines =
      kind === 'work'
        ? begun
        : [
            ownLine,
            ...begun.map(line =>
              line.kind === 'work' && line.zone === 'Санузел'
                ? markAdjusted({...line, qty_billed: 0})
                : line,
            ),
          ];
    const without = materialInPrices(
      {lines, includeMaterials: true},
      usedMaterial(db, site, FIRST),
    );
    const draft = createReport(db, site, () => without!.lines, deps, FIRST);
    deps.at('2026-04-16T10:00:00.000Z');
    if (!isBefore) writeOff();
    // No glue is billed, neither the part recorded with the room nor the 90 kg without a record.
    // What is left is the price of 90,000, and in the last row the 3,000 of demolition in another
    // room.
    expect(reportTotals(linesAnew(db, liveReport(db, draft))).billed).toBe(90_000_00 + other);
  },
);

test.each([
  ['other material than that of the room', 'Смесь', true],
  ['the same, while the price stands in a draft of other days', 'Клей', false],
])('what no record of work has used is billed beside a room with a price: %s', (...words) => {
  const [, name, isSent] = words;
  const {db, deps, site, priced, work, material, buy} = openReportBooks('2026-04-16T09:00:00.000Z');
  const [glue, plaster] = ['Клей', 'Смесь'].map(name => material({name, unit: 'кг'}));
  for (const bought of [glue!, plaster!]) buy(bought, 100, 50_00, site, {doc_date: FIRST.from});
  const writeoffs = [{material_id: glue!, qty: 10}];
  work(priced('Санузел под ключ', 90_000_00), 1, FIRST.from, {note: 'Санузел', writeoffs});
  // The glue of the bathroom is taken out beside its price. In the first row that bill is sent, in
  // the second it stays a draft, and a draft does not yet decide what happens to material on later
  // days.
  const lines = startLines(db, site, FIRST).map(line =>
    line.kind === 'material' ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  const id = createReport(db, site, () => lines, deps, FIRST);
  if (isSent) sendReport(db, id, {period: FIRST, lines, format: 'pdf'}, deps);
  work(priced('Штукатурка', 500_00, 'м²'), 10, SECOND.from, {note: 'Кухня'});
  const material_id = name === 'Клей' ? glue! : plaster!;
  createManualWriteoff(db, {material_id, qty: 60, object_id: site, for_date: SECOND.to}, deps);
  // The plastering gives 10 × 500 = 5,000 and the material 60 × 50 = 3,000. Both rows expect it
  // billed: in one because it is other material than the room used, in the other because the price
  // has not gone out.
  expect(reportTotals(startLines(db, site, SECOND)).billed).toBe(5_000_00 + 3_000_00);
});

test.each([
  ['', 9_000_00, []],
  ['but perhaps into another that waits', 0, ['Труба']],
])(
  'material written off without its work can go into the price of a room %s',
  (_, kitchen, next) => {
    const books = openPricedBedroom();
    const {db, deps, site, charge, priced, work, material, buy, send} = books;
    charge();
    const pipe = material({name: 'Труба', unit: 'м'});
    buy(pipe, 20, 160_00, site, {doc_date: THIRD.from});
    const laying = priced('Прокладка труб', 900_00, 'м');
    for (const note of ['Спальня', 'Кухня', 'Холл']) work(laying, 10, THIRD.from, {note});
    const used = {material_id: pipe, qty: 20, object_id: site, for_date: THIRD.from};
    createManualWriteoff(db, used, deps);
    // The kitchen's 10 metres make 9,000 when they are billed; here the number serves just as a
    // switch. With zero the kitchen is put off, and the pipe that no record has used may then
    // belong to it and not to the bedroom.
    const lines = startLines(db, site, THIRD).map(line =>
      line.zone === 'Кухня' && !kitchen ? markAdjusted({...line, qty_billed: 0}) : line,
    );
    const without = lines.map(line =>
      line.name === 'Труба' ? markAdjusted({...line, qty_billed: 0}) : line,
    );
    send(THIRD, without);
    // Offers that count as agreed are dropped, so what remains is what the next bill would really
    // suggest. The pipe appears only where the kitchen still waits.
    const left = leftOutBefore(db, site, {from: '2026-04-16'}).filter(({isAgreed}) => !isAgreed);
    const names = left.map(({line}) => line.name);
    expect(names.filter(name => name === 'Труба')).toEqual(next);
  },
);

test.each<[string, kind: 'extra' | 'work', qty: number, byMetre: string | null, name?: string]>([
  ['recorded with it', 'work', 1, null],
  ['recorded with it, beside another by the metre', 'work', 1, 'Зал'],
  ['recorded in full', 'work', 1, null],
  ['recorded in full, beside another by the metre', 'work', 1, 'Зал'],
  ['billed by half', 'work', 0.5, null],
  ['typed', 'extra', 1, null],
  ['typed as a half', 'extra', 0.5, 'Зал'],
  ['for all rooms', 'work', 1, null, 'Квартира под ключ'],
])('material that was taken out for a price is offered no more: %s', (...row) => {
  const [how, kind, qty, byMetre, name = 'Ванная под ключ'] = row;
  const books = openReportBooks('2026-04-16T09:00:00.000Z');
  const {db, deps, site, priced, work, material, buy} = books;
  const glue = material({name: 'Клей', unit: 'кг'});
  buy(glue, 100, 18_00, site, {doc_date: FIRST.from});
  const used = {material_id: glue, qty: 75};
  // The way of recording is read from the title of the row. Where the glue was not recorded with
  // the price, the 75 kg are written off by hand instead, so the amount is the same in every row
  // and only its link to a record differs.
  const isOfPrice = how.startsWith('recorded with it');
  const writeoffs = isOfPrice ? [used] : [];
  if (kind === 'work') work(priced(name, 85_000_00), 1, FIRST.from, {writeoffs});
  if (byMetre) work(priced('Шпаклёвка', 500_00, 'м²'), 30, FIRST.from, {note: byMetre});
  if (!isOfPrice) createManualWriteoff(db, {...used, object_id: site, for_date: FIRST.to}, deps);
  const price = inRoom(extraLine(name, 'усл', qty, 85_000_00), 'Ванная');
  const begun = startLines(db, site, FIRST).map(line =>
    line.name === name ? markAdjusted({...line, qty_billed: qty}) : line,
  );
  const without = materialInPrices(
    {lines: kind === 'work' ? begun : [...begun, price], includeMaterials: true},
    usedMaterial(db, site, FIRST),
  );
  const id = createReport(db, site, () => without!.lines, deps, FIRST);
  sendReport(db, id, {period: FIRST, lines: without!.lines, format: 'pdf'}, deps);
  const left = leftOutBefore(db, site, SECOND).filter(({isAgreed}) => !isAgreed);
  // The glue must not come back in any row. Where only half of the price was billed, the other
  // half is still offered under its name, and that is the one thing left.
  expect(left.map(({line}) => line.name)).toEqual(qty < 1 ? [name] : []);
});

test('a price that is older than the first work of the room that it names is for that', () => {
  const {db, deps, site, charge, priced, work} = openPricedBedroom();
  // None of these lines has its room chosen; the names alone point to one. The corridor has had no
  // work yet, while the hall was worked on and billed already.
  charge(['Коридор под ключ', 'Коридор, ниша', 'Зал'].map(name => extraLine(name, 'усл', 1, 50_000_00))); // prettier-ignore
  const {unbilled} = getObjectFinance(db, site);
  deps.at('2026-04-16T10:00:00.000Z');
  const plastering = priced('Штукатурка', 600_00, 'м²');
  for (const note of ['Коридор', 'Зал']) work(plastering, 30, THIRD.from, {note});
  // Both rooms get 30 m² at 600, which is 18,000 each, but the total grows by one of them. The
  // corridor's first work comes after the price that names it and is covered, so only the hall's
  // counts as waiting.
  expect(getObjectFinance(db, site).unbilled).toBe(unbilled + 18_000_00);
  expect(changedReports(db, site)).toEqual([]);
  expect(startLines(db, site, THIRD).map(({zone, qty_billed}) => [zone, qty_billed])).toEqual([
    ['Коридор', 0],
    // It had work, and wasn't chosen.
    ['Зал', 30],
  ]);
});

test('a bill that passes over work in a room with a price changes no month by it', () => {
  const {db, deps, site, charge, priced, work, send} = openPricedBedroom();
  charge();
  deps.at('2026-05-05T09:00:00.000Z');
  const priming = priced('Грунтовка', 100_00, 'м²');
  const days = {from: '2026-04-28', to: '2026-05-02'};
  work(priming, 10, days.from, {note: 'Спальня'});
  work(priming, 20, days.to, {note: 'Зал'});
  // Gives the revenue of April and of May. The month is cut from the end date, so '04-30' becomes
  // 2026-04-01 to 2026-04-30. The bill below runs from 28 April to 2 May and could shift money
  // between the two.
  const months = () =>
    ['04-30', '05-31'].map(to => {
      const period = {from: `2026-${to.slice(0, 2)}-01`, to: `2026-${to}`};
      return getHomeMoney(db, period).revenue;
    });
  const before = months();
  // The hall's 20 m² at 100 were done on 2 May and make the 2,000. The bedroom's 10 m² on 28 April
  // are covered by its price and must add nothing to April, before or after the bill goes out.
  expect(before[1]).toBe(2_000_00);
  const lines = startLines(db, site, days);
  const id = send(days, lines);
  expect(months()).toEqual(before);
  // One that isn't split by rooms has charged it.
  const whole = lines.map(({zone: _, ...line}) => ({...line, qty_billed: line.qty_fact}));
  sendReport(db, id, {period: days, lines: whole, format: 'pdf'}, deps);
  // Without rooms, and with all quantities switched on, the bill really charges the 1,000 of the
  // bedroom. It belongs to the day of the work, so April grows and May stays as it was.
  expect(months()).toEqual([before[0]! + 1_000_00, before[1]]);
});

test('a price that is older than all work of its room follows that to another name', () => {
  const {db, deps, site, charge, priced, work} = openPricedBedroom();
  charge([inRoom(extraLine('Под ключ', 'усл', 1, 50_000_00), 'Коридор')]);
  deps.at('2026-04-16T10:00:00.000Z');
  const id = work(priced('Штукатурка', 600_00, 'м²'), 30, THIRD.from, {note: 'Коридор'});
  const {unbilled} = getObjectFinance(db, site);
  deps.at('2026-04-16T11:00:00.000Z');
  const {items, output} = getOutputForEdit(db, id)!;
  // The work keeps its record and only gets another room name. Since the price was typed before
  // any work there, it is tied to that work and not just to the word, so the 18,000 stay covered
  // under the new name.
  updateOutput(db, id, {...output, items, writeoffs: [], note: 'Холл'}, deps);
  expect(getObjectFinance(db, site).unbilled).toBe(unbilled);
  expect(startLines(db, site, THIRD)).toMatchObject([{zone: 'Холл', qty_billed: 0}]);
});

test('an own line can be for each room of the object, first for those of its bill', () => {
  const {db, site, lines, charge} = openPricedBedroom();
  charge([inRoom(extraLine('Балкон, половина сейчас', 'усл', 1, 15_000_00), 'Балкон')]);
  const ofBill = lines.filter(({zone}) => zone === 'Спальня');
  // The bedroom comes first because it is in the lines passed in. The balcony never had work, and
  // is known only from the price that was billed for it.
  expect(roomsOf(ofBill, roomsOfObject(db, site))).toEqual(['Спальня', 'Кабинет', 'Зал', 'Балкон']);
});

test('work that follows in a room with a price is neither revenue nor waits for a bill', () => {
  const {db, site, charge, priced, work} = openPricedBedroom();
  charge();
  const money = () => {
    const {billed, unbilled} = getObjectFinance(db, site);
    const {revenue, notReported} = getHomeMoney(db, {from: '2026-04-01', to: '2026-04-30'});
    return {billed, unbilled, revenue, notReported};
  };
  const before = money();
  const priming = priced('Грунтовка', 100_00, 'м²');
  for (const note of ['Спальня', 'спальня.', 'Зал']) work(priming, 10, THIRD.from, {note});
  // Three records of 1,000 are added, two of them in the bedroom, once in lower case with a full
  // stop. Each of the four sums may grow by the hall's 1,000 alone, so both spellings have to be
  // recognised as the room with the price.
  const after = Object.fromEntries(
    Object.entries(before).map(([name, sum]) => [name, sum + 1_000_00]),
  );
  expect(money()).toEqual(after);
  // The two spellings also end in one line, which starts at zero. The hall's line starts at its
  // full 10 m².
  expect(startLines(db, site, THIRD).map(({zone, qty_billed}) => [zone, qty_billed])).toEqual([
    ['Спальня', 0],
    ['Зал', 10],
  ]);
  expect(neverBilled(db, site, '2026-04-16')).toMatchObject({work: 1_000_00});
  // As another device has it.
  db.update(reportLines).set({zone: null}).run();
  expect(money()).toEqual(after);
});

test('work that a bill left out for the price of its room is no forgotten line of that bill', () => {
  const {db, site, priced, work, charge, send} = openPricedBedroom();
  charge();
  const waits = () => neverBilled(db, site, THIRD.to);
  const {perhaps} = waits();
  work(priced('Штукатурка', 600_00, 'м²'), 10, THIRD.from, {note: 'Спальня'});
  send(THIRD, [...startLines(db, site, THIRD), extraLine('Выезд', 'усл', 1, 1_500_00)]);
  // The bill leaves out 6,000 of plastering in the bedroom while charging something else. Left-out
  // lines could count as forgotten, so the amount that may have been missed is compared with what
  // it was before.
  expect(waits()).toMatchObject({perhaps});
});

test('work at the price of its room asks for no new version of the bill of its day', () => {
  const {db, deps, site, first, bedroom, charge, priced, work} = openPricedBedroom();
  charge();
  const priming = priced('Грунтовка', 100_00, 'м²');
  expect(agreedSumNote(db, site, FIRST.from, 'Зал')).toBeNull();
  expect(agreedSumNote(db, site, FIRST.from, 'Спальня')).toContain('«Спальня под ключ»');
  // Work on a day of the first bill would normally ask for a new version of that bill. In the
  // bedroom it doesn't, since its price covers it: no report changes, no bill is named for the
  // record, and nothing waits to be paid.
  const late = work(priming, 10, FIRST.from, {note: 'Спальня'});
  expect(changedReports(db, site)).toEqual([]);
  expect([bedroom, late].map(id => billedOn(db, id))).toEqual([null, null]);
  expect(getObjectFinance(db, site).unbilled).toBe(0);
  expect(billedOn(db, work(priming, 10, FIRST.from, {note: 'Зал'}))).toBe(FIRST.from);
  // The same priming in the hall does ask for a new version. The bill stood at 20,500 and 10 m² at
  // 100 bring it to 21,500.
  expect(changedReports(db, site)).toMatchObject([{id: first, now: 21_500_00}]);
  expect(getObjectFinance(db, site).unbilled).toBe(1_000_00);
  // Both were done beyond that price.
  const lines = linesAnew(db, liveReport(db, first)).map(line =>
    line.name === 'Грунтовка' ? markAdjusted({...line, qty_billed: 10}) : line,
  );
  sendReport(db, first, {period: FIRST, lines, format: 'pdf'}, deps);
  expect(changedReports(db, site)).toEqual([]);
  // Both rooms have a line of priming, and both are switched on before the bill is sent again:
  // 20,500 and twice 1,000. After that the bill holds what was decided, and no further version is
  // asked for.
  expect(liveReport(db, first).total_billed).toBe(22_500_00);
});

test('a rest of a room’s price that is recorded as work is billed', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  const advance = extraLine('Кухня под ключ, аванс', 'усл', 1, 20_000_00);
  send(SECOND, [inRoom(advance, 'Кухня')]);
  const before = getObjectFinance(db, site).unbilled;
  work(priced('Кухня под ключ, остаток', 25_000_00), 1, THIRD.from, {note: 'Кухня'});
  work(priced('Грунтовка', 100_00), 30, THIRD.from, {note: 'Кухня'});
  // An advance has been charged for the kitchen, and what is recorded as its rest is still owed.
  // The 3,000 of priming beside it is covered, so the sum grows by 25,000 and not by 28,000.
  expect(getObjectFinance(db, site).unbilled - before).toBe(25_000_00);
  expect(reportTotals(startLines(db, site, THIRD)).billed).toBe(25_000_00);
  work(priced('Кухня под ключ, доплата', 5_000_00), 1, SECOND.from, {note: 'Кухня'});
  // The supplement is recorded on a day of the bill that has the advance, so that bill is the one
  // to be sent anew. Its difference is the supplement alone.
  expect(changedReports(db, site).map(({now, inReport}) => now - inReport)).toEqual([5_000_00]);
});

test('a work that is the price of its room stands for the others there', () => {
  const {db, site, priced, work, send, offered} = openPricedBedroom();
  // What was waiting beforehand, to show that the bathroom leaves nothing behind: once its price
  // is billed, the 30,000 of tiling that was off may not join this list.
  const others = offered();
  const tiling = priced('Плитка', 1_500_00);
  work(tiling, 20, SECOND.from, {note: 'Санузел'});
  work(priced('Санузел под ключ', 95_000_00), 1, SECOND.from, {note: 'Санузел'});
  const lines = startLines(db, site, SECOND);
  expect(reportTotals(lines).billed).toBe(95_000_00);
  expect(inRoomPrices(lines, [])).toEqual([expect.stringContaining('«Санузел под ключ»')]);
  send(SECOND, lines);
  expect(offered()).toEqual(others);
  work(tiling, 3, THIRD.from, {note: 'Санузел'});
  // The price came from a record this time and not from an own line, but it goes on covering the
  // room: 3 more of tiling start at zero on the later days.
  expect(reportTotals(startLines(db, site, THIRD)).billed).toBe(0);
});

test.each([
  ['is gone', FIRST.from, null, 30_000_00],
  ['is gone, though it was of other days', SECOND.from, null, 30_000_00],
  ['names another room', FIRST.from, 'Кухня', 120_000_00],
])('a draft bills the work of a room by its measure again once its price %s', (...change) => {
  const [, day, note, billed] = change;
  const {db, deps, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  work(priced('Плитка', 1_500_00, 'м²'), 20, FIRST.from, {note: 'Санузел'});
  const price = work(priced('Санузел под ключ', 90_000_00), 1, day, {note: 'Санузел'});
  const draft = createReport(db, site, () => startLines(db, site, FIRST), deps, FIRST);
  const now = () => reportTotals(linesAnew(db, liveReport(db, draft))).billed;
  // With the price on one of the draft's days, the draft bills it and the tiling is off. With the
  // price on a later day the tiling is off as well, as the room has its price, and the draft comes
  // to zero.
  expect(now()).toBe(day === FIRST.from ? 90_000_00 : 0);
  deps.at('2026-04-16T10:00:00.000Z');
  const {items, output} = getOutputForEdit(db, price)!;
  if (note) updateOutput(db, price, {...output, items, writeoffs: [], note}, deps);
  else deleteOutput(db, price, deps);
  // Once the price is deleted the tiling is billed again, 20 m² at 1,500. When the price moves to
  // the kitchen it stays in the draft beside the tiling, so 90,000 and 30,000 are added up.
  expect(now()).toBe(billed);
});

test('a price that was only typed in its bill stands for the work that follows in its room', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  // The price list has zero for this work, and 90,000 is typed only in the bill. The later tiling
  // must be covered on the strength of what was billed, not of what the record is worth.
  work(priced('Санузел под ключ', 0), 1, SECOND.from, {note: 'Ванная'});
  send(
    SECOND,
    startLines(db, site, SECOND).map(line => overrideLinePrice(line, 90_000_00)),
  );
  work(priced('Плитка', 1_500_00, 'м²'), 20, THIRD.from, {note: 'Ванная'});
  expect(reportTotals(startLines(db, site, THIRD)).billed).toBe(0);
});

test('what a sent bill has charged of an earlier room stays there, though the room is priced since', () => {
  const {db, deps, left, charge, priced, work} = openPricedBedroom();
  const id = charge(left());
  const billed = () => reportTotals(linesAnew(db, liveReport(db, id))).billed;
  const before = billed();
  deps.at('2026-04-16T10:00:00.000Z');
  // The price is recorded on later days than those of the bill. Making the bill anew must not
  // switch off the bedroom's earlier work that it has already charged, since the customer has been
  // asked for that.
  work(priced('Спальня под ключ', 90_000_00), 1, THIRD.from, {note: 'Спальня'});
  expect(billed()).toBe(before);
});

test('a room that is paid in halves brings each in its month, whatever days its bills have', () => {
  const {db, deps, site, priced, work, send} = openPricedBedroom();
  deps.at('2026-05-20T09:00:00.000Z');
  const tiling = priced('Плитка', 1_500_00, 'м²');
  const half = priced('Санузел под ключ, половина', 90_000_00);
  const months = () =>
    ['04-30', '05-31'].map(to => {
      const period = {from: `2026-${to.slice(0, 2)}-01`, to: `2026-${to}`};
      return getHomeMoney(db, period).revenue;
    });
  const [april, may] = months();
  // Each month is to have its half of 90,000 and nothing for the tiling, which is 30,000 on each
  // of three days. The one on 29 April lies between the halves.
  const halves = [april! + 90_000_00, may! + 90_000_00];
  const bill = (period: Period) => send(period, startLines(db, site, period));
  for (const day of ['2026-04-20', '2026-04-29', '2026-05-10']) {
    work(tiling, 20, day, {note: 'Санузел'});
  }
  for (const day of ['2026-04-20', '2026-05-10']) work(half, 1, day, {note: 'Санузел'});
  expect(months()).toEqual(halves);
  bill({from: '2026-04-16', to: '2026-04-25'});
  expect(months()).toEqual(halves);
  // This bill runs over the end of April and holds the tiling of both months with the second half.
  // The revenue has to stay where the records put it, so the months are compared before any bill,
  // between the two and after both.
  bill({from: '2026-04-26', to: '2026-05-12'});
  expect(months()).toEqual(halves);
});

test('a raised price asks for no other of work that was billed at the price of its room', () => {
  const {db, priced, work, send} = openPricedBedroom();
  send(SECOND, [inRoom(extraLine('Кухня под ключ', 'усл', 1, 90_000_00), 'Кухня')]);
  const putty = priced('Шпаклёвка', 350_00, 'м²');
  const change = {old_price: 350_00, price: 400_00};
  work(putty, 24, THIRD.from, {note: 'Кухня'});
  // The 24 m² in the kitchen were covered by its price, so a new price per metre changes nothing
  // about them. Of the 54 m² recorded in the end only the hall's 30 count, and at 400 they make
  // 12,000.
  expect(workAtOldPrice(db, [putty], change)).toBeNull();
  work(putty, 30, THIRD.from, {note: 'Зал'});
  expect(workAtOldPrice(db, [putty], change)).toMatchObject({qty: 30, corrected: 12_000_00});
});

const beside = (lines: readonly ReportLine[]) => besidePrices(lines).map(({text}) => text);

test('work without a room is named beside the price of one, and by the next bill once it was taken out', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  work(priced('Плитка', 1_500_00), 20, SECOND.from);
  work(priced('Санузел под ключ', 95_000_00), 1, SECOND.from);
  const lines = startLines(db, site, SECOND).map(withUid);
  const [note, ...more] = besidePrices(lines);
  expect([note!.text, more]).toEqual([expect.stringMatching(/работы без комнаты .* 30\s000/), []]);
  // Applies leaveOut for each work that the note names, each round starting from the lines the
  // last one returned. The lines were given a uid before, so the works in the note can be found
  // among them.
  const alone = note!.works.reduce(leaveOut, lines);
  expect(beside(alone)).toEqual([]);
  send(SECOND, alone);
  const tiling = leftOutBefore(db, site, THIRD).find(({line}) => line.name === 'Плитка');
  // The work had no room, so the price may or may not include it. The next bill therefore still
  // offers it, not as agreed, and names the price beside which it was taken out.
  expect(tiling).toMatchObject({isAgreed: false, ownLines: [{name: 'Санузел под ключ'}]});
});

test.each([
  ['before any work there', null, false, false],
  ['and other work was taken out beside it', null, true, false],
  ['and other work was billed beside it', null, true, true],
  ['recorded in the first of them', 'Ванная', true, false],
])('once billed, prices of one record stand for the rooms that they name: %s', (...kind) => {
  const [, note, isBegun, isCharged] = kind;
  const {db, deps, site, priced, work, send, offered} = openPricedBedroom();
  const others = offered();
  const rooms = ['Ванная под ключ', 'Туалет под ключ'];
  const items = rooms.map(name => ({object_work_id: priced(name, 90_000_00), qty: 1}));
  const contract = {object_id: site, work_date: SECOND.from, note, items, writeoffs: []};
  // Two rooms were priced in one record. inItsRooms splits that into parts, and each is stored by
  // itself, so each price can stand for its own room.
  for (const part of inItsRooms(db, contract)) createOutput(db, part, deps);
  const demolition = priced('Демонтаж', 800_00, 'ч');
  if (isBegun) work(demolition, 5, SECOND.from, {note: 'Ванная'});
  const bill = startLines(db, site, SECOND).map(line =>
    line.name === 'Демонтаж' && !isCharged ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  send(SECOND, bill);
  // The list of changed reports is part of what is compared, so the later records may neither move
  // a sum nor ask for a new version. The priming on the last day of the sent bill is there for the
  // second of these.
  const money = () => {
    const {revenue, notReported} = getHomeMoney(db, {from: '2026-04-01', to: '2026-04-30'});
    return [getObjectFinance(db, site).unbilled, revenue, notReported, changedReports(db, site)];
  };
  const before = money();
  work(priced('Плитка', 1_500_00, 'м²'), 12, THIRD.from, {note: 'Ванная'});
  work(demolition, 3, THIRD.from, {note: 'Туалет'});
  const priming = priced('Грунтовка', 100_00, 'м²');
  work(priming, 10, SECOND.to, {note: 'Туалет'});
  expect(money()).toEqual(before);
  const next = startLines(db, site, THIRD);
  expect(reportTotals(next).billed).toBe(0);
  expect(inRoomPrices(next, billsOfRooms(db, site))).toEqual([
    expect.stringContaining('«Ванная под ключ» в отчёте за'),
    expect.stringContaining('«Туалет под ключ» в отчёте за'),
  ]);
  send(THIRD, next);
  expect(money()).toEqual(before);
  const left = leftOutBefore(db, site, {from: '2026-04-16'}).filter(({isAgreed}) => !isAgreed);
  expect(left).toHaveLength(others.length);
  // A counter-check: the kitchen has no price, and its work does count as waiting. Without this,
  // sums that never moved would pass as well.
  work(priming, 10, SECOND.to, {note: 'Кухня'});
  expect(getObjectFinance(db, site).unbilled).toBeGreaterThan(0);
});

// The last column is the sum the note should name, or null where there should be no note. The
// tiling in the bathroom makes 30,000 and the priming in the hall 7,000, so 37,000 stands for all
// work in the flat and 30,000 for the bathroom alone.
test.each([
  ['Санузел под ключ', null, null],
  ['Санузел под ключ', 'Туалет', /30\s000/],
  ['Санузел под ключ', 'Санузел 2', null],
  ['Туалет под ключ', 'Туалет', /30\s000/],
  ['Ремонт санузла', null, null],
  ['Ремонт ванной под ключ', 'Санузел', null],
  ['Туалет под ключ', 'Гостевой с/у', null],
  ['Ванная под ключ', 'Санузел', null],
  ['Комната', 'Санузел', /30\s000/],
  ['Квартира под ключ', null, null],
  ['Черновая отделка квартиры под ключ', null, /37\s000/],
  ['Ремонт крана', 'Санузел', null],
  ['Ремонт проводки в квартире', null, null],
])('beside «%s» in «%s» the work is named that it may stand for', (name, note, sum) => {
  const {db, site, priced, work} = openPricedBedroom();
  work(priced(name, 95_000_00), 1, SECOND.from, {note});
  work(priced('Плитка', 1_500_00), 20, SECOND.from, {note: 'Санузел'});
  work(priced('Грунтовка', 350_00), 20, SECOND.from, {note: 'Зал'});
  const lines = startLines(db, site, SECOND);
  const expected = sum ? [expect.stringMatching(sum)] : [];
  expect(beside(lines)).toEqual(expected);
  // An own line of the bill has no room, either, unless one is chosen.
  const typed = lines.map(line =>
    line.name === name ? extraLine(name, 'усл', 1, 95_000_00) : line,
  );
  // Repeats the check with the price as an own line, which has no room here. That is only
  // comparable with a record that had none either, so the row with the 37,000 is the one that gets
  // here.
  if (note === null && sum) expect(beside(typed)).toEqual(expected);
});

test.each([
  ['Ремонт туалета', 'Туалет'],
  ['Ремонт ванной комнаты', 'Ванная'],
  ['ремонт кухни', 'Кухня'],
])('«%s» that was recorded without a room stands for the work in «%s»', (name, note) => {
  const {db, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  work(priced('Плитка', 1_500_00, 'м²'), 20, FIRST.from, {note});
  work(priced(name, 95_000_00), 1, FIRST.from);
  // The name alone is enough to find the room, even in another grammatical form. The tiling of
  // 30,000 is off in the new bill, and it doesn't count as waiting in the finances either.
  expect(reportTotals(startLines(db, site, FIRST)).billed).toBe(95_000_00);
  expect(getObjectFinance(db, site).unbilled).toBe(95_000_00);
});

test.each([
  ['Дверь под ключ', 'Спальня'],
  ['Кухня под ключ', null],
])('work that was taken out beside «%s» in another room is offered later', (name, note) => {
  const {db, site, priced, work, send} = openPricedBedroom();
  work(priced(name, 15_000_00), 1, SECOND.from, {note});
  work(priced('Демонтаж', 800_00, 'ч'), 5, THIRD.from, {note: 'Кухня'});
  work(priced('Плитка', 1_500_00, 'м²'), 20, SECOND.from, {note: 'Санузел'});
  const withoutTiling = startLines(db, site, SECOND).map(line =>
    line.name === 'Плитка' ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  send(SECOND, withoutTiling);
  const tiling = leftOutBefore(db, site, THIRD).find(({line}) => line.name === 'Плитка');
  // A door or the kitchen has nothing to do with the bathroom, so the tiling that was taken out is
  // offered again, and without naming that price as one it may be part of.
  expect(tiling).toMatchObject({isAgreed: false, ownLines: []});
});

test('a part of «Квартира под ключ» stands for all later work, and each part of a recorded price is the rest', () => {
  const {db, site, priced, work, send, others} = openPricedBedroom();
  work(priced('Квартира под ключ', 300_000_00), 0.3, SECOND.from, {note: 'Зал'});
  work(priced('Туалет под ключ', 60_000_00), 0.5, SECOND.from, {note: 'Туалет'});
  send(SECOND, startLines(db, site, SECOND));
  work(priced('Плитка', 1_500_00), 20, THIRD.from, {note: 'Кухня'});
  work(priced('Туалет под ключ', 60_000_00), 0.5, THIRD.from, {note: 'Туалет'});
  const lines = startLines(db, site, THIRD);
  // The second bill has 0.3 of the flat's price, which covers the tiling in the kitchen even
  // though most of that price is still to come. Of the toilet's price 0.5 was billed there, and
  // the second 0.5 of 60,000 is charged now as the rest, not taken for a repeat.
  expect(reportTotals(lines).billed).toBe(30_000_00);
  expect(besidePrices(lines, others('', true))).toEqual([]);
  expect(inRoomPrices(lines, others('', true))).toEqual([
    expect.stringMatching(/^Выключено: Плитка\. «Квартира под ключ» в отчёте за .* все работы/),
  ]);
  expect(chargedTwice(lines, others('', true))).toEqual([]);
});

test.each([
  ['Ремонт квартиры под ключ', true],
  ['Ремонт под ключ', true],
  ['Ремонт квартиры под ключ', false],
])(
  'a price for the whole flat stands for all that is done after its bill: «%s», beside rooms: %s',
  (name, hasRooms) => {
    const {db, deps, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
    const [kitchen, hall] = hasRooms ? ['Кухня', 'Зал'] : [];
    const bill = (period: Period, lines: readonly ReportLine[]) => {
      const id = createReport(db, site, () => [...lines], deps, period);
      sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    };
    const money = () => {
      const {billed, unbilled, margin} = getObjectFinance(db, site);
      const {revenue, notReported} = getHomeMoney(db, {from: '2026-04-01', to: '2026-04-30'});
      const {work, perhaps} = neverBilled(db, site, '2026-04-16');
      return {billed, unbilled, margin, revenue, notReported, work, perhaps};
    };
    // There are no costs in these books, so the margin equals what was billed. Everything that
    // would mean work is waiting or forgotten is expected to be zero at each stage.
    const all = (sum: number) => ({
      ...{billed: sum, margin: sum, revenue: sum},
      ...{unbilled: 0, notReported: 0, work: 0, perhaps: 0},
    });
    work(priced('Плитка', 1_500_00, 'м²'), 12, FIRST.from, {note: kitchen});
    const begun = startLines(db, site, FIRST).map(withUid);
    const price = withUid(extraLine(name, 'усл', 1, 150_000_00));
    // Takes the lines before and after the price was added, and switches off what it covers. The
    // 18,000 of tiling disappears, and the bill is 150,000.
    bill(FIRST, followRoomPrices(begun, [...begun, price]));
    expect(money()).toEqual(all(150_000_00));

    const painting = priced('Покраска', 350_00, 'м²');
    for (const note of [kitchen, hall, undefined]) work(painting, 20, SECOND.from, {note});
    // This record is dated inside the first, already sent bill, while the others fall on the days
    // of the next. It checks that a late record under a price for the flat does not make the sent
    // bill look outdated.
    work(painting, 5, FIRST.to, {note: hall});
    work(priced('Полочка', 6_000_00), 1, SECOND.from, {note: hall});
    expect(money()).toEqual(all(150_000_00));
    expect(changedReports(db, site)).toEqual([]);

    const next = startLines(db, site, SECOND);
    expect(reportTotals(next).billed).toBe(0);
    expect(besidePrices(next, billsOfRooms(db, site))).toEqual([]);
    expect(inRoomPrices(next, billsOfRooms(db, site))).toEqual([
      expect.stringMatching(/^Выключено: .*Полочка.* стоит за все работы\. Что сделано сверх/),
    ]);
    // Agreed on beside that price.
    const withShelf = next.map(line =>
      line.name === 'Полочка' ? markAdjusted({...line, qty_billed: 1}) : line,
    );
    // The shelf is switched on by hand, so it is charged beyond the price: 150,000 and 6,000. The
    // painting stays off in the same bill and may not turn up as waiting work afterwards.
    bill(SECOND, withShelf);
    expect(money()).toEqual(all(156_000_00));
    expect(waitingRooms(leftOutBefore(db, site, THIRD), {lines: [], markup: {work: 0, material: 0}})).toEqual([]); // prettier-ignore
    expect(changedReports(db, site)).toEqual([]);
  },
);

test('work beyond a price for the whole flat stays in a draft that has it, whatever its room is called since', () => {
  const {db, deps, site, priced, work, charge} = openPricedBedroom();
  charge([extraLine('Ремонт квартиры под ключ', 'усл', 1, 150_000_00)]);
  const shelf = work(priced('Полочка', 6_000_00), 1, THIRD.from, {note: 'Зал'});
  work(priced('Покраска потолка', 300_00, 'м²'), 10, THIRD.from, {note: 'Зал'});
  const lines = startLines(db, site, THIRD).map(line =>
    line.name === 'Полочка' ? markAdjusted({...line, qty_billed: 1}) : line,
  );
  const draft = createReport(db, site, () => lines, deps, THIRD);
  deps.at('2026-04-16T10:00:00.000Z');
  const {items, output} = getOutputForEdit(db, shelf)!;
  updateOutput(db, shelf, {...output, items, writeoffs: [], note: 'Гостиная'}, deps);
  // The shelf was switched on in the draft and the ceiling left off. Although the shelf's record
  // now names another room, the draft has to recognise its own choice and keep the 6,000, and
  // nothing of the ceiling's 3,000.
  expect(reportTotals(linesAnew(db, liveReport(db, draft))).billed).toBe(6_000_00);
});

test('material goes on being part of a price for the whole flat', () => {
  const {db, deps, site, priced, work, material, buy} = openReportBooks('2026-04-16T09:00:00.000Z');
  const paint = material({name: 'Краска', unit: 'л'});
  buy(paint, 100, 500_00);
  const painting = priced('Покраска', 350_00, 'м²');
  const paintOn = (day: string) =>
    work(painting, 10, day, {writeoffs: [{material_id: paint, qty: 4}]});
  paintOn(FIRST.from);
  const price = extraLine('Ремонт квартиры под ключ', 'усл', 1, 150_000_00);
  const out = startLines(db, site, FIRST).map(line => markAdjusted({...line, qty_billed: 0}));
  const id = createReport(db, site, () => out, deps, FIRST);
  // The price is added only when the bill goes out; the draft before it had just the switched-off
  // lines. What counts later is the version that was sent.
  sendReport(db, id, {period: FIRST, lines: [...out, price], format: 'pdf'}, deps);
  deps.at('2026-04-17T09:00:00.000Z');
  paintOn(SECOND.from);
  const next = startLines(db, site, SECOND);
  expect(reportTotals(next).billed).toBe(0);
  // Work and material get a note each, since the one can be switched on without the other. Both
  // are off by themselves on the later days, as they were in the bill with the price.
  expect(inRoomPrices(next, billsOfRooms(db, site))).toEqual([
    expect.stringContaining('Выключено: Покраска.'),
    expect.stringContaining('Выключен материал: Краска.'),
  ]);
  expect(neverBilled(db, site, '2026-04-17')).toMatchObject({work: 0, material: 0, perhaps: 0});
});

// The last row is the exception: the chasing is all there is in the kitchen, so the whole room was
// left out, which may mean that it is put off. In the others the same room has billed work beside
// it, or there are no rooms.
test.each([
  ['', undefined, undefined, false],
  ['in a room with other work', 'Кухня', 'Кухня', false],
  ['with all of its room, which may wait', 'Кухня', 'Зал', true],
])(
  'work that was taken out beside the price of a trade for the whole flat is part of it: %s',
  (_, room, other, isOffered) => {
    const books = openReportBooks('2026-04-16T09:00:00.000Z');
    const {db, deps, site, priced, work, material, buy} = books;
    const cable = material({name: 'Кабель', unit: 'м'});
    buy(cable, 100, 50_00);
    const writeoffs = [{material_id: cable, qty: 20}];
    const [chasing, lamp] = [priced('Штробление', 350_00, 'м'), priced('Монтаж люстры', 1_200_00)];
    // Sends one bill with the lamp charged and the chasing and its cable switched off, and returns
    // the warning that an editor with these lines would show. Running it for two periods shows
    // that a price from the earlier bill still counts in the later one.
    const bill = (period: Period) => {
      work(chasing, 17, period.from, {note: room, writeoffs});
      work(lamp, 3, period.from, {note: other});
      const lines = startLines(db, site, period).map(line =>
        ['Штробление', 'Кабель'].includes(line.name)
          ? markAdjusted({...line, qty_billed: 0})
          : line,
      );
      const id = createReport(db, site, () => lines, deps, period);
      sendReport(db, id, {period, lines, format: 'pdf'}, deps);
      const state = {lines: lines.map(withUid), markup: {work: 0, material: 0}};
      const before = billsOfRooms(db, site, {reportId: id, hasPrice: true});
      return leftOutWarning({...state, includeMaterials: true}, before);
    };
    work(priced('Электрика квартиры под ключ', 70_000_00), 1, FIRST.from);
    // The second bill has no price itself.
    for (const [period, next] of [
      [FIRST, SECOND],
      [SECOND, THIRD],
    ] as const) {
      // prettier-ignore
      expect(bill(period)).toContain(isOffered ? 'Новый отчёт предложит' : 'Если это не входит в цену');
      const left = leftOutBefore(db, site, next).filter(({isAgreed}) => !isAgreed);
      const {perhaps, takenOut} = neverBilled(db, site, '2026-04-16');
      // Three readings have to agree: the offers of the next bill, the sum that may have been
      // missed and the list of what was taken out. They are all empty where the work is part of
      // the price, and all filled where it waits.
      expect([left.length > 0, perhaps > 0, takenOut.length > 0]).toEqual(Array(3).fill(isOffered));
    }
  },
);

test('of two trades with a price each, the one that was put off waits', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  const names = ['Электрика', 'Сантехника'].map(trade => `${trade} квартиры под ключ`);
  for (const name of names) work(priced(name, 70_000_00), 1, SECOND.from);
  work(priced('Монтаж люстры', 1_200_00), 3, SECOND.from);
  const lines = startLines(db, site, SECOND).map(line =>
    line.name === names[1] ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  send(SECOND, lines);
  const left = leftOutBefore(db, site, THIRD).filter(({isAgreed}) => !isAgreed);
  // The price for the electrics is not taken to cover the plumbing, though both name the whole
  // flat. The bedroom and the study wait from the first bill as well, so the list is only checked
  // for containing the name.
  expect(left.map(({line}) => line.name)).toContain(names[1]);
});

test.each([
  ['the whole', 'Туалет под ключ', true],
  ['no second half', 'Туалет под ключ, остаток', false],
])('the first half of a room’s price is named beside %s', (_, name, isNamed) => {
  const {db, site, priced, work, send, others} = openPricedBedroom();
  const advance = extraLine('Туалет под ключ, аванс', 'усл', 1, 30_000_00);
  send(SECOND, [inRoom(advance, 'Туалет')]);
  work(priced(name, 60_000_00), 1, THIRD.from, {note: 'Туалет'});
  const paid = expect.stringMatching(/«Туалет» уже выставлено 30\s000.*вычтите/) as string;
  // 30,000 has been paid in advance. A record of the whole 60,000 would charge that again, so the
  // note says to subtract it. A record that is named as the rest has it subtracted already.
  expect(chargedTwice(startLines(db, site, THIRD), others('', true))).toEqual(
    isNamed ? [paid] : [],
  );
});

test('a room that isn’t finished is put off with its price, and its work isn’t charged meanwhile', () => {
  const {db, site, priced, work, send, others} = openPricedBedroom();
  const tiling = priced('Плитка', 1_500_00, 'м²');
  for (const [note, price] of Object.entries({Ванная: 95_000_00, Кухня: 140_000_00})) {
    work(tiling, 10, SECOND.from, {note});
    work(priced(`${note} под ключ`, price), 1, SECOND.from, {note});
  }
  const begun = startLines(db, site, SECOND).map(withUid);
  const kitchen = begun.find(line => line.name === 'Кухня под ключ')!;
  // Leaving out the kitchen's price alone would bring back its 15,000 of tiling by the metre.
  // followRoomPrices compares the lines before and after, and keeps that work off, so the bill is
  // the bathroom's 95,000.
  const bathroom = followRoomPrices(begun, leaveOut(begun, kitchen));
  expect([reportTotals(bathroom).billed, besidePrices(bathroom)]).toEqual([95_000_00, []]);
  send(SECOND, bathroom);
  const {unbilled} = getObjectFinance(db, site);

  work(tiling, 3, THIRD.from, {note: 'Кухня'});
  // More tiling in the kitchen adds nothing, because the price that was put off still waits for
  // the whole room.
  expect(getObjectFinance(db, site).unbilled).toBe(unbilled);
  const next = startLines(db, site, THIRD).map(withUid);
  expect(reportTotals(next).billed).toBe(0);
  expect(inRoomPrices(next, others(''))).toEqual([expect.stringContaining('«Кухня под ключ»')]);
  const waiting = leftOutBefore(db, site, THIRD).flatMap(({line, isAgreed}) =>
    isAgreed || line.zone !== 'Кухня' ? [] : withUid(line),
  );
  expect(waiting).toMatchObject([{name: 'Кухня под ключ', price_billed: 140_000_00}]);
  // Only the price itself is offered, not the tiling with it. Once added to the next bill it makes
  // 140,000, and the 3 m² that were done since stay covered.
  expect(reportTotals(followRoomPrices(next, [...next, ...waiting])).billed).toBe(140_000_00);
});

test('the billed half of a room’s price doesn’t stand for the other half', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  work(priced('Кухня под ключ', 60_000_00), 1, SECOND.from, {note: 'Кухня'});
  const isPrice = ({name}: ReportLine) => name === 'Кухня под ключ';
  const halved = startLines(db, site, SECOND).map(line =>
    isPrice(line) ? markAdjusted({...line, qty_billed: 0.5}) : line,
  );
  send(SECOND, [...halved, extraLine('Вывоз мусора', 'усл', 1, 3_000_00)]);
  const left = leftOutBefore(db, site, THIRD).filter(({line}) => isPrice(line));
  const offers = waitingRooms(left, {lines: [], markup: {work: 0, material: 0}});
  // Half of the kitchen's price was billed, and the other half is offered with the words for
  // something that may be due by now. That the first half has gone out must not make the second
  // look paid.
  expect(offers.map(({text}) => text)).toEqual([expect.stringContaining('Если пора')]);
});

test.each([
  ['by the same price', 'Кухня под ключ', 0.5, 35_000_00],
  ['at a higher one', 'Кухня под ключ', 0.5, 40_000_00],
  ['by a sum of its own', 'Кухня, остаток', 1, 17_500_00],
])(
  'of a room’s price that an own line bills by half the rest waits until it is billed: %s',
  (...row) => {
    // Three ways to bill the other half: 0.5 at the same price of 35,000, 0.5 at 40,000, which
    // makes 20,000, and one line of 17,500 under another name. Each must settle the rest.
    const [, name, qty, price] = row;
    const {db, site, priced, work, send, others} = openPricedBedroom();
    const putty = priced('Шпаклёвка', 500_00, 'м²');
    const ownLine = (...[called, part, sum]: [string, number, number]) =>
      inRoom(extraLine(called, 'усл', part, sum), 'Кухня');
    const ofKitchen = (from: string) =>
      leftOutBefore(db, site, {from}).filter(({line}) => line.zone === 'Кухня');
    work(putty, 30, SECOND.from, {note: 'Кухня'});
    const out = startLines(db, site, SECOND).map(line => markAdjusted({...line, qty_billed: 0}));
    const {perhaps} = neverBilled(db, site, THIRD.to);
    const half = ownLine('Кухня под ключ', 0.5, 35_000_00);
    const first = [...out, half, extraLine('Вывоз мусора', 'усл', 1, 3_000_00)];
    const bill = {lines: first.map(withUid), markup: {work: 0, material: 0}};
    // The warning has 17,500, which is half of the price. The putty of 15,000 that is switched off
    // belongs to the price and must not be added to it.
    expect(leftOutWarning({...bill, includeMaterials: true})).toMatch(
      /^В отчёт не вошло 17\s500\s₽\. Новый отчёт предложит это добавить, если этого нет в других\.$/,
    );
    send(SECOND, first);
    work(putty, 10, THIRD.from, {note: 'Кухня'});

    const left = ofKitchen(THIRD.from);
    // The next bill has a markup of 10 on work, but the offer stays at 17,500: it is the rest of a
    // price that was agreed as it stands.
    const [offer, ...more] = waitingRooms(left, {lines: [], markup: {work: 10, material: 0}});
    expect([offer!.text, more]).toEqual([
      expect.stringMatching(/на 17\s500.*: Кухня под ключ, 0,5\sусл\. Если пора/),
      [],
    ]);
    expect(neverBilled(db, site, THIRD.to).perhaps).toBe(perhaps + 17_500_00);
    expect(chargedTwice(offer!.charges, others('', true))).toEqual([]);

    const rest = ownLine(name, qty, price);
    const second = {...bill, lines: [withUid(rest)], includeMaterials: true};
    // With the other half among the lines, nothing is reported as left out, and the offer to add
    // it disappears from the bill being edited as well.
    expect(leftOutWarning(second, others('', true))).toBeNull();
    expect(waitingRooms(left, {lines: [withUid(rest)], markup: {work: 0, material: 0}})).toEqual(
      [],
    );
    send(THIRD, [...startLines(db, site, THIRD), rest]);
    expect(ofKitchen('2026-04-16')).toEqual([]);
    // After the second bill the amount that may have been missed is back to what it was before the
    // kitchen. That also shows that the putty of both periods has been settled by the two halves.
    expect(neverBilled(db, site, THIRD.to).perhaps).toBe(perhaps);
  },
);

test('the other half of a room waits, too, where the first was typed as a sum', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  const half = (name: string) => inRoom(extraLine(name, 'усл', 1, 17_500_00), 'Кухня');
  const ofKitchen = (from: string) =>
    leftOutBefore(db, site, {from}).flatMap(({line}) => (line.zone === 'Кухня' ? line : []));
  work(priced('Шпаклёвка', 500_00, 'м²'), 30, SECOND.from, {note: 'Кухня'});
  const out = startLines(db, site, SECOND).map(line => markAdjusted({...line, qty_billed: 0}));
  send(SECOND, [...out, half('Кухня под ключ, половина')]);
  // The first half was typed as one whole unit at 17,500, so nothing in the quantity says that
  // more is to come; the word for half in the name does. The offer has the same form, one unit at
  // the same sum.
  expect(ofKitchen(THIRD.from)).toMatchObject([{qty_billed: 1, price_billed: 17_500_00}]);
  send(THIRD, [...startLines(db, site, THIRD), half('Кухня под ключ, вторая половина')]);
  expect(ofKitchen('2026-04-16')).toEqual([]);
});

test.each([
  ['Ремонт квартиры под ключ', 'первая половина', 'вторая половина'],
  ['Ремонт квартиры под ключ', 'половина', 'половина'],
  ['Электрика квартиры под ключ', '1-я половина', '2-я половина'],
  ['Кухня под ключ', 'первая половина', 'вторая половина'],
  ['Кухня', 'Предоплата 50%', 'Остаток 50%'],
])('of «%s, %s» the next bill offers the %s, and none a third', (name, first, second) => {
  const {db, site, send, others} = openPricedBedroom();
  const half = (part: string) => {
    const line = extraLine(`${name}, ${part}`, 'усл', 1, 150_000_00);
    // Lines for the kitchen get it as their room, while those for the flat or a trade stay without
    // one. The offered half has to match in that, too.
    return name.startsWith('Кухня') ? inRoom(line, 'Кухня') : line;
  };
  const halves = (from: string) =>
    leftOutBefore(db, site, {from}).flatMap(({line}) => (line.kind === 'extra' ? line : []));
  send(SECOND, [half(first)]);
  const [rest, ...more] = halves(THIRD.from);
  // The first half is followed by exactly one offer, with the matching name for the second. The
  // next steps send that offer and check that it isn't followed by another half.
  expect([rest, more]).toMatchObject([half(second), []]);
  expect(chargedTwice([rest!], others('', true))).toEqual([]);
  const next = send(THIRD, [rest!]);
  expect(halves('2026-04-16')).toEqual([]);
  // Whoever types it may call it otherwise, and earlier versions offered it under the first one's name.
  for (const part of ['вторая половина', 'остаток', first]) {
    // Renames the line in the stored bill, whose only line it is, and asks again. Even under the
    // very name of the first half, the second bill has to be counted as the second.
    db.update(reportLines)
      .set({name: `${name}, ${part}`})
      .where(eq(reportLines.report_id, next))
      .run();
    expect(halves('2026-04-16')).toEqual([]);
  }
});

// The last column is how much is taken off the price. What was billed before is 27,000 in each
// row, as an own line or as 10 m² at 2,700. The last row takes off a round 30,000 instead, and
// that must count as the same subtraction.
test.each([
  ['an own line', 60_000_00, 27_000_00],
  ['its work', 60_000_00, 27_000_00],
  ['an own line', 200_000_00, 27_000_00],
  ['its work', 200_000_00, 30_000_00],
])(
  'a price that is lowered by what was billed for its room before, by %s, is billed in full: %i',
  (kind, price, off) => {
    const {db, site, priced, work, send, others} = openPricedBedroom();
    const advance = inRoom(extraLine('Туалет, часть', 'усл', 1, 27_000_00), 'Туалет');
    if (kind === 'its work')
      work(priced('Плитка', 2_700_00, 'м²'), 10, SECOND.from, {note: 'Туалет'});
    send(SECOND, kind === 'its work' ? startLines(db, site, SECOND) : [advance]);
    work(priced('Туалет под ключ', price), 1, THIRD.from, {note: 'Туалет'});
    const notesOn = (lines: readonly ReportLine[]) => [
      ...chargedTwice(lines, others('', true)),
      leftOutWarning(
        {lines: lines.map(withUid), markup: {work: 0, material: 0}, includeMaterials: true},
        others('', true),
      ),
    ];
    const lines = startLines(db, site, THIRD);
    // At the full price there is one warning that 27,000 was charged before, and nothing is left
    // out. After the price is lowered the warning goes, and the lower price may not be reported as
    // an unbilled rest instead.
    expect(notesOn(lines)).toEqual([expect.stringMatching(/ 27\s000/), null]);
    const lowered = lines.map(line => overrideLinePrice(line, price - off));
    expect(notesOn(lowered)).toEqual([null]);
    send(THIRD, lowered);
    const left = leftOutBefore(db, site, {from: '2026-04-16'});
    expect(left.filter(({line}) => line.zone === 'Туалет')).toEqual([]);
  },
);

test('of a price for the whole flat that an own line bills by half the other half waits once', () => {
  const {db, site, send} = openPricedBedroom();
  const half = extraLine('Квартира под ключ', 'усл', 0.5, 300_000_00);
  const waiting = () =>
    leftOutBefore(db, site, {from: '2026-04-16'}).flatMap(({line, isAgreed, ownLines}) =>
      line.kind === 'extra' ? [[line.qty_billed, isAgreed, ownLines]] : [],
    );
  send(SECOND, [half]);
  // One entry of half a unit, not agreed and beside no other price. It must come up once, not
  // again for each room that waits, and the second half then removes it.
  expect(waiting()).toEqual([[0.5, false, []]]);
  send(THIRD, [half]);
  expect(waiting()).toEqual([]);
});

test('an own line for the other half of a recorded price is that half', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  work(priced('Туалет под ключ', 60_000_00), 1, SECOND.from, {note: 'Туалет'});
  send(
    SECOND,
    startLines(db, site, SECOND).map(line => markAdjusted({...line, qty_billed: 0.5})),
  );
  const ofToilet = () =>
    leftOutBefore(db, site, {from: '2026-04-16'}).flatMap(({line}) =>
      line.zone === 'Туалет' ? line.qty_billed * line.price_billed : [],
    );
  // Half of the recorded 60,000 is left. The line that pays for it is typed, with one unit at
  // 30,000 and another name, so it has to be recognised by its room and sum and not by its record.
  expect(ofToilet()).toEqual([30_000_00]);
  send(THIRD, [inRoom(extraLine('Туалет, остаток', 'усл', 1, 30_000_00), 'Туалет')]);
  expect(ofToilet()).toEqual([]);
});

// In both rows half has been billed, 30,000 in each. Raising the price gives 0.5 × 70,000 = 35,000
// for the kitchen and 20 × 1,800 = 36,000 for the tiling.
test.each([
  ['Кухня под ключ', 1, 0.5, 60_000_00, 70_000_00],
  ['Укладка плитки', 40, 20, 1_500_00, 1_800_00],
])(
  'a sent bill with a part of «%s» keeps to that part when the price is raised',
  (name, qty, part, old_price, price) => {
    const {db, deps, site, priced, work, send} = openPricedBedroom();
    const line = priced(name, old_price);
    work(line, qty, SECOND.from, {note: 'Кухня'});
    const isIt = (own: ReportLine) => own.name === name;
    const lines = startLines(db, site, SECOND).map(own =>
      isIt(own) ? markAdjusted({...own, qty_billed: part}) : own,
    );
    const id = send(SECOND, lines);
    deps.at('2026-04-17T09:00:00.000Z');
    const change = {old_price, price};
    const [amount, corrected] = [part * old_price, part * price];
    expect(billedAtOldPrice(db, [line], change)).toMatchObject({qty: part, amount, corrected});
    correctRecordedPrices(db, [{...change, lineIds: [line]}], separateMoments(deps), {
      withBilled: true,
    });
    // The bill follows the new price but not the full quantity: it must not turn into the whole
    // work because its record was corrected. What was left out stays for the next bill, at the new
    // price.
    expect(changedReports(db, site)).toMatchObject([{id, inReport: amount, now: corrected}]);
    const anew = linesAnew(db, liveReport(db, id));
    sendReport(db, id, {period: SECOND, lines: anew, format: 'pdf'}, deps);
    const left = leftOutBefore(db, site, THIRD).flatMap(own => (isIt(own.line) ? own.line : []));
    expect(left).toMatchObject([{qty_billed: qty - part, price_billed: price}]);
    expect(changedReports(db, site)).toEqual([]);
  },
);

test.each([
  ['by its quantity', (line: ReportLine) => markAdjusted({...line, qty_billed: 0.5})],
  ['by its price', (line: ReportLine) => overrideLinePrice(line, 30_000_00)],
])(
  'the rest of a price that was raised after half of it was billed %s is asked about',
  (...row) => {
    const {db, deps, site, priced, work, send} = openPricedBedroom();
    const price = priced('Кухня под ключ', 60_000_00);
    work(price, 1, SECOND.from, {note: 'Кухня'});
    send(SECOND, startLines(db, site, SECOND).map(row[1]));
    const offer = () => {
      const left = leftOutBefore(db, site, THIRD).filter(({line}) => line.zone === 'Кухня');
      return waitingRooms(left, {lines: [], markup: {work: 0, material: 0}})[0]!.text;
    };
    // Before the price is raised the text ends with the suggestion to add the rest. Afterwards it
    // still names 30,000, which is what was left at the old price, and adds both prices, so that
    // the user decides which one the rest follows.
    expect(offer()).toMatch(/на 30\s000.*добавьте сюда\.$/);
    applyObjectPrices(db, [price], 66_000_00, deps);
    expect(offer()).toMatch(/на 30\s000.* теперь 66\s000\s₽, а была 60\s000\s₽\./);
  },
);

test('work that is billed beyond the price of its room is named once, whatever that was paid in', () => {
  const {db, site, priced, work, send, others} = openPricedBedroom();
  const price = priced('Кухня под ключ', 60_000_00);
  work(price, 0.5, SECOND.from, {note: 'Кухня'});
  send(SECOND, startLines(db, site, SECOND));
  work(price, 0.5, THIRD.from, {note: 'Кухня'});
  work(priced('Полка', 6_000_00), 1, THIRD.from, {note: 'Кухня'});
  const lines = startLines(db, site, THIRD).map(line =>
    markAdjusted({...line, qty_billed: line.qty_fact}),
  );
  // The kitchen's price was billed in two halves, and the second is in this bill. The shelf is
  // switched on beside both, but the user should read about it once, not once for each half.
  expect(chargedTwice(lines, others('', true))).toHaveLength(1);
});

test.each([
  ['in its own record', SECOND, 66_000_00],
  ['by the bill before', THIRD, 6_000_00],
])('a draft says no more of work that was switched on beside a price %s', (_, days, billed) => {
  // In the first row price and shelf are in one bill, 60,000 and 6,000. In the second the price
  // has gone out before, so the draft has the shelf alone.
  const {db, site, priced, work, send, others} = openPricedBedroom();
  work(priced('Кухня под ключ', 60_000_00), 1, SECOND.from, {note: 'Кухня'});
  if (days === THIRD) send(SECOND, startLines(db, site, SECOND));
  work(priced('Полка', 6_000_00), 1, days.from, {note: 'Кухня'});
  const begun = startLines(db, site, days);
  // While the shelf is off, a note explains that and ends by telling how to switch it on. Having
  // done so, the user gets no warning about the same thing, provided the days of the bill are
  // passed along.
  expect(inRoomPrices(begun, others('', true))).toEqual([expect.stringMatching(/включите\.$/)]);
  const lines = begun.map(line => markAdjusted({...line, qty_billed: line.qty_fact}));
  expect(reportTotals(lines).billed).toBe(billed);
  expect(chargedTwice(lines, others('', true), days)).toEqual([]);
});

test('a price that is recorded after its work takes that out of a draft, where it can be switched on', () => {
  const {db, deps, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  work(priced('Обои', 500_00, 'м²'), 32, FIRST.from, {note: 'Детская'});
  work(priced('Ламинат', 450_00, 'м²'), 14, FIRST.from, {note: 'Детская'});
  const id = createReport(db, site, () => startLines(db, site, FIRST), deps, FIRST);
  deps.at('2026-04-16T10:00:00.000Z');
  work(priced('Детская под ключ', 26_000_00), 1, FIRST.from, {note: 'Детская'});
  const now = () => linesAnew(db, liveReport(db, id));
  // The wallpaper for 16,000 and the laminate for 6,300 were in the draft first. The price
  // recorded later switches both off, so 26,000 is left and not 48,300.
  expect(reportTotals(now()).billed).toBe(26_000_00);
  const lines = now().map(line =>
    line.name === 'Ламинат' ? markAdjusted({...line, qty_billed: 14}) : line,
  );
  deps.at('2026-04-16T11:00:00.000Z');
  saveDraft(db, id, {period: FIRST, lines}, deps);
  // The laminate is switched on again and the draft saved. Made anew, it must keep that choice
  // beside the price: 26,000 and 6,300.
  expect(reportTotals(now()).billed).toBe(32_300_00);
});

test('a price that was put off and then deleted is named by no draft', () => {
  const {db, deps, site, priced, work, send} = openPricedBedroom();
  const plaster = priced('Штукатурка', 600_00, 'м²');
  work(plaster, 10, SECOND.from, {note: 'Кухня'});
  const price = work(priced('Кухня под ключ', 85_000_00), 1, SECOND.from, {note: 'Кухня'});
  const lines = startLines(db, site, SECOND).map(line =>
    markAdjusted({...line, qty_billed: line.name === 'Штукатурка' ? 10 : 0}),
  );
  send(SECOND, lines);
  work(plaster, 5, THIRD.from, {note: 'Кухня'});
  const notes = () => inRoomPrices(startLines(db, site, THIRD), billsOfRooms(db, site));
  // The price is not in the sent bill, yet it is known to wait, so the new plastering is explained
  // by it. Once its record is deleted, nothing stands for the room, and 5 m² at 600 are billed
  // without a note.
  expect(notes()).toEqual([expect.stringContaining('«Кухня под ключ»')]);
  deleteOutput(db, price, deps);
  expect([notes(), reportTotals(startLines(db, site, THIRD)).billed]).toEqual([[], 3_000_00]);
});

test('a price that was put off and charged later leaves that bill with its record, whichever is sent anew first', () => {
  const {db, deps, site, priced, work, send} = openPricedBedroom();
  work(priced('Плитка', 1_500_00, 'м²'), 20, SECOND.from, {note: 'Кухня'});
  const price = work(priced('Кухня под ключ', 90_000_00), 1, SECOND.from, {note: 'Кухня'});
  const begun = startLines(db, site, SECOND);
  const first = send(
    SECOND,
    begun.map(line => markAdjusted({...line, qty_billed: 0})),
  );
  const waiting = leftOutBefore(db, site, THIRD).flatMap(({line}) =>
    line.name === 'Кухня под ключ' ? line : [],
  );
  // The price was recorded on a day of the first bill but is charged by the second. Its record is
  // therefore not among those of the second bill's own days, which is what makes its deletion easy
  // to miss.
  const next = send(THIRD, waiting);
  expect(liveReport(db, next).total_billed).toBe(90_000_00);
  deps.at('2026-04-17T09:00:00.000Z');
  deleteOutput(db, price, deps);
  const lines = linesAnew(db, liveReport(db, first));
  deps.at('2026-04-17T10:00:00.000Z');
  sendReport(db, first, {period: SECOND, lines, format: 'pdf'}, deps);
  // The first bill has been sent again after the deletion and agrees with the books. A bill that
  // charges something from earlier days is also made anew when an earlier bill was read later than
  // it, so the second is still reported, from 90,000 to zero.
  expect(changedReports(db, site)).toMatchObject([{id: next, inReport: 90_000_00, now: 0}]);
});

test('late work that is switched on beside a price stays on while the books change before that is stored', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  work(priced('Ванная под ключ', 85_000_00), 1, SECOND.from, {note: 'Ванная'});
  const id = send(SECOND, startLines(db, site, SECOND));
  work(priced('Дверь', 3_500_00), 1, SECOND.from, {note: 'Ванная'});
  const billed = (edited: readonly ReportLine[]) => {
    // Stands in for an edit that has not been stored: the edited lines are added after the stored
    // ones while the draft is being made. With none, the door is off beside the bathroom's price;
    // switched on, it adds its 3,500 to 85,000.
    const change = (stored: ReportLine[]) => [...stored, ...edited];
    const rows = workRows(db, site, SECOND, {zones: true});
    return reportDraft(db, site, SECOND, rows, id, {change}).lines;
  };
  const shown = billed([]);
  expect(reportTotals(shown).billed).toBe(85_000_00);
  const door = shown.filter(({name}) => name === 'Дверь');
  const switchedOn = door.map(line => markAdjusted({...line, qty_billed: 1}));
  expect(reportTotals(billed(switchedOn)).billed).toBe(88_500_00);
});

test('work that was off for a price is billed by its measure once the record of that price is gone', () => {
  const {db, deps, site, priced, work, send} = openPricedBedroom();
  work(priced('Плитка', 1_500_00, 'м²'), 20, SECOND.from, {note: 'Санузел'});
  work(priced('Плинтус', 100_00, 'м'), 10, SECOND.from, {note: 'Кухня'});
  const price = work(priced('Санузел под ключ', 90_000_00), 1, SECOND.from, {note: 'Санузел'});
  const id = send(SECOND, startLines(db, site, SECOND));
  deps.at('2026-04-17T09:00:00.000Z');
  deleteOutput(db, price, deps);
  // With the price gone, the tiling is back at 20 × 1,500 = 30,000, beside the skirting of 1,000
  // that was billed all along. It was off because of the price and not by the user's choice, so
  // nothing keeps it off now.
  expect(changedReports(db, site)).toMatchObject([{id, inReport: 91_000_00, now: 31_000_00}]);
  expect(reportDraft(db, site, SECOND, workRows(db, site, SECOND), id).dropped).toEqual([]);
  // So is what comes there later.
  work(priced('Грунтовка', 100_00, 'м²'), 20, SECOND.from, {note: 'Санузел'});
  expect(changedReports(db, site)).toMatchObject([{id, inReport: 91_000_00, now: 33_000_00}]);
});

test('a price for two rooms of a kind is named beside the work of both', () => {
  const {db, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  work(priced('Спальня под ключ', 85_000_00), 2, FIRST.from);
  const plaster = priced('Штукатурка', 600_00, 'м²');
  for (const note of ['Спальня 1', 'Спальня 2']) work(plaster, 30, FIRST.from, {note});
  // The quantity of two means a price for both bedrooms, so the plastering of each is named: 30 m²
  // at 600 twice. Looking at one room only would give 18,000.
  expect(beside(startLines(db, site, FIRST))).toEqual([expect.stringMatching(/на 36\s000/)]);
});

test.each([
  ['Комната', 'Спальня', 'Указать комнату'],
  ['Спальня', 'Комната', 'Указать комнату'],
  ['Санузел', 'Ванная', undefined],
])(
  'work beside «%s под ключ» in «%s» is taken out at once only if that may be no other room',
  (...rooms) => {
    const [priced, note, label] = rooms;
    const books = openReportBooks('2026-04-16T09:00:00.000Z');
    books.work(books.priced(`${priced} под ключ`, 85_000_00), 1, FIRST.from);
    books.work(books.priced('Штукатурка', 600_00, 'м²'), 30, FIRST.from, {note});
    const found = besidePrices(startLines(books.db, books.site, FIRST));
    // Each pair gets exactly one note. Where the names may mean two rooms, the note comes with an
    // action to state the room. For the toilet and the bathroom there is none, and the undefined
    // label is what shows it.
    expect(found.map(({record}) => record?.label)).toEqual([label]);
  },
);

test('an own line «Комната под ключ» asks for its room, and takes no work of others out', () => {
  const {db, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  const plaster = priced('Штукатурка', 600_00, 'м²');
  for (const note of ['Санузел', 'Спальня']) work(plaster, 30, FIRST.from, {note});
  const price = extraLine('Комната под ключ', 'усл', 1, 85_000_00);
  const notesOn = (own: ReportLine) => {
    const lines = [...startLines(db, site, FIRST), own];
    return [...beside(lines), ...chargedTwice(lines, [])];
  };
  // A line for "a room" fits the bedroom as well as any other, so the user is asked to choose one
  // and no work is suggested for removal. With the bedroom chosen, the advice is to take its work
  // out.
  expect(notesOn(price)).toEqual([expect.stringContaining('Укажите её в этой строке')]);
  expect(notesOn(inRoom(price, 'Спальня'))).toEqual([expect.stringContaining('уберите их')]);
});

test('the record of a price that waits is named where its room is billed by the metre', () => {
  const {db, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  work(priced('Плитка', 1_500_00, 'м²'), 20, FIRST.from, {note: 'Спальня'});
  const id = work(priced('Спальня под ключ', 85_000_00), 1, FIRST.from, {note: 'Спальня'});
  const [tiling, price] = startLines(db, site, FIRST).map(line =>
    markAdjusted({...line, qty_billed: line.name === 'Плитка' ? 20 : 0}),
  );
  const [note, ...more] = besidePrices([tiling!, price!]);
  expect([note!.text, more]).toEqual([expect.stringContaining('«Спальня под ключ» не'), []]);
  // The note leads back to the record of the price, so that the user can open it. It must be that
  // record and not the one of the tiling, which is in the same room on the same day.
  expect(recordOf(db, site, note!.record!.work)).toBe(id);
});

test('work that comes into the room of a price by a correction is off, in a draft that had it already, too', () => {
  const {db, deps, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  const id = work(priced('Плитка', 1_500_00, 'м²'), 20, FIRST.from, {note: 'Ванная'});
  work(priced('Санузел под ключ', 90_000_00), 1, FIRST.from, {note: 'Санузел'});
  const draft = createReport(db, site, () => startLines(db, site, FIRST), deps, FIRST);
  const billed = () => reportTotals(linesAnew(db, liveReport(db, draft))).billed;
  // "Ванная" and "Санузел" may be the same place, but the names differ, so the draft bills both,
  // 90,000 and 30,000, and only points it out. The correction below gives them one name, and the
  // tiling goes off without being touched by hand.
  expect([billed(), beside(linesAnew(db, liveReport(db, draft)))]).toEqual([
    120_000_00,
    [expect.stringMatching(/похожей комнаты .* 30\s000/)],
  ]);
  deps.at('2026-04-16T10:00:00.000Z');
  const {items, output} = getOutputForEdit(db, id)!;
  updateOutput(db, id, {...output, items, writeoffs: [], note: 'Санузел'}, deps);
  expect(billed()).toBe(90_000_00);
});

test.each([
  ['in its record', false],
  ['in its record of other days', false],
  ['as an own line', false],
  ['as an own line of another bill, which is sent anew', false],
  ['in its record', true],
  ['in its record of other days', true],
  ['recorded later', true],
  ['as an own line of another bill, which is sent anew', true],
])(
  'work that was billed beside the price of its room stays so under another name of that: %s, %s',
  (kind, isSent) => {
    const {db, deps, site, priced, work, send} = openPricedBedroom();
    const ownLine = inRoom(extraLine('Ванная под ключ', 'усл', 1, 85_000_00), 'Ванная');
    const recordPrice = (day: string) =>
      work(priced('Ванная под ключ', 85_000_00), 1, day, {note: 'Ванная'});
    // The door is to be billed beyond the price and the tiling is to be covered by it. The
    // renaming must neither drop the first nor bring back the second.
    const records = [
      work(priced('Дверь', 3_500_00), 1, SECOND.from, {note: 'Ванная'}),
      work(priced('Плитка', 1_500_00, 'м²'), 20, SECOND.from, {note: 'Ванная'}),
    ];
    if (kind === 'in its record') records.push(recordPrice(SECOND.from));
    if (kind.endsWith('other days')) records.push(recordPrice(THIRD.from));
    const other = kind.endsWith('sent anew') ? send(THIRD, [ownLine]) : undefined;
    const begun = startLines(db, site, SECOND).map(line =>
      markAdjusted({...line, qty_billed: line.name === 'Плитка' ? 0 : 1}),
    );
    const lines = kind === 'as an own line' ? [...begun, ownLine] : begun;
    const id = isSent ? send(SECOND, lines) : createReport(db, site, () => lines, deps, SECOND);
    deps.at('2026-04-17T09:00:00.000Z');
    if (kind === 'recorded later') records.push(recordPrice(THIRD.from));

    const billed = () => reportTotals(linesAnew(db, liveReport(db, id))).billed;
    // Taken after the price that is recorded later has been added, so that only the renaming lies
    // between the two sums that are compared.
    const before = billed();
    // The records are corrected one by one, a minute apart, so for a while the work and its price
    // have different rooms. The single digit in the time is enough for the three records there can
    // be.
    for (const [i, record] of records.entries()) {
      deps.at(`2026-04-17T10:0${i}:00.000Z`);
      const {items, output} = getOutputForEdit(db, record)!;
      updateOutput(db, record, {...output, items, writeoffs: [], note: 'Санузел'}, deps);
    }
    if (other) {
      deps.at('2026-04-17T11:00:00.000Z');
      const anew = linesAnew(db, liveReport(db, other));
      sendReport(db, other, {period: THIRD, lines: anew, format: 'pdf'}, deps);
    }
    expect(billed()).toBe(before);
    expect(changedReports(db, site)).toEqual([]);
  },
);

test.each([' под ключ', ''])(
  'rooms%s that were priced in one record wait one by one, each at its price of today',
  called => {
    const {db, deps, site, priced, send, offered} = openPricedBedroom();
    const others = offered();
    const [kitchen, bathroom, hall] = [
      'Кухня под ключ',
      `Санузел${called}`,
      `Коридор${called}`,
    ].map(name => priced(name, 150_000_00));
    const items = [kitchen!, bathroom!, hall!].map(object_work_id => ({object_work_id, qty: 1}));
    createOutput(db, {object_id: site, work_date: SECOND.from, items, writeoffs: []}, deps);
    const alone = startLines(db, site, SECOND).map(line =>
      line.name === 'Кухня под ключ' ? line : markAdjusted({...line, qty_billed: 0}),
    );
    send(SECOND, alone);
    const waiting = leftOutBefore(db, site, THIRD).filter(({isAgreed}) => !isAgreed);
    // Two more offers than before, as the bathroom and the corridor wait each on its own after the
    // kitchen was billed. The shared record must not be treated as billed as a whole.
    expect(waiting).toHaveLength(others.length + 2);
    const change = {old_price: 150_000_00, price: 165_000_00};
    // The bathroom still waits, so a raised price applies to it. The kitchen has gone out at the
    // old one, so there is nothing in it to correct.
    expect(workAtOldPrice(db, [bathroom!], change)).toMatchObject({corrected: 165_000_00});
    expect(workAtOldPrice(db, [kitchen!], change)).toBeNull();
  },
);

test('what waits in a room that may be called otherwise is offered with the price that may be for it', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  work(priced('Санузел под ключ', 165_000_00), 1, SECOND.from);
  const tiling = priced('Плитка', 1_500_00, 'м²');
  for (const note of ['Санузел', 'Ванная', 'Кухня']) work(tiling, 10, SECOND.from, {note});
  const alone = startLines(db, site, SECOND).map(line =>
    line.name === 'Плитка' ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  send(SECOND, alone);
  const offered = leftOutBefore(db, site, THIRD).flatMap(({line, ownLines}) =>
    line.name === 'Плитка' ? [[line.zone, ownLines.map(own => own.name)]] : [],
  );
  // The tiling in "Санузел" is missing because the price names that room and covers it. "Ванная"
  // may be the same room, so its tiling is offered along with the price. The kitchen's has nothing
  // to do with it.
  expect(offered).toEqual([
    ['Ванная', ['Санузел под ключ']],
    ['Кухня', []],
  ]);
});

test('of a room’s price that is typed lower the next bill offers the rest, unless it is a bargain', () => {
  const {db, deps, site, priced, work, send, others} = openPricedBedroom();
  const ofRoom = () =>
    leftOutBefore(db, site, {from: '2026-05-01'}).flatMap(({line, isAgreed}) =>
      isAgreed || line.zone !== 'Ванная' ? [] : line,
    );
  // Only the price is overridden. The tiling in the same lines keeps the state in which the bill
  // started, so the rest that is offered can't come from it.
  const at = (price: number, lines: readonly ReportLine[]) =>
    lines.map(line => (line.name.includes('под ключ') ? overrideLinePrice(line, price) : line));
  const price = priced('Ванная под ключ', 95_000_00);
  for (const id of [priced('Плитка', 1_500_00), price]) {
    work(id, 1, SECOND.from, {note: 'Ванная'});
  }
  const lines = startLines(db, site, SECOND);
  const id = send(SECOND, at(85_000_00, lines));
  // From 95,000 to 85,000 is taken for a bargain, and no rest is offered. The same bill is then
  // sent again at 50,000, and now 45,000 is left.
  expect(ofRoom()).toEqual([]);
  sendReport(db, id, {period: SECOND, lines: at(50_000_00, lines), format: 'pdf'}, deps);
  const rest = {name: 'Ванная под ключ', qty_billed: 1, price_billed: 45_000_00};
  expect(ofRoom()).toMatchObject([rest]);
  expect(inRoomPrices(ofRoom(), others('', true))).toEqual([]);
  expect(chargedTwice(ofRoom(), others('', true))).toEqual([]);
  send(THIRD, at(20_000_00, ofRoom()));
  // The second bill takes 20,000 of the rest, so 25,000 is left: each part comes off what
  // remained, not off the full price. The finances show nothing as unbilled even so.
  expect(ofRoom()).toMatchObject([{...rest, price_billed: 25_000_00}]);
  expect(getObjectFinance(db, site)).toMatchObject({unbilled: 0});
  // Another record of it begins at the whole price.
  work(price, 1, '2026-04-16', {note: 'Ванная'});
  const anew = startLines(db, site, {from: '2026-04-16', to: '2026-04-16'});
  // The last bill had this work at 20,000, but that was an instalment and not a new price, so it
  // isn't suggested for the new record. What was paid before is named instead, once for each of
  // the two bills.
  expect(atLastPrices(anew, lastBilledWork(db, site, {from: '2026-04-16', to: ''}))).toBeNull();
  expect(chargedTwice(anew, others('', true))).toEqual([
    expect.stringMatching(/уже выставлено 50\s000/),
    expect.stringMatching(/уже выставлено 20\s000/),
  ]);
});

test('of a record with a price and other work in its room, the price is still to be billed', () => {
  const {db, deps, site, priced, send} = openPricedBedroom();
  const advance = extraLine('Туалет под ключ, аванс', 'усл', 1, 30_000_00);
  send(SECOND, [inRoom(advance, 'Туалет')]);
  const items = [
    {object_work_id: priced('Туалет под ключ, остаток', 30_000_00), qty: 1},
    {object_work_id: priced('Затирка', 250_00), qty: 16},
  ];
  createOutput(
    db,
    {object_id: site, work_date: THIRD.from, note: 'Туалет', items, writeoffs: []},
    deps,
  );
  // The record has the rest of the toilet's price and 4,000 of grouting. Only the 30,000 counts as
  // waiting, from the day of the work. The grouting is covered, though it shares the record with
  // the price.
  expect(unbilledParts(db, [site]).get(site)).toMatchObject([{since: THIRD.from, work: 30_000_00}]);
});

test('«Туалет под ключ» that was recorded in «Ванная» leaves the work of the bathroom in the next bill', () => {
  const {db, site, priced, work, send} = openPricedBedroom();
  const tiling = priced('Плитка', 1_500_00, 'м²');
  work(priced('Демонтаж', 800_00, 'ч'), 1, SECOND.from, {note: 'Туалет'});
  work(priced('Туалет под ключ', 60_000_00), 1, SECOND.from, {note: 'Ванная'});
  send(SECOND, startLines(db, site, SECOND));
  work(tiling, 20, THIRD.from, {note: 'Ванная'});
  work(tiling, 3, THIRD.from, {note: 'Туалет'});
  // The name of the price says toilet, while its record says bathroom, and the name decides. So
  // the 20 m² in the bathroom are billed at 1,500, and the 3 m² in the toilet are covered.
  expect(reportTotals(startLines(db, site, THIRD)).billed).toBe(30_000_00);
  expect(getObjectFinance(db, site).unbilled).toBe(30_000_00);
});
