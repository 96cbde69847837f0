/*
 * Checks the warehouse, material and stock feeds against books filled through the same booking
 * functions the ledger uses, with handovers and some crew entries inserted directly. Each test
 * starts from fresh books, mostly those of stockBooks, and adds its own records. Expectations
 * compare whole lists of days or events, so an extra or missing event fails a test as surely as a
 * wrong field.
 */
import {describe, expect, it, test} from 'vitest';
import {brigadeHandovers, teamHandovers} from '#/db/schema/team';
import type {GivenEntry} from '#/ledger/crews/reserve';
import {addGiven} from '#/ledger/crews/reserve';
import {createMove} from '#/ledger/stock/moves';
import {createUse} from '#/ledger/stock/reusable';
import {createManualWriteoff, writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {openBilledBooks} from '../../../tests/books/billed-books';
import type {FeedDay} from './events';
import type {StockKind} from './stock-feed';
import {getMaterialFeed, getStockFeed, getWarehouseFeed} from './stock-feed';

/**
 * Purchases booked without a doc_date are expected on this day, and the stock feed is given it as
 * its current day.
 */
const TODAY = '2026-03-10';

const eventsIn = (days: readonly FeedDay[]) => days.flatMap(day => day.events);

/** Twenty metres of cable at the warehouse and a handover of three to Ivan's crew on «Дом». */
function stockBooks(iso?: string) {
  // The opening purchase of 20 at 100 is in every feed of the cable, which is why the tests expect
  // a purchase of 2000 or skip the first event.
  const books = openBilledBooks(iso);
  const {db, deps, object, material, buy} = books;
  const [cable, house] = [material(), object('Дом')];
  buy(cable, 20, 100);
  const move = (qty: number, from_object_id: string | null, to_object_id: string | null) =>
    createMove(db, {material_id: cable, from_object_id, to_object_id, qty, move_date: TODAY}, deps);
  const times = {created_at: deps.now(), updated_at: deps.now()};
  const handover = {space: 's', member_id: 'ivan', brigade: 'Бригада Ивана', object_id: house};
  db.insert(teamHandovers)
    .values({id: 'handover', ...handover, lines: '[]', ...times})
    .run();
  // The entry is spread last, so a test names just what differs from the default: 3 units given to
  // Ivan for the house under the handover.
  const give = (entry: Partial<GivenEntry>, at = deps.now()) => {
    const given = {member_id: 'ivan', object_id: house, material_id: cable, part: 'own'} as const;
    const event = {id: deps.newId(), ref_id: 'handover', source: 'handover', qty: 3} as const;
    addGiven(db, {...event, ...given, ...entry}, at);
  };
  return {...books, cable, house, move, give};
}

describe('the warehouse feed', () => {
  it('shows what came, left and was written off there', () => {
    const {db, deps, cable, house, move} = stockBooks();
    move(5, null, house);
    move(2, house, null);
    createManualWriteoff(db, {material_id: cable, qty: 1, for_date: '2026-03-01'}, deps);
    // Written off on the house, not at the warehouse, so it must be absent below. toMatchObject
    // compares the length of arrays, so its presence would fail the test.
    createManualWriteoff(db, {material_id: cable, object_id: house, qty: 1}, deps);
    expect(getWarehouseFeed(db)).toMatchObject([
      {
        date: TODAY,
        events: [
          {kind: 'purchase', total: 2000, items: {lines: [{qty: 20}], more: 0}},
          {kind: 'move', direction: 'out', other: 'Дом', qty: 5},
          {kind: 'move', direction: 'in', other: 'Дом', qty: 2},
        ],
      },
      {date: '2026-03-01', events: [{kind: 'writeoff', qty: 1, place: 'склад'}]},
    ]);
    // Each range cuts off one of the two days: the first leaves out 2026-03-01, the second leaves
    // out TODAY.
    expect(getWarehouseFeed(db, '2026-03-02', TODAY)).toHaveLength(1);
    expect(getWarehouseFeed(db, null, '2026-03-09')).toHaveLength(1);
  });

  it('holds the newest 300 of each kind within the wanted days', () => {
    const {db, material, buy} = openBilledBooks();
    const cable = material();
    buy(cable, 1, 100, null, {doc_date: '2020-01-10'});
    // Together with the purchase of 2020 there are 302. The newest 300 all fall on TODAY, so the
    // old one shows up only when the range ends in 2020, which means the limit counts within the
    // range.
    for (let i = 0; i < 301; i++) buy(cable, 1, 100);
    expect(getWarehouseFeed(db).map(({date, events}) => [date, events.length])).toEqual([
      [TODAY, 300],
    ]);
    expect(eventsIn(getWarehouseFeed(db, null, '2020-12-31'))).toHaveLength(1);
  });
});

describe('the feed of a material', () => {
  it('follows it over all places', () => {
    const {db, deps, cable, house, work, material, buy, move} = stockBooks();
    const other = {material_id: material({name: 'Труба'}), qty: 1, price: 900};
    // Two lines of the same cable, 2 and 3, are expected as one line of 5. The total stays that of
    // the whole purchase, pipe included: 200 + 300 + 900 = 1400.
    const lines = [2, 3].map(qty => ({material_id: cable, qty, price: 100}));
    buy(cable, 1, 1, house, {items: [...lines, other], doc_date: '2026-03-09'});
    move(5, null, house);
    // The write-off carries no day of its own here and is expected on the day of this work,
    // 2026-03-08.
    const output_id = work(house, '2026-03-08', 100);
    writeoffMaterial(db, {material_id: cable, object_id: house, qty: 4, output_id}, deps);
    expect(getMaterialFeed(db, cable)).toMatchObject([
      {
        date: TODAY,
        events: [
          {kind: 'purchase', line: {name: 'Кабель', qty: 20, place: 'склад'}},
          {kind: 'move', direction: 'in', other: 'склад', route: 'склад → Дом'},
        ],
      },
      {
        date: '2026-03-09',
        events: [{kind: 'purchase', total: 1400, line: {qty: 5, place: 'Дом'}}],
      },
      {date: '2026-03-08', events: [{kind: 'writeoff', output_id, qty: 4, place: 'Дом'}]},
    ]);
  });

  it('names the object of a use', () => {
    const {db, deps, material, buy, house} = stockBooks();
    // The price of 1000 is spread over two objects, so a use on one of them costs 500.
    const drill = material({name: 'Бур', is_reusable: true, resource_objects: 2});
    buy(drill, 1, 1000);
    createUse(db, {material_id: drill, object_id: house, use_date: '2026-03-11'}, deps);
    expect(getMaterialFeed(db, drill)[0]?.events).toMatchObject([
      {kind: 'use', name: 'Бур · Дом', cost: 500},
    ]);
  });
});

describe('material given to crews', () => {
  it('shows as the move that carried it, else as an event of its own', () => {
    const {db, house, cable, move, give} = stockBooks();
    // Two entries are tied to this move, a cancel of -1 and the default 3. Both are expected to
    // merge into the move, which appears once with the label of a handover.
    const move_id = move(5, null, house);
    give({move_id, source: 'cancel', qty: -1}, '2026-03-10T10:00:00.000Z');
    give({move_id});
    give({qty: 2});
    give({qty: -1, source: 'return', ref_id: 'unknown'});
    // A crew's own write-off is expected in neither feed.
    give({qty: -1, source: 'writeoff'});
    const carried = {kind: 'move', label: 'Передано бригаде «Бригада Ивана»'};
    // Without a move_id, 2 given and 1 returned are events of their own. The negative quantity of
    // the return becomes a positive one with direction 'in'.
    const [given, returned] = [
      {direction: 'out', qty: 2, label: 'Передано бригаде «Бригада Ивана» · Дом'},
      {direction: 'in', qty: 1, label: 'Возврат от бригады · Дом'},
    ];
    // The first event, the opening purchase, is skipped.
    expect(eventsIn(getMaterialFeed(db, cable)).slice(1)).toMatchObject([carried, given, returned]);
    expect(eventsIn(getStockFeed(db, 'brigade', 100, TODAY))).toMatchObject([
      carried,
      given,
      returned,
    ]);
    // A move that carried material to a crew counts as a brigade event, so nothing is left under
    // 'move'.
    expect(getStockFeed(db, 'move', 100, TODAY)).toEqual([]);
  });

  it('comes from the owner on a crew member’s phone', () => {
    const {db, crewObject, deps, cable} = stockBooks();
    const object_id = crewObject();
    // One handover with two lines, the second for a material id that was never created. The feed
    // of the cable must pick out its own line, while the stock feed shows both, each with an id
    // made of the handover and the material.
    const lines = [cable, 'other'].map(material_id => ({material_id, name: 'Кабель', qty: 4}));
    const times = {created_at: deps.now(), updated_at: deps.now(), applied_at: deps.now()};
    const handover = {id: 'h', space: 'space', object_id, rev: 1, status: 'received', ...times};
    db.insert(brigadeHandovers)
      .values({...handover, lines: JSON.stringify(lines)})
      .run();
    const ofMaterial = eventsIn(getMaterialFeed(db, cable)).filter(({kind}) => kind === 'handover');
    // The feed of a material writes the object into the label; the stock feed keeps the label
    // short and names the object in its at field.
    expect(ofMaterial).toMatchObject([{label: 'Получено от заказчика → Объект бригады'}]);
    expect(eventsIn(getStockFeed(db, 'brigade', 100, TODAY))).toMatchObject([
      {id: `h:${cable}`, label: 'Получено от заказчика', at: {name: 'Объект бригады'}},
      {id: 'h:other', at: {objectId: object_id}},
    ]);
  });
});

test('the stock history is filtered by kind', () => {
  const {db, deps, cable, house, work, move} = stockBooks();
  move(5, null, house);
  const output_id = work(house, '2026-03-08', 100);
  // One write-off goes with an output and one stands alone; both have to count as 'out'. The move
  // is internal, so it is expected under neither 'in' nor 'out'.
  writeoffMaterial(db, {material_id: cable, object_id: house, qty: 4, output_id}, deps);
  createManualWriteoff(db, {material_id: cable, qty: 1, for_date: '2026-02-01'}, deps);
  const kinds = (kind: StockKind) =>
    eventsIn(getStockFeed(db, kind, 100, TODAY)).map(event => event.kind);
  expect(kinds('all')).toEqual(['purchase', 'move', 'writeoff', 'writeoff']);
  expect(kinds('in')).toEqual(['purchase']);
  expect(kinds('out')).toEqual(['writeoff', 'writeoff']);
  expect(kinds('move')).toEqual(['move']);
});

test('the stock history is read from its newest days on, as far as is wanted', () => {
  const {db, cable, house, buy, move, give} = stockBooks();
  // 2026-02-08 lies exactly 30 days before TODAY and 2026-02-07 one day further back, so the two
  // fall on either side of the first stretch that is read. The purchase of 2027 checks that later
  // days are included.
  for (const doc_date of ['2027-01-01', '2026-02-08', '2026-02-07', '2025-11-01', '1999-12-31']) {
    buy(cable, 1, 100, house, {doc_date});
  }
  move(5, null, house);
  // Gives 2025-11-01 a second event beside its purchase, and the brigade history its only one.
  give({}, '2025-11-01T10:00:00.000Z');
  const shown = (kind: StockKind, wanted: number) =>
    getStockFeed(db, kind, wanted, TODAY).map(({date, events}) => `${date}: ${events.length}`);
  const [later, older] = [
    ['2027-01-01: 1', '2026-03-10: 2', '2026-02-08: 1'],
    ['2026-02-07: 1', '2025-11-01: 2', '1999-12-31: 1'],
  ];
  // A wanted count is a minimum: asking for 1 still brings the whole first stretch, 1 + 2 + 1 = 4
  // events. Asking for 5 goes on until the purchase of 2026-02-07 makes the fifth, and 100 reaches
  // the end of the records.
  expect(shown('all', 1)).toEqual(later);
  expect(shown('all', 5)).toEqual([...later, older[0]]);
  expect(shown('all', 100)).toEqual([...later, ...older]);
  // Empty stretches do not end the search, which goes back to November to find the one brigade
  // event.
  expect(shown('brigade', 1)).toEqual(['2025-11-01: 1']);
});
