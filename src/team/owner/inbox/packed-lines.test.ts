/*
 * Checks that packedLines asks about a quantity when the crew's reserve could cover it as whole
 * sacks, and keeps quiet when it could not.
 */
import {expect, test} from 'vitest';
import {addGiven} from '#/ledger/crews/reserve';
import {uuid} from '../../../../tests/server/team-replies';
import {CREW, openOwnerBooks} from '../../../../tests/team/owner-books';
import {packedLines} from './packed-lines';

// Two sacks of 30 kg are 60 kg: a crew with 60 kg may have used them.
test.each([
  [60, true],
  [2, false],
])('whether 2 kg were sacks is asked of a crew that holds %d kg: %s', (qty, asked) => {
  const {db, deps, house, material, work} = openOwnerBooks();
  const ref = material({name: 'Ротбанд 30 кг', unit: 'кг'});
  const given = {member_id: CREW, object_id: house, material_id: ref, part: 'own', qty} as const;
  addGiven(db, {id: deps.newId(), ...given, source: 'handover', ref_id: uuid(902)}, deps.now());
  const materials = [{ref, name: 'Ротбанд 30 кг', unit: 'кг', qty: 2}];
  expect(packedLines(db, work({status: 'pending', materials})).size > 0).toBe(asked);
});
