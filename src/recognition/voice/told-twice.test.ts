/*
 * Checks that work and material dictated more than once reach the books one time, across days,
 * rooms, objects, running totals and later corrections. `dictate` queues a telling and returns a
 * function that opens its draft, so what counts as already recorded depends on when that function
 * is called, not on when the words were spoken. `asked` then gives the recorded work that a draft
 * seems to repeat, or null; `withoutRecorded` takes that record out of the draft, and `book`
 * writes what remains. The tests get their books from `openToldDays`, directly or through a
 * helper, and sums are in kopecks.
 */
import {changedLine} from '#/ui/kit/line-key';
import {expect, test} from 'vitest';
import {kopecksToInput, sumKopecks} from '#/domain';
import {withoutAccepted} from '#/ledger/dismissed-findings';
import {listJobs} from '#/ledger/jobs/jobs';
import {workTypes} from '#/ledger/output/norm-material';
import {onOtherObject} from '#/ledger/output/on-other-object';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {getOutputDetails, listOutputs} from '#/ledger/output/outputs';
import {enteredThere, recordedWork, repeatedWork, repeatOf} from '#/ledger/output/recorded-work';
import {upsertNorm} from '#/ledger/prices/norms';
import {addObjectWork, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {listMaterials} from '#/ledger/stock/materials';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {isToldAgain, lineDoubts, postDictation, previewWriteoffs, saidWork} from './booking';
import {openCorrections, toldBefore} from './corrections';
import {openDictation, storeDraft} from './dictation';
import type {VoiceWriteoffLine} from './draft';
import {changedWork, chosenWork, hasUnbooked, included, pricedAs, unheededPrices} from './draft';
import {staleWriteoffs, withoutRecorded, withWorks, withWriteoff} from './followed-writeoffs';
import {moveDictation} from './other-object';
import {toldBesides} from './parts';
import {toldFirst} from './told-earlier';

test('of a day that was told twice while both recordings waited, only what is new is booked', () => {
  const {db, deps, socket, breaker, cable, tape, card, dictate, asked, book} = openToldDays();
  const first = dictate('2026-03-10T17:00:00.000Z', [[socket, 12]], [[cable, 40]]);
  const again = dictate(
    '2026-03-11T07:00:00.000Z',
    [
      [breaker, 2],
      [socket, 12],
    ],
    [
      [cable, 40],
      [tape, 5],
    ],
  );

  deps.at('2026-03-11T12:00:00.000Z');
  const one = first();
  // Nothing is on record yet, so the first telling raises no question, even though a second one
  // with the same figures is waiting.
  expect(asked(one)).toBeNull();
  book(one);

  const other = again();
  // The second telling keeps its own date of 11 March; the match is found on the day before
  // without moving the draft there.
  expect(other.start.date).toBe('2026-03-11');
  const recorded = asked(other)!;
  // Both ends are anchored to show that the breaker and the tape, new in the second telling, are
  // not listed as repeated. `\s` also matches the non-breaking space that the text puts between a
  // figure and its unit.
  expect(recorded.text).toMatch(/^10 марта · 3\s600\s₽\nРозетка: 12\sм\nКабель: 40\sм$/);
  const left = withoutRecorded(db, other.start, recorded);
  // Asking again about the reduced draft has to give null, or the same record would be put to the
  // user a second time after he has left it out.
  expect(asked(other, left)).toBeNull();
  book(other, left);

  // The newest record comes first: 2 breakers at 300 ₽ make 600 ₽, and 12 m of sockets make 3600
  // ₽. A double booking would show 4200 ₽ here.
  expect(listOutputs(db).map(({total}) => total)).toEqual([600_00, 3600_00]);
  expect([cable, tape].map(id => card(id)[0])).toEqual([60, 95]);
});

test.each([
  ['what he has taken back', 10, false],
  ['what he has taken back, told first', 10, true],
  ['a figure that he has raised', 20, false],
  ['a figure that he has raised, told first', 20, true],
  ['a work that he has taken out', 0, false],
])(
  'nothing is left of a day that was told twice and corrected before its second telling is read: %s',
  (_, right, isFirst) => {
    const {db, deps, socket, breaker, cable, card, dictate, asked, book} = openToldDays();
    const works: Told = [[socket, 12], [breaker, 1]]; // prettier-ignore
    const tell = (hour: number) => dictate(`2026-03-04T${hour}:00:00.000Z`, works, [[cable, 40]]);
    const [noon, evening] = [tell(12), tell(16)];
    deps.at('2026-03-06T11:00:00.000Z');
    // With `isFirst` the later telling is booked and corrected, and the earlier one is read
    // afterwards. The outcome must not depend on which of the two came first.
    const [first, second] = isFirst ? [evening, noon] : [noon, evening];
    book(first());
    const {id} = listOutputs(db)[0]!;
    const saved = asSaved(getOutputForEdit(db, id)!);
    // A `right` of 0 removes the socket line altogether, since `flatMap` drops the empty array;
    // any other value replaces its quantity.
    const items = saved.items.flatMap(line => {
      if (line.object_work_id !== socket) return line;
      return right > 0 ? {...line, qty: right} : [];
    });
    deps.at('2026-03-06T11:05:00.000Z');
    const writeoffs = [{material_id: cable, qty: 30}];
    updateOutput(db, id, {...saved, items, writeoffs}, deps);

    const day = second();
    const recorded = asked(day)!;
    // The draft says 12 m where the record may now have 10 or none. The difference is his own
    // correction and must not come back as growth, or booking the second telling would undo it.
    expect(recorded.growth).toEqual([]);
    expect(recorded.text).toContain(`Кабель: исправлено на 30\u00a0м, здесь 40`);
    expect(hasUnbooked(withoutRecorded(db, day.start, recorded))).toBe(false);
    // 100 m were in stock and the corrected record uses 30, so 70 remain; the 40 m of the second
    // telling have not touched the stock.
    expect(card(cable)[0]).toBe(70);
  },
);

test('a room that was told on the wrong object and stands on the right one is left out with its material', () => {
  const {db, house, garage, socket, garageSocket, breaker, cable, dictate, book} = openToldDays();
  const noon = dictate(
    '2026-03-10T11:00:00.000Z',
    [[socket, 6, {room: 'туалет'}], [breaker, 1, {room: 'зал'}]],
    [[cable, 25, {room: 'туалет'}]],
  ); // prettier-ignore
  const right: Told = [[garageSocket, 6]];
  book(dictate('2026-03-10T18:00:00.000Z', right, [[cable, 25]], {room: 'туалет'}, garage)());
  const day = noon();
  // The filter keeps the pieces of the draft that stand on another object. The breaker in «зал»
  // has no counterpart on the garage, so the toilet has to be the one piece found.
  const [room, ...others] = saidWork(db, day, day.start, '2026-03-10').filter(one =>
    onOtherObject(db, one),
  );
  expect([room!.object_id, room!.note, others]).toEqual([house, 'Туалет', []]);
  // `repeatOf` turns a piece found on the other object into the form that `withoutRecorded` takes,
  // so both kinds of repeat are removed by the same path.
  const left = withoutRecorded(db, day.start, repeatOf(room!));
  const lines = [...included(left.items), ...included(left.writeoffs)];
  // One line is left, the single breaker. The 25 m of cable named for the toilet have gone
  // together with its 6 m of sockets.
  expect(lines.map(({said, qty}) => [said, qty])).toEqual([['', '1']]);
});

test('rooms that are told one by one without a network are no repeat; less of yesterday is asked about', () => {
  const {deps, socket, dictate, asked, book} = openToldDays();
  const rooms = [16, 11, 9].map((qty, i) =>
    dictate(`2026-03-10T17:0${i}:00.000Z`, [[socket, qty]], []),
  );
  const forgotten = dictate('2026-03-11T07:00:00.000Z', [[socket, 12]], []);
  deps.at('2026-03-11T12:00:00.000Z');
  // By the second pass 16 m are booked on the same day, and by the third 27 m. The smaller figures
  // of 11 and 9 must still count as further rooms, not as parts of what is recorded.
  for (const open of rooms) {
    const room = open();
    expect(asked(room)).toBeNull();
    book(room);
  }
  const day = forgotten();
  // Under its own date the draft raises no question. Moved to 10 March, as below, the same 12 m
  // are compared with the 16 m recorded there, so the date passed in decides the outcome.
  expect(asked(day, {...day.start, date: '2026-03-11'})).toBeNull();
  const yesterday = {...day, start: {...day.start, date: '2026-03-10'}};
  const text = expect.stringContaining('записано 16\u00a0м, здесь') as unknown;
  expect(asked(yesterday)).toMatchObject({text});
  // Less than the record and told later on the same day is taken as more work, in contrast to the
  // same kind of figure told the next morning.
  const evening = dictate('2026-03-10T18:00:00.000Z', [[socket, 5]], [])();
  expect(asked(evening)).toBeNull();
});

test.each([
  ['in their order', [0, 1, 2]],
  ['the last one first', [2, 1, 0]],
])('days of one measure, each told on its own evening, are no repeat: booked %s', (_, order) => {
  const {deps, house, socket, breaker, work, dictate, asked, book} = openToldDays();
  const works: Told = [[socket, 6], [breaker, 1]]; // prettier-ignore
  const evenings = ['шесть', 'сегодня шесть', 'сегодня шесть'].map((transcript, i) =>
    dictate(`2026-03-1${i}T16:00:00.000Z`, works, [], {transcript}),
  );
  // Told at seven in the morning after three evenings with equal figures. This one is asked about,
  // because it can belong to the day before.
  const morning = dictate('2026-03-13T07:00:00.000Z', works, [], {transcript: 'шесть было'});
  const typed = dictate('2026-03-19T16:00:00.000Z', works, [], {transcript: 'опять шесть'});
  deps.at('2026-03-20T12:00:00.000Z');
  // Each draft is opened inside the loop, after the earlier ones in `order` are booked, so it is
  // compared with them. The reversed order covers a day that meets a later one already on record.
  for (const at of order) {
    const day = evenings[at]!();
    expect(asked(day)).toBeNull();
    book(day);
  }
  // Who tells in the morning may mean the evening before.
  expect(asked(morning())).not.toBeNull();
  // What was typed after the telling may be what he has told.
  const items = works.map(([object_work_id, qty]) => ({object_work_id, qty}));
  // This record is entered by hand for 18 March, not dictated, so it has no telling of its own
  // that could set it apart from what was said on the evening of the 19th.
  work(house, socket, {items, work_date: '2026-03-18'});
  expect(asked(typed())?.text).toMatch(/^18 марта/);
});

test('a day that was told after the one before was put right is no repeat of its first measure', () => {
  const {db, deps, socket, dictate, asked, book} = openToldDays();
  const [first, next] = ['шесть', 'сегодня шесть'].map((transcript, i) =>
    dictate(`2026-03-1${i}T16:00:00.000Z`, [[socket, 6]], [], {transcript}),
  );
  deps.at('2026-03-11T18:00:00.000Z');
  book(first!());
  const {id} = listOutputs(db)[0]!;
  const saved = asSaved(getOutputForEdit(db, id)!);
  // The record of 10 March now has 7 m while its dictation said 6. Neither figure may turn the 6 m
  // of 11 March into a repeat of it.
  updateOutput(db, id, {...saved, items: saved.items.map(line => ({...line, qty: 7}))}, deps);
  expect(asked(next!())).toBeNull();
});

test('what was done on top stays when the rest, told again, is left out', () => {
  const {db, socket, dictate, asked, book} = openToldDays();
  book(dictate('2026-03-10T10:00:00.000Z', [[socket, 10]], [])());
  const day = dictate('2026-03-10T16:00:00.000Z', [[socket, 10], [socket, 7]], [])(); // prettier-ignore
  const items = day.start.items.map((line, i) => ({...line, isFurther: i === 1}));
  const told = {...day.start, items};
  const left = withoutRecorded(db, told, asked(day, told)!);
  expect(included(left.items).map(({qty}) => qty)).toEqual(['7']);
});

test('of material that the evening names for all rooms, what noon has used of it is taken off', () => {
  const {db, deps, socket, cable, dictate, asked, book} = openToldDays();
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  // By the norm 20 m of sockets take 5 m of cable. The 8 and 9.5 m below are said by himself, so
  // the figures that are compared are the spoken ones and not those of the norm.
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 0.25}, deps);
  const said = {reason: 'назвал сам'};
  const [kitchen, study] = ['Кухня', 'Кабинет'].map(room => [socket, 20, {room}] as Told[number]);
  book(dictate('2026-03-10T10:00:00.000Z', [kitchen!], [[cable, 8, said]])());
  const day = dictate('2026-03-10T17:00:00.000Z', [kitchen!, study!], [[cable, 9.5, said]])();
  const recorded = asked(day)!;
  expect(recorded.text).toContain('записано 8\u00a0м, здесь 9,5');
  const left = withoutRecorded(db, day.start, recorded);
  // 9.5 m for both rooms less the 8 m written off at noon leave 1.5 m for the study. Quantities in
  // a draft are strings with a decimal comma.
  expect(included(left.writeoffs).map(({qty}) => qty)).toEqual(['1,5']);
});

