/*
 * Checks how a told correction finds the record that it speaks of, with which figures that record
 * opens, and when the correction counts as done. The usual path is to book some days, dictate a
 * correction, take `known` and `clear` from `toldBefore`, note the chosen record in the line's
 * `corrects`, save the record and ask `openCorrections` or `closeDone`. All of it goes through one
 * database per test, and a draft that was stored is read again with `openDictation`. The later
 * tests vary what was said, such as room, day, object, old figure or price, to show which record
 * it leads to.
 */
import {expect, test} from 'vitest';
import {rehearse} from '#/db/immediately';
import {draftContent} from '#/entry/drafts/draft-texts';
import {whatWaits} from '#/entry/object/what-waits';
import {openOutput} from '#/entry/output/open-output';
import {outputInput} from '#/entry/output/output-state';
import {openWriteoff} from '#/entry/writeoff/open-writeoff';
import {getJob} from '#/ledger/jobs/jobs';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {setObjectStatus} from '#/ledger/objects/objects';
import {
  asSaved,
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {createOutput, listOutputs} from '#/ledger/output/outputs';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {changedLine} from '#/ui/kit/line-key';
import {deleteWithUndo, flushPendingDelete, undoPendingDelete} from '#/ui/undo/pending-delete';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {fixedDeps} from '../../../tests/support';
import {postDictation} from './booking';
import {closeDone, closePutOff} from './close-done';
import type {ToldBefore} from './corrections';
import {
  correctedBesides,
  finishedTarget,
  formToCorrect,
  mayBeObjectPrice,
  movedAlong,
  movedTogether,
  openCorrections,
  toldBefore,
} from './corrections';
import {openDictation, storeDraft} from './dictation';
import type {ToldLine} from './told-so-far';
import {beyondRecorded, namesNoFigure} from './told-so-far';
import type {VoiceConfirmDraft, VoiceLine} from './draft';
import {isDoneElsewhere, mainButton} from './draft';
import {moveDictation, placeOfMoney} from './other-object';
import {meantAgain} from './told-earlier';

// The stock of 96 is what the 4 of the first day left. Had the corrected 5 been written off as
// well, less would lie there. Booking the day keeps the correction in a remaining draft, which is
// why the dictation can be opened again after it.
test('a correction of material waits for its record, and writes nothing off', () => {
  const {db, deps, socket, cable, card, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [[cable, 4]])());
  const told: Told = [[cable, 5, {is_correction: true}]];
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 3]], told)();
  book(day);
  expect(card(cable)[0]).toBe(96);
  const rest = openDictation(db, day.job.id)!;
  const [line] = openCorrections(db, rest.start.writeoffs);
  const {id: record} = toldBefore(db, rest, line!).clear!;
  expect(record).toBe(listOutputs(db)[1]!.id);
  const gone = [{...line!, corrects: {record}}];
  // Having gone to the record closes nothing yet. Only the save below, which gives the cable its
  // 5, empties the list.
  expect(openCorrections(db, gone)).toHaveLength(1);
  deps.at('2026-03-10T18:00:00.000Z');
  const items = [{object_work_id: socket, qty: 3, price: 300_00}];
  const mended = {object_id: day.object.id, work_date: '2026-03-10', items};
  updateOutput(db, record, {...mended, writeoffs: [{material_id: cable, qty: 5}]}, deps);
  expect(openCorrections(db, gone)).toEqual([]);
});

// The draft of noon is not booked when it is corrected from 22 to 20, so there is no record to
// lead to. The correction has to wait for that very draft.
test('a correction is done once the draft that it speaks of is booked with its figure', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  const noon = dictate('2026-03-10T12:00:00.000Z', [[socket, 22]], [])();
  const corrected: Told = [[socket, 20, {is_correction: true, was_qty: 22}]];
  const evening = dictate('2026-03-10T17:00:00.000Z', corrected, [])();
  const isOpen = () => openCorrections(db, openDictation(db, evening.job.id)!.start.items).length;
  deps.at('2026-03-10T18:00:00.000Z');
  // A third telling brings a record with 20, the right figure, but it is not the one that was
  // corrected, so the correction stays open until noon itself is booked with 20.
  book(dictate('2026-03-10T17:30:00.000Z', [[socket, 20]], [])());
  expect(isOpen()).toBe(1);
  deps.at('2026-03-10T18:10:00.000Z');
  const [line] = noon.start.items;
  book(noon, {...noon.start, items: [{...line!, qty: '20'}]});
  expect(isOpen()).toBe(0);
  expect(closeDone(db, evening.job.id, deps)).toBe(true);
});

// The record gets the right 8 in place of 5, but it stays on its old object or in its old room. A
// correction that names both a figure and a place needs both to be true of the record before the
// telling can be closed.
test.each([
  ['object', {}, {site: 'в гараже'}],
  ['room', {was_room: 'Кухня', room: 'Зал'}, {}],
])(
  'a draft that is booked with the right figure in the wrong %s stays to be corrected',
  (_, line, told) => {
    const {db, deps, socket, dictate, book} = openToldDays();
    const noon = dictate('2026-03-10T12:00:00.000Z', [[socket, 5]], [], {room: 'Кухня'})();
    const corrected: Told = [[socket, 8, {is_correction: true, was_qty: 5, ...line}]];
    const {job, start} = dictate('2026-03-10T17:00:00.000Z', corrected, [], told)();
    deps.at('2026-03-11T08:00:00.000Z');
    book(noon);
    const record = listOutputs(db)[0]!.id;
    // What the telling itself has put into `corrects` is kept beside the record's id, since
    // replacing the whole object would lose it.
    const corrects = {...start.items[0]!.corrects, record};
    storeDraft(db, job.id, {...start, items: changedLine(start.items, 0, {corrects})}, deps);
    const {output} = getOutputForEdit(db, record)!;
    const items = [{object_work_id: socket, qty: 8}];
    updateOutput(db, record, {...output, items, writeoffs: []}, deps);
    expect(closeDone(db, job.id, deps)).toBe(false);
  },
);

// A quantity of 0 may mean that none was said or that none was done. With only a wrong room it is
// unsaid, so the line names no figure. With an old quantity of 5 the 0 is meant, and a spoken
// price is a figure of its own, as is a quantity of 8.
test.each([
  ['«не в кухне, а в зале»', 0, {was_room: 'Кухня', room: 'Зал'}, true],
  ['«вчера было не 5, а ни одной»', 0, {was_qty: 5}, false],
  ['«не по 300, а по 350»', 0, {spoken_price: 350_00}, false],
  ['«вчера было 8»', 8, {}, false],
])('%s is a figure to be put right unless it names but the place', (_, qty, line, isPlace) => {
  const {socket, dictate} = openToldDays();
  const corrected: Told = [[socket, qty, {is_correction: true, ...line}]];
  const {start} = dictate('2026-03-10T17:00:00.000Z', corrected, [])();
  expect(namesNoFigure(start.items[0]!)).toBe(isPlace);
});

// The record holds sockets and breakers. If its room or object was wrong, the breakers probably
// stood in the wrong place too, so they are named to the user. A wrong figure, or a work that was
// not done, says nothing of the other works, and the list is empty.
test.each([
  ['its room was wrong', {was_room: 'Кухня', room: 'Зал'}, {}, ['Автомат']],
  ['its object was wrong', {}, {site: 'в гараже'}, ['Автомат']],
  ['its figure was wrong', {was_qty: 5, qty: 8}, {}, []],
  ['the work itself was wrong', {}, {}, []],
])('the other works of its record are named where but %s', (_, line, place, along) => {
  const {db, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5], [breaker, 2]], [], {room: 'Кухня'})()); // prettier-ignore
  const corrected: Told = [[socket, 0, {is_correction: true, ...line}]];
  const day = dictate('2026-03-10T17:00:00.000Z', corrected, [], place)();
  const [told] = day.start.items;
  expect(movedAlong(db, day, told!, toldBefore(db, day, told!).clear)).toEqual(along);
});

// Five sockets are told to belong to the garage, while two breakers of the same record stay at
// home. Taking the sockets out is half of the correction: it stays open until they stand on the
// garage, whether they are typed there or booked from the dictation that was moved.
test.each([
  ['by hand', true],
  ['from what he told', false],
])('work that was taken out of a wrong object’s record is entered on its own %s', (_, isByHand) => {
  const {db, deps, garage, socket, breaker, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5], [breaker, 2]], [], {room: 'Кухня'})()); // prettier-ignore
  const wrong: Told = [[socket, 0, {is_correction: true}]];
  const {job, start} = dictate('2026-03-10T17:00:00.000Z', wrong, [], {site: 'в гараже'})();
  const record = listOutputs(db)[0]!.id;
  storeDraft(
    db,
    job.id,
    {...start, items: changedLine(start.items, 0, {corrects: {record}})},
    deps,
  );
  deps.at('2026-03-10T18:00:00.000Z');
  const {output, ...saved} = getOutputForEdit(db, record)!;
  const items = saved.items.filter(one => one.object_work_id === breaker);
  updateOutput(db, record, {...output, items, writeoffs: []}, deps);
  expect(closeDone(db, job.id, deps)).toBe(false);
  if (isByHand) {
    const there = {object_id: garage, work_date: '2026-03-09', note: 'Кухня', writeoffs: []};
    createOutput(db, {...there, items: [{object_work_id: garageSocket, qty: 5}]}, deps);
    expect(closeDone(db, job.id, deps)).toBe(true);
  } else {
    const left = openDictation(db, job.id)!;
    moveDictation(db, left, left.start, garage, deps);
    book(openDictation(db, job.id)!);
  }
  // Both ways end in the same record: five at the garage's own price of 350, which makes 1750,
  // with the day and room of the old record and not the day on which the correction was told.
  expect(listOutputs(db, garage)).toMatchObject([
    {total: 5 * 350_00, work_date: '2026-03-09', note: 'Кухня'},
  ]);
});

