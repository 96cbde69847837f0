/*
 * Builds three devices of one account that hold the same books, and a vocabulary of named acts to
 * perform on them. A test picks a device, its clock and some acts, lets the devices sync in an
 * order of its choosing, and then compares what each one holds. Acts change only the local
 * database; nothing travels until a device syncs. The outcome is read as a short story of
 * quantities and sums, or checked record by record against the server.
 */
import {expect} from 'vitest';
import type {Database} from '#/db/database';
import {deleteBuyItem, updateBuyItem} from '#/ledger/buying/buy-list';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {renameObject} from '#/ledger/objects/objects';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {addKnownWorkToObject, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createMove, deleteMove, updateMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {deleteObject} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {createReport, deleteDraft, saveDraft} from '#/reports/records/records';
import {acceptReport, sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {teamHasOutgoing} from '#/sync/capture/state';
import {liveInScope, liveOnServer} from './expected-records';
import {column, openSyncingBooks} from './syncing-books';
import type {SyncingPhone} from './syncing-phone';

/**
 * The least that an act or a check needs, so both the full books and a bare second phone will do.
 */
export type Device = Pick<SyncingPhone, 'db' | 'deps' | 'sync'>;

export const DAY = '2026-03-10';
const PERIOD = {from: '2026-03-01', to: '2026-03-31'};
/** What a sync gives back that has left nothing over. */
export const DONE = {kind: 'done', result: {pending: 0, quarantined: 0}};

/**
 * Done and billed amounts are equal, 1 × 100 each, so lines differ by name alone and a report can
 * be told by its lines' names.
 */
export const reportLine = (name: string) => ({
  kind: 'work' as const,
  ...{name, unit: 'шт', qty_fact: 1, qty_billed: 1, price_fact: 100, price_billed: 100},
  is_adjusted: false,
});

/** An owner's phone, the browser on his desk and his tablet, which hold the same. */
export async function openDevices() {
  const books = await openSyncingBooks();
  const {db, deps, site, material, buy, priced, wish} = books;
  const cable = material();
  const drill = material({name: 'Бур', unit: 'шт', is_reusable: true});
  const purchase = buy(cable, 10, 100, site);
  // Takes 3 of the 10 m bought, which leaves 7 m for the acts to compete over: using 2 m fits,
  // while correcting the purchase to 1 m no longer covers what was used.
  const writeoff = createManualWriteoff(db, {material_id: cable, object_id: site, qty: 3}, deps);
  const line = priced('Розетка', 300);
  const wanted = wish();
  const report = createReport(db, site, () => [reportLine('Щит')], deps);
  const shed = books.object('Сарай');
  // Starts with no lines; the act that bills the shed fills it in and sends it.
  const draft = createReport(db, shed, () => [], deps);
  buy(drill, 1, 900, site);
  // A work that no price list has yet travels with the line of another object.
  const work = createWorkType(db, {name: 'Щит', unit: 'шт', default_price: 500}, deps);
  const shedLine = addKnownWorkToObject(db, shed, work, 500, deps);
  const garage = books.object('Гараж');
  const pipe = material({name: 'Труба'});
  buy(pipe, 20, 0, site);
  // Pipe used equals the work done unless given apart: `done(2)` writes off 2 m, `done(2, 5)`
  // writes off 5 m for the same 2 units of work.
  const done = (qty: number, pipes = qty) => ({
    ...{object_id: site, work_date: DAY, items: [{object_work_id: line, qty}]},
    writeoffs: [{material_id: pipe, qty: pipes}],
  });
  const output = createOutput(db, done(1), deps);
  const paid = (amount: number) => ({
    ...{kind: 'in' as const, category: 'customer_payment' as const, op_date: DAY},
    ...{amount, object_id: site},
  });
  const payment = createCashOp(db, paid(500), deps);
  const carried = (qty: number) => ({
    ...{material_id: pipe, from_object_id: site, to_object_id: garage, qty, move_date: DAY},
  });
  // Of the 20 m of pipe on the site, the output took 1 and this takes 1 to the garage, so 18 and 1
  // remain.
  const move = createMove(db, carried(1), deps);

  // The second phones open with an object of their own, which has to reach the others as well.
  const [desk, tablet] = [await books.secondPhone(), await books.secondPhone()];
  const devices: Record<string, Device> = {phone: books, desk, tablet};
  // The phone goes first so that the others find its books on the server. The tablet, last in the
  // first round, meets everything at once; the phone and the desk sync again for what was sent
  // after their turn.
  for (const device of [books, desk, tablet, books, desk]) await device.sync();

  // By default it matches the first purchase in place and price, so a correction changes the
  // quantity alone. A price of 400 is there to shift the average.
  const bought = (qty: number, object_id = site, price = 100) => ({
    ...{doc_date: DAY, object_id},
    items: [{material_id: cable, qty, price}],
  });
  const taken = (qty: number) => ({material_id: cable, object_id: site, qty});
  /** By device, what each record has become there. */
  const versions = new Map<string, string>();
  // Devices are told apart by their database handle, not by the object passed in, so a device must
  // stand in `devices` with the very handle it acts through.
  const keyOf = ({db}: Device, record: string) =>
    `${Object.values(devices).findIndex(device => device.db === db)} ${record}`;
  // A record not yet corrected on this device still goes by its first id.
  const versionOn = (on: Device, record: string) => versions.get(keyOf(on, record)) ?? record;
  // An update returns the id to go on from, and it is remembered for this device only. If the desk
  // corrects the payment to 2000 and then to 3000, the second starts from the first's result; the
  // tablet, correcting the same payment, starts from the original.
  function corrects<Input>(
    update: (db: Database, id: string, input: Input, deps: Device['deps']) => string,
    record: string,
    input: Input,
  ) {
    return (on: Device) => {
      versions.set(keyOf(on, record), update(on.db, versionOn(on, record), input, on.deps));
    };
  }
  // Saves over the same draft, so unlike the corrections it needs no track of ids.
  const rewrite = (name: string) => (on: Device) =>
    saveDraft(on.db, report, {period: PERIOD, lines: [reportLine(name)]}, on.deps);
  // Each act takes the device it happens on, while the ids come from the setup and are the same on
  // all three. `satisfies` checks the shape yet keeps the names as literal types, so a misspelt
  // act fails to compile.
  const acts = {
    'buys 5 m': ({db, deps}) => createManualPurchase(db, bought(5), deps),
    'buys 5 m dearly': ({db, deps}) => createManualPurchase(db, bought(5, site, 400), deps),
    'uses 2 m': ({db, deps}) =>
      createManualWriteoff(db, {material_id: cable, object_id: site, qty: 2}, deps),
    'deletes the write-off': ({db, deps}) => deleteWriteoff(db, writeoff, deps),
    'deletes the purchase': ({db, deps}) => deletePurchase(db, purchase, deps),
    'corrects the purchase to 1 m': corrects(updatePurchase, purchase, bought(1)),
    'corrects the purchase to 2 m': corrects(updatePurchase, purchase, bought(2)),
    'corrects the purchase to 12 m': corrects(updatePurchase, purchase, bought(12)),
    'corrects the purchase to 15 m': corrects(updatePurchase, purchase, bought(15)),
    'corrects the payment to 2000': corrects(updateCashOp, payment, paid(2000)),
    'corrects the payment to 3000': corrects(updateCashOp, payment, paid(3000)),
    'takes the payment off the house': corrects(updateCashOp, payment, {
      ...paid(500),
      object_id: null,
    }),
    'deletes the payment': on => deleteCashOp(on.db, versionOn(on, payment), on.deps),
    'corrects the output to 2 m': corrects(updateOutput, output, done(2)),
    'corrects the output to 2 m that took 5': corrects(updateOutput, output, done(2, 5)),
    'corrects the output to 4 m': corrects(updateOutput, output, done(4)),
    'deletes the output': on => deleteOutput(on.db, versionOn(on, output), on.deps),
    'corrects the write-off to 4 m': corrects(updateWriteoff, writeoff, taken(4)),
    'corrects the write-off to 5 m': corrects(updateWriteoff, writeoff, taken(5)),
    'corrects the move to 2 m': corrects(updateMove, move, carried(2)),
    'corrects the move to 3 m': corrects(updateMove, move, carried(3)),
    'buys for the shed': ({db, deps}) => createManualPurchase(db, bought(4, shed), deps),
    'deletes the shed': ({db, deps}) => deleteObject(db, shed, deps),
    'renames the shed': ({db, deps}) => renameObject(db, shed, 'Баня', deps),
    'asks 600 in the shed': ({db, deps}) => setObjectWorkPrice(db, shedLine, 600, deps),
    'bills the shed': ({db, deps}) =>
      sendReport(db, draft, {period: PERIOD, lines: [reportLine('Навес')], format: 'pdf'}, deps),
    'has the bill accepted': ({db, deps}) => acceptReport(db, draft, deps),
    'deletes the bill': ({db, deps}) => {
      // Withdrawn first, then deleted as a draft, so the bill must have been sent before this act.
      withdrawReport(db, draft, deps);
      deleteDraft(db, draft, deps);
    },
    'asks 350': ({db, deps}) => setObjectWorkPrice(db, line, 350, deps),
    'asks 400': ({db, deps}) => setObjectWorkPrice(db, line, 400, deps),
    'adds a work': ({db, deps}) => addKnownWorkToObject(db, site, work, 700, deps),
    'uses the drill': ({db, deps}) =>
      createUse(db, {material_id: drill, object_id: site, use_date: DAY}, deps),
    'changes the wish': ({db, deps}) =>
      updateBuyItem(db, wanted, {name: 'Скобы', object_id: site, who: 'self'}, deps),
    'deletes the wish': ({db, deps}) => deleteBuyItem(db, wanted, deps),
    'rewrites the report': rewrite('Кабель'),
    'rewrites the report again': rewrite('Короб'),
    'deletes the report': ({db, deps}) => deleteDraft(db, report, deps),
    'deletes the move': ({db, deps}) => deleteMove(db, move, deps),
    'brings back what it deleted last': ({db, deps}) =>
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps),
    'corrects what came back to 2000': ({db, deps}) => {
      // What came back is found through the trash, the latest restoration first, since `versions`
      // knows nothing of it. The act therefore has to follow a restoration on the same device, and
      // of a payment.
      const [latest] = column(
        db,
        `SELECT restored_id FROM trash WHERE restored_id IS NOT NULL ORDER BY restored_at DESC`,
      );
      updateCashOp(db, latest!, paid(2000), deps);
    },
  } satisfies Record<string, (on: Device) => unknown>;

  /** The devices' clocks are an hour apart, unless they show the same time. */
  function act(name: string, does: readonly (keyof typeof acts)[], hours: number): void {
    const device = devices[name]!;
    // Counted from a fixed morning, not from the device's last time: `hours` of 1 gives 10:00 UTC
    // however often it acts. All acts of one call share that moment.
    device.deps.at(
      new Date(Date.parse('2026-04-06T09:00:00.000Z') + hours * 3_600_000).toISOString(),
    );
    // Runs without a sync in between, so a later act sees the earlier ones on this device only.
    for (const one of does) acts[one](device);
  }

  // Answers in the order of `places`: a story's `metres` gives the site and then the shed, its
  // `pipes` the site and then the garage.
  const metres = (db: Database, of = cable, places = [site, shed]) =>
    places.map(place => placeQty(db, of, place).own);
  // `table` may be a subquery, which is how a story narrows to one object or material while
  // deleted rows still drop out. Sorting by the value itself makes the order of entry irrelevant,
  // and a deleted record gives an empty list.
  const live = (db: Database, columns: string, table: string) =>
    column<string | number>(
      db,
      `SELECT ${columns} FROM ${table} WHERE deleted_at IS NULL ORDER BY 1`,
    );
  // Holds values and no ids, so a record corrected under a new id compares by what it says.
  const story = (db: Database) => ({
    metres: metres(db),
    price: live(db, 'avg_price', `(SELECT * FROM materials WHERE id = '${cable}')`),
    pipes: metres(db, pipe, [site, garage]),
    money: live(db, 'amount', 'cash_ops'),
    earned: live(db, 'total', 'outputs'),
    shed: live(db, 'name', `(SELECT * FROM objects WHERE id = '${shed}')`),
    prices: live(db, 'price', `(SELECT * FROM object_works WHERE object_id = '${site}')`),
    pricesInShed: live(db, 'price', `(SELECT * FROM object_works WHERE object_id = '${shed}')`),
    wishes: live(db, 'name', 'buy_items'),
    report: live(db, 'name', 'report_lines'),
    uses: live(db, 'use_date', 'material_uses'),
  });

  function expectSameEverywhere(): void {
    // Taken from the server once, then each device is measured against that same picture.
    const onServer = liveOnServer(books.onServer(), () => null);
    for (const [name, {db}] of Object.entries(devices)) {
      // Checked before the contents, so that unsent changes are reported as such and not as a
      // puzzling difference in records.
      expect(teamHasOutgoing(db), `outbox of ${name}`).toBe(false);
      expect(
        liveInScope(db, () => null, onServer),
        name,
      ).toEqual(onServer);
    }
  }
  return {...books, devices, acts, act, story, expectSameEverywhere};
}

/**
 * Derived from the acts themselves, so adding or renaming one there carries over to the tests'
 * types.
 */
export type Acts = (keyof Awaited<ReturnType<typeof openDevices>>['acts'])[];
export type Act = Acts[number];
export type Story = ReturnType<Awaited<ReturnType<typeof openDevices>>['story']>;