/** Sockets take one cable by their norm, and another one is there, too. */
function openNormCable() {
  const books = openToldDays();
  const {db, deps, socket, cable, material, buy, card} = books;
  const {work_type_id} = objectWorksByIds(db, [socket])[0]!;
  // One metre of cable per metre of sockets, so what the norm writes off equals the volume and can
  // be read straight from the expected figures.
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1}, deps);
  const other = material({name: 'Кабель 2,5'});
  buy(other, 100, 90_00);
  deps.at('2026-03-10T10:00:00.000Z');
  // `used` gives the metres taken as [cable of the norm, other cable]. It is a function because
  // the stock has to be read after booking, and it counts from 100, so it holds only while both
  // cables start with 100 m.
  return {...books, other, used: () => [cable, other].map(id => 100 - card(id)[0])};
}

// Each row has the volumes told per room, the metres named per cable (the other cable first, then
// that of the norm) and the use expected in the end as [cable of the norm, other cable].
test.each([
  ['another cable', [[20], [19]], [0, 19]],
  ['it in all rooms', [[20, 30], [48]], [0, 48]],
  ['much less of it', [[20], [6]], [20, 6]],
  ['both', [[20], [19, 20]], [20, 19]],
] as const)(
  'of work typed at noon whose norm took one cable, and for which the evening names %s',
  (_, [works, spent], written) => {
    const {db, house, socket, cable, other, work, used, dictate, asked, book} = openNormCable();
    const taken = {writeoffs: [{material_id: cable, qty: 20}], note: 'Кухня'};
    work(house, socket, {...taken, items: [{object_work_id: socket, qty: 20}]});
    const told: Told = works.map((qty, i) => [socket, qty, {room: ['Кухня', 'Зал'][i]}]);
    const named: Told = spent.map((qty, i) => [[other, cable][i]!, qty, {reason: 'назвал сам'}]);
    const day = dictate('2026-03-10T17:00:00.000Z', told, named)();
    book(day, withoutRecorded(db, day.start, asked(day)!));
    // 19 m of another cable for 20 m of sockets replace those of the norm, which go back to stock:
    // [0, 19]. Only 6 m are too few to stand for the 20, so both stay: [20, 6]. Where both cables
    // are named, the 20 m are confirmed and 19 are added.
    expect(used()).toEqual(written);
  },
);

