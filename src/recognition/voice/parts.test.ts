/*
 * Checks how one dictated telling is parted into a dictation for each day and object, and where
 * its works, material, wishes, money and promises end up. Each test opens books of its own with
 * openToldDays, so nothing is shared between tests but the constants and the two helpers below.
 * The usual path is to tell something with dictate, call what it returns to get the first
 * dictation, gather the others with days, and compare their forms or results. Tests about
 * corrections, repeated tellings or known payments first book or enter something, since the same
 * words are read differently once the books hold it.
 */
import {expect, test} from 'vitest';
import {listOpenBuy} from '#/ledger/buying/buy-list';
import type {Job} from '#/ledger/jobs/jobs';
import {
  discardJob,
  enqueueJob,
  getJob,
  jobCrew,
  jobResult,
  listJobs,
  settleJob,
  takeJob,
} from '#/ledger/jobs/jobs';
import {createCashOp} from '#/ledger/money/cash';
import {setObjectStatus} from '#/ledger/objects/objects';
import {workTypes} from '#/ledger/output/norm-material';
import {listOutputs} from '#/ledger/output/outputs';
import {siteOfTelling} from '#/ledger/output/told-site';
import {upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {saveVoiceBuys} from '#/recognition/voice-buys';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {postDictation} from './booking';
import {toldBefore} from './corrections';
import type {Dictation} from './dictation';
import {openDictation} from './dictation';
import type {ToldMoney} from './draft';
import {hasUnbooked, included, writtenOff} from './draft';
import {withoutRecorded} from './followed-writeoffs';
import {moveDictation, placeOfMoney} from './other-object';
import {sortTelling, toldBesides} from './parts';
import {toldMoney} from './told-money';

/**
 * This moment falls on TODAY, so a line without a date belongs to the 13th unless the telling as a
 * whole names another day.
 */
const NOW = '2026-03-13T17:00:00.000Z';
/**
 * inWords prints the last two digits of a date, so 09, 12 and 13 in the expected strings are these
 * three days.
 */
const [MONDAY, THURSDAY, TODAY] = ['2026-03-09', '2026-03-12', '2026-03-13'] as const;
/**
 * Kept as it is spoken, with its preposition and case, because the tests need it to be matched to
 * the object «Гараж» and not compared with its name.
 */
const GARAGE = 'в гараже';

/** The days as they stand there one after the other. */
function days(books: ReturnType<typeof openToldDays>, first: Dictation): Dictation[] {
  // The first dictation stays at the head and the rest follow in the order of toldBesides. Many
  // expectations are plain arrays, so they check that order, too.
  return [first, ...toldBesides(books.db, first).map(one => openDictation(books.db, one.jobId)!)];
}

/**
 * Reads the form as it opens (start), not the raw result, so it shows what would be booked. Two
 * works of 1 and 3 with one material of 10 on the 13th give «Дом 13: 1+3 / 10»; a day without
 * material ends in «/ » with the space, which the expected strings have to keep.
 */
function inWords({object, start}: Dictation): string {
  const [works, used] = [start.items, start.writeoffs].map(lines =>
    lines.map(({qty}) => qty).join('+'),
  );
  return `${object.name} ${start.date.slice(-2)}: ${works} / ${used}`;
}

// In these rows the days of the chosen object come first, by date, and another object follows even
// when its day is earlier: «Дом 12» stands before «Гараж 09». Work for a customer whom nobody
// knows becomes a day of its own but still stands on «Дом» until somebody places it. Material that
// names only a room follows the work in that room, whatever the case of its letters: «яма» goes
// with «Яма» to the garage, while «Зал», where no work was told, stays at the house.
test.each<[string, works: object[], used: object[], told: object, parts: string[]]>([
  [
    'of several days and objects',
    [{site: GARAGE}, {work_date: THURSDAY}, {work_date: MONDAY}],
    [{site: GARAGE}, {work_date: MONDAY}],
    {},
    ['Дом 09: 3 / 20', 'Дом 12: 2 / ', 'Гараж 13: 1 / 10'],
  ],
  [
    'of another object and the chosen one, by its name',
    [{site: 'дома'}, {site: GARAGE}, {}],
    [{}],
    {},
    ['Дом 13: 1+3 / 10', 'Гараж 13: 2 / '],
  ],
  [
    'of one day, which each line names',
    [{work_date: MONDAY}, {work_date: MONDAY}],
    [{}],
    {},
    ['Дом 09: 1+2 / 10'],
  ],
  ['without any place', [{}, {}], [{}], {work_date: MONDAY}, ['Дом 09: 1+2 / 10']],
  [
    'of today, after the day of the whole',
    [{}, {work_date: TODAY}],
    [{}],
    {work_date: MONDAY},
    ['Дом 09: 1 / 10', 'Дом 13: 2 / '],
  ],
  [
    'of an object that nobody knows',
    [{site: 'у Петрова'}, {}],
    [{site: 'у Петрова'}],
    {},
    ['Дом 13: 1 / 10', 'Дом 13: 2 / '],
  ],
  [
    'of an object, with material that names only its room',
    [{site: GARAGE, room: 'Яма'}, {room: 'Кухня'}],
    [{room: 'яма'}, {room: 'Зал'}],
    {},
    ['Дом 13: 2 / 20', 'Гараж 13: 1 / 10'],
  ],
  [
    'whose works all name their day, and the material none',
    [{work_date: THURSDAY}, {work_date: MONDAY}],
    [{}],
    {},
    ['Дом 09: 2 / ', 'Дом 12: 1 / 10'],
  ],
  [
    'of other days, with material that names its object or its day',
    [
      {site: GARAGE, work_date: MONDAY},
      {site: 'дома', work_date: THURSDAY},
    ],
    [{site: GARAGE}, {work_date: THURSDAY}],
    {},
    ['Дом 12: 2 / 20', 'Гараж 09: 1 / 10'],
  ],
  [
    'of two days on an object whose customer nobody knows',
    [{site: 'у Петрова'}, {site: 'у Петрова', work_date: MONDAY}],
    [],
    {},
    ['Дом 09: 2 / ', 'Дом 13: 1 / '],
  ],
  [
    'with material alone of another object',
    [{}],
    [{site: GARAGE}],
    {},
    ['Дом 13: 1 / ', 'Гараж 13:  / 10'],
  ],
])('a telling %s is a day each', (_, works, used, told, parts) => {
  const books = openToldDays();
  const {socket, tape, dictate} = books;
  // Quantities come from the position, 1, 2, 3 for works and 10, 20 for material, so a figure in
  // the expected string tells which line has landed there. In the first row the third work and the
  // second material both name Monday, hence «Дом 09: 3 / 20».
  const items = works.map((more, i): Told[0] => [socket, i + 1, more]);
  const writeoffs = used.map((more, i): Told[0] => [tape, 10 * (i + 1), more]);
  const first = dictate(NOW, items, writeoffs, told)();
  expect(days(books, first).map(inWords)).toEqual(parts);
});

// The last column holds one entry for each day, with null where the promise must be absent. A
// promise that names nobody is kept on both days with the possible objects added, but two days on
// one object leave nothing to doubt, so the text stays as it was. One for «Забор», of which no
// work was told, stays with the first day and is kept off the garage.
test.each([
  [
    'two objects, without a name',
    {site: GARAGE},
    'Скидка 5 %',
    Array<string>(2).fill('Скидка 5 % (об одном из объектов: Дом, Гараж)'),
  ],
  ['two objects, for one', {site: GARAGE}, 'Гараж: скидка 5 %', [null, 'Гараж: скидка 5 %']],
  ['two objects, for a third', {site: GARAGE}, 'Забор: скидка 5 %', ['Забор: скидка 5 %', null]],
  ['two days on one object', {work_date: MONDAY}, 'Скидка 5 %', ['Скидка 5 %', 'Скидка 5 %']],
  [
    'a new customer, too',
    {site: 'у Жанны на Горной 2'},
    'Жанне обещана скидка',
    [null, 'Жанне обещана скидка'],
  ],
  [
    'a new customer, too, without a name',
    {site: 'у Жанны на Горной 2'},
    'Скидка 5 %',
    Array<string>(2).fill('Скидка 5 % (об одном из объектов: Дом, «у Жанны на Горной 2»)'),
  ],
])(
  'what was promised in a telling of %s isn’t taken for another customer’s',
  (_, more, said, texts) => {
    const books = openToldDays();
    books.object('Забор');
    // The first work has no place and so is the chosen object's; the second takes the day or the
    // object of the row, which is what parts the telling in two.
    const works: Told = [[books.socket, 4], [books.socket, 5, more]]; // prettier-ignore
    const first = books.dictate(NOW, works, [], {warnings: [said]})();
    // A null turns into an empty list, so a promise that leaks to the wrong day fails the test as
    // surely as one that is lost.
    expect(days(books, first).map(({result}) => result.warnings)).toEqual(
      texts.map(text => (text ? [text] : [])),
    );
  },
);

test('each day of a telling is booked once, by the prices of its object, and asks about no other', () => {
  const books = openToldDays();
  const {db, deps, socket, breaker, dictate, asked, book} = books;
  // The quantity is 4 everywhere, so equal figures can't tell the days apart and the totals show
  // whose price was used: 4 at 300 make the 1200 of the house, while a socket in the garage costs
  // 350.
  const works: Told = [
    [socket, 4],
    [socket, 4, {work_date: THURSDAY}],
    [socket, 4, {site: GARAGE}],
    [breaker, 1, {site: GARAGE}],
  ];
  const buys = [{name: 'Гофра', material_match: null, qty: 1, unit: 'м', who: 'self'}];
  const paid = [{words: 'перевела', sum: 500_00}];
  const first = dictate(NOW, works, [], {buys, paid})();
  const all = days(books, first);
  // The wish and the payment name neither day nor object. They must stand on the first day alone,
  // or booking all three would enter them three times.
  expect(all.map(({result, start}) => [result.paid?.length, start.buys.length])).toEqual([
    [1, 1],
    [0, 0],
    [0, 0],
  ]);
  // The breaker is there by the default price list.
  expect(all[2]!.start.items.map(line => [line.price, line.work_match !== null])).toEqual([
    ['350', true],
    ['1', true],
  ]);
  const [thursday, today] = all;
  for (const day of [thursday!, today!]) {
    // Opened again from the database, because Thursday is already booked when the second round
    // comes. Four sockets on Thursday and four today look alike, and yet today must not be asked
    // about as if it were a repetition.
    expect(asked(openDictation(db, day.job.id)!)).toBeNull();
    book(day);
    // Booking the same dictation a second time has to throw; the two outputs listed below show
    // that nothing was added by the attempt.
    expect(() => book(day)).toThrow('уже проведена');
  }
  expect(listOutputs(db).map(({work_date, total}) => [work_date, total])).toEqual([
    [TODAY, 1200_00],
    [THURSDAY, 1200_00],
  ]);
  // The two booked days are gone from the list, and the garage is left with its two works. This
  // also shows that the list can be asked for from a day that is booked itself.
  expect(toldBesides(db, thursday!).map(({objectName, works}) => [objectName, works])).toEqual([
    ['Гараж', 2],
  ]);
  // A discarded day drops out just as a booked one does, so nobody is led to it any more.
  discardJob(db, all[2]!.job.id, deps);
  expect(toldBesides(db, thursday!)).toEqual([]);
});

test('days that were told together and are told once more are known one by one', () => {
  const books = openToldDays();
  const {db, socket, breaker, dictate, asked, book} = books;
  // The kitchen has the same 4 sockets on both days, so what is recorded has to be told apart by
  // the date. Thursday has a second room as well, so that one day can match more than one record.
  const works: Told = [
    [socket, 4, {work_date: MONDAY, room: 'Кухня'}],
    [socket, 4, {work_date: THURSDAY, room: 'Кухня'}],
    [breaker, 2, {work_date: THURSDAY, room: 'Зал'}],
  ];
  for (const day of days(books, dictate(NOW, works, [])())) book(day);
  const again = days(books, dictate('2026-03-13T19:00:00.000Z', works, [])());
  const left = again.map(day => {
    let draft = day.start;
    // What asked has found is taken out of the draft, and the smaller draft is asked about again,
    // until nothing recorded is found. One pass might leave a part: Thursday was told of two
    // rooms. The condition must get the new draft, since with the old one the same answer would
    // come back without end.
    for (let known = asked(day); known; known = asked(day, draft)) {
      draft = withoutRecorded(db, draft, known);
    }
    return hasUnbooked(draft);
  });
  // False for both days means that the second telling, two hours later, has nothing left to book.
  expect(left).toEqual([false, false]);
});

// The row without work is the harder one: the garage is named by a wish alone, and a day has to be
// made there just for it.
test.each<[string, more: Told]>([
  ['work', [['', 2, {site: GARAGE, work_date: MONDAY}]]],
  ['no work', []],
])('what is wanted for another object stands there, where %s is told of it', (_, more) => {
  const books = openToldDays();
  const {socket, dictate} = books;
  const wish = {material_match: null, qty: 1, unit: 'м', who: 'self'};
  const buys = [
    {...wish, name: 'Гофра'},
    {...wish, name: 'Щит', site: GARAGE},
  ];
  // The rows are written before any books are open, so the work in them is a blank that is dropped
  // here and replaced by the socket of these books.
  const works: Told = [[socket, 1], ...more.map(([, ...told]): Told[0] => [socket, ...told])];
  const wanted = days(books, dictate(NOW, works, [], {buys})());
  expect(wanted.map(({object, start}) => [object.name, start.buys.map(({name}) => name)])).toEqual([
    ['Дом', ['Гофра']],
    ['Гараж', ['Щит']],
  ]);
});

// A wish without a place follows the place of the whole telling, or the chosen object when there
// is none. «Щит» names the bathhouse itself and goes there in both rows.
test.each([
  [null, 'Дом'],
  ['в гараже', 'Гараж'],
])('wishes that are told without work go each to its own object: «%s»', (site, place) => {
  const books = openToldDays();
  books.object('Баня');
  const wish = (name: string, more = {}) => ({material_match: null, qty: 1, unit: 'м', who: 'self', name, ...more}); // prettier-ignore
  const buys = [wish('Щит', {site: 'в баню'}), wish('Гофра')];
  const all = days(books, books.dictate(NOW, [], [], {buys, site})());
  // Compared as a map from object to wishes, so the order of the days is not part of this check.
  expect(
    new Map(all.map(({object, start}) => [object.name, start.buys.map(({name}) => name)])),
  ).toEqual(
    new Map([
      [place, ['Гофра']],
      ['Баня', ['Щит']],
    ]),
  );
});

// There is one recording and two days. The day that keeps the job keeps the audio, and the other
// gets none, while both have to belong to the same crew, also when the object is an owner's.
test.each<[string, object]>([
  ['his own', {}],
  ['an owner’s', {team: {space: 'space', object_id: 'theirs'}}],
])('the recording stays with one of its days, on %s object', (_, owner) => {
  const {db, deps, house, dictate, socket} = openToldDays();
  const context = {kind: 'voice_output', object_id: house, ctx: {today: TODAY}, ...owner} as const;
  const id = enqueueJob(db, {payload_uri: 'voice/1.m4a', context}, deps);
  // This telling only lends a well-formed result. Its two works are then given Monday and
  // Thursday, and the result is settled on another job, the one that has a recording.
  const {result} = dictate(NOW, [[socket, 1], [socket, 2, {}]], [])(); // prettier-ignore
  const items = result.items.map((line, i) => ({...line, work_date: [MONDAY, THURSDAY][i]}));
  // The result has to be on the job before sortTelling is called, because that gets nothing but
  // the id and works from what is stored.
  takeJob(db, id, 0);
  settleJob(db, id, {status: 'done', result_json: JSON.stringify({...result, items})});
  sortTelling(db, id, deps);
  // The parts are found by their moment of creation, which they share with the job of the
  // recording.
  const told = listJobs(db).filter(({created_at}) => created_at === getJob(db, id)!.created_at);
  const dayOf = (job: Job) => (jobResult(job) as {work_date: string}).work_date;
  // Monday, the earlier day, stays on the job with its id and its file; Thursday is a new job with
  // a null file. Both are compared with the crew of the original job, which the new one has to
  // take over.
  expect(told.map(job => [job.id === id, job.payload_uri, dayOf(job), jobCrew(job)])).toEqual([
    [true, 'voice/1.m4a', MONDAY, jobCrew(getJob(db, id)!)],
    [false, null, THURSDAY, jobCrew(getJob(db, id)!)],
  ]);
});

// The telling is of the bathhouse and so is its money, though neither sum names a place. A wish
// for another object opens a day there, and that day must show 0 purchases and 0 payments, even
// when it is on the object that was chosen in the first place.
test.each([GARAGE, 'в дом'])('what was paid goes with the day, not with a wish «%s»', wanted => {
  const books = openToldDays();
  books.object('Баня');
  const wish = {name: 'Щит', material_match: null, qty: 1, unit: 'шт', site: wanted};
  const money = {bought: [{words: 'взял клей', sum: 350_00}], paid: [{words: 'отдал Рустаму', sum: 3000_00, is_expense: true}]}; // prettier-ignore
  const told = {site: 'в бане', buys: [wish], ...money};
  const all = days(books, books.dictate(NOW, [[books.socket, 1]], [], told)());
  expect(
    all.map(({object, result: {bought, paid}}) => [object.name, bought?.length, paid?.length]),
  ).toEqual([
    ['Баня', 1, 1],
    [wanted === GARAGE ? 'Гараж' : 'Дом', 0, 0],
  ]);
});

test('what was bought for an object is told with its work', () => {
  const books = openToldDays();
  // The purchase for the garage is told first and the garage's work second, so matching the two by
  // position would give the wrong answer.
  const works: Told = [[books.socket, 1], [books.socket, 2, {site: GARAGE}]]; // prettier-ignore
  const bought = [{words: 'взял мешок', site: GARAGE}, {words: 'взял клей'}];
  const all = days(books, books.dictate(NOW, works, [], {bought})());
  const words = all.map(({object, result}) => [object.name, result.bought?.map(sum => sum.words)]);
  expect(words).toEqual([
    ['Дом', ['взял клей']],
    ['Гараж', ['взял мешок']],
  ]);
});

// Both works name their object, so a purchase that names none can't be taken for the chosen one's.
// Returns are different: isForNone is false for them, as they go back to something bought before,
// and so the tiles stay with Nina's object.
test.each<[string, ToldMoney, object, boolean]>([
  ['a purchase for the warehouse', 'bought', {words: 'затирки четыре пачки'}, false],
  ['petrol of no object', 'paid', {words: 'бензин', is_expense: true}, false],
  ['what he names in passing', 'bought', {words: 'Нине затирку взял'}, true],
  ['what he took back to the shop', 'bought', {words: 'плитку сдал', is_return: true}, true],
])('after work that names each of its objects, what names none is %s', (_, what, said, isHers) => {
  const books = openToldDays();
  const hers = books.object('Лесная 9', {customer_name: 'Нина'});
  const sites = ['у Нины', GARAGE];
  const works = sites.map((site, at): Told[0] => [books.socket, at + 1, {site}]);
  const told = {[what]: [{sum: 600_00, ...said}]};
  const all = days(books, books.dictate(NOW, works, [], told, hers)());
  // All days are gone through, and the expectation has a single entry, so the sum must be on
  // exactly one of them. Petrol that fits no object gets null from siteOfMoney only with
  // is_for_none set; otherwise it would fall back on the object at hand.
  const places = all.flatMap(day =>
    (day.result[what] ?? []).map(sum => placeOfMoney(books.db, day, {}, what, sum)),
  );
  expect(places).toEqual([isHers ? {objectId: hers} : {site: null}]);
});

// «На Гоголя 1» is the beginning of «на Гоголя 18», so a comparison by a part of the text would
// give one customer the money of the other.
test('what each new customer has paid is told with his own work', () => {
  const books = openToldDays();
  const places = ['на Гоголя 18', 'дома', 'на Гоголя 1'];
  const works = places.map((site, at): Told[0] => [books.socket, at + 1, {site}]);
  const paid = places.map(site => ({words: `${site} отдали`, sum: 600_00, site}));
  const all = days(books, books.dictate(NOW, works, [], {paid})());
  const paidOn = all.map(({unknownSite = 'дома', result}) => [
    unknownSite,
    ...result.paid!.map(one => one.site),
  ]);
  // Both sides are sorted, since it matters only that each place has its own payment. The known
  // house has no unknownSite and is shown as «дома».
  expect(paidOn.sort()).toEqual([...places].sort().map(site => [site, site]));
});

test.each([
  ['by the place', {site: 'у Нины на Лесной'}],
  ['by the name', {payer: 'Нина'}],
])('who comes back after all was paid has paid for her new work, told %s', (_, said) => {
  const books = openToldDays();
  const {db, deps, socket} = books;
  const his = books.object('Победы 4', {customer_name: 'Кирилл'});
  const hers = books.object('Лесная 9', {customer_name: 'Нина'});
  // Finished before the telling, so her object is no longer active. In payingSites it counts as
  // open only if unsettledObjects lists it, and here all is paid; her new work in the same telling
  // has to be enough to make the payment hers.
  setObjectStatus(db, hers, 'done', deps);
  const works: Told = [[socket, 5], [socket, 2, {site: 'у Нины на Лесной'}]]; // prettier-ignore
  const paid = [{words: 'тысячу дала', sum: 1000_00, ...said}];
  const all = days(
    books,
    books.dictate(NOW, works, [], {paid, warnings: ['Нина: скидка 5 %']}, his)(),
  );
  const places = all.map(day =>
    day.result.paid!.map(sum => placeOfMoney(db, day, {}, 'paid', sum).objectId),
  );
  // The first day, on Kirill's object, has no payment at all, and the one on the second opens on
  // Nina's object. Her discount has to go the same way, as the next check shows.
  expect(places).toEqual([[], [hers]]);
  expect(all.map(({result}) => result.warnings.length)).toEqual([0, 1]);
});

// Counts are in the order Thursday, today. A purchase without a day goes with the work of today,
// although Thursday stands first in the list.
test.each([
  ['today', {}, [0, 1]],
  ['on the day that he names', {day: THURSDAY}, [1, 0]],
])('what was bought %s is told with the work of that day', (_, on, counts) => {
  const books = openToldDays();
  const works: Told = [[books.socket, 1, {work_date: THURSDAY}], [books.socket, 2]]; // prettier-ignore
  const bought = [{words: 'взял подрозетники', sum: 1000_00, ...on}];
  const all = days(books, books.dictate(NOW, works, [], {bought})());
  expect(all.map(({result}) => result.bought?.length)).toEqual(counts);
});

// No work is told, so there is no day to carry the question. The place has to stay on the result
// beside the payment for the form to ask whose it is.
test('money that was told alone, of an object that nobody knows, is asked about', () => {
  const {dictate} = openToldDays();
  const told = {site: 'на Вишнёвой у Тамары', paid: [{words: 'Тамара дала пять', sum: 5000_00}]};
  expect(dictate(NOW, [], [], told)().result).toMatchObject(told);
});

// The sums and the words are equal, so the object alone can tell the two purchases apart.
test('of two purchases for one sum each object has its own, and neither passes for the other', () => {
  const books = openToldDays();
  const {db, deps, socket, garage, material, buy} = books;
  const works: Told = [[socket, 1], [socket, 2, {site: GARAGE}]]; // prettier-ignore
  const bought = [undefined, GARAGE].map(site => ({words: 'взял клей', sum: 500_00, site}));
  const all = days(books, books.dictate(NOW, works, [], {bought})());
  // He went to enter the one for the house, and came back without.
  const went = {wentToEnter: {'bought 0': deps.now()}};
  // The clock moves on after the moment noted in wentToEnter, so the purchase entered next is
  // later than his going. That makes it a likely candidate for the house's sum, which must still
  // not take it.
  deps.at('2026-03-13T18:00:00.000Z');
  buy(material({name: 'Клей'}), 1, 500_00, garage, {doc_date: TODAY});
  const entered = [went, {}].map((draft, i) => {
    const at = {day: TODAY, objectId: all[i]!.object.id};
    return toldMoney(db, all[i]!.result, 'bought', at, draft).map(one => one.entered?.object_id);
  });
  // The house has nothing entered and the garage has its own purchase. Were the object not
  // compared, the 500 of the garage would pass for both.
  expect(entered).toEqual([[undefined], [garage]]);
});

// «Палычу» alone fits two objects, the flat and the dacha. The work told «у Палыча на Садовой»
// settles that it is «Садовая 3», and the wish joins that day, not the café that was chosen.
test('what is wanted for who has two objects is for the one of which he tells', () => {
  const books = openToldDays();
  const [flat, cafe] = ['Садовая 3', 'Кафе'].map(name => books.object(name, {customer_name: name === 'Кафе' ? 'Вика' : 'Палыч'})); // prettier-ignore
  books.object('Дача Палыча', {customer_name: 'Палыч'});
  const works: Told = [[books.socket, 1], [books.socket, 2, {site: 'у Палыча на Садовой'}]]; // prettier-ignore
  const wish = {name: 'Коллектор', material_match: null, qty: 1, unit: 'шт', site: 'Палычу'};
  const told = days(books, books.dictate(NOW, works, [], {buys: [wish]}, cafe)());
  expect(told.map(({object, start}) => [object.id, start.buys.length])).toEqual([[cafe, 0], [flat, 1]]); // prettier-ignore
});

test('what is wanted for the warehouse is booked with the day, and for no object', () => {
  const books = openToldDays();
  const wish = {material_match: null, qty: 4, unit: 'шт', who: 'self'};
  const buys = [
    {...wish, name: 'Тройник', site: 'на склад'},
    {...wish, name: 'Щит'},
  ];
  const [day, ...others] = days(books, books.dictate(NOW, [[books.socket, 1]], [], {buys})());
  // The warehouse is no object, so a wish for it must not open a day of its own; it waits on the
  // day of the house until that is saved.
  expect(others).toEqual([]);
  saveVoiceBuys(books.db, day!.object.id, day!.start.buys, books.deps);
  const wanted = listOpenBuy(books.db).map(({name, object_name}) => [name, object_name]);
  // Both wishes are saved through one object, and yet «Тройник» is stored without any. The map
  // leaves the order of the list out of the check.
  expect(new Map(wanted as [string, string][])).toEqual(new Map([['Тройник', null], ['Щит', 'Дом']])); // prettier-ignore
});

// A wish and a work with the same unknown place belong together. Left on the chosen day, which has
// 0 wishes here, it would be booked for the wrong customer before anybody was asked.
test('what is wanted for an object that nobody knows waits with its work', () => {
  const books = openToldDays();
  const site = 'у Петрова';
  const buys = [{material_match: null, qty: 1, unit: 'м', who: 'self', name: 'Щит', site}];
  const works: Told = [[books.socket, 1], [books.socket, 2, {site}]]; // prettier-ignore
  const wanted = days(books, books.dictate(NOW, works, [], {buys})());
  expect(wanted.map(({unknownSite, start}) => [unknownSite, start.buys.length])).toEqual([
    [undefined, 0],
    [site, 1],
  ]);
});

// The norm is 3 for a socket, so 2 on Monday and 5 in the garage take 6 and 15, and the breaker of
// today takes none. Told 14 is less than 21 and is shared as 2 to 5, which makes 4 and 10. Told 22
// is more: Monday keeps its 6 and the last day gets the other 16. A told 0 stays 0 on both, and a
// correction of 9 stands on today without touching the shares.
test.each<[string, [qty: number, more?: object][], string[]]>([
  ['by the norm', [], ['6', '', '15']],
  ['less than that', [[14]], ['4', '', '10']],
  ['more', [[22]], ['6', '', '16']],
  ['none, as it was the customer’s', [[0]], ['0', '', '0']],
  ['by the norm, beside a correction', [[9, {is_correction: true}]], ['6', '9', '15']],
])('material is shared among the days that take it: %s', (_, told, [monday, today, garage]) => {
  const books = openToldDays();
  const {db, deps, socket, breaker, cable, dictate} = books;
  // A norm belongs to the type of work, not to the line of one object's price list, so the norm
  // set through the house's socket counts for the garage, too.
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 3}, deps);
  const works: Told = [[breaker, 1], [socket, 2, {work_date: MONDAY}], [socket, 5, {site: GARAGE}]]; // prettier-ignore
  const used = told.map((line): Told[0] => [cable, ...line]);
  expect(days(books, dictate(NOW, works, used)()).map(inWords)).toEqual([
    `Дом 09: 2 / ${monday}`,
    `Дом 13: 1 / ${today}`,
    `Гараж 13: 5 / ${garage}`,
  ]);
});

