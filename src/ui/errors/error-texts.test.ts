/*
 * Checks how errors become the title, text and flags of a dialog. The table goes through the kinds
 * of error that `describeError` tells apart, and the tests after it pin the limits on how deep
 * causes are read and how long the text may grow. Nested errors come from `chain`, which builds
 * them from plain messages.
 */
import {describe, expect, it} from 'vitest';
import {BackupError} from '#/backup/backup-error';
import {DomainError} from '#/db/domain-error';
import {NO_ROOM} from '#/db/engine-message';
import {KeloError} from '#/server/errors';
import {describeError, isShareBusy, SHARE_BUSY_TITLE, withCause} from './error-texts';

/** An error with these messages, each caused by the next. */
function chain(...messages: string[]): Error {
  // Builds from the outside in: `chain('a', 'b')` is an error `a` whose cause is `b`. The last one
  // gets no options, so it has no cause and the recursion ends.
  const [message, ...causes] = messages;
  return new Error(message, causes.length > 0 ? {cause: chain(...causes)} : undefined);
}

/**
 * Carries a prefix before the known words, since they are searched for within the message and not
 * compared with the whole of it.
 */
const BUSY = 'Error: Another share request is being processed now';

it.each([
  ['a busy share sheet', chain('share failed', BUSY), {title: SHARE_BUSY_TITLE}],
  [
    'a broken rule',
    new DomainError('Материал не найден'),
    {title: 'Проверьте данные', message: 'Материал не найден'},
  ],
  [
    'a missing consent',
    new KeloError('consent', 'Нужно согласие'),
    {title: 'Нужно согласие на распознавание', message: 'Нужно согласие', asksConsent: true},
  ],
  [
    'a lost connection, without the device’s words',
    new KeloError('network', 'нет связи с сервером (TypeError: Failed to fetch)'),
    {title: 'Нет связи с сервером', message: 'Проверьте интернет и попробуйте ещё раз.'},
  ],
  [
    'a silent server',
    new KeloError('network', 'сервер не ответил вовремя'),
    {title: 'Нет связи с сервером', message: 'сервер не ответил вовремя'},
  ],
  [
    'a used-up quota',
    new KeloError('quota', 'Лимит исчерпан', 402),
    {title: 'Сервер', message: 'Лимит исчерпан'},
  ],
  [
    'an unforeseen error',
    chain('no such table', 'disk I/O'),
    {title: 'Ошибка', message: 'no such table\nПричина: disk I/O', unexpected: true},
  ],
  ['an error without words', new Error(''), {title: 'Ошибка', message: '', unexpected: true}],
  [
    'something raised that is no error',
    'timeout',
    {title: 'Ошибка', message: 'Что-то пошло не так', unexpected: true},
  ],
  [
    'a full disk',
    chain('Failed query', 'database or disk is full'),
    {message: `${NO_ROOM}\nПричина: Failed query\nПричина: database or disk is full`},
  ],
  ['nothing at all', undefined, {message: 'Что-то пошло не так'}],
])('tells the user of %s', (_, error, dialog) => {
  // Compares only the fields that a row names, so a row without `unexpected` says nothing about
  // that flag.
  expect(describeError(error)).toMatchObject(dialog);
});

it('shows a refused copy as it is, and as nothing unforeseen', () => {
  const refusal = new BackupError('архив зашифрован', {cause: new Error('flag 1')});
  // Strict where the table is not: neither the cause `flag 1` in the text nor an `unexpected` flag
  // may turn up.
  expect(describeError(refusal)).toEqual({title: 'Ошибка', message: 'архив зашифрован'});
});

describe('withCause', () => {
  it('names three causes at most and none twice', () => {
    // The three causes read are `a`, `b` and `c`. The first repeats the message and is skipped but
    // still counts, so `d` and `e` are not reached.
    expect(withCause(chain('a', 'a', 'b', 'c', 'd', 'e'))).toBe('a\nПричина: b\nПричина: c');
  });

  it('stays short enough to be read', () => {
    // Uncut it would be 300 + 1 for the line break + 9 for the prefix + 300 = 610 characters.
    expect(withCause(chain('x'.repeat(300), 'y'.repeat(300)))).toHaveLength(400);
  });
});

it('looks for the busy share sheet three causes deep', () => {
  // Here the busy message is the third cause and is still read; in the next line it is the fourth.
  expect(isShareBusy(chain('a', 'b', 'c', BUSY))).toBe(true);
  expect(isShareBusy(chain('a', 'b', 'c', 'd', BUSY))).toBe(false);
  expect(isShareBusy(null)).toBe(false);
});
