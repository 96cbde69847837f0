/*
 * Runs the count of what a customer was never billed against a fresh set of books for each test,
 * from recorded work and writeoffs through drafts and sent reports to late corrections. The tests
 * follow one path: record, create a report, send lines drawn by `startLines`, move the clock,
 * record more, and ask again. Steps within a test share one database, so their order matters and a
 * later sum rests on what was sent before it. Amounts are in kopecks, with the underscore before
 * the last two digits, so 50_00 is 50 ₽.
 */
import {expect, it} from 'vitest';
import type {Period, ReportLine} from '#/domain';
import {extraLine, stillLeft} from '#/domain';
import {readReportsInForce} from '#/ledger/bills/billing';
import {setObjectMarkup} from '#/ledger/bills/markup';
import {unbilledMaterial} from '#/ledger/bills/material-lines';
import {createCashOp} from '#/ledger/money/cash';
import {objectBalances} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {createReport, getReportHead, liveReport} from '#/reports/records/records';
import {sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {leftOutBefore, startLines} from './draft-lines';
import {moreUntil, neverBilled} from './never-billed';
import {billedAnew} from './report-changes';

it('is the work and the material since the last report, and work that was taken out of one', () => {
  const {db, deps, site, material, buy, priced, work, crewObject} = openReportBooks();
  const cable = material();
  buy(cable, 100, 50_00);
  const socket = priced('Розетка', 350_00);
  const use = (qty: number, for_date: string, object_id = site) =>
    createManualWriteoff(db, {material_id: cable, qty, object_id, for_date}, deps);
  // Only the two sums that a sending should move; the full result is compared where the other
  // fields matter.
  const sums = (today: string, object = site) => {
    const never = neverBilled(db, object, today);
    return [never.work, never.material];
  };
  work(socket, 2, '2026-04-01');
  use(20, '2026-04-01');
  // Two sockets at 350 ₽ make 700 ₽ of work, and 20 m of cable at 50 ₽ make 1 000 ₽ of material.
  expect(sums('2026-04-05')).toEqual([700_00, 1_000_00]);

  // A draft bills nothing: the sums stay as they were until the report is sent.
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  expect(sums('2026-04-05')).toEqual([700_00, 1_000_00]);
  const lines = startLines(db, site, {from, to});
  sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  expect(sums('2026-04-05')).toEqual([0, 0]);
  // The new writeoff is for the day after the report ends, so its 3 × 50 ₽ wait for the next
  // report and not for a new version of this one.
  deps.at('2026-04-07T09:00:00.000Z');
  use(3, '2026-04-06');
  expect(sums('2026-04-07')).toEqual([0, 150_00]);

  // The same report goes out again with every quantity at zero. Its 700 ₽ of work then move to
  // `perhaps`, while `material` keeps only the 150 ₽ of the later day: the 20 m taken out are not
  // asked for again.
  const left = startLines(db, site, {from, to}).map(line => ({...line, qty_billed: 0}));
  sendReport(db, id, {period: {from, to}, lines: left, format: 'pdf'}, deps);
  expect(neverBilled(db, site, '2026-04-07')).toEqual({
    ...{
      work: 0,
      perhaps: 700_00,
      material: 150_00,
      due: 150_00,
      received: 0,
      versions: [],
      takenOut: [{id, from, to}],
      changes: [],
      next: {from: '2026-04-06', to: '2026-04-07'},
      ahead: null,
    },
  });

  const next = {from: '2026-04-06', to: '2026-04-07'};
  // What was left out of bills before these days and is still left once the lines in `now` are
  // charged. Work that an agreed price stands for is dropped.
  const taken = (days: Period, now: ReportLine[] = []) =>
    stillLeft(leftOutBefore(db, site, days), now)
      .filter(({isAgreed}) => !isAgreed)
      .map(({line}) => line);
  // Three ways to charge the two missing sockets later: as an extra line of the same name, unit,
  // quantity and price, as work billed with nothing done in those days, and as work billed beyond
  // what was done.
  const charge = extraLine('Розетка', 'шт', 2, 350_00);
  const done = lines.find(({kind}) => kind === 'work')!;
  // One done and three billed leaves two over, just as many as were taken out.
  const beyond = {...done, qty_fact: 1, qty_billed: 3};
  const charged = {...done, qty_fact: 0};
  // The left-out work comes back as a line with nothing done and two billed. For the report's own
  // days there is nothing, since no bill lies before them.
  expect([taken(next), taken({from, to})]).toEqual([[charged], []]);
  expect([charge, charged, beyond].map(line => taken(next, [line]))).toEqual([[], [], []]);
  // Once the extra line is really sent, the 700 ₽ are no longer in doubt, either for later days or
  // in the whole count.
  const later = createReport(db, site, () => [charge], deps, next);
  sendReport(db, later, {period: next, lines: [charge], format: 'pdf'}, deps);
  expect(taken({from: '2026-04-08', to: '2026-04-09'})).toEqual([]);
  expect(neverBilled(db, site, '2026-04-07')).toMatchObject({perhaps: 0, takenOut: []});
  // The later report must go before the last check: while it stands, its days are taken, and
  // 2026-04-06 could not be named as still ahead.
  withdrawReport(db, later, deps);

  // A lump sum of 700 ₽ beside zeroed lines counts as agreed, and full lines leave nothing out.
  // The full lines go last, because the sums below start from a bill of 1 700 ₽.
  const agreed = [...left, extraLine('Работы под ключ', 'усл', 1, 700_00)];
  for (const now of [agreed, lines]) {
    sendReport(db, id, {period: {from, to}, lines: now, format: 'pdf'}, deps);
    expect(taken(next)).toEqual([]);
  }
  // Two more metres within the billed days add 100 ₽, which only a new version can charge. With
  // today at 2026-04-05 the 150 ₽ of the next day lie ahead, yet still count: 250 ₽ of material,
  // and 1 700 + 250 = 1 950 ₽ due.
  use(2, '2026-04-02');
  expect(neverBilled(db, site, '2026-04-05')).toEqual({
    ...{
      work: 0,
      perhaps: 0,
      material: 250_00,
      due: 1_950_00,
      received: 0,
      versions: [{id, from, to}],
      takenOut: [],
      changes: [
        {
          ...{id, period: {from, to}, inReport: 1_700_00, now: 1_800_00},
          lines: 'Больше: «Кабель» на 2\u00a0м.',
        },
      ],
      next: null,
      ahead: '2026-04-06',
    },
  });

  // On a crew's object the count stops at once with zeros, though 5 m worth 250 ₽ were written off
  // there.
  const house = crewObject();
  buy(cable, 5, 50_00, house);
  use(5, '2026-04-06', house);
  expect(sums('2026-04-07', house)).toEqual([0, 0]);
});

it.each([
  ['none while work and material are worth more', 1500_00, 0, 0],
  ['what goes beyond both', 2500_00, 0, -287_20],
  ['what goes beyond both with their markup', 2600_00, 20, -87_20],
  ['what goes beyond the material of work that costs nothing', 1000_00, 0, -287_20, 0],
])(
  'leaves of an advance %s, on the object, at home and in the check',
  (_, paid, markup, left, price = 750_00) => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks();
    const [socket, cable] = [material({name: 'Розетка'}), material({name: 'Кабель'})];
    // With the markup of 10 % two sockets come to 2 × 324 × 1.1 = 712.80 ₽. The cable is the
    // customer's own and must add nothing.
    buy(socket, 10, 324_00);
    buy(cable, 10, 100_00, site, {is_customer_supplied: true});
    setObjectMarkup(db, site, 'material', 10, deps);
    setObjectMarkup(db, site, 'work', markup, deps);
    work(priced('Замена розетки', price), 2, '2026-04-01');
    const use = (material_id: string) =>
      createManualWriteoff(
        db,
        {material_id, qty: 2, object_id: site, for_date: '2026-04-01'},
        deps,
      );
    use(socket);
    use(cable);
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-01'} as const;
    createCashOp(db, {...payment, object_id: site, amount: paid}, deps);
    const {due, received} = neverBilled(db, site, '2026-04-05');
    // Only an overpayment is compared, because unbilled material is due but is no debt yet. With 1
    // 500 ₽ paid, 712.80 ₽ are still due and the debt is 0; with 2 500 ₽ paid against 1 500 +
    // 712.80, all three places must say -287.20 ₽.
    expect(Math.min(0, due - received)).toBe(left);
    expect(getObjectFinance(db, site).debt).toBe(left);
    expect(objectBalances(db).get(site)?.debt).toBe(left);
  },
);