test.each([
  ['назвал сам', true],
  ['дал заказчик', false],
])('material without a number keeps its reason on each day: %s', (reason, isAsked) => {
  const books = openToldDays();
  const {db, deps, socket, cable, dictate} = books;
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 3}, deps);
  // The cable is told with 0, which here means that no number was given. The days still get the
  // reason as it was said, and with it whether the line is ticked: what the customer gave is shown
  // but not included.
  const works: Told = [[socket, 2, {work_date: MONDAY}], [socket, 5, {site: GARAGE}]]; // prettier-ignore
  const used = days(books, dictate(NOW, works, [[cable, 0, {reason}]])()).map(({start}) => {
    return start.writeoffs.map(line => [line.reason, line.include]);
  });
  expect(used).toEqual([[[reason, isAsked]], [[reason, isAsked]]]);
});

test.each([
  [[{site: 'у Петрова'}, {site: GARAGE}], ['у Петрова']],
  [[{site: 'у Вани (Ивана)'}, {site: GARAGE}], ['у Вани']],
  [
    [{site: 'у Петрова'}, {site: 'у Петрова', work_date: MONDAY}],
    ['у Петрова', 'у Петрова'],
  ],
  [[{site: 'у Ольги'}, {site: GARAGE}], ['у Ольги']],
  [[{site: 'в доме'}, {site: GARAGE}], []],
])('an object that nobody knows is asked about: %j', (works, asked) => {
  const books = openToldDays();
  const {db, deps, garage, socket, object, dictate} = books;
  // Two objects of one Olga make «у Ольги» open, so it is asked about like a stranger. «Дом у
  // реки» also stands beside «Дом», and «в доме» must still mean the latter without a question.
  for (const name of ['Баня', 'Дом у реки']) object(name, {customer_name: 'Ольга'});
  const told = works.map((more, i): Told[0] => [socket, i + 1, more]);
  const all = days(books, dictate(NOW, told, [])());
  expect(all.flatMap(({unknownSite}) => unknownSite ?? [])).toEqual(asked);
  // Each day lists the others, so with two days each is seen once, from its neighbour. An unknown
  // place is shown there in «», as no object can give it a name.
  const next = all.flatMap(day => toldBesides(db, day)).map(({objectName}) => objectName);
  expect(next.filter(name => name.startsWith('«'))).toEqual(asked.map(site => `«${site}»`));
  const [first] = all;
  // Choosing an object answers the question: moveDictation stores the draft with isPlaced, and on
  // opening it again the unknown place is gone.
  moveDictation(db, first!, first!.start, garage, deps);
  expect(openDictation(db, first!.job.id)).toMatchObject({unknownSite: undefined});
});

