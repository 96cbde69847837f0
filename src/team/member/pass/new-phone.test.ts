import {expect, test, vi} from 'vitest';
import type {Database} from '#/db/database';
import {kopecks} from '#/domain';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {objectRecords} from '#/ledger/crews/potential';
import {setMemberProposalsEnabled} from '#/ledger/crews/proposals';
import {brigadeRecordMarks} from '#/ledger/crews/record-status';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {updateOutput} from '#/ledger/output/output-edits';
import {getOutputDetails} from '#/ledger/output/outputs';
import {
  listObjectPrice,
  removeObjectWork,
  restoreObjectWork,
} from '#/ledger/prices/object-price-list';
import {createMaterial} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {reportForPeriod} from '#/reports/records/records';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import type {MemberRequest} from '#/server/formats/team/requests';
import {uuid5} from '#/sync/name-ids';
import {queueBrigadeReport} from '#/team/member/reports/queue';
import {currentBrigadeReport} from '#/team/member/reports/report-rows';
import {addProposedWork} from '#/team/proposals/propose';
import {takeCopy} from '../../../../tests/backup/copies';
import {MEMBER} from '../../../../tests/server/crew';
import {ConnectionLost} from '../../../../tests/server/faults';
import {testPhone} from '../../../../tests/server/phone';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {march} from '../../../../tests/team/billing-member';
import type {HandingOver} from '../../../../tests/team/handing-over';
import {handingOver} from '../../../../tests/team/handing-over';
import {workingMember} from '../../../../tests/team/member-books';
import {passContext} from './pass-context';
import {syncMember} from './sync-member';

const DAY = '2026-03-10';

/** A member who has worked with the owner's cable and with conduit of his own; all of it has been sent. */
async function seasonedMember() {
  const crew = await handingOver();
  const {db, deps, site, standIn, membersCable, work} = crew;
  // Stock that is checked later: 40 metres of the owner's cable, less 12 used with an output and 5
  // written off, leave 23. Of his own conduit 30 metres are bought and 9 used.
  await crew.received(40);
  const conduit = createMaterial(db, {name: 'Гофра', unit: 'м', is_consumable: false}, deps);
  const items = [{material_id: conduit, qty: 30, price: 20_00}];
  createManualPurchase(db, {doc_date: DAY, object_id: site, supplier: 'База', items}, deps);
  const used = [
    {material_id: membersCable, qty: 12},
    {material_id: conduit, qty: 9},
  ];
  const corrected = work(7);
  const accepted = work(10, {writeoffs: used, note: 'Первый этаж'});
  const withdrawn = work(3);
  createManualWriteoff(
    db,
    {object_id: site, material_id: membersCable, qty: 5, for_date: DAY},
    deps,
  );
  // Sends the three outputs first, so that the edit and the removal below concern revisions the
  // server already has; a draft that has not left would be corrected in place.
  await crew.pass();
  crew.edit(corrected, 8);
  crew.remove(withdrawn);
  const request = crew.rows().find(({local_id}) => local_id === accepted)!.request_id;
  // The second pass sends the correction and the withdrawal and also brings this acceptance home,
  // leaving one output of 8 metres, waiting, and one of 10, accepted.
  standIn.crews.accept(request);
  await crew.pass();
  return {...crew, accepted, request};
}

type Seasoned = Awaited<ReturnType<typeof seasonedMember>>;
type NextPhone = Awaited<ReturnType<typeof nextPhone>>;

/**
 * Found by quantity, as a correction gives the record a new id. The records also include the
 * purchase and the write-off, so there may be no first item.
 */
const liveOutput = ({db, site}: Seasoned, metres: number) =>
  objectRecords(db, site).find(({id}) => getOutputDetails(db, id).items[0]?.qty === metres)!.id;

const metresOn = (db: Database, site: string) =>
  objectRecords(db, site)
    .flatMap(({id}) => getOutputDetails(db, id).items.map(({qty}) => qty))
    .sort((a, b) => a - b);

async function nextPhone({standIn}: Pick<HandingOver, 'standIn'>) {
  const phone = await testPhone(standIn, {signedInAs: MEMBER});
  const {db, deps, client} = phone;
  const pass = () =>
    syncMember(
      db,
      client.team,
      passContext(deps, () => true),
    );
  return {...phone, pass};
}

