/*
 * Checks how proposed and typed write-offs become the lines to book, and what an edit gives back
 * to the stock before it books anew. Most cases run the form's path: choices go through
 * `normLines`, then `writeoffLines`. Others cover telling a replaced material from a saved output,
 * lines that start switched off, and the sum per material that still has to come out of stock. The
 * quantities are chosen so that a wrong source or a double subtraction changes the result.
 */
import {describe, expect, it, test} from 'vitest';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import type {WriteoffChoices} from './output-writeoffs';
import {
  isLineOff,
  linesToCheck,
  normLines,
  recognizeSwaps,
  returnedMaterial,
  writeoffLines,
} from './output-writeoffs';

/**
 * There is no `merged` here on purpose: the cases use that id for a material that has left the
 * stock list.
 */
const MATERIALS = new Map(
  Object.entries({cable: 'Кабель', clip: 'Клипса', foam: 'Пена'}).map(([id, name]) => [
    id,
    {name, unit: 'м'},
  ]),
);
const PROPOSED = [
  {material_id: 'cable', name: 'Кабель', unit: 'м', qty: 105},
  {material_id: 'clip', name: 'Клипса', unit: 'м', qty: 200},
];
const NOTHING_TYPED: WriteoffChoices = {wo: {}, woOff: {}, woSwap: {}, extraWo: []};

/**
 * `off` holds the quantities at which a line starts switched off, and `fromRecord` gives typed
 * materials without a proposal a line too. Extra lines skip the norms and are appended last.
 */
function linesOf(choices: Partial<WriteoffChoices>, {fromRecord = false, off = {}} = {}) {
  const all = {...NOTHING_TYPED, ...choices};
  return writeoffLines(normLines(PROPOSED, all, MATERIALS, off, fromRecord), all.extraWo);
}

describe('what the output writes off', () => {
  const cable = {material_id: 'cable', qty: 105};
  const clip = {material_id: 'clip', qty: 200};

  // A typed 0 is a quantity and stays a line of 0, while an emptied field becomes −1, which stops
  // saving. A swap to `merged` falls back to the proposed cable. An extra line without a material
  // yields no line here, whatever its quantity.
  test.each<[string, Partial<WriteoffChoices>, ReturnType<typeof linesOf>]>([
    ['the proposals', {}, [cable, clip]],
    ['no line switched off', {woOff: {clip: true}}, [cable]],
    [
      'typed quantities',
      {wo: {cable: '90,5', clip: '0'}},
      [
        {...cable, qty: 90.5},
        {...clip, qty: 0},
      ],
    ],
    ['sums', {wo: {cable: '50+20'}}, [{...cable, qty: 70}, clip]],
    [
      'the material taken instead',
      {woSwap: {cable: 'foam'}},
      [{...cable, material_id: 'foam'}, clip],
    ],
    ['no material that is gone', {woSwap: {cable: 'merged'}}, [cable, clip]],
    ['nothing typed for another work', {wo: {foam: '3'}}, [cable, clip]],
    [
      'complete extra lines',
      {
        extraWo: [
          {material_id: 'cable', qty: '5'},
          {material_id: null, qty: ''},
        ],
      },
      [cable, clip, {...cable, qty: 5}],
    ],
    [
      'a mark for every quantity that can not be read',
      {
        wo: {cable: '', clip: '-3'},
        extraWo: [
          {material_id: 'foam', qty: 'много'},
          {material_id: 'foam', qty: ' '},
        ],
      },
      [
        {...cable, qty: -1},
        {...clip, qty: -1},
        {material_id: 'foam', qty: -1},
        {material_id: 'foam', qty: -1},
      ],
    ],
  ])('holds %s', (_, choices, lines) => {
    expect(linesOf(choices)).toEqual(lines);
  });

  it('holds all that a copied or edited output wrote off, by a norm or not', () => {
    // `foam` isn't proposed, yet gets a line of 3 because the record wrote it off. `merged` gets
    // none, since its name and unit can't be looked up any more.
    expect(linesOf({wo: {foam: '3', merged: '1'}}, {fromRecord: true})).toEqual([
      cable,
      clip,
      {material_id: 'foam', qty: 3},
    ]);
  });
});