// The first words mean the first object of the last column, the second words the other. «У Ольги»
// would fit both Olgas by itself, but beside «у Ольги Петровны» or «на даче» it is the one that is
// left.
test.each([
  ['у Ольги Петровны', 'у Ольги', ['Дача', 'Ленина 12']],
  ['на даче', 'у Оли (Ольги)', ['Дача', 'Ленина 12']],
  ['на Мира 8', 'на кафе', ['Мира 8', 'Кафе на Мира']],
])('«%s» and then «%s» are two objects, whichever is chosen', (one, other, meant) => {
  // Tried with either object chosen, in new books, because the chosen one could otherwise win the
  // doubtful name and draw both works to itself.
  for (const chosen of meant) {
    const books = openToldDays();
    const customers = {'Ленина 12': 'Ольга', Дача: 'Ольга Петровна', 'Кафе на Мира': 'Марат', 'Мира 8': 'Сергей'}; // prettier-ignore
    const sites = Object.entries(customers).map(([name, customer_name]) => {
      return {name, id: books.object(name, {customer_name})};
    });
    const here = sites.find(({name}) => name === chosen)?.id;
    const works: Told = [[books.socket, 1, {site: one}], [books.socket, 2, {site: other}]]; // prettier-ignore
    const told = days(books, books.dictate(NOW, works, [], {}, here)());
    const placed = told.map(({object, start}) => [start.items[0]!.qty, object.name]);
    // Sorted by quantity, which is 1 for the first place and 2 for the second, so the check
    // doesn't depend on which day comes first.
    expect(placed.sort()).toEqual([['1', meant[0]], ['2', meant[1]]]); // prettier-ignore
  }
});

