/*
 * Checks the feed of one object and the journal over several places, together with the helpers
 * that group days, total them and preview purchases. Most cases fill fresh books through the
 * ledger's create functions or the test builders; crew handovers, returns and applied requests are
 * inserted as rows. The result is then read back as days, newest first, with the events of a day
 * ordered by the rank of their kind. Many expectations therefore check order as well as content.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {objects, stockMoves} from '#/db/schema/ledger';
import {brigadeHandovers, brigadeReturns, teamApplied} from '#/db/schema/team';
import {createCashOp} from '#/ledger/money/cash';
import {createOutput} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {uuid} from '../../../tests/server/team-replies';
import {storeFeed} from '../../../tests/team/owner-books';
import {requestWith} from '../../../tests/team/owner-requests';
import type {FeedDay, FeedEvent} from './events';
import {groupByDay, purchasePreview} from './events';
import {
  getJournal,
  getObjectFeed,
  journalDays,
  journalObjects,
  journalTotals,
  objectOfDay,
  workedDays,
} from './journal';

const MARCH = {from: '2026-03-01', to: '2026-03-31'};

/**
 * Shortens a day to its date and a string of kinds, so that one comparison covers which events
 * there are and in what order.
 */
const kinds = (days: readonly FeedDay[]) =>
  days.map(({date, events}) => [date, events.map(event => event.kind).join(' ')]);

/**
 * The type guard narrows the events to one kind, which lets a test read fields that the others
 * lack.
 */
const eventsOf = <Kind extends FeedEvent['kind']>(days: readonly FeedDay[], kind: Kind) =>
  days
    .flatMap(day => day.events)
    .filter((event): event is Extract<FeedEvent, {kind: Kind}> => event.kind === kind);

/** Work with cable, a purchase, a move and money on «Дом», all on 10 March. */
function feedBooks() {
  const books = openBilledBooks();
  const {db, deps, object, material, buy} = books;
  const [house, cable] = [object('Дом'), material()];
  const socket = addObjectWork(db, house, {name: 'Розетка', unit: 'шт', price: 500}, deps);
  // With null for the object the cable goes to the warehouse, which the move below needs: it names
  // no source. The next purchase goes straight to the house.
  buy(cable, 10, 100, null, {supplier: 'База'});
  const bought = buy(cable, 5, 100, house);
  const move_date = '2026-03-10';
  createMove(db, {material_id: cable, to_object_id: house, qty: 2, move_date}, deps);
  // 3 sockets at 500 make the total of 1500, and the metre of cable costs 100. Cable is bought at
  // 100 throughout, so the cost does not depend on which purchase it is taken from.
  const output = createOutput(
    db,
    {
      object_id: house,
      work_date: '2026-03-10',
      items: [{object_work_id: socket, qty: 3}],
      writeoffs: [{material_id: cable, qty: 1}],
      note: 'Кухня',
    },
    deps,
  );
  const money = {kind: 'in', category: 'customer_payment', amount: 7000} as const;
  createCashOp(db, {...money, op_date: '2026-03-10', object_id: house}, deps);
  return {...books, house, cable, bought, output};
}

