/*
 * Checks what groupsBlock makes of views built by buildView. The first table varies the sign-in
 * and the bound channels, and expects one hint and the switches that can be on. The second varies
 * the push state, the server's word and the platform, and expects the right answer on missing
 * push.
 */
import {expect, test} from 'vitest';
import {buildView} from '#/notify/prefs/view';
import type {NotifyPrefs} from '#/server/formats/notify';
import type {BlockState} from './groups-block';
import {groupsBlock} from './groups-block';

function blockOf(server: Omit<NotifyPrefs, 'groups'> | null, state: Partial<BlockState>) {
  // A null server stays null, as before the settings have loaded; otherwise a case names only the
  // fields it is about.
  const view = buildView(server && {groups: [], ...server}, {brigade: {max: true, email: true}});
  const localPush = {fcm: null, rustore: null};
  return groupsBlock({view, signedIn: true, localPush, platform: 'android', ...state});
}

const channels = {max: true, email: true};

// Signed out, only the phone is usable even though both other channels are given as bound.
test.each([
  [false, channels, ['phone'], 'MAX и почта - после входа в аккаунт («Ещё → Профиль и план»).'],
  [true, null, ['phone'], 'MAX и почта появятся, когда настройки загрузятся с сервера.'],
  [
    true,
    {...channels, max: false},
    ['phone', 'email'],
    'MAX не привязан: войдите через MAX в «Профиль и план».',
  ],
  [
    true,
    {...channels, email: false},
    ['phone', 'max'],
    'Почта не привязана: добавьте её в «Профиль и план».',
  ],
])('signed in: %s, with %j bound, only %j can be on', (signedIn, bound, usable, hint) => {
  const {hints, groups} = blockOf(bound && {channels: bound}, {signedIn});
  const {switches} = groups[0]!;
  expect(hints).toEqual([hint]);
  expect(switches.filter(({on}) => on).map(({channel}) => channel)).toEqual(usable);
  // MAX and email are chosen for this group, so a switch may be off only because its channel can't
  // be used.
  expect(switches.every(({on, enabled}) => on === enabled)).toBe(true);
});

// The third row has an FCM token, yet push counts as missing because the server says false. The
// last two rows differ in the platform alone, and only Android gets the offer.
test.each([
  [null, null, undefined, 'android', false, false],
  [false, true, true, 'android', false, false],
  [true, false, false, 'android', true, false],
  [false, false, true, 'android', true, true],
  [false, false, true, 'ios', true, false],
])(
  'tokens %s and %s, the server says %s, on %s',
  (fcm, rustore, push, platform, noPush, offersRustore) => {
    const block = blockOf({channels, push}, {localPush: {fcm, rustore}, platform});
    expect(block).toMatchObject({hints: [], noPush, offersRustore});
  },
);
