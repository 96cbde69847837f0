/*
 * Checks what the owner is asked when a crew's work leaves out material that his norm calls for
 * and the crew holds. Work is recorded in the crew's database, while the norm and the doubts about
 * a request belong to the owner's, so a test records, exchanges and then reads the doubts. The
 * owner answers by editing the waiting request with the material that the doubts name. Further
 * tests follow that edit through acceptance, a changed volume and a correction by the crew, and a
 * table covers how the crew's other records change the amount asked about.
 */
import {expect, test} from 'vitest';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {deleteNorm, listNorms, upsertNorm} from '#/ledger/prices/norms';
import {createMaterial} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {acceptanceDoubts} from '#/team/owner/inbox/acceptance-doubts';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {applyDepsInMemory} from '../../../tests/team/applying';
import type {HandingOver} from '../../../tests/team/handing-over';
import {handingOver} from '../../../tests/team/handing-over';
import {editBody, editMaterials, editWithMaterial} from './edit-form';

const CABLE = {name: 'Кабель', unit: 'м', is_consumable: false};

/**
 * The volume of 1 keeps this other work apart from the one under test, which asked() finds by its
 * volume of 40. Without a date the spread adds nothing, and the work keeps the day that the helper
 * gives it.
 */
const uses = ({work, membersCable: material_id}: HandingOver, qty: number, work_date?: string) =>
  work(1, {writeoffs: [{material_id, qty}], ...(work_date && {work_date})});

const byHand = (
  {db, deps, site: object_id, membersCable: material_id}: HandingOver,
  qty: number,
  for_date: string,
) => createManualWriteoff(db, {material_id, object_id, qty, for_date}, deps);

/** By the owner's norm a metre of chasing takes a quarter of a metre of his cable; the crew has no norms. */
async function withNorm() {
  const world = await handingOver();
  const {owner, space, cable, bothPass} = world;
  const norm = {work_type_id: owner.works.chasing, material_id: cable, qty_per_unit: 0.25};
  upsertNorm(owner.db, norm, owner.deps);

  // The order matters: the passes bring the crew's records across first, and then the refresh
  // stores the waiting requests in the owner's database, which the doubts are computed from.
  async function exchange() {
    await bothPass();
    await refreshInbox(owner.db, owner.team, space, owner.deps.now());
  }

  /** What the owner is asked about the work that waits. */
  async function asked() {
    // Found by volume, so a test has to record work(40) first, and may not use this once the
    // volume has changed.
    const request = (await owner.team.requests(space)).find(({lines}) => lines[0]?.qty === 40)!;
    const doubts = acceptanceDoubts(owner.db)(request);
    const leftOut = doubts.filter(doubt => doubt.kind === 'held');
    // With no doubt of this kind the material is an empty list and the text is undefined, so a
    // test can expect [] where nothing should be asked.
    return {request, material: leftOut.flatMap(({material}) => material), said: leftOut[0]?.text};
  }
  /** Of the ten metres that the norm asks for the crew holds four, and the owner adds these. */
  async function addAllThereIs() {
    await world.received(4);
    world.work(40);
    await exchange();
    const {request, material} = await asked();
    await owner.team.ownerEdit(space, request.id, editWithMaterial(owner.db, request, material));
    // The second exchange takes the owner's edit back to the crew, whose own output then holds the
    // 4 metres that the later tests start from.
    await exchange();
  }
  return {...world, exchange, asked, addAllThereIs};
}

test('what the owner adds of the material that he has handed over leaves both books', async () => {
  const world = await withNorm();
  const {owner, db, space, received, work, exchange, asked, pass, metres} = world;
  await received(20);
  work(40);
  await exchange();
  const {request, material} = await asked();
  expect(material).toMatchObject([{name: 'Кабель', qty: 10, unit: 'м'}]);

  await owner.team.ownerEdit(space, request.id, editWithMaterial(owner.db, request, material));
  // The request is read anew, as the one fetched before the edit lacks the added cable; accepting
  // that one would not test the edit.
  const edited = await asked();
  expect(edited.material).toEqual([]);
  const context = applyDepsInMemory(owner.deps, undefined, owner.client.razu, space);
  await acceptRequest(owner.db, owner.team, space, edited.request, context);
  await pass();
  for (const books of [owner.db, db]) {
    const used = listOutputs(books).flatMap(({id}) => getOutputForEdit(books, id)!.writeoffs);
    // One write-off of 10 in either database: the cable is neither missing from the crew's output
    // nor entered twice in the owner's.
    expect(used.map(({qty}) => qty)).toEqual([10]);
  }
  expect(metres()).toEqual([80, 10, 10, 10]);
});

// The norm is applied to the new volume and capped by what was handed over: 10 × 0.25 = 2.5, while
// 30 × 0.25 = 7.5 is cut to the 4 metres there are.
test.each([
  ['as much as the norm asks for', 10, 2.5],
  ['all of it, where that is still less', 30, 4],
])('corrected work takes %s of what the crew was handed', async (_, metres, expected) => {
  const {owner, db, space, asked, pass, addAllThereIs} = await withNorm();
  await addAllThereIs();

  const {date, ...edited} = (await asked()).request;
  const lines = [{qty: String(metres), price: ''}];
  const body = editBody(owner.db, {...edited, date}, {date, note: '', lines});
  await owner.team.ownerEdit(space, edited.id, body);
  await pass();
  const used = listOutputs(db).flatMap(({id}) => getOutputForEdit(db, id)!.writeoffs);
  expect(used.map(({qty}) => qty)).toEqual([expected]);
});

