/*
 * Checks what is derived from members and invites: the order, names and status of rows, free
 * colours and places, and the marks on objects. The first two tests share ROWS, which holds every
 * kind of row; the others build their own input.
 */
import {expect, it, test} from 'vitest';
import type {Invite, Member} from '#/server/formats/team/crews';
import {
  brigadeMapOf,
  crewRows,
  crewStatus,
  freeColor,
  freeSlots,
  goneCrews,
  sameObjects,
} from './crew-rows';

/**
 * Built in local time, with months counted from 0, so the expected 05.03.2026, 00:07 doesn't
 * depend on the time zone.
 */
const EXPIRY = new Date(2026, 2, 5, 0, 7).toISOString();

function member(id: string, own: Partial<Member> = {}): Member {
  return {id, account_id: 2, name: null, revoked_at: null, objects: ['house'], pending: 0, ...own};
}

function invite(id: string, own: Partial<Invite> = {}): Invite {
  return {id, code: 'ABCDEF-GH2345', objects: ['house'], expires_at: EXPIRY, name: null, ...own};
}

/**
 * The revoked crew is passed in first, so its last place in the rows must come from crewRows.
 */
const ROWS = crewRows(
  [
    member('gone', {revoked_at: EXPIRY, pending: 1, color: 2}),
    member('north', {name: ' Север ', pending: 2, color: 0, objects: ['house', 'shed']}),
    member('south', {name: ' ', color: 1}),
  ],
  [invite('asked', {color: 3})],
);

it('lists crews at work, invites and revoked crews, and calls the nameless by their place', () => {
  expect(ROWS.map(row => [row.label, crewStatus(row)])).toEqual([
    ['Север', 'работает · ждут решения: 2'],
    ['Бригада 2', 'работает'],
    ['Бригада 3', 'ждёт входа по коду до 05.03.2026, 00:07'],
    ['Бригада 4', 'доступ отозван · ждут решения: 1'],
  ]);
});

it('gives a revoked crew neither a colour nor a mark on objects', () => {
  const north = {id: 'north', name: 'Север', color: 0};
  // Live rows hold 0, 1 and 3, so the revoked crew's 2 is the first free one.
  expect(freeColor(ROWS)).toBe(2);
  expect(Object.fromEntries(brigadeMapOf(ROWS))).toEqual({
    house: [
      north,
      {id: 'south', name: 'Бригада 2', color: 1},
      {id: 'asked', name: 'Бригада 3', color: 3, invite: true},
    ],
    shed: [north],
  });
});

// The crews before and again share account 2, the default of member(); account 3 has nobody at
// work.
test('who joined again isn’t gone', () => {
  const rows = crewRows(
    [
      member('before', {revoked_at: EXPIRY}),
      member('stranger', {revoked_at: EXPIRY, account_id: 3}),
      member('again'),
    ],
    [invite('asked')],
  );
  expect(goneCrews(rows).map(({id}) => id)).toEqual(['stranger']);
});

// Three crews and an invite make four, one over the limit, and the places left stop at 0 instead
// of -1.
test.each([
  [0, 0, 3],
  [1, 1, 1],
  [2, 1, 0],
  [3, 1, 0],
])('%i crews and %i invites leave %i places, whoever was revoked', (crews, invites, slots) => {
  const members = Array.from({length: crews}, () => member('at work'));
  const open = Array.from({length: invites}, () => invite('open'));
  expect(freeSlots(crewRows([member('gone', {revoked_at: EXPIRY}), ...members], open))).toBe(slots);
});

// The lengths are compared too: a alone is among a and b, yet it isn't the same choice.
test.each([
  [['b', 'a'], true],
  [['a'], false],
  [['a', 'c'], false],
])('ticking %j leaves the objects a and b as they were: %s', (ticked, isSame) => {
  expect(sameObjects(ticked, ['a', 'b'])).toBe(isSame);
});
