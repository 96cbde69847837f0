/*
 * Checks which of the owner's materials are proposed for a crew's line, which lines of a request
 * get a choice, and when the choice is shown at all. The tests share one list of materials, whose
 * ids count up from uuid(20) in list order, so cases can refer to a material by number.
 */
import {describe, expect, it} from 'vitest';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {uuid} from '../../../tests/server/team-replies';
import {ITEM_LINE, requestWith} from '../../../tests/team/owner-requests';
import {candidatesOf, choiceLines, offeredChoices} from './material-choices';

const live = [
  ['Гофра', 'м'],
  [' гофра', 'М'],
  ['Гофра 20', 'м'],
  ['Кабель', 'м'],
  ['Кабель в бухте', 'шт'],
  ...[1, 2, 3, 4].map(size => [`Кабель 3х${size}`, 'м']),
].map(([name = '', unit = ''], index) => ({id: uuid(20 + index), name, unit}));

describe("the owner's materials for a crew's line", () => {
  // Two namesakes, alike but for case and spaces, are offered together. A lone namesake is left
  // out in favour of similar names of the same unit, cut to three of the four cables.
  it.each([
    ['Гофра', 'м', ['Гофра', ' гофра'], true],
    ['Кабель', 'м', ['Кабель 3х1', 'Кабель 3х2', 'Кабель 3х3'], false],
    ['Кабель', 'шт', ['Кабель в бухте'], false],
    ['Дюбель', 'шт', [], false],
  ])('%s, %s', (name, unit, names, areNamesakes) => {
    const found = candidatesOf({name, unit}, live);
    expect(found.materials.map(material => material.name)).toEqual(names);
    expect(found.areNamesakes).toBe(areNamesakes);
  });

  const lines = [{...ITEM_LINE, name: 'Кабель'}, {...ITEM_LINE, ref: uuid(3)}, ITEM_LINE];
  const handed = [20, 99].map(card => ({...ITEM_LINE, ref: uuid(card), given: true as const}));
  it.each<[Partial<OwnerRequest>, number[]]>([
    [{kind: 'writeoff', lines}, [0, 1, 2]],
    [{kind: 'work', materials: live.slice(0, 2).map(item => ({...item, qty: 1}))}, [100, 101]],
    [{kind: 'purchase', lines}, [2]],
    [{kind: 'purchase', lines, record_entity: 'purchases', material_terms: 'member'}, []],
    [{kind: 'writeoff', lines: handed}, [1]],
  ])('are offered under the keys that the application reads', (fields, keys) => {
    expect(choiceLines(requestWith(fields), live).map(({key}) => key)).toEqual(keys);
  });

  it.each([
    ['a material has to be chosen', true, {}, 1],
    ['only the stock is short', false, {}, 0],
    ['the stock of a picked material is short', false, {0: {existing: uuid(20)}}, 1],
  ])('where %s', (_, needsChoice, picks, offered) => {
    const req = requestWith({kind: 'writeoff', lines: [ITEM_LINE]});
    expect(offeredChoices(req, live, {needsChoice}, picks)).toHaveLength(offered);
  });
});
