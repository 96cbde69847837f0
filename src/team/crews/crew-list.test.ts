/*
 * Checks that a sync pass on the owner's second device puts a crew on its object, and that a later
 * pass takes it off.
 */
import {expect, test} from 'vitest';
import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {withCrew} from '../../../tests/server/crew';
import {nextOwnerDevice} from '../../../tests/team/owner-device';

test("the owner's other device knows of his crews since its first pass, and of a removed one since the next", async () => {
  const {standIn, owner, member, space} = await withCrew();
  const tablet = await nextOwnerDevice(standIn, space);
  const crews = () =>
    readBrigadeMap(tablet.db)
      .get(owner.house.id)
      ?.map(({name}) => name);

  await tablet.pass();
  expect(crews()).toEqual(['Электрики']);

  await owner.team.revoke(space, member.id);
  await tablet.pass();
  // An object left without crews has no entry, rather than an empty list.
  expect(crews()).toBeUndefined();
});