// Here each work of the record was told as wrong, so none is left to be named as moving along.
// `movedTogether` gives the lines that share the record, and all of them are marked with its id,
// so that one move of the record can close them together.
test('works that were all told on the wrong object go to the right one with their record', () => {
  const {db, deps, garage, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5], [breaker, 2]], [])()); // prettier-ignore
  const wrong: Told = [socket, breaker].map(work => [work, 0, {is_correction: true}]);
  const day = dictate('2026-03-10T17:00:00.000Z', wrong, [], {site: 'в гараже'})();
  const [line] = day.start.items;
  const told = toldBefore(db, day, line!).clear!;
  expect(movedAlong(db, day, line!, told)).toEqual([]);
  const items = movedTogether(db, day, line!, told).reduce(
    (lines, {key}) => changedLine(lines, key, {corrects: {record: told.id}}),
    day.start.items,
  );
  storeDraft(db, day.job.id, {...day.start, items}, deps);
  // The lines point to the record by now, but it still stands on the wrong object.
  expect(closeDone(db, day.job.id, deps)).toBe(false);
  deps.at('2026-03-10T18:00:00.000Z');
  const saved = getOutputForEdit(db, told.id)!;
  // The move is planned before the save, because the garage has entries of its own for the works,
  // as `socket` and `garageSocket` show elsewhere. The plan is handed to `updateOutput` together
  // with the new object.
  const moves = planOutputMove(db, saved.items, garage);
  updateOutput(db, told.id, {...asSaved(saved), object_id: garage}, deps, moves);
  expect(closeDone(db, day.job.id, deps)).toBe(true);
});

// The named site is where the work belongs, not where its record is to be sought. The search must
// give the 3 at home and not the 5 that the garage has had since February. Saving the garage's
// record unchanged, even with the line pointing to it, leaves the correction open.
test('«не дома, а в гараже» means no older work of the garage, and isn’t done by saving that', () => {
  const {db, deps, garage, socket, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-02-20T10:00:00.000Z', [[garageSocket, 5]], [], {}, garage)());
  book(dictate('2026-03-10T10:00:00.000Z', [[socket, 3]], [])());
  const wrong: Told = [[socket, 0, {is_correction: true}]];
  const day = dictate('2026-03-10T17:00:00.000Z', wrong, [], {site: 'в гараже'})();
  const {job, start} = day;
  expect(toldBefore(db, day, start.items[0]!).clear).toMatchObject({object: 'Дом', qty: 3});
  const record = listOutputs(db, garage)[0]!.id;
  storeDraft(
    db,
    job.id,
    {...start, items: changedLine(start.items, 0, {corrects: {record}})},
    deps,
  );
  updateOutput(db, record, asSaved(getOutputForEdit(db, record)!), deps);
  expect(closeDone(db, job.id, deps)).toBe(false);
});

// The words «не в гараже» point to the garage's record, though the dictation was made at home,
// where the same work was recorded a day later. Both are known, the garage first, and the garage's
// is the clear one.
test('«не в гараже, а у Галины», told at home, means what stands on the garage', () => {
  const {db, deps, object, garage, socket, garageSocket, dictate, book} = openToldDays();
  const hers = object('Чехова 10', {customer_name: 'Галина'});
  book(dictate('2026-03-09T17:00:00.000Z', [[garageSocket, 1]], [], {}, garage)());
  book(dictate('2026-03-10T17:00:00.000Z', [[socket, 1]], [])());
  const wrong: Told = [[socket, 0, {is_correction: true}]];
  const told = {
    transcript: 'Розетка была не в гараже, а у Галины на Чехова',
    site: 'у Галины на Чехова',
  };
  const day = dictate('2026-03-11T17:00:00.000Z', wrong, [], told)();
  const {known, clear} = toldBefore(db, day, day.start.items[0]!);
  expect([clear, ...known].map(one => one?.object)).toEqual(['Гараж', 'Гараж', 'Дом']);
  // Nothing is returned while the object that should take the work is still active. Once it has
  // the status 'done', its id comes back.
  const target = () => finishedTarget(db, day, day.start.items[0]!, clear)?.id;
  expect(target()).toBeUndefined();
  setObjectStatus(db, hers, 'done', deps);
  expect(target()).toBe(hers);
});

// Three customers have the same kind of work, and the newest record belongs to Пётр, so taking the
// latest would be wrong. The record at Ольга's is meant whether the correction is dictated there
// or at Игорь's, and `site` is the place where the work should go. A price that was told along
// replaces the recorded 900 by 600.
test.each<[string, told: 'there' | 'at his place', line: {spoken_price?: number}]>([
  ['', 'at his place', {}],
  [', и по шестьсот', 'at his place', {spoken_price: 600_00}],
  [', и по шестьсот', 'there', {spoken_price: 600_00}],
])('«не у Оли, а у Игоря%s», told %s, means what stands at Ольга’s', (also, toldAt, line) => {
  const {db, object, priced, workType, dictate, book} = openToldDays();
  const type = workType('Люстра');
  const [hers, his, other] = ['Ольга', 'Игорь', 'Пётр'].map(customer_name => {
    const site = object('', {customer_name});
    return {site, work: priced(site, 900_00, type)};
  }) as [{site: string; work: string}, {site: string; work: string}, {site: string; work: string}];
  // The earlier telling has both forms of her name. The correction uses only the short one, while
  // the object's customer is called Ольга.
  const site = 'у Оли (Ольги)';
  book(dictate('2026-03-08T17:00:00.000Z', [[hers.work, 1]], [], {site}, hers.site)());
  book(dictate('2026-03-09T17:00:00.000Z', [[other.work, 1]], [], {}, other.site)());
  const chosen = toldAt === 'there' ? hers : his;
  const wrong: Told = [[chosen.work, 0, {is_correction: true, ...line}]];
  const told = {transcript: `Люстра была не у Оли, а у Игоря${also}`, site: 'у Игоря'};
  const day = dictate('2026-03-10T17:00:00.000Z', wrong, [], told, chosen.site)();
  const {clear, site: right} = toldBefore(db, day, day.start.items[0]!);
  const price = line.spoken_price ?? 900_00;
  expect([clear, right.id]).toMatchObject([{object_id: hers.site, is: {price}}, his.site]);
});

// The kitchen's 22 should be 20, and the draft of the hall happens to have 20 as well. Booking
// that draft just as it was told must not pass for the correction, since the kitchen's record
// still says 22.
test('a draft that is booked as it was told puts no other record right', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 22]], [], {room: 'кухня'})());
  const noon = dictate('2026-03-10T12:00:00.000Z', [[socket, 20]], [], {room: 'зал'})();
  const corrected: Told = [[socket, 20, {is_correction: true, was_qty: 22}]];
  const {job} = dictate('2026-03-10T17:00:00.000Z', corrected, [], {room: 'кухня'})();
  deps.at('2026-03-10T18:00:00.000Z');
  book(noon);
  expect(closeDone(db, job.id, deps)).toBe(false);
});

// With no work there is no record that could hold the photo, so `postDictation` gives it back to
// be deleted. The files of the job are not returned, because the job still waits for the cable's
// correction, and the draft that remains has an empty list of photos. The tape, which is no
// correction, is written off at once and leaves 98.
test('photos without work go, though a correction that was told with them waits', () => {
  const {db, cable, tape, card, dictate, book} = openToldDays();
  const told: Told = [[cable, 5, {is_correction: true}], [tape, 2]]; // prettier-ignore
  const day = dictate('2026-03-10T17:00:00.000Z', [], told)();
  expect(book(day, {...day.start, photos: ['file:///1.jpg']})).toEqual(['file:///1.jpg']);
  expect([card(tape)[0], openDictation(db, day.job.id)?.start.photos]).toEqual([98, []]);
});

// Booking the day makes its one record and leaves a draft that holds only the payment. No work is
// left to do there, so `isDoneElsewhere` is true, yet `closeDone` refuses as long as the money is
// not entered. The same words must then show among the drafts and in what waits on the object.
test('a payment that is to be entered later waits for that alone once its day is booked', () => {
  const {db, deps, house, socket, dictate, book} = openToldDays();
  const paid = [{words: 'аванс дали тридцать', sum: 30_000_00}];
  const day = dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [], {paid})();
  book(day, {...day.start, paidLater: ['аванс дали тридцать']});
  const rest = openDictation(db, day.job.id)!;
  expect(listOutputs(db)).toHaveLength(1);
  expect([isDoneElsewhere(rest.start), closeDone(db, day.job.id, deps)]).toEqual([true, false]);
  const left = 'Осталось внести: «аванс дали тридцать»';
  expect(outputDraftPool(db).map(draftContent)).toEqual([left]);
  expect(whatWaits(db, house, '2026-03-10').map(({text}) => text)).toContain(`${left}.`);
  const again = dictate('2026-03-10T17:00:00.000Z', [], [], {transcript: 'Всё как вчера'})();
  // For «Всё как вчера» the booked day is repeated from its record. The draft that remains for the
  // payment is not counted as a day that still waits to be booked.
  expect(meantAgain(db, again)).toMatchObject({records: [{work_date: '2026-03-09'}], waiting: []});

  deps.at('2026-03-10T18:00:00.000Z');
  const payment = {object_id: house, op_date: '2026-03-09', amount: 30_000_00} as const;
  const pay = (values: object) =>
    createCashOp(db, {...payment, kind: 'in', category: 'customer_payment', ...values}, deps);
  // The closing is tried inside `rehearse`, since the same draft is needed again for the steps
  // below.
  const isLeft = () =>
    rehearse(db, tx => {
      closePutOff(tx, deps);
      return outputDraftPool(tx).some(entry => entry.left);
    });
  expect(isLeft()).toBe(true);
  // The same sum seven days after the named day is taken for another payment, so the draft stays.
  // Entered with the date of 9 March, it closes the draft.
  const next = pay({op_date: '2026-03-16'});
  expect(isLeft()).toBe(true);
  deleteCashOp(db, next, deps);
  const byHand = pay({});
  expect(isLeft()).toBe(false);
  deleteCashOp(db, byHand, deps);
  storeDraft(db, day.job.id, {...rest.start, wentToEnter: {'paid 0': deps.now()}}, deps);
  deps.at('2026-03-10T20:00:00.000Z');
  pay({note: paid[0]!.words});
  expect(closeDone(db, day.job.id, deps)).toBe(true);
});