test('the first day at a new customer’s isn’t another one’s, but a nickname is asked about once', () => {
  const books = openToldDays();
  const tell = (site: string) => {
    const [day] = days(books, books.dictate(NOW, [[books.socket, 1, {site}]], [])());
    return day!;
  };
  const day = tell('на Вишнёвой 5 у Тамары');
  // Both are told before anything is booked. A street with a name is asked about; a bare «на
  // квартире» may be the chosen object itself and is not.
  expect([day, tell('на квартире')].map(({unknownSite}) => unknownSite)).toEqual([
    'на Вишнёвой 5 у Тамары',
    undefined,
  ]);
  // Booked without moving it, which confirms that the words meant the chosen object. From here on
  // «у Тамары» is known there.
  postDictation(books.db, day, day.start, day.start.date, books.deps);
  const later = [
    'у Тамары',
    'у Тамары на Лесной',
    'у Иры',
    'на Вишнёвой 5, кв. 33',
    'в 33-й квартире',
  ];
  // Only the first is accepted now. The same name on another street, another name, and a flat
  // number that was not told before are still asked about, each with its own words.
  expect(later.map(site => tell(site).unknownSite)).toEqual([undefined, ...later.slice(1)]);
});

test('of several objects, one that is called «на даче» is asked about once', () => {
  const books = openToldDays();
  const tell = () => {
    const works: Told = [[books.socket, 1, {site: 'на даче'}], [books.socket, 2, {site: GARAGE}]]; // prettier-ignore
    return days(books, books.dictate(NOW, works, [])())[0]!;
  };
  // Opened before the booking, so it keeps the question that was put then; the second telling in
  // the check below comes after it and has to find «на даче» known.
  const first = tell();
  books.book(first);
  expect([first, tell()].map(({unknownSite}) => unknownSite)).toEqual(['на даче', undefined]);
});

