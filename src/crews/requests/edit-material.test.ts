/*
 * Runs corrections of material through two sets of books, the owner's and a crew member's, each
 * with its own database and cards. A member records work, a pass brings it to the owner, the owner
 * corrects or accepts it, and another pass brings the result back. The quantities written off are
 * then read from the outputs on both sides. Some cases call editedMaterial directly, to see which
 * lines it shortens, drops or names as stale.
 */
import {expect, it} from 'vitest';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {createMaterial, updateMaterial} from '#/ledger/stock/materials';
import {uuid5} from '#/sync/name-ids';
import {applyOwnerVersion} from '#/team/member/versions/owner-versions';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {applyDepsInMemory} from '../../../tests/team/applying';
import {workingMember} from '../../../tests/team/member-books';
import {requestWith, WORK_LINE} from '../../../tests/team/owner-requests';
import {editedMaterial} from '#/team/owner/inbox/edited-material';
import {packedLines} from '#/team/owner/inbox/packed-lines';
import {editBody, editInPacks} from './edit-form';

/**
 * The member gets a card of his own from this, while the owner's books have another one for boxes.
 * The two have separate ids.
 */
const BOX = {name: 'Подрозетник', unit: 'шт', is_consumable: false};

/** By the norm a socket takes one box. The member has put in twenty sockets, with so many boxes. */
async function openCorrection(boxes: number) {
  const {owner, member, space, standIn, site, work, rows, pass} = await workingMember();
  const {db, deps} = member;
  const own = createMaterial(db, BOX, deps);
  // Both sides buy a hundred boxes at 20 roubles before the work, each under its own card and
  // object, so there is stock to write off from in either set of books.
  const items = [{material_id: own, qty: 100, price: 20_00}];
  createManualPurchase(db, {doc_date: '2026-03-09', object_id: site, items}, deps);
  const {house, materials} = owner;
  const stock = [{material_id: materials.box, qty: 100, price: 20_00}];
  const bought = {doc_date: '2026-03-09', object_id: house.id, items: stock};
  createManualPurchase(owner.db, bought, owner.deps);
  // The member's id of the work is derived from the space and the owner's id of it, which is how
  // the record refers to the owner's price list.
  work(20, {
    items: [{object_work_id: uuid5(space, house.socket), qty: 20}],
    writeoffs: [{material_id: own, qty: boxes}],
  });
  await pass();

  // Reads the request anew at every use, so that a correction or an acceptance starts from its
  // latest revision.
  const present = async () => (await owner.team.requests(space)).find(({kind}) => kind === 'work')!;
  const correct = async (sockets: number, isFormer = false) => {
    const request = await present();
    const lines = [{qty: String(sockets), price: ''}];
    const body = editBody(owner.db, request, {date: request.date, note: '', lines});
    // The former app is imitated by putting the request's own materials back into the body: the
    // number of sockets changes and the boxes don't.
    const sent = isFormer ? {...body, materials: request.materials as typeof body.materials} : body;
    await owner.team.ownerEdit(space, request.id, sent);
  };
  const accept = async () => {
    const context = applyDepsInMemory(owner.deps, undefined, owner.client.razu, space);
    await acceptRequest(owner.db, owner.team, space, await present(), context);
  };
  // Takes every write-off of every output, so a doubled record would show up as a second number.
  const used = ({db}: typeof member | typeof owner) =>
    listOutputs(db).flatMap(({id}) => getOutputForEdit(db, id)!.writeoffs.map(({qty}) => qty));
  const workRow = () => rows().find(({kind}) => kind === 'work')!;
  return {owner, member, standIn, pass, present, correct, accept, used, workRow};
}