// A remark keeps a telling from being closed, with one exception in `closeDone`: if a payment was
// put off and the telling had work that is no correction, the remark was read when that work was
// booked. With five sockets the draft therefore goes once the money is entered. Without them
// nobody is known to have read the remark, and the draft stays.
test.each([true, false])(
  'a payment that was put off is done once it is entered, and what was remarked stays with the work: %s',
  isWorkTold => {
    const {db, deps, house, socket, dictate, book} = openToldDays();
    const words = 'две тысячи дала';
    const told = {paid: [{words, sum: 2_000_00}], warnings: ['Заказчику обещана скидка 5 %']};
    const works: Told = isWorkTold ? [[socket, 5]] : [];
    const day = dictate('2026-03-09T17:00:00.000Z', works, [], told)();
    book(day, {...day.start, paidLater: [words]});
    const payment = {kind: 'in', category: 'customer_payment', amount: 2_000_00} as const;
    createCashOp(db, {...payment, object_id: house, op_date: '2026-03-09'}, deps);
    closePutOff(db, deps);
    expect(outputDraftPool(db)).toHaveLength(isWorkTold ? 0 : 1);
  },
);

// The telling names the garage, but the day was booked on the house. A payment of 30 000 that is
// entered on the house has to close it; sought on the garage, it would never be found.
test('a payment that was told with work is that of the object on which he has booked it', () => {
  const {db, deps, house, socket, dictate, book} = openToldDays();
  const paid = [{words: 'аванс дали тридцать', sum: 30_000_00}];
  const day = dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [], {site: 'в гараже', paid})();
  book(day, {...day.start, paidLater: ['аванс дали тридцать']});
  deps.at('2026-03-10T18:00:00.000Z');
  const payment = {kind: 'in', category: 'customer_payment', amount: 30_000_00} as const;
  createCashOp(db, {...payment, object_id: house, op_date: '2026-03-09'}, deps);
  expect(closeDone(db, day.job.id, deps)).toBe(true);
});

// The flag `isPlaced` says that the object was settled by the user. `restOf` carries it into the
// draft that remains, so the payment still goes to the house after booking, and the spoken «в
// гараже» does not move it.
test('a payment that is entered later goes where he has left the day, though he named another object', () => {
  const {db, house, cable, dictate, book} = openToldDays();
  const paid = [{words: 'аванс дали тридцать', sum: 30_000_00}];
  const day = dictate('2026-03-09T17:00:00.000Z', [], [[cable, 5]], {site: 'в гараже', paid})();
  book(day, {...day.start, isPlaced: true, paidLater: [paid[0]!.words]});
  const rest = openDictation(db, day.job.id)!;
  expect(placeOfMoney(db, rest, rest.start, 'paid', paid[0]!)).toEqual({objectId: house});
});

// The old figure of 22 leads past the newer record with 20 sockets to that of 8 March. New work of
// the same telling is booked at once, while the correction stays behind in the draft.
test('a correction told with new work leads to its record, and waits until that is mended', () => {
  const {db, deps, socket, breaker, dictate, asked, book} = openToldDays();
  book(dictate('2026-03-08T17:00:00.000Z', [[socket, 22]], [])());
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 20], [breaker, 60]], [])()); // prettier-ignore
  const day = dictate(
    '2026-03-10T17:00:00.000Z',
    [[breaker, 70], [socket, 32, {is_correction: true, was_qty: 22}]],
    [],
  )(); // prettier-ignore
  expect(asked(day)).toBeNull();
  book(day);
  // The newest day comes first: 70 × 300 = 21 000, then (20 + 60) × 300 = 24 000, then 22 × 300 =
  // 6600. The last sum shows that the corrected 32 was not booked, neither as new work nor over
  // the old figure.
  expect(listOutputs(db).map(({total}) => total)).toEqual([21000_00, 24000_00, 6600_00]);

  const rest = openDictation(db, day.job.id)!;
  const [waiting] = openCorrections(db, rest.start.items);
  const told = toldBefore(db, rest, waiting!).clear!;
  expect(told).toMatchObject({day: '2026-03-08', qty: 22});
  const record = told.id;
  // The form opens with the right figure already filled in, so the user only has to save it.
  const {start} = openOutput(db, {editId: record, lineId: socket, qty: '32'}, '2026-03-10')!;
  expect(start.entry.qty).toEqual({[socket]: '32'});
  deps.at('2026-03-10T18:00:00.000Z');
  updateOutput(db, record, outputInput(start, [{object_work_id: socket, qty: 32, price: 300_00}], [], null), deps); // prettier-ignore
  const begun = {...rest.start, items: [{...waiting!, corrects: {was: 22, record}}]};
  expect([openCorrections(db, begun.items), isDoneElsewhere(begun)]).toEqual([[], true]);
  // No day is given here. That raises no error, because nothing is left to be booked, and the
  // confirmation only takes the job away.
  postDictation(db, rest, begun, null, deps);
  expect(getJob(db, rest.job.id)?.deleted_at).not.toBeNull();
});

// A telling may be closed silently only if it holds nothing but corrections that are done. New
// work, new material, a payment or a remark would be lost with it, so each of these keeps the job
// alive even when the correction itself is settled.
test.each<
  [string, more: {works?: Told; used?: Told; told?: object}, isCorrected: boolean, isOver: boolean]
>([
  ['all stands corrected', {}, true, true],
  ['nothing is corrected yet', {}, false, false],
  ['new work was told, too', {works: [['new', 3]]}, true, false],
  ['material was told, too', {used: [['new', 3]]}, true, false],
  ['a payment was told, too', {told: {paid: [{words: 'дал аванс', sum: 5000_00}]}}, true, false],
  ['something is left to him', {told: {warnings: ['Внесите вчерашние работы сами']}}, true, false],
])('a telling that is left without a word is over if %s', (_, more, isCorrected, isOver) => {
  const {db, deps, socket, breaker, tape, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 30]], [])());
  const {works = [], used = [], told} = more;
  const day = dictate(
    '2026-03-10T17:00:00.000Z',
    [
      [socket, 36, {is_correction: true, was_qty: 30}],
      ...works.map(([, qty]): Told[0] => [breaker, qty]),
    ],
    used.map(([, qty]) => [tape, qty]),
    told,
  )();
  const {id} = day.job;
  // The flag `isRecorded` settles the line by the user's word, without a record being saved.
  if (isCorrected) {
    const items = changedLine(day.start.items, 0, {isRecorded: true});
    storeDraft(db, id, {...day.start, items}, deps);
  }
  closeDone(db, id, deps);
  expect(getJob(db, id)!.deleted_at !== null).toBe(isOver);
  // «Готово» may be pressed all the same, on the way back to the app.
  if (isOver) expect(book(openDictation(db, id)!)).toEqual([]);
});

// The line has no id of a work, since the garage where it is dictated has no breakers of its own.
// The spoken name and the old figure of 6 are enough to find the record of the house, which opens
// with 8.
test('what is corrected may be a work that only another object has', () => {
  const {db, garage, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[breaker, 6]], [])());
  const told: Told = [['', 8, {is_correction: true, was_qty: 6, work_name: 'автомат'}]];
  const day = dictate('2026-03-10T17:00:00.000Z', told, [], {}, garage)();
  const [line] = openCorrections(db, day.start.items);
  expect(toldBefore(db, day, line!).clear).toMatchObject({object: 'Дом', is: {qty: 8}});
});

// No work and no old figure are given, and both records have 5, so only the room can decide. The
// corridor's breakers are left out, and the sockets of the bathroom are meant.
test('«в ванной было шесть» leads to what was done in that room', () => {
  const {db, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [], {room: 'ванная'})());
  book(dictate('2026-03-09T17:10:00.000Z', [[breaker, 5]], [], {room: 'коридор'})());
  const told: Told = [['', 6, {is_correction: true, room: 'ванная'}]];
  const day = dictate('2026-03-10T08:00:00.000Z', told, [])();
  const {known, clear} = toldBefore(db, day, day.start.items[0]!);
  expect(clear).toMatchObject({card: socket, room: 'Ванная'});
  // The clear one is the very object that stands first in `known`, not a copy of it, so the two
  // can be compared by identity.
  expect(clear).toBe(known[0]);
});