test('a repeat says that its cable was the customer’s, where the record has taken the user’s', () => {
  const {db, socket, cable, dictate, asked, book, used} = openNormCable();
  // The quantity is 0 because nothing of the user's stock was spent; the reason says that the
  // customer gave the cable.
  const his: Told = [[cable, 0, {reason: 'дал заказчик'}]];
  const noon = dictate('2026-03-10T15:00:00.000Z', [[socket, 60]], his);
  const evening = dictate('2026-03-10T16:00:00.000Z', [[socket, 64, {is_total: true}]], [])();
  // The noon draft is still unbooked, and `toldFirst` finds it. The evening is booked ahead of it
  // all the same, which brings about the conflict below.
  expect(toldFirst(db, evening, evening.start)).toBeDefined();
  book(evening);
  // The evening names no cable, so the norm takes 64 × 1 = 64 m from the user's stock.
  expect(used()).toEqual([64, 0]);
  const recorded = asked(noon())!;
  expect(recorded.text).toContain('Кабель: записано 64\u00a0м, здесь дал заказчик');
  // `isLess` is set although the question is about who gave the cable: the noon telling has less
  // of the user's own material than the record.
  expect(recorded.isLess).toBe(true);
});

test.each<[string, hall: number, qty: number, room: string | undefined, written: number[]]>([
  ['in one of them', 30, 19, 'Кухня', [30, 19]],
  ['without a room, as much as one has taken', 20, 20, undefined, [20, 20]],
  ['for both', 30, 48, undefined, [0, 48]],
  ['for both, of which the other was typed', 12.5, 48, undefined, [12.5, 48]],
])(
  'of two rooms whose norms took one cable the evening names another %s',
  (_, hall, qty, room, written) => {
    const {db, house, socket, cable, other, work, used, dictate, asked, book} = openNormCable();
    // In the last row the hall has 30 m of sockets but 12.5 m of cable. Its norm would take 30, so
    // this figure can be told apart as typed by hand, while the kitchen's 20 m agree with the
    // norm.
    const rooms = [['Кухня', 20, 20], ['Зал', hall === 12.5 ? 30 : hall, hall]] as const; // prettier-ignore
    for (const [note, volume, taken] of rooms) {
      const items = [{object_work_id: socket, qty: volume}];
      work(house, socket, {note, items, writeoffs: [{material_id: cable, qty: taken}]});
    }
    const told: Told = rooms.map(([name, volume]) => [socket, volume, {room: name}]);
    const day = dictate('2026-03-10T17:00:00.000Z', told, [
      [other, qty, {reason: 'назвал сам', room}],
    ])();
    let draft = day.start;
    // `asked` returns one record at a time and the draft covers two rooms, so it is asked until
    // nothing is found. The loop ends only because each `withoutRecorded` removes what was just
    // asked about.
    for (let again = asked(day); again; again = asked(day, draft)) {
      draft = withoutRecorded(db, draft, again);
    }
    book(day, draft);
    // For «Кухня» alone its 20 m go back and the hall keeps 30. Named for both rooms, 48 m replace
    // 20 + 30 and leave 0. With the typed 12.5 m only the kitchen's 20 go back, which gives [12.5,
    // 48].
    expect(used()).toEqual(written);
  },
);

test('a week that is summed up on Sunday has what was told on its days', () => {
  const {db, socket, breaker, dictate, asked, book} = openToldDays();
  const [first, second] = [{room: 'Кабинет 12'}, {room: 'Кабинет 13'}];
  book(dictate('2026-03-09T16:00:00.000Z', [[socket, 18, first]], [])());
  const works: Told = [
    [breaker, 2, {...second, work_date: '2026-03-12'}],
    [socket, 18, {...first, work_date: '2026-03-09'}],
  ];
  // One telling holds two dates, and opening it gives the draft of Monday, 9 March, although the
  // breaker of Thursday was named first.
  const monday = dictate('2026-03-15T18:00:00.000Z', works, [])();
  expect(asked(monday)?.text).toMatch(/^9 марта/);
  // The other dates of the same telling are jobs of their own, opened by their id. Thursday's work
  // is on no record, so it must raise no question.
  const [thursday] = toldBesides(db, monday);
  expect(asked(openDictation(db, thursday!.jobId)!)).toBeNull();
});

test('the other half of a day that was told again is no double of the first', () => {
  const {db, socket, dictate, asked, book} = openToldDays();
  const doubles = () => withoutAccepted(db, repeatedWork(db)).length;
  book(dictate('2026-03-10T10:00:00.000Z', [[socket, 30]], [])());
  const day = dictate('2026-03-10T16:00:00.000Z', [[socket, 60]], [])();
  book(day, withoutRecorded(db, day.start, asked(day)!));
  // 60 m less the 30 on record leave 30, so two records of one day have the same 9000 ₽. They look
  // like a double but are two halves, and the count has to stay at 0.
  expect([listOutputs(db).map(({total}) => total), doubles()]).toEqual([[9000_00, 9000_00], 0]);
  // Booked without `withoutRecorded`, a third 30 m is a real repeat. It shows that `doubles` does
  // find one and that the 0 above is not an empty check.
  book(dictate('2026-03-10T17:00:00.000Z', [[socket, 30]], [])());
  expect(doubles()).toBe(1);
});

test('material goes along when its misheard room is corrected', () => {
  const {db, socket, breaker, cable, dictate, book} = openToldDays();
  const used: Told = [[cable, 8, {room: 'Класс 12'}]];
  const works: Told = [[breaker, 1], [socket, 4]]; // prettier-ignore
  const day = dictate('2026-03-10T16:00:00.000Z', works, used, {room: 'Класс 12'})();
  // Only the room of the whole draft is changed; the cable was told with «Класс 12». It has to
  // follow to the new room, or it would stay behind in a room without any work.
  book(day, {...day.start, note: 'Класс 11'});
  const records = listOutputs(db).map(({id, note}) => [note, getOutputDetails(db, id).writeoffs]);
  // `toMatchObject` compares the length of arrays too, so this asserts a single record with a
  // single write-off.
  expect(records).toMatchObject([['Класс 11', [{qty: 8}]]]);
});

test.each([
  ['with its material', [[48, 240]], [{is_total: true}, {is_total: true}], ['18', '90']],
  ['with the material of the day', [[48, 90]], [{is_total: true}, {}], ['18', '90']],
  ['of the material alone', [[18, 240]], [{}, {is_total: true}], ['18', '90']],
  ['of what was done that day', [[48, 240]], [{}, {}], null],
] as const)(
  'a total at the end of a room has what its earlier days have, %s',
  (_, [[qty, used]], [work, material], left) => {
    const {db, socket, breaker, cable, dictate, asked, book} = openToldDays();
    const room = {room: 'Кабинет 21'};
    const tell = (day: string, works: Told, material: Told) =>
      dictate(`2026-03-${day}T16:00:00.000Z`, works, material, room);
    // Together the earlier days have 30 m of sockets and 150 m of cable, on two different dates. A
    // total has to be set against their sum, not against the latest day.
    const days = [
      tell('01', [[socket, 10], [breaker, 2]], [[cable, 50]]),
      tell('10', [[socket, 20]], [[cable, 100]]),
    ]; // prettier-ignore
    const open = tell('11', [[socket, qty, work], [breaker, 1]], [[cable, used, material]]); // prettier-ignore
    for (const earlier of days) book(earlier());
    const last = open();
    const recorded = asked(last);
    if (!left) return expect(recorded).toBeNull();
    const rest = withoutRecorded(db, last.start, recorded!);
    // 48 − 30 = 18 and 240 − 150 = 90. A line without `is_total` stays as told: 90 m of cable
    // remain 90, and the breaker remains 1 although an earlier day had 2.
    expect([...rest.items, ...rest.writeoffs].map(line => line.qty)).toEqual([
      left[0],
      '1',
      left[1],
    ]);
    // What is left is the share of the last day. Were it still treated as a total, 18 m would be
    // compared with the 30 recorded and reduced again.
    expect(asked(last, rest)).toBeNull();
  },
);

