/*
 * A table of sync statuses, with the lines and the retry title that syncView makes of them. The
 * rows name only the fields that depart from a status at rest. The kind of a line and needsSignIn
 * are not compared.
 */
import {expect, test} from 'vitest';
import {ANOTHERS_BOOKS, ANOTHERS_BOOKS_ADVICE} from '#/sync/pass/space';
import type {TeamStatusView} from '#/sync/sync-status';
import {syncView} from './sync-view';

/**
 * The reason has no full stop, and the text below shows that one is added.
 */
const held = {entity: 'outputs', id: 'o1', reason: 'Нет файла фото'};
const HELD_TEXT =
  'Не отправлено записей: 1. Нет файла фото. Исправьте запись (например, добавьте фото заново) - она уйдёт сама.';
const SIGNED_OUT = [
  'Обмен с вашими устройствами стоит - войдите в аккаунт',
  'Данные на телефоне сохранены и уйдут сами, когда войдёте.',
];

// Held records are counted in waiting too: 3 waiting with 1 held leaves 2 to send, and 1 with 1
// held leaves none, so that line falls away. The retry at 22:30 UTC is told as 01:30 of the next
// day, so the expected text supposes a zone three hours ahead. Being signed out matters only when
// something waits or the sync has stopped, and it then hides the conflict's own reason. Another's
// books come before the conflict as well, and offer no retry.
test.each<[Partial<TeamStatusView>, texts: string[], retry: string | null]>([
  [{}, ['Кабинет на ПК: записи по объектам отправлены'], null],
  [{waiting: 3}, ['Кабинет на ПК · Ждут отправки: 3'], null],
  [
    {waiting: 3, retryAt: '2026-03-04T22:30:00.000Z', lastError: 'Нет связи'},
    ['Кабинет на ПК', 'Ждут отправки: 3 · следующая попытка 05.03.2026 01:30 · Нет связи'],
    'Повторить сейчас',
  ],
  [{waiting: 1, quarantined: [held]}, ['Кабинет на ПК', HELD_TEXT], 'Повторить сейчас'],
  [
    {waiting: 3, quarantined: [held]},
    ['Кабинет на ПК', 'Ждут отправки: 2', HELD_TEXT],
    'Повторить сейчас',
  ],
  [
    {status: 'conflict', waiting: 3},
    [
      'Обмен с вашими устройствами стоит - нажмите «Повторить»',
      'Сервер не принял изменения. Данные на телефоне сохранены.',
    ],
    'Повторить',
  ],
  [
    {status: 'conflict', lastError: 'Нужна сверка.'},
    [
      'Обмен с вашими устройствами стоит - нажмите «Повторить»',
      'Сервер не принял изменения: Нужна сверка. Данные на телефоне сохранены.',
    ],
    'Повторить',
  ],
  [
    {status: 'conflict', clash: {entity: 'objects', id: 'o1', deleted: true}},
    [
      'Обмен с вашими устройствами стоит - нажмите «Повторить»',
      'Сервер не принял изменения. Данные на телефоне сохранены.',
      'Объект · Дом',
      'Удалено на другом вашем устройстве. «Повторить» уберёт это и здесь, новые записи останутся. Если там начали с нуля, а прежние записи нужны, сначала сохраните копию: «Ещё → Данные и копии».',
    ],
    'Повторить',
  ],
  [
    {status: 'conflict', clash: {entity: 'objects', id: 'o1'}},
    [
      'Обмен с вашими устройствами стоит - нажмите «Повторить»',
      'Сервер не принял изменения. Данные на телефоне сохранены.',
      'Объект · Дом',
      '«Повторить» оставит последнюю правку каждой записи, изменённой на двух устройствах, а остатки материала сложит.',
    ],
    'Повторить',
  ],
  [{isSignedOut: true}, ['Кабинет на ПК: записи по объектам отправлены'], null],
  [{isSignedOut: true, waiting: 3}, SIGNED_OUT, null],
  [{isSignedOut: true, status: 'conflict', lastError: 'Войдите в аккаунт'}, SIGNED_OUT, null],
  [
    {status: 'conflict', lastError: ANOTHERS_BOOKS},
    ['Кабинет на ПК: другой аккаунт', ANOTHERS_BOOKS_ADVICE],
    null,
  ],
])('the web cabinet with %j', (state, texts, retry) => {
  const all: TeamStatusView = {
    isSignedOut: false,
    status: 'ok',
    lastError: null,
    retryAt: null,
    waiting: 0,
    quarantined: [],
  };
  // The name is passed only for rows with a clash; without it syncView leaves out both the name
  // and the advice on settling.
  const view = syncView({...all, ...state}, state.clash && 'Объект · Дом');
  expect(view.lines.map(({text}) => text)).toEqual(texts);
  expect(view.retry).toBe(retry);
});
