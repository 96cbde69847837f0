import {describe, expect, it} from 'vitest';
import {formatRub} from '#/domain';
import {reportPayments} from '#/ledger/bills/billing';
import {createCashOp} from '#/ledger/money/cash';
import {updateOutput} from '#/ledger/output/output-edits';
import {startLines} from '#/reports/lines/draft-lines';
import {changedReports, changeTexts, draftToStore} from '#/reports/lines/report-changes';
import {createReport, liveReport, saveSentEdits} from '#/reports/records/records';
import {openReportDesk} from '#/reports/session/task-runner';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import type {SendingSteps} from './sender';
import {reportSender} from './sender';
import {sendReport} from './sent-reports';

/** 100 m² of floor at 450 ₽ on the first of April, after a payment, and more on the second. */
function openFloor(paid: number, more: number) {
  const books = openReportBooks('2026-04-01T09:00:00.000Z');
  const {db, deps, site, priced, work} = books;
  const floor = priced('Укладка ламината', 450_00, 'м²');
  const pay = (amount: number) => {
    const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
    createCashOp(db, {...payment, amount, op_date: '2026-04-01'}, deps);
  };
  /** What the customer reads of his payments. */
  const send = (id: string): string | undefined => {
    const desk = openReportDesk(db, {objectId: site, id}, deps, quietScreen());
    if (!desk.session().head?.sent_at) desk.tell({type: 'paymentNamed'});
    let text = '';
    const steps: Partial<SendingSteps> = {
      paidBefore: () => [],
      link(content, model) {
        text = model.intro ?? '';
        sendReport(db, id, {...content, format: 'link'}, deps);
        return Promise.resolve();
      },
    };
    const {period_from: from, period_to: to} = desk.session().head!;
    const pressed = {...desk.press()!, period: {from, to}, overlap: null};
    reportSender(steps as SendingSteps).sendLink(pressed);
    return text.replaceAll('\u00a0', ' ').match(/Уже оплачено.*/)?.[0];
  };
  const bill = (qty: number, day: string) => {
    deps.at(`${day}T10:00:00.000Z`);
    const output = work(floor, qty, day);
    const days = {from: day, to: day};
    const id = createReport(db, site, period => startLines(db, site, period), deps, days);
    deps.at(`${day}T11:00:00.000Z`);
    return {id, output, text: send(id)};
  };
  pay(paid);
  const first = bill(100, '2026-04-01');
  const second = bill(more, '2026-04-02');
  deps.at('2026-04-03T09:00:00.000Z');
  const correctWork = (qty: number) => {
    const items = [{object_work_id: floor, qty, price: 450_00}];
    const corrected = {object_id: site, work_date: '2026-04-01', items, writeoffs: []};
    updateOutput(db, first.output, corrected, deps);
  };
  const correctFirst = (qty: number) => {
    correctWork(qty);
    return send(first.id);
  };
  const saveFirst = (qty: number) => {
    correctWork(qty);
    saveSentEdits(db, first.id, draftToStore(db, liveReport(db, first.id)), deps);
  };
  const toMend = () =>
    changedReports(db, site).map(change => {
      return Object.values(changeTexts(change)).join('. ').replaceAll('\u00a0', ' ');
    });
  return {...books, first, second, pay, send, correctFirst, saveFirst, toMend};
}

describe('a new version of a bill that has named a payment', () => {
  it.each([
    [30_000_00, 10, 98, '30 000 ₽, к оплате 15 000 ₽', '30 000 ₽, к оплате 14 100 ₽'],
    [50_000_00, 40, 104, '50 000 ₽, к оплате 0 ₽', '45 000 ₽, к оплате 1 800 ₽'],
  ])('names it beside another open bill: %i', (paid, more, qty, before, after) => {
    const {db, site, first, second, correctFirst} = openFloor(paid, more);
    expect(first.text).toBe(`Уже оплачено: ${before}`);
    const restOf = (id: string) => {
      const {billed, paid} = reportPayments(db, site).get(id)!;
      return `к оплате ${formatRub(billed - paid)}`.replaceAll('\u00a0', ' ');
    };
    const due = restOf(second.id);
    expect(correctFirst(qty)).toBe(`Уже оплачено: ${after}`);
    // What he reads in both is what he owes.
    expect(after).toContain(restOf(first.id));
    expect(restOf(second.id)).toBe(due);
  });
});

describe('a bill that has named what is left to pay', () => {
  const ASKS_TOO_MUCH =
    'В отчёте за 02.04.2026 - 02.04.2026 прежняя сумма к оплате. У заказчика указано 13 000 ₽, а осталось 12 100 ₽ - отправьте новую версию.';

  it('asks for a new version when the earlier one takes less of the advance', () => {
    const {deps, second, correctFirst, toMend, pay, send} = openFloor(50_000_00, 40);
    expect(second.text).toBe('Уже оплачено: 5 000 ₽, к оплате 13 000 ₽');
    expect(toMend()).toEqual([]);
    correctFirst(98);
    expect(toMend()).toEqual([ASKS_TOO_MUCH]);
    expect(send(second.id)).toBe('Уже оплачено: 5 900 ₽, к оплате 12 100 ₽');
    expect(toMend()).toEqual([]);
    deps.at('2026-04-04T09:00:00.000Z');
    pay(12_000_00);
    expect(toMend()).toEqual([]);
  });

  it('asks for one, too, when the earlier one is only saved so', () => {
    const {saveFirst, toMend} = openFloor(50_000_00, 40);
    saveFirst(98);
    expect(toMend()).toContain(ASKS_TOO_MUCH);
  });

  it('asks for none once he has paid what it names, or a part of that', () => {
    for (const amount of [13_000_00, 4_000_00]) {
      const {pay, toMend} = openFloor(50_000_00, 40);
      pay(amount);
      expect(toMend()).toEqual([]);
    }
  });
});