// Neither having gone to the form nor any cash entry is enough. The fuel is money that went out,
// and the 7000 belongs to the garage's customer. Only the advance of 5000 on the object of the
// telling, with the told words as its note, closes it.
test('a payment that was told alone is done once it is entered from there', () => {
  const {db, deps, garage, dictate} = openToldDays();
  const paid = [{words: 'дали аванс', sum: 5000_00}];
  const {job, object, start} = dictate('2026-03-10T17:00:00.000Z', [], [], {paid})();
  const advance = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  storeDraft(db, job.id, {...start, wentToEnter: {'paid 0': deps.now()}}, deps);
  expect(closeDone(db, job.id, deps)).toBe(false);
  deps.at('2026-03-10T18:00:00.000Z');
  const fuel = {kind: 'out', category: 'fuel', op_date: '2026-03-10', amount: 2000_00} as const;
  createCashOp(db, fuel, deps);
  // Another customer's.
  createCashOp(db, {...advance, object_id: garage, amount: 7000_00}, deps);
  expect(closeDone(db, job.id, deps)).toBe(false);
  createCashOp(db, {...advance, object_id: object.id, amount: 5000_00, note: 'дали аванс'}, deps);
  expect(closeDone(db, job.id, deps)).toBe(true);
});

// No record can show that a promise was kept or that glue was moved, so `closeDone` must refuse by
// itself. Pressing «Готово» books an empty draft, and that confirmation is what deletes the job.
test.each([
  'Заказчику обещана скидка 5 %',
  'С объекта увезено: клей, 2 мешка. Остатки переместите на карточке объекта.',
])('«%s», told alone, is done when the user says so', warning => {
  const {db, deps, dictate, book} = openToldDays();
  const day = dictate('2026-03-10T17:00:00.000Z', [], [], {warnings: [warning]})();
  expect(mainButton(day.start, true)).toEqual({title: 'Готово', disabled: false});
  expect(closeDone(db, day.job.id, deps)).toBe(false);
  book(day);
  expect(getJob(db, day.job.id)!.deleted_at).not.toBeNull();
});

// The corridor is the room of the new telling and must not draw the correction there, although it
// has a record of its own. An old figure of 12 is one portion of the hall. An old figure of 26 is
// its whole day, 14 + 12, so the change from 26 to 15 takes 11 from the last portion and leaves 12
// − 11 = 1.
test('the old figure says which record is corrected, whatever room the new work is in', () => {
  const {db, socket, dictate, book} = openToldDays();
  const room = (name: string) => ({room: name});
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 14]], [], room('зал'))());
  book(dictate('2026-03-09T15:00:00.000Z', [[socket, 12]], [], room('зал'))());
  const correcting = (was_qty: number) =>
    dictate(
      '2026-03-10T12:00:00.000Z',
      [[socket, 15, {is_correction: true, was_qty}]],
      [],
      room('коридор'),
    )();
  book(dictate('2026-03-10T15:00:00.000Z', [[socket, 8]], [], room('коридор'))());
  const found = (was: number) => {
    const day = correcting(was);
    return toldBefore(db, day, day.start.items[0]!).known[0];
  };
  const hall = {day: '2026-03-09', room: 'Зал'};
  const portion = {...hall, qty: 12, is: {qty: 1}};
  expect([12, 26].map(found)).toMatchObject([{...hall, qty: 12}, portion]);
  // That another record has the right figure says nothing of the portions.
  book(dictate('2026-03-05T10:00:00.000Z', [[socket, 15]], [])());
  expect(found(26)).toMatchObject(portion);
});

// Room, day or object choose between 20 in room 204 and 24 in room 210, and only the price changes
// to 330. A quantity of 1 beside a price means the price of one, so 24 stays, whereas 26 is a new
// volume. Without anything that names a record none is chosen, but both stay in `known`.
test.each<[string, object, object, string[] | null]>([
  ['its room', {}, {room: '210'}, ['210 24 × 300 → 24 × 330']],
  ['its room and volume', {qty: 24}, {room: '210'}, ['210 24 × 300 → 24 × 330']],
  ['its room and another volume', {qty: 26}, {room: '210'}, ['210 24 × 300 → 26 × 330']],
  ['its room, as that of one', {qty: 1}, {room: '210'}, ['210 24 × 300 → 24 × 330']],
  ['its day', {}, {work_date: '2026-03-08'}, ['204 20 × 300 → 20 × 330']],
  ['its object', {}, {site: 'Дом', room: '210'}, ['210 24 × 300 → 24 × 330']],
  // «Плитка не по 300, а по 330» may be the price of the whole object.
  ['no record', {}, {}, null],
])('a told price is that of the record it names by %s', (_, line, told, likely) => {
  const {db, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-08T10:00:00.000Z', [[socket, 20]], [], {room: '204'})());
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 24]], [], {room: '210'})());
  const wrong = {is_correction: true, spoken_price: 330_00, ...line};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 0, wrong]], [], told)();
  const {known, clear} = toldBefore(db, day, day.start.items[0]!);
  const inWords = ({room, qty, price, is}: ToldBefore) =>
    `${room} ${qty} × ${price! / 100} → ${is.qty} × ${is.price! / 100}`;
  expect(clear ? [inWords(clear)] : null).toEqual(likely);
  expect(known).toHaveLength(2);
});

// A spoken price of 0 may also stand for a price that nobody said. It counts as free only together
// with the words of the telling, and only if the line corrects nothing else. With a quantity of 3
// in place of 2, or with a wrong room, the «бесплатно» belongs to other work and the price stays
// unset.
test.each<[string, object, string | undefined]>([
  ['«вчера было бесплатно»', {spoken_price: 0}, '0'],
  ['«вчера было бесплатно», counted as one', {spoken_price: 0, qty: 1}, '0'],
  ['«вчера было бесплатно» without a price', {}, undefined],
  [
    '«бесплатно» of other work, and a wrong figure',
    {spoken_price: 0, qty: 3, was_qty: 2},
    undefined,
  ],
  ['«бесплатно» of other work, and a wrong room', {spoken_price: 0, was_room: 'Кухня'}, undefined],
])('%s makes recorded work free only where it was so', (_, line, price) => {
  const {db, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 2]], [])());
  const wrong = {is_correction: true, ...line};
  const told = {transcript: 'вчера было бесплатно', work_date: '2026-03-09'};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 0, wrong]], [], told)();
  const [item] = day.start.items;
  const {clear} = toldBefore(db, day, item!);
  const form = formToCorrect(clear!);
  // An undefined price leaves the form with the recorded 300, while the string '0' sets it to 0.
  // The two must not be confused by a test for an empty value.
  expect(form.price).toBe(price);
  // The next such work there still has its price.
  expect(mayBeObjectPrice(db, day, item!)).toBe(false);
  const {prices} = openOutput(db, form, '2026-03-10')!.start;
  expect(prices[socket]).toBe(price === '0' ? 0 : 300_00);
});

// A price of 400 is told for sockets in the garage, where none are recorded. There is nothing to
// correct then, and it may be the price of the object. Once the house is named, its record with 20
// sockets is found, and the price is no longer offered for the object.
test.each([
  ['the chosen one', undefined, true],
  ['the chosen one, by its name', 'в гараже', true],
  ['another one, where it was done', 'Дом', false],
])(
  'a told price is that of the object where no such work is recorded: %s',
  (_, site, isOfObject) => {
    const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
    book(dictate('2026-03-09T10:00:00.000Z', [[socket, 20]], [])());
    const told: Told = [[garageSocket, 0, {spoken_price: 400_00}]];
    const day = dictate('2026-03-10T10:00:00.000Z', told, [], {site}, garage)();
    const [line] = day.start.items;
    const {known} = toldBefore(db, day, line!);
    expect(known.map(({object}) => object)).toEqual(isOfObject ? [] : ['Дом']);
    expect(mayBeObjectPrice(db, day, line!)).toBe(isOfObject);
  },
);

// Three records of one day serve all rows: 9 in the garage, 14 in the hall and 12 in the kitchen.
// Where one can be chosen, it alone is compared; otherwise all of `known` is, in its order. The
// sum 14 + 12 = 26 is to be 28, so either room may take the 2 that are missing, which makes 14 or
// 16, and the garage keeps its 9.
test.each([
  ['a room that was wrong', {was_room: 'кухня', room: 'ванная', qty: 0}, ['Дом Кухня 12 → 12']],
  ['the right room alone', {room: 'ванная', was_qty: 12, qty: 12}, ['Дом Кухня 12 → 12']],
  ['a figure with its room', {was_room: 'кухня', room: 'ванная', qty: 11}, ['Дом Кухня 12 → 11']],
  [
    'the sum of a day over its rooms',
    {was_qty: 26, qty: 28},
    ['Дом Кухня 12 → 14', 'Дом Зал 14 → 16', 'Гараж  9 → 9'],
  ],
  ['a figure of another object', {was_qty: 9, qty: 8}, ['Гараж  9 → 8']],
  ['a work that wasn’t done there', {room: 'кухня', qty: 0}, ['Дом Кухня 12 → 12']],
  ['an object that he names', {qty: 8, site: 'в гараже'}, ['Гараж  9 → 8']],
])('%s leads to what was told', (_, {site, ...corrected}: {qty: number; site?: string}, likely) => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  const tell = (work: string, qty: number, told = {}, object?: string) =>
    book(dictate('2026-03-09T10:00:00.000Z', [[work, qty]], [], told, object)());
  tell(garageSocket, 9, {}, garage);
  tell(socket, 14, {room: 'зал'});
  tell(socket, 12, {room: 'кухня'});
  // New work in the hallway comes first in the same telling. It must not disturb the search, and
  // the correction is therefore the line with index 1.
  const works: Told = [[socket, 5, {room: 'холл'}], [socket, 0, {is_correction: true, ...corrected}]]; // prettier-ignore
  const day = dictate('2026-03-10T17:00:00.000Z', works, [], {site})();
  const {known, clear} = toldBefore(db, day, day.start.items[1]!);
  const inWords = ({object, room, qty, is}: ToldBefore) =>
    `${object} ${room ?? ''} ${qty} → ${is.qty}`;
  expect((clear ? [clear] : known).map(inWords)).toEqual(likely);
});