test.each([true, false])(
  'a total that was booked on the wrong object has the days of the right one: moved as a record %s, else as a draft',
  isRecord => {
    const books = openToldDays();
    const {db, deps, house, garage, socket, garageSocket, cable, dictate, asked, book} = books;
    const room = {room: 'Ванная'};
    const first = dictate('2026-03-10T16:00:00.000Z', [[socket, 8]], [[cable, 30]], room);
    const total = {is_total: true};
    const told: Told[] = [[[garageSocket, 16, total]], [[cable, 60, total]]];
    const {job, start, ...day} = dictate(
      '2026-03-11T16:00:00.000Z',
      told[0]!,
      told[1]!,
      room,
      garage,
    )();
    // The day before has 8 and 30 m in that room, and the total of 16 and 60 m includes them.
    const text = /записано 8\sм, здесь 16\sм\nКабель: записано 30\sм, здесь 60\sм/;
    if (isRecord) {
      book(first());
      book({job, start, ...day});
      const saved = getOutputForEdit(db, listOutputs(db, garage)[0]!.id)!;
      // Builds the record as it would be after the move, with the socket work of the house in
      // place of that of the garage, so that it can be checked with other figures too.
      const moved = (work: number, used: number) => {
        const items = [{object_work_id: socket, qty: work}];
        const writeoffs = [{material_id: cable, qty: used}];
        const entered = {...saved.output, object_id: house, items, writeoffs};
        return enteredThere(db, saved, entered);
      };
      expect(recordedWork(db, moved(16, 60))?.text).toMatch(text);
      // Figures equal to those of the day before are the day's own work and no total any more, so
      // nothing is subtracted.
      expect(recordedWork(db, moved(8, 30))).toBeNull();
      // The same 16 m still stand on the garage in the very record that is being moved. It must
      // not be reported as its own repeat on another object.
      expect(onOtherObject(db, moved(16, 60))).toBeNull();
    } else {
      moveDictation(db, {job, start, ...day}, start, house, deps);
      // The draft is opened again by its job id, since `start` was made for the garage and its
      // lines point to the works there.
      book(openDictation(db, job.id)!);
      // The total is on record first here, so the 8 and 30 m of the day before are already counted
      // in it and nothing of them may be booked again.
      expect(hasUnbooked(withoutRecorded(db, first().start, asked(first())!))).toBe(false);
    }
  },
);

test('a day that is booked after the total in which it was counted is no new work', () => {
  const {db, socket, cable, dictate, asked, book} = openToldDays();
  const first = dictate('2026-03-10T16:00:00.000Z', [[socket, 30]], [[cable, 50]]);
  const total = {is_total: true};
  const last = dictate('2026-03-11T16:00:00.000Z', [[socket, 48, total]], [[cable, 80, total]]);
  book(last());
  const day = first();
  // The 48 and 80 m of the later total contain the 30 and 50 m of the earlier day. Booked in this
  // order, the whole earlier day has to vanish from its draft.
  expect(hasUnbooked(withoutRecorded(db, day.start, asked(day)!))).toBe(false);
});

test('a total whose norm took the cable has also that which an earlier day names, be it booked later', () => {
  const {db, socket, breaker, cable, dictate, asked, book, used} = openNormCable();
  const named: Told = [[cable, 40, {reason: 'назвал сам'}]];
  const works: Told = [[socket, 40], [breaker, 2]]; // prettier-ignore
  const first = dictate('2026-03-10T16:00:00.000Z', works, named);
  // No cable is named here, so the norm takes 60 m for the 60 m of sockets, which include the 40 m
  // of the day before.
  book(dictate('2026-03-11T16:00:00.000Z', [[socket, 60, {is_total: true}]], [])());
  const day = first();
  book(day, withoutRecorded(db, day.start, asked(day)!));
  // The 40 m that the earlier day names are part of these 60. Writing them off as well would give
  // 100.
  expect(used()).toEqual([60, 0]);
  // The cable alone makes no repeat: here it comes with a breaker instead of the sockets, and
  // nothing is asked.
  expect(asked(dictate('2026-03-10T17:00:00.000Z', [[breaker, 1]], named)())).toBeNull();
});

test.each([
  [10.5, []],
  [3.5, ['7']],
  [9, ['1,5']],
])('of rooms told at noon, %d m in all from the evening are taken out at once', (all, left) => {
  const {db, socket, dictate, asked, book} = openToldDays();
  const rooms: Told = [[socket, 3.5, {room: 'Кухня'}], [socket, 7, {room: 'Ванная'}]]; // prettier-ignore
  const noon = dictate('2026-03-10T10:00:00.000Z', rooms, []);
  // The evening gives one figure without a room, while noon is split into the kitchen with 3.5 m
  // and the bathroom with 7.
  book(dictate('2026-03-10T17:00:00.000Z', [[socket, all]], [])());
  const day = noon();
  const rest = withoutRecorded(db, day.start, asked(day)!);
  // The evening's figure is spent on the rooms in turn: 10.5 covers both; 3.5 covers the kitchen
  // and leaves 7; 9 covers the kitchen and 5.5 of the bathroom, which leaves 1.5.
  expect(included(rest.items).map(({qty}) => qty)).toEqual(left);
  expect(asked(day, rest)).toBeNull();
});

test.each([
  ['Кабинет 207', 17, true],
  ['Кабинет 207', 12, false],
  [undefined, 17, false],
])('a guess of 20 m at noon, in «%s» %d m in the evening: asked about %s', (room, qty, isAsked) => {
  const {socket, dictate, asked, book} = openToldDays();
  const noon = dictate('2026-03-10T10:00:00.000Z', [[socket, 20]], [], {room});
  const evening = dictate('2026-03-10T17:00:00.000Z', [[socket, qty]], [], {room});
  book(noon());
  // 17 m instead of 20 in one named room reads as the same work measured anew, but 12 m are too
  // far off, and without a room nothing ties the two together. `?? false` makes no question count
  // as not less.
  expect(asked(evening())?.isLess ?? false).toBe(isAsked);
});

test('of a guess that is booked after the measured day, neither work nor material is left', () => {
  const {db, socket, cable, dictate, asked, book} = openToldDays();
  const room = 'Кухня';
  const noon = dictate('2026-03-10T10:00:00.000Z', [[socket, 20]], [[cable, 125]], {room});
  book(dictate('2026-03-10T17:00:00.000Z', [[socket, 17]], [[cable, 100]], {room})());
  const day = noon();
  // The guess exceeds the measured day by 3 m of sockets and 25 m of cable. These must not be left
  // over as new work when the guess is opened last.
  expect(hasUnbooked(withoutRecorded(db, day.start, asked(day)!))).toBe(false);
});

