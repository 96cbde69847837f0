/*
 * The suite sends bills for laid floor, moves cash and work around them, and compares the sum the
 * customer last read with what he owes now. openFloor sets up the books and the helpers;
 * billInAdvance and billAfterPayment build on it with two bills, paid before or after the first
 * goes out. Each step moves one shared clock, deps, so the order of calls decides what counts as
 * paid before or since a bill went out. Sending runs through the real desk and sender with only
 * the link step replaced, and toMend then gives the notes of the reports that ask for a new
 * version.
 */
import {describe, expect, it} from 'vitest';
import {bookDay, formatRub, localDay} from '#/domain';
import {reportPayments} from '#/ledger/bills/billing';
import type {CashInput} from '#/ledger/money/cash';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {returnToCustomer} from '#/ledger/money/refunds';
import {updateOutput} from '#/ledger/output/output-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {startLines} from '#/reports/lines/draft-lines';
import {changedReports, changeTexts, draftToStore} from '#/reports/lines/report-changes';
import {createReport, liveReport, saveSentEdits} from '#/reports/records/records';
import {openReportDesk} from '#/reports/session/task-runner';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import type {SendingSteps} from './sender';
import {reportSender} from './sender';
import {forgiveRest, sendReport} from './sent-reports';

/** Floor at 450 ₽ a m², from the first of April on. */
function openFloor() {
  const books = openReportBooks('2026-04-01T09:00:00.000Z');
  const {db, deps, site, priced, work} = books;
  const floor = priced('Укладка ламината', 450_00, 'м²');
  // Dated the first of April unless told otherwise, whatever the clock says. Corrections go
  // through this too, so a payment of the second that is corrected without a date moves to the
  // first.
  const payment = (amount: number, more: Partial<CashInput> = {}): CashInput => ({
    ...{kind: 'in', category: 'customer_payment', object_id: site},
    ...{amount, op_date: '2026-04-01', ...more},
  });
  // Unlike payment, this takes the day from the clock, so move deps.at before paying.
  const pay = (amount: number, more?: Partial<CashInput>) =>
    createCashOp(db, payment(amount, {op_date: localDay(deps.now()), ...more}), deps);
  /** What the customer reads of his payments. */
  const send = (id: string): string | undefined => {
    // A fresh desk for each sending, so it starts from what is stored and not from another desk's
    // session. Only a bill that has not gone out is told to name the payment here. A test that
    // wants it named for the first time in a later version has to tell a desk of its own before it
    // calls this.
    const desk = openReportDesk(db, {objectId: site, id}, deps, quietScreen());
    if (!desk.session().head?.sent_at) desk.tell({type: 'paymentNamed'});
    let text = '';
    // Only the steps that sendLink reaches on this path are given; the cast below hides the rest
    // from the type check. The link step takes the intro as the customer would get it and stores
    // the report as sent, with no server.
    const steps: Partial<SendingSteps> = {
      chargedAlready: () => [],
      link(content, model) {
        text = model.intro ?? '';
        sendReport(db, id, {...content, format: 'link'}, deps);
        return Promise.resolve();
      },
    };
    const {period_from: from, period_to: to} = desk.session().head!;
    // The bill's own stored days are sent, and no overlap with another report is passed on.
    const pressed = {...desk.press()!, period: {from, to}, overlap: null};
    reportSender(steps as SendingSteps).sendLink(pressed);
    // Read without waiting for a promise, which works because the link step above runs before
    // sendLink gives back control. Hard spaces become plain ones so that expectations can be typed
    // normally. An intro that names no payment gives undefined.
    return text.replaceAll('\u00a0', ' ').match(/Уже оплачено.*/)?.[0];
  };
  // Records the work at ten and sends at eleven of the same day, for a period of that one day. The
  // clock stays at eleven, so what follows without another deps.at falls on the day of sending.
  const bill = (qty: number, day: string) => {
    deps.at(`${day}T10:00:00.000Z`);
    const output = work(floor, qty, day);
    const days = {from: day, to: day};
    const id = createReport(db, site, period => startLines(db, site, period), deps, days);
    deps.at(`${day}T11:00:00.000Z`);
    return {id, output, text: send(id)};
  };
  const correctWork = (output: string, qty: number) => {
    // The day in the correction is fixed, so this suits only work that was done on the first of
    // April.
    const items = [{object_work_id: floor, qty, price: 450_00}];
    const corrected = {object_id: site, work_date: '2026-04-01', items, writeoffs: []};
    updateOutput(db, output, corrected, deps);
  };
  // One string for each report that asks for something; an empty list means that no bill has to go
  // out again.
  const toMend = () =>
    changedReports(db, site).map(change => {
      return Object.values(changeTexts(change)).join('. ').replaceAll('\u00a0', ' ');
    });
  return {...books, payment, pay, send, bill, correctWork, toMend};
}