// The garage has the old figure of 22, but the room and the day speak for the house, where 10 are
// recorded. A misremembered number must not lead into the books of another customer. Without the
// day, too, the garage is not chosen.
test('a figure that he remembers wrongly chooses no record of another customer', () => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-02T10:00:00.000Z', [[garageSocket, 22]], [], {room: 'коридор'}, garage)());
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 10]], [], {room: 'балкон'})());
  const told: Told = [[socket, 9, {is_correction: true, was_qty: 22}]];
  const of = (more: object) => {
    const day = dictate('2026-03-10T17:00:00.000Z', told, [], {room: 'балкон', ...more})();
    const {known, clear} = toldBefore(db, day, day.start.items[0]!);
    return [clear?.object, known[0]!.object];
  };
  expect(of({work_date: '2026-03-09'})).toEqual(['Дом', 'Дом']);
  expect(of({})[0]).not.toBe('Гараж');
});

// The old figure of 4 fits both records. The house has the object of the telling but a day in
// February, and the garage has the named day but is another object. Neither outweighs the other,
// so both are shown and the user picks.
test('of two records with the old figure none is chosen where one has the day and the other the object', () => {
  const {db, socket, garageSocket, garage, cable, dictate, book} = openToldDays();
  book(dictate('2026-02-20T10:00:00.000Z', [[socket, 5]], [[cable, 4]])());
  book(dictate('2026-03-09T10:00:00.000Z', [[garageSocket, 5]], [[cable, 4]], {}, garage)());
  const told: Told = [[cable, 6, {is_correction: true, was_qty: 4}]];
  const day = dictate('2026-03-10T08:00:00.000Z', [], told, {work_date: '2026-03-09'})();
  const {known, clear} = toldBefore(db, day, day.start.writeoffs[0]!);
  expect([known.length, clear]).toEqual([2, undefined]);
});

// The old figure was told as 12, though 20 is recorded. The new figure is taken as it is: 2, and
// not 20 less the told difference of 10. The correction then closes by that figure only, so saving
// 20 again leaves it open and saving 2 ends it.
test('with its day the only record takes the figure, whatever he thinks that it had', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 20]], [])());
  const told: Told = [[socket, 2, {is_correction: true, was_qty: 12}]];
  const {job, ...day} = dictate('2026-03-13T17:00:00.000Z', told, [], {work_date: '2026-03-09'})();
  const {id: record, is} = toldBefore(db, {job, ...day}, day.start.items[0]!).clear!;
  expect(is.qty).toBe(2);
  const items = changedLine(day.start.items, 0, {corrects: {was: 12, record}});
  storeDraft(db, job.id, {...day.start, items}, deps);
  const save = (qty: number) => {
    const {output} = getOutputForEdit(db, listOutputs(db)[0]!.id)!;
    const works = [{object_work_id: socket, qty}];
    updateOutput(db, output.id, {...output, items: works, writeoffs: []}, deps);
    return closeDone(db, job.id, deps);
  };
  expect([save(20), save(2)]).toEqual([false, true]);
});

// The told 12 is what the record has already, so the figure alone can't show whether anything was
// put right. Where the room or the day was wrong, the save has to change it. Where the old figure
// of 14 was only misremembered, saving the record without any change is enough.
test.each([
  ['the room was wrong', {was_room: 'кухня', room: 'ванная'}, {note: 'Ванная'}],
  ['the day was wrong', {was_date: '2026-03-09'}, {work_date: '2026-03-08'}],
  ['it had the right figure already', {was_qty: 14}, {}],
])(
  'a correction that names the figure of its record is done once that is saved: %s',
  (_, wrong, right) => {
    const {db, deps, socket, dictate, book} = openToldDays();
    book(dictate('2026-03-09T10:00:00.000Z', [[socket, 12]], [], {room: 'кухня'})());
    const told: Told = [[socket, 12, {is_correction: true, ...wrong}]];
    const {job, start} = dictate('2026-03-10T17:00:00.000Z', told, [])();
    const record = listOutputs(db)[0]!.id;
    const items = changedLine(start.items, 0, {corrects: {...start.items[0]!.corrects, record}});
    storeDraft(db, job.id, {...start, items}, deps);
    const saved = asSaved(getOutputForEdit(db, record)!);
    updateOutput(db, record, {...saved, ...right}, deps);
    expect(closeDone(db, job.id, deps)).toBe(true);
  },
);

// The lines with 6 and 2 belong to the same work in the same record, so the record's id does not
// tell them apart. An old figure of 6 picks its line and reports the other 2 as `beside`. Without
// an old figure both lines are offered and none is chosen.
test('a record that has a work twice is corrected in the line that he means', () => {
  const {db, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 6], [socket, 2]], [])()); // prettier-ignore
  const found = (was_qty: number | null) => {
    const told: Told = [[socket, 5, {is_correction: true, was_qty}]];
    const day = dictate('2026-03-10T17:00:00.000Z', told, [])();
    return toldBefore(db, day, day.start.items[0]!);
  };
  expect(found(6).clear).toMatchObject({qty: 6, beside: 2, is: {qty: 5}});
  expect([found(null).clear, found(null).known]).toMatchObject([undefined, [{}, {}]]);
});

// The telling names the house, but its room and day fit only the record on the garage. That one is
// meant, and since no figure was said it opens with its own 24. The house's record of the day
// before, with 25 in the kitchen, fits neither.
test('what was booked on another object by mistake opens as it is', () => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  const tell = (at: string, work: string, qty: number, room: string, object?: string) =>
    book(dictate(at, [[work, qty]], [], {room}, object)());
  tell('2026-03-09T10:00:00.000Z', garageSocket, 24, 'коридор', garage);
  tell('2026-03-08T10:00:00.000Z', socket, 25, 'кухня');
  const told = {room: 'коридор', work_date: '2026-03-09', site: 'Дом'};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 0, {is_correction: true}]], [], told)();
  const {clear} = toldBefore(db, day, day.start.items[0]!);
  expect(clear).toMatchObject({object: 'Гараж', qty: 24, is: {qty: 24}});
});

// All three records have 6, so the figure alone would leave three candidates. The room picks the
// oldest of them, from a month before, over two newer ones.
test('what a customer has counted on the bill of the month before is found by its room and figure', () => {
  const {db, socket, dictate, book} = openToldDays();
  for (const [day, room] of [
    ['02-02', 'Первая'],
    ['02-27', 'Седьмая'],
    ['03-02', 'Девятая'],
  ]) {
    book(dictate(`2026-${day}T10:00:00.000Z`, [[socket, 6]], [], {room})());
  }
  const told: Told = [[socket, 8, {is_correction: true, was_qty: 6}]];
  const day = dictate('2026-03-04T10:00:00.000Z', told, [], {room: 'Первая'})();
  const {clear} = toldBefore(db, day, day.start.items[0]!);
  expect(clear).toMatchObject({day: '2026-02-02', room: 'Первая', is: {qty: 8}});
});

// The only record there is has another object, another day and no room. Being the only one does
// not make it the right one: it is listed in `known`, but the user has to choose it.
test('a record is chosen only where something that he names is true of it', () => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-08T10:00:00.000Z', [[garageSocket, 9]], [], {}, garage)());
  const told = {room: 'кухня', work_date: '2026-03-09'};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 0, {is_correction: true}]], [], told)();
  const {known, clear} = toldBefore(db, day, day.start.items[0]!);
  expect([known.length, clear]).toEqual([1, undefined]);
});

// Rooms such as «Туалет» are found on many objects. With an old figure of 10 only the room fits
// the garage's record of February, and nothing is chosen. With 12 the figure fits as well, and the
// two together are enough, although the day differs.
test('a record of another customer is chosen by more than a room of the same name', () => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-02-20T10:00:00.000Z', [[garageSocket, 12]], [], {room: 'Туалет'}, garage)());
  const found = (was_qty: number) => {
    const told: Told = [[socket, 14, {is_correction: true, was_qty}]];
    const more = {room: 'Туалет', work_date: '2026-03-09'};
    const day = dictate('2026-03-10T10:00:00.000Z', told, [], more)();
    return toldBefore(db, day, day.start.items[0]!).clear?.object;
  };
  expect([found(10), found(12)]).toEqual([undefined, 'Гараж']);
});

// The record has the old 12, but it lies in the corridor, while the telling speaks of the kitchen
// and the hall. It is still offered as the likely one, with `isNear` false to show that the place
// does not fit. Writing the new 14 into it does not close the correction, as that work is still
// not in the hall.
test('work of a third room that has the old figure is neither near nor put right by the new one', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-01T10:00:00.000Z', [[socket, 12]], [], {room: 'Коридор'})());
  const wrong = {is_correction: true, was_qty: 12, was_room: 'кухня', room: 'зал'};
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 14, wrong]], [])();
  const {start, job} = day;
  const {id: record, isNear} = toldBefore(db, day, start.items[0]!).clear!;
  expect(isNear).toBe(false);
  const corrects = {...start.items[0]!.corrects, record};
  storeDraft(db, job.id, {...start, items: changedLine(start.items, 0, {corrects})}, deps);
  const {output} = getOutputForEdit(db, record)!;
  const items = [{object_work_id: socket, qty: 14}];
  updateOutput(db, record, {...output, items, writeoffs: []}, deps);
  expect(closeDone(db, job.id, deps)).toBe(false);
});