/** All that the phone shows of the object; a corrected record had another id of its own on each phone. */
function account(db: Database, site: string, membersCable: string) {
  const records = objectRecords(db, site);
  const outputs = records.filter(({entity}) => entity === 'outputs').map(({id}) => id);
  return {
    records: records.map(({id: _, ...record}) => record).sort((a, b) => a.amount - b.amount),
    marks: [...brigadeRecordMarks(db, 'outputs', outputs).values()].sort(),
    details: outputs
      .map(id => getOutputDetails(db, id))
      // Each phone has cards of its own.
      .map(({items, writeoffs}) => ({
        items,
        used: writeoffs.map(({material_id: _, ...used}) => used),
      }))
      .sort((a, b) => a.items[0]!.qty - b.items[0]!.qty),
    finance: getObjectFinance(db, site),
    cable: placeQty(db, membersCable, site),
  };
}

test('a new phone has all that the member has sent, as it stands with the owner', async () => {
  const crew = await seasonedMember();
  const {db, site, membersCable} = crew;
  const next = await nextPhone(crew);
  await next.pass();
  expect(account(next.db, site, membersCable)).toEqual(account(db, site, membersCable));
  expect(placeQty(next.db, membersCable, site)).toEqual({own: 0, customer: 23});
  // With nothing new on the server, a second pass writes to these two team tables and leaves the
  // ledger alone.
  const written = await tablesWrittenBy(next.db, next.pass);
  expect(written.sort()).toEqual(['_team_member_objects', '_team_state']);
});

test('what he had bought before serves nothing that he wants there by now', async () => {
  const {db, deps, pass} = await nextPhone(await seasonedMember());
  const material_id = createMaterial(db, {name: 'Гофра', unit: 'м', is_consumable: false}, deps);
  // The wish is there before the first pass brings the earlier purchase of 30 metres under the
  // same name and unit; were that purchase to count against the list, the 10 metres would be gone.
  addBuyItem(db, {name: '', material_id, qty: 10, who: 'self'}, deps);
  await pass();
  expect(listOpenBuy(db)).toMatchObject([{qty: 10}]);
});

test('there he corrects, deletes and bills them as on the old one', async () => {
  const crew = await seasonedMember();
  const {owner, space, site, standIn} = crew;
  const {db, deps, pass} = await nextPhone(crew);
  await pass();
  const [corrected] = objectRecords(db, site).filter(({amount}) => amount === 432_00);
  const [purchase] = objectRecords(db, site).filter(({entity}) => entity === 'purchases');
  // A work's id in the member's books is derived from the space and the owner's id for it, so the
  // test can compute it without asking the phone.
  const items = [{object_work_id: uuid5(space, owner.house.chasing), qty: 9}];
  const output = {object_id: site, work_date: DAY, items, writeoffs: []};
  updateOutput(db, corrected!.id, output, deps);
  // 9 of the 30 metres of conduit have been used, so the purchase cannot be deleted; the new phone
  // knows this only from the write-off that came with the output.
  expect(() => deletePurchase(db, purchase!.id, deps)).toThrow('уже израсходован');
  await pass();
  const chased = standIn.crews.waiting().filter(({kind}) => kind === 'work');
  // Entered as 7, corrected to 8 and now to 9: the new phone has to count on from the server's
  // second revision.
  expect(chased).toMatchObject([{rev: 3, items: [{qty: 9}]}]);

  const report = reportForPeriod(db, site, march(1, 10), deps);
  queueBrigadeReport(db, report, brigadeReportWriter, deps);
  await pass();
  await owner.team.acceptReport(space, currentBrigadeReport(db, report)!.id);
  await pass();
  // 19 metres of chasing at 54 ₽, and the conduit.
  expect(getObjectFinance(db, site).debt).toBe(1026_00 + 600_00);
});