test('a noon that is booked after its evening is known there, though the evening had more of the same', () => {
  const {db, socket, dictate, asked, book} = openToldDays();
  const noon = dictate('2026-03-10T10:00:00.000Z', [[socket, 2]], []);
  // The evening repeats the 2 m of noon and adds 3 m as further. Noon's 2 m equal the first
  // portion, so they are known, whatever the sum of 5 m says.
  const evening: Told = [[socket, 2], [socket, 3, {is_further: true}]]; // prettier-ignore
  book(dictate('2026-03-10T16:00:00.000Z', evening, [])());
  const day = noon();
  expect(hasUnbooked(withoutRecorded(db, day.start, asked(day)!))).toBe(false);
});

test.each<[string, evening: Told[0][1][], left: string[]]>([
  ['as one', [25], []],
  ['as one that is rounded', [24], []],
  ['as two, too', [18, 7], []],
  ['without the second', [18], ['7']],
  ['without the first', [7], ['18']],
])('two portions of noon that are booked after their evening are known there: told %s', (_, evening, left) => {
  const {db, socket, breaker, dictate, asked, book} = openToldDays();
  // Every portion after the first is marked as further, so that equal works within one telling add
  // up instead of replacing each other.
  const portions = (qtys: readonly number[]): Told =>
    qtys.map((qty, at) => [socket, qty, {is_further: at > 0}]);
  const room = 'Спальня';
  const noon = dictate('2026-03-10T10:00:00.000Z', [...portions([18, 7]), [breaker, 1]], [], {room});
  book(dictate('2026-03-10T17:00:00.000Z', portions(evening), [], {room})());
  const day = noon();
  const recorded = asked(day);
  // If nothing is asked, the whole draft counts as what is left, so a missed repeat fails on the
  // quantities below and not on a null.
  const rest = recorded ? withoutRecorded(db, day.start, recorded) : day.start;
  // 25 or 24 m cover 18 + 7 and leave nothing. 18 leaves the second portion and 7 leaves the
  // first, so either can be matched alone. The breaker stays, since the evening does not name it.
  expect(included(rest.items).map(({qty}) => qty)).toEqual([...left, '1']);
  expect(asked(day, rest)).toBeNull();
}); // prettier-ignore

test('an evening that tells the first portion of noon again is known there, though noon had more of it', () => {
  const {db, socket, cable, dictate, asked, book} = openToldDays();
  const noon: Told = [[socket, 18], [socket, 7, {is_further: true}]]; // prettier-ignore
  book(dictate('2026-03-10T10:00:00.000Z', noon, [])());
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 18]], [[cable, 4]])();
  const rest = withoutRecorded(db, day.start, asked(day)!);
  // A repeated line is not deleted but switched off through `include`, so it stays in the list.
  // The 4 m of cable remain on, as noon has no material.
  expect([...rest.items, ...rest.writeoffs].map(({include}) => include)).toEqual([false, true]);
});

test('two portions of a day may be booked in any order; the whole day told later has both', () => {
  const {deps, socket, dictate, asked, book} = openToldDays();
  const noon = dictate('2026-03-10T10:00:00.000Z', [[socket, 14]], []);
  const evening = dictate('2026-03-10T15:00:00.000Z', [[socket, 12]], []);
  const whole = dictate('2026-03-10T16:00:00.000Z', [[socket, 26]], []);
  deps.at('2026-03-10T19:00:00.000Z');
  // The 12 m of the evening are booked before the 14 m of noon, and neither may be taken for the
  // other. `open` is called again for `book`, which therefore gets a draft of its own.
  for (const open of [evening, noon]) {
    expect(asked(open())).toBeNull();
    book(open());
  }
  // The whole day of 26 m is the sum of both portions. The text names the record of 12 m.
  expect(asked(whole())?.text).toContain('записано 12\u00a0м, здесь 26');
});

test('what was done on top of it, as he says, is no repeat', () => {
  const {db, socket, dictate, asked, book} = openToldDays();
  book(dictate('2026-03-10T10:00:00.000Z', [[socket, 5]], [])());
  const evening = dictate('2026-03-10T16:00:00.000Z', [[socket, 7]], [])();
  expect(asked(evening)).not.toBeNull();
  const told: Told = [[socket, 5, {is_further: true}]];
  const further = dictate('2026-03-10T16:00:00.000Z', told, [])();
  // 5 m equal the record exactly and would look like a repeat; the `is_further` mark is what keeps
  // the question away, while the unmarked 7 m above raise it.
  expect(asked(further)).toBeNull();
  book(further);
  // The mark has to outlast booking, too: two records of 5 m on one day are not listed as repeated
  // work.
  expect(repeatedWork(db)).toEqual([]);
});

test('a portion that was told as more of it holds no earlier one, and stands in its room', () => {
  const {db, deps, socket, dictate, asked, book} = openToldDays();
  const noon = dictate('2026-03-10T10:00:00.000Z', [[socket, 6]], [], {room: 'Ванная'});
  const further = dictate('2026-03-10T15:00:00.000Z', [[socket, 7, {is_further: true}]], []);
  deps.at('2026-03-10T19:00:00.000Z');
  const first = noon();
  const evening = further();
  // The further portion is opened while noon is still unbooked, and the noon telling is found as
  // the one to be booked ahead of it.
  expect(toldFirst(db, evening, evening.start)?.id).toBe(first.job.id);
  const dear = evening.start.items.map(line => ({...line, price: '400'}));
  book(evening, {...evening.start, items: dear});
  // Noon is opened again by its id, after the evening was booked. The 7 m on record are more than
  // its 6 m, but as a further portion they cannot contain them.
  expect(asked(openDictation(db, first.job.id)!)).toBeNull();
  const last = dictate('2026-03-10T16:00:00.000Z', [[socket, 2, {is_further: true}]], [])();
  // More of the same work takes the 400 that was last booked for it, while `listed` keeps the 300
  // of the price list.
  expect(last.start.items).toMatchObject([{price: '400', listed: '300'}]);
});

test('as much again is as much as the last time in that room', () => {
  const {db, deps, socket, cable, dictate, book} = openToldDays();
  const norm = {work_type_id: workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!};
  upsertNorm(db, {...norm, material_id: cable, qty_per_unit: 2}, deps);
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 6]], [], {room: 'Кухня'})());
  book(dictate('2026-03-09T15:00:00.000Z', [[socket, 4]], [], {room: 'Зал'})());
  const told: Told = [[socket, 0, {is_further: true}]];
  const filled = (transcript: string) => {
    const {start} = dictate('2026-03-10T15:00:00.000Z', told, [], {room: 'кухня', transcript})();
    return [...start.items, ...start.writeoffs].map(({qty}) => qty);
  };
  // The quantity is told as 0 and filled from the kitchen's last record, 6 m, not from the later 4
  // m in the hall. The room is found despite its small first letter, and the cable follows by the
  // norm: 6 × 2 = 12.
  expect(filled('на кухне ещё столько же')).toEqual(['6', '12']);
  // Without the words for the same amount the quantity stays 0, and no cable is added for it.
  expect(filled('на кухне ещё розетки, сколько - завтра посчитаю')).toEqual(['0']);
  // `filled` reads `told` each time it is called, so the line put in front here counts from now
  // on. The 18 m just named go before any earlier record, and the cable is (18 + 18) × 2 = 72.
  told.unshift([socket, 18]);
  expect(filled('восемнадцать розеток, и там же ещё столько же')).toEqual(['18', '18', '72']);
});