// What is named must be true of the record, and what is not named is no objection. A right room on
// a wrong day fails just as a right day in a wrong room does. A false `isNear` leaves open that
// the corrected work stands in a telling that is not booked yet.
test.each([
  ['in that room on that day', {room: 'Кухня', work_date: '2026-03-09'}, true],
  ['in that room, whatever the day', {room: 'Кухня'}, true],
  ['on that day, whatever the room', {work_date: '2026-03-09'}, true],
  ['in that room on another day', {room: 'Кухня', work_date: '2026-03-08'}, false],
  ['on that day in another room', {room: 'Зал', work_date: '2026-03-09'}, false],
])('what he corrects may still wait, unless a record is there %s', (_, told, isNear) => {
  const {db, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5]], [], {room: 'Кухня'})());
  const wrong: Told = [[socket, 8, {is_correction: true, was_qty: 5}]];
  const day = dictate('2026-03-10T17:00:00.000Z', wrong, [], told)();
  expect(toldBefore(db, day, day.start.items[0]!).clear).toMatchObject({isNear});
});

// The twelfth room has 5 + 8 = 13, which is to be 12. One has to go from either of its days, so
// the newer opens with 7 and the older with 4. The 9 of the third room share a day with the 8 but
// have no part in the sum.
test('a room that took several days is corrected by its sum', () => {
  const {db, socket, dictate, book} = openToldDays();
  const tell = (day: number, qty: number, room: string) =>
    book(dictate(`2026-03-0${day}T10:00:00.000Z`, [[socket, qty]], [], {room})());
  tell(5, 5, 'Двенадцатая');
  tell(7, 8, 'Двенадцатая');
  tell(7, 9, 'Третья');
  const told: Told = [[socket, 12, {is_correction: true, was_qty: 13}]];
  const day = dictate('2026-03-10T10:00:00.000Z', told, [], {room: 'Двенадцатая'})();
  const {known} = toldBefore(db, day, day.start.items[0]!);
  expect(known.slice(0, 2)).toMatchObject([
    {qty: 8, is: {qty: 7}},
    {qty: 5, is: {qty: 4}},
  ]);
});

// The old total of 20 is 8 + 8 + 4 of one room; with the kitchen's 3 it would be 23. The new total
// of 21 is one more, which goes to the last day: 4 becomes 5. It is found even when the telling
// names neither room nor day.
test.each([
  ['its day', 20, {work_date: '2026-03-09'}],
  ['its figure alone', 20, {}],
  ['its room, too', 20, {room: 'Туалет'}],
])(
  'a total that is corrected changes the last of its days by the difference: told with %s',
  (_, was_qty, told) => {
    const {db, socket, dictate, book} = openToldDays();
    const tell = (day: number, qty: number, room: string) =>
      book(dictate(`2026-03-0${day}T10:00:00.000Z`, [[socket, qty]], [], {room})());
    tell(6, 3, 'Кухня');
    tell(7, 8, 'Туалет');
    tell(8, 8, 'Туалет');
    tell(9, 4, 'Туалет');
    const total: Told = [[socket, 21, {is_correction: true, is_total: true, was_qty}]];
    const day = dictate('2026-03-10T10:00:00.000Z', total, [], told)();
    const {clear} = toldBefore(db, day, day.start.items[0]!);
    expect(clear).toMatchObject({day: '2026-03-09', qty: 4, is: {qty: 5}});
  },
);

/**
 * The part of `toldBefore` that is expected where a day has to give something back. The day of
 * March follows a zero, so it must have one digit.
 */
const isLast = (day: number, qty: number) => ({clear: {day: `2026-03-0${day}`, is: {qty}}});

// The days have 18 + 15 = 33 and the total is 30, so the last day goes down to 12. With 2 on the
// last day the sum is 20 and the total 14: the 6 to be taken are more than that day has, so the
// day before goes from 18 to 12. A total that covers the records of its own room corrects nothing,
// nor does one of 30 against 30.2, which is only rounded.
test.each<[string, rooms: string[], last: number, total: number, right: object | null]>([
  ['of a room', ['Кухня', 'Кухня', 'Кухня'], 15, 30, isLast(9, 12)],
  ['of days without a room', ['', '', 'Кухня'], 15, 30, isLast(9, 12)],
  ['without its room', ['Кухня', 'Кухня'], 15, 30, isLast(9, 12)],
  ['with less than the last day takes away', [], 2, 14, isLast(8, 12)],
  ['of another room', ['Кухня', 'Зал', 'Кухня'], 15, 30, null],
  ['that is only rounded', [], 12.2, 30, null],
])(
  'a total below what its days have corrects them: %s',
  (_, [first, second, room], last, total, right) => {
    const {db, socket, cable, dictate, book} = openToldDays();
    const tell = (day: string, qty: number, room?: string, more = {}) =>
      dictate(`2026-03-${day}T17:00:00.000Z`, [[socket, qty, more]], [[cable, qty, more]], {
        room,
      })();
    book(tell('08', 18, first));
    book(tell('09', last, second));
    const told = tell('10', total, room, {is_total: true});
    // The same figures are told for the work and for the material, and both have to behave alike.
    // A line that is switched off is a correction and leads to a record; one that is switched on
    // is new.
    for (const line of [...told.start.items, ...told.start.writeoffs]) {
      expect(line.include).toBe(right === null);
      if (right) expect(toldBefore(db, told, line)).toMatchObject(right);
    }
  },
);

// Eight of the cable are recorded, so its total of 10 is switched off and leads to that record.
// The tape has no record, so its total of 1 is all new and stays on. Whether the work is told
// along must make no difference.
test.each([
  ['with the work', [30]],
  ['alone', []],
])('the total of a material is none on top of its days, told %s', (_, work) => {
  const {db, socket, cable, tape, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 33]], [[cable, 8]])());
  const total = {is_total: true};
  const used: Told = [[cable, 10, total], [tape, 1, total]]; // prettier-ignore
  const works = work.map((qty): Told[number] => [socket, qty, total]);
  const told = dictate('2026-03-12T17:00:00.000Z', works, used)();
  const {writeoffs} = told.start;
  expect(writeoffs.map(({include}) => include)).toEqual([false, true]);
  expect(toldBefore(db, told, writeoffs[0]!).clear).toMatchObject({qty: 8, is: {qty: 10}});
  // As a new use it is no more than that.
  expect(beyondRecorded(writeoffs[0]!)).toEqual({qty: '2', isTotal: false});
});

// The second record repeats work that the first one has, but only the second holds the cable. Once
// it is deleted, nothing of the told 5 is recorded any more, so the line has to switch itself on
// with the full 5. This must hold even if that material was put right in the record before.
test.each([false, true])(
  'the total of a material is new as a whole once the record that had some of it is deleted; put right there before: %s',
  isPutRight => {
    const {db, deps, socket, cable, dictate, book} = openToldDays();
    book(dictate('2026-03-10T10:00:00.000Z', [[socket, 25]], [])());
    book(dictate('2026-03-10T17:00:00.000Z', [[socket, 18]], [[cable, 4]])());
    const total = {is_total: true};
    const told: Told[] = [[[socket, 25, total]], [[cable, 5, total]]];
    const {job} = dictate('2026-03-11T17:00:00.000Z', told[0]!, told[1]!)();
    const start = () => openDictation(db, job.id)!.start;
    const [repeat] = listOutputs(db);
    // Notes that the user has gone to a record. It reads the draft anew each time, because the
    // steps between have stored other changes that an older copy would undo.
    const goThere = (lines: 'items' | 'writeoffs', record: string) => {
      const draft = start();
      const {corrects} = draft[lines][0]!;
      const gone = changedLine<VoiceLine>(draft[lines], 0, {corrects: {...corrects, record}});
      storeDraft(db, job.id, {...draft, [lines]: gone}, deps);
    };
    const used = () => start().writeoffs.map(line => [line.include, line.qty]);
    expect(used()).toEqual([[false, '5']]);
    deps.at('2026-03-11T18:00:00.000Z');
    if (isPutRight) {
      goThere('writeoffs', repeat!.id);
      const saved = asSaved(getOutputForEdit(db, repeat!.id)!);
      updateOutput(db, repeat!.id, {...saved, writeoffs: [{material_id: cable, qty: 5}]}, deps);
      expect(openCorrections(db, start().writeoffs)).toEqual([]);
    }
    deps.at('2026-03-11T19:00:00.000Z');
    // The record is looked up anew by its total. Only its material was changed, so the sum of the
    // work still identifies it.
    const record = listOutputs(db).find(({total}) => total === repeat!.total)!.id;
    goThere('items', record);
    const remove = () => deleteOutput(db, record, deps);
    // While the deletion can still be undone, the draft already treats the record as gone. Undoing
    // it switches the material off again, and the real deletion brings back the first result and
    // closes the correction of the work, too.
    deleteWithUndo(`output-${record}`, '', remove, () => {});
    expect(used()).toEqual([[true, '5']]);
    undoPendingDelete();
    expect(used()).toEqual([[false, '5']]);
    remove();
    expect([used(), openCorrections(db, start().items)]).toEqual([[[true, '5']], []]);
  },
);