/** What may come after the first pass of the new phone, and how many metres wait for the owner then. */
const SEQUELS: Record<string, (crew: Seasoned, next: NextPhone) => number | Promise<number>> = {
  'another pass': () => 8,
  'a copy of the old phone'(crew, next) {
    takeCopy(crew.db)(next.db);
    return 8;
  },
  async 'an older copy of the old phone'(crew, next) {
    // Taken before the correction to 6, so the restored books still say 8 and must learn the rest
    // from the server.
    const restore = takeCopy(crew.db);
    crew.edit(liveOutput(crew, 8), 6);
    await crew.pass();
    restore(next.db);
    return 6;
  },
  async 'a correction on the old phone'(crew) {
    crew.edit(liveOutput(crew, 8), 6);
    await crew.pass();
    return 6;
  },
  async 'a correction of the old phone that was on its way'(crew, next) {
    crew.edit(liveOutput(crew, 8), 6);
    // Holds the old phone's request back: its pass fails, the new phone makes a pass in the gap,
    // and only then does the correction arrive.
    const arrive = crew.standIn.faults.deliverLate(/^POST .*\/requests$/);
    await expect(crew.pass()).rejects.toThrow();
    await next.pass();
    await arrive();
    return 6;
  },
};

test.each(Object.keys(SEQUELS))('each record stands once after %s', async name => {
  const crew = await seasonedMember();
  const next = await nextPhone(crew);
  await next.pass();
  const metres = await SEQUELS[name]!(crew, next);
  await next.pass();
  await next.pass();
  expect(metresOn(next.db, crew.site)).toEqual([metres, 10]);
  // Two outputs, the purchase and the separate write-off.
  expect(objectRecords(next.db, crew.site)).toHaveLength(4);
});

test('whichever request of its first pass fails, the next one brings each record once', async () => {
  const crew = await seasonedMember();
  const first = await nextPhone(crew);
  const before = crew.standIn.requests().length;
  await first.pass();
  const calls = crew.standIn.requests().length - before;
  for (let call = 0; call < calls; call++) {
    const next = await nextPhone(crew);
    // Lets `call` requests through and then loses one: with a `call` of 2 the third request fails.
    // The pass after that runs undisturbed.
    crew.standIn.faults.add(/^/, (request, pass) => pass(request), call);
    crew.standIn.faults.add(/^/, () => Promise.reject(new ConnectionLost()));
    await next.pass().catch(() => {});
    await next.pass();
    expect(account(next.db, crew.site, crew.membersCable), `call ${call}`).toEqual(
      account(crew.db, crew.site, crew.membersCable),
    );
  }
});

test.each(['his own copy', 'the other phone'])('%s gets what he has sent since', async which => {
  const crew = await seasonedMember();
  const restore = takeCopy(crew.db);
  const next = await nextPhone(crew);
  await next.pass();
  crew.work(20);
  await crew.pass();
  const phone = which === 'his own copy' ? crew : next;
  // Done only after the 20 metres have reached the server, so that the copy lacks a record which
  // the server has.
  if (phone === crew) restore();
  await phone.pass();
  await phone.pass();
  expect(metresOn(phone.db, crew.site)).toEqual([8, 10, 20]);
});

test.each([false, true])(
  'what he deletes on one phone goes on the other, and comes back there, declined: %s',
  async isDeclined => {
    const crew = await workingMember();
    const {owner, space, site} = crew;
    const id = crew.work(10);
    await crew.pass();
    const next = await nextPhone(crew);
    // The old phone goes first, so that its change is on the server when the other one asks.
    const both = async () => {
      await crew.pass();
      await next.pass();
      return metresOn(next.db, site);
    };
    if (isDeclined) await owner.team.reject(space, crew.rows()[0]!.request_id, 'Повтор');
    expect(await both()).toEqual([10]);
    // In the declined case no request is waiting any more; the old phone withdraws the rejected
    // one all the same, and by that the other learns of the deletion.
    crew.remove(id);
    expect(await both()).toEqual([]);
    crew.restoreLast();
    expect(await both()).toEqual([10]);
    crew.edit(objectRecords(crew.db, site)[0]!.id, 12);
    // Fails the old phone's sending of the correction once, so the other phone makes a pass while
    // the 12 metres are still missing; afterwards the record must stand there once, with 12.
    crew.standIn.faults.answer(/^POST .*\/requests$/, 503, {});
    await crew.pass().catch(() => {});
    await next.pass();
    expect(await both()).toEqual([12]);
  },
);

