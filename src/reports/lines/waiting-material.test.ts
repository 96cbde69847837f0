/*
 * Runs the offers that take material out of a bill, with the ledger and the reports behind them
 * working on books opened anew for each case. The usual path books purchases and work by room,
 * builds the lines of a period, sets some to zero, passes them through an offer and sends the
 * result. What the next period is offered then shows whether the material waited with its work or
 * went into a price. Order matters throughout: use is read from records already entered, later
 * periods see what was sent before them, and corrections come after the clock has moved on.
 */
import {describe, expect, it, test} from 'vitest';
import type {Period, ReportLine} from '#/domain';
import {extraLine, inRoom, markAdjusted, reportTotals, summedQty} from '#/domain';
import {workTypes} from '#/ledger/output/norm-material';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {upsertNorm} from '#/ledger/prices/norms';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {followRoomPrices} from '#/reports/editor/line-changes';
import {createReport, liveReport} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {leftOutBefore, startLines} from './draft-lines';
import {leftOutWarning, withUid} from './edited-lines';
import {neverBilled} from './never-billed';
import {changedReports, linesAnew} from './report-changes';
import {takeAsInPrice, takenForPrices} from './not-owed';
import {besidePrices, billsOfRooms} from './room-prices';
import {materialInPrices, usedMaterial, waitingMaterial} from './waiting-material';

/**
 * Three periods that follow each other without a gap. The books are opened on 16 April, after the
 * last of them, so all their days are in the past when the bills are made.
 */
const FIRST = {from: '2026-04-01', to: '2026-04-05'};
const SECOND = {from: '2026-04-06', to: '2026-04-10'};
const THIRD = {from: '2026-04-11', to: '2026-04-15'};

/**
 * A line without a zone counts as the empty room, so it matches none of the names given here and
 * stays in the bill.
 */
const isIn =
  (...rooms: string[]) =>
  ({zone = ''}: ReportLine) =>
    rooms.includes(zone);

/**
 * Nothing was recorded in the period (`qty_fact` is 0), yet 15 m² are billed. That makes it billed
 * work without any material of these days, which is enough for the offer to be made although all
 * recorded work is out.
 */
const EARLIER: ReportLine = {
  ...{kind: 'work', source_id: 'lining', name: 'Обшивка', zone: 'Архив', unit: 'м²'},
  ...{qty_fact: 0, price_fact: 600_00, qty_billed: 15, price_billed: 600_00, is_adjusted: false},
};
/**
 * One price of 20,000 ₽ for the whole bedroom; amounts are written in kopecks, with the last two
 * digits set apart.
 */
const PRICE_OF_ROOM = inRoom(extraLine('Спальня под ключ', 'усл', 1, 20_000_00), 'Спальня');

// Both number columns list paint before primer. The rooms below use 27 + 12 + 3 = 42 litres of
// paint and 5 + 0 + 1 = 6 of primer, so without the bedroom 30 and 6 stay billed and 12 of paint
// go to the next bill. For the smallest room, 3 of 42 litres are too little to take out, while its
// 1 of 6 of primer is not.
test.each<
  [string, (line: ReportLine) => boolean, billed: number[], next: number[], charged?: ReportLine]
