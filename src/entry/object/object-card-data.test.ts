/*
 * Books purchases, work and write-offs into a database that each test opens for itself, then reads
 * the result back through the object's card and the functions for its material. The expected sums
 * are therefore worked out from stored records, in whole kopecks. The card's clock is passed in as
 * a fixed date, so what it says of time doesn't depend on the day of the run.
 */
import {sql} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {stamp} from '#/db/deps';
import {reports} from '#/db/schema/records';
import {teamState} from '#/db/schema/team';
import {deleteOutput} from '#/ledger/output/output-edits';
import {createUse} from '#/ledger/stock/reusable';
import {objectStockValue} from '#/ledger/stock/warehouse';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteObject} from '#/ledger/trash/deletion';
import {acceptAsOwner} from '../../../tests/books/owners-acceptance';
import {openWorkBooks} from '../../../tests/books/work-books';
import {openMemberBooks} from '../../../tests/team/member-books';
import {readObjectCard} from './object-card-data';
import {objectMaterialCost, ownersShare} from './object-material';

const now = new Date('2026-03-10T09:00:00.000Z');

it('shows an object until it is deleted, whatever the state of its crews', () => {
  const {db, deps, object} = openWorkBooks();
  const site = object('Дом', {shared_at: deps.now()});
  // Without its row the state of sending can't be read.
  db.delete(teamState).run();
  expect(readObjectCard(db, site, now)).toMatchObject({
    object: {name: 'Дом'},
    crews: {waiting: {rows: 0}},
    feed: [],
    deletable: true,
  });
  deleteObject(db, site, deps);
  expect(readObjectCard(db, site, now)).toBeNull();
});

it('offers no deletion of an object that is its owner’s', () => {
  const {db, site} = openMemberBooks();
  // The feed is as empty as that of the object above which could be deleted, so an empty feed
  // alone doesn't make an object deletable.
  expect(readObjectCard(db, site, now)).toMatchObject({feed: [], deletable: false});
});

it('adds up what each material has cost the object, without deleted work', () => {
  const {db, deps, object, material, buy, priced, work} = openWorkBooks();
  const [site, cable, drill, pipe] = [
    object(),
    material(),
    material({name: 'Бур', is_reusable: true, resource_objects: 2}),
    material({name: 'Труба'}),
  ];
  // The third argument is the price of one unit: 100 of cable at 50 kopecks, which makes the later
  // 0.3 of own cable cost 15.
  buy(cable, 100, 50);
  buy(pipe, 10, 30);
  buy(cable, 20, 0, site, {is_customer_supplied: true});
  buy(drill, 1, 10_000);
  const line = priced(site);
  const withCable = (qty: number) => ({writeoffs: [{material_id: cable, qty}]});
  // Together with the next line this uses 20.3 of cable. The customer's 20 cover most of it at no
  // cost, and 0.3 × 50 = 15 is left for the user to bear.
  work(site, line, withCable(20.1));
  work(site, line, withCable(0.2));
  // Had this work still counted, the cable would show 60.3 and three entries instead of 20.3 and
  // two.
  deleteOutput(db, work(site, line, withCable(40)), deps);
  const byHand = {material_id: pipe, qty: 4, object_id: site, for_date: '2026-03-10'};
  createManualWriteoff(db, byHand, deps);
  // The drill cost 10 000 and is meant to serve two objects, so one use charges 5 000 and has no
  // quantity.
  createUse(db, {material_id: drill, object_id: site, use_date: '2026-03-10'}, deps);

  const lines = objectMaterialCost(db, site);
  expect(
    lines.map(({name, qty, customer_qty, cost, entries}) => [
      name,
      qty,
      customer_qty,
      cost,
      entries,
    ]),
  ).toEqual([
    ['Бур', null, 0, 5_000, 1],
    ['Труба', 4, 0, 120, 1],
    ['Кабель', 20.3, 20, 15, 2],
  ]);
  // The card's sum has to agree with the lines: 5 000 + 120 + 15.
  expect(readObjectCard(db, site, now)?.finance.material).toBe(5_135);

  // What it has cost stays, also without the card.
  db.all(sql`PRAGMA foreign_keys = OFF`);
  // The write-off still points at this row, so it can go only while foreign keys aren't enforced.
  db.run(sql`DELETE FROM materials WHERE id = ${pipe}`);
  expect(objectMaterialCost(db, site)[1]).toMatchObject({
    ...{material_id: pipe, name: 'материал удалён', unit: '', cost: 120},
  });
});

it.each([
  ['compensate', 1_000, {covered: 500, repaid: 1_000}],
  ['member', 1_500, {covered: 0, repaid: 1_000}],
] as const)(
  'tells a crew member on the terms "%s" why the sum is not that of the lines',
  (material_terms, total, share) => {
    const books = openWorkBooks();
    const {db, deps, crewObject, material, buy, object} = books;
    const site = crewObject({material_terms});
    const cable = material();
    // Purchases come to 10 × 100 = 1 000, and writing off half of that makes the single line cost
    // 500 on either terms.
    buy(cable, 10, 100, site);
    createManualWriteoff(db, {material_id: cable, qty: 5, object_id: site}, deps);
    const report = stamp(deps);
    db.insert(reports)
      .values({
        ...{...report, object_id: site, period_from: '2026-03-01', period_to: '2026-03-31'},
        ...{total_fact: 1_000, total_billed: 1_000, sent_at: deps.now(), accepted_at: deps.now()},
      })
      .run();
    const bought = {kind: 'purchase', counted: true, total: 1_000, material_terms: 'compensate'};
    acceptAsOwner(books, {report_id: report.id, object_id: site}, [], [bought]);

    const lines = objectMaterialCost(db, site);
    expect(lines).toMatchObject([{cost: 500}]);
    expect(readObjectCard(db, site, now)?.finance.material).toBe(total);
    // On "compensate" no write-off is at his own cost: covered is 500 − 0, repaid 1 000 − 0. On
    // "member" the 500 is his own: covered is 500 − 500, repaid 1 500 − 500.
    expect(ownersShare(db, site, lines, total)).toEqual(share);
    expect(ownersShare(db, object(), [], 0)).toBeNull();
  },
);

it('values own material on the object at its average price', () => {
  const {db, object, material, buy} = openWorkBooks();
  const [site, cable, pipe] = [object(), material(), material({name: 'Труба'})];
  // 2.5 × 333 = 832.5 rounds up to 833. The customer's pipe adds nothing, and the pipe bought at
  // 700 isn't on this object.
  buy(cable, 2.5, 333, site);
  buy(pipe, 5, 0, site, {is_customer_supplied: true});
  buy(pipe, 1, 700);
  expect(objectStockValue(db, site)).toBe(833);
});