test.each(['his own copy', 'the other phone'])(
  '%s takes a correction that uses material which he was given since',
  async which => {
    const crew = await handingOver();
    const {db, site, membersCable} = crew;
    const entered = crew.work(8);
    await crew.pass();
    const restore = takeCopy(db);
    const next = await nextPhone(crew);
    await next.pass();
    // The delivery comes after the copy and after the other phone's pass, so neither has the
    // material that the correction uses. The pass has to bring the 20 metres before it can book 5
    // of them, which leaves 15.
    await crew.received(20);
    crew.edit(entered, 9, {writeoffs: [{material_id: membersCable, qty: 5}]});
    await crew.pass();
    const phone = which === 'his own copy' ? crew : next;
    if (phone === crew) restore();
    await phone.pass();
    expect(placeQty(phone.db, membersCable, site)).toEqual({own: 0, customer: 15});
  },
);

test('a record that could not be entered comes later', async () => {
  const crew = await workingMember();
  const [first] = [crew.work(10), crew.work(20)];
  await crew.pass();
  const next = await nextPhone(crew);
  // Strips the date of one record from the next two lists of requests. Without it that record
  // cannot be entered: it must be skipped with a warning while the other one gets in, and follow
  // in a later pass once the answers are whole.
  crew.standIn.faults.add(
    /\/shared\/requests$/,
    async (request, pass) => {
      const {requests} = (await (await pass(request)).json()) as {requests: MemberRequest[]};
      const undated = (one: MemberRequest) =>
        one.record_id === first ? {...one, date: null} : one;
      return Response.json({requests: requests.map(undated)});
    },
    2,
  );
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await next.pass();
  expect(warn).toHaveBeenCalledWith('crew record', first, 'Некорректная дата работ');
  warn.mockRestore();
  expect(metresOn(next.db, crew.site)).toEqual([20]);
  await next.pass();
  expect(metresOn(next.db, crew.site)).toEqual([10, 20]);
});

test('a phone that an earlier release has left empty gets them, too', async () => {
  const crew = await seasonedMember();
  const next = await nextPhone(crew);
  // Gives an empty list once. The phone ends its pass without records and must not take this for
  // the final state: the next pass has to ask again.
  crew.standIn.faults.answer(/\/shared\/requests$/, 200, {requests: []});
  await next.pass();
  expect(objectRecords(next.db, crew.site)).toEqual([]);
  await next.pass();
  expect(objectRecords(next.db, crew.site)).toHaveLength(4);
});

test('a record brings the works that the price list has lost, or never had', async () => {
  const crew = await workingMember();
  const {db, deps, site, owner} = crew;
  setMemberProposalsEnabled(db, true, deps);
  // Proposed by the member himself, while chasing is removed from the owner's list further down,
  // after the record has been sent. The new phone can then get either work only from the record.
  const niche = addProposedWork(db, site, {name: 'Ниша', unit: 'шт', price: kopecks(500_00)}, deps);
  const chasing = uuid5(crew.space, owner.house.chasing);
  const items = [
    {object_work_id: chasing, qty: 10},
    {object_work_id: niche, qty: 2},
  ];
  crew.work(0, {items});
  await crew.pass();
  removeObjectWork(owner.db, owner.house.chasing, owner.deps);
  await owner.push();
  await crew.pass();
  const next = await nextPhone(crew);
  await next.pass();
  const priceOf = (on: Database) => listObjectPrice(on, site).map(({name, price}) => [name, price]);
  expect(priceOf(next.db)).toEqual(priceOf(db));
  expect(getObjectFinance(next.db, site)).toEqual(getObjectFinance(db, site));

  // Once the owner has the work back in his list, it must not stand beside the one that the record
  // brought: both phones still show the same prices.
  restoreObjectWork(owner.db, owner.house.chasing, owner.deps);
  await owner.push();
  await crew.pass();
  await next.pass();
  expect(priceOf(next.db)).toEqual(priceOf(db));
});