// The 5 of the flat is also the last digit of 25. Numbers have to be compared whole, or the flat
// would pass for the house that was booked under «на Мира 25».
test('a flat whose number is in that of the house is still asked about', () => {
  const books = openToldDays();
  const house = books.object('Мира 25');
  const socket = books.priced(house, 300_00);
  const told = {site: 'на Мира 25'};
  books.book(books.dictate(NOW, [[socket, 1]], [], told, house)());
  const works: Told = [[socket, 1, told], [socket, 2, {site: 'в 5-й квартире'}]]; // prettier-ignore
  const all = days(books, books.dictate(NOW, works, [], {}, house)());
  expect(all.map(({unknownSite}) => unknownSite)).toEqual([undefined, 'в 5-й квартире']);
});

test('where each flat is a room, another flat is no other object', () => {
  const {socket, dictate, book} = openToldDays();
  const tell = (told: object) => dictate(NOW, [[socket, 1]], [], told)();
  const flat = {site: 'в 4-й квартире', room: 'Квартира 4'};
  expect(tell(flat).unknownSite).toBe(flat.site);
  // The same words are told before and after this booking. Once the object has one flat as a room,
  // a fourth flat is one more room of it and no longer a stranger's.
  book(tell({room: 'Квартира 3'}));
  expect(tell(flat).unknownSite).toBeUndefined();
});

