/*
 * Checks when a bill that went out is reported as differing from the books, and what sum it would
 * come to now. openSite makes a site with one bill and returns helpers that share its books and
 * clock; a test sends the bill, changes the books, and reads the outcome through standing. Sending
 * has to come before the change, since send takes its lines from the books as they are at that
 * moment. The later tests cover copies, drafts, warnings on the next bill and work done for
 * nothing.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine, linesToStore} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createCashOp} from '#/ledger/money/cash';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, planOutputMove, updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {createReport, saveDraft, saveSentEdits} from '#/reports/records/records';
import {reportChecks} from '#/reports/screen/data-checks';
import {acceptReport, sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {reportDraft, startLines} from './draft-lines';
import {workRows} from './period-model';
import {changedReports, changeSides, isOnlyCopy} from './report-changes';

/**
 * Covers the work of 10 March as well as work done up to the day before the bill is sent.
 */
const DAYS = {from: '2026-03-10', to: '2026-04-05'};

/** Ten sockets at 350 ₽ and 20 m of cable at 70 ₽. */
function openSite() {
  const books = openReportBooks();
  const {db, deps, site, priced, work, material, buy} = books;
  // Prices are in kopecks, so 350_00 is 350 ₽. A lamp costs as much as ten sockets, which lets one
  // replace the other without changing the sum.
  const [socket, lamp] = [priced('Розетка', 350_00), priced('Светильник', 3_500_00)];
  const cable = material();
  // Buys 100 m though only 20 are used at first, so that later write-offs still have a priced
  // receipt to draw on.
  const receipt = buy(cable, 100, 70_00);
  const writeOff = (qty: number, material_id = cable) =>
    createManualWriteoff(db, {material_id, qty, object_id: site, for_date: '2026-03-10'}, deps);
  const sockets = work(socket, 10);
  const laid = writeOff(20);
  const id = createReport(db, site, period => startLines(db, site, period), deps);

  // Builds the lines afresh from the present books, with the bill's id given so that what was
  // changed by hand in it can be carried over.
  const anew = () => {
    const {lines, includeMaterials} = reportDraft(db, site, DAYS, workRows(db, site, DAYS), id);
    return linesToStore(lines, includeMaterials);
  };
  const later = (iso: string) => deps.at(`2026-04-${iso}:00.000Z`);
  return {
    ...books,
    ...{socket, lamp, cable, sockets, writeOff, laid, id, anew, later},
    // Gives every item of the purchase the new price and passes its quantities and photos back
    // unchanged. The parameter id is a purchase here and hides the report's id; by default it is
    // the cable's receipt.
    correctReceipt: (price: number, id = receipt) => {
      const {purchase, items, photos} = getPurchaseForEdit(db, id)!;
      const lines = items.map(item => ({...item, price}));
      updatePurchase(db, id, {...purchase, items: lines, photo_uris: photos}, deps);
    },
    // Bills what the books hold now, after the given change to the lines, then sets the clock to 6
    // April so that what follows is recorded after the sending.
    send: (change: (lines: ReportLine[]) => ReportLine[] = lines => lines) => {
      sendReport(db, id, {period: DAYS, lines: change(anew()), format: 'pdf'}, deps);
      later('06T09:00');
    },
    // Replaces the first record of ten sockets with one of this quantity; it doesn't add to it.
    correctWork: (qty: number) => {
      const items = [{object_work_id: socket, qty, price: 350_00}];
      const corrected = {object_id: site, work_date: '2026-03-10', items, writeoffs: []};
      updateOutput(db, sockets, corrected, deps);
    },
    correctMaterial: (qty: number) =>
      updateWriteoff(db, laid, {material_id: cable, qty, object_id: site}, deps),
    // Brings the sent bill up to the books without sending it again.
    saveByBooks: () => saveSentEdits(db, id, anew(), deps),
    // Leaves out changes already saved into the bill, and turns no-break spaces into plain ones so
    // that sums can be typed in the expectations. The unbilled sum comes from the object's
    // finance, not from the comparison of bills.
    standing: () => {
      const changes = changedReports(db, site).flatMap(change =>
        change.isSaved ? [] : changeSides(change).join(' → ').replaceAll('\u00a0', ' '),
      );
      return {changes, unbilled: getObjectFinance(db, site).unbilled};
    },
  };
}