describe('the feed of an object', () => {
  it('holds each record once, in the order of its kind', () => {
    const {db, deps, house, cable, bought, output} = feedBooks();
    // The cable used by the output appears inside that output, so a separate write-off is needed
    // to get an event of this kind.
    createManualWriteoff(db, {material_id: cable, object_id: house, qty: 1}, deps);
    const [day, ...others] = getObjectFeed(db, house);
    expect(others).toEqual([]);
    expect(day?.events.map(event => event.kind)).toEqual([
      'output',
      'purchase',
      'move',
      'writeoff',
      'cash',
    ]);
    // The purchase for the warehouse is missing here, as this feed holds one object; the move from
    // there is what brings its cable in.
    expect(day?.events).toMatchObject([
      {
        id: output,
        total: 1500,
        note: 'Кухня',
        items: [{name: 'Розетка', unit: 'шт', qty: 3, price: 500, amount: 1500}],
        writeoffs: [{name: 'Кабель', unit: 'м', qty: 1, cost: 100, is_consumable: false}],
      },
      {id: bought, total: 500, items: {lines: [{name: 'Кабель', unit: 'м', qty: 5}], more: 0}},
      {direction: 'in', other: 'склад', qty: 2},
      {qty: 1, cost: 100, customer_qty: 0},
      {cashKind: 'in', category: 'customer_payment', amount: 7000},
    ]);
  });

  it('dates a write-off by its own day, else by the local day it was recorded on', () => {
    // 22:30 UTC on 31 March is already 1 April on the local calendar. The expected dates hold only
    // in a time zone at least an hour and a half ahead of UTC.
    const {db, deps, object, material, buy} = openBilledBooks('2026-03-31T22:30:00.000Z');
    const [house, cable] = [object(), material()];
    buy(cable, 5, 100);
    const used = {material_id: cable, object_id: house, qty: 1};
    createManualWriteoff(db, used, deps);
    createManualWriteoff(db, {...used, for_date: '2026-03-05'}, deps);
    const days = (from: string, to: string) =>
      getObjectFeed(db, house, from, to).map(({date}) => date);
    expect(days('2026-03-01', '2026-04-30')).toEqual(['2026-04-01', '2026-03-05']);
    // The range is compared with the local day too: by UTC the first write-off would fall into
    // March.
    expect(days('2026-03-01', '2026-03-31')).toEqual(['2026-03-05']);
    expect(days('2026-04-01', '2026-04-30')).toEqual(['2026-04-01']);
  });

  it('shows a move from the side of the object, which may be deleted', () => {
    const {db, deps, house, cable, object} = feedBooks();
    const garage = object('Гараж');
    const places = {from_object_id: house, to_object_id: garage};
    // Dated a day after the other records, this move comes first in the feeds of both ends.
    createMove(db, {material_id: cable, ...places, qty: 1, move_date: '2026-03-11'}, deps);
    db.update(objects).set({deleted_at: deps.now()}).where(eq(objects.id, house)).run();
    const newest = (id: string) => getObjectFeed(db, id)[0]?.events;
    // The same move reads as out at its source and as in at its destination, and the deleted house
    // still has a feed and a name.
    expect(newest(house)).toMatchObject([{direction: 'out', other: 'Гараж'}]);
    expect(newest(garage)).toMatchObject([{direction: 'in', other: 'Дом'}]);
    // Without a condition this changes both moves. A destination that is empty but marked as
    // elsewhere is named as the other device's warehouse, not as the own one.
    db.update(stockMoves).set({to_object_id: null, elsewhere: true}).run();
    expect(newest(house)).toMatchObject([{other: 'склад другого устройства'}]);
  });

  it('tells how far the customer has paid each sent report', () => {
    const {db, object, report, payment} = openBilledBooks();
    const house = object();
    const sent = {total_billed: 100, sent_at: '2026-04-02T08:00:00.000Z'};
    // The payment of 100 below is tied to this report by its id and covers the whole bill, which
    // makes it paid.
    const paid = report(house, ['2026-03-01', '2026-03-31'], sent);
    // Accepted but without a payment of its own, the second report shows 0 paid: money for the
    // first does not spill over.
    const later = {...sent, accepted_at: '2026-05-03T08:00:00.000Z', format: 'link'};
    report(house, ['2026-04-01', '2026-04-30'], {
      ...later,
      comments_json: '[{"author":"Анна","text":"Спасибо","created_at":"1"}]',
    });
    // This one has no sent_at and must stay out of the feed. The expectation lists two reports,
    // and an array match fails on a third.
    report(house, ['2026-05-01', '2026-05-31']);
    payment(house, 100, paid);
    expect(eventsOf(getObjectFeed(db, house), 'report')).toMatchObject([
      {date: '2026-04-02', status: 'paid', paid: 100, total: 100, comments: []},
      {status: 'accepted', paid: 0, format: 'link', comments: [{author: 'Анна', text: 'Спасибо'}]},
    ]);
  });

  it('shows a report sent after midnight on the day of the phone’s calendar', () => {
    const {db, object, report} = openBilledBooks();
    const house = object();
    // The report covers March, but its place in the journal follows the local day of sending, here
    // 1 April.
    report(house, ['2026-03-01', '2026-03-31'], {sent_at: '2026-03-31T22:30:00.000Z'});
    const reportsIn = (from: string, to: string) =>
      eventsOf(getJournal(db, {kind: 'all', from, to}), 'report');
    expect(reportsIn('2026-03-01', '2026-03-31')).toEqual([]);
    expect(reportsIn('2026-04-01', '2026-04-30')).toMatchObject([{date: '2026-04-01'}]);
  });

  it('shows material that came from the owner and went back, unless it came back again', () => {
    const {db, crewObject, deps} = openBilledBooks();
    const object_id = crewObject();
    const line = {material_id: 'm', remote_id: 'r', name: 'Труба', unit: 'м', qty: 4};
    const times = {created_at: '2026-03-10T09:00:00.000Z', updated_at: deps.now()};
    // Beside one good line the list holds null and a string. These are dropped, and the good line
    // still becomes an event.
    const common = {space: 'space', object_id, lines: JSON.stringify([line, null, 'x']), ...times};
    const applied = {applied_at: '2026-03-09T09:00:00.000Z', rev: 1, status: 'received'};
    // Only the first handover is shown. The second was never applied, and the third has lines that
    // do not parse, which yields no events instead of an error.
    db.insert(brigadeHandovers)
      .values([
        {id: 'in', ...common, ...applied, received_at: '2026-03-08T09:00:00.000Z'},
        {id: 'on-its-way', ...common, rev: 1, status: 'sent'},
        {id: 'damaged', ...common, ...applied, lines: '[{'},
      ])
      .run();
    // Both returns were refused. The one with restored_at disappears, as its material is back with
    // the crew.
    db.insert(brigadeReturns)
      .values([
        {id: 'refused', ...common, status: 'rejected'},
        {id: 'restored', ...common, status: 'rejected', restored_at: deps.now()},
      ])
      .run();
    // The handover stands on 8 March, when it was received, though it was applied on the 9th; the
    // return stands on the day it was created.
    expect(eventsOf(getObjectFeed(db, object_id), 'handover')).toMatchObject([
      {id: 'refused:m', date: '2026-03-10', direction: 'out', label: 'Возвращено заказчику'},
      {id: 'in:m', date: '2026-03-08', direction: 'in', label: 'Получено от заказчика', qty: 4},
    ]);
  });

  it('marks what came from a crew, not what the owner entered on the web', () => {
    const {db, deps, house, bought, output} = feedBooks();
    const applied = {created_at: deps.now(), brigade: 'Бригада Ивана'};
    const records = (entity: string, id: string) => JSON.stringify([{entity, id}]);
    // A row of team_applied lists as JSON the records that a request has produced. The row for the
    // purchase has no member, so it counts as the owner's own command and gives no origin.
    db.insert(teamApplied)
      .values([
        {...applied, request_id: 'r', records: records('outputs', output), member_id: 'ivan'},
        {...applied, request_id: 'web', records: records('purchases', bought), member_id: null},
      ])
      .run();
    // Kinds that cannot have an origin lack the key altogether, and the others may lack a value;
    // both end as undefined and are filtered out.
    const origins = getObjectFeed(db, house).flatMap(day =>
      day.events.map(event => ('origin' in event ? event.origin : undefined)),
    );
    const crew = {member_id: 'ivan', brigade: 'Бригада Ивана', request_id: 'r'};
    expect(origins.filter(Boolean)).toEqual([crew]);
  });

  it('cuts off the oldest records within the wanted days, not before them', () => {
    const {db, object, work} = openBilledBooks();
    const house = object();
    work(house, '2020-01-01', 100);
    // With the work of 2020 that makes 502 outputs, more than the feed returns at once.
    for (let i = 0; i < 501; i++) work(house, '2026-03-10', 100);
    const outputsOf = (to?: string) =>
      eventsOf(getObjectFeed(db, house, null, to), 'output').length;
    // Without an end date the newest 500 are kept. With one in 2020 the old work is found, which
    // works only if the days are filtered before the rows are cut; otherwise 500 later works would
    // push it out.
    expect([outputsOf(), outputsOf('2020-12-31')]).toEqual([500, 1]);
  });
});

