/*
 * Checks what the store's banner offers, what a check by hand finds, and what the button says
 * during a download. The store's answers come from readAvailability over a made-up reply, the
 * server's from build, and the tables pair them to show which of the two decides.
 */
import {expect, it, test} from 'vitest';
import type {Availability} from '#/update/store/flow';
import {readAvailability} from '#/update/store/flow';
import {build, INSTALLED, storeCheck} from '../../tests/update/builds';
import {foundInStore, installingLabel, storeOffer} from './offers';

const available = readAvailability(storeCheck());
const nameless = readAvailability(storeCheck({versionName: ''}));
const unavailable: Availability = {kind: 'unavailable', error: 'error'};
const none: Availability = {kind: 'none'};

const noted = (code: number) => build(code, {notes: 'Новое'});
/**
 * The name comes with its leading space, so a nameless version must leave no space at the title's
 * end.
 */
const offer = (code: number, name: string, notes = '') => ({
  code,
  title: `Доступна новая версия${name}`,
  notes,
});

// Each row gives the store's answer, the server's record, the code put off and the banner
// expected. Putting off 46 doesn't hide the store's 45.
test.each([
  ['the notes of the same build', available, noted(45), 0, offer(45, ' 2.0', 'Новое')],
  ['no notes of another', available, noted(46), 46, offer(45, ' 2.0')],
  ['no name', nameless, null, 0, offer(45, '')],
  ["the server's record without a store", unavailable, noted(46), 0, offer(46, ' 1.46', 'Новое')],
  ['nothing without either', unavailable, null, 0, null],
  ['nothing that the store lacks', none, noted(46), 0, null],
  ['nothing before the store has answered', null, noted(46), 0, null],
  ['nothing that was put off', available, null, 45, null],
])("the store's banner shows %s", (_, store, info, dismissed, shown) => {
  expect(storeOffer(store, info, dismissed)).toEqual(shown);
});

const offline = new Error('offline');

function checkByHand(store: Availability, server: ReturnType<typeof build> | Error) {
  const asked = server instanceof Error ? Promise.reject(server) : Promise.resolve(server);
  return foundInStore(Promise.resolve(store), asked, INSTALLED);
}

// The server's failure matters only when the store is unavailable; a store that has answered, even
// with 'none', settles it.
test.each([
  [available, offline, '2.0'],
  [nameless, build(46), 'новая'],
  [unavailable, build(46, {min_code: 46}), '1.46'],
  [unavailable, build(INSTALLED), null],
  [none, build(46), null],
  [none, offline, null],
])('a check by hand with %j and %j finds %s', async (store, server, name) => {
  expect(await checkByHand(store, server)).toEqual(name && {channel: 'rustore', name});
});

it('fails a check by hand that reached nobody', async () => {
  await expect(checkByHand(unavailable, offline)).rejects.toBe(offline);
});

// 0.996 rounds to 100 % yet still counts as downloading; only a full 1 changes the label.
test.each([
  [null, 'Скачиваю…'],
  [0, 'Скачиваю 0 %'],
  [0.996, 'Скачиваю 100 %'],
  [1, 'Открываю установку…'],
])('the button at %s reads %s', (fraction, label) => {
  expect(installingLabel(fraction)).toBe(label);
});
