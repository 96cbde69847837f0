/*
 * Checks what becomes of room work that a sent bill charged at nothing: whether a later bill
 * offers it, at which measure, price, markup and room name, and how sent bills are worked out anew
 * once a record or another bill changes. The fixture records the work, sends a first bill that
 * charges the hall alone, and returns helpers that share one database, one object and one clock.
 * Tests then correct or remove records, send, withdraw or resend bills, and compare lines and
 * totals. Order matters, since the sending and correcting helpers move the clock on before they
 * write. Sums are in hundredths, so 600_00 is 600 for a square metre.
 */
import {eq} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {reportLines, reports} from '#/db/schema/records';
import type {Period, ReportLine} from '#/domain';
import {
  applyReportLines,
  chargedOf,
  chargedWithoutRecords,
  extraLine,
  factLines,
  inRoom,
  markAdjusted,
  overrideLinePrice,
  reportZones,
  roomNamed,
} from '#/domain';
import {billedOn} from '#/ledger/bills/billed-on';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {agreedSumNote} from '#/ledger/bills/sent-report-warning';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {billedAtOldPrice, workAtOldPrice} from '#/ledger/output/recorded-price';
import {createReport, liveReport, setReportSplitZones} from '#/reports/records/records';
import {sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {leftOutBefore, startLines} from './draft-lines';
import {neverBilled} from './never-billed';
import {getReportModel, workRows} from './period-model';
import {billedAnew, changedReports, linesAnew} from './report-changes';
import {withUid} from './edited-lines';
import {waitingRooms} from './waiting-rooms';

/**
 * The periods touch without a gap or an overlap, so a working day belongs to one of them: 5 April
 * is of FIRST and 6 April is of SECOND.
 */
const [FIRST, SECOND, THIRD] = [
  {from: '2026-04-01', to: '2026-04-05'},
  {from: '2026-04-06', to: '2026-04-10'},
  {from: '2026-04-11', to: '2026-04-15'},
] as const;

/** Plaster in three rooms, of which only the hall was billed; the second bill charges what was painted since, and the rest. */
function openWaitingRooms(study = 36) {
  const {db, deps, site, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  const plaster = priced('Штукатурка', 600_00, 'м²');
  // The study's measure is a parameter because some cases need it as large as the bedroom, 38, to
  // show that equal quantities do not let one room pass for the other.
  const rooms = {Зал: 30, Спальня: 38, Кабинет: study};
  // Keeps the id of the plaster record by the name that the room had at first. The note given here
  // is what comes back as the zone of a report line.
  const recorded = new Map(
    Object.entries(rooms).map(([note, qty]) => [note, work(plaster, qty, FIRST.from, {note})]),
  );
  const paint = priced('Покраска', 350_00, 'м²');
  // Asks two lookups how much work still stands at 600_00 after a rise to 650_00: first the work
  // that waits, then the work that was billed. An undefined entry means that the lookup found
  // nothing.
  const atOldPrice = () => {
    const change = {old_price: 600_00, price: 650_00};
    return [workAtOldPrice, billedAtOldPrice].map(find => find(db, [plaster], change)?.qty);
  };
  const painted = (qty: number, note: string) => work(paint, qty, SECOND.from, {note});
  const plastered = (qty: number, note: string) => work(plaster, qty, SECOND.from, {note});
  // The paint falls in SECOND, so it is that bill's own work and not a waiting room. Its 38 × 350
  // = 13 300 is part of most totals below.
  painted(38, 'Спальня');

  // Starting at 10 keeps the minute at two digits in the timestamp built below. The first call
  // gives 09:11, and 49 calls fit before the hour is full.
  let minute = 10;
  const later = () => deps.at(`2026-04-16T09:${(minute += 1)}:00.000Z`);
  const left = (days: Period) => leftOutBefore(db, site, days).map(({line}) => line);
  // The default lines are computed when the call is made, before the clock moves. The same lines
  // then go both into the new report and into its sending, so draft and sent version agree.
  const bill = (days: Period, change = startLines(db, site, days)) => {
    later();
    const id = createReport(db, site, () => change, deps, days);
    sendReport(db, id, {period: days, lines: change, format: 'pdf'}, deps);
    return id;
  };
  const isLater = ({zone}: {zone?: string}) => zone !== 'Зал';
  // The bedroom and the study stay in the list with nothing billed and a mark of adjustment. They
  // are not dropped, so the bill itself carries what was left out.
  const hall = () =>
    startLines(db, site, FIRST).map(line =>
      isLater(line) ? markAdjusted({...line, qty_billed: 0}) : line,
    );
  // Charges 30 × 600 = 18 000 for the hall and leaves 38 and 36 m² waiting.
  const first = bill(FIRST, hall());
  // Sends the same report once more under its id. The default lines are built from the records as
  // they are at that moment, so a room renamed in between goes out under its new name.
  const sendFirst = (lines = hall()) => {
    later();
    sendReport(db, first, {period: FIRST, lines, format: 'pdf'}, deps);
  };
  return {
    ...{db, deps, site, priced, work, bill, first, hall, left, painted, plastered, sendFirst},
    // The bill's own days come first and the waiting rooms after them: 13 300 of paint, 38 × 600 =
    // 22 800 for the bedroom and 36 × 600 = 21 600 for the study make 57 700.
    withRooms: () => [...startLines(db, site, SECOND), ...left(SECOND)],
    correct: (
      room: string,
      changed: {qty?: number; price?: number; note?: string; day?: string},
    ) => {
      later();
      const id = recorded.get(room)!;
      const {items, output} = getOutputForEdit(db, id)!;
      // What the caller does not name keeps its recorded value. Quantity and price are read from
      // the first item but written to every item, so this suits records that hold a single item.
      const {
        qty = items[0]!.qty,
        price = items[0]!.price,
        note = room,
        day = output.work_date,
      } = changed;
      const corrected = {object_id: site, work_date: day, writeoffs: [], note};
      const now = {...corrected, items: items.map(item => ({...item, qty, price}))};
      // The id returned by the update replaces the old one under the room's first name. A test
      // therefore goes on saying 'Кабинет' to reach the record even after its note has become
      // 'Детская'.
      recorded.set(room, updateOutput(db, id, now, deps));
    },
    atOldPrice,
    billedOn: (room: string) => billedOn(db, recorded.get(room)!),
    remove: (room: string) => {
      later();
      deleteOutput(db, recorded.get(room)!, deps);
    },
    /** What the next bill can charge besides its own days. */
    offered: (days: Period) =>
      left(days)
        .map(({zone, qty_billed}) => [zone, qty_billed])
        .sort(),
  };
}

/** As the form has it: for the room that its name means. */
const ownLine = (name: string) =>
  inRoom(extraLine(name, 'усл', 1, 20_000_00), roomNamed(name, ['Зал', 'Спальня', 'Кабинет']));

type Rooms = ReturnType<typeof openWaitingRooms>;

// The last column is what SECOND is offered. Nothing of a waiting room has been charged yet, so
// the offer follows the record in full: 38 becomes 20 or 44, a removed record drops out, and a new
// note changes the name.
it.each<[string, (rooms: Rooms) => void, [string, number][]]>([
  ['as it was', () => {}, [['Кабинет', 36], ['Спальня', 38]]], // prettier-ignore
  ['measured anew', ({correct}) => correct('Спальня', {qty: 20}), [['Кабинет', 36], ['Спальня', 20]]], // prettier-ignore
  ['grown', ({correct}) => correct('Спальня', {qty: 44}), [['Кабинет', 36], ['Спальня', 44]]], // prettier-ignore
  ['of another customer', ({remove}) => remove('Кабинет'), [['Спальня', 38]]],
  ['grown, in another room', ({correct}) => correct('Кабинет', {note: 'Детская', qty: 40}), [['Детская', 40], ['Спальня', 38]]], // prettier-ignore
])('a room that waits is billed by its record of today: %s', (_, change, offered) => {
  const rooms = openWaitingRooms();
  // The bedroom has a line in the first bill, but one that charges nothing, so it counts as not
  // billed.
  expect(['Зал', 'Спальня'].map(rooms.billedOn)).toEqual([FIRST.from, null]);
  change(rooms);
  expect(rooms.offered(SECOND)).toEqual(offered);
  // A change in a waiting room leaves the first bill unchanged, and the waiting work is not
  // reported as never billed either: the 13 300 is the paint alone, 38 × 350.
  expect([changedReports(rooms.db, rooms.site), neverBilled(rooms.db, rooms.site, FIRST.to).work]).toEqual([[], 13_300_00]); // prettier-ignore
});

// The columns are the own lines added to the first bill, whether the hall is left out too, and the
// rooms offered with the line that may have paid for them. 'Под ключ' beside a charged hall leaves
// that open, so both rooms are offered with its name. Where no measured work is charged at all,
// the same line stands for everything and nothing is offered.
it.each<[string, own: string[], isAllOut: boolean, [room: string, chargedBy?: string][]]>([
  ['nothing', ['Доставка'], false, [['Спальня'], ['Кабинет']]],
  [
    'a sum',
    ['Под ключ'],
    false,
    [
      ['Спальня', 'Под ключ'],
      ['Кабинет', 'Под ключ'],
    ],
  ],
  ['one for a room', ['Ремонт спальни'], false, [['Кабинет']]],
  ['one for a room alone', ['Зал целиком'], true, [['Спальня'], ['Кабинет']]],
  ['one for all', ['Под ключ'], true, []],
  ['one for each', ['Зал', 'Спальня', 'Кабинет'], true, []],
])(
  'rooms that wait are offered one by one, with what may have charged them: %s',
  (_, own, isAllOut, offered) => {
    const {db, site, hall, sendFirst} = openWaitingRooms();
    const lines = hall().map(line => (isAllOut ? markAdjusted({...line, qty_billed: 0}) : line));
    sendFirst([...lines, ...own.map(ownLine)]);
    // An empty draft without markup, so that the offers depend on the earlier bill alone.
    const bill = {lines: [], markup: {work: 0, material: 0}};
    const offers = waitingRooms(leftOutBefore(db, site, SECOND), bill).map(({text, charges}) => {
      // Takes the name that stands between the phrase and the next comma. Without the phrase the
      // empty array adds nothing, and the row holds the room alone.
      const chargedBy = /своей строкой выставлено: (.*?),/.exec(text)?.[1] ?? [];
      return charges.map(({zone}) => zone).concat(chargedBy);
    });
    expect(offers).toEqual(offered);
  },
);

it('work that a bill without rooms leaves out is offered with the price for a room beside it', () => {
  const {db, deps, site, first, sendFirst} = openWaitingRooms();
  // The split has to be off before the bill goes out again, since the lines below are built
  // without zones.
  setReportSplitZones(db, first, false, deps);
  const [whole] = factLines(workRows(db, site, FIRST, {zones: false}));
  // The undivided line has 30 + 38 + 36 = 104 m². Billing 66 leaves 38, the figure that the offer
  // has to show.
  sendFirst([markAdjusted({...whole!, qty_billed: 66}), ownLine('Спальня под ключ')]);
  const bill = {lines: [], markup: {work: 0, material: 0}};
  const [offer] = waitingRooms(leftOutBefore(db, site, SECOND), bill);
  expect(offer?.text).toMatch(/ 38\sм².*своей строкой выставлено: Спальня под ключ/);
  // A new version would ask for it.
  expect(agreedSumNote(db, site, FIRST.from, 'Спальня')).toBeNull();
});

it('work that was left out after its room had been charged is offered by no bill, and asked about at the end', () => {
  const {db, site, sendFirst, bill, plastered} = openWaitingRooms();
  const out = startLines(db, site, FIRST).map(line => markAdjusted({...line, qty_billed: 0}));
  sendFirst([...out, ownLine('Кабинет под ключ')]);
  plastered(10, 'Кабинет');
  // Lines of the bill's own days have a recorded quantity above zero, while those brought over
  // from earlier days have zero. The filter keeps the first sort.
  const extra = startLines(db, site, SECOND).filter(({qty_fact}) => qty_fact > 0);
  bill(
    SECOND,
    extra.map(line => markAdjusted({...line, qty_billed: 0})),
  );
  const left = leftOutBefore(db, site, THIRD).filter(({line}) => line.zone === 'Кабинет');
  // The 36 m² that were there when the study got its price do not come back. The 10 m² recorded
  // afterwards do, marked as agreed.
  expect(left.map(({line, isAgreed}) => [line.qty_billed, isAgreed])).toEqual([[10, true]]);
});

it('a price for a whole room that had waited ends its waiting, and that of no other one', () => {
  const {db, site, bill, plastered} = openWaitingRooms();
  plastered(10, 'Ванная');
  const waiting = startLines(db, site, SECOND).map(line => markAdjusted({...line, qty_billed: 0}));
  const lines = [...waiting, ownLine('Кабинет под ключ')];
  const markup = {work: 0, material: 0};
  const offered = (days: Period, now: ReportLine[]) =>
    waitingRooms(leftOutBefore(db, site, days), {lines: now.map(withUid), markup})
      .map(({charges}) => charges[0]!.zone)
      .sort();
  // The draft already holds a price for the study, so of the rooms left by the first bill the
  // bedroom remains.
  expect(offered(SECOND, lines)).toEqual(['Спальня']);
  bill(SECOND, lines);
  // Once SECOND is sent, the bathroom that it left out waits as well. The bedroom is listed once,
  // though both its plaster and its paint were left out.
  expect(offered(THIRD, [])).toEqual(['Ванная', 'Спальня']);
});

it('a room that had waited is charged with the markup of the bill that it comes to', () => {
  const {db, deps, site, bill, left} = openWaitingRooms();
  const markUp = (percent: number) => setObjectMarkup(db, site, 'work', percent, deps);
  const rooms = left(SECOND);
  const second = bill(SECOND, rooms);
  // Taking the bill back makes it a draft again, so its lines are computed with the markup that is
  // set next.
  withdrawReport(db, second, deps);
  markUp(10);
  const earlier = startLines(db, site, SECOND).filter(({qty_fact}) => qty_fact === 0);
  // With 10 percent the price goes from 600 to 660, while the other fields of the waiting lines
  // stay as they were.
  expect(earlier).toMatchObject(rooms.map(line => ({...line, price_billed: 660_00})));
  sendReport(db, second, {period: SECOND, lines: earlier, format: 'pdf'}, deps);
  markUp(0);
  const anew = linesAnew(db, liveReport(db, second));
  // The object's markup is zero again by now, but the sent bill keeps the ratio that it went out
  // with: 660 / 600 = 1.1.
  expect(new Set(anew.map(line => line.price_billed / line.price_fact))).toEqual(new Set([1.1]));
});

it('a bill that charges a room which had waited shows it with the work of its own days', () => {
  const {db, site, left, withRooms} = openWaitingRooms();
  const model = getReportModel(db, site, SECOND, '', null, {zones: true});
  // The bedroom's subtotal joins its paint of SECOND with its plaster of FIRST, 13 300 + 22 800 =
  // 36 100. The study has 36 × 600 = 21 600.
  const zones = reportZones(applyReportLines(model, withRooms()).rows)!;
  expect(zones.map(({title, subtotal}) => [title, subtotal])).toEqual([
    ['Спальня', 36_100_00],
    ['Кабинет', 21_600_00],
  ]);
  // Where the bill's own lines have no zones, the report is not grouped by room. The earlier rooms
  // then have to carry the room in the name of the row.
  const whole = factLines(workRows(db, site, SECOND, {zones: false}));
  const {rows} = applyReportLines(model, [...whole, ...left(SECOND)]);
  expect(reportZones(rows)).toBeNull();
  expect(rows.map(({name}) => name).sort()).toEqual([
    'Кабинет · Штукатурка',
    'Покраска',
    'Спальня · Штукатурка',
  ]);
});

// The number is what the second bill comes to after the change, starting from 57 700. With the
// bedroom at 30 m² it is 13 300 + 18 000 + 21 600 = 52 900, and at a price of 650 it is 13 300 +
// 24 700 + 21 600 = 59 600. The last column stays empty because nothing may be offered a second
// time.
it.each<[string, (rooms: Rooms) => void, now: number, [string, number][]]>([
  ['nothing', () => {}, 57_700_00, []],
  ['a lower measure', ({correct}) => correct('Спальня', {qty: 30}), 52_900_00, []],
  ['a room of another customer', ({remove}) => remove('Кабинет'), 36_100_00, []],
  ['a higher measure', ({correct}) => correct('Спальня', {qty: 40}), 58_900_00, []],
  ['a higher price', ({correct}) => correct('Спальня', {price: 650_00}), 59_600_00, []],
  [
    'another name of the room, and the first bill sent anew',
    ({correct, sendFirst}) => {
      correct('Кабинет', {note: 'Детская'});
      sendFirst();
    },
    57_700_00,
    [],
  ],
  [
    'the first bill, which charges a room after all',
    ({db, site, sendFirst}) =>
      sendFirst(
        startLines(db, site, FIRST).map(line =>
          line.zone === 'Спальня' ? {...line, qty_billed: 38} : line,
        ),
      ),
    34_900_00,
    [],
  ],
  ['another name of the room', ({correct}) => correct('Кабинет', {note: 'Детская'}), 57_700_00, []],
])('a room that was billed later is followed, and charged once: %s', (_, change, now, offered) => {
  const rooms = openWaitingRooms();
  const {db, site, bill, withRooms} = rooms;
  const second = bill(SECOND, withRooms());
  expect(rooms.offered(THIRD)).toEqual([]);
  expect(['Зал', 'Спальня'].map(rooms.billedOn)).toEqual([FIRST.from, SECOND.from]);
  change(rooms);
  const changed = changedReports(db, site);
  // This also holds for an empty list, which is what a change without effect on the sum gives. The
  // next check then falls back to the total that was sent.
  expect(changed.every(({id}) => id === second)).toBe(true);
  expect(changed[0]?.now ?? 57_700_00).toBe(now);
  expect(rooms.offered(THIRD)).toEqual(offered);
  expect(neverBilled(db, site, THIRD.to)).toMatchObject({perhaps: 0, takenOut: []});
});

// Revenue joins both bills: 18 000 for the hall and 57 700 for the second one. Without the study
// it is 54 100, and an own line of 20 000 beside the removed study makes it 74 100.
it.each<[string, (rooms: Rooms) => void, revenue: number, beside?: ReportLine]>([
  ['as it was', () => {}, 75_700_00],
  ['measured lower', ({correct}) => correct('Спальня', {qty: 30}), 70_900_00],
  ['of another customer', ({remove}) => remove('Кабинет'), 54_100_00],
  ['beside an own line', ({remove}) => remove('Кабинет'), 74_100_00, ownLine('Кабинет, откосы')],
])('a room that was billed later is revenue while it is recorded: %s', (...row) => {
  const [, change, revenue, beside] = row;
  const rooms = openWaitingRooms();
  rooms.bill(SECOND, [...rooms.withRooms(), ...(beside ? [beside] : [])]);
  change(rooms);
  expect(getObjectFinance(rooms.db, rooms.site).billed).toBe(revenue);
});

it('a higher price is asked about where a room waits, and apart from that where it was billed', () => {
  const {bill, withRooms, atOldPrice} = openWaitingRooms();
  // Before the second bill 38 + 36 = 74 m² wait and 30 are billed. Afterwards nothing waits and
  // the billed part is 104.
  expect(atOldPrice()).toEqual([74, 30]);
  bill(SECOND, withRooms());
  expect(atOldPrice()).toEqual([undefined, 104]);
});

it('a room that was billed later is billed by the name that it has today', () => {
  const {db, bill, withRooms, correct} = openWaitingRooms();
  // The study is renamed after the sending, so the new name can come from the record alone and not
  // from the line that was sent.
  const second = bill(SECOND, withRooms());
  correct('Кабинет', {note: 'Детская'});
  const zones = linesAnew(db, liveReport(db, second)).map(({zone}) => zone);
  expect(zones).toEqual(['Спальня', 'Спальня', 'Детская']);
});

it('a room that was billed stands for as much where the earlier bill names none any more', () => {
  const [bedroom] = openWaitingRooms().left(SECOND);
  // One line for both rooms without a zone, 38 + 36 = 74. Taking the bedroom's 38 from it has to
  // leave 36.
  const ofBoth = {...bedroom!, zone: undefined, qty_billed: 74};
  expect(chargedOf([ofBoth], [bedroom!]).rest).toEqual([36]);
});

it('a line without a room charges nothing of one that was charged at a lower measure', () => {
  const [bedroom] = openWaitingRooms().left(SECOND);
  const measured = {...bedroom!, qty_billed: 30};
  const nowhere = {...bedroom!, zone: undefined, qty_billed: 5};
  // The bedroom has 38 m² and its own line charges 30 of them. The 5 m² without a room must not be
  // counted towards the missing 8.
  expect([...chargedOf([bedroom!], [measured, nowhere]).by.keys()]).toEqual([measured]);
});

it.each<[string, study: number, (rooms: Rooms) => void, now: number]>([
  ['a lower measure', 36, ({correct}) => correct('Спальня', {qty: 20}), 25_300_00],
  ['that of a room as large', 38, ({correct}) => correct('Спальня', {qty: 20}), 25_300_00],
  ['a room of another customer', 36, ({remove}) => remove('Спальня'), 13_300_00],
  ["another customer's, as large", 38, ({remove}) => remove('Спальня'), 13_300_00],
])('a room that was billed stands for no other that waits: %s', (_, study, change, now) => {
  const rooms = openWaitingRooms(study);
  const {db, deps, site, bill, left} = rooms;
  const bedroom = left(SECOND).filter(({zone}) => zone === 'Спальня');
  // The study is kept out of the second bill on purpose: it goes on waiting while the bedroom's
  // record shrinks or goes away.
  const second = bill(SECOND, [...startLines(db, site, SECOND), ...bedroom]);
  change(rooms);
  // With the bedroom at 20 m² the bill comes to 13 300 + 12 000 = 25 300. Without the bedroom the
  // paint alone remains, 13 300.
  expect(changedReports(db, site)).toMatchObject([{id: second, now}]);
  const anew = linesAnew(db, liveReport(db, second));
  sendReport(db, second, {period: SECOND, lines: anew, format: 'pdf'}, deps);
  // After the corrected bill has gone out, the study is still offered whole, also where its 38 m²
  // equal what the bedroom had.
  expect(rooms.offered(THIRD)).toEqual([['Кабинет', study]]);
});

it('a bill keeps the rooms of an earlier one whose lines have yet to arrive', () => {
  const {db, site, bill, first, withRooms} = openWaitingRooms();
  bill(SECOND, withRooms());
  // The report row stays and its lines go, as when the lines of another device's bill come later
  // than the bill. The second bill must not count as changed meanwhile.
  db.delete(reportLines).where(eq(reportLines.report_id, first)).run();
  expect(changedReports(db, site)).toEqual([]);
});

it('a bill keeps the rooms of an earlier one that was taken back until that goes out again', () => {
  const {db, deps, site, bill, first, withRooms, sendFirst} = openWaitingRooms();
  const second = bill(SECOND, withRooms());
  const now = () => billedAnew(db, liveReport(db, second));
  withdrawReport(db, first, deps);
  // While the first bill is withdrawn it claims nothing, so the second keeps both rooms. Once it
  // is sent with everything charged, the second falls to its paint, 13 300.
  expect(now()).toBe(57_700_00);
  const all = startLines(db, site, FIRST).map(line => ({...line, qty_billed: line.qty_fact}));
  sendFirst(all);
  expect(now()).toBe(13_300_00);
});

it('a room that two bills charge in part stays so once the first is taken back', () => {
  const {db, deps, site, bill, first, left, sendFirst} = openWaitingRooms();
  // The first bill takes 28 of the bedroom's 38 m², so 10 are left for the second. Withdrawing the
  // first must not move either share.
  const inPart = startLines(db, site, FIRST).map(line =>
    line.zone === 'Спальня' ? markAdjusted({...line, qty_billed: 28}) : line,
  );
  sendFirst(inPart);
  const second = bill(SECOND, left(SECOND));
  withdrawReport(db, first, deps);
  expect(linesAnew(db, liveReport(db, second)).map(line => line.qty_billed)).toContain(10);
  const bedroom = startLines(db, site, FIRST).find(({zone}) => zone === 'Спальня');
  expect(bedroom?.qty_billed).toBe(28);
});

it('a bill of forgotten days begins with all of them, whatever was charged of another', () => {
  const {db, site, bill, left, plastered} = openWaitingRooms();
  plastered(10, 'Спальня');
  bill(THIRD, left(THIRD));
  // The bill of later days has charged the bedroom's earlier plaster. SECOND still begins with its
  // own 38 m² of paint and 10 m² of plaster.
  expect(startLines(db, site, SECOND).map(line => line.qty_billed)).toEqual([38, 10]);
});

it('more than was left out, as typed, comes down to a lower measure at once', () => {
  const {db, site, bill, withRooms, correct} = openWaitingRooms();
  const typed = withRooms().map(line =>
    line.qty_fact === 0 && line.zone === 'Спальня' ? markAdjusted({...line, qty_billed: 44}) : line,
  );
  const second = bill(SECOND, typed);
  const now = () => linesAnew(db, liveReport(db, second));
  const measured = () => now().find(({qty_fact, zone}) => qty_fact === 0 && zone === 'Спальня');
  // The 44 typed for a room of 38 m² stands as long as the record is unchanged. A corrected
  // measure of 20 then replaces it in full.
  expect(measured()?.qty_billed).toBe(44);
  correct('Спальня', {qty: 20});
  expect(measured()?.qty_billed).toBe(20);
  expect(changedReports(db, site)).toMatchObject([{id: second}]);
});

it('a room that its first bill charges after all is in no other, whatever was typed there', () => {
  const {db, site, bill, withRooms, sendFirst} = openWaitingRooms();
  const inPart = withRooms().map(line =>
    line.qty_fact === 0 && line.zone === 'Спальня' ? markAdjusted({...line, qty_billed: 20}) : line,
  );
  const second = bill(SECOND, inPart);
  sendFirst(startLines(db, site, FIRST).map(line => ({...line, qty_billed: line.qty_fact})));
  // The first bill now charges the whole bedroom, so the 20 m² typed in the second fall away with
  // the study, and the paint's 13 300 is left.
  expect(changedReports(db, site)).toMatchObject([{id: second, now: 13_300_00}]);
});

it('a price that was agreed for a part of a room holds for its rest', () => {
  const {bill, withRooms, left} = openWaitingRooms();
  const agreed = withRooms().map(line =>
    line.qty_fact === 0 && line.zone === 'Спальня'
      ? overrideLinePrice(markAdjusted({...line, qty_billed: 20}), 500_00)
      : line,
  );
  bill(SECOND, agreed);
  // Of 38 m² the bill took 20 at a price of 500, so the 18 that remain are offered at that price,
  // still marked as set by hand.
  const rest = {qty_billed: 18, price_billed: 500_00, price_overridden: true};
  expect(left(THIRD)).toMatchObject([rest]);
});

it('the rest of a room that was billed in two parts is no rounding once it has become small', () => {
  const {db, site, bill, sendFirst, correct, left, offered} = openWaitingRooms();
  const inPart = startLines(db, site, FIRST).map(line =>
    line.zone === 'Спальня' ? markAdjusted({...line, qty_billed: 28}) : line,
  );
  sendFirst(inPart);
  const second = bill(SECOND, [...startLines(db, site, SECOND), ...left(SECOND)]);
  correct('Спальня', {qty: 31});
  const earlier = linesAnew(db, liveReport(db, second)).filter(({qty_fact}) => qty_fact === 0);
  // The first bill holds 28 of the 31 m² now measured, which leaves 3 for the second. So small a
  // rest stays a line beside the study's 36.
  expect(earlier.map(({qty_billed}) => qty_billed)).toEqual([3, 36]);
  expect(offered(THIRD)).toEqual([]);
});

it('a room that an older bill charges by a line of its own is in that bill', () => {
  const {bill, billedOn} = openWaitingRooms();
  // The line is typed by hand and has no zone. The room and the work in its name, with the 38 m²
  // at 600, are what tie it to the bedroom's record.
  bill(SECOND, [extraLine('Спальня · Штукатурка', 'м²', 38, 600_00)]);
  expect(['Спальня', 'Кабинет'].map(billedOn)).toEqual([SECOND.from, null]);
});

it('a charge beside rooms of earlier days is no price for work that has yet to be recorded', () => {
  const {left} = openWaitingRooms();
  const advance = extraLine('По договору', 'усл', 1, 3_000_00);
  const paint = left(SECOND).map(line => ({...line, kind: 'material' as const}));
  // The four lists are no earlier rooms, earlier work, the same rooms as material, and a price for
  // a room. The advance of 3 000 counts as money without records in the first of them alone.
  const charged = [[], left(SECOND), paint, [ownLine('Спальня под ключ')]].map(earlier =>
    chargedWithoutRecords([...earlier, advance]),
  );
  expect(charged).toEqual([3_000_00, 0, 0, 0]);
});

it('a room that has another name today waits, and is billed, as it did before', () => {
  const {bill, billedOn, withRooms, correct} = openWaitingRooms();
  correct('Кабинет', {note: 'Детская'});
  expect(billedOn('Кабинет')).toBeNull();
  bill(SECOND, withRooms());
  correct('Кабинет', {note: 'Гостиная'});
  expect(billedOn('Кабинет')).toBe(SECOND.from);
});

it('a room is billed where the line of later work in it charges its measure, too', () => {
  const {db, site, bill, billedOn, plastered, offered} = openWaitingRooms();
  plastered(10, 'Спальня');
  // The typed 48 is the 10 m² of these days plus the 38 that waited, so the one line charges both.
  const typed = startLines(db, site, SECOND).map(line =>
    line.name === 'Штукатурка' ? markAdjusted({...line, qty_billed: 48}) : line,
  );
  bill(SECOND, typed);
  expect(offered(THIRD)).toEqual([['Кабинет', 36]]);
  expect(['Спальня', 'Кабинет'].map(billedOn)).toEqual([SECOND.from, null]);
});

it('an earlier room stays in the bill when later work there turns out to be of another room', () => {
  const {db, deps, bill, withRooms, plastered, offered} = openWaitingRooms();
  const later = plastered(10, 'Спальня');
  const second = bill(SECOND, withRooms());
  deps.at('2026-04-16T10:00:00.000Z');
  const {items, output} = getOutputForEdit(db, later)!;
  updateOutput(db, later, {...output, items, writeoffs: [], note: 'Коридор'}, deps);
  // The bill went out at 57 700 + 10 × 600 = 63 700. Moving the later 10 m² to the corridor
  // changes neither that sum nor the bedroom's earlier 38.
  expect(billedAnew(db, liveReport(db, second))).toBe(63_700_00);
  expect(offered(THIRD)).toEqual([]);
});

it.each([38, 39])('a room that was done at two prices is charged at both: %s', measure => {
  const [room] = openWaitingRooms().left(SECOND);
  const dearer = {...room!, price_fact: 700_00, price_billed: 700_00};
  const {by} = chargedOf([room!, {...dearer, qty_billed: measure}], [room!, dearer]);
  // Two lines differ in price alone. Each has to be matched with its own, also where both have the
  // same 38 m².
  expect([...by.values()]).toEqual([room!.qty_billed, measure]);
});

// The bedroom grows from 38 to 60 m². A typed price applies to the growth, 60 × 650 = 39 000 and
// 73 900 in total. A typed quantity of 40 stays, so the other 20 m² are offered to the next bill.
it.each<[string, (line: ReportLine) => ReportLine, now: number, [string, number][]]>([
  ['price', line => overrideLinePrice(line, 650_00), 73_900_00, []],
  ['quantity', line => markAdjusted({...line, qty_billed: 40}), 58_900_00, [['Спальня', 20]]],
])(
  'a room that was charged at a typed %s is charged for what it has grown',
  (_, type, now, offered) => {
    const {db, bill, withRooms, correct, ...rooms} = openWaitingRooms();
    const isBedroom = ({zone, qty_fact}: ReportLine) => zone === 'Спальня' && qty_fact === 0;
    const second = bill(
      SECOND,
      withRooms().map(line => (isBedroom(line) ? type(line) : line)),
    );
    correct('Спальня', {qty: 60});
    expect(billedAnew(db, liveReport(db, second))).toBe(now);
    expect(rooms.offered(THIRD)).toEqual(offered);
  },
);

it.each<[string, (rooms: Rooms) => void, [string, number][]]>([
  ['a bill of later days has it', ({bill, left}) => bill(THIRD, left(THIRD)), []],
  [
    'two devices have billed the same days',
    ({db, bill, hall}) => {
      const other = bill(THIRD, hall());
      // Moving the other bill to the days of the first makes two bills of one period, both without
      // the bedroom and the study. The rooms must still be offered once.
      const ofFirst = {period_from: FIRST.from, period_to: FIRST.to};
      db.update(reports).set(ofFirst).where(eq(reports.id, other)).run();
    },
    [['Кабинет', 36], ['Спальня', 38]], // prettier-ignore
  ],
])('a room is offered to one bill, once, where %s', (_, change, offered) => {
  const rooms = openWaitingRooms();
  change(rooms);
  expect(rooms.offered(SECOND)).toEqual(offered);
});

it('a room that turns out to be of the days of the bill that charges it is charged once', () => {
  const {db, site, bill, withRooms, correct} = openWaitingRooms();
  const isPaint = ({name}: ReportLine) => name === 'Покраска';
  const typed = withRooms().map(line =>
    isPaint(line) ? markAdjusted({...line, qty_billed: 30}) : line,
  );
  const second = bill(SECOND, typed);
  correct('Спальня', {day: SECOND.from, qty: 20});
  // The sent sum is 30 × 350 + 22 800 + 21 600 = 54 900. The bedroom's plaster now belongs to the
  // bill's own days at 20 m², so it counts once as 12 000, and the sum is 44 100.
  expect(changedReports(db, site)).toMatchObject([
    {id: second, inReport: 54_900_00, now: 44_100_00},
  ]);
});

it("a price for one room covers no work in the others, also in another device's bill", () => {
  const {db, deps, site, hall, sendFirst, painted} = openWaitingRooms();
  const out = hall().map(line => markAdjusted({...line, qty_billed: 0}));
  sendFirst([...out, ownLine('Зал целиком')]);
  // Clears the zone on the stored lines, as a bill from another device may have it. The room then
  // has to be found by the name of the line.
  db.update(reportLines).set({zone: null}).run();
  const {billed} = getObjectFinance(db, site);
  deps.at('2026-04-16T10:00:00.000Z');
  const late = painted(10, 'Спальня');
  const {items} = getOutputForEdit(db, late)!;
  const ofFirst = {object_id: site, work_date: FIRST.from, note: 'Спальня', writeoffs: [], items};
  updateOutput(db, late, ofFirst, deps);
  // The price for the hall must not swallow the bedroom's late paint, so revenue grows by 10 × 350
  // = 3 500.
  expect(getObjectFinance(db, site).billed).toBe(billed + 3_500_00);
});

it.each<[priced: string[], late: string, asked: number[]]>([
  [['Спальня'], 'Спальня', []],
  [['Детская'], 'Детская', []],
  [['Зал', 'Спальня', 'Кабинет'], 'Детская', [4_000_00]],
])('prices for %j cover late work of another kind there alone: %s', (rooms, note, asked) => {
  const {db, deps, site, priced, sendFirst, hall, work, offered} = openWaitingRooms();
  const lines = hall().map(line =>
    rooms.includes(line.zone!) ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  // The room is given directly, because the helper for own lines knows the three first rooms and
  // would not find 'Детская'.
  sendFirst([...lines, ...rooms.map(room => inRoom(extraLine(room, 'усл', 1, 20_000_00), room))]);
  const before = [offered(SECOND), getObjectFinance(db, site).unbilled] as const;
  deps.at('2026-04-16T10:00:00.000Z');
  work(priced('Грунтовка', 100_00, 'м²'), 40, FIRST.from, {note});
  // The primer is 40 × 100 = 4 000. It is asked for where no price names its room, and a room with
  // a price of its own has it included.
  expect(changedReports(db, site).map(({now, inReport}) => now - inReport)).toEqual(asked);
  const unbilled = before[1] + (asked[0] ?? 0);
  expect([offered(SECOND), getObjectFinance(db, site).unbilled]).toEqual([before[0], unbilled]);
  expect(agreedSumNote(db, site, FIRST.from, note) === null).toBe(asked.length > 0);
});