// The 12 were written off on the object without a work, and so without a room. They can't be
// counted against the total of a room, which is new. Against the total of the whole object they
// already cover the told 5, and the line stays off.
test.each([
  ['a room', {room: 'Гостевая'}, true],
  ['the object', {}, false],
])('the total of %s beside what was written off without a work', (_, where, isNew) => {
  const {db, deps, house, socket, cable, dictate} = openToldDays();
  const lying = {material_id: cable, qty: 12, object_id: house, for_date: '2026-03-01'};
  createManualWriteoff(db, lying, deps);
  const total = {is_total: true};
  const used: Told = [[cable, 5, total]];
  const told = dictate('2026-03-10T17:00:00.000Z', [[socket, 5, total]], used, where)();
  expect(told.start.writeoffs.map(({include}) => include)).toEqual([isNew]);
});

// The portions 2 + 3 = 5 are to be 6, and the missing 1 may go to either: the evening's 3 becomes
// 4, or the noon's 2 becomes 3. Neither is clear. They are also of two kinds: the evening's
// portion is a write-off with a form of its own, and that of noon is part of a work's record.
test('material that was told in portions leads to each of them, which opens with the new figure', () => {
  const {db, deps, socket, cable, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5]], [[cable, 2]])());
  book(dictate('2026-03-09T15:00:00.000Z', [], [[cable, 3]])());
  const told: Told = [[cable, 6, {is_correction: true, was_qty: 5}]];
  const day = dictate('2026-03-10T17:00:00.000Z', [], told)();
  const {known, clear} = toldBefore(db, day, day.start.writeoffs[0]!);
  expect(clear).toBeUndefined();
  const [evening, noon] = known as [ToldBefore, ToldBefore];
  expect([evening.is.qty, noon.is.qty]).toEqual([4, 3]);
  expect(openWriteoff(db, evening.id, formToCorrect(evening).qty)?.start.qty).toBe('4');
  const gone = [{...day.start.writeoffs[0]!, corrects: {record: evening.id}}];
  expect(openCorrections(db, gone)).toHaveLength(1);
  const material = {material_id: cable, qty: 4, object_id: day.object.id};
  updateWriteoff(db, evening.id, {...material, for_date: evening.day}, deps);
  expect(openCorrections(db, gone)).toEqual([]);
  // The `lineId` is that of a material here, so the new figure goes into `wo`, and the work keeps
  // its 5. The room that is passed along fills the note of the form.
  const params = {editId: noon.id, lineId: noon.card, qty: '3', room: 'Зал'};
  const {entry} = openOutput(db, params, '2026-03-10')!.start;
  expect(entry).toMatchObject({qty: {[socket]: '5'}, wo: {[cable]: '3'}, note: 'Зал'});
});

// The sockets and the cable are told wrong for the same record, so opening one of them brings the
// other along. The tape is told wrong, too, but its old figure of 9 belongs to the write-off of
// the day before, not to the 7 that this record has.
test.each([0, 1])(
  'a work and its material that are corrected in one breath are put right by opening either, %d',
  pressed => {
    const {db, deps, socket, cable, tape, dictate, book} = openToldDays();
    book(dictate('2026-03-08T17:00:00.000Z', [], [[tape, 9]])());
    book(dictate('2026-03-09T17:00:00.000Z', [[socket, 12]], [[cable, 100], [tape, 7]])()); // prettier-ignore
    const wrong = (was_qty: number) => ({is_correction: true, was_qty});
    const used: Told = [[cable, 75, wrong(100)], [tape, 8, wrong(9)]]; // prettier-ignore
    const day = dictate('2026-03-10T08:00:00.000Z', [[socket, 10, wrong(12)]], used)();
    const linesOf = ({items, writeoffs}: VoiceConfirmDraft): ToldLine[] => [...items, ...writeoffs];
    const lines = linesOf(day.start);
    const told = toldBefore(db, day, lines[pressed]!).clear!;
    const besides = correctedBesides(db, day, day.start, lines[pressed]!, told);
    expect(besides.map(({line}) => line)).toEqual([lines[1 - pressed]]);

    // The other lines are passed as a JSON string beside the form's own parameters. The opened
    // form has 10 sockets and 75 of the cable from them, while the tape still has its recorded 7.
    const others = JSON.stringify(besides.map(one => formToCorrect(one.told)));
    const params = {...formToCorrect(told), besides: others};
    const {start} = openOutput(db, params, '2026-03-10')!;
    expect(start.entry).toMatchObject({qty: {[socket]: '10'}, wo: {[cable]: '75', [tape]: '7'}});

    const [work, wire, other] = [day.start.items[0]!, ...day.start.writeoffs];
    const corrects = {record: told.id};
    const items = [{...work, corrects: {...work.corrects, ...corrects}}];
    // Only the lines that the form has shown are marked with the record. One save then closes both
    // of them, and the tape is left to be corrected in its own write-off.
    const writeoffs = [{...wire!, corrects: {...wire!.corrects, ...corrects}}, other!];
    storeDraft(db, day.job.id, {...day.start, items, writeoffs}, deps);
    const done = [{object_work_id: socket, qty: 10, price: 300_00}];
    const taken = [{material_id: cable, qty: 75}, {material_id: tape, qty: 7}]; // prettier-ignore
    deps.at('2026-03-10T09:00:00.000Z');
    updateOutput(db, told.id, outputInput(start, done, taken, null), deps);
    const left = openCorrections(db, linesOf(openDictation(db, day.job.id)!.start));
    expect(left.map(line => line.material_id)).toEqual([tape]);
  },
);

// The told 30 is in the unit of the stock and becomes the new figure. Two sacks can't be turned
// into kilograms, so writing 2 would be wrong: the recorded 25 stays in the form until the user
// types the weight.
test.each([
  ['кг', 30, 30],
  // What a sack holds only he knows: he types it in the record.
  ['мешок', 2, 25],
])('material that is corrected in «%s», %d of it, is to be %d кг', (unit, qty, right) => {
  const {db, material, buy, dictate, book} = openToldDays();
  const putty = material({name: 'Шпаклёвка', unit: 'кг'});
  buy(putty, 100, 25_00);
  book(dictate('2026-03-09T17:00:00.000Z', [], [[putty, 25, {unit: 'кг'}]])());
  const wrong: Told = [[putty, qty, {unit, is_correction: true, was_qty: 25}]];
  const day = dictate('2026-03-10T08:00:00.000Z', [], wrong)();
  const {known} = toldBefore(db, day, day.start.writeoffs[0]!);
  expect(known.map(one => [one.qty, one.is.qty])).toEqual([[25, right]]);
});

// Both rooms have one socket, and the told room, spelled with a small letter, picks the sixth. A
// figure of 0 can be met by deleting the record. The correction is done as soon as the deletion is
// asked for, before it is carried out, and still is afterwards, when one record remains.
test('a work that was not done at all is corrected once its record is deleted', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  const tell = (room: string) =>
    book(dictate('2026-03-09T10:00:00.000Z', [[socket, 1]], [], {room})());
  tell('Пятая');
  tell('Шестая');
  const told: Told = [[socket, 0, {is_correction: true, room: 'шестая'}]];
  const day = dictate('2026-03-10T17:00:00.000Z', told, [])();
  const {id: record} = toldBefore(db, day, day.start.items[0]!).clear!;
  const items = changedLine(day.start.items, 0, {corrects: {record}});
  storeDraft(db, day.job.id, {...day.start, items}, deps);
  const open = () => openCorrections(db, openDictation(db, day.job.id)!.start.items).length;
  const remove = () => deleteOutput(db, record, deps);
  deleteWithUndo(`output-${record}`, '', remove, () => {});
  expect(open()).toBe(0);
  flushPendingDelete();
  expect([open(), listOutputs(db).length]).toEqual([0, 1]);
});

// One line without a work stands for every work of the hall that has 38. Those are three lines in
// two records, while the kitchen's 38 must stay as it is.
test('a room that was measured anew stays open until each of its works has the new figure', () => {
  const {db, deps, socket, breaker, dictate, book} = openToldDays();
  const tell = (works: Told, room: string) =>
    book(dictate('2026-03-09T10:00:00.000Z', works, [], {room})());
  tell([[socket, 38], [breaker, 38]], 'Зал'); // prettier-ignore
  tell([[breaker, 38]], 'Зал');
  tell([[socket, 38]], 'Кухня');
  const told: Told = [['', 36, {is_correction: true, was_qty: 38, room: 'Зал'}]];
  const {job} = dictate('2026-03-10T17:00:00.000Z', told, [])();
  const mended = [];
  // Each turn mends a single line: it opens the draft anew, takes the first record that is still
  // wrong and saves 36 there. The turn ends with the draft pointing to that record, and
  // `closeDone` decides whether another line is left.
  while (!closeDone(db, job.id, deps)) {
    const {start, ...day} = openDictation(db, job.id)!;
    const [first] = toldBefore(db, {...day, start}, start.items[0]!).known;
    const {id: record, card, is} = first!;
    mended.push(first!.work);
    const items = changedLine(start.items, 0, {corrects: {was: 38, record}});
    storeDraft(db, job.id, {...start, items}, deps);
    const {output, ...saved} = getOutputForEdit(db, record)!;
    const works = saved.items.map(one =>
      one.object_work_id === card ? {...one, qty: is.qty} : one,
    );
    updateOutput(db, record, {...output, items: works, writeoffs: []}, deps);
  }
  expect(mended.sort()).toEqual(['Автомат', 'Автомат', 'Розетка']);
  // The first record of the hall has two works of 36, hence 72 in units of the price, and the
  // second has one. The kitchen's 38 shows that nothing was changed outside the named room.
  const totals = listOutputs(db).map(({note, total}) => [note, total / 300_00]);
  expect(totals.sort()).toEqual([['Зал', 36], ['Зал', 72], ['Кухня', 38]]); // prettier-ignore
});

