/*
 * Checks which typed and scanned texts yield an invite or cabinet code, and what the shared
 * invitation says. Each table row goes through one parser, with null for a refusal. Link rows are
 * built from JOIN_BASE and APP_JOIN, so they follow the configured server; only the share text
 * expects a fixed local origin.
 */
import {expect, it, test} from 'vitest';
import {
  APP_JOIN,
  inviteLink,
  inviteShareText,
  JOIN_BASE,
  normalizeInviteCode,
  parseInviteQr,
  parsePortalQr,
  typedInviteCode,
} from './codes';

type Case = readonly [text: string, code: string | null];

const CODE = 'ABCDEF-GH2345';

// A code needs twelve characters: 11 and 13 fail, and so do 0, 1, 8, 9 and a Cyrillic letter in
// the last place.
test.each<Case>([
  [' ab-cd ef\tgh23-45 ', CODE],
  ['ABCDEF-GH234', null],
  ['ABCDEF-GH23456', null],
  ...[...'0189Ж'].map(sign => [`ABCDEF-GH234${sign}`, null] as const),
])('the typed invite code «%s» is %s', (typed, code) => {
  expect(normalizeInviteCode(typed)).toBe(code);
});

it('keeps in the field only what a code can hold', () => {
  expect(typedInviteCode('ab0c1 d8e9f-Жgh2345.')).toBe(CODE);
});

// The six pairs would normalise to a full code, but with hyphens they take 17 characters, over the
// 16 allowed for a bare one. The lone % is a broken escape that can't be decoded.
test.each<Case>([
  [` ${JOIN_BASE}${CODE}\n`, CODE],
  [`${JOIN_BASE.replace(/^\w+/, 'https')}${CODE}?from=qr`, CODE],
  [`${JOIN_BASE.replace(/^\w+/, 'http')}${CODE}#top`, CODE],
  [`${JOIN_BASE.toUpperCase()}abcdef%20gh2345/`, CODE],
  [APP_JOIN + CODE, CODE],
  ['abc def gh2 345', CODE],
  [`${JOIN_BASE}ABCDEF`, null],
  [`${JOIN_BASE}${CODE}%`, null],
  [`${JOIN_BASE}${CODE}?${'a'.repeat(200)}`, null],
  [`https://elsewhere.example/j/${CODE}`, null],
  ['AB-CD-EF-GH-23-45', null],
  ['varnek-lk:ABCDE-FG234', null],
])('the scanned invitation «%s» is %s', (scanned, code) => {
  expect(parseInviteQr(scanned)).toBe(code);
});

// Five letters, 31 spaces and five more characters make 41, one over the limit, though the code
// inside is whole.
test.each<Case>([
  [' VARNEK-LK:abc de-fg 289 ', 'ABCDE-FG289'],
  ['ABCDEFG234', 'ABCDE-FG234'],
  [`ABCDE${' '.repeat(31)}FG234`, null],
  [CODE, null],
  ...[...'ILO01'].map(sign => [`varnek-lk:ABCDE-FG23${sign}`, null] as const),
])('the scanned code of a cabinet «%s» is %s', (scanned, code) => {
  expect(parsePortalQr(scanned)).toBe(code);
});

it('shares the code as it was given, and the link with its canonical form', () => {
  expect(inviteShareText('Север', 'abcdefgh2345', '05.03.2026, 14:30', 'ИП Орлов')).toBe(
    [
      'Приглашение от ИП Орлов в бригаду «Север» в Zurade Doda.',
      'Код: abcdefgh2345',
      `Ссылка: http://localhost:8080/j/${CODE}`,
      'Действует до 05.03.2026, 14:30.',
      'Откройте ссылку или «Ещё → Бригада → Присоединиться к чужой бригаде» и введите код.',
    ].join('\n'),
  );
  expect(inviteShareText('Север', CODE, 'завтра', null)).toMatch(/^Приглашение в бригаду «Север»/);
  expect(() => inviteLink('ABC')).toThrow('Неверный код приглашения');
});
