/*
 * Checks that phones which picked the same trade, and so made the same cards separately, come to
 * one price list and one stock in a shared account. The phones have databases of their own and
 * meet through one test server; the order of their syncs and the clocks set by hand decide which
 * card is kept and whose edits win. Where two phones must send at once, a fault on the push lets
 * the other phone sync in the middle of the request. The outcome is compared phone against phone,
 * ids included, and then by counts, prices and quantities.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {seedShippedContent} from '#/content/shipped';
import type {Database} from '#/db/database';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {liveNorms, deleteNorm, listNorms} from '#/ledger/prices/norms';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {listWorkTypes, renameWorkType, setWorkTypePrice} from '#/ledger/prices/work-types';
import {listMaterials, updateMaterial} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {addPresetWorks} from '#/ledger/trades/add-preset';
import {applyPresetFromCache} from '#/ledger/trades/onboarding';
import {deleteMaterial, hideWorkType} from '#/ledger/trash/deletion';
import {takeCopy} from '../../../../tests/backup/copies';
import type {ControlledStandIn} from '../../../../tests/server/controls';
import {testStandIn} from '../../../../tests/server/stand-in';
import {doubledPresets} from '../../../../tests/sync/picked-trade';
import {PULL, PUSH} from '../../../../tests/sync/syncing-books';
import type {SyncingPhone} from '../../../../tests/sync/syncing-phone';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {joinPresetTwins} from './preset-twins';

const CABLE = 'Кабель ВВГнг-LS 3×1,5';
/**
 * Matched as part of the answer to a sync: the pass must have left nothing waiting and nothing in
 * quarantine.
 */
const DONE = {kind: 'done', result: {pending: 0, quarantined: 0}};

/**
 * Takes the first row whose name begins so. The exclamation mark only quiets the type: for a
 * deleted card the result is undefined, and some checks below rely on that.
 */
const named = <Row extends {name: string}>(rows: readonly Row[], name: string): Row =>
  rows.find(row => row.name.startsWith(name))!;

const workOf = ({db}: SyncingPhone, name: string) => named(listWorkTypes(db), name);
const materialOf = ({db}: SyncingPhone, name: string) => named(listMaterials(db), name);

/**
 * The price is the same in all purchases, so the average must stay 50_00 however the stocks are
 * joined.
 */
function buy({db, deps}: SyncingPhone, object_id: string, material_id: string, qty: number): void {
  const items = [{material_id, qty, price: 50_00}];
  createManualPurchase(db, {doc_date: '2026-03-10', object_id, items}, deps);
}

/** What both phones must show alike. */
function priceList(db: Database) {
  // With the ids in it, equal lists mean the very same cards and not just the same names. Norms
  // are sorted as text, so their order doesn't count; that of the works does.
  return {
    works: listWorkTypes(db).map(({id, name, default_price}) => ({id, name, default_price})),
    norms: liveNorms(db)
      .map(norm => JSON.stringify(norm))
      .sort(),
  };
}

async function startWithTrade(standIn: ControlledStandIn) {
  const phone = await syncingPhone(standIn);
  seedShippedContent(phone.db, phone.deps);
  applyPresetFromCache(phone.db, 'electrical', phone.deps);
  return phone;
}

/** An account whose phone has picked the electrician's trade, and a new one that did the same. */
async function openTwoPhones() {
  // The phones share this one server. The new phone is handed out as a function, so that a test
  // can first bring the account into the state that the phone is to meet.
  const standIn = testStandIn();
  const startedWithTrade = () => startWithTrade(standIn);
  const old = await startedWithTrade();
  const house = createObject(old.db, {name: 'Дом'}, old.deps);
  return {standIn, old, house, startedWithTrade};
}