describe('the journal', () => {
  const journal = (
    books: ReturnType<typeof feedBooks>,
    kind: 'all' | 'material' | 'output',
    objectId?: string,
  ) => getJournal(books.db, {kind, objectId, ...MARCH});

  it('shows every place, and each move once with its route', () => {
    const books = feedBooks();
    const days = journal(books, 'all');
    // Five events: both purchases appear, and the move counts once although it touches the
    // warehouse and the house. The cable used by the output is not listed apart from it.
    expect(kinds(days)).toEqual([['2026-03-10', 'output purchase purchase move cash']]);
    const house = {objectId: books.house, name: 'Дом'};
    const warehouse = {objectId: null, name: 'склад'};
    // A move between two places stands at its source, here the warehouse, whose objectId is null.
    expect(days[0]?.events.map(event => event.at)).toEqual([
      house,
      house,
      warehouse,
      warehouse,
      house,
    ]);
    expect(eventsOf(days, 'move')).toMatchObject([
      {direction: 'out', other: 'Дом', route: 'Кабель: склад → Дом'},
    ]);
  });

  it('of material shows what outputs used, on the day of the work', () => {
    const books = feedBooks();
    // The rule is the same for the journal of all places and for that of a single object.
    for (const days of [journal(books, 'material'), journal(books, 'material', books.house)]) {
      expect(eventsOf(days, 'output')).toEqual([]);
      expect(eventsOf(days, 'cash')).toEqual([]);
      // In the material journal the cable that an output used becomes an event of its own. It
      // carries the output's id and day, and costs 1 × 100.
      expect(eventsOf(days, 'writeoff')).toMatchObject([
        {output_id: books.output, date: '2026-03-10', cost: 100, at: {name: 'Дом'}},
      ]);
    }
  });

  it('of work holds outputs of live objects only, without their notes', () => {
    const books = feedBooks();
    const [output] = eventsOf(journal(books, 'output'), 'output');
    expect(output).toMatchObject({id: books.output, at: {name: 'Дом'}});
    expect(output).not.toHaveProperty('note');
    // With no condition this deletes every object in the books.
    books.db.update(objects).set({deleted_at: books.deps.now()}).run();
    expect(journal(books, 'output')).toEqual([]);
    // Asking for the deleted object by its id does not bring its outputs back in the journal of
    // work.
    expect(journal(books, 'output', books.house)).toEqual([]);
    // The journal of everything still shows the records of a deleted object, under a general word
    // in place of its name.
    expect(journal(books, 'all', books.house)[0]?.events[0]?.at?.name).toBe('объект');
  });

  it('keeps warehouse purchases of any age', () => {
    const {db, material, buy} = openBilledBooks();
    const cable = material();
    buy(cable, 1, 100, null, {doc_date: '2020-01-10'});
    // These 301 later purchases must neither push out the one of 2020 nor lose any of their own
    // number, unlike outputs in the feed of an object, which stop at 500.
    for (let i = 0; i < 301; i++) buy(cable, 1, 100);
    const count = (from: string, to: string) =>
      journalTotals(getJournal(db, {kind: 'material', from, to})).count;
    expect(count('2020-01-01', '2020-01-31')).toBe(1);
    expect(count(MARCH.from, MARCH.to)).toBe(301);
  });

  it('adds up work and counts records', () => {
    const days = journal(feedBooks(), 'all');
    // Work is the output alone, 3 × 500; purchases and the payment do not enter the sum. The count
    // covers the output, two purchases, the move and the payment.
    expect(journalTotals(days)).toEqual({work: 1500, count: 5});
    expect([...journalDays(days)]).toEqual(['2026-03-10']);
  });
});

