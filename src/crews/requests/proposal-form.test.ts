/*
 * Follows the owner's form for a proposed work from its start, through a suggested match that he
 * takes or declines, to the decision it yields. Each step returns a new form, and prices stay
 * typed text until decisionOf reads them into kopecks.
 */
import {describe, expect, it} from 'vitest';
import type {ProposalLine} from '#/server/formats/team/requests';
import type {ProposalTarget} from '#/team/proposals/accept';
import type {ProposalForm} from './proposal-form';
import {
  asNewWork,
  decisionOf,
  lossDoubts,
  startForm,
  withSuggestion,
  withTargetTaken,
} from './proposal-form';

/**
 * The unit is not one of the known ones, so the form falls back to «шт».
 */
const NICHE: ProposalLine = {
  id: 'p',
  name: 'Ниша',
  unit: 'штук',
  qty: 2,
  price: 30050,
  status: 'open',
};
const KNOWN = {name: 'Ниша под щит', unit: 'шт', price: 50000} as const;
const ON_OBJECT: ProposalTarget = {...KNOWN, kind: 'object', objectWorkId: 'w'};
const IN_MAIN: ProposalTarget = {...KNOWN, kind: 'main', workTypeId: 't'};

const suggested = (target: ProposalTarget) =>
  withSuggestion(startForm(NICHE), {target, same: false});

describe("a proposal's form", () => {
  it("opens at once for an unknown work, and takes the crew's price for its rate alone", () => {
    const form = suggested({kind: 'none'});
    // No decision yet: the owner's price starts empty, and the crew's 30050 is not copied into it.
    expect([form.step, decisionOf(form)]).toEqual(['form', null]);
    expect(decisionOf({...form, ownerPrice: '500'})).toEqual({
      target: {kind: 'none'},
      name: 'Ниша',
      unit: 'шт',
      ownerPrice: 50000,
      alsoDefault: false,
      brigadePrice: 30050,
    });
  });

  // A work already on the object clears the crew's price, giving null; one from the main list
  // keeps the proposed 30050.
  it.each([
    [ON_OBJECT, null],
    [IN_MAIN, 30050],
  ])('asks about %o, and takes it at its own price', (target, brigadePrice) => {
    const asking = suggested(target);
    const taken = withTargetTaken(asking);
    expect([asking.step, taken.step]).toEqual(['ask', 'form']);
    expect(decisionOf(taken)).toMatchObject({target, ownerPrice: 50000, brigadePrice});
  });

  it('forgets a suggestion that the owner declines', () => {
    expect(asNewWork(suggested(ON_OBJECT), NICHE)).toEqual(suggested({kind: 'none'}));
  });

  // The crew gets 300.50: 70 is less and raises a doubt, 700 covers it.
  it.each([
    ['70', 1],
    ['700', 0],
  ])('asks about a price below what the crew gets: %s', (ownerPrice, asked) => {
    expect(lossDoubts(decisionOf({...startForm(NICHE), ownerPrice})!)).toHaveLength(asked);
  });

  // The price of 500 is valid by itself, so each case fails through the one field that it
  // overrides.
  it.each<Partial<ProposalForm>>([
    {ownerPrice: ''},
    {ownerPrice: '-1'},
    {brigadePrice: 'даром'},
    {brigadePrice: '-1'},
    {name: ' '},
  ])('gives no decision with %o', typed => {
    expect(decisionOf({...startForm(NICHE), ownerPrice: '500', ...typed})).toBeNull();
  });
});
