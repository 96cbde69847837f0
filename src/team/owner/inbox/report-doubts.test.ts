/*
 * Checks which questions the owner gets before accepting a crew's report. doubtsAbout lets a case
 * prepare the books and build requests, stores these as the feed, turns each into a report line
 * and returns the kinds of doubt in the order of the requests. An empty string means that nothing
 * is asked. The last two tests compare a request with accepted work, first through
 * acceptanceDoubts and then through a report whose earlier record is in the books but not in the
 * feed.
 */
import {expect, test} from 'vitest';
import {createObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import type {MemberReportLine} from '#/server/formats/team/crew-reports';
import type {OwnerRequest, RequestWorkLine} from '#/server/formats/team/requests';
import {uuid} from '../../../../tests/server/team-replies';
import type {OwnerBooks} from '../../../../tests/team/owner-books';
import {itemLine, openOwnerBooks, storeFeed} from '../../../../tests/team/owner-books';
import {acceptanceDoubts} from './acceptance-doubts';
import {reportDoubts} from './report-doubts';

const WAITING = {status: 'pending'} as const;
/**
 * The pack size stands in the name alone, while quantities are in kilos.
 */
const GLUE = {name: 'Клей плиточный 25 кг', unit: 'кг'};
const CABLE = [{name: 'Кабель', unit: 'м', qty: 80}];
const REPAID = {...WAITING, material_terms: 'compensate'};

/** What the owner is asked about records that a crew bills, in their order. */
async function doubtsAbout(records: (books: OwnerBooks) => OwnerRequest[]) {
  const books = openOwnerBooks();
  const requests = records(books);
  await storeFeed(books.db, requests);
  const billed = requests.map(({id, kind, total, lines}): MemberReportLine => {
    const counted = kind !== 'writeoff';
    // Each report line is pending and has the same date, whatever the request says. Cases that
    // vary status or day therefore rely on the stored request.
    const sent = {kind, status: 'pending', date: '2026-03-09', lines};
    return {request_id: id, ...sent, counted, total: total ?? 0};
  });
  const doubts = reportDoubts(books.db, billed);
  // Several doubts about one record would be joined by a space, so an expected single word also
  // proves that there is no second doubt.
  return requests.map(({id}) => (doubts.get(id) ?? []).map(({kind}) => kind).join(' '));
}

/**
 * The amount is that of 10 kg, so price and amount agree and the price alone can look wrong.
 */
const glue = (price: number) => itemLine({...GLUE, price, amount: 10 * price});

test.each<[string, records: (books: OwnerBooks) => OwnerRequest[], asked: string[]]>([
  [
    'a price with a digit too many',
    ({material, buy, purchase}) => {
      // Against the 22 ₽ paid before, 220 ₽ is ten times as much and is asked about; 23 ₽ passes
      // as an ordinary change.
      buy(material(GLUE), 10, 22_00, null);
      return [220_00, 23_00].map(price => purchase({...REPAID, lines: [glue(price)]}));
    },
    ['price', ''],
  ],
  [
    'work that was accepted without a rate',
    ({work}) => {
      const [line] = work().lines as [RequestWorkLine];
      // A missing crew amount on applied work is what raises the doubt. The same work with its
      // rate raises none, and the waiting one has its own day, so it is not taken for a repeat.
      const unrated = {lines: [{...line, brigade_amount: null}]};
      return [
        work({...unrated, status: 'applied'}),
        work({status: 'applied'}),
        work({...WAITING, date: '2026-02-01'}),
      ];
    },
    ['unrated', '', ''],
  ],
  [
    'a purchase that the owner has entered',
    ({buy, cable, house, purchase}) => {
      // The owner's own entry has the day of the report, so the crew's purchase may be the same
      // one.
      buy(cable, 10, 60_00, house, {doc_date: '2026-03-09'});
      return [purchase(REPAID)];
    },
    ['bought'],
  ],
  [
    'a purchase that the owner has not said he repays',
    ({purchase}) =>
      [{}, {consent: true}, {paid_by: 'owner' as const}].map((changes, day) =>
        purchase({
          ...{...WAITING, material_terms: 'given_only', date: `2026-0${day + 1}-01`},
          ...changes,
        }),
      ),
    ['unpaid', '', ''],
  ],
  [
    'a purchase of what the owner has handed over',
    ({hand, purchase}) => {
      hand(40);
      // Conduit was not handed over, and the other date keeps this purchase from being compared
      // with the first.
      const conduit = {date: '2026-01-09', lines: [itemLine({name: 'Гофра'})]};
      return [purchase(REPAID), purchase({...REPAID, ...conduit})];
    },
    ['given', ''],
  ],
  [
    'a purchase that was sent twice',
    ({purchase}) => [purchase(REPAID), purchase(REPAID)],
    ['', 'bought'],
  ],
  [
    'a purchase of another day',
    ({purchase}) => [purchase(REPAID), purchase({...REPAID, date: '2026-01-09'})],
    ['', ''],
  ],
  [
    'a day’s work that was sent twice',
    ({work}) => [work(WAITING), work(WAITING)],
    ['', 'recorded'],
  ],
  [
    'a day’s work that was sent again with its material',
    ({work}) => [work(WAITING), work({...WAITING, materials: CABLE})],
    ['', 'fuller'],
  ],
  [
    'a volume with a digit too many',
    ({db, deps, house, work}) => {
      // The crew's earlier days have 20 m each, so 250 m is over twelve times the usual and is
      // asked about, while 30 m is not.
      const [line] = work().lines as [RequestWorkLine];
      for (const work_date of ['2026-03-03', '2026-03-04', '2026-03-05']) {
        const items = [{object_work_id: line.ref, qty: 20}];
        const note = 'Бригада «Электрики»';
        createOutput(db, {object_id: house, work_date, items, writeoffs: [], note}, deps);
      }
      return [250, 30].map(qty => work({...WAITING, lines: [{...line, qty}]}));
    },
    ['volume', ''],
  ],
  [
    'the same in the first report of a crew',
    ({work}) => {
      // With no earlier output the records of the report are measured against each other: 250 m
      // stands out from 20, 30 and 25. The owner's amount grows with the quantity, so the price
      // per metre stays at 90 ₽ and gives no doubt of its own.
      const [line] = work().lines as [RequestWorkLine];
      return [250, 20, 30, 25].map((qty, at) => {
        const lines = [{...line, qty, owner_amount: qty * 90_00}];
        return work({...WAITING, date: `2026-03-0${at + 1}`, lines});
      });
    },
    ['volume', '', '', ''],
  ],
  [
    'work of another day, and in another room',
    ({work}) => [
      work({...WAITING, note: 'кухня'}),
      work({...WAITING, date: '2026-03-10'}),
      work({...WAITING, note: 'спальня'}),
    ],
    ['', '', ''],
  ],
  [
    'a day that was entered on the wrong object first',
    ({db, deps, work}) => {
      // The first record is doubted because the same crew has the same work, room and day accepted
      // on another object. The one of 10 March is not: its four neighbours are cancelled, from
      // another crew, in another room or of another volume. The two of 11 March both wait, so each
      // is doubted because of the other.
      const room = {...WAITING, note: 'Гостиная'};
      const elsewhere = (name: string, changes: Partial<OwnerRequest>) =>
        work({...room, object_id: createObject(db, {name}, deps), ...changes});
      const [line] = work().lines as [RequestWorkLine];
      return [
        work(room),
        elsewhere('Квартира', {status: 'applied'}),
        work({...room, date: '2026-03-10'}),
        elsewhere('Отозвано', {status: 'cancelled', date: '2026-03-10'}),
        elsewhere('Другая бригада', {member_id: uuid(77), date: '2026-03-10'}),
        elsewhere('Другая комната', {note: 'Кухня', date: '2026-03-10'}),
        elsewhere('Другой объём', {lines: [{...line, qty: 11}], date: '2026-03-10'}),
        elsewhere('Дача', {date: '2026-03-11'}),
        elsewhere('Гараж', {date: '2026-03-11'}),
      ];
    },
    ['elsewhere', '', '', '', '', '', '', 'elsewhere', 'elsewhere'],
  ],
  [
    'sacks that were written off as kilos',
    ({material, buy, house, writeoff}) => {
      const ref = material(GLUE);
      buy(ref, 200, 22_00, house);
      // Read as sacks, 3 would be 75 kg, which the 200 kg bought for the object could cover, so
      // the question makes sense.
      const line = itemLine({...GLUE, ref, qty: 3});
      return [writeoff({...WAITING, lines: [line]})];
    },
    ['packed'],
  ],
])('the owner is asked about a waiting report’s records: %s', async (_, records, asked) => {
  expect(await doubtsAbout(records)).toEqual(asked);
});

// If the repeat brings material that the accepted record lacks, it is the fuller of the two; if it
// brings less, the work is simply recorded already.
test.each([
  ['with its material', [], CABLE, 'fuller'],
  ['without it', CABLE, [], 'recorded'],
])('tells which record of a day is to stay that comes again %s', async (_, first, second, kind) => {
  const {db, work, apply} = openOwnerBooks();
  const accepted = work({materials: first});
  await apply(accepted);
  const again = work({...WAITING, materials: second});
  // Booking does not change the request object, so the feed gets a copy of it marked as applied.
  await storeFeed(db, [{...accepted, status: 'applied'}, again]);
  expect(acceptanceDoubts(db)(again)).toMatchObject([{kind}]);
});

test('records that another report had accepted are compared with, too', async () => {
  const {db, work, apply} = openOwnerBooks();
  await apply(work({id: uuid(51)}));
  const again = work({...WAITING, id: uuid(52)});
  // The accepted request is left out of the feed, so the doubt has to be found from the records it
  // made in the books.
  await storeFeed(db, [again]);
  const line = {request_id: again.id, kind: 'work', status: 'pending', date: again.date};
  const doubts = reportDoubts(db, [{...line, counted: true, total: 540_00, lines: []}]);
  // The spaces are evened out because the text may hold line breaks or no-break spaces. It names
  // the owner's 900 ₽ and not the 540 ₽ that the report bills.
  expect(doubts.get(again.id)?.map(({text}) => text.replaceAll(/\s/g, ' '))).toEqual([
    'Уже записано: 9 марта · Бригада «Электрики» · 900 ₽ Штроба: 10 м',
  ]);
});