test('worked days are those of live work', () => {
  const {db, deps, object, work} = openBilledBooks();
  const house = object();
  for (const day of ['2020-05-01', '2026-03-10', '2026-03-10']) work(house, day, 100);
  // Deleted work does not make 11 March a worked day, and the two works of 10 March give that day
  // once.
  work(house, '2026-03-11', 100, {deleted_at: deps.now()});
  expect([...workedDays(db)].sort()).toEqual(['2020-05-01', '2026-03-10']);
  // A day with work on one object leads to that object, and a day without work to null.
  expect(['2020-05-01', '2020-05-02'].map(day => objectOfDay(db, day))).toEqual([house, null]);
  // A second object on the same day makes the answer ambiguous, so null is returned rather than
  // one of the two.
  work(object('Гараж'), '2020-05-01', 100);
  expect(objectOfDay(db, '2020-05-01')).toBeNull();
});

test('a crew’s work that waits for the owner makes a day a worked one, before he accepts it', async () => {
  const {db} = openBilledBooks();
  const sent = (n: number, changes: Partial<OwnerRequest>) =>
    requestWith({id: uuid(n), status: 'pending', ...changes});
  // Only the first request counts: the second is pending but writes off material and holds no
  // work, and the third was rejected.
  await storeFeed(db, [
    sent(1, {date: '2026-03-11'}),
    sent(2, {date: '2026-03-12', kind: 'writeoff', lines: []}),
    sent(3, {date: '2026-03-13', status: 'rejected'}),
  ]);
  expect([...workedDays(db)]).toEqual(['2026-03-11']);
});

