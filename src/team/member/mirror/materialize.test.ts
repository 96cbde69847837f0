/*
 * Feeds owners' answers to the mirror in an in-memory book and looks at the objects, links, prices
 * and records that the member then sees. A test opens books that already hold one mirrored site,
 * then mirrors a changed answer over it. Ids on the phone are derived from the space and the
 * owner's id, which is how the tests foretell them. Several tests also watch which tables are
 * written, since repeating an answer must not touch the mirrored rows.
 */
import {expect, test} from 'vitest';
import {stamp} from '#/db/deps';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {brigadeLink, memberLocalObjects} from '#/ledger/crews/links';
import {memberBrigades} from '#/ledger/crews/memberships';
import {getObject} from '#/ledger/objects/objects';
import {readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {idNow} from '#/ledger/successors';
import {readTeamState, writeTeamState} from '#/sync/capture/state';
import {uuid5} from '#/sync/name-ids';
import {expectRefused} from '../../../../tests/books/books';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {
  CHASING,
  offered,
  openMemberBooks,
  ownerId,
  SPACE,
  WIRING,
} from '../../../../tests/team/member-books';
import {brigadeObjectId} from './materialize';
import {applyFrozenPrices} from './prices';

const LATER = '2026-03-11T09:00:00.000Z';

/**
 * Keyed by name, so two lines of one name would show as one, with the price of the later.
 */
function prices({db, site}: ReturnType<typeof openMemberBooks>) {
  return Object.fromEntries(listObjectPrice(db, site).map(({name, price}) => [name, price]));
}

test("an owner's object stands among the member's own, and the same answer changes no row", async () => {
  const books = openMemberBooks();
  const {db, site} = books;
  expect(getObject(db, site)).toMatchObject({name: 'Дом', status: 'active', shared_at: null});
  expect(brigadeLink(db, site)).toMatchObject({color: 3, material_terms: 'compensate'});
  expect(prices(books)).toEqual({Штроба: 54_00, 'Кабель в гофре': 0});
  expect(listWorkTypes(db)).toEqual([]);
  // The state row is written on each pass, even when nothing differs; a write to another table
  // would mean that an unchanged row was updated.
  expect(await tablesWrittenBy(db, books.mirror)).toEqual(['_team_state']);
});

test("the price list follows the owner's, and a proposed work stays", () => {
  const books = openMemberBooks();
  const {db, deps, site, mirror} = books;
  // This line is put in directly and has no owner's line behind it, so the mirror must not take
  // its absence from the answer for a removal.
  const type = {...stamp(deps), name: 'Демонтаж', unit: 'м' as const, default_price: 5};
  db.insert(workTypes).values(type).run();
  db.insert(objectWorks)
    .values({...stamp(deps), object_id: site, work_type_id: type.id, price: 5})
    .run();
  // The wiring is missing from this answer and so leaves the list, while the chasing keeps its
  // price under a new name.
  mirror([offered([{...CHASING, name: 'Штроба в бетоне'}])]);
  expect(prices(books)).toEqual({'Штроба в бетоне': 54_00, Демонтаж: 5});

  // The same work under a new line id, as when the owner removes a line and adds it again.
  const listedAnew = {...CHASING, id: ownerId(150), price: 60_00};
  mirror([offered([listedAnew, {...WIRING, price: 20_00}])]);
  expect(prices(books)).toEqual({Штроба: 60_00, 'Кабель в гофре': 20_00, Демонтаж: 5});
});

test('what was typed for a work stays when its owner lists it anew', () => {
  const {db, deps, site, mirror} = openMemberBooks();
  // A line's id on the phone comes from the owner's line id, so relisting changes it and the typed
  // quantity has to move to the new key.
  const volumes = (line: string) => ({[uuid5(SPACE, line)]: '12,5'});
  const nothing = {date: null, note: '', wo: {}, woOff: {}, woSwap: {}, extraWo: [], photos: []};
  saveManualDraft(db, site, {...nothing, qty: volumes(CHASING.id)}, deps);
  mirror([offered([{...CHASING, id: ownerId(150)}])]);
  expect(readManualDraft(db, site)?.qty).toEqual(volumes(ownerId(150)));
  // Whoever still holds the old id is led to the new one.
  expect(idNow(db, uuid5(SPACE, CHASING.id))).toBe(uuid5(SPACE, ownerId(150)));
});

test('a new rate reaches the outputs that the owner has not accepted', () => {
  const {db, deps, site, mirror, work, sent, total} = openMemberBooks();
  const accepted = work(10);
  sent(1, 'approved');
  const waiting = work(2.5);
  deps.at(LATER);
  mirror([offered([{...CHASING, price: 63_00}])]);
  // The accepted 10 stay at 54_00, which gives 540_00; the waiting 2.5 are priced anew at 63_00,
  // which gives 157_50.
  expect([total(accepted), total(waiting)]).toEqual([540_00, 157_50]);
  expect(brigadeLink(db, site)?.rates_at).toBe(LATER);
});

test('of the accepted prices the last for a work counts, and a line without one says nothing', () => {
  const {db, work, total} = openMemberBooks();
  const id = work(10);
  // The 50_00 overrides the 1_00 before it, and the null after it does not clear it: 10 at 50_00
  // make 500_00.
  const lines = [1_00, 50_00, null].map(price => ({ref: CHASING.id, price}));
  applyFrozenPrices(db, id, lines, LATER);
  expect(total(id)).toBe(500_00);
});

// Two ways to close: the object is gone from the answer, or local objects are switched off while
// it is still offered. The member is told a different reason for each.
test.each([
  [[], true, 'Заказчик закрыл доступ к этому объекту бригады: новые записи недоступны'],
  [[offered()], false, 'Объекты бригады временно недоступны: записи - после обновления'],
])('a closed object is archived once, and opens again with its history', async (list, on, why) => {
  const {db, site, mirror, work, total} = openMemberBooks();
  const id = work(10);
  // Links are looked up by account, so an answer for account 8 closes nothing that belongs to
  // another.
  mirror(list, on, 8);
  expect(getObject(db, site)?.status).toBe('active');
  mirror(list, on);
  expect([getObject(db, site)?.status, memberLocalObjects(db)]).toEqual(['archived', on]);
  expectRefused(db, () => work(1), why);
  // A link that already has its closing date is skipped, so the first date stays.
  expect(await tablesWrittenBy(db, () => mirror(list, on))).toEqual(['_team_state']);

  mirror([offered(undefined, {name: 'Коттедж'})]);
  expect(getObject(db, site)).toMatchObject({name: 'Коттедж', status: 'active'});
  // The old record keeps its 10 at 54_00, and new work is accepted again at the same price.
  expect([total(id), total(work(1))]).toEqual([540_00, 54_00]);
});

test('an incomplete view, or an id that an own object has, is left alone', async () => {
  const {db, object, mirror} = openMemberBooks();
  // An object of the member's own takes the id that the owner's object would get. Having no link,
  // it must not be overwritten by the mirror.
  object('Свой', {id: brigadeObjectId(SPACE, ownerId(3))});
  // One line without a work type rules out its whole object, so the price of 1 is not taken
  // either.
  const entries = [
    offered([{...CHASING, work_type_id: undefined, price: 1}]),
    offered(undefined, {object_id: ownerId(3)}),
    offered(undefined, {object_id: ownerId(4), view: null}),
  ];
  expect(await tablesWrittenBy(db, () => mirror(entries))).toEqual(['_team_state']);
});

test.each([0, 1])('a failure leaves the capture as it was found: suppressed %i', suppressed => {
  const {db, mirror} = openMemberBooks();
  writeTeamState(db, {suppressed});
  // A bad space fails its own entry first, which is tolerated, but the ids are derived again for
  // the closing step, and there the error gets out.
  expect(() => mirror([offered([], {space: 'x'})])).toThrow('Некорректный идентификатор бригады');
  expect(readTeamState(db).suppressed).toBe(suppressed === 1);
});

test('memberships list what is active first, under the newest name of the crew', () => {
  const {db, deps, mirror} = openMemberBooks();
  mirror([offered(), offered([], {space: ownerId(7), space_name: 'Абрамов'})]);
  deps.at(LATER);
  const shed = offered([], {object_id: ownerId(3), name: 'Сарай'});
  // Leaving the house and the other crew out of this answer closes both.
  mirror([shed]);
  deps.at('2026-03-12T09:00:00.000Z');
  // The new name reaches just the shed's link; the closed house keeps the old one, so the latest
  // change has to decide which name is shown.
  mirror([{...shed, brigade: 'Мастера'}]);
  const objects = [
    {name: 'Сарай', active: true},
    {name: 'Дом', active: false},
  ];
  expect(memberBrigades(db)).toMatchObject([
    {owner_name: 'Петров', brigade: 'Мастера', mark_id: SPACE, active: true, objects},
    {owner_name: 'Абрамов', active: false},
  ]);
});
