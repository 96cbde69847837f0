/*
 * Checks how failures of a sync are judged: which make a retry useless, how long to wait before
 * the next, and what text is kept or shown. The errors are built by hand, and no server is called.
 * One schema error serves both as a failure to judge and as a report to hide.
 */
import {expect, test, vi} from 'vitest';
import {z} from 'zod';
import {DomainError} from '#/db/domain-error';
import {KeloError} from '#/server/errors';
import {errorText, failureReason, isPermanentTeamError, teamBackoffMs} from './failures';

const misfit = z.string().safeParse(1).error;

// 399 and 500 lie just outside the range of refusals, and 499 is its last.
test.each<[string, unknown, boolean]>([
  ['a broken rule', new DomainError('Нельзя'), true],
  ['a refusal', new KeloError('rejected', 'Нет', 400), true],
  ['the last status of a refusal', {status: 499}, true],
  ['a used-up quota', new KeloError('quota', 'Нет', 402), true],
  ...[399, 401, 408, 425, 429, 500].map((status): [string, unknown, boolean] => [
    `status ${status}`,
    {status},
    false,
  ]),
  ['no network', new KeloError('network', 'Нет сети'), false],
  ['a refusal that calls itself retryable', {retryable: true, status: 400}, false],
  ['a status that is a text', {status: '404'}, false],
  ['a reply of the wrong form', misfit, false],
  ['nothing', null, false],
])('whether %s is permanent', (_, error, permanent) => {
  expect(isPermanentTeamError(error)).toBe(permanent);
});

test('the wait doubles from 30 seconds to half an hour', () => {
  // Counts below 1 wait like the first failure. Six give 30 × 2^5 = 960, seven would give 1920 and
  // are capped, and so is 5000, where the power overflows to infinity.
  const seconds = [-1, 0, 1, 2, 3, 6, 7, 5000].map(failures => teamBackoffMs(failures) / 1000);
  expect(seconds).toEqual([30, 30, 30, 60, 120, 960, 1800, 1800]);
});

test('any failure gives a short text', () => {
  expect(errorText(new Error('я'.repeat(500)))).toBe('я'.repeat(300));
  expect(errorText('сбой')).toBe('сбой');
  expect(errorText({})).toBe('[object Object]');
});

test('the user reads neither SQL nor the report of a library', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The message with the SQL is the wrapper's; the user gets that of its cause.
  const query = new Error('Failed query: UPDATE objects', {cause: new Error('Объект перенесён')});
  expect(failureReason(query)).toBe('Объект перенесён');
  const full = new Error('Failed query: INSERT', {cause: new Error('database or disk is full')});
  expect(failureReason(full)).toContain('проверьте, есть ли свободное место');
  expect(failureReason(misfit)).toBe('ответ сервера не по контракту');
  expect(failureReason(new SyntaxError('Unexpected token'), 'Не то')).toBe('Не то');
  // The library's own words go to the console instead.
  expect(warn).toHaveBeenCalledWith('team sync', 'Unexpected token');
  warn.mockRestore();
});
