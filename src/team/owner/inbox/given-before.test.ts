/*
 * Runs each request through givenBefore twice, before and after a handover of 40 m, so the
 * handover alone accounts for the change from null to a warning. The cases then vary the name,
 * terms, status and crew.
 */
import {expect, test} from 'vitest';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {uuid} from '../../../../tests/server/team-replies';
import {itemLine, openOwnerBooks} from '../../../../tests/team/owner-books';
import {givenBefore} from './given-before';

const WARNING =
  'Вы уже передали бригаде: Кабель 40 м. Проверьте, не это ли она внесла как закупку: тогда вы заплатите за свой материал.';

test.each<[string, Partial<OwnerRequest>, warns: boolean]>([
  ['of the same name', {}, true],
  [
    'spelt otherwise',
    {lines: [itemLine({name: 'кабель  (м)'}), itemLine({name: 'КАБЕЛЬ '})]},
    true,
  ],
  ['of something else', {lines: [itemLine({name: 'Гофра'})]}, false],
  ['for which the owner pays nothing', {material_terms: 'member'}, false],
  ['that is accepted already', {status: 'approved'}, false],
  ['of another crew', {member_id: uuid(7)}, false],
])('a purchase %s', (_, changes, warns) => {
  const {db, hand, purchase} = openOwnerBooks();
  const request = purchase({status: 'pending', ...changes});
  expect(givenBefore(db, request)).toBeNull();
  hand(40);
  // The quantity carries a non-breaking space, replaced here to match WARNING; null stays null for
  // the silent cases.
  expect(givenBefore(db, request)?.replaceAll('\u00a0', ' ') ?? null).toBe(warns ? WARNING : null);
});
