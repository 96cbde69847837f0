/*
 * Applies commands to a report opened on real test books and checks what reached the database,
 * what the owner was told, and that a refused reply changes nothing. The desk is the real one with
 * a minimal screen, while ask is a mock that records the messages. Stored totals are read only
 * after the timers have run.
 */
import {afterEach, beforeEach, expect, it, vi} from 'vitest';
import {createCashOp} from '#/ledger/money/cash';
import {startLines} from '#/reports/lines/draft-lines';
import {objectMarkup} from '#/ledger/bills/markup';
import {createReport, getReportHead} from '#/reports/records/records';
import type {DeskScreen} from '#/reports/session/task-runner';
import {openReportDesk} from '#/reports/session/task-runner';
import type {ReportCommand} from '#/server/formats/reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {command} from '../../../tests/books/report-commands';
import {applyVoice} from './apply-voice';

beforeEach(() => {
  // Only timeouts are faked, so a test can run the desk's delayed work at once while promises and
  // dates behave as usual.
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout']});
});
afterEach(() => {
  vi.useRealTimers();
});

const PAYMENT = {kind: 'in', category: 'customer_payment'} as const;

function open() {
  const {db, deps, site, priced, work} = openReportBooks();
  // Two sockets at 100 ₽, so the bill starts at 200 ₽, the total that the tests build on.
  work(priced('Розетка', 100_00), 2);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  // Runs the write directly, so an error reaches the test instead of a dialog.
  const attempt = (write: () => void) => {
    write();
    return true;
  };
  const desk = openReportDesk(db, {objectId: site, id}, deps, {attempt} as DeskScreen);
  const ask = vi.fn();
  return {
    desk,
    ask,
    pay: (amount: number) =>
      createCashOp(db, {...PAYMENT, amount, op_date: '2026-04-01', object_id: site}, deps),
    apply: (...commands: ReportCommand[]) =>
      applyVoice(db, {objectId: site, desk, ask, rooms: []}, commands, deps),
    // Reads the database and not the desk's session, which may be ahead of it.
    stored: () => ({...objectMarkup(db, site), total: getReportHead(db, id)!.total_billed}),
  };
}

const MARKUP = command('set_markup', {section: 'work', pct: 15});

it('stores the markups and the draft, and tells what was skipped', () => {
  const {apply, ask, stored} = open();
  // References count from L1, so L0 matches no line, and the extra has no name: two of the three
  // are skipped. The markup still applies, 200 ₽ + 15 % = 230 ₽.
  apply(MARKUP, command('remove_line', {ref: 'L0'}), command('add_extra'));
  vi.runAllTimers();
  expect(stored()).toEqual({work: 15, material: 0, total: 230_00});
  expect(ask).toHaveBeenCalledExactlyOnceWith(
    'Голосом',
    'Применено 1 из 3: Строка не найдена - нет такой строки; Добавить строку - нет названия',
  );
});

it('says of an advance on the bill that it is counted already', () => {
  const {apply, ask, pay} = open();
  const advance = command('add_extra', {name: 'Аванс', price: -150_00});
  apply(advance);
  // Nothing is paid yet, so the advance on the bill has no payment to clash with. The same command
  // draws the message once 150 ₽ have come in.
  expect(ask).not.toHaveBeenCalled();
  pay(150_00);
  apply(advance);
  const told = expect.stringMatching(/^Заказчик заплатил 150\s₽.+«Аванс»/) as unknown;
  expect(ask).toHaveBeenCalledExactlyOnceWith('Голосом', told);
});

// Each row pairs a command that is out of bounds with the message it raises. In the last one the
// two factors multiply to 1e18, past what a number holds exactly.
it.each([
  [command('set_markup', {section: 'material', pct: -5}), 'Наценка - от 0 до 500 %'],
  [command('set_markup', {section: 'work', pct: 600}), 'Наценка вне диапазона'],
  [command('add_extra', {name: 'Вывоз', qty: 1e9, price: 1e9}), 'Слишком большая сумма'],
])('applies nothing of a reply with a command beyond the limits (%#)', (beyond, message) => {
  const {apply, desk, stored} = open();
  const before = desk.session();
  // The good markup comes first on purpose: it has to be undone or never written when the second
  // command raises.
  expect(() => apply(MARKUP, beyond)).toThrow(message);
  // The very same object, so the desk was told nothing at all.
  expect(desk.session()).toBe(before);
  expect(stored()).toEqual({work: 0, material: 0, total: 200_00});
});