type Site = ReturnType<typeof openSite>;

/**
 * Sets the quantity by hand on each line of one kind; is_adjusted marks it as the user's, as
 * opposed to one taken from the records.
 */
const typedQty =
  (qty_billed: number, kind = 'work') =>
  (lines: ReportLine[]) =>
    lines.map(line => (line.kind === kind ? {...line, qty_billed, is_adjusted: true} : line));

const withDelivery = (lines: ReportLine[]) => [...lines, extraLine('Доставка', 'усл', 1, 500_00)];

const roundedUpBy = (sum: number) => (lines: ReportLine[]) => [
  ...lines,
  extraLine('Округление', 'усл', 1, sum),
];

/** A sum was agreed on, and stands for all work; its material is off as well, or billed beside it. */
const withOwnSum =
  (material: 'within the sum' | 'beside it' = 'within the sum') =>
  (lines: ReportLine[]) => [
    ...lines.map(line =>
      line.kind === 'work' || material === 'within the sum'
        ? {...line, qty_billed: 0, is_adjusted: true}
        : line,
    ),
    extraLine('Балкон под ключ', 'усл', 1, 18_000_00),
  ];

/** A discount of 127,40 ₽ makes the sum round, and the customer accepts it. */
function agreeOn4800({db, deps, id, send, correctReceipt}: Site): void {
  // 20 m at 71,37 ₽ is 1 427,40 ₽; with 3 500 ₽ of work that makes 4 927,40 ₽, and the discount
  // brings it to 4 800 ₽. The receipt must be corrected before sending, or the sum wouldn't come
  // out round.
  correctReceipt(71_37);
  send(lines => [...lines, extraLine('Скидка', 'усл', 1, -127_40)]);
  acceptReport(db, id, deps);
}