// A number spoken as a word is enough when the room bears it: «в сороковой» goes with «Мира 2 кв
// 40». The street alone is not, nor is a known room when the name is another customer's, and «на
// Мира 3» is the object of Zoya.
test.each<[string, room: string | undefined, isHere: boolean]>([
  ['на Мира в сороковой', 'Мира 2 кв 40', true],
  ['у Аркадия на Мира в сороковой', 'Мира 2 кв 40', true],
  ['на Ленина в седьмой', 'Ленина 10 кв 7', true],
  ['на Мира 3', 'Мира 2 кв 40', false],
  ['на Мира', undefined, false],
  ['у Кати на кухне', 'Кухня', false],
])('told as «%s» in «%s», a flat of the chosen object is no other customer’s', (...told) => {
  const [site, room, isHere] = told;
  const books = openToldDays();
  const {db, object, priced, dictate, book} = books;
  object('Мира 3', {customer_name: 'Зоя'});
  const flats = object('Квартиры', {customer_name: 'Аркадий'});
  const socket = priced(flats, 300_00);
  const tell = (place: object) => dictate(NOW, [[socket, 1]], [], place, flats)();
  // All three rooms are booked on the chosen object first, as these are what the words are held
  // against.
  for (const known of ['Мира 2 кв 40', 'Ленина 10 кв 7', 'Кухня']) book(tell({room: known}));
  const day = tell({site, room, paid: [{words: 'дали 500', sum: 500, site}]});
  // The day counts as being here only if the telling leads to the flats and no question is left
  // open; either sign alone could hide the other.
  expect(siteOfTelling(db, day, day.start)?.id === flats && !day.unknownSite).toBe(isHere);
  // The payment was told with the same place as the work and must follow it, in the rows that lead
  // here and in those that don't.
  expect(placeOfMoney(db, day, day.start, 'paid', day.result.paid![0]!).objectId === flats).toBe(
    isHere,
  );
});

// With one place in the whole telling there is nothing to part, so the day stays on the chosen
// object and carries the other place in its result, to be asked about. «В гараже» and «гараж»
// count as one place, and the first wording is kept.
test.each([
  [GARAGE, GARAGE],
  [GARAGE, 'гараж'],
])('a single object that isn’t the chosen one is asked about: «%s», «%s»', (...called) => {
  const books = openToldDays();
  const told = called.map((site, i): Told[0] => [books.socket, i + 1, {site}]);
  const [day, ...others] = days(books, books.dictate(NOW, told, [])());
  expect([day!.object.name, day!.result.site, others]).toEqual(['Дом', GARAGE, []]);
});