it('gives the account one price list, with what was typed on the new phone', async () => {
  const {old, startedWithTrade} = await openTwoPhones();
  old.deps.at('2026-03-01T09:00:00.000Z');
  renameWorkType(old.db, workOf(old, 'Электроточка').id, 'Розетка под ключ', old.deps);
  for (const name of ['Монтаж люстры', 'Штробление']) {
    setWorkTypePrice(old.db, workOf(old, name).id, 1_500_00, old.deps);
  }
  hideWorkType(old.db, workOf(old, 'Сверление').id, old.deps);
  await old.sync();

  const fresh = await startedWithTrade();
  fresh.deps.at('2026-03-11T09:00:00.000Z');
  // The old phone priced this work too, at 1_500_00 on 1 March. The price of 11 March is the later
  // one and must win.
  setWorkTypePrice(fresh.db, workOf(fresh, 'Штробление').id, 777_00, fresh.deps);
  const bath = createObject(fresh.db, {name: 'Баня'}, fresh.deps);
  // The account has hidden this work, but the new phone doesn't know that yet and books an output
  // on it.
  const drilled = named(listObjectPrice(fresh.db, bath), 'Сверление').object_work_id;
  const items = [{object_work_id: drilled, qty: 3}];
  createOutput(
    fresh.db,
    {object_id: bath, work_date: '2026-03-11', items, writeoffs: [], photo_uris: []},
    fresh.deps,
  );
  // The new phone goes first: it pulls the account's cards, joins its own to them and sends the
  // result, which the old phone then receives.
  expect(await fresh.sync()).toMatchObject(DONE);
  expect(await old.sync()).toMatchObject(DONE);

  expect(priceList(fresh.db)).toEqual(priceList(old.db));
  const {works, norms} = priceList(old.db);
  expect([works.length, norms.length]).toEqual([12, 3]);
  // The first work keeps the preset's price under its new name, the second has the old phone's
  // price, and the third the later of the two that were typed.
  expect(
    ['Розетка под ключ', 'Монтаж люстры', 'Штробление'].map(n => named(works, n)),
  ).toMatchObject([{default_price: 500_00}, {default_price: 1_500_00}, {default_price: 777_00}]);
  for (const phone of [old, fresh]) {
    // The site with the output keeps its line for the hidden work, 13 in all; a site made now gets
    // the 12 that are left.
    expect(listObjectPrice(phone.db, bath)).toHaveLength(13);
    expect(
      listObjectPrice(phone.db, createObject(phone.db, {name: 'Дача'}, phone.deps)),
    ).toHaveLength(12);
  }
});

it('joins the stock of both phones, and brings nothing back that the account has deleted', async () => {
  const {standIn, old, house, startedWithTrade} = await openTwoPhones();
  buy(old, house, materialOf(old, CABLE).id, 10);
  await old.sync();
  // Deleted after the first sync, so the server has the norm and hears of the deletion. One that
  // went before that would be withheld by withholdDead, and the new phone couldn't learn of it.
  deleteNorm(
    old.db,
    named(
      listNorms(old.db).map(norm => ({...norm, name: norm.work_name})),
      'Установка подрозетника',
    ).id,
    old.deps,
  );
  deleteMaterial(old.db, materialOf(old, 'Дюбель').id, old.deps);
  await old.sync();

  const fresh = await startedWithTrade();
  const bath = createObject(fresh.db, {name: 'Баня'}, fresh.deps);
  const ownCable = materialOf(fresh, CABLE).id;
  buy(fresh, bath, ownCable, 5);
  for (const phone of [fresh, old]) expect(await phone.sync()).toMatchObject(DONE);

  for (const phone of [old, fresh]) {
    const {id, stock_qty} = materialOf(phone, CABLE);
    // The account's card is kept and the new phone's own is gone, with 10 and 5 together on the
    // kept one.
    expect([id === ownCable, stock_qty]).toEqual([false, 15]);
    expect(materialOf(phone, 'Дюбель')).toBeUndefined();
    expect(listNorms(phone.db).map(({work_name}) => work_name)).toEqual(['Прокладка кабеля']);
    expect(listMaterials(phone.db)).toHaveLength(7);
  }
  expect(materialOf(fresh, CABLE).avg_price).toBe(50_00);
  // Of the cards that were joined the server never heard.
  expect(standIn.spaceRecords(standIn.spaces()[0]!.id).map(({id}) => id)).not.toContain(ownCable);
});

it('counts stock once when a copy from before the sign-in is restored', async () => {
  const {old, startedWithTrade} = await openTwoPhones();
  await old.sync();
  const fresh = await startedWithTrade();
  const bath = createObject(fresh.db, {name: 'Баня'}, fresh.deps);
  const cableOf = (phone: SyncingPhone) => materialOf(phone, CABLE);
  buy(fresh, bath, cableOf(fresh).id, 5);
  // In this copy the purchase of 5 hangs on the phone's own card and counts as unsent, although
  // the next sync gives it to the account.
  const restore = takeCopy(fresh.db);
  await fresh.sync();
  fresh.deps.at('2026-03-12T09:00:00.000Z');
  buy(fresh, bath, cableOf(fresh).id, 2);
  await fresh.sync();

  // From here the 5 are both on the phone and on the server, while the later 2 are on the server
  // alone.
  restore();
  for (const phone of [fresh, old]) {
    expect(await phone.sync()).toMatchObject(DONE);
    const {id, stock_qty} = cableOf(phone);
    // 5 + 2 = 7; a total of 12 would mean that the 5 were taken for a second purchase.
    expect([placeQty(phone.db, id, bath).own, stock_qty]).toEqual([7, 7]);
  }
  expect(cableOf(fresh).avg_price).toBe(50_00);
});

