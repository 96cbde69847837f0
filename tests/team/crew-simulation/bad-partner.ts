import type {SharedSpaces} from '#/server/formats/team/crews';
import type {ControlledStandIn} from '../../server/controls';
import {CHASING, HOUSE, SPACE} from '../member-books';

/** Has both members work for another owner, too, whose one object no phone can mirror. */
export function addBadPartner({faults}: ControlledStandIn): void {
  const spaces = '/razu/shared/spaces';
  // 9e15 is still below the largest safe integer, about 9.007e15, so JSON carries it exactly, but
  // the price of two units is already beyond it.
  const works = [{...CHASING, price: 9e15}];
  const dacha = {id: HOUSE, name: 'Дача'};
  faults.add(
    `GET ${spaces}`,
    async (request, pass) => {
      // The real answer is fetched first and a failed one goes through as it is, so other faults
      // on this route keep their effect.
      const response = await pass(request);
      if (!response.ok) return response;
      const answer = (await response.json()) as SharedSpaces;
      return Response.json({...answer, spaces: [{id: SPACE, name: 'Петров'}, ...answer.spaces]});
    },
    Infinity,
  );
  faults.answer(
    `GET ${spaces}/${SPACE}/objects`,
    200,
    {objects: [{...dacha, address: null}]},
    Infinity,
  );
  faults.answer(
    `GET ${spaces}/${SPACE}/objects/${HOUSE}`,
    200,
    {...dacha, works, materials: []},
    Infinity,
  );
}