describe('a material written off in a saved output', () => {
  // `thicker` resembles the proposed cable in name and unit, `wire` only in unit, and `kit` only
  // in name. So each case can leave out one ground for a swap at a time.
  const known = new Map(
    [
      {id: 'cable', name: 'Кабель ВВГ 3×1,5', unit: 'м'},
      {id: 'thicker', name: 'Кабель ВВГ 3×2,5', unit: 'м'},
      {id: 'wire', name: 'Провод', unit: 'м'},
      {id: 'kit', name: 'Кабель в бухте', unit: 'шт'},
      {id: 'foam', name: 'Пена', unit: 'шт'},
    ].map(material => [material.id, {...material, is_reusable: false}]),
  );
  const proposal = {material_id: 'cable', name: 'Кабель ВВГ 3×1,5', unit: 'м', qty: 105};

  // The same quantity of 105 in the same unit is enough, and a similar name decides between two
  // such materials. A similar name with 90,5 isn't enough, nor is anything once the cable itself
  // was written off.
  test.each<[string, Record<string, string>, instead: string | undefined]>([
    ['in the quantity of the norm', {thicker: '3', wire: '105'}, 'wire'],
    ['in that quantity and with a name like it', {wire: '105', thicker: '105'}, 'thicker'],
    ['with a name like it, in a quantity of its own', {thicker: '90,5'}, undefined],
    ['beside the proposed one', {cable: '100', thicker: '5'}, undefined],
    ['in another unit', {kit: '105'}, undefined],
    ['that is nothing like it', {wire: '3'}, undefined],
  ])('%s tells whether it was taken instead', (_, wo, instead) => {
    const swapped = recognizeSwaps({wo, woSwap: {}}, [proposal], known);
    expect(swapped.woSwap).toEqual(instead ? {cable: instead} : {});
    // A swap moves the text from the taken material's key to the proposed one's and deletes the
    // old key. No quantity may be lost or counted twice, so the texts must be the same before and
    // after.
    expect(Object.values(swapped.wo).sort()).toEqual(Object.values(wo).sort());
    // Without a swap the cable keeps its own text, or has none if the record held none.
    expect(swapped.wo.cable).toBe(wo[instead ?? 'cable']);
  });
});

describe('a line that the saved output had left out', () => {
  const off = {clip: 200};

  it('starts off', () => {
    expect(linesOf({}, {off})).toEqual([{material_id: 'cable', qty: 105}]);
  });

  it('is on again once the volumes propose another quantity, or on the user’s word', () => {
    // The default holds only while the proposal equals the quantity left out, within 1e-9, so
    // rounding noise doesn't switch the line on. At 220 it no longer applies. An explicit `false`
    // from the user comes before the default even at 200.
    expect(isLineOff('clip', 200 + 1e-10, {}, off)).toBe(true);
    expect(isLineOff('clip', 220, {}, off)).toBe(false);
    expect(isLineOff('clip', 200, {clip: false}, off)).toBe(false);
  });
});

describe('what an edit takes out of the stock', () => {
  const saved = {material_id: 'cable', object_id: 'house'} as Writeoff;
  // What is neither the customer's nor the object's own came from the warehouse: 7 − 2 − 1 = 4 in
  // the first line, 3 − 0 − 3 = 0 in the second.
  const writeoffs = [
    {...saved, qty: 7, customer_qty: 2, object_own_qty: 1},
    {...saved, qty: 3, customer_qty: 0, object_own_qty: 3},
  ];
  // The cable stands twice to show that lines are summed before the returned quantity is
  // subtracted. The −1 of the clip is an unreadable quantity and must not enter the sums.
  const twoLines = [
    {material_id: 'cable', qty: 10},
    {material_id: 'clip', qty: -1},
    {material_id: 'cable', qty: 10},
  ];

  it('is the sum of its lines less what it gives back, once', () => {
    const returned = returnedMaterial(writeoffs, 'house');
    expect(returned.get('cable')).toEqual({
      qty: 10,
      again: {customer: 2, objectOwn: 4, warehouse: 4},
    });
    // 10 + 10 − 10 leaves 10 to take. Subtracted from each line, the return would wrongly bring
    // both to 0. A single line of 10 is fully covered, so nothing is left to check.
    expect(linesToCheck(twoLines, returned)).toEqual([{material_id: 'cable', qty: 10}]);
    expect(linesToCheck(twoLines.slice(0, 1), returned)).toEqual([]);
  });

  it('gets back only what came from the warehouse after a move to another object', () => {
    // The customer's 2 and the object's own 4 stay with the house, so only the warehouse's 4 can
    // be used for the garage: 20 − 4 = 16. `again` has no warehouse share, as that part is free
    // stock for the new object.
    const returned = returnedMaterial(writeoffs, 'garage');
    expect(returned.get('cable')).toMatchObject({qty: 4, again: {warehouse: 0}});
    expect(linesToCheck(twoLines, returned)).toEqual([{material_id: 'cable', qty: 16}]);
  });

  it('takes along what work has used of the user’s own on the other object', () => {
    // With `goesAlong` the object's own 4 come too, so 4 + 4 = 8 are available. The customer's 2
    // still stay behind.
    const returned = returnedMaterial(writeoffs, 'garage', true);
    expect(returned.get('cable')).toEqual({
      qty: 8,
      again: {customer: 0, objectOwn: 4, warehouse: 0},
    });
  });
});