// Each row gives what happens, the change expected or null, and the sum of unbilled work, 0 if
// left out. Whatever the row, saving the bill by the books has to leave nothing to report.
describe('after a bill for 4 900 ₽ went out', () => {
  it.each<[string, (site: Site) => void, string | null, number?]>([
    ['nothing happened', ({send}) => send(), null],
    [
      'a receipt is corrected',
      ({send, correctReceipt}) => {
        send();
        // 20 m at 80 ₽ is 1 600 ₽ instead of 1 400 ₽, so the bill grows by 200 ₽.
        correctReceipt(80_00);
      },
      '4 900 ₽ → 5 100 ₽',
    ],
    [
      'its material turns out to have cost a few roubles less',
      ({send, correctReceipt}) => {
        send();
        // The cable now comes to 1 302 ₽. A difference of 98 ₽ is too small to trouble the user
        // with.
        correctReceipt(65_10);
      },
      null,
    ],
    [
      'forgotten material is added',
      ({send, writeOff}) => {
        send();
        // 10 m more at 70 ₽ adds 700 ₽ to the bill, but unbilled stays 0 because no work was
        // added.
        writeOff(10);
      },
      '4 900 ₽ → 5 600 ₽',
    ],
    [
      'the receipt of material comes that had gone out at no cost',
      ({send, writeOff, material, buy}) => {
        const pipe = material({name: 'Труба'});
        // Written off before any receipt, so the pipe is sent at no cost; the receipt then adds 10
        // at 50 ₽, or 500 ₽.
        writeOff(10, pipe);
        send();
        buy(pipe, 10, 50_00);
      },
      '4 900 ₽ → 5 400 ₽',
    ],
    [
      'work is forgotten in it',
      ({send, work, socket}) => {
        send();
        work(socket, 2);
      },
      '4 900 ₽ → 5 600 ₽',
      700_00,
    ],
    [
      'work is forgotten that comes to less than its price was rounded up by',
      ({send, work, socket}) => {
        // The bill is 5 500 ₽ with the rounding. One more socket at 350 ₽ fits into those 600 ₽,
        // so the sum stands and only the works differ, yet the socket still counts as unbilled.
        send(roundedUpBy(600_00));
        work(socket, 1);
      },
      'одни работы → другие на ту же сумму',
      350_00,
    ],
    [
      'work is forgotten that comes to more than its price was rounded up by',
      ({send, correctWork}) => {
        // An eleventh socket at 350 ₽ exceeds the 100 ₽ of rounding, which then falls away: 3 850
        // + 1 400 = 5 250 ₽, not 5 350 ₽.
        send(roundedUpBy(100_00));
        correctWork(11);
      },
      '5 000 ₽ → 5 250 ₽',
      350_00,
    ],
    [
      'its price was rounded up, and nothing of it is left',
      ({db, deps, send, sockets, laid}) => {
        // With work and cable both gone, the rounding line must not be left standing as a debt of
        // 100 ₽.
        send(roundedUpBy(100_00));
        deleteOutput(db, sockets, deps);
        deleteWriteoff(db, laid, deps);
      },
      '5 000 ₽ → 0 ₽',
    ],
    [
      'more work comes to a typed quantity',
      ({send, work, socket}) => {
        // Twelve are billed and ten recorded. Three more make thirteen, past the typed quantity,
        // and all three are added to the bill: 5 600 + 1 050 = 6 650 ₽.
        send(typedQty(12));
        work(socket, 3);
      },
      '5 600 ₽ → 6 650 ₽',
      1_050_00,
    ],
    [
      'the work comes that a typed quantity has billed already',
      ({send, work, socket}) => {
        // Here the records only catch up with the twelve billed, so the sum stays at 5 600 ₽,
        // though 700 ₽ of work counts as unbilled until the bill is saved.
        send(typedQty(12));
        work(socket, 2);
      },
      'одни работы → другие на ту же сумму',
      700_00,
    ],
    [
      'the record is corrected down to a typed quantity',
      ({send, correctWork}) => {
        send(typedQty(6));
        correctWork(6);
      },
      null,
    ],
    [
      'the only material was taken off, and other is used',
      ({send, material, buy, writeOff}) => {
        // The cable stays off as the user left it, while the pipe is new to the bill and adds 500
        // ₽ to the 3 500 ₽ of work.
        send(typedQty(0, 'material'));
        const pipe = material({name: 'Труба'});
        buy(pipe, 10, 50_00);
        writeOff(10, pipe);
      },
      '3 500 ₽ → 4 000 ₽',
    ],
    [
      'work that was taken off is done in another room',
      ({send, work, socket}) => {
        // Taking a line off holds for the room it was in: the ten sockets stay at zero, but two in
        // the kitchen are owed.
        send(lines => lines.map(line => ({...line, qty_billed: 0, is_adjusted: true})));
        work(socket, 2, '2026-03-11', {note: 'Кухня'});
      },
      '0 ₽ → 700 ₽',
      700_00,
    ],
    [
      'a sum was agreed on for everything, and more is done and used',
      ({send, work, socket, lamp, writeOff, material, buy}) => {
        // The agreed sum covers work and material alike, so neither more sockets, another work nor
        // other material changes the bill.
        send(withOwnSum());
        work(socket, 2);
        work(lamp, 1);
        const pipe = material({name: 'Труба'});
        buy(pipe, 10, 50_00);
        writeOff(10, pipe);
        writeOff(5);
      },
      null,
    ],
    [
      'material and its delivery were billed first, and more is done',
      ({send, work, socket}) => {
        // The ten sockets are held back, leaving 1 400 ₽ of cable and 500 ₽ of delivery. Unlike an
        // agreed sum, delivery doesn't stand for the work, so the two new sockets are added.
        send(lines => withDelivery(typedQty(0)(lines)));
        work(socket, 2);
      },
      '1 900 ₽ → 2 600 ₽',
      700_00,
    ],
    [
      'a sum was agreed on for the work, and more is done and used',
      ({send, work, socket, writeOff}) => {
        // Only the work is within the 18 000 ₽; cable is billed beside it, so 10 m more adds 700 ₽
        // while the sockets add nothing.
        send(withOwnSum('beside it'));
        work(socket, 2);
        writeOff(10);
      },
      '19 400 ₽ → 20 100 ₽',
    ],
    [
      'billed work is deleted and entered again',
      ({db, deps, send, work, socket, sockets}) => {
        send();
        // Quantities are compared and not records: four and six make the same ten.
        deleteOutput(db, sockets, deps);
        work(socket, 4);
        work(socket, 6);
      },
      null,
    ],
    [
      'its work was joined to another, and has a card of its own again',
      ({db, send, lamp}) => {
        send();
        // Points the bill's work line at the lamp's work type while the books still hold sockets;
        // that alone must not look like other work.
        const other = sql`select work_type_id from object_works where id = ${lamp}`;
        db.run(sql`update report_lines set source_id = (${other}) where kind = 'work'`);
      },
      null,
    ],
    [
      'it turns out to have been other work',
      ({db, deps, send, work, lamp, sockets}) => {
        send();
        deleteOutput(db, sockets, deps);
        // One lamp at 3 500 ₽ equals the ten sockets, so the works are told to differ while the
        // sum and the unbilled amount stay.
        work(lamp, 1);
      },
      'одни работы → другие на ту же сумму',
    ],
    [
      'its work is moved to another object',
      ({db, deps, send, object, socket, sockets}) => {
        send();
        const items = [{object_work_id: socket, qty: 10, price: 350_00}];
        const object_id = object('Дача');
        const moved = {object_id, work_date: '2026-03-10', items, writeoffs: []};
        // The move needs a plan for the works on the other object. Only the cable's 1 400 ₽
        // remains on this one.
        updateOutput(db, sockets, moved, deps, planOutputMove(db, items, object_id));
      },
      '4 900 ₽ → 1 400 ₽',
    ],
    [
      'it is accepted, and a receipt is corrected',
      ({db, deps, id, send, correctReceipt}) => {
        send();
        acceptReport(db, id, deps);
        // The same correction as before acceptance, 200 ₽ more, but the customer has agreed to the
        // old sum and isn't asked for it.
        correctReceipt(80_00);
      },
      null,
    ],
    [
      'it is accepted, and the receipt of material comes that had gone out at no cost',
      ({db, deps, id, send, writeOff, material, buy}) => {
        const pipe = material({name: 'Труба'});
        // Acceptance doesn't settle material that was billed at nothing: once its cost is known,
        // the 500 ₽ are reported.
        writeOff(10, pipe);
        send();
        acceptReport(db, id, deps);
        buy(pipe, 10, 50_00);
        recostZeroWriteoffs(db, [pipe], deps);
      },
      '4 900 ₽ → 5 400 ₽',
    ],
    [
      'it is paid, and a receipt is corrected',
      ({db, site, deps, send, correctReceipt}) => {
        send();
        // Payment in full after sending counts like acceptance, so the later correction isn't
        // reported.
        const op = {kind: 'in', category: 'customer_payment', amount: 4_900_00} as const;
        createCashOp(db, {...op, object_id: site, op_date: '2026-04-06'}, deps);
        correctReceipt(80_00);
      },
      null,
    ],
    [
      'a receipt is corrected, and he pays what he was sent',
      ({db, site, deps, send, correctReceipt, later}) => {
        send();
        // The order decides here: the price was already wrong when he paid the old sum, so the
        // change to 4 700 ₽ is still told.
        correctReceipt(60_00);
        later('07T09:00');
        const op = {kind: 'in', category: 'customer_payment', amount: 4_900_00} as const;
        createCashOp(db, {...op, object_id: site, op_date: '2026-04-07'}, deps);
      },
      '4 900 ₽ → 4 700 ₽',
    ],
    [
      'it is accepted, and a receipt had a digit too many',
      ({db, deps, id, send, correctReceipt}) => {
        send();
        acceptReport(db, id, deps);
        // A price ten times off is reported even after acceptance: 20 m at 7 ₽ is 140 ₽, which
        // leaves 3 640 ₽.
        correctReceipt(7_00);
      },
      '4 900 ₽ → 3 640 ₽',
    ],
    [
      'it is accepted, and a receipt had a digit too few',
      ({db, deps, id, send, correctReceipt}) => {
        send();
        acceptReport(db, id, deps);
        // The other way round, 20 m at 700 ₽ is 14 000 ₽, and with the work 17 500 ₽.
        correctReceipt(700_00);
      },
      '4 900 ₽ → 17 500 ₽',
    ],
    [
      'it is accepted at a typed price, and a receipt had a digit too few',
      ({db, deps, id, send, correctReceipt}) => {
        // A price that the user typed doesn't follow the receipt, however far the two are apart.
        const price = {price_billed: 80_00, price_overridden: true, is_adjusted: true};
        send(lines => lines.map(line => (line.kind === 'material' ? {...line, ...price} : line)));
        acceptReport(db, id, deps);
        correctReceipt(700_00);
      },
      null,
    ],
    [
      'it is accepted at a typed price, and the receipt of its material comes',
      ({db, deps, id, send, writeOff, material, buy}) => {
        const pipe = material({name: 'Труба'});
        writeOff(10, pipe);
        // The pipe has no cost yet but is billed at a typed 60 ₽, so the receipt at 50 ₽ has
        // nothing left to add.
        const price = {price_billed: 60_00, price_overridden: true, is_adjusted: true};
        send(lines => lines.map(line => (line.source_id === pipe ? {...line, ...price} : line)));
        acceptReport(db, id, deps);
        buy(pipe, 10, 50_00);
        recostZeroWriteoffs(db, [pipe], deps);
      },
      null,
    ],
    [
      'a few screws turn out to have cost a third',
      ({send, writeOff, material, buy, correctReceipt}) => {
        const screw = material({name: 'Саморез'});
        const receipt = buy(screw, 10, 9_00);
        writeOff(5, screw);
        send();
        // The price falls to a third, but five screws go from 45 ₽ to 15 ₽, and 30 ₽ isn't worth a
        // message.
        correctReceipt(3_00, receipt);
      },
      null,
    ],
    [
      'it is accepted, a receipt is corrected, and a new version waits to be accepted',
      ({db, deps, id, send, correctReceipt}) => {
        send();
        acceptReport(db, id, deps);
        correctReceipt(80_00);
        // The newest version isn't accepted, yet the accepted one before it still keeps the
        // corrected receipt from being reported.
        send(withDelivery);
      },
      null,
    ],
    [
      'it is paid, a receipt is corrected, and delivery is added',
      ({db, deps, site, id, send, anew, correctReceipt}) => {
        send();
        const op = {kind: 'in', category: 'customer_payment', amount: 4_900_00} as const;
        createCashOp(db, {...op, object_id: site, op_date: '2026-04-06'}, deps);
        correctReceipt(80_00);
        // Adding delivery to a paid bill must not open the question of the cable's price again.
        saveSentEdits(db, id, withDelivery(anew()), deps);
      },
      null,
    ],
    [
      'it is paid in part, and a receipt is corrected',
      ({db, site, deps, send, correctReceipt}) => {
        send();
        // 2 000 ₽ of 4 900 ₽ doesn't settle the bill, so the corrected price is still reported.
        const op = {kind: 'in', category: 'customer_payment', amount: 2_000_00} as const;
        createCashOp(db, {...op, object_id: site, op_date: '2026-04-06'}, deps);
        correctReceipt(80_00);
      },
      '4 900 ₽ → 5 100 ₽',
    ],
    [
      'a sum was agreed, accepted, and it was other and more cable',
      site => {
        const {writeOff, material, buy, correctMaterial} = site;
        agreeOn4800(site);
        // 5 m of one cable and 22 m of a dearer one replace the 20 m. With no more work done, the
        // agreed 4 800 ₽ holds.
        correctMaterial(5);
        const thick = material({name: 'Кабель 3×2,5'});
        buy(thick, 50, 110_00);
        writeOff(22, thick);
      },
      null,
    ],
    [
      'a sum was agreed, accepted, and more work is done',
      site => {
        agreeOn4800(site);
        // More work does go beyond the agreement: 4 800 + 700 + 10 m at 71,37 ₽ is 6 213,70 ₽,
        // with the discount kept.
        site.work(site.socket, 2);
        site.writeOff(10);
      },
      '4 800 ₽ → 6 213,70 ₽',
      700_00,
    ],
    [
      'the odd rest of it is forgiven after a round payment, and forgotten material is added',
      ({db, deps, site, id, send, anew, correctReceipt, writeOff}) => {
        correctReceipt(71_37);
        send();
        const op = {kind: 'in', category: 'customer_payment', amount: 4_900_00} as const;
        createCashOp(db, {...op, object_id: site, op_date: '2026-04-06'}, deps);
        // Takes 4 927,40 ₽ down to the 4 900 ₽ that were paid. The forgiven rest stays forgiven,
        // and only the new 713,70 ₽ are added.
        const forgiven = extraLine('Скидка', 'усл', 1, -27_40);
        saveSentEdits(db, id, [...anew(), forgiven], deps);
        writeOff(10);
      },
      '4 900 ₽ → 5 613,70 ₽',
    ],
    [
      'a discount was given off a round price, accepted, and forgotten material is added',
      ({db, deps, id, send, writeOff}) => {
        // The bill was 4 900 ₽ before the discount, so the 400 ₽ are a plain reduction: later
        // material is added to 4 500 ₽.
        send(lines => [...lines, extraLine('Скидка', 'усл', 1, -400_00)]);
        acceptReport(db, id, deps);
        writeOff(10);
      },
      '4 500 ₽ → 5 200 ₽',
    ],
    [
      'an advance was paid for it, and a receipt is corrected',
      ({db, site, deps, send, correctReceipt}) => {
        const op = {kind: 'in', category: 'customer_payment', amount: 2_000_00} as const;
        // Dated before the bill was sent and smaller than it, so the advance doesn't settle its
        // sum.
        createCashOp(db, {...op, object_id: site, op_date: '2026-03-10'}, deps);
        send();
        correctReceipt(80_00);
      },
      '4 900 ₽ → 5 100 ₽',
    ],
    [
      'it is accepted, and forgotten material is added',
      ({db, deps, id, send, writeOff}) => {
        send();
        acceptReport(db, id, deps);
        // Acceptance covers the price of what was billed, not a further 10 m that the customer
        // hasn't seen.
        writeOff(10);
      },
      '4 900 ₽ → 5 600 ₽',
    ],
    [
      'an older version of the app had left its material out',
      ({db, send}) => {
        send(lines => lines.filter(line => line.kind === 'work'));
        // The bill has no line for the cable and its work line has lost its source. Neither the
        // missing material nor the unlinked work may be reported.
        db.run(sql`update report_lines set source_id = null`);
      },
      null,
    ],
  ])('%s', (_, happen, change, unbilled = 0) => {
    // An expected null becomes an empty list, so a row also fails if a second change is reported
    // beside the expected one.
    const site = openSite();
    happen(site);
    expect(site.standing()).toEqual({changes: change ? [change] : [], unbilled});
    site.saveByBooks();
    expect(site.standing()).toEqual({changes: [], unbilled: 0});
  });
});