/** 100 m² on the first of April, after a payment, and more on the second. */
function billInAdvance(paid: number, more: number) {
  const books = openFloor();
  const {db, deps, send} = books;
  // Paid while the clock still stands at nine on the first, before either bill exists, so the
  // first bill takes the advance and the second gets what is beyond it.
  books.pay(paid);
  const first = books.bill(100, '2026-04-01');
  const second = books.bill(more, '2026-04-02');
  // Past both sendings, so that corrections and later payments fall after what the customer has
  // read.
  deps.at('2026-04-03T09:00:00.000Z');
  const correctFirst = (qty: number) => {
    books.correctWork(first.output, qty);
    return send(first.id);
  };
  // Stores the corrected bill without sending it: the customer still holds the old version.
  // correctFirst, by contrast, puts the new one in his hands.
  const saveFirst = (qty: number) => {
    books.correctWork(first.output, qty);
    saveSentEdits(db, first.id, draftToStore(db, liveReport(db, first.id)), deps);
  };
  return {...books, first, second, correctFirst, saveFirst};
}

describe('a new version of a bill that has named a payment', () => {
  // In the second row 50 000 ₽ covers the first bill of 45 000 ₽ and leaves 5 000 ₽ for the second
  // of 18 000 ₽. At 104 m² the first comes to 46 800 ₽, but those 5 000 ₽ have been named in the
  // second bill and stay there. The first therefore names 45 000 ₽ and asks for 1 800 ₽.
  it.each([
    [30_000_00, 10, 98, '30 000 ₽, к оплате 15 000 ₽', '30 000 ₽, к оплате 14 100 ₽'],
    [50_000_00, 40, 104, '50 000 ₽, к оплате 0 ₽', '45 000 ₽, к оплате 1 800 ₽'],
  ])('names it beside another open bill: %i', (paid, more, qty, before, after) => {
    const {db, site, first, second, correctFirst} = billInAdvance(paid, more);
    expect(first.text).toBe(`Уже оплачено: ${before}`);
    const restOf = (id: string) => {
      const {billed, paid} = reportPayments(db, site).get(id)!;
      return `к оплате ${formatRub(billed - paid)}`.replaceAll('\u00a0', ' ');
    };
    // Taken before the correction, because the sum due on the other bill must come out the same
    // after it: 4 500 ₽ in the first row, 13 000 ₽ in the second.
    const due = restOf(second.id);
    expect(correctFirst(qty)).toBe(`Уже оплачено: ${after}`);
    // What he reads in both is what he owes.
    expect(after).toContain(restOf(first.id));
    expect(restOf(second.id)).toBe(due);
  });
});

it('a new version after a part payment can name it', () => {
  const {db, deps, site, pay, bill, correctWork, toMend, send} = openFloor();
  // 20 m² make 9 000 ₽, and nothing is paid yet, so there is no payment to name.
  const {id, output, text} = bill(20, '2026-04-01');
  expect(text).toBeUndefined();
  deps.at('2026-04-02T09:00:00.000Z');
  pay(4_000_00);
  correctWork(output, 18);
  // send does not tell a bill that has gone out to name its payment, so this desk does. send then
  // opens another desk, which shows that the choice outlives the one it was made on. 18 m² are 8
  // 100 ₽, less 4 000 ₽ leaves 4 100 ₽.
  const desk = openReportDesk(db, {objectId: site, id}, deps, quietScreen());
  desk.tell({type: 'paymentNamed'});
  expect(send(id)).toBe('Уже оплачено: 4 000 ₽, к оплате 4 100 ₽');
  expect(toMend()).toEqual([]);
});