// With one box to a socket, 20 boxes for 20 sockets are what the norm gives, so they follow the
// work to 2 or to 30. 25 boxes differ from the norm, count as typed by hand and stay at 25 even
// for 2 sockets.
it.each<[what: string, boxes: number, corrected: number, isFormer: boolean, used: number]>([
  ['what the norm gave goes with fewer sockets', 20, 2, false, 2],
  ['and with more', 20, 30, false, 30],
  ['what was typed stays', 25, 2, false, 25],
  ['what an older version of the owner’s app has left stays on both', 20, 2, true, 20],
])('%s', async (_, boxes, corrected, isFormer, expected) => {
  const {owner, member, pass, correct, accept, used} = await openCorrection(boxes);
  await correct(corrected, isFormer);
  await pass();
  // The member's books change with the correction itself, before acceptance. The acceptance must
  // then bring the owner's books to the same number and leave the member's alone.
  expect(used(member)).toEqual([expected]);
  await accept();
  await pass();
  expect([used(owner), used(member)]).toEqual([[expected], [expected]]);
});

it('reaches a member whose app took the correction before it knew of the material', async () => {
  const {member, pass, present, correct, used, workRow, standIn} = await openCorrection(20);
  await correct(2);
  // Dropping the materials gives the correction as an app without knowledge of them would have
  // seen it. Applied directly to the member's row, it leaves the 20 boxes in place, and the next
  // pass has to bring them to 2.
  const {materials: _, ...known} = await present();
  applyOwnerVersion(member.db, workRow(), known, member.deps);
  expect(used(member)).toEqual([20]);
  await pass();
  expect(used(member)).toEqual([2]);
  // Once the material has arrived, a further pass must find nothing to do and leave the row as it
  // was.
  const taken = workRow();
  await pass();
  expect(workRow()).toEqual(taken);
  expect(standIn.crews.waiting()).toHaveLength(2);
});

it('takes from what was handed over first, and names what stayed', async () => {
  const {owner} = await openCorrection(20);
  const {house, materials} = owner;
  // Two lines of one material: 4 boxes handed over, known by their ref, and 6 of the crew's own,
  // known by name and unit. Together they are the 10 that the norm gives for 10 sockets.
  const given = {name: BOX.name, unit: BOX.unit, qty: 4, ref: materials.box};
  const own = {name: BOX.name, unit: BOX.unit, qty: 6};
  const glue = {name: 'Клей', unit: 'кг', qty: 10};
  const req = requestWith({
    lines: [{...WORK_LINE, ref: house.socket, qty: 10}],
    materials: [given, own, glue],
  });
  const corrected = (qty: number) => editedMaterial(owner.db, req, [qty]);
  // For 2 sockets the handed-over line alone covers the need, so the crew's line vanishes instead
  // of staying with zero. For 15 the first line keeps its 4 and the last takes the remaining 11.
  expect(corrected(2).materials).toEqual([{...given, qty: 2}, glue]);
  expect(corrected(15).materials).toEqual([given, {...own, qty: 11}, glue]);
  expect(corrected(15).stale).toEqual([
    '«Клей»: объём работ изменился, списание осталось прежним - 10\u00a0кг.',
  ]);
  // Nothing is typed yet.
  expect(corrected(0)).toEqual({materials: req.materials, stale: []});
});

// Volumes before the change are 14 of plaster and 60 of priming. The 14 beacons equal the old
// plaster volume, so they are named when it becomes 12. None of the quantities was 60, so nothing
// is named when the priming becomes 50.
it.each<[what: string, plaster: number, priming: number, named: string[]]>([
  ['the plaster', 12, 60, ['Маяк']],
  ['the priming', 14, 50, []],
])(
  'names material without a norm for another volume of %s only where there was as much',
  async (_, ...given) => {
    const [plaster, priming, named] = given;
    const {owner} = await openCorrection(20);
    const {db, deps, house} = owner;
    // Each work is first added to the owner's price list, and its new id becomes the line's ref.
    const line = (name: string, qty: number) => {
      const ref = addObjectWork(db, house.id, {name, unit: 'м²', price: 100_00}, deps);
      return {...WORK_LINE, ref, name, unit: 'м²' as const, qty};
    };
    const req = requestWith({
      lines: [line('Штукатурка', 14), line('Грунтовка стен', 60)],
      materials: [
        {name: 'Грунтовка глубокая', unit: 'л', qty: 6},
        {name: 'Ротбанд', unit: 'кг', qty: 130},
        {name: 'Маяк', unit: 'шт', qty: 14},
      ],
    });
    const {stale} = editedMaterial(db, req, [plaster, priming]);
    // Only the name between the quotes is compared, so the rest of the sentence may change freely.
    expect(stale.map(text => /«(.*)»/.exec(text)?.[1])).toEqual(named);
  },
);