test('as much again that is heard twice is asked about, and has its figure at once', () => {
  const {db, house, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 20]], [])());
  const further: Told[0] = [socket, 0, {is_further: true}];
  const doubts = (told: Told) => {
    const said = {transcript: 'и ещё столько же'};
    const {start} = dictate('2026-03-10T15:00:00.000Z', told, [], said)();
    return [start.items.map(({qty}) => qty).join(), lineDoubts(db, house, start).length];
  };
  // Each of the two lines takes its 20 m from the day before, and the second raises one doubt, as
  // it may be the same words heard twice.
  expect(doubts([further, further])).toEqual(['20,20', 1]);
  // The quantities are the same, but here the first line names its own 20 m and the other refers
  // to it, so there is nothing to doubt.
  expect(doubts([[socket, 20], further])).toEqual(['20,20', 0]);
});

test('a work that was new on the first day is known on the next, told in the same breath', () => {
  const {db, deps, house, cable, dictate, book} = openToldDays();
  const work = {work_name: 'Молдинги', unit: 'м'};
  const told: Told = [
    ['', 10, {...work, work_match: null, work_date: '2026-03-09'}],
    ['', 0, {...work, work_match: null, work_date: '2026-03-10', is_further: true}],
  ];
  const said = {transcript: 'вчера десять метров молдингов, сегодня ещё столько же'};
  // The draft is opened before the work is on the price list. The work and its norm are added
  // afterwards, so the first day's line has to be tied to them by hand through `chosenWork`.
  const first = dictate('2026-03-10T17:00:00.000Z', told, [], said)();
  const price = {name: 'Молдинги', unit: 'м', price: 300_00} as const;
  const id = addObjectWork(db, house, price, deps);
  const norm = {work_type_id: workTypes(db, [{object_work_id: id, qty: 1}]).get(id)!};
  upsertNorm(db, {...norm, material_id: cable, qty_per_unit: 2}, deps);
  const items = changedWork(
    first.start.items,
    0,
    chosenWork(first.start.items[0]!, {id, ...price}),
  );
  book(first, {...first.start, items});
  // The second date of the telling is a job of its own. It is opened only after the first day is
  // booked, since its match, quantity and price all come from that booking.
  const [next] = listJobs(db, ['done']);
  const {start} = openDictation(db, next!.id)!;
  expect(start.items).toMatchObject([{work_match: id, qty: '10', price: '300'}]);
  // 10 m at 2 m of cable each make 20, although the norm did not exist when the words were told.
  expect(start.writeoffs).toMatchObject([{material_id: cable, qty: '20'}]);
});

test('the room that was told stays with the work, and more of it in another one is no repeat', () => {
  const {db, socket, dictate, asked, book} = openToldDays();
  // Gives back the question but books the draft unchanged, so a repeat is written as well and
  // shows up in the final list of records.
  const tell = (room: string, qty: number) => {
    const day = dictate('2026-03-10T17:00:00.000Z', [[socket, qty]], [], {room})();
    const question = asked(day);
    book(day);
    return question;
  };
  expect([tell('кухня', 7), tell('спальня', 12)]).toEqual([null, null]);
  expect(tell('Кухня', 9)?.text).toContain('Кухня');
  book(dictate('2026-03-12T17:00:00.000Z', [[socket, 5]], [])());
  const corrected: Told = [[socket, 10, {is_correction: true, was_qty: null}]];
  const correction = dictate('2026-03-12T18:00:00.000Z', corrected, [], {room: 'спальня'})();
  // The latest record of this work is that of 12 March without a room. The room named in the
  // correction leads past it to the older record in the bedroom.
  expect(toldBefore(db, correction, correction.start.items[0]!).clear?.room).toBe('Спальня');
  expect(listOutputs(db).map(({note}) => note)).toEqual([null, 'Кухня', 'Спальня', 'Кухня']);
});

test.each<
  [string, noon: [room: string, qty: number, more?: object][], evening: [string, number], boolean]
>([
  ['another room of its size', [['гардеробная', 5]], ['прихожая', 5], false],
  ['one more of equal rooms', [['зал', 5], ['коридор', 5]], ['спальня', 5], false], // prettier-ignore
  ['a room of its own beside', [['зал', 5], ['коридор', 5]], ['зал', 5], true], // prettier-ignore
  ['a room done on top of another', [['коридор', 5, {is_further: true}]], ['спальня', 5], false],
])(
  'of a day that is told again, %s is asked about: %j, %j, %s',
  (_, noon, [room, qty], isAsked) => {
    const {socket, dictate, asked, book} = openToldDays();
    const works = noon.map(([room, qty, more]): Told[0] => [socket, qty, {room, ...more}]);
    const first = dictate('2026-03-10T10:00:00.000Z', works, [])();
    expect(asked(first)).toBeNull();
    book(first);
    const evening = dictate('2026-03-10T17:00:00.000Z', [[socket, qty]], [], {room})();
    const recorded = asked(evening);
    // A question has to name exactly one record, even where two equal rooms are booked. `?? 1`
    // lets the rows without a question pass this second check.
    expect([recorded !== null, recorded?.records.length ?? 1]).toEqual([isAsked, 1]);
    // The same size on the next day, in a room not told before, is new work in each of the rows.
    const next = dictate('2026-03-11T17:00:00.000Z', [[socket, qty]], [], {room: 'веранда'})();
    expect(asked(next)).toBeNull();
  },
);

test.each([
  ['named last', [['коридор'], ['комната']]],
  ['named first', [['комната'], ['коридор']]],
  ['switched off by himself', [['коридор'], ['комната', false]]],
] as const)('of two equal rooms only that of noon is a repeat: %s', (_, rooms) => {
  const {db, socket, dictate, asked, book} = openToldDays();
  book(dictate('2026-03-10T10:00:00.000Z', [[socket, 16]], [], {room: 'комната'})());
  const works = rooms.map(([room]): Told[0] => [socket, 16, {room}]);
  const evening = dictate('2026-03-10T17:00:00.000Z', works, [])();
  // The second value of a room says whether the line is on. In the last row he has switched off
  // «комната» himself, and the equal «коридор» must not be left out in its stead.
  const items = evening.start.items.map((line, i) => ({...line, include: rooms[i]![1] ?? true}));
  let draft: typeof evening.start = {...evening.start, items};
  for (let again = asked(evening, draft); again; again = asked(evening, draft)) {
    draft = withoutRecorded(db, draft, again);
  }
  book(evening, draft);
  // The newest record comes first. «Комната» appears once, from noon, and the evening has added
  // the corridor alone.
  expect(listOutputs(db).map(({note}) => note)).toEqual(['Коридор', 'Комната']);
});

test('of cans told for the whole day those of noon are left out, though the norm asks for as many', () => {
  const {db, deps, socket, material, buy, dictate, asked, book} = openToldDays();
  const paint = material({name: 'Краска 10 л', unit: 'л'});
  buy(paint, 100, 300_00);
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  upsertNorm(db, {work_type_id, material_id: paint, qty_per_unit: 0.25}, deps);
  const cans = {unit: 'банка'};
  book(dictate('2026-03-10T10:00:00.000Z', [[socket, 35]], [[paint, 1, cans]])());
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 60]], [[paint, 1.5, cans]])();
  const rest = withoutRecorded(db, day.start, asked(day)!);
  // A can holds 10 l, so 1.5 cans are 15 l, less the 10 of noon: 5 l. The sockets are 60 − 35 = 25
  // m. The draft counts paint in litres although cans were told.
  expect([...rest.items, ...rest.writeoffs].map(({qty}) => qty)).toEqual(['25', '5']);
});