describe('a bill that has named what is left to pay', () => {
  // The first bill falls from 45 000 ₽ to 44 100 ₽ at 98 m², so 5 900 ₽ instead of 5 000 ₽ of the
  // advance reach the second. Of its 18 000 ₽ there are 12 100 ₽ left, while the customer has read
  // 13 000 ₽.
  const ASKS_TOO_MUCH =
    'В отчёте за 02.04.2026 - 02.04.2026 прежняя сумма к оплате. У заказчика указано 13 000 ₽, а осталось 12 100 ₽ - отправьте новую версию.';

  it('asks for a new version when the earlier one takes less of the advance', () => {
    const {deps, second, correctFirst, toMend, pay, send} = billInAdvance(50_000_00, 40);
    expect(second.text).toBe('Уже оплачено: 5 000 ₽, к оплате 13 000 ₽');
    expect(toMend()).toEqual([]);
    correctFirst(98);
    expect(toMend()).toEqual([ASKS_TOO_MUCH]);
    expect(send(second.id)).toBe('Уже оплачено: 5 900 ₽, к оплате 12 100 ₽');
    expect(toMend()).toEqual([]);
    deps.at('2026-04-04T09:00:00.000Z');
    // 100 ₽ short of what the new version names: a part payment after sending does not make the
    // bill out of date.
    pay(12_000_00);
    expect(toMend()).toEqual([]);
  });

  it('asks for one, too, when the earlier one is only saved so', () => {
    const {saveFirst, toMend} = billInAdvance(50_000_00, 40);
    saveFirst(98);
    // toContain, because the first bill, saved but not sent, may have a note of its own in the
    // list.
    expect(toMend()).toContain(ASKS_TOO_MUCH);
  });

  it('asks for none once he has paid what it names, or a part of that', () => {
    // New books for each amount, so the second payment does not come on top of the first.
    for (const amount of [13_000_00, 4_000_00]) {
      const {pay, toMend} = billInAdvance(50_000_00, 40);
      pay(amount);
      expect(toMend()).toEqual([]);
    }
  });
});

/** A bill of 9 000 ₽, paid with 9 000 ₽ and 1 800 ₽, and one of 4 500 ₽ that names what was too much. */
function billAfterPayment() {
  const books = openFloor();
  const {db, deps, site, pay, bill} = books;
  const first = bill(20, '2026-04-01');
  deps.at('2026-04-02T09:00:00.000Z');
  // The first payment covers the first bill to the rouble, so all of the second, 1 800 ₽, goes to
  // the next bill and leaves 2 700 ₽ of its 4 500 ₽.
  const [whole, beyond] = [pay(9_000_00), pay(1_800_00)];
  const second = bill(10, '2026-04-03');
  expect([first.text, second.text]).toEqual([undefined, 'Уже оплачено: 1 800 ₽, к оплате 2 700 ₽']);
  deps.at('2026-04-04T09:00:00.000Z');
  const correct = (id: string, amount: number, more?: Partial<CashInput>) =>
    updateCashOp(db, id, books.payment(amount, more), deps);
  const remove = (id: string) => deleteCashOp(db, id, deps);
  // Takes the first entry of the trash, which is enough while a story deletes a single thing.
  const restore = () => restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  // In roubles, one figure for each bill of the object, the first bill first.
  const paid = () => [...reportPayments(db, site).values()].map(bill => bill.paid / 100);
  return {...books, first, second, whole, beyond, correct, remove, restore, paid};
}

type Story = (books: ReturnType<typeof billAfterPayment>) => void;

