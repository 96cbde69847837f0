import {expect, test} from 'vitest';
import {teamNotice} from '#/server/attention/team-notice';
import {crewOwner, joinCrew} from '../../../tests/server/crew';
import {testStandIn} from '../../../tests/server/stand-in';
import {loadCrews} from './crew-list';

/** At 60 % and its own expense, with 70 ₽ a metre and material of the owner's alone in the house. */
async function openReturn() {
  const standIn = testStandIn();
  const owner = await crewOwner(standIn);
  const {db, deps, team, space, house, garage, works} = owner;
  const objects = [house.id, garage.id];
  const first = await joinCrew(owner, {objects});
  await team.saveMaterialTerms(space, first.id, 'member');
  await team.saveMaterialTerms(space, first.id, 'given_only', house.id);
  const agreed = {work_type_id: works.chasing, mode: 'fixed', value: 70_00} as const;
  await team.saveRates(space, first.id, [agreed], house.id);

  // Reads what applies in the order crew, house, garage, for the terms as for the prices; the
  // 70_00 saved for the house reads as 70.
  const agreements = async (crew: string) => {
    const {mode, objects: exceptions} = await team.materialTerms(space, crew);
    const rates = await Promise.all(
      [null, ...objects].map(object => team.rates(space, crew, object)),
    );
    return {
      terms: [mode, ...exceptions.map(one => one.mode)],
      prices: rates.map(list => list.map(rate => (rate.brigade_price ?? 0) / 100)),
    };
  };
  const before = await agreements(first.id);
  await team.revoke(space, first.id);
  const again = async () => (await joinCrew(owner, {objects, share: null, name: 'Снова'})).id;
  const load = () => loadCrews(db, team, space, deps);
  return {...owner, again, load, agreements, before};
}

test('a crew that joins again works on the terms that it had, and the owner reads of it till it leaves', async () => {
  const {db, team, space, again, load, agreements, before} = await openReturn();
  const crew = await again();
  expect(before).toEqual({
    terms: ['member', 'given_only', 'member'],
    prices: [
      [210, 54],
      [210, 70],
      [210, 54],
    ],
  });
  // Without this difference, the equality after the load would prove nothing.
  expect(await agreements(crew)).not.toEqual(before);
  await load();
  expect(await agreements(crew)).toEqual(before);
  await load();
  expect(teamNotice(db)).toMatch('Бригада «Снова» снова работает у вас');
  // Once every crew that the notice fits is revoked, the next load clears it.
  await team.revoke(space, crew);
  await load();
  expect(teamNotice(db)).toBeNull();
});

test.each([0, 1, 2, 3])('also when the answer to change %i is lost', async lost => {
  const {standIn, again, load, agreements, before} = await openReturn();
  const crew = await again();
  let changes = 0;
  standIn.faults.add(
    /^PUT /,
    async (request, pass) => {
      // The request goes through first, so the change is made and only its answer is lost.
      const answer = await pass(request);
      if (changes++ === lost) throw new TypeError('Network request failed');
      return answer;
    },
    Infinity,
  );
  await load();
  // A load that failed midway leaves the crew marked as begun; that mark lets this one go on, even
  // if the crew already looks settled.
  await load();
  expect(await agreements(crew)).toEqual(before);
});

test('what the owner has settled anew stays, before the first look and after it', async () => {
  const {team, space, house, again, load, agreements} = await openReturn();
  const crew = await again();
  // Set before any load, this makes the new crew count as settled, so nothing is taken over.
  await team.saveMaterialTerms(space, crew, 'compensate');
  const settled = await agreements(crew);
  await load();
  expect(await agreements(crew)).toEqual(settled);

  await team.revoke(space, crew);
  const third = await again();
  await load();
  // The load above has marked this crew as done, so the next one doesn't touch its terms.
  await team.saveMaterialTerms(space, third, 'inherit', house.id);
  const now = await agreements(third);
  await load();
  expect(await agreements(third)).toEqual(now);
});