test('rooms that were told together are a record each, and a repeat is left out of its own', () => {
  const {db, deps, socket, breaker, cable, tape, dictate, asked, book} = openToldDays();
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 3}, deps);
  // The breaker has no room of its own and falls to «щитовая», the room of the whole telling. The
  // cable is told as one figure for both socket rooms, at 3 m per metre.
  const tell = (at: string, kitchen: number) => {
    const works: Told = [
      [socket, kitchen, {room: 'кухня'}],
      [socket, 4, {room: 'ванная'}],
      [breaker, 1],
    ];
    const used: Told = [[cable, 3 * (kitchen + 4)], [tape, 5]]; // prettier-ignore
    return dictate(at, works, used, {room: 'щитовая'})();
  };
  const rooms = () =>
    listOutputs(db).map(({id, note, total}) => {
      const used = getOutputDetails(db, id).writeoffs.map(({name, qty}) => `${name} ${qty}`);
      return [note, total, used.join()];
    });
  const noon = tell('2026-03-10T10:00:00.000Z', 6);
  expect(asked(noon)).toBeNull();
  book(noon);
  // The 30 m of cable are split by the norm: 4 × 3 = 12 for the bathroom and 6 × 3 = 18 for the
  // kitchen. The tape has no norm and goes undivided to the kitchen.
  const told = [
    ['Щитовая', 300_00, ''],
    ['Ванная', 1200_00, 'Кабель 12'],
    ['Кухня', 1800_00, 'Кабель 18,Лента 5'],
  ];
  expect(rooms()).toEqual(told);

  const evening = tell('2026-03-10T17:00:00.000Z', 8);
  let draft = evening.start;
  // Each room is a record of its own, so the questions come one by one, and each is put to the
  // draft that the answer before has left.
  for (const room of ['Кухня', 'Ванная', 'Щитовая']) {
    const recorded = asked(evening, draft)!;
    expect(recorded.note).toBe(room);
    draft = withoutRecorded(db, draft, recorded);
  }
  expect(asked(evening, draft)).toBeNull();
  book(evening, draft);
  // Only the kitchen has grown, from 6 to 8 m: 2 × 300 ₽ and 2 × 3 m of cable. The three records
  // of noon stay as they were, and no empty ones are added for the other rooms.
  expect(rooms()).toEqual([['Кухня', 600_00, 'Кабель 6'], ...told]);
});

// The last column has the quantities expected in the nineteenth and in the twentieth room. A room
// named with the material outweighs a likeness of names, and the first room is the last resort.
test.each<[string, string, [qty: number, room?: string][], string[]]>([
  ['the work that is called like it', 'Шпаклёвка финишная', [[20]], ['', '20']],
  ['the room named with it', 'Шпаклёвка финишная', [[20, 'девятнадцатый']], ['20', '']],
  [
    'each room its own',
    'Скотч',
    [
      [2, 'девятнадцатый'],
      [3, 'двадцатый'],
    ],
    ['2', '3'],
  ],
  ['the first room where nothing tells', 'Скотч', [[2]], ['2', '']],
])('material without a norm goes to %s', (_, name, told, right) => {
  const {db, object, workType, priced, material, buy, dictate, book} = openToldDays();
  const school = object('Школа');
  const [paint, putty] = ['Покраска стен', 'Шпаклёвка стен'].map(work =>
    priced(school, 300_00, workType(work)),
  ) as [string, string];
  // `card` is here the id of the new material, not the stock reader that other tests take from the
  // books under this name.
  const card = material({name});
  buy(card, 100, 25_00);
  const works: Told = [[paint, 20, {room: 'девятнадцатый'}], [putty, 20, {room: 'двадцатый'}]]; // prettier-ignore
  const used = told.map(([qty, room]): Told[0] => [card, qty, {room}]);
  book(dictate('2026-03-10T10:00:00.000Z', works, used, {}, school)());
  const records = listOutputs(db).map(({id, note}) => {
    const qtys = getOutputDetails(db, id).writeoffs.map(({qty}) => qty);
    return [note, qtys.join()];
  });
  const [first, second] = right;
  // Compared as maps, because what matters is which room has which material and not the order in
  // which the records were written.
  expect(new Map(records as [string, string][])).toEqual(
    new Map([['Девятнадцатый', first], ['Двадцатый', second]]), // prettier-ignore
  );
});

test('a room that each line names is that of the whole', () => {
  const {socket, breaker, dictate} = openToldDays();
  const works = [socket, breaker].map((id): Told[0] => [id, 2, {room: 'кухня'}]);
  const {start} = dictate('2026-03-10T10:00:00.000Z', works, [])();
  // A room shared by all lines is lifted to the note of the draft and taken off the lines, so it
  // is kept in one place.
  expect([start.note, ...start.items.map(({room}) => room)]).toEqual(['Кухня', undefined, undefined]); // prettier-ignore
});

test.each([
  ['to more', [50], ['20']],
  ['to twice as much', [60], ['30']],
  ['to more, told by rooms', [20, 30], ['20']],
  ['by a metre', [31], ['1']],
])('of a day that has grown since noon %s, the growth is left', (_, evening, left) => {
  const {db, socket, breaker, cable, tape, dictate, asked, book} = openToldDays();
  const noon = dictate(
    '2026-03-10T09:00:00.000Z',
    [[socket, 12], [breaker, 30]],
    [[cable, 40], [tape, 5]],
  )(); // prettier-ignore
  book(noon);
  const day = dictate(
    '2026-03-10T17:00:00.000Z',
    [[socket, 12], ...evening.map((qty): Told[0] => [breaker, qty])],
    [[cable, 65], [tape, 5]],
  )(); // prettier-ignore
  const draft = withoutRecorded(db, day.start, asked(day)!);
  // The breakers had 30 m at noon, so 50 leave 20, 60 leave 30 and 31 leave 1. Told as 20 and 30
  // by rooms, they are added up first and leave 20 as well.
  expect(included(draft.items).map(({qty}) => qty)).toEqual(left);
  expect(included(draft.writeoffs).map(({qty}) => qty)).toEqual(['25']);
  // The 25 m of cable are the growth from 40 to 65. They belong to the work that is left, so they
  // must not be reported as out of step with it.
  expect(staleWriteoffs(db, listMaterials(db), draft)).toEqual([]);
  expect(asked(day, draft)).toBeNull();
});

test.each([
  ['told in sheets and counted anew', 'лист', 3, []],
  ['misheard', 'м', 9, []],
  ['misheard, and he has typed it', 'м', null, [expect.stringMatching(/по норме нужно 9,45/)]],
])(
  'the material that was told for a volume stays, and is asked about if the volume was %s',
  (_, unit, used, asked) => {
    const {db, deps, house, workType, priced, dictate, cable: board} = openToldDays();
    const lining = workType('Обшивка ГКЛ');
    upsertNorm(db, {work_type_id: lining, material_id: board, qty_per_unit: 1.05}, deps);
    const works: Told = [[priced(house, 300_00, lining), 3, {unit}]];
    const told: Told = used ? [[board, used]] : [];
    const {start} = dictate('2026-03-10T17:00:00.000Z', works, told)();
    const [{key}] = start.writeoffs as [VoiceWriteoffLine];
    // With `used` null no material was told, so the line of the draft comes from the norm and he
    // types 3 into it. That makes the figure his own and keeps it from following the volume.
    const writeoffs = used ? start.writeoffs : withWriteoff(db, start.writeoffs, key, {qty: '3'});
    const entered = {...start, writeoffs};
    const draft = withWorks(db, entered, changedLine(start.items, 0, {qty: '9'}));
    const texts = staleWriteoffs(db, listMaterials(db), draft).map(({text}) => text);
    // `asked` is in this test the list of expected texts, not the helper. At 9 units the norm
    // needs 9 × 1.05 = 9.45, and of the three cases only the typed 3 m are questioned.
    expect(texts).toEqual(asked);
  },
);