describe('what the customer reads in his bills is what he owes, or the one that names his payment asks for a new version', () => {
  // A row holds what each bill has been paid in the end, what is left on the second bill if it
  // must ask for a new version (null if not), the story, and what he has paid since the second
  // went out, where the note says so.
  it.each<[string, paid: number[], left: string | null, Story, since?: string]>([
    ['nothing more comes', [9000, 1800], null, () => undefined],
    ['he pays what it names', [9000, 4500], null, ({pay}) => pay(2_700_00)],
    [
      'he pays a part for the second bill',
      [9000, 2800],
      null,
      ({pay, second}) => pay(1_000_00, {report_id: second.id}),
    ],
    ['a payment is lowered', [9000, 800], '3 700', ({correct, whole}) => correct(whole, 8_000_00)],
    ['one is raised', [9000, 2800], '1 700', ({correct, whole}) => correct(whole, 10_000_00)],
    [
      'only its note is corrected',
      [9000, 1800],
      null,
      ({correct, whole}) => correct(whole, 9_000_00, {note: 'На карту'}),
    ],
    ['one was entered twice', [9000, 0], '4 500', ({remove, beyond}) => remove(beyond)],
    [
      'it was, and he has paid what he read',
      [9000, 2700],
      '1 800',
      ({deps, remove, beyond, pay}) => {
        remove(beyond);
        deps.at('2026-04-05T09:00:00.000Z');
        pay(2_700_00);
      },
      '2 700',
    ],
    [
      'one is lowered, and he pays a part',
      [9000, 1800],
      '2 700',
      ({deps, correct, pay, whole}) => {
        // What is left equals the 2 700 ₽ he read, and the bill must still ask. He has paid 1 000
        // ₽ since, so by his copy he owes 1 700 ₽, while the lowered payment has taken 1 000 ₽
        // away from the second bill.
        correct(whole, 8_000_00);
        deps.at('2026-04-05T09:00:00.000Z');
        pay(1_000_00);
      },
      '1 000',
    ],
    [
      'he pays a part, and one is lowered',
      [9000, 2800],
      '1 700',
      ({deps, correct, pay, whole}) => {
        // The same two events in the other order: 8 000, 1 800 and 2 000 ₽ make 11 800 ₽, of which
        // 2 800 ₽ reach the second bill. He expects to owe 700 ₽, and 1 700 ₽ are left.
        pay(2_000_00);
        deps.at('2026-04-05T09:00:00.000Z');
        correct(whole, 8_000_00);
      },
      '2 000',
    ],
    [
      'cash of the time before is entered',
      [9000, 2800],
      '1 700',
      ({pay}) => pay(1_000_00, {op_date: '2026-04-02'}),
    ],
    [
      'cash of the day on which it went out is entered',
      [9000, 2800],
      null,
      ({pay}) => pay(1_000_00, {op_date: '2026-04-03'}),
    ],
    [
      'it goes out after midnight, and he pays at once',
      [9000, 4500],
      null,
      ({deps, send, second, pay}) => {
        // Built from local time, so it is just after midnight in whatever zone the test runs. East
        // of Greenwich the UTC date is still the fourth, and a day cut from the ISO string would
        // put the payment before the bill.
        const night = (minute: number) => new Date(2026, 3, 5, 0, minute).toISOString();
        deps.at(night(10));
        send(second.id);
        deps.at(night(30));
        pay(2_700_00, {op_date: bookDay(deps.now())});
      },
    ],
    [
      'one is deleted and brought back',
      [9000, 1800],
      null,
      ({deps, remove, restore, whole}) => {
        remove(whole);
        deps.at('2026-04-05T09:00:00.000Z');
        restore();
      },
    ],
    [
      'one was another customer’s',
      [9000, 0],
      '4 500',
      ({correct, beyond, object}) => correct(beyond, 1_800_00, {object_id: object('Дача')}),
    ],
    [
      'he gets back what was too much',
      [9000, 0],
      '4 500',
      ({db, deps, payment}) => returnToCustomer(db, payment(1_800_00), deps),
    ],
    [
      'the first bill goes out anew for less',
      [8100, 2700],
      '1 800',
      ({correctWork, send, first}) => {
        // 18 m² take 8 100 ₽ of the 10 800 ₽ paid, so 2 700 ₽ pass to the second bill and 1 800 ₽
        // are left on it.
        correctWork(first.output, 18);
        send(first.id);
      },
    ],
    [
      'it goes out anew for more, and names no payment',
      [9900, 900],
      '3 600',
      ({correctWork, send, first}) => {
        correctWork(first.output, 22);
        // The first bill went out before any payment and has never named one, so its new version
        // does not either. At 9 900 ₽ it draws 900 ₽ away from the second bill.
        expect(send(first.id)).toBeUndefined();
      },
    ],
    [
      'a third one goes out before a payment is lowered',
      [9000, 0, 0],
      '4 500',
      ({bill, remove, beyond}) => {
        // At this point the earlier bills take all the cash, so the third has no payment to name.
        // Only the second bill has a note afterwards.
        bill(30, '2026-04-05');
        remove(beyond);
      },
    ],
  ])('%s', (_, paid, left, happen, since) => {
    const books = billAfterPayment();
    happen(books);
    expect(books.paid()).toEqual(paid);
    // The sum he read stays 2 700 ₽ in the note; later payments are named beside it and not taken
    // off.
    const asked = since ? `2 700 ₽ (с тех пор оплачено ${since} ₽)` : '2 700 ₽';
    const note = `В отчёте за 03.04.2026 - 03.04.2026 прежняя сумма к оплате. У заказчика указано ${asked}, а осталось ${left} ₽ - отправьте новую версию.`;
    expect(books.toMend()).toEqual(left ? [note] : []);
    if (!left) return;
    books.deps.at('2026-04-06T09:00:00.000Z');
    // With nothing left over for the second bill, the new version names no payment and the text is
    // undefined. Then he owes the whole bill, so the fallback passes only in rows where 4 500 ₽
    // are left.
    const text = books.send(books.second.id) ?? 'к оплате 4 500 ₽';
    expect(text).toContain(`к оплате ${left} ₽`);
    expect(books.toMend()).toEqual([]);
  });

  it('also of a single one, whose advance was entered twice', () => {
    const {db, deps, pay, bill, toMend} = openFloor();
    pay(10_000_00);
    const double = pay(10_000_00);
    expect(bill(100, '2026-04-02').text).toBe('Уже оплачено: 20 000 ₽, к оплате 25 000 ₽');
    deleteCashOp(db, double, deps);
    expect(toMend()).toEqual([expect.stringContaining('указано 25 000 ₽, а осталось 35 000 ₽')]);
  });

  // 1 800 ₽ on the first and 13 000 ₽ on the second are 14 800 ₽. Entered from either bill, the
  // payment has to settle both, so the one it is tied to must not keep the surplus.
  it.each([0, 1])('also when he pays all of them at once, whichever it is entered from', place => {
    const {deps, first, second, correctFirst, pay, toMend} = billInAdvance(50_000_00, 40);
    expect(correctFirst(104)).toBe('Уже оплачено: 45 000 ₽, к оплате 1 800 ₽');
    deps.at('2026-04-04T09:00:00.000Z');
    pay(14_800_00, {report_id: [first, second][place]!.id});
    expect(toMend()).toEqual([]);
  });

  it('also of one that an advance had covered', () => {
    const {db, deps, payment, pay, bill, toMend} = openFloor();
    const advance = pay(50_000_00);
    expect(bill(100, '2026-04-02').text).toBe('Уже оплачено: 50 000 ₽, к оплате 0 ₽');
    // 46 000 ₽ still cover the bill of 45 000 ₽, so the customer rightly read that nothing is due.
    // The correction gives back the id to use from here on, and the next one builds on that.
    const corrected = updateCashOp(db, advance, payment(46_000_00), deps);
    expect(toMend()).toEqual([]);
    deps.at('2026-04-03T09:00:00.000Z');
    updateCashOp(db, corrected, payment(40_000_00), deps);
    expect(toMend()).toEqual([expect.stringContaining('указано 0 ₽, а осталось 5 000 ₽')]);
  });
});