test('an object that was finished is asked about before it is taken up again', () => {
  const books = openToldDays();
  const {db, deps, garage, socket, dictate} = books;
  setObjectStatus(db, garage, 'done', deps);
  // The garage is named beside work of the house, which would otherwise give it a day there. As it
  // is finished, its work waits on «Дом» with the place kept in the result.
  const [today, there] = days(books, dictate(NOW, [[socket, 1], [socket, 2, {site: GARAGE}]], [])()); // prettier-ignore
  expect([today, there].map(day => [day!.object.name, day!.result.site ?? null])).toEqual([
    ['Дом', null],
    ['Дом', GARAGE],
  ]);
});

test.each([
  ['in no room', {}],
  ['in a room of its own', {room: 'Кухня'}],
])('work of yesterday that was on another object leads there, told with today’s %s', (_, own) => {
  const books = openToldDays();
  const {db, garage, socket, garageSocket, breaker, dictate, book} = books;
  // The garage's own 36 sockets are of the 11th, not of the corrected Thursday, so they must not
  // be taken for the work that is to be moved.
  book(dictate('2026-03-11T17:00:00.000Z', [[garageSocket, 36]], [], {}, garage)());
  book(dictate('2026-03-12T17:00:00.000Z', [[socket, 22]], [])());
  // The place here is where the work really was, while the books have it on the house. The 0 with
  // no earlier figure says nothing of the quantity, so it has to come from the record.
  const wrong = {is_correction: true, was_qty: null, site: GARAGE, work_date: THURSDAY};
  const [correction, today, ...others] = days(
    books,
    dictate(NOW, [[socket, 0, wrong], [breaker, 22, own]], [], {room: 'Кухня'})(),
  ); // prettier-ignore
  expect(others).toEqual([]);
  // The breaker's 22 equals the number of yesterday's sockets, and it still has to stay as new
  // work of today.
  expect(included(today!.start.items)).toMatchObject([{work_match: breaker}]);
  expect(toldBesides(db, today!).map(({objectName}) => objectName)).toEqual(['Поправка']);
  const {known} = toldBefore(db, correction!, correction!.start.items[0]!);
  // The record is found on the house, although the correction names the garage, and it keeps its
  // 22 instead of the told 0.
  expect(known[0]).toMatchObject({object: 'Дом', qty: 22, is: {qty: 22}});
});

// Here the garage's own record is wrong, 8 instead of 10, and nothing has to change its object.
// Beside new work of the house the correction is parted off to the garage; told alone it stays on
// the chosen house. In both cases it must find the same record.
test.each([
  ['beside work of the chosen one', [1], 'Гараж'],
  ['alone', [], 'Дом'],
])('a figure of another object is right to stand there: told %s', (_, today, chosen) => {
  const books = openToldDays();
  const {db, garage, socket, garageSocket, breaker, dictate, book} = books;
  book(dictate('2026-03-12T17:00:00.000Z', [[garageSocket, 8]], [], {}, garage)());
  const corrected = {is_correction: true, was_qty: 8, site: GARAGE, work_date: THURSDAY};
  const works = [[socket, 10, corrected], ...today.map((qty): Told[0] => [breaker, qty])] as Told;
  const [first] = days(books, dictate(NOW, works, [])());
  const {clear, site} = toldBefore(db, first!, first!.start.items[0]!);
  expect(first!.object.name).toBe(chosen);
  expect([clear, site]).toMatchObject([{object_id: garage, is: {qty: 10}}, {id: garage}]);
});

test.each<[string, correction: object, today: object, told: object]>([
  ['each line', {room: 'Спальня'}, {room: 'Спальня'}, {}],
  ['the telling', {}, {}, {room: 'Спальня'}],
])(
  'work that was in another room is found, though today’s is told of the same, by %s',
  (_, correction, today, told) => {
    const books = openToldDays();
    const {db, socket, breaker, dictate, book} = books;
    book(dictate('2026-03-12T17:00:00.000Z', [[socket, 10]], [], {room: 'Коридор'})());
    const wrong = {is_correction: true, work_date: THURSDAY, was_room: 'Коридор', ...correction};
    const works: Told = [[socket, 0, wrong], [breaker, 12, {work_date: TODAY, ...today}]]; // prettier-ignore
    const [corrected, now] = days(books, dictate(NOW, works, [], told)());
    // The one room of the day becomes its note, and the line is left without a room of its own.
    expect([now!.start.note, now!.start.items[0]!.room]).toEqual(['Спальня', undefined]);
    // The search goes by was_room and not by today's room. The sockets of the corridor are found
    // with their 10, which the correction keeps, since only the room was wrong.
    const {clear} = toldBefore(db, corrected!, corrected!.start.items[0]!);
    expect(clear).toMatchObject({room: 'Коридор', qty: 10, is: {qty: 10}});
  },
);

test('what yesterday has really taken is corrected before the work of today', () => {
  const books = openToldDays();
  const {socket, tape, dictate} = books;
  const used: Told = [
    [tape, 5],
    [tape, 3, {is_correction: true, was_qty: 4, work_date: THURSDAY}],
  ];
  // The corrected 3 stands on Thursday without any work and before today. The plain 5 stays with
  // today's work on the house, and the garage gets none of it.
  const all = days(books, dictate(NOW, [[socket, 1], [socket, 2, {site: GARAGE}]], used)()); // prettier-ignore
  expect(all.map(inWords)).toEqual(['Дом 12:  / 3', 'Дом 13: 1 / 5', 'Гараж 13: 2 / ']);
});

// By the norm, 12 corrected sockets would take 36 of the cable. That work has had its material
// already, so the expected write-off is 3, for the one new socket, and nothing where there is no
// new one.
test.each([
  [0, []],
  [1, ['3']],
])('the material of corrected work is not used again, beside %i new ones', (today, right) => {
  const books = openToldDays();
  const {db, deps, socket, breaker, cable, dictate} = books;
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 3}, deps);
  const corrected = {is_correction: true, was_qty: 22, work_date: THURSDAY};
  const works: Told = [
    [socket, 12, corrected],
    [breaker, 1],
    [socket, today],
  ];
  const all = days(books, dictate(NOW, works, [])());
  expect(all.flatMap(({start}) => writtenOff(start).map(({qty}) => qty))).toEqual(right);
});

test('material that was told without its place was used where the work takes it', () => {
  const books = openToldDays();
  const {db, deps, socket, breaker, cable, dictate} = books;
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 3}, deps);
  const works: Told = [
    [breaker, 1],
    [socket, 2, {site: GARAGE}],
  ];
  // The norm would give 6 for two sockets in the garage, but the told 7 stands. The breaker on the
  // house takes no cable, so the whole of it goes to the garage.
  const all = days(books, dictate(NOW, works, [[cable, 7]])());
  expect(all.map(inWords)).toEqual(['Дом 13: 1 / ', 'Гараж 13: 2 / 7']);
});