it.each([
  ['the work became cheaper and took more material', 500_00, 30, 2_500_00, 2_500_00],
  ['the work became dearer and took less material', 900_00, 4, 2_000_00, 2_000_00],
  ['both became more', 900_00, 14, 2_500_00, 2_500_00],
  ['it comes to less: the old version holds until then', 500_00, 14, 1_900_00, 1_700_00],
])('is due as the new version will say when %s', (_, price, cable, due, anew) => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks();
  const material_id = material();
  buy(material_id, 100, 50_00);
  const socket = priced('Розетка', 700_00);
  // The cable is written off with the work, so one correction below can change the price of the
  // work and the metres together.
  const output = work(socket, 2, '2026-04-01', {writeoffs: [{material_id, qty: 10}]});
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  const send = () => {
    const lines = startLines(db, site, {from, to});
    sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  };
  const dueNow = () => neverBilled(db, site, '2026-04-05').due;
  send();
  // The first version bills 2 × 700 ₽ of work and 10 × 50 ₽ of cable.
  expect(dueNow()).toBe(1_900_00);

  deps.at('2026-04-05T12:00:00.000Z');
  const items = [{object_work_id: socket, qty: 2, price}];
  const writeoffs = [{material_id, qty: cable}];
  updateOutput(db, output, {object_id: site, work_date: '2026-04-01', items, writeoffs}, deps);
  // A fall in one kind is set off against a rise in the other. At 500 ₽ and 30 m the work loses
  // 400 ₽ and the cable gains 1 000 ₽, so 1 900 becomes 2 500 ₽. At 14 m the cable gains just 200
  // ₽, which the fall swallows, and 1 900 ₽ stay due until the version of 1 700 ₽ is sent.
  expect(dueNow()).toBe(due);
  send();
  expect(dueNow()).toBe(anew);
});

