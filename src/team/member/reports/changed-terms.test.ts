/*
 * Follows the member's material cost in his finances and on the home screen while the owner
 * switches who pays for material; each purchase here brings three units at 100 kopecks.
 */
import {expect, test} from 'vitest';
import {getHomeMoney} from '#/ledger/money/home-money';
import {billingMember, march} from '../../../../tests/team/billing-member';

test('material that the owner has repaid costs the member nothing more after new terms', async () => {
  const crew = await billingMember();
  const {db, owner, member, space, standIn, work, buy, material_id, queued, pass, finance} = crew;
  // The work is kept tiny because only its write-off matters.
  const use = (qty: number) => work(0.01, {writeoffs: [{material_id, qty}]});
  const material = () => [finance().material, getHomeMoney(db, march(1, 31)).material];
  const acceptAll = async () => {
    await pass();
    for (const {id} of standIn.crews.waiting()) standIn.crews.accept(id);
    await pass();
  };

  buy(100);
  await acceptAll();
  const report = await queued();
  await pass();
  await report.accept();
  await pass();
  expect(material()).toEqual([300, 300]);

  await owner.team.saveMaterialTerms(space, member.id, 'member');
  await pass();
  use(2);
  // These two units come from the repaid purchase, so the cost stays at 300.
  expect(material()).toEqual([300, 300]);
  await acceptAll();
  expect(material()).toEqual([300, 300]);

  buy(100);
  use(3);
  // One repaid unit was left; the other two come from the new purchase and add 200.
  expect(material()).toEqual([500, 500]);

  // What he has paid himself stays his own cost, too.
  await acceptAll();
  await owner.team.saveMaterialTerms(space, member.id, 'compensate');
  await pass();
  use(1);
  // The last unit of the second purchase adds its 100, although the terms have changed back.
  expect(material()).toEqual([600, 600]);
});