test('material that stayed as it was when the crew corrected its volume is asked about', async () => {
  const {owner, db, deps, space, exchange, addAllThereIs} = await withNorm();
  await addAllThereIs();
  const [saved] = listOutputs(db);
  const {items, ...others} = asSaved(getOutputForEdit(db, saved!.id)!);
  // Only the volume drops, from 40 to 4; the write-off of 4 metres goes back unchanged among the
  // other fields. By the norm 4 × 0.25 = 1 metre would do, which makes the old amount stale.
  updateOutput(db, saved!.id, {...others, items: items.map(line => ({...line, qty: 4}))}, deps);
  await exchange();

  const staleNow = async () => {
    // The volume is no longer 40, so asked() would not find this request; it is the one that is
    // still pending.
    const [waiting] = await owner.team.requests(space, {status: 'pending'});
    const doubts = acceptanceDoubts(owner.db)(waiting!);
    return {waiting: waiting!, stale: doubts.find(doubt => doubt.kind === 'stale')};
  };
  const {waiting, stale} = await staleNow();
  expect(stale!.text).toMatch(
    /прежним: «Кабель», 4\sм\. По вашим нормам теперь нужно: «Кабель», 1\sм/,
  );
  await owner.team.ownerEdit(space, waiting.id, editMaterials(owner.db, waiting, stale!.materials));
  await exchange();
  expect((await staleNow()).stale).toBeUndefined();
});

// Here the wording is checked: it has to name both the 10 metres that the norm gives and the 4
// that are left, not just the smaller figure.
test('a volume that takes more than the crew was handed shows as such', async () => {
  const {received, work, exchange, asked} = await withNorm();
  await received(4);
  work(40);
  await exchange();
  const {said} = await asked();
  expect(said).toMatch(/«Кабель», 10\sм, а у бригады осталось 4\sм/);
});

// Unless a case changes the norms, 40 metres of work ask for 10 of cable, and the question is
// limited by what is left: 12 held less 7 used elsewhere gives 5. An empty list means that the
// crew's other records already account for the cable, or that none is left. A single write-off for
// earlier days does not count as such an account: 20 less 8 still covers the full 10.
test.each<[what: string, held: number, before: (world: HandingOver) => unknown, asked: number[]]>([
  ['no more than the crew holds', 4, () => {}, [4]],
  ['what other work that waits leaves of it', 12, other => uses(other, 7, '2026-03-09'), [5]],
  ['nothing that it has used that day for other work', 20, other => uses(other, 2), []],
  [
    'nothing that it has written off by hand for that day',
    20,
    world => byHand(world, 3, '2026-03-10'),
    [],
  ],
  [
    'nothing that it writes off by hand every week',
    20,
    world => ['2026-02-27', '2026-03-06'].map(day => byHand(world, 4, day)),
    [],
  ],
  [
    'what it has written off by hand once, for the days before',
    20,
    w => byHand(w, 8, '2026-03-09'),
    [10],
  ],
  [
    'what it was handed in place of the norm’s material, once',
    20,
    ({owner: {db, deps, works}}) => {
      // Two norms of 0.3 fit the same handed cable, and either gives 40 × 0.3 = 12. The expected
      // single 12 shows that they are not added up to 24.
      for (const name of ['Кабель медный', 'Кабель силовой']) {
        const material_id = createMaterial(db, {...CABLE, name}, deps);
        upsertNorm(db, {work_type_id: works.chasing, material_id, qty_per_unit: 0.3}, deps);
      }
      // The exact name picks out the norm from withNorm(), whose 10 metres would otherwise compete
      // with the two new ones.
      const own = listNorms(db).find(norm => norm.material_name === 'Кабель')!;
      deleteNorm(db, own.id, deps);
    },
    [12],
  ],
  [
    'what it was handed, though it has bought some of its own that day',
    20,
    ({db, deps, site: object_id}) => {
      // A card of the crew's own with the same name and unit as the handed cable: buying it must
      // not pass for using the owner's.
      const material_id = createMaterial(db, CABLE, deps);
      const items = [{material_id, qty: 5, price: 50_00}];
      createManualPurchase(db, {doc_date: '2026-03-10', object_id, items}, deps);
    },
    [10],
  ],
  ['nothing that it gives back', 20, ({giveBack}) => giveBack(20), []],
  ['nothing that it has not confirmed yet', 4, ({give}) => give(20), [4]],
])('asks about %s', async (_, held, before, expected) => {
  const {received, work, exchange, asked, ...world} = await withNorm();
  await received(held);
  // The work is recorded before the case's own records, and a single exchange then delivers them
  // together, so what is asked reflects them even though they were entered later.
  work(40);
  before({received, work, ...world});
  await exchange();
  const {material} = await asked();
  expect(material.map(({qty}) => qty)).toEqual(expected);
});
