/*
 * Checks the push token and preference calls against the exact requests they send, and that bad
 * arguments are refused before anything reaches the wire.
 */
import {expect, test} from 'vitest';
import type {PushProvider} from '#/server/formats/notify';
import {wire} from '../../../tests/server/wire';

const JSON_TYPE = 'Content-Type: application/json';

test('each call is one request', async () => {
  const prefs = {groups: [], channels: {max: false, email: true}};
  const {client, lines} = wire(prefs);
  // 4096 characters is the longest token allowed, so this one must pass whole.
  const longest = 'x'.repeat(4096);
  await client.notify.putPushToken('fcm', longest);
  await client.notify.deletePushToken('rustore');
  expect(await client.notify.prefs()).toEqual(prefs);
  expect(await client.notify.savePrefs({news: {email: true}})).toEqual(prefs);
  expect(lines).toEqual([
    ...['PUT /push/token', JSON_TYPE, `{"provider":"fcm","token":"${longest}"}`],
    'DELETE /push/token?provider=rustore',
    'GET /notify/prefs',
    ...['PUT /notify/prefs', JSON_TYPE, '{"groups":{"news":{"email":true}}}'],
  ]);
});

test('a wrong provider or token is refused before sending', async () => {
  const {client, lines} = wire();
  // The methods are taken off their object here, so they must work without `this`.
  const {putPushToken, deletePushToken} = client.notify;
  // The cast gets past the type check. Put into the query as it is, this value would add a second
  // parameter, `all=1`.
  const unknown = 'fcm&all=1' as PushProvider;
  // The token is wrong as well, but the provider is checked first and its message wins.
  await expect(putPushToken(unknown, '')).rejects.toThrow('Неизвестный поставщик push');
  await expect(deletePushToken(unknown)).rejects.toThrow('Неизвестный поставщик push');
  // Lengths 0 and 4097 lie just outside the allowed range.
  for (const token of ['', 'x'.repeat(4097)]) {
    await expect(putPushToken('fcm', token)).rejects.toThrow('Некорректный push-токен');
  }
  expect(lines).toEqual([]);
});