test('a payment of last week is corrected also beside work of several days', () => {
  const {db, deps, house, socket, dictate} = openToldDays();
  const payment = {kind: 'in', category: 'customer_payment', object_id: house} as const;
  const id = createCashOp(db, {...payment, amount: 30_000_00, op_date: MONDAY}, deps);
  const works: Told = [[socket, 1], [socket, 2, {work_date: THURSDAY}]]; // prettier-ignore
  const paid = [{words: 'перевела не 30, а 25', sum: 25_000_00, was_sum: 30_000_00}];
  const {result} = dictate(NOW, works, [], {paid})();
  // The old payment is of Monday, which is neither today nor a day of the told works. It has to be
  // found by its object and the earlier sum of 30 000, not by the date.
  const [told] = toldMoney(db, result, 'paid', {day: TODAY, objectId: house}, {});
  expect(told?.corrects?.id).toBe(id);
});

test.each([
  ['of today', TODAY],
  ['as it was entered from there, of the day of the work', MONDAY],
])(
  'a payment %s is known in the books, whether the material of the day names it or not',
  (_, op_date) => {
    const {db, deps, house, socket, tape, dictate} = openToldDays();
    const payment = {kind: 'in', category: 'customer_payment', object_id: house} as const;
    createCashOp(db, {...payment, amount: 500_00, op_date}, deps);
    const told = {work_date: MONDAY, paid: [{words: 'перевела', sum: 500_00}]};
    // Two tellings an hour apart differ only in whether the tape names Monday. The date of the
    // payment that is found must be the same for both, be it entered under today or under the day
    // of the work.
    const known = [{}, {work_date: MONDAY}].map((place, i) => {
      const {result} = dictate(
        `2026-03-13T1${i}:00:00.000Z`,
        [[socket, 1]],
        [[tape, 10, place]],
        told,
      )();
      return toldMoney(db, result, 'paid', {day: TODAY, objectId: house}, {})[0]?.entered?.date;
    });
    expect(known).toEqual([op_date, op_date]);
  },
);

test('a payment that is told beside corrected work of another day is of today', () => {
  const {socket, dictate} = openToldDays();
  const wrong = {is_correction: true, was_qty: 5, work_date: MONDAY};
  const paid = [{words: 'перевела', sum: 500_00}];
  const {result} = dictate(NOW, [[socket, 6, wrong]], [], {paid})();
  // The correction takes the whole telling to Monday, so the payment has to carry its own day;
  // otherwise it would be looked for and entered on the 13th's behalf under Monday.
  expect([result.work_date, result.paid![0]!.day]).toEqual([MONDAY, TODAY]);
});

// The answer gives the socket's id in both rows, and the told name wins over it.
test.each<[string, 'breaker' | null]>([
  ['автомат', 'breaker'],
  ['Выключатель', null],
])('«%s» is no socket, though the answer takes it for one', (work_name, meant) => {
  const {db, house, socket, breaker, workType, dictate} = openToldDays();
  // The price list got it after the object had been made.
  workType('Выключатель');
  const {start} = dictate(NOW, [[socket, 5, {work_name}]], [])();
  // Looked up after the telling, by which time the object's list has the work. Its id can't be
  // known when the rows are written, hence the null there.
  const listed = listObjectPrice(db, house).find(({name}) => name === 'Выключатель');
  const work = meant ? breaker : listed!.object_work_id;
  expect(start.items[0]!.work_match).toBe(work);
});

// Both lines carry the same 5000, which was said once for everything. Taken as the sum of each
// day, it would be counted twice, so neither line may keep it.
test('what all days came to is the price of none', () => {
  const books = openToldDays();
  const {socket, breaker, dictate} = books;
  const works: Told = [
    [socket, 10, {spoken_price: 5000_00, work_date: THURSDAY}],
    [breaker, 10, {spoken_price: 5000_00}],
  ];
  const all = days(books, dictate(NOW, works, [], {transcript: 'за всё пять тысяч'})());
  const sums = all.flatMap(({start}) => start.items.map(({spokenSum}) => spokenSum));
  expect(sums).toEqual([undefined, undefined]);
});

test.each([
  ['told as bought already serves no wish of that telling', [{words: 'ленту взяла'}], NOW, [5]],
  ['photographed before serves no later wish', [], '2026-03-13T09:00:00.000Z', [5]],
])('what was %s', (_, bought, photographedAt, wanted) => {
  const {db, deps, house, socket, tape, buy, dictate, book} = openToldDays();
  // The receipt gets its time from this clock, so it has to be set before the job is made.
  deps.at(photographedAt);
  const context = {kind: 'receipt', object_id: house, ctx: {}} as const;
  const id = enqueueJob(db, {payload_uri: 'a.jpg', context}, deps);
  takeJob(db, id, 0);
  settleJob(db, id, {status: 'done', result_json: '{}'});
  const buys = [{name: 'Лента', material_match: tape, qty: 5, unit: 'м', who: 'self'}];
  const day = dictate(NOW, [[socket, 1]], [], {bought, buys})();
  deps.at('2026-03-13T18:00:00.000Z');
  // Ten metres of the very tape that is wanted would be plenty to close a wish for 5. It is
  // entered after the telling and before the day is booked, so the wish is weighed against a
  // purchase that is already in the books.
  buy(tape, 10, 60_00, house, {source: 'receipt_llm', llm_raw: '{}'});
  book(day);
  expect(listOpenBuy(db).map(({qty}) => qty)).toEqual(wanted);
});

test.each([false, true])(
  'a total has the earlier days of its telling, booked after it: %s',
  isLast => {
    const books = openToldDays();
    const {db, socket, dictate, asked, book} = books;
    const works: Told = [
      [socket, 30, {work_date: THURSDAY}],
      [socket, 48, {work_date: TODAY, is_total: true}],
    ];
    const all = days(books, dictate(NOW, works, [])());
    // Today's 48 includes the 30 of Thursday. With Thursday booked first, 18 are left for today.
    // With the total booked first, Thursday has nothing to add, as its 30 are within the 48.
    const [first, second] = isLast ? all.reverse() : all;
    book(first!);
    const rest = withoutRecorded(db, second!.start, asked(second!)!);
    expect(included(rest.items).map(({qty}) => qty)).toEqual(isLast ? [] : ['18']);
  },
);