// If breakers were done in place of sockets, their number is taken from the record that was wrong:
// 5, or 0 where none is recorded. In the third telling the breakers are today's work and replace
// nothing, so they get no figure although 5 sockets are recorded. Material follows the same rule,
// from cable to tape.
test.each([
  ['вчера не розетки, а автоматы', 5, '5'],
  ['вчера не розетки, а автоматы', 0, '0'],
  ['розеток вчера не было, а сегодня автоматы', 5, '0'],
])(
  '«%s», without a figure and %i sockets in the books, are as many: %s',
  (transcript, was, qty) => {
    const {db, socket, breaker, cable, tape, dictate, book} = openToldDays();
    if (was) book(dictate('2026-03-09T10:00:00.000Z', [[socket, was]], [[cable, was]])());
    const wrong = {is_correction: true};
    const works: Told = [[socket, 0, wrong], [breaker, 0, {unit: 'шт'}]]; // prettier-ignore
    const used: Told = [[cable, 0, wrong], [tape, 0, {reason: 'назвал сам'}]]; // prettier-ignore
    const {job, start} = dictate('2026-03-10T17:00:00.000Z', works, used, {transcript})();
    expect([start.items[1]!.qty, start.writeoffs[1]!.qty]).toEqual([qty, qty]);
    // A figure that the user has typed is kept when the draft is opened again; the 5 of the record
    // must not overwrite it.
    const typed = {...start, items: changedLine(start.items, 1, {qty: '3'})};
    storeDraft(db, job.id, typed, fixedDeps('2026-03-10T17:05:00.000Z'));
    expect(openDictation(db, job.id)!.start.items[1]!.qty).toBe('3');
  },
);

// The breakers replace sockets that were recorded in the hall, so the draft takes that room. A
// room that was told wins over it, and on the garage there is no such record to take one from.
test('another work stands in the room of the wrong one, unless he names or clears it', () => {
  const {db, deps, socket, breaker, garage, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5]], [], {room: 'Зал'})());
  const works: Told = [[socket, 0, {is_correction: true}], [breaker, 5]]; // prettier-ignore
  const told = {transcript: 'вчера не розетки, а автоматы, пять', work_date: '2026-03-09'};
  const tell = (more: object, at?: string) =>
    dictate('2026-03-10T17:00:00.000Z', works, [], {...told, ...more}, at)();
  // The last stands on another object than he has named, until he takes it there.
  const rooms = [{}, {room: 'Кухня'}, {site: 'Дом'}].map(more => tell(more, garage).start.note);
  expect(rooms).toEqual(['', 'Кухня', 'Зал']);
  const {job, start} = tell({});
  // An empty note that was stored means that the user has cleared the room. It has to stay empty
  // on opening and must not be filled with the hall again.
  const noteOf = (note: string) => {
    storeDraft(db, job.id, {...start, note}, deps);
    return openDictation(db, job.id)!.start.note;
  };
  expect([start.note, ...['Зал', ''].map(noteOf)]).toEqual(['Зал', 'Зал', '']);
});

// The 12 sockets of 5 March are not taken, because the telling names 9 March, and that day is
// still an unbooked draft. The figure is worked out each time the dictation is opened, so booking
// that day turns the 0 into 5 without the correction being stored again.
test('another work without a figure waits for the telling that has it', () => {
  const {db, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-05T10:00:00.000Z', [[socket, 12]], [])());
  const first = dictate('2026-03-09T10:00:00.000Z', [[socket, 5]], [])();
  const works: Told = [[socket, 0, {is_correction: true}], [breaker, 0]]; // prettier-ignore
  const told = {transcript: 'вчера не розетки, а автоматы', work_date: '2026-03-09'};
  const {job} = dictate('2026-03-10T17:00:00.000Z', works, [], told)();
  const qty = () => openDictation(db, job.id)!.start.items[1]!.qty;
  expect(qty()).toBe('0');
  book(first);
  expect(qty()).toBe('5');
});

// The wrong line has to leave the record and the right one has to be in it with its figure. For
// work that is told as 0 the figure is the 5 of the sockets that it replaces. For material it is
// the told 5, though only 2 of the cable had been written off.
test.each([
  ['work', 5],
  ['work', 0],
  ['material', 5],
])('%s that was another one, told as %i, is done once its record has it', (what, qty) => {
  const {db, deps, socket, breaker, cable, tape, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5]], [[cable, 2]])());
  const {output, ...saved} = getOutputForEdit(db, listOutputs(db)[0]!.id)!;
  const isWork = what === 'work';
  const told = (wrong: string, right: string): Told => [
    [wrong, 0, {is_correction: true}],
    [right, qty],
  ];
  const works = isWork ? told(socket, breaker) : [];
  const {job, start} = dictate(
    '2026-03-10T17:00:00.000Z',
    works,
    isWork ? [] : told(cable, tape),
  )();
  const lines = isWork ? 'items' : 'writeoffs';
  const gone = {...start, [lines]: changedLine<VoiceLine>(start[lines], 0, {corrects: {record: output.id}})}; // prettier-ignore
  storeDraft(db, job.id, gone, deps);
  expect(closeDone(db, job.id, deps)).toBe(false);
  // Only one half of the record is replaced. The other half is spread in from the saved one, so
  // that putting a work right does not drop its material, or the other way round.
  const right = isWork
    ? {items: [{object_work_id: breaker, qty: 5}]}
    : {writeoffs: [{material_id: tape, qty: 5}]};
  deps.at('2026-03-10T18:00:00.000Z');
  updateOutput(db, output.id, {...output, ...saved, ...right}, deps);
  expect(closeDone(db, job.id, deps)).toBe(true);
});

// No figure is told, only a place or a day. Saving the record without a change must therefore not
// count as a correction, in contrast to a misremembered figure. For the object the save also names
// the garage's own entry for sockets, at the same 5.
test.each([
  ['object', {}, {site: 'в гараже'}],
  ['room', {was_room: 'Кухня', room: 'Зал'}, {}],
  ['day', {was_date: '2026-03-09'}, {work_date: '2026-03-08'}],
])('work that was told with a wrong %s waits until its record has another', (what, line, told) => {
  const {db, deps, garage, socket, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5]], [], {room: 'Кухня'})());
  const wrong: Told = [[socket, 0, {is_correction: true, ...line}]];
  const {job, start} = dictate('2026-03-10T17:00:00.000Z', wrong, [], told)();
  // Reads the record anew for each save and points the line to it, keeping what the telling has
  // put into `corrects`. The changes come last in the spread, so that they win over what was
  // saved.
  const save = (changed = {}) => {
    const {output, ...saved} = getOutputForEdit(db, listOutputs(db)[0]!.id)!;
    const items = changedLine(start.items, 0, {corrects: {...start.items[0]!.corrects, record: output.id}}); // prettier-ignore
    storeDraft(db, job.id, {...start, items}, deps);
    updateOutput(db, output.id, {...output, ...saved, ...changed}, deps);
    return closeDone(db, job.id, deps);
  };
  expect(save()).toBe(false);
  const right = {
    object: {object_id: garage, items: [{object_work_id: garageSocket, qty: 5}]},
    room: {note: 'Зал'},
    day: {work_date: '2026-03-08'},
  }[what];
  expect(save(right)).toBe(true);
});

// Both works are to be 7, and the user has gone to the record from each of them. The save gives 7
// to the breakers and leaves the sockets at 5. Each line is judged by its own work, so a save of
// their common record does not close them both.
test('a correction that was left without saving stays open, whatever else its record gets', () => {
  const {db, deps, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5], [breaker, 2]], [])()); // prettier-ignore
  const works = [socket, breaker].map((id): Told[0] => [id, 7, {is_correction: true}]);
  const day = dictate('2026-03-10T17:00:00.000Z', works, [])();
  const [record] = listOutputs(db);
  const gone = changedLine(day.start.items, 0, {corrects: {record: record!.id}});
  storeDraft(db, day.job.id, {...day.start, items: gone}, deps);
  // The stored draft is read back before the second line is marked. Starting from the first copy
  // again would lose the mark on the sockets.
  const back = openDictation(db, day.job.id)!.start;
  storeDraft(db, day.job.id, {...back, items: changedLine(back.items, 1, {corrects: {record: record!.id}})}, deps); // prettier-ignore
  deps.at('2026-03-10T18:00:00.000Z');
  const items = [{object_work_id: socket, qty: 5}, {object_work_id: breaker, qty: 7}]; // prettier-ignore
  updateOutput(db, record!.id, {...record!, items, writeoffs: []}, deps);
  const left = openCorrections(db, openDictation(db, day.job.id)!.start.items);
  expect(left.map(({work_match}) => work_match)).toEqual([socket]);
});

// «26» and «кабинет 26» are one room with 4 + 12 = 16, which is what the old figure says. The new
// 15 takes one from the record with 12, which opens with 11. Room 28 differs by its number and has
// no part in the sum.
test('a room is the same one however it is called', () => {
  const {db, socket, dictate, book} = openToldDays();
  const tell = (room: string, qty: number) =>
    book(dictate('2026-03-09T10:00:00.000Z', [[socket, qty]], [], {room})());
  tell('26', 4);
  tell('кабинет 26', 12);
  tell('кабинет 28', 7);
  // The sum of the room.
  const told: Told = [[socket, 15, {is_correction: true, was_qty: 16, room: '26'}]];
  const day = dictate('2026-03-10T17:00:00.000Z', told, [])();
  const [first] = toldBefore(db, day, day.start.items[0]!).known;
  expect(first).toMatchObject({room: 'Кабинет 26', is: {qty: 11}});
});
