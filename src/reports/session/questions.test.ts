import {expect, it} from 'vitest';
import type {SentPeriod} from '#/reports/records/records';
import {tellNothingNew} from './questions';

const march = {from: '2026-03-01', to: '2026-03-31'};
const change = (now: number) => ({id: 'march', period: march, inReport: 1_000_00, now});
const version: SentPeriod = {id: 'march', ...march};

it.each<[string, SentPeriod[], number[], RegExp]>([
  ['more was done in its days', [], [1_500_00], /^За 01.* записано ещё на 500/],
  ['it left some work out', [version], [900_00], /^Невыставленное относится/],
  ['a day of it was deleted', [], [900_00], /^С последнего.* Но отчёт за 01.* ждёт новой версии/],
  ['it stands as sent', [], [], /^С последнего отчёта ничего не записано. Отчёт можно/],
])('where nothing is new, names the sent bill if %s', (_, versions, sums, expected) => {
  const opened: string[] = [];
  tellNothingNew(
    (title, message, buttons) => {
      expect(message).toMatch(expected);
      buttons?.find(({text}) => text?.startsWith('Открыть за'))?.onPress?.();
    },
    {versions, changes: sums.map(change), ahead: null},
    {open: id => opened.push(id), begin: null},
  );
  expect(opened).toHaveLength(versions.length + sums.length > 0 ? 1 : 0);
});
