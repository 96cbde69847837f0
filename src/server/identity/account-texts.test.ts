/*
 * Checks the texts and rules around an account: which e-mail addresses are accepted, how an
 * account is labelled, and when a support number may be shown or reported as copied.
 */
import {expect, it, vi} from 'vitest';
import {accountLabel, copySupportId, isEmail, supportIdOf} from './account-texts';

/**
 * 'a@' and '.ru' take five characters, so ofLength(254) puts 249 letters between them. This hits
 * the limit exactly: 254 passes, 255 doesn't.
 */
const ofLength = (length: number) => `a@${'b'.repeat(length - 5)}.ru`;

it.each([
  ['  Ivan.Petrov+1@Mail.Example.RU ', true],
  [ofLength(254), true],
  [ofLength(255), false],
  [`${'a'.repeat(65)}@mail.ru`, false],
  ['ivan@mail.r', false],
  ['ivan@mail', false],
  ['ivan@mail..ru', false],
  ['иван@mail.ru', false],
])('takes %s for an e-mail address: %s', (text, expected) => {
  expect(isEmail(text)).toBe(expected);
});

// An empty phone with no e-mail still labels the account as connected; only null reads as not
// connected.
it.each([
  [{phone: '+79001234567', email: 'a@b.ru'}, '+79001234567 · a@b.ru'],
  [{phone: null, email: 'a@b.ru'}, 'a@b.ru'],
  [{phone: ''}, 'подключён'],
  [null, 'не подключён'],
])('labels the account %j as %s', (account, label) => {
  expect(accountLabel(account)).toBe(label);
});

it('gives only a support number of the exact form', () => {
  const numbers = ['AB 123-456', 'ab 123-456', 'AB123-456', 'AB 123456', undefined];
  const given = numbers.map(support_id => supportIdOf({phone: null, support_id}));
  expect(given).toEqual(['AB 123-456', null, null, null, null]);
});

it('reports a copy only when the clipboard has taken the number', async () => {
  const write = vi.fn();
  expect(await copySupportId(null, write)).toBe(false);
  expect(await copySupportId('AB 123-456', write)).toBe(true);
  // A single call: without a number the clipboard isn't touched.
  expect(write.mock.calls).toEqual([['AB 123-456']]);
  // A refused clipboard gives false instead of throwing.
  expect(await copySupportId('AB 123-456', () => Promise.reject(new Error('denied')))).toBe(false);
});