it('gives a new phone without a trade all that the account has of its trades, as it stands there', async () => {
  const {standIn, old} = await openTwoPhones();
  const {db, deps} = old;
  const gone = materialOf(old, 'Дюбель').id;
  // Done before the first sync, unlike in the test above, so the account hasn't had this card as a
  // live one.
  deleteMaterial(db, gone, deps);
  const cable = materialOf(old, CABLE);
  updateMaterial(db, cable.id, {...cable, name: 'Кабель с завода'}, deps);
  await old.sync();
  // The second trade comes after a sync, so the account gets its works in two goes.
  addPresetWorks(db, 'plumbing', deps);
  await old.sync();

  // This phone picks no trade, so whatever cards it shows have come from the server.
  const fresh = await syncingPhone(standIn);
  const cards = (phone: SyncingPhone) => listMaterials(phone.db).map(({id, name}) => ({id, name}));
  for (const phone of [fresh, old]) expect(await phone.sync()).toMatchObject(DONE);
  expect(cards(fresh)).toEqual(cards(old));
  expect(priceList(fresh.db)).toEqual(priceList(db));

  // Deleted before the account knew of it, it doesn't come back with a phone that has picked the trade itself.
  const picked = await startWithTrade(standIn);
  for (const phone of [picked, old]) expect(await phone.sync()).toMatchObject(DONE);
  expect(cards(picked)).toEqual(cards(old));
  expect(priceList(picked.db)).toEqual(priceList(db));
  // The number is read around one more sync: had the join left anything to send or do over, it
  // would not stand still.
  const written = () => db.values(sql`SELECT sequence FROM _team_state`);
  const before = written();
  await old.sync();
  expect(written()).toEqual(before);
});

it("keeps the old phone's names and prices when the new one was the first to sign in", async () => {
  const {old, house, startedWithTrade} = await openTwoPhones();
  old.deps.at('2026-03-10T10:00:00.000Z');
  const cable = materialOf(old, CABLE);
  updateMaterial(old.db, cable.id, {...cable, name: 'Кабель с завода'}, old.deps);
  const point = workOf(old, 'Электроточка').id;
  renameWorkType(old.db, point, 'Розетка под ключ', old.deps);
  setWorkTypePrice(old.db, point, 900_00, old.deps);

  const fresh = await startedWithTrade();
  // Neither the later clock nor being first in the account helps the new phone's cards. Nobody has
  // touched them, so isLater lets the old phone's name and price through.
  fresh.deps.at('2026-05-01T09:00:00.000Z');
  createObject(fresh.db, {name: 'Баня'}, fresh.deps);
  // The new phone syncs again at the end to get what the old one has made of its cards.
  for (const phone of [fresh, old, fresh]) expect(await phone.sync()).toMatchObject(DONE);

  expect(priceList(old.db)).toEqual(priceList(fresh.db));
  for (const phone of [old, fresh]) {
    expect(workOf(phone, 'Розетка под ключ').default_price).toBe(900_00);
    expect(materialOf(phone, 'Кабель с завода')).toBeDefined();
    expect(listObjectPrice(phone.db, house)).toHaveLength(13);
  }
});

test.each([0, 1])(
  'two new phones that send at once come to one price list: phone %i later',
  async later => {
    const standIn = testStandIn();
    const phones = [await startWithTrade(standIn), await startWithTrade(standIn)];
    // With later = 0 the phone created first is the one that sends second; with 1 it is the other
    // way round. Which phone has the older cards must not matter.
    const [first, second] = [phones[1 - later]!, phones[later]!];
    const sites = phones.map(phone => createObject(phone.db, {name: 'Дом'}, phone.deps));
    for (const [i, phone] of phones.entries()) {
      // Different quantities, 5 and 6, show whose purchase is missing or doubled; together they
      // make the 11 expected below.
      buy(phone, sites[i]!, materialOf(phone, CABLE).id, 5 + i);
      phone.deps.at('2026-03-11T09:00:00.000Z');
      setWorkTypePrice(
        phone.db,
        workOf(phone, ['Штробление', 'Сверление'][i]!).id,
        777_00,
        phone.deps,
      );
    }
    // When its push gets here, the second phone has already pulled and found no cards. The first
    // one now sends its own, then the held push goes through, and the server has two of each.
    standIn.faults.add(PUSH, async (request, pass) => {
      await first.sync();
      return pass(request);
    });
    // Only the kind is checked, as the earlier passes may still leave something for the later
    // ones. Taking turns lets each phone see what the other has joined.
    for (const phone of [second, first, second, first]) {
      expect(await phone.sync()).toMatchObject({kind: 'done'});
    }

    expect(priceList(first.db)).toEqual(priceList(second.db));
    for (const phone of phones) {
      expect(doubledPresets(phone.db)).toEqual([]);
      expect(sites.map(site => placeQty(phone.db, materialOf(phone, CABLE).id, site).own)).toEqual([
        5, 6,
      ]);
      expect(materialOf(phone, CABLE).stock_qty).toBe(11);
      for (const name of ['Штробление', 'Сверление']) {
        expect(workOf(phone, name).default_price).toBe(777_00);
      }
      for (const site of sites) expect(listObjectPrice(phone.db, site)).toHaveLength(13);
    }
  },
);