it('takes a bill for no mere copy while work waits that was billed before it was recorded', () => {
  const {db, id, anew, send, correctWork, standing} = openSite();
  send(typedQty(12));
  // Twelve are billed and ten recorded, and the typed twelve carry over, so a new version would
  // say the same.
  expect(isOnlyCopy(db, id, anew())).toBe(true);
  // The lines would still bill twelve, but two of them are now recorded work that counts as
  // unbilled, and a new version settles that.
  correctWork(12);
  expect(standing().unbilled).toBe(700_00);
  expect(isOnlyCopy(db, id, anew())).toBe(false);
  send();
  expect(standing()).toEqual({changes: [], unbilled: 0});
});

it('bills material that comes after a draft was begun, until the user leaves it out', () => {
  const {db, deps, site, priced, work, material, buy} = openReportBooks();
  work(priced('Розетка', 350_00), 60);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const cable = material();
  // Enough for both write-offs of 100 m, so each has a cost.
  buy(cable, 200, 70_00);
  const writeOff = () =>
    createManualWriteoff(
      db,
      {material_id: cable, qty: 100, object_id: site, for_date: '2026-03-11'},
      deps,
    );
  const draft = () => reportDraft(db, site, DAYS, workRows(db, site, DAYS), id);
  writeOff();
  expect(draft()).toMatchObject({includeMaterials: true, lines: [{}, {qty_billed: 100}]});
  // Stores the draft with materials turned off. The next write-off must not turn them on again,
  // though the first one had joined the draft by itself.
  saveDraft(db, id, {period: DAYS, lines: linesToStore(draft().lines, false)}, deps);
  writeOff();
  expect(draft()).toMatchObject({includeMaterials: false});
});

