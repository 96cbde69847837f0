/*
 * Calls the dialog functions with a fake `ask`, then checks the wording it was given and presses
 * buttons through their `onPress`. No dialog is shown, so the tests see just the title, message
 * and buttons that were passed. The cases for `tellNothingNew` start from one empty state and add
 * what each is about.
 */
import {expect, it, vi} from 'vitest';
import type {SentPeriod} from '#/reports/records/records';
import type {Ask} from './questions';
import {askToForgive, askToWithdraw, tellNothingNew} from './questions';

const march = {from: '2026-03-01', to: '2026-03-31'};
/**
 * Sums are in kopecks. Against the 1 000 ₽ in the report, a `now` of 1_500_00 is 500 ₽ more and
 * one of 900_00 is 100 ₽ less.
 */
const change = (now: number) => ({id: 'march', period: march, inReport: 1_000_00, now});
const version: SentPeriod = {id: 'march', ...march};

const NOTHING = {versions: [], takenOut: [], changes: [], ahead: null, crewsWait: false};

it.each<[string, Partial<Record<'versions' | 'takenOut', SentPeriod[]>>, number[], RegExp]>([
  ['more was done in its days', {}, [1_500_00], /^За 01.* записано ещё на 500/],
  ['it lacks some work', {versions: [version]}, [900_00], /^Невыставленное относится/],
  ['work was taken out of it', {takenOut: [version]}, [], /^С последнего.* Работы, убранные из/],
  ['a day of it was deleted', {}, [900_00], /^С последнего.* Но отчёт за 01.* ждёт новой версии/],
  ['it stands as sent', {}, [], /^С последнего отчёта ничего не записано. Отчёт можно/],
])('where nothing is new, names the sent bill if %s', (_, named, sums, expected) => {
  const opened: string[] = [];
  tellNothingNew(
    (title, message, buttons) => {
      expect(message).toMatch(expected);
      buttons?.find(({text}) => text?.startsWith('Открыть за'))?.onPress?.();
    },
    {...NOTHING, ...named, changes: sums.map(change)},
    {open: id => opened.push(id), begin: null},
  );
  // A row names one report at most, so one button opens it; the last row names none and has no
  // such button.
  expect(opened).toHaveLength(Object.keys(named).length + sums.length > 0 ? 1 : 0);
});

it('leads to a new bill for a room that waits, also where an earlier bill is to go out anew', () => {
  const begin = vi.fn();
  // 900_00 bills less than the report, so nothing counts as late; with `begin` given, what was
  // taken out gets its own sentence about the new report.
  const told = {...NOTHING, takenOut: [version], changes: [change(900_00)]};
  tellNothingNew(
    (title, message, buttons) => {
      expect(message).toMatch(
        /ждёт новой версии: отправьте её\. Убранное .* новый отчёт предложит/,
      );
      buttons?.find(({text}) => text === 'Новый отчёт')?.onPress?.();
    },
    told,
    {open: vi.fn(), begin},
  );
  expect(begin).toHaveBeenCalled();
});

it('says what is new, but has yet to be accepted from crews', () => {
  const ask = vi.fn();
  tellNothingNew(ask, {...NOTHING, crewsWait: true}, {open: vi.fn(), begin: null});
  expect(ask.mock.calls[0]![1]).toMatch(/^Записи бригад ждут приёмки/);
});

it.each([true, false])('names the file that the customer keeps, if there is one: %s', isFile => {
  const ask = vi.fn();
  askToWithdraw(ask, {period: march, isLink: false, isVerbal: !isFile}, vi.fn());
  expect(/Файл.* у него останется/.test(ask.mock.calls[0]![1] as string)).toBe(isFile);
});

it('asks before a rest is forgiven that the customer has only just read of', () => {
  const forgive = vi.fn();
  const payment = {status: 'sent', billed: 3_380_00, paid: 1_600_00} as const;
  const ask = vi.fn<Ask>();
  askToForgive(ask, payment, forgive);
  expect(forgive).toHaveBeenCalledOnce();
  // Without `isUnanswered` the rest was forgiven at once. Now `ask` is called instead, and
  // `forgive` stays at one call because no button is pressed.
  askToForgive(ask, {...payment, isUnanswered: true}, forgive);
  expect(ask).toHaveBeenCalledOnce();
  expect(forgive).toHaveBeenCalledOnce();
});
