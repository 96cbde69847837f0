/*
 * Checks how a picker's value leads to a personal or a crew object, which crew objects are
 * offered, and what a dictation on one of them is given. Each test shares objects into an empty
 * database and asks the routing functions directly.
 */
import {expect, it} from 'vitest';
import {teamState} from '#/db/schema/team';
import {teamObjectKey} from '#/ledger/crews/object-key';
import {routeTarget, sameNameTeamObject, teamObjectChoices, teamVoiceJob} from './targets';
import {memoryDb} from '../../../../tests/support';
import {CABLE, shareObject, SOCKET, SPACE} from '../../../../tests/team/shared-object';

// The second object has no works, so it is offered for purchases only, and its label has no quoted
// brigade name. Once the member keeps local objects, nothing is offered.
it('offers for work only the objects with a price list, and none that have a mirror', () => {
  const db = memoryDb();
  shareObject(db);
  shareObject(db, {number: 2, name: 'Баня', brigade: null, works: []});
  const labels = (kind: 'work' | 'purchase') => teamObjectChoices(db, kind).map(({label}) => label);
  const house = 'Бригада «Электрики» · Дом 1-й - уйдёт владельцу на проверку';
  expect(labels('work')).toEqual([house]);
  expect(labels('purchase')).toEqual(['Бригада · Баня - уйдёт владельцу на проверку', house]);

  db.update(teamState).set({member_local: 1}).run();
  expect(labels('purchase')).toEqual([]);
});

// An incomplete key isn't an error: it is taken as a personal id and handed back unchanged.
it.each(['', 'own-object', 'team:', `team:${SPACE}`, `team:${SPACE}:`, 'team::object'])(
  'takes «%s» for an object of the user',
  value => expect(routeTarget(memoryDb(), value)).toEqual({kind: 'personal', objectId: value}),
);

it('dictates on a crew object with its own prices, as long as the member has it', () => {
  const db = memoryDb();
  const {object_id} = shareObject(db);
  const key = teamObjectChoices(db)[0]!.value;
  // A work without a price is passed on with 0.
  expect(teamVoiceJob(db, key)).toMatchObject({
    object_id: key,
    team: {space: SPACE, object_id},
    ctx: {works: [CABLE, {...SOCKET, price: 0}], materials: [], norms: []},
  });
  expect(teamVoiceJob(db, 'own-object')).toBeNull();
  // This key is well formed but names no object the member has, so it throws, whereas a personal
  // id gives null.
  expect(() => teamVoiceJob(db, teamObjectKey(SPACE, SPACE))).toThrow('Объект бригады недоступен');
});

it('finds the crew object of a name that is only written otherwise', () => {
  const db = memoryDb();
  const house = shareObject(db);
  // Case, spacing, the ordinal's ending and the full stop don't matter; the number does.
  expect(sameNameTeamObject(db, 'дом 1 ый.')).toEqual(house);
  expect(sameNameTeamObject(db, 'Дом 2-й')).toBeNull();
});