/** A bill for a room of 35 m² and a hall of 20 m² at 450 ₽, sent with these changes. */
function openRooms(change: (lines: ReportLine[]) => ReportLine[]) {
  const {db, deps, site, priced, work} = openReportBooks();
  const laminate = priced('Ламинат', 450_00, 'м²');
  const room = work(laminate, 35, '2026-04-01', {note: 'Гостиная'});
  work(laminate, 20, '2026-04-01', {note: 'Зал'});
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  const send = (lines: ReportLine[]) =>
    sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  // The clock moves only after the sending, so whatever a test records next comes later than the
  // bill.
  send(change(startLines(db, site, {from, to})));
  deps.at('2026-04-05T12:00:00.000Z');
  return {
    ...{db, deps, site, priced, work},
    // Another day within the billed period but the same note, so the work joins the room that is
    // already in the report.
    doMore: (qty: number) => work(laminate, qty, '2026-04-02', {note: 'Гостиная'}),
    correctRoom: (qty: number) => {
      const items = [{object_work_id: laminate, qty, price: 450_00}];
      const corrected = {object_id: site, work_date: '2026-04-01', note: 'Гостиная', items};
      updateOutput(db, room, {...corrected, writeoffs: []}, deps);
    },
    sendAnew: () => send(startLines(db, site, {from, to})),
    /** What is lacking in bills, and what was taken out of them. */
    unbilled: () => {
      const {work, perhaps} = neverBilled(db, site, '2026-04-05');
      return [work, perhaps];
    },
  };
}

/**
 * Sets the billed quantity of one room by hand and marks the line as adjusted; the hall stays
 * billed in full.
 */
const billRoom = (qty_billed: number) => (lines: ReportLine[]) =>
  lines.map(line => (line.zone === 'Гостиная' ? {...line, qty_billed, is_adjusted: true} : line));

it('names a room that was left for later with all that is done in it', () => {
  const {doMore, sendAnew, unbilled} = openRooms(billRoom(0));
  expect(unbilled()).toEqual([0, 15_750_00]);
  // The 5 m² join the 35 m² that were left out: 40 × 450 ₽ = 18 000 ₽ in doubt and no work that is
  // plainly unbilled. A new version keeps the room out as well.
  doMore(5);
  expect(unbilled()).toEqual([0, 18_000_00]);
  sendAnew();
  expect(unbilled()).toEqual([0, 18_000_00]);
});