it('asks whether material of a crew was counted in sacks, and has as many corrected on both phones', async () => {
  const {owner, member, space, site, work, pass} = await workingMember();
  // The pack size stands only in the name, while the unit is the kilo. A quantity of 3 may thus
  // mean three sacks, which would be 75 kg.
  const glue = {name: 'Клей 25 кг', unit: 'кг', is_consumable: false};
  const [own, owners] = [member, owner].map(({db, deps}) => createMaterial(db, glue, deps));
  const buy = ({db, deps}: typeof member | typeof owner, material_id: string, object_id: string) =>
    createManualPurchase(
      db,
      {doc_date: '2026-03-09', object_id, items: [{material_id, qty: 200, price: 20_00}]},
      deps,
    );
  buy(member, own!, site);
  buy(owner, owners!, owner.house.id);
  work(20, {writeoffs: [{material_id: own!, qty: 3}]});
  await pass();

  const present = async () => (await owner.team.requests(space)).find(({kind}) => kind === 'work')!;
  const packed = packedLines(owner.db, await present());
  // Non-breaking spaces are turned into plain ones, so that the expected text can be typed
  // normally.
  expect([...packed.values()].map(({text}) => text.replaceAll('\u00a0', ' '))).toEqual([
    '«Клей 25 кг»: 3 кг. Если это 3 уп. по 25 кг, нужно 75 кг.',
  ]);
  const request = await present();
  await owner.team.ownerEdit(space, request.id, editInPacks(owner.db, request, packed));
  // After the correction to 75 kg the question must not come up again, or the owner would be asked
  // about a quantity already put right.
  expect(packedLines(owner.db, await present()).size).toBe(0);
  const context = applyDepsInMemory(owner.deps, undefined, owner.client.razu, space);
  await acceptRequest(owner.db, owner.team, space, await present(), context);
  await pass();
  for (const {db} of [owner, member]) {
    const used = listOutputs(db).flatMap(({id}) => getOutputForEdit(db, id)!.writeoffs);
    expect(used.map(({qty}) => qty)).toEqual([75]);
  }
});

it('counts sacks of a waiting record in kilos, once the owner’s card does', async () => {
  const {owner, member, space, site, work, pass} = await workingMember();
  // Here both cards begin in sacks, unlike the case above, and the request goes out with 2 sacks.
  const sacks = {name: 'Клей 25 кг', unit: 'мешок', is_consumable: false};
  const [own, owners] = [member, owner].map(({db, deps}) => createMaterial(db, sacks, deps));
  const buy = (
    {db, deps}: typeof member | typeof owner,
    object_id: string,
    items: PurchaseLine[],
  ) => createManualPurchase(db, {doc_date: '2026-03-09', object_id, items}, deps);
  buy(member, site, [{material_id: own!, qty: 8, price: 500_00}]);
  work(20, {writeoffs: [{material_id: own!, qty: 2}]});
  await pass();
  // The unit changes only after the record has reached the owner, so the waiting request still
  // speaks of sacks. Acceptance has to convert it: 2 sacks of 25 kg are 50 kg.
  updateMaterial(owner.db, owners!, {...sacks, unit: 'кг'}, owner.deps);
  // 200 kg at 20 roubles is the same stock as the member's 8 sacks at 500: 4000 roubles either
  // way.
  buy(owner, owner.house.id, [{material_id: owners!, qty: 200, price: 20_00}]);

  const request = (await owner.team.requests(space)).find(({kind}) => kind === 'work')!;
  const context = applyDepsInMemory(owner.deps, undefined, owner.client.razu, space);
  await acceptRequest(owner.db, owner.team, space, request, context);
  const used = listOutputs(owner.db).flatMap(({id}) => getOutputForEdit(owner.db, id)!.writeoffs);
  expect(used.map(({qty}) => qty)).toEqual([50]);
});