test('objects to choose from, those in work first', () => {
  const {db, deps, object} = openBilledBooks();
  object('Амбар', {status: 'done'});
  object('Ясли');
  object('Ёлки');
  object('Баня', {deleted_at: deps.now()});
  // The finished object comes last although its name would be first by the alphabet. The two in
  // work are sorted by name, against the order they were created in, and the deleted one is left
  // out.
  expect(journalObjects(db).map(({name}) => name)).toEqual(['Ёлки', 'Ясли', 'Амбар']);
});

test('a day keeps the order of events that rank alike', () => {
  // The cast is enough here because grouping reads only the kind and the date.
  const event = (kind: 'move' | 'handover' | 'report', id: string, date = '2026-03-10') =>
    ({kind, id, date}) as FeedEvent;
  const events = [
    event('report', '1'),
    event('handover', '2'),
    event('move', '3'),
    event('handover', '4'),
    event('move', '5', '2026-03-12'),
  ];
  const ids = groupByDay(events).map(day => day.events.map(({id}) => id).join(''));
  // Move and handover share a rank, so 2, 3 and 4 stay as given, while the report moves from first
  // to last. The later day comes before them.
  expect(ids).toEqual(['5', '2341']);
});

test('a purchase previews its first three lines', () => {
  const {db, material, buy} = openBilledBooks();
  const lines = Array.from({length: 5}, (_, i) => ({
    material_id: material({name: `Труба ${i}`}),
    qty: 1,
    price: 100,
  }));
  // Returns the names shown, followed by how many lines are left over: five lines give three names
  // and 2.
  const preview = (count: number) => {
    const id = buy('', 1, 1, null, {items: lines.slice(0, count)});
    const {lines: shown, more} = purchasePreview(db, id);
    return [...shown.map(({name}) => name), more];
  };
  expect(preview(5)).toEqual(['Труба 0', 'Труба 1', 'Труба 2', 2]);
  expect(preview(2)).toEqual(['Труба 0', 'Труба 1', 0]);
  // One material on two lines, at 100 and 101, as when a receipt line is split to make its sum
  // come out.
  const atTwoPrices = [8.1, 16.2].map((qty, i) => ({...lines[0]!, qty, price: 100 + i}));
  const split = buy('', 1, 1, null, {items: atTwoPrices});
  // The two lines merge into one of 8.1 + 16.2. Such a sum may miss 24.3 slightly in floating
  // point, so the preview rounds it.
  expect(purchasePreview(db, split)).toMatchObject({lines: [{qty: 24.3}], more: 0});
});

test('photos of a purchase come as they were added', () => {
  const {db, material, buy} = openBilledBooks();
  const cable = material();
  // The names are against the alphabet, so any sorting of the list would show.
  buy(cable, 1, 100, null, {photo_uris: ['b.jpg', 'a.pdf']});
  // A purchase with just the single photo_uri gives a list of one, and the purchase after it, with
  // no photo, an empty list.
  buy(cable, 1, 100, null, {photo_uri: 'old.jpg'});
  buy(cable, 1, 100);
  const photos = () =>
    eventsOf(getJournal(db, {kind: 'material', ...MARCH}), 'purchase').map(event => event.photos);
  // The sort only puts the three purchases in a fixed order; the list within each stays as it was
  // read.
  expect(photos().sort()).toEqual([[], ['b.jpg', 'a.pdf'], ['old.jpg']]);
});