it('warns of work done late where the user could charge it a second time with a line of his own', () => {
  const site = openSite();
  const {db, deps, send, work, socket, later} = site;
  send();
  // The day lies within the bill's period, but the work is recorded after it went out, so a bill
  // starting on 6 April wouldn't list it.
  work(socket, 2, '2026-04-05');
  const days = {from: '2026-04-06', to: '2026-04-06'};
  const checks = () => reportChecks(db, site.site, days, days.to).join().replaceAll('\u00a0', ' ');
  expect(checks()).toContain('10.03.2026 - 05.04.2026 записано ещё на 700 ₽');
  const lines = 'Больше: «Розетка» на 2\u00a0шт.';
  expect(changedReports(db, site.site)).toMatchObject([{now: 5_600_00, lines}]);

  // The user's own line charges the same 700 ₽ in the next bill. It has no link to the sockets, so
  // the first bill is still reported as 5 600 ₽.
  const own = [extraLine('Две розетки', 'усл', 1, 700_00)];
  const id = createReport(db, site.site, () => own, deps, days);
  sendReport(db, id, {period: days, lines: own, format: 'pdf'}, deps);
  later('06T10:00');
  expect(changedReports(db, site.site)).toMatchObject([{now: 5_600_00}]);
  site.saveByBooks();
  // Saving corrects the bill in the books only; the warning changes to the customer's outdated
  // version and goes once the bill is sent again.
  expect(checks()).toContain('У заказчика прежняя версия');
  send();
  expect(checks()).toBe('');
});

it('leaves a bill by rooms as it is when a favour for nothing is told after it', () => {
  const {db, deps, site, priced, work} = openReportBooks();
  const socket = priced('Розетка', 350_00);
  work(socket, 10, '2026-03-10', {note: 'Кухня'});
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  sendReport(db, id, {period: DAYS, lines: startLines(db, site, DAYS), format: 'pdf'}, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  // Recorded after the sending, on a billed day and without a room. At a price of 0 it changes no
  // sum, so a bill split by rooms isn't reported for it.
  work(priced('Полка', 0), 1, '2026-03-10');
  expect(changedReports(db, site)).toEqual([]);
});