it.each([
  ['Зал', 0, 19_000_00],
  ['Гостиная', 500_00, 9_000_00],
])('finds late work beside that which waits at two prices: %s', (late, billedAt, perhaps) => {
  const {db, deps, site, priced, work} = openReportBooks();
  const laminate = priced('Ламинат', 450_00, 'м²');
  for (const [note, price] of [
    ['Зал', 450_00],
    ['Гостиная', 450_00],
    ['Гостиная', 500_00],
  ] as const) {
    const items = [{object_work_id: laminate, qty: 20, price}];
    work(laminate, 20, '2026-04-01', {note, items});
  }
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  // The hall is always billed, and of the other room only the line at the price `billedAt`. No
  // line costs 0, so that case leaves out both: 20 × 450 + 20 × 500 = 19 000 ₽.
  const lines = startLines(db, site, {from, to}).map(line =>
    line.zone === 'Зал' || line.price_fact === billedAt ? line : {...line, qty_billed: 0},
  );
  sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  // Taken before the late work, so the last check sees just what that work adds to a new version.
  const billed = billedAnew(db, liveReport(db, id));
  deps.at('2026-04-05T12:00:00.000Z');
  // The 4 m² at 450 ₽ must show up as 1 800 ₽ of unbilled work and leave the sum in doubt as it
  // was, though a line of the same work waits beside them.
  work(laminate, 4, '2026-04-01', {note: late});
  expect(neverBilled(db, site, '2026-04-05')).toMatchObject({work: 1_800_00, perhaps});
  expect(billedAnew(db, liveReport(db, id)) - billed).toBe(1_800_00);
});

it('finds days before the first report for which work was entered later', () => {
  const {db, site, priced, work} = openRooms(lines => lines);
  work(priced('Розетка', 350_00), 2, '2026-03-28');
  // The days found run from the late work to the eve of the first report. No sent report has them,
  // so there is no version to renew.
  const {next, versions} = neverBilled(db, site, '2026-04-05');
  expect([next, versions]).toEqual([{from: '2026-03-28', to: '2026-03-31'}, []]);
});

it('finds material that was entered later for days before the first report, and bills it with a new one', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks();
  const cable = material();
  buy(cable, 100, 50_00);
  // Without days the report picks its own period; with them it covers just the days that were
  // skipped.
  const bill = (days?: Period) => {
    const id = createReport(db, site, period => startLines(db, site, period), deps, days);
    const {period_from: from, period_to: to} = getReportHead(db, id)!;
    const lines = startLines(db, site, {from, to});
    sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  };
  // The material is counted in two separate ways, which have to agree at every step.
  const named = () => {
    const {material, due, next} = neverBilled(db, site, '2026-04-05');
    return [material, unbilledMaterial(db, site, readReportsInForce(db, [site])), due, next];
  };
  work(priced('Розетка', 350_00), 2, '2026-04-01');
  bill();
  expect(named()).toEqual([0, 0, 700_00, null]);
  const late = {material_id: cable, qty: 4, object_id: site, for_date: '2026-03-30'};
  createManualWriteoff(db, late, deps);
  const skipped = {from: '2026-03-30', to: '2026-03-31'};
  expect(named()).toEqual([200_00, 200_00, 900_00, skipped]);
  // Billing the skipped days moves the 4 × 50 ₽ from unbilled to sent, so 900 ₽ stay due and no
  // days are left to bill.
  bill(skipped);
  expect(named()).toEqual([0, 0, 900_00, null]);
});

it('lets an older draft go on to today only where no later report has been sent', () => {
  const {db, deps, site, priced, work} = openReportBooks('2026-04-12T09:00:00.000Z');
  const socket = priced('Розетка', 350_00);
  work(socket, 2, '2026-04-01');
  // Months count from zero here, so 3 is April. The draft ends on 2026-04-03, and the hour decides
  // whether the 12th can already be its last day.
  const more = (hour = 18) => moreUntil(db, site, '2026-04-03', new Date(2026, 3, 12, hour));
  expect(more()).toBeNull();
  work(socket, 2, '2026-04-08');
  // In the morning the day has only begun.
  expect([more(), more(9)]).toEqual(['2026-04-12', '2026-04-11']);
  // The sent report ends after the draft does, and that alone rules out going on, even though
  // 2026-04-04 and 2026-04-05 are still in no report.
  const days = {from: '2026-04-06', to: '2026-04-10'};
  const lines = startLines(db, site, days);
  const id = createReport(db, site, () => lines, deps, days);
  sendReport(db, id, {period: days, lines, format: 'pdf'}, deps);
  expect(more()).toBeNull();
});