>([
  ['a room', isIn('Спальня'), [30, 6], [12]],
  ['two rooms', isIn('Спальня', 'Зал'), [3, 1], [39, 5]],
  ['the smallest, by less than a tenth of the paint', isIn('Чулан'), [42, 5], [1]],
  ['one work of a room', ({name}) => name === 'Покраска', [42, 6], []],
  ['one that took it by its norm', ({name}) => name === 'Грунтовка', [42, 0], [6]],
  ['all work', ({kind}) => kind === 'work', [42, 6], []],
  ['all work but a room of earlier days', ({kind}) => kind === 'work', [0, 0], [42, 6], EARLIER],
  [
    'all but a room with a price of its own',
    ({kind}) => kind === 'work',
    [12, 0],
    [30, 6],
    PRICE_OF_ROOM,
  ],
  ['nothing', () => false, [42, 6], []],
])('material waits with the work that is left out: %s', (_, isOut, billed, next, charged) => {
  const {db, deps, site, priced, work, material, buy} = openReportBooks('2026-04-16T09:00:00.000Z');
  const [paint, primer] = ['Краска', 'Грунт'].map(name => material({name, unit: 'л'}));
  buy(paint!, 100, 500_00);
  buy(primer!, 100, 100_00);
  const [painting, priming] = ['Покраска', 'Грунтовка'].map(name => priced(name, 350_00, 'м²'));
  // The norm ties primer to priming alone. Paint has no norm, so both works of its record count as
  // its takers: leaving out painting keeps all 42 litres billed, as priming still is, whereas
  // leaving out priming takes out all 6 litres of primer.
  const work_type_id = workTypes(db, [{object_work_id: priming!, qty: 1}]).get(priming!)!;
  upsertNorm(db, {work_type_id, material_id: primer!, qty_per_unit: 0.25}, deps);
  // Both works and both materials go into a single record, so that only the norm can tell which
  // work took what.
  const room = (note: string, litres: number, ofPrimer: number) => {
    const items = [painting!, priming!].map(object_work_id => ({object_work_id, qty: 20}));
    const used = [
      {material_id: paint!, qty: litres},
      {material_id: primer!, qty: ofPrimer},
    ];
    // The bedroom takes no primer, and its zero is dropped here instead of being booked as a
    // write-off.
    const writeoffs = used.filter(({qty}) => qty > 0);
    work(painting!, 20, FIRST.from, {note, items, writeoffs});
  };
  room('Зал', 27, 5);
  room('Спальня', 12, 0);
  room('Чулан', 3, 1);
  const send = (period: Period, lines: readonly ReportLine[]) => {
    const id = createReport(db, site, () => [...lines], deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    return id;
  };
  const ofMaterial = (lines: readonly ReportLine[]) =>
    lines.filter(({kind}) => kind === 'material').map(line => line.qty_billed);

  // Only the billed quantity becomes zero. `qty_fact` stays, and the difference between the two is
  // what the bill has left out and a later one can offer.
  const typed = startLines(db, site, FIRST).map(line =>
    isOut(line) ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  if (charged) typed.push(charged);
  // Read once, before anything is sent, and shared by both offers, so they judge the lines by the
  // same records.
  const used = usedMaterial(db, site, FIRST);
  const waitingIn = (lines: ReportLine[]) => waitingMaterial({lines, includeMaterials: true}, used);
  const waiting = waitingIn(typed);
  // No offer is made when nothing is out, and none when all work is out with no other charge
  // beside it: then the material is billed first and the lines stay as typed.
  const first = waiting?.lines ?? typed;
  expect(ofMaterial(first)).toEqual(billed);
  // An accepted offer must not come up again. The quantities already equal what is left without
  // the waiting rooms, so a second pass finds nothing to lower.
  expect(waitingIn(first)).toBeNull();
  // What a price includes is offered by no later bill.
  const inPrice = materialInPrices({lines: first, includeMaterials: true}, used);
  const sent = inPrice?.lines ?? first;
  // One offer follows the other, and is no repetition.
  if (waiting) expect(inPrice?.text.split(':')[0]).not.toBe(waiting.text.split(':')[0]);
  // With a price for the bedroom the first offer takes out 30 litres of paint and 6 of primer for
  // the other two rooms, and the second takes the bedroom's 12. In the other cases the second
  // changes nothing.
  expect(ofMaterial(sent)).toEqual(charged === PRICE_OF_ROOM ? [0, 0] : billed);
  send(FIRST, sent);
  const left = leftOutBefore(db, site, SECOND).map(({line}) => line);
  // Left-out material may come back split by room, such as 27 and 12 litres of paint, so it is
  // added up by name before it is compared with 39.
  const litres = left.flatMap(({kind, name, qty_billed}) =>
    kind === 'material' ? [[name, qty_billed] as const] : [],
  );
  expect([...summedQty(litres).values()]).toEqual(next);
  // Billing everything that was offered has to use it up: the third period gets nothing a second
  // time.
  send(SECOND, left);
  expect(leftOutBefore(db, site, THIRD)).toEqual([]);
});

it.each([false, true])(
  'material whose receipt is entered later is charged with its room: %s',
  isBilled => {
    const {db, deps, site, priced, work, material, buy} = openReportBooks(
      '2026-04-16T09:00:00.000Z',
    );
    const board = material({name: 'ГКЛ', unit: 'м²'});
    const lining = priced('Обшивка', 600_00, 'м²');
    work(lining, 20, FIRST.from, {note: 'Коридор'});
    // The board is used before any purchase of it is in the books, so at this point it has no
    // receipt to take a cost from.
    work(lining, 10, FIRST.from, {note: 'Кухня', writeoffs: [{material_id: board, qty: 10.5}]});
    const send = (period: Period, lines: readonly ReportLine[]) => {
      const id = createReport(db, site, () => [...lines], deps, period);
      sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    };
    const left = () => leftOutBefore(db, site, SECOND).map(({line}) => line);
    const lines = startLines(db, site, FIRST).map(line =>
      line.zone === 'Кухня' ? markAdjusted({...line, qty_billed: 0}) : line,
    );
    const used = usedMaterial(db, site, FIRST);
    send(FIRST, waitingMaterial({lines, includeMaterials: true}, used)!.lines);
    if (isBilled) send(SECOND, left());
    // The receipt is entered a day later but dated within the first period, so it gives a cost to
    // a write-off that may already have been billed.
    deps.at('2026-04-17T09:00:00.000Z');
    buy(board, 20, 290_00, site, {doc_date: FIRST.from});
    const inReport = 6_000_00;
    // The kitchen's work alone is 10 × 600 = 6,000 ₽. The board adds 10.5 × 290 = 3,045 ₽, which
    // makes 9,045 ₽. A second bill that was sent reports the change; without one there is no
    // changed bill, and the new sum shows up just in what is offered.
    expect(changedReports(db, site)).toMatchObject(isBilled ? [{inReport, now: 9_045_00}] : []);
    expect(reportTotals(left()).billed).toBe(9_045_00);
  },
);

// In the hall the first bill grows to 21,200 ₽: two records of 5 m² at 350 ₽ are 3,500, paint is
// 35 × 500 = 17,500 and primer 2 × 100 = 200. The bedroom's 12 litres still wait. With a price for
// the bedroom the same late record neither changes the bill nor leaves anything to offer.
it.each<[room: string, price: ReportLine | undefined, now: number[], next: number[]]>([
  ['Спальня', PRICE_OF_ROOM, [], []],
  ['Зал', undefined, [21_200_00], [12]],
])(
  'a sent bill takes in late material, but none that the price of its room includes: %s',
  (note, price, now, next) => {
    const {db, deps, site, priced, work, material, buy} = openReportBooks(
      '2026-04-16T09:00:00.000Z',
    );
    const [paint, primer] = ['Краска', 'Грунт'].map(name => material({name, unit: 'л'}));
    buy(paint!, 100, 500_00);
    buy(primer!, 100, 100_00);
    const painting = priced('Покраска', 350_00, 'м²');
    const paintRoom = (room: string, ...used: [material: string, litres: number][]) => {
      const writeoffs = used.map(([material_id, qty]) => ({material_id, qty}));
      work(painting, 5, FIRST.from, {note: room, writeoffs});
    };
    paintRoom('Зал', [paint!, 30]);
    paintRoom('Спальня', [paint!, 12]);
    const lines = startLines(db, site, FIRST).map(line =>
      isIn('Спальня')(line) ? markAdjusted({...line, qty_billed: 0}) : line,
    );
    const bill = {lines: price ? [...lines, price] : lines, includeMaterials: true};
    const sent = materialInPrices(bill, usedMaterial(db, site, FIRST))!.lines;
    const id = createReport(db, site, () => sent, deps, FIRST);
    sendReport(db, id, {period: FIRST, lines: sent, format: 'pdf'}, deps);
    deps.at('2026-04-17T09:00:00.000Z');
    // A second record in a room that is already billed, entered after the bill was sent. Primer is
    // new to that bill, so a whole line has to appear, not just a larger quantity.
    paintRoom(note, [paint!, 5], [primer!, 2]);
    expect(changedReports(db, site).map(change => change.now)).toEqual(now);
    const left = leftOutBefore(db, site, SECOND).map(({line}) => line);
    expect(left.flatMap(line => (line.kind === 'material' ? line.qty_billed : []))).toEqual(next);
  },
);

/** Plaster that was used in a bedroom, which is out of the bill, and in a hall, which is in it. */
function openPlastered(price: ReportLine | undefined) {
  const books = openReportBooks('2026-04-16T09:00:00.000Z');
  const {db, deps, site, priced, work, material, buy} = books;
  const plaster = material({name: 'Штукатурка гипсовая', unit: 'кг'});
  buy(plaster, 2_000, 15_00);
  const plastering = priced('Штукатурка стен', 600_00, 'м²');
  const used = (qty: number) => ({writeoffs: [{material_id: plaster, qty}]});
  // The records are destructured in the order of the object's keys, bedroom first. Swapping the
  // keys would make `correct` edit the wrong room.
  const [bedroom, hall] = Object.entries({Спальня: 200, Зал: 400}).map(([note, kg]) =>
    work(plastering, 20, FIRST.from, {note, ...used(kg)}),
  );
  const lines = startLines(db, site, FIRST).map(line =>
    isIn('Спальня')(line) ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  const bill = {lines: price ? [...lines, price] : lines, includeMaterials: true};
  return {
    ...{...books, plaster, bill},
    // Changes what a room has used in one of three ways: zero kilos deletes its record, `isAnew`
    // deletes it and enters another, and otherwise the same record is updated in place. The first
    // two lose the old record's id, so a bill can't rely on it to tell whose material it was.
    correct: (room: 'Спальня' | 'Зал', kg: number, isAnew: boolean) => {
      const record = room === 'Зал' ? hall! : bedroom!;
      if (kg === 0 || isAnew) deleteOutput(db, record, deps);
      if (kg === 0) return;
      if (isAnew) return void work(plastering, 20, FIRST.from, {note: room, ...used(kg)});
      const {output, items} = getOutputForEdit(db, record)!;
      updateOutput(db, record, {...output, items, ...used(kg)}, deps);
    },
  };
}

describe.each<[string, ReportLine | undefined, isSent: boolean, isAnew: boolean]>([
  ['a draft beside a room with a price', PRICE_OF_ROOM, false, false],
  ['a draft beside a room that waits', undefined, false, true],
  ['a sent bill beside a room with a price', PRICE_OF_ROOM, true, false],
  ['the same, its record entered anew', PRICE_OF_ROOM, true, true],
  ['a sent bill beside a room that waits', undefined, true, false],
])('%s', (_, price, isSent, isAnew) => {
  // The bill starts with the hall's 400 kg, the bedroom's 200 being out. Correcting the hall moves
  // the billed quantity to the new figure; correcting the bedroom leaves it at 400, whether that
  // room uses less or nothing.
  it.each<[room: 'Спальня' | 'Зал', kg: number, billed: number]>([
    ['Зал', 0, 0],
    ['Зал', 300, 300],
    ['Зал', 450, 450],
    ['Спальня', 0, 400],
    ['Спальня', 100, 400],
  ])('follows only the material of its own rooms: %s, %i kg', (room, kg, billed) => {
    const {db, deps, site, plaster, buy, bill, correct} = openPlastered(price);
    const used = usedMaterial(db, site, FIRST);
    // The room with a price needs the offer for prices: the other one counts work under a price as
    // charged and would leave its plaster in.
    const {lines} = (price ? materialInPrices(bill, used) : waitingMaterial(bill, used))!;
    const id = createReport(db, site, () => lines, deps, FIRST);
    if (isSent) sendReport(db, id, {period: FIRST, lines, format: 'pdf'}, deps);
    deps.at('2026-04-17T09:00:00.000Z');
    // What is entered anew costs what plaster does by then.
    buy(plaster, 2_000, 19_00);
    correct(room, kg, isAnew);
    const anew = linesAnew(db, liveReport(db, id)).filter(({kind}) => kind === 'material');
    // Added up over all material lines, since plaster bought at 15 ₽ and at 19 ₽ may stand on
    // separate ones.
    expect(anew.reduce((sum, line) => sum + line.qty_billed, 0)).toBe(billed);
  });
});

// If the bedroom was tiled, the books tell that its price covers no painting, so the spare paint
// belongs to the hall and only grout is asked about. If it was painted, or nothing is recorded
// there, the paint may be in the price, too.
it.each<[room: string, work: string | null, named: string[]]>([
  ['tiled', 'Плитка', ['Затирка']],
  ['painted, too', 'Покраска', ['Краска', 'Затирка']],
  ['of which no work is recorded', null, ['Краска', 'Затирка']],
])('more paint than was recorded is that of the painted rooms, beside one %s', (_, done, named) => {
  const {db, deps, site, priced, work, material, buy} = openReportBooks('2026-04-16T09:00:00.000Z');
  const [paint, grout] = ['Краска', 'Затирка'].map(name => material({name, unit: 'кг'}));
  for (const bought of [paint!, grout!]) buy(bought, 100, 400_00);
  const painting = priced('Покраска', 350_00, 'м²');
  const writeoffs = [{material_id: paint!, qty: 10}];
  work(painting, 60, FIRST.from, {note: 'Зал', writeoffs});
  const tiling = priced('Плитка', 1_500_00, 'м²');
  if (done) work(done === 'Плитка' ? tiling : painting, 20, FIRST.from, {note: 'Спальня'});
  for (const [material_id, qty] of [
    [paint!, 4],
    [grout!, 5],
  ] as const) {
    // Written off without a record of work, so no room is known for these 4 kg of paint and 5 kg
    // of grout. The recorded paint is 10 kg, which makes 14 on its line.
    createManualWriteoff(db, {material_id, qty, object_id: site, for_date: FIRST.to}, deps);
  }
  const lines = startLines(db, site, FIRST).map(line =>
    isIn('Спальня')(line) ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  const bill = {lines: [...lines, PRICE_OF_ROOM], includeMaterials: true};
  const {text, lines: without} = materialInPrices(bill, usedMaterial(db, site, FIRST))!;
  expect(['Краска', 'Затирка'].filter(name => text.includes(name))).toEqual(named);

  // Who takes it out all the same is asked about it again, unless it may be in the price.
  const sent = without.map(line =>
    line.name === 'Краска' ? markAdjusted({...line, qty_billed: 10}) : line,
  );
  const id = createReport(db, site, () => sent, deps, FIRST);
  sendReport(db, id, {period: FIRST, lines: sent, format: 'pdf'}, deps);
  // Leaves out what was agreed to be in a price. Billing 10 of the 14 kg of paint leaves 4, which
  // are offered again just where the paint wasn't named as possibly included.
  const left = leftOutBefore(db, site, SECOND).filter(({isAgreed}) => !isAgreed);
  expect(left.map(({line}) => [line.name, line.qty_billed])).toEqual(
    named.includes('Краска') ? [] : [['Краска', 4]],
  );
});

it('asks about what an earlier bill had left out, too, once its room has a price', () => {
  const {db, deps, site, bill} = openPlastered(undefined);
  const {lines} = waitingMaterial(bill, usedMaterial(db, site, FIRST))!;
  const id = createReport(db, site, () => lines, deps, FIRST);
  sendReport(db, id, {period: FIRST, lines, format: 'pdf'}, deps);
  const added = leftOutBefore(db, site, SECOND).map(({line}) => withUid(line));
  const offerIn = (all: readonly ReportLine[]) =>
    materialInPrices({lines: all, includeMaterials: true}, usedMaterial(db, site, SECOND));
  // While the bedroom has no price, its plastering is billed by the metre and its plaster belongs
  // beside it.
  expect(offerIn(added)).toBeNull();
  const priced = followRoomPrices(added, [...added, withUid(PRICE_OF_ROOM)]);
  // The price takes the place of the 12,000 ₽ for plastering, but the plaster is still charged:
  // 20,000 + 200 × 15 = 23,000 ₽. Taking the offer below leaves the price alone.
  expect(reportTotals(priced).billed).toBe(23_000_00);
  const {text, lines: sent} = offerIn(priced)!;
  expect(text.replaceAll('\u00a0', ' ')).toContain(': Штукатурка гипсовая, 200 кг.');
  expect(reportTotals(sent).billed).toBe(20_000_00);
  const next = createReport(db, site, () => sent, deps, SECOND);
  sendReport(db, next, {period: SECOND, lines: sent, format: 'pdf'}, deps);
  expect(leftOutBefore(db, site, THIRD)).toEqual([]);
});

// Each inner array is a single argument, the list of rooms billed by the metre, hence the extra
// brackets around the empty one.
it.each([[[]], [['Зал']]])(
  'asks whether leftovers are in the price of a room where nothing else is billed, beside rooms by the metre: %s',
  byMetre => {
    const books = openReportBooks('2026-04-16T09:00:00.000Z');
    const {db, deps, site, priced, work, material, buy} = books;
    const glue = material({name: 'Клей', unit: 'кг'});
    buy(glue, 100, 50_00, site, {doc_date: FIRST.from});
    work(priced('Спальня под ключ', 90_000_00), 1, FIRST.from, {note: 'Спальня'});
    for (const note of byMetre) work(priced('Покраска', 350_00, 'м²'), 20, FIRST.from, {note});
    const send = (period: Period, lines: readonly ReportLine[]) => {
      const id = createReport(db, site, () => [...lines], deps, period);
      sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    };
    send(FIRST, startLines(db, site, FIRST));
    const used = {material_id: glue, qty: 60, object_id: site, for_date: SECOND.to};
    createManualWriteoff(db, used, deps);
    const lines = startLines(db, site, SECOND);
    // This bill holds just the glue, with neither work nor a price. The price of the bedroom is in
    // the bill already sent, and without its lines here no offer would be made.
    const charged = billsOfRooms(db, site).flatMap(other => other.lines);
    const bill = {lines, includeMaterials: true, charged};
    const offer = materialInPrices(bill, usedMaterial(db, site, SECOND))!;
    expect(offer.text.replaceAll('\u00a0', ' ')).toContain(': Клей, 60 кг.');
    const waits = () => neverBilled(db, site, SECOND.to);
    // Until the second bill is sent the glue counts as never billed, at 60 × 50 = 3,000 ₽. Sending
    // it with the glue taken out as part of the price must clear that sum, not move it to
    // `perhaps`.
    expect(waits()).toMatchObject({material: 3_000_00});
    send(SECOND, [...offer.lines, extraLine('Вынос мусора', 'усл', 1, 2_000_00)]);
    expect(waits()).toMatchObject({material: 0, perhaps: 0});
    expect(leftOutBefore(db, site, THIRD).filter(({isAgreed}) => !isAgreed)).toEqual([]);
  },
);

it('a room that waits comes back with its material at the price of its own sacks', () => {
  const {db, deps, site, priced, work, material, buy} = openReportBooks('2026-04-16T09:00:00.000Z');
  const plaster = material({name: 'Ротбанд', unit: 'кг'});
  const plastering = priced('Штукатурка', 600_00, 'м²');
  for (const [note, price, qty] of [
    ['Зал', 10_00, 200],
    ['Спальня', 25_00, 150],
  ] as const) {
    // Each room's sacks are bought and used up before the next purchase, so the hall's 200 kg cost
    // 10 ₽ and the bedroom's 150 kg cost 25 ₽.
    buy(plaster, qty, price);
    work(plastering, 20, FIRST.from, {note, writeoffs: [{material_id: plaster, qty}]});
  }
  const half = inRoom(extraLine('Зал под ключ, половина', 'усл', 1, 45_000_00), 'Зал');
  const out = startLines(db, site, FIRST).map(line => markAdjusted({...line, qty_billed: 0}));
  const id = createReport(db, site, () => out, deps, FIRST);
  sendReport(db, id, {period: FIRST, lines: [...out, half], format: 'pdf'}, deps);
  const offered = leftOutBefore(db, site, SECOND).filter(({line}) => line.zone === 'Спальня');
  const plasters = offered.filter(({line}) => line.kind === 'material');
  // Both lines of plaster are out, and 150 kg would also fit into the 200 at 10 ₽. Quantities are
  // matched at a room's own price first, so the bedroom gets its plaster back at 25 ₽.
  expect(plasters.map(({line}) => [line.qty_billed, line.price_fact])).toEqual([[150, 25_00]]);
});

describe.each(['Сантехника в ванной под ключ', 'Ванная под ключ'])(
  '«%s» with a towel rail on top of it',
  price => {
    /** Two taps went into it, others into a kitchen that waits, and some are written off at the end. */
    function billBathroom({isOneRecord = false, inKitchen = 0, atEnd = 0}) {
      const books = openReportBooks('2026-04-16T09:00:00.000Z');
      const {db, deps, site, priced, work, material, buy} = books;
      const tap = material({name: 'Кран', unit: 'шт'});
      buy(tap, 100, 450_00);
      const taps = (qty: number) => ({writeoffs: [{material_id: tap, qty}]});
      const bath = {note: 'Ванная'};
      const basin = priced('Раковина', 2_000_00);
      const rail = priced('Полотенцесушитель', 2_500_00);
      work(priced(price, 45_000_00), 1, FIRST.from, bath);
      // In one record the taps count as taken by both the basin and the towel rail. The rail is
      // billed, yet the taps must stay in the price together with the basin.
      const done = isOneRecord ? [basin, rail] : [basin];
      const items = done.map(object_work_id => ({object_work_id, qty: 1}));
      work(basin, 1, FIRST.from, {...bath, items, ...taps(2)});
      if (!isOneRecord) work(rail, 1, FIRST.from, bath);
      if (inKitchen > 0) {
        work(priced('Фильтр', 1_000_00), 1, FIRST.from, {note: 'Кухня', ...taps(inKitchen)});
      }
      if (atEnd > 0) {
        const used = {material_id: tap, qty: atEnd, object_id: site, for_date: FIRST.to};
        createManualWriteoff(db, used, deps);
      }
      const begun = startLines(db, site, FIRST);
      const works = besidePrices(begun).flatMap(note => note.works.filter(isIn('Ванная')));
      const out = ['Раковина', 'Фильтр', 'Кран'];
      // Basin, filter and all taps are out, wherever the taps were used. The price and the towel
      // rail are billed in full.
      const lines = begun.map(line =>
        markAdjusted({...line, qty_billed: out.includes(line.name) ? 0 : line.qty_fact}),
      );
      const id = createReport(db, site, () => lines, deps, FIRST);
      // Has to come after the report exists and before the warning is built, which reads back what
      // was taken for prices by the report's id.
      takeAsInPrice(db, id, works, deps);
      const bill = {lines: lines.map(withUid), markup: {work: 0, material: 0}};
      const warning = leftOutWarning({...bill, includeMaterials: true}, [], takenForPrices(db, id));
      sendReport(db, id, {period: FIRST, lines, format: 'pdf'}, deps);
      return {...books, warning: warning?.replaceAll('\u00a0', ' ')};
    }

    const IN_PRICE = /^Из отчёта убрано на .* Если это не входит в цену, верните убранное/;

    // Beside the kitchen 5 taps are out: 2 belong to the bathroom's price and 3 wait with the
    // filter. That gives 1,000 + 3 × 450 = 2,350 ₽, the sum named in the warning and found again
    // in `perhaps`. A tap of no record counts as part of the price.
    it.each<[string, Parameters<typeof billBathroom>[0], RegExp, next: [string, number][]]>([
      ['recorded apart', {}, IN_PRICE, []],
      ['recorded with it', {isOneRecord: true}, IN_PRICE, []],
      ['beside taps of no record', {atEnd: 1}, IN_PRICE, []],
      [
        'beside a kitchen that waits',
        {inKitchen: 3},
        /^В отчёт не вошло 2 350 ₽\. /,
        [
          ['Фильтр', 1],
          ['Кран', 3],
        ],
      ],
    ])('keeps its taps in the price: %s', (_, how, told, next) => {
      const {db, site, warning} = billBathroom(how);
      expect(warning).toMatch(told);
      const left = leftOutBefore(db, site, SECOND).filter(({isAgreed}) => !isAgreed);
      expect(left.map(({line}) => [line.name, line.qty_billed])).toEqual(next);
      expect(neverBilled(db, site, THIRD.to).perhaps).toBe(next.length > 0 ? 2_350_00 : 0);
    });
  },
);