test('material that the second telling adds is written off, and asked about at the third', () => {
  const {db, socket, cable, tape, card, dictate, asked, book} = openToldDays();
  book(dictate('2026-03-10T09:00:00.000Z', [[socket, 12]], [])());
  const retold = (at: string) => {
    const day = dictate(at, [[socket, 12]], [[tape, 5], [cable, 40]])(); // prettier-ignore
    const draft = withoutRecorded(db, day.start, asked(day)!);
    expect([hasUnbooked(draft), asked(day, draft)]).toEqual([true, null]);
    // The whole telling counts as told again; the draft without the repeat no longer does, though
    // it comes from the same dictation.
    const isAgain = [day.start, draft].map(one => isToldAgain(db, day, one, one.date));
    expect(isAgain).toEqual([true, false]);
    const materials = listMaterials(db);
    expect(staleWriteoffs(db, materials, draft)).toEqual([]);
    const {issues} = previewWriteoffs(db, day.object.id, materials, draft, draft.date);
    // Booking is handed back as a function so that the issues are worked out beforehand. Once it
    // has run, the same material would already be on record.
    return {issues, write: () => book(day, draft)};
  };
  const evening = retold('2026-03-10T17:00:00.000Z');
  expect(evening.issues).toEqual([]);
  evening.write();
  expect([cable, tape].map(id => card(id)[0])).toEqual([60, 95]);
  // The third telling again leaves the sockets out and keeps the material, as the first record has
  // none. That the evening has already written it off is caught by the preview of write-offs.
  const [again] = retold('2026-03-10T18:00:00.000Z').issues;
  expect(again!.text).toContain('уже списано вручную');
});

test.each([false, true])(
  'what was to be bought and is told again in the evening is wanted once; opened at noon: %s',
  wasOpened => {
    const {db, deps, cable, dictate} = openToldDays();
    const wish = {name: 'Кабель', material_match: cable, qty: 250, unit: 'м', due_date: null};
    const tell = (hour: number) => dictate(`2026-03-10T${hour}:00:00.000Z`, [], [], {buys: [wish]});
    const noon = tell(10)();
    expect(included(noon.start.buys)).toHaveLength(1);
    // Storing keeps the draft as it was at noon, with the purchase still on. Opening it later must
    // drop the purchase all the same, and not just when a draft is built for the first time.
    if (wasOpened) storeDraft(db, noon.job.id, noon.start, deps);
    const evening = tell(17)();
    postDictation(db, evening, evening.start, evening.start.date, deps);
    // Opened again on each call, since `noon.start` is from before the evening was posted and
    // would still show the purchase.
    const again = () => included(openDictation(db, noon.job.id)!.start.buys);
    expect(again()).toEqual([]);
  },
);

/** Seven and eight sockets are booked at 300 ₽, and then all that there are get one sum, which he takes. */
function toldForAll(qty: number, amount: number) {
  const books = openToldDays();
  const {db, socket, dictate, asked, book} = books;
  book(dictate('2026-03-01T17:00:00.000Z', [[socket, 7]], [])());
  book(dictate('2026-03-03T17:00:00.000Z', [[socket, 8]], [])());
  // The quantity is a total and the amount covers all of it, including the 15 m that are already
  // booked for 4500 ₽.
  const told: Told = [[socket, qty, {is_total: true, amount}]];
  const day = dictate('2026-03-09T17:00:00.000Z', told, [])();
  // The price is set on the lines before the question is asked, so `asked` and `withoutRecorded`
  // have to get `said`; `day.start` is still without it.
  const items = day.start.items.map(line => ({...line, ...pricedAs(line, line.listed!, true)}));
  const said = {...day.start, items};
  return {...books, day, left: withoutRecorded(db, said, asked(day, said)!)};
}

test.each([
  ['more than its price', 10_000_00, 10_000_00],
  ['less than its price', 5000_00, 5000_00],
  ['less than what is booked', 4000_00, 4500_00],
])('a sum for all of a work that comes to %s is what all of it costs', (_, amount, total) => {
  const {db, day, left, book} = toldForAll(20, amount);
  const [line] = left.items;
  // 20 m less the 15 booked leave 5. Their price is what remains of the sum and no new price for
  // the work, so the price list must not take it over.
  expect(line).toMatchObject({qty: '5', updatePrice: false});
  expect(unheededPrices(left)).toEqual([]);
  // Only a record can give back what is booked beyond it.
  expect(openCorrections(db, left.items)).toHaveLength(amount < total ? 1 : 0);
  book(day, left);
  // For 10 000 ₽ the 5 m carry 5500, or 1100 ₽ each; for 5000 ₽ they carry 500. With 4000 ₽ they
  // cost nothing, and the total stays at the 4500 ₽ booked until a record is corrected.
  expect(sumKopecks(listOutputs(db).map(one => one.total))).toBe(total);
  // Another volume leaves the sum.
  expect(changedWork(left.items, line!.key, {qty: '10'})[0]!.price).toBe(
    kopecksToInput((total - 4500_00) / 10),
  );
});

test('a sum for all of a work that is booked already is put right in its last record', () => {
  const {db, day, left} = toldForAll(15, 6000_00);
  expect(hasUnbooked(left)).toBe(false);
  const [line] = openCorrections(db, left.items);
  const {clear, booked} = toldBefore(db, day, line!);
  // The first record keeps its 7 × 300 = 2100 ₽, and the last one takes the rest: 3900 ₽ over 8 m
  // make 487.50 ₽ each. `booked` is the sum before the correction.
  expect([clear!.day, clear!.is, booked]).toEqual([
    '2026-03-03',
    {qty: 8, price: (6000_00 - 2100_00) / 8},
    4500_00,
  ]);
  // A sum equal to what is booked changes no record, so no correction is opened.
  expect(openCorrections(db, toldForAll(15, 4500_00).left.items)).toEqual([]);
});

test('a sum that he tells afterwards for all of a work in a room leaves out the other rooms', () => {
  const {db, socket, dictate, book} = openToldDays();
  const rooms: [string, number, string][] = [
    ['2026-03-01', 7, 'Кухня'],
    ['2026-03-03', 8, 'Кухня'],
    ['2026-03-04', 5, 'Зал'],
  ];
  for (const [day, qty, room] of rooms) {
    book(dictate(`${day}T17:00:00.000Z`, [[socket, qty]], [], {room})());
  }
  // A quantity of 0 in a correction means that only the sum was told; the volumes stay as they are
  // booked.
  const told: Told = [[socket, 0, {is_correction: true, amount: 6100_00}]];
  const day = dictate('2026-03-09T17:00:00.000Z', told, [], {room: 'Кухня'})();
  const {clear, known} = toldBefore(db, day, day.start.items[0]!);
  // The sum covers the two kitchen records alone: 6100 − 7 × 300 = 4000 ₽ over 8 m make 500 ₽.
  // Were the hall counted, its 1500 ₽ would lower this price.
  expect(clear!.is).toEqual({qty: 8, price: 500_00});
  // Each record is offered with the price it would need if it alone were corrected: for the 7 m
  // this is 6100 − 8 × 300 = 3700 ₽ over 7 m, rounded to whole kopecks. The hall is outside the
  // sum and keeps its 300 ₽.
  expect(known.map(({is}) => is.price)).toEqual(
    [500_00, (6100_00 - 2400_00) / 7, 300_00].map(Math.round),
  );
});