describe('a bill that is lowered to what he has paid of it', () => {
  // A bill of 9 000 ₽ that has gone out, then a payment, then a smaller quantity that is only
  // saved. The books call it paid, while the customer still holds the version for 9 000 ₽.
  const lowered = (paid: number, qty: number) => {
    const books = openFloor();
    const {db, deps, site, pay, bill, correctWork} = books;
    const {id, output} = bill(20, '2026-04-01');
    deps.at('2026-04-02T09:00:00.000Z');
    pay(paid);
    correctWork(output, qty);
    saveSentEdits(db, id, draftToStore(db, liveReport(db, id)), deps);
    expect(reportPayments(db, site).get(id)!.status).toBe('paid');
    return {...books, id};
  };
  const OLD_VERSION = [expect.stringContaining('отправьте новую')];

  it('asks for a new version while his asks for more', () => {
    // 16 m² are 7 200 ₽, just what he has paid, but his copy still asks for 1 800 ₽ more.
    const {db, deps, site, toMend, send, id} = lowered(7_200_00, 16);
    expect(toMend()).toEqual(OLD_VERSION);
    deps.at('2026-04-03T09:00:00.000Z');
    const desk = openReportDesk(db, {objectId: site, id}, deps, quietScreen());
    desk.tell({type: 'paymentNamed'});
    send(id);
    expect(toMend()).toEqual([]);
  });

  it('asks for none once he has paid what his asks for', () => {
    // He has paid the 9 000 ₽ of his own copy, so it asks him for nothing further, even though the
    // bill is now 1 800 ₽ lower.
    expect(lowered(9_000_00, 16).toMend()).toEqual([]);
  });

  it.each(['before', 'since'])('asks for none when he paid %s and was let off the rest', when => {
    const {db, deps, pay, bill, toMend} = openFloor();
    // Either way 500 ₽ of 9 000 ₽ stay open until they are forgiven. Paid before, the bill names
    // the 8 500 ₽; paid since, it names nothing. Neither may ask for a new version.
    if (when === 'before') pay(8_500_00);
    const {id} = bill(20, '2026-04-01');
    deps.at('2026-04-02T09:00:00.000Z');
    if (when === 'since') pay(8_500_00);
    forgiveRest(db, id, deps);
    expect(toMend()).toEqual([]);
  });
});