describe('two price lists that met on the server', () => {
  /** Of the two phones the one with the later cards would join them. */
  async function openMet(isLost = false) {
    const standIn = testStandIn();
    const [kept, joining] = [await startWithTrade(standIn), await startWithTrade(standIn)];
    for (const phone of [kept, joining]) createObject(phone.db, {name: 'Дом'}, phone.deps);
    let restore = () => {};
    // This runs inside the joining phone's push. The kept phone sends its cards, the copy catches
    // the joining phone before it learns that its own were accepted, and then they are let in too.
    // With isLost its next pull fails, so it doesn't get to see the twins.
    standIn.faults.add(PUSH, async (request, pass) => {
      await kept.sync();
      restore = takeCopy(joining.db);
      const answer = await pass(request);
      if (isLost) standIn.faults.dropRequest(PULL);
      return answer;
    });
    // The variable gets its real function only during the push. Handing out restore itself would
    // give the caller the empty one.
    return {standIn, kept, joining, restore: () => restore()};
  }

  // The phones sync in the order given, and one may appear twice. The first two must differ, or
  // the last comparison would set a price list against itself.
  async function expectJoined(phones: SyncingPhone[]) {
    for (const phone of phones) expect(await phone.sync()).toMatchObject(DONE);
    for (const {db} of phones) {
      expect(doubledPresets(db)).toEqual([]);
      expect(listWorkTypes(db)).toHaveLength(13);
    }
    expect(priceList(phones[0]!.db)).toEqual(priceList(phones[1]!.db));
  }

  it('are one again after a copy from that moment is restored', async () => {
    const {kept, joining, restore} = await openMet();
    for (const phone of [joining, joining, kept]) await phone.sync();
    expect(doubledPresets(kept.db)).toEqual([]);
    for (const {deps} of [kept, joining]) deps.at('2026-03-12T09:00:00.000Z');
    // The phone is back at the moment of its push and holds cards that the account has joined away
    // since.
    restore();
    await expectJoined([joining, kept, joining]);
  });

  it('become one although the phone that should join them is lost', async () => {
    const {standIn, kept, joining} = await openMet(true);
    expect(await joining.sync()).toMatchObject({kind: 'retry'});
    await kept.sync();
    // The kept phone receives the twins but leaves them alone: pairsOf gives the join to the phone
    // that made the later card.
    expect(doubledPresets(kept.db)).not.toEqual([]);
    kept.deps.at('2026-03-12T09:00:00.000Z');
    // A third phone made neither card of a pair, so it may join those that still have the same
    // name.
    const fresh = await syncingPhone(standIn);
    fresh.deps.at('2026-03-12T09:00:00.000Z');
    await expectJoined([fresh, kept, fresh]);
  });

  it('leave two that differ by now to the user, and write nothing more', async () => {
    const {standIn, kept, joining} = await openMet(true);
    await joining.sync();
    const cable = materialOf(kept, CABLE);
    // The name stays the same, so pairsOf still finds the pair; it is the unit that keeps the two
    // from being merged.
    updateMaterial(kept.db, cable.id, {...cable, unit: 'компл'}, kept.deps);
    await kept.sync();
    const {db, deps, sync} = await syncingPhone(standIn);
    await sync();
    expect(doubledPresets(db)).toEqual(['cable_vvg_3x15']);
    // SQLite counts here the rows changed since the connection was opened, so any write at all
    // would show.
    const written = () => db.values(sql`SELECT total_changes()`);
    const before = written();
    // Called directly, as a whole sync might write rows of its own. The pair is found and refused
    // once more, and that must come before a row is changed.
    await joinPresetTwins(db, deps, {isNew: false, pause: () => Promise.resolve()});
    expect(written()).toEqual(before);
  });
});
