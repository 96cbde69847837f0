import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {rehearse} from '#/db/immediately';
import {formatDate} from '#/domain';
import {draftContent} from '#/entry/drafts/draft-texts';
import {whatWaits} from '#/entry/object/what-waits';
import type {OpenedOutput} from '#/entry/output/open-output';
import {openOutput} from '#/entry/output/open-output';
import {outputInput} from '#/entry/output/output-state';
import {postOutput} from '#/entry/output/post-output';
import {openWriteoff} from '#/entry/writeoff/open-writeoff';
import {addToJournal} from '#/ledger/crews/origins';
import {getJob} from '#/ledger/jobs/jobs';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {
  asSaved,
  deleteOutput,
  getOutputForEdit,
  planOutputMove,
  updateOutput,
} from '#/ledger/output/output-edits';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {workTypes} from '#/ledger/output/norm-material';
import {listOutputs} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {standing} from '#/ledger/trash/versions';
import {changedLine} from '#/ui/kit/line-key';
import {deleteWithUndo, flushPendingDelete} from '#/ui/undo/pending-delete';
import type {Told} from '../../../tests/books/told-days';
import {openToldDays} from '../../../tests/books/told-days';
import {uuid} from '../../../tests/server/team-replies';
import {postDictation} from './booking';
import type {ToldBefore} from './corrections';
import {
  closeDone,
  closePutOff,
  correctDraft,
  formToCorrect,
  goesAlong,
  goesOn,
  isWholeRoom,
  mayBeObjectPrice,
  openCorrections,
  staysThere,
  toldBefore,
  toldOfTaken,
} from './corrections';
import {beyondRecorded, openDictation, storeDraft} from './dictation';
import {changedWork, isDoneElsewhere, leadsToRecord, mainButton} from './draft';
import {meantAgain} from './told-earlier';

/** The form as it opens. */
function save(db: Database, opened: OpenedOutput, deps: ServiceDeps): void {
  const {entry, prices} = opened.start;
  const items = Object.entries(entry.qty).map(([object_work_id, qty]) => {
    return {object_work_id, qty: Number(qty), price: prices[object_work_id]};
  });
  postOutput(db, opened, {state: opened.start, items, refused: [], writeoffs: []}, deps);
}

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
  expect(openCorrections(db, gone)).toHaveLength(1);
  deps.at('2026-03-10T18:00:00.000Z');
  const items = [{object_work_id: socket, qty: 3, price: 300_00}];
  const mended = {object_id: day.object.id, work_date: '2026-03-10', items};
  updateOutput(db, record, {...mended, writeoffs: [{material_id: cable, qty: 5}]}, deps);
  expect(openCorrections(db, gone)).toEqual([]);
});

test('photos without work go, though a correction that was told with them waits', () => {
  const {db, cable, tape, card, dictate, book} = openToldDays();
  const told: Told = [[cable, 5, {is_correction: true}], [tape, 2]]; // prettier-ignore
  const day = dictate('2026-03-10T17:00:00.000Z', [], told)();
  expect(book(day, {...day.start, photos: ['file:///1.jpg']})).toEqual(['file:///1.jpg']);
  expect([card(tape)[0], openDictation(db, day.job.id)?.start.photos]).toEqual([98, []]);
});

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
  expect(meantAgain(db, again)).toMatchObject({records: [{work_date: '2026-03-09'}], waiting: []});

  deps.at('2026-03-10T18:00:00.000Z');
  const payment = {object_id: house, op_date: '2026-03-09', amount: 30_000_00} as const;
  const pay = (values: object) =>
    createCashOp(db, {...payment, kind: 'in', category: 'customer_payment', ...values}, deps);
  const isLeft = () =>
    rehearse(db, tx => {
      closePutOff(tx, deps);
      return outputDraftPool(tx).some(entry => entry.left);
    });
  expect(isLeft()).toBe(true);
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
  expect(listOutputs(db).map(({total}) => total)).toEqual([21000_00, 24000_00, 6600_00]);

  const rest = openDictation(db, day.job.id)!;
  const [waiting] = openCorrections(db, rest.start.items);
  const told = toldBefore(db, rest, waiting!).clear!;
  expect(told).toMatchObject({day: '2026-03-08', qty: 22});
  const record = told.id;
  const {start} = openOutput(db, {editId: record, lineId: socket, qty: '32'}, '2026-03-10')!;
  expect(start.entry.qty).toEqual({[socket]: '32'});
  deps.at('2026-03-10T18:00:00.000Z');
  updateOutput(db, record, outputInput(start, [{object_work_id: socket, qty: 32, price: 300_00}], [], null), deps); // prettier-ignore
  const begun = {...rest.start, items: [{...waiting!, corrects: {was: 22, record}}]};
  expect([openCorrections(db, begun.items), isDoneElsewhere(begun)]).toEqual([[], true]);
  postDictation(db, rest, begun, null, deps);
  expect(getJob(db, rest.job.id)?.deleted_at).not.toBeNull();
});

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
  if (isCorrected) {
    const items = changedLine(day.start.items, 0, {isRecorded: true});
    storeDraft(db, id, {...day.start, items}, deps);
  }
  closeDone(db, id, deps);
  expect(getJob(db, id)!.deleted_at !== null).toBe(isOver);
  // «Готово» may be pressed all the same, on the way back to the app.
  if (isOver) expect(book(openDictation(db, id)!)).toEqual([]);
});

test('what is corrected may be a work that only another object has', () => {
  const {db, garage, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[breaker, 6]], [])());
  const told: Told = [['', 8, {is_correction: true, was_qty: 6, work_name: 'автомат'}]];
  const day = dictate('2026-03-10T17:00:00.000Z', told, [], {}, garage)();
  const [line] = openCorrections(db, day.start.items);
  expect(toldBefore(db, day, line!).clear).toMatchObject({object: 'Дом', is: {qty: 8}});
});

test.each([
  ['no work', '', true],
  ['another work', 'socket', false],
])(
  'an old figure leads to the work of the object that has it, told with %s',
  (_, named, isClear) => {
    const {db, deps, garage, garageSocket, dictate, book, ...works} = openToldDays();
    book(dictate('2026-03-07T17:00:00.000Z', [[works.socket, 14]], [])());
    book(dictate('2026-03-08T17:00:00.000Z', [[works.breaker, 180]], [], {room: 'зал'})());
    book(dictate('2026-03-09T17:00:00.000Z', [[garageSocket, 12]], [], {}, garage)());
    const wrong = {is_correction: true, was_qty: 180};
    const told: Told = [[named && works.socket, 160, wrong]];
    const day = dictate('2026-03-10T17:00:00.000Z', told, [])();
    const [line] = day.start.items;
    expect([line!.include, leadsToRecord(line!)]).toEqual([false, true]);
    const {known, clear} = toldBefore(db, day, line!);
    expect(known[0]).toMatchObject({card: works.breaker, work: {name: 'Автомат'}, is: {qty: 160}});
    expect(clear !== undefined).toBe(isClear);
    const {params} = formToCorrect(db, line!, known[0]!, deps);
    expect(openOutput(db, params, '2026-03-10')!.start.entry.qty).toEqual({[works.breaker]: '160'});
    const onOther: Told = [[named && works.socket, 21, {is_correction: true, was_qty: 12}]];
    const other = dictate('2026-03-10T18:00:00.000Z', onOther, [])();
    const there = toldBefore(db, other, other.start.items[0]!);
    expect(there.known[0]).toMatchObject({card: garageSocket, is: {qty: 21, object_id: garage}});
    // Of a work that he hasn't named, only he knows whether it is another customer's.
    expect(there.clear !== undefined).toBe(Boolean(named));
    const price = {is_correction: true, was_qty: 12, spoken_price: 400_00};
    const dearer = dictate('2026-03-10T18:10:00.000Z', [[named && works.socket, 12, price]], [])();
    const {known: priced} = toldBefore(db, dearer, dearer.start.items[0]!);
    expect(priced.map(one => one.object_id)).not.toContain(garage);
  },
);

test('«в ванной было шесть» leads to what was done in that room', () => {
  const {db, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 5]], [], {room: 'ванная'})());
  book(dictate('2026-03-09T17:10:00.000Z', [[breaker, 5]], [], {room: 'коридор'})());
  const told: Told = [['', 6, {is_correction: true, room: 'ванная'}]];
  const day = dictate('2026-03-10T08:00:00.000Z', told, [])();
  const {known, clear} = toldBefore(db, day, day.start.items[0]!);
  expect(known).toMatchObject([{card: socket, is: {qty: 6}}]);
  expect(clear).toBe(known[0]);
});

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

test('what is corrected before it was booked is corrected in its draft', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  book(dictate('2026-03-08T17:00:00.000Z', [[socket, 28]], [], {room: 'спальня'})());
  const before = dictate('2026-03-09T17:00:00.000Z', [[socket, 28]], [], {room: 'спальня'})();
  const where = {room: 'спальня', work_date: '2026-03-09'};
  const correct = (qty: number, more = {}) =>
    dictate('2026-03-10T17:00:00.000Z', [[socket, qty, {is_correction: true, was_qty: 28}]], [], {
      ...where,
      ...more,
    })();
  const day = correct(24);
  const told = toldBefore(db, day, day.start.items[0]!).clear!;
  correctDraft(db, day.start.items[0]!, told, deps);
  expect(openDictation(db, before.job.id)!.start.items).toMatchObject([{qty: '24'}]);
  const other = correct(20, {work_date: '2026-03-08'});
  expect(toldBefore(db, other, other.start.items[0]!).clear).toMatchObject({day: '2026-03-08'});
});

test.each<[string, object, object, string[] | null]>([
  ['its room', {}, {room: '210'}, ['210 24 × 300 → 24 × 330']],
  ['its room and volume', {qty: 24}, {room: '210'}, ['210 24 × 300 → 24 × 330']],
  ['its room and another volume', {qty: 26}, {room: '210'}, ['210 24 × 300 → 26 × 330']],
  ['its day', {}, {work_date: '2026-03-08'}, ['204 20 × 300 → 20 × 330']],
  ['its object', {}, {site: 'Дом', room: '210'}, ['210 24 × 300 → 24 × 330']],
  [
    'its room, for all',
    {spoken_price: null, amount: 7920_00},
    {room: '210'},
    ['210 24 × 300 → 24 × 330'],
  ],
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
  expect(known.map(({room, is}) => is.room === room)).toEqual([true, true]);
});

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
    expect(mayBeObjectPrice(db, day, line!, known)).toBe(isOfObject);
  },
);

test('the price of a room that took several days is corrected in each of its records', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  for (const [day, room] of [
    ['07', '204'],
    ['08', '210'],
    ['09', '210'],
  ] as const) {
    book(dictate(`2026-03-${day}T10:00:00.000Z`, [[socket, 12]], [], {room})());
  }
  const wrong = {is_correction: true, spoken_price: 330_00};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 0, wrong]], [], {room: '210'})();
  const find = () => toldBefore(db, day, day.start.items[0]!);
  const {known, clear} = find();
  expect([clear, goesOn(known[0]!, known)]).toEqual([undefined, true]);
  deps.at('2026-03-10T11:00:00.000Z');
  const {id, object_id, day: work_date, room: note} = known[0]!;
  const items = [{object_work_id: socket, qty: 12, price: 330_00}];
  updateOutput(db, id, {object_id, work_date, note, items, writeoffs: []}, deps);
  const last = find();
  expect(last.clear).toMatchObject({day: '2026-03-08', room: '210', is: {price: 330_00}});
  expect(goesOn(last.clear!, last.known)).toBe(false);
});

test('a told price goes to the one record, booked or not, and to none of its other lines', () => {
  const {db, deps, socket, dictate, book} = openToldDays();
  const room = {room: '210'};
  const wrong = {is_correction: true, spoken_price: 330_00};
  const correct = () => {
    const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 6, wrong]], [], room)();
    const [line] = day.start.items;
    return {line: line!, told: toldBefore(db, day, line!).clear!};
  };
  const before = dictate('2026-03-09T10:00:00.000Z', [[socket, 6], [socket, 2]], [], room)(); // prettier-ignore
  const wait = correct();
  correctDraft(db, wait.line, wait.told, deps);
  const waiting = openDictation(db, before.job.id)!;
  expect(waiting.start.items.map(({price}) => price)).toEqual(['330', '300']);
  book(before);
  const {line, told} = correct();
  deps.at('2026-03-10T11:00:00.000Z');
  const {params} = formToCorrect(db, line, told, deps);
  const opened = openOutput(db, params, '2026-03-10')!;
  const {qty, prices} = {...opened.start, ...opened.start.entry};
  expect([qty, prices]).toEqual([{[socket]: '6'}, {[socket]: 330_00}]);
});

test.each([
  ['here only', {}, 444_44],
  ['for the whole object', {updatePrice: true}, 400_00],
])('a sum that was told for all of a work, %s, stands at another volume', (_, told, right) => {
  const {db, deps, socket, dictate, book} = openToldDays();
  const before = dictate('2026-03-09T10:00:00.000Z', [[socket, 20, {amount: 8000_00}]], [])();
  const correct = (qty: number, was_qty: number) => {
    const wrong: Told = [[socket, qty, {is_correction: true, was_qty}]];
    const day = dictate('2026-03-10T10:00:00.000Z', wrong, [])();
    return [day.start.items[0]!, toldBefore(db, day, day.start.items[0]!).clear!] as const;
  };
  correctDraft(db, ...correct(16, 20), deps);
  const [line] = openDictation(db, before.job.id)!.start.items;
  expect(line).toMatchObject({spoken: 500_00, spokenSum: 8000_00, price: '300'});
  const items = changedWork(before.start.items, line!.key, {price: '400', ...told});
  book(before, {...before.start, items});
  expect(changedWork(items, line!.key, {qty: '16'})).toMatchObject([{price: '500'}]);
  expect(correct(18, 20)[1].is).toMatchObject({qty: 18, price: right});
});

test.each<[string, qty: number, wrong: object, isMore: boolean[]]>([
  ['was measured anew, in each work of that figure', 26, {was_qty: 30}, [true, true, false]],
  ['has another name, on each of its days', 0, {was_room: 'зал', room: 'холл'}, [true, false]],
  ['is another customer’s, on each of its days', 0, {site: 'в гараже'}, [true, false]],
])('a room is corrected that %s', (_, qty, wrong, isMore) => {
  const {db, deps, garage, socket, breaker, dictate, book} = openToldDays();
  const room = {room: 'зал'};
  book(dictate('2026-03-08T10:00:00.000Z', [[socket, 2], [breaker, 30]], [], room)()); // prettier-ignore
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 30], [breaker, 30]], [], room)()); // prettier-ignore
  const told = {work_match: null, is_correction: true, ...room, ...wrong};
  const day = dictate('2026-03-10T10:00:00.000Z', [['', qty, told]], [])();
  const line = day.start.items[0]!;
  const goes = isMore.map((_, hour) => {
    const {known} = toldBefore(db, day, line);
    deps.at(`2026-03-10T1${hour}:00:00.000Z`);
    const {params} = formToCorrect(db, line, known[0]!, deps);
    save(db, openOutput(db, params, '2026-03-10')!, deps);
    return goesOn(known[0]!, known, isWholeRoom(day, line));
  });
  expect(goes).toEqual(isMore);
  const {known} = toldBefore(db, day, line);
  expect(known.filter(one => one.object_id !== garage)).toEqual([]);
});

test.each<
  [string, days: [day: string, work: 'socket' | 'breaker', qty: number][], right: string[]]
>([
  [
    'weeks apart',
    [
      ['2026-02-10', 'socket', 18],
      ['2026-03-08', 'breaker', 18],
    ],
    ['2026-03-08 16', '2026-02-10 16'],
  ],
  [
    'in two portions',
    [
      ['2026-03-05', 'breaker', 18],
      ['2026-03-07', 'socket', 8],
      ['2026-03-08', 'socket', 10],
    ],
    ['2026-03-08 8', '2026-03-07 8', '2026-03-05 16'],
  ],
])('a room that was measured anew has all its works put right, done %s', (_, days, right) => {
  const {db, deps, dictate, book, ...works} = openToldDays();
  const room = {room: 'зал'};
  for (const [day, work, qty] of days) {
    book(dictate(`${day}T10:00:00.000Z`, [[works[work], qty]], [], room)());
  }
  const told = {work_match: null, is_correction: true, was_qty: 18, ...room};
  const day = dictate('2026-03-10T10:00:00.000Z', [['', 16, told]], [])();
  const line = day.start.items[0]!;
  const goes = [1, 2].map(hour => {
    const {known} = toldBefore(db, day, line);
    deps.at(`2026-03-10T1${hour}:00:00.000Z`);
    save(db, openOutput(db, formToCorrect(db, line, known[0]!, deps).params, '2026-03-10')!, deps);
    return goesOn(known[0]!, known);
  });
  expect(goes).toEqual([true, false]);
  expect(listOutputs(db).map(one => `${one.work_date} ${one.total / 300_00}`)).toEqual(right);
});

test('what was not done or used at all leaves its draft, which can be booked', () => {
  const {db, deps, socket, breaker, cable, tape, dictate, book} = openToldDays();
  const works: Told = [[socket, 12], [breaker, 3]]; // prettier-ignore
  const before = dictate('2026-03-09T17:00:00.000Z', works, [[cable, 4], [tape, 2]])(); // prettier-ignore
  const none = {is_correction: true};
  const told = {work_date: '2026-03-09'};
  const day = dictate(
    '2026-03-10T17:00:00.000Z',
    [[socket, 0, {...none, was_qty: 12}]],
    [[cable, 0, {...none, was_qty: 4}]],
    told,
  )();
  for (const line of [...day.start.items, ...day.start.writeoffs]) {
    correctDraft(db, line, toldBefore(db, day, line).clear!, deps);
  }
  book(openDictation(db, before.job.id)!);
  const [record] = listOutputs(db);
  const {items, writeoffs} = getOutputForEdit(db, record!.id)!;
  expect(items).toMatchObject([{object_work_id: breaker, qty: 3}]);
  expect(writeoffs).toMatchObject([{material_id: tape, qty: 2}]);
});

test.each([
  [
    'a room that was wrong',
    {was_room: 'кухня', room: 'ванная', qty: 0},
    ['Дом Кухня 12 → Ванная 12'],
  ],
  ['the right room alone', {room: 'ванная', was_qty: 12, qty: 12}, ['Дом Кухня 12 → Ванная 12']],
  [
    'a figure with its room',
    {was_room: 'кухня', room: 'ванная', qty: 11},
    ['Дом Кухня 12 → Ванная 11'],
  ],
  [
    'the sum of a day over its rooms',
    {was_qty: 26, qty: 28},
    ['Дом Кухня 12 → Кухня 14', 'Дом Зал 14 → Зал 16', 'Гараж  9 →  28'],
  ],
  ['a figure of another object', {was_qty: 9, qty: 8}, ['Гараж  9 →  8']],
  ['a work that wasn’t done there', {room: 'кухня', qty: 0}, ['Дом Кухня 12 → Кухня 0']],
  ['an object that he names', {qty: 8, site: 'в гараже'}, ['Гараж  9 →  8']],
])('%s leads to what was told', (_, {site, ...corrected}: {qty: number; site?: string}, likely) => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  const tell = (work: string, qty: number, told = {}, object?: string) =>
    book(dictate('2026-03-09T10:00:00.000Z', [[work, qty]], [], told, object)());
  tell(garageSocket, 9, {}, garage);
  tell(socket, 14, {room: 'зал'});
  tell(socket, 12, {room: 'кухня'});
  const works: Told = [[socket, 5, {room: 'холл'}], [socket, 0, {is_correction: true, ...corrected}]]; // prettier-ignore
  const day = dictate('2026-03-10T17:00:00.000Z', works, [], {site})();
  const {known, clear} = toldBefore(db, day, day.start.items[1]!);
  const inWords = ({object, room, qty, is}: ToldBefore) =>
    `${object} ${room ?? ''} ${qty} → ${is.room ?? ''} ${is.qty}`;
  expect((clear ? [clear] : known).map(inWords)).toEqual(likely);
});

test.each([
  ['switches that were told as one work with them are a part that only he can put right', 4, 5, 10],
  ['the whole, of which he names about the old figure, is as he says', 9.5, 8, 8],
])('of ten sockets, %s', (_, was_qty, said, right) => {
  const {db, garage, socket, workType, priced, dictate, book} = openToldDays();
  const tell = (work: string, qty: number, object?: string) =>
    book(dictate('2026-03-09T10:00:00.000Z', [[work, qty]], [], {}, object)());
  tell(socket, 10);
  tell(priced(garage, 500_00, workType('Светильник')), 4, garage);
  const told: Told = [[socket, said, {is_correction: true, was_qty, room: 'Кухня'}]];
  const day = dictate('2026-03-10T17:00:00.000Z', told, [], {site: 'Дом'})();
  const {known} = toldBefore(db, day, day.start.items[0]!);
  expect(known).toMatchObject([{object: 'Дом', qty: 10, is: {qty: right, room: null}}]);
});

test('sockets that are put right with their work are done, and never those of another room', () => {
  const {db, deps, socket, material, buy, dictate, book} = openToldDays();
  const white = material({name: 'Розетка белая', unit: 'шт'});
  buy(white, 50, 200_00);
  const said = {unit: 'шт', work_name: 'розетка', material_name: 'розетка', reason: 'поставил'};
  const tell = (hour: number, room: string, qty: number, more = {}) => {
    const line = {...said, ...more, room};
    return dictate(`2026-03-10T${hour}:00:00.000Z`, [[socket, qty, line]], [[white, qty, line]])();
  };
  book(tell(10, 'Зал', 7));
  book(tell(11, 'Кладовая', 7));
  const day = tell(12, 'Кладовая', 8, {is_correction: true, was_qty: 7});
  const [line, used] = [day.start.items[0]!, day.start.writeoffs[0]!];
  expect(toldBefore(db, day, used).known).toMatchObject([{room: 'Кладовая', qty: 7, is: {qty: 8}}]);
  const {taken} = formToCorrect(db, line, toldBefore(db, day, line).clear!, deps);
  expect(toldOfTaken(day, line, taken)).toEqual([used]);
});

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

test('what was booked on another object by mistake opens as it is', () => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  const tell = (at: string, work: string, qty: number, room: string, object?: string) =>
    book(dictate(at, [[work, qty]], [], {room}, object)());
  tell('2026-03-09T10:00:00.000Z', garageSocket, 24, 'коридор', garage);
  tell('2026-03-08T10:00:00.000Z', socket, 25, 'кухня');
  const told = {room: 'коридор', work_date: '2026-03-09', site: 'Дом'};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 0, {is_correction: true}]], [], told)();
  const {clear} = toldBefore(db, day, day.start.items[0]!);
  expect(clear).toMatchObject({object: 'Гараж', qty: 24, is: {qty: 24, room: 'Коридор'}});
});

test('a work that came to its object with the rest of its record has nothing to lose there', () => {
  const {db, deps, garage, socket, breaker, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[garageSocket, 24]], [], {}, garage)());
  const wrong: Told = [[socket, 0, {is_correction: true}], [breaker, 0, {is_correction: true}]]; // prettier-ignore
  const day = dictate('2026-03-10T10:00:00.000Z', wrong, [], {
    site: 'Дом',
    work_date: '2026-03-09',
  })();
  const there = () => toldBefore(db, day, day.start.items[0]!).clear;
  expect(there()).toMatchObject({object: 'Гараж', is: {qty: 24}});
  deps.at('2026-03-10T11:00:00.000Z');
  const items = [{object_work_id: socket, qty: 24, price: 300_00}];
  const moved = {object_id: day.object.id, work_date: '2026-03-09', items, writeoffs: []};
  updateOutput(db, listOutputs(db)[0]!.id, moved, deps);
  expect(there()).toMatchObject({object: 'Дом', is: {qty: 24}});
});

test('a room that was wrong leads to its record without naming a work', () => {
  const {db, socket, breaker, dictate, book} = openToldDays();
  const tell = (day: string, room: string) =>
    book(dictate(`2026-03-0${day}T10:00:00.000Z`, [[socket, 8], [breaker, 2]], [], {room})()); // prettier-ignore
  tell('7', 'Четвёртая');
  tell('8', 'Четвёртая');
  tell('8', 'Третья');
  const wrong = {is_correction: true, was_room: 'четвёртая', room: 'пятая'};
  const told: Told = [['', 1, wrong]];
  const day = dictate('2026-03-10T10:00:00.000Z', told, [], {work_date: '2026-03-08'})();
  const [line] = openCorrections(db, day.start.items);
  const {known, clear} = toldBefore(db, day, line!);
  expect(known).toHaveLength(2);
  expect(clear).toMatchObject({day: '2026-03-08', room: 'Четвёртая', is: {room: 'Пятая'}});
  expect(clear!.is.qty).toBe(clear!.qty);
});

test.each([
  ['named with the wrong one', '2026-03-09', 0, {day: '2026-03-08', qty: 12}],
  ['named with a figure, too', '2026-03-09', 10, {day: '2026-03-08', qty: 10}],
  ['named alone', undefined, 0, {day: '2026-03-09', qty: 12}],
])('a day that was wrong takes no work away: %s', (_, was_date, qty, is) => {
  const {db, deps, socket, dictate, book} = openToldDays();
  const room = {room: 'кухня'};
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 12]], [], room)());
  const line = {is_correction: true, was_date};
  const told = {...room, work_date: '2026-03-08'};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, qty, line]], [], told)();
  const {clear} = toldBefore(db, day, day.start.items[0]!);
  expect(clear?.is).toMatchObject(is);
  const {id: editId, card: lineId} = clear!;
  const opened = {editId, lineId, qty: String(is.qty), workDate: is.day};
  expect(openOutput(db, opened, deps.now().slice(0, 10))?.start.entry).toMatchObject({
    date: formatDate(is.day),
    qty: {[socket]: String(is.qty)},
  });
});

test.each([
  ['room', {was_room: 'касса', room: 'кухня'}, {}, ['Дом Касса 1500 ₽', 'Дом Кухня 300 ₽']],
  [
    'object',
    {was_room: 'касса', room: 'десятая'},
    {site: 'в гараже'},
    ['Гараж Десятая 300 ₽', 'Дом Касса 1500 ₽'],
  ],
  [
    'day',
    {was_date: '2026-03-09'},
    {work_date: '2026-03-08'},
    ['Дом Касса 1500 ₽', 'Дом Касса 300 ₽'],
  ],
])(
  'of a record with several works only that goes to another %s which he names',
  (place, wrong, told, right) => {
    const {db, deps, socket, breaker, dictate, book} = openToldDays();
    const works: Told = [[socket, 5], [breaker, 1]]; // prettier-ignore
    book(dictate('2026-03-09T10:00:00.000Z', works, [], {room: 'касса'})());
    const line = {is_correction: true, ...wrong};
    const day = dictate('2026-03-10T10:00:00.000Z', [[breaker, 0, line]], [], told)();
    const [waiting] = openCorrections(db, day.start.items);
    const {clear} = toldBefore(db, day, waiting!);
    const stays = staysThere(db, clear!).map(({name}) => name);
    expect(stays).toEqual(place === 'object' ? ['Розетка'] : []);
    deps.at('2026-03-10T11:00:00.000Z');
    const {to, params} = formToCorrect(db, waiting!, clear!, deps);
    const gone = {...waiting!, corrects: {record: params.editId, to}};

    // Whoever saves the record as it was has not corrected it.
    deps.at('2026-03-10T12:00:00.000Z');
    save(db, openOutput(db, {editId: params.editId}, '2026-03-10')!, deps);
    expect(openCorrections(db, [gone])).toHaveLength(1);
    deps.at('2026-03-10T13:00:00.000Z');
    const [editId] = standing(db, 'output', [params.editId]);
    save(db, openOutput(db, {...params, editId}, '2026-03-10')!, deps);
    expect(openCorrections(db, [gone])).toEqual([]);
    const records = listOutputs(db).map(({object_name, note, total}) => {
      return `${object_name} ${note} ${total / 100} ₽`;
    });
    expect(records.sort()).toEqual(right);
  },
);

test('an object that was wrong leads to the records of that day without naming a work', () => {
  const {db, garage, socket, breaker, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[garageSocket, 9]], [], {}, garage)());
  book(dictate('2026-03-08T10:00:00.000Z', [[socket, 8], [breaker, 2]], [])()); // prettier-ignore
  const told: Told = [['', 0, {is_correction: true}]];
  const day = dictate('2026-03-10T10:00:00.000Z', told, [], {
    site: 'Дом',
    work_date: '2026-03-09',
  })();
  const [line] = openCorrections(db, day.start.items);
  const {known} = toldBefore(db, day, line!);
  expect(known.map(one => [one.object, one.qty === one.is.qty])).toEqual([
    ['Гараж', true],
    ['Дом', true],
  ]);
});

test('a day on the wrong object goes to the right one with all its rooms, and leaves nothing there', () => {
  const {db, deps, house, garage, socket, garageSocket, tape, dictate, book} = openToldDays();
  const works: Told = [[socket, 5, {room: 'кухня'}], [socket, 8, {room: 'зал'}]]; // prettier-ignore
  book(dictate('2026-03-09T10:00:00.000Z', works, [])());
  book(dictate('2026-03-09T15:00:00.000Z', [], [[tape, 3]])());
  // Half of the day was on the right one.
  book(dictate('2026-03-09T18:00:00.000Z', [[garageSocket, 2]], [], {}, garage)());
  const told = {site: 'в гараже', work_date: '2026-03-09'};
  const day = dictate('2026-03-10T10:00:00.000Z', [['', 0, {is_correction: true}]], [], told)();
  const [line] = openCorrections(db, day.start.items);
  const wrong = () => {
    const {known, clear} = toldBefore(db, day, line!);
    expect(clear).toBeUndefined();
    return {known, left: known.filter(one => one.object_id === house)};
  };
  for (const isMore of [true, true, false]) {
    const {known, left} = wrong();
    deps.at(`2026-03-10T1${4 - left.length}:00:00.000Z`);
    const [first] = left;
    expect(goesOn(first!, known)).toBe(isMore);
    const {params} = formToCorrect(db, line!, first!, deps);
    if (first!.by_hand) {
      const {edited, start, date} = openWriteoff(db, first!.id, params)!;
      const material = {material_id: tape, qty: 3, object_id: start.place, for_date: date};
      updateWriteoff(db, edited!.id, material, deps);
    } else save(db, openOutput(db, params, '2026-03-10')!, deps);
  }
  expect(wrong().left).toEqual([]);
});

test('works of one record that goes to its right object as a whole are corrected together', () => {
  const {db, deps, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5], [breaker, 2]], [])()); // prettier-ignore
  const wrong = [socket, breaker].map((id): Told[0] => [id, 0, {is_correction: true}]);
  const told = {site: 'в гараже', work_date: '2026-03-09'};
  const day = dictate('2026-03-10T10:00:00.000Z', wrong, [], told)();
  const [line] = day.start.items;
  const first = toldBefore(db, day, line!).clear!;
  const along = goesAlong(db, day, first);
  const {to, params} = formToCorrect(db, line!, first, deps, true);
  const gone = along.map(one => ({...one, corrects: {...one.corrects, record: params.editId, to}}));
  expect(openCorrections(db, gone)).toHaveLength(2);
  deps.at('2026-03-10T11:00:00.000Z');
  save(db, openOutput(db, params, '2026-03-10')!, deps);
  expect(openCorrections(db, gone)).toEqual([]);
});

test.each([
  ['назвал сам', 36, '10'],
  ['назвал сам', 0, undefined],
  ['по норме', 36, undefined],
])('cable «%s», with the volume corrected to %i, is %s m', (reason, volume, left) => {
  const {db, deps, socket, cable, dictate, book} = openToldDays();
  const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
  upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 0.25}, deps);
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 40]], [[cable, 10, {reason}]])());
  const wrong = {is_correction: true, was_qty: 40};
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, volume, wrong]], [])();
  const [line] = day.start.items;
  const {params} = formToCorrect(db, line!, toldBefore(db, day, line!).clear!, deps);
  const {wo, woFor} = openOutput(db, params, '2026-03-10')!.start.entry;
  expect([wo[cable], woFor]).toEqual([left, {}]);
});

test.each([
  ['Установка розетки', 'a work of its own', {sockets: '8', boxes: '10'}],
  ['Установка подрозетника', 'a work of its own', {sockets: '10', boxes: '8'}],
  ['Установка розетки', 'the same work', {sockets: '8', boxes: '10'}],
])('«%s» takes only its own parts along, with as many boxes told as %s', (said, as, right) => {
  const {db, deps, socket, breaker, cable, tape, dictate, book} = openToldDays();
  const works = [
    [socket, 'Установка розетки'],
    [as === 'the same work' ? socket : breaker, 'Установка подрозетника'],
  ].map(([id, work_name]): Told[0] => [id!, 10, {work_name}]);
  const used: Told = [
    [cable, 10, {material_name: 'Розетка белая'}],
    [tape, 10, {material_name: 'Подрозетник'}],
  ];
  const before = dictate('2026-03-09T17:00:00.000Z', works, used)();
  const correct = () => {
    const wrong = {work_name: said, is_correction: true, was_qty: 10};
    const [id] = works.find(([, , told]) => Object.values(told!).includes(said))!;
    const day = dictate('2026-03-10T17:00:00.000Z', [[id, 8, wrong]], [])();
    const [line] = day.start.items;
    return [line!, toldBefore(db, day, line!).known[0]!] as const;
  };
  correctDraft(db, ...correct(), deps);
  const waiting = openDictation(db, before.job.id)!.start.writeoffs;
  expect(waiting.map(({qty}) => qty)).toEqual([right.sockets, right.boxes]);
  book(before);
  const {params} = formToCorrect(db, ...correct(), deps);
  const {wo} = openOutput(db, params, '2026-03-10')!.start.entry;
  expect([wo[cable], wo[tape]]).toEqual([right.sockets, right.boxes]);
});

test('as many sockets of another room stay when those of one are corrected in a draft', () => {
  const {db, deps, socket, cable, dictate} = openToldDays();
  const inRooms: Told = ['Кухня', 'Зал'].map(room => [socket, 10, {room}]);
  const used = inRooms.map(([, qty, more]): Told[0] => [cable, qty, more]);
  const before = dictate('2026-03-09T17:00:00.000Z', inRooms, used)();
  const wrong = {is_correction: true, was_qty: 10, room: 'Кухня'};
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 8, wrong]], [])();
  const [line] = day.start.items;
  correctDraft(db, line!, toldBefore(db, day, line!).clear!, deps);
  const {items, writeoffs} = openDictation(db, before.job.id)!.start;
  expect([items, writeoffs].map(lines => lines.map(({qty}) => qty))).toEqual([
    ['8', '10'],
    ['8', '10'],
  ]);
});

test('what he has put in follows its corrected work, too, before its receipt is booked', () => {
  const {db, deps, house, socket, material, buy, dictate} = openToldDays();
  const used: Told = [['', 2, {material_name: 'Розетка', unit: 'м', reason: 'поставил'}]];
  const before = dictate('2026-03-09T17:00:00.000Z', [[socket, 2]], used)();
  const wrong = {is_correction: true, was_qty: 2};
  const day = dictate('2026-03-09T18:00:00.000Z', [[socket, 1, wrong]], [])();
  const [line] = day.start.items;
  correctDraft(db, line!, toldBefore(db, day, line!).clear!, deps);
  deps.at('2026-03-09T19:00:00.000Z');
  const card = material({name: 'Розетка', unit: 'м'});
  buy(card, 2, 180_00, house);
  const {writeoffs} = openDictation(db, before.job.id)!.start;
  expect(writeoffs).toMatchObject([{include: true, material_id: card, qty: '1'}]);
});

test('of two parts that were put in as one work, only the corrected one follows it', () => {
  const {db, deps, socket, cable, tape, dictate, book} = openToldDays();
  const parts: Told = [
    [socket, 10, {unit: 'м'}],
    [socket, 5, {unit: 'м'}],
  ];
  book(dictate('2026-03-09T17:00:00.000Z', parts, [[cable, 10], [tape, 5]])()); // prettier-ignore
  const wrong = {is_correction: true, was_qty: 10};
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 8, wrong]], [])();
  const [line] = day.start.items;
  const {params} = formToCorrect(db, line!, toldBefore(db, day, line!).clear!, deps);
  const {qty, wo} = openOutput(db, params, '2026-03-10')!.start.entry;
  expect([qty[socket], wo[cable], wo[tape]]).toEqual(['13', '8', '5']);
});

test.each([
  ['м', '9'],
  ['шт', '90'],
])('cable told in «%s» with the very figure of its work is corrected to %s', (unit, left) => {
  const {db, deps, socket, cable, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 90, {unit}]], [[cable, 90]])());
  const wrong = {is_correction: true, was_qty: 90};
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 9, wrong]], [])();
  const [line] = day.start.items;
  const {params} = formToCorrect(db, line!, toldBefore(db, day, line!).clear!, deps);
  expect(openOutput(db, params, '2026-03-10')!.start.entry.wo[cable]).toBe(left);
});

test.each([
  [13, false],
  [0, true],
])(
  'cable named in place of the norm’s, with the volume corrected to %i, is doubted: %s',
  (volume, isAsked) => {
    const {db, deps, socket, cable, material, buy, dictate, book} = openToldDays();
    const work_type_id = workTypes(db, [{object_work_id: socket, qty: 1}]).get(socket)!;
    upsertNorm(db, {work_type_id, material_id: cable, qty_per_unit: 1.05}, deps);
    const thick = material({name: 'Кабель толстый'});
    buy(thick, 100, 90_00);
    book(dictate('2026-03-09T17:00:00.000Z', [[socket, 30]], [[thick, 35]])());
    const wrong = {is_correction: true, was_qty: 30};
    const day = dictate('2026-03-10T17:00:00.000Z', [[socket, volume, wrong]], [])();
    const [line] = day.start.items;
    const {params} = formToCorrect(db, line!, toldBefore(db, day, line!).clear!, deps);
    const {wo, woFor = {}} = openOutput(db, params, '2026-03-10')!.start.entry;
    expect([wo[thick], thick in woFor]).toEqual(['35', isAsked]);
  },
);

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

test('a record is chosen only where something that he names is true of it', () => {
  const {db, garage, socket, garageSocket, dictate, book} = openToldDays();
  book(dictate('2026-03-08T10:00:00.000Z', [[garageSocket, 9]], [], {}, garage)());
  const told = {room: 'кухня', work_date: '2026-03-09'};
  const day = dictate('2026-03-10T10:00:00.000Z', [[socket, 0, {is_correction: true}]], [], told)();
  const {known, clear} = toldBefore(db, day, day.start.items[0]!);
  expect([known.length, clear]).toEqual([1, undefined]);
});

test.each([
  ['the sum of a room', 'зал', 16, [6, 11]],
  ['one of its portions', 'зал', 9, [9, 9]],
  ['the sum of the day', undefined, 24, [6, 11]],
])('without the old figure the nearest is meant: %s', (_, room, qty, right) => {
  const {db, socket, dictate, book} = openToldDays();
  const tell = (volume: number, where: string) =>
    book(dictate('2026-03-09T10:00:00.000Z', [[socket, volume]], [], {room: where})());
  tell(8, 'кухня');
  tell(10, 'зал');
  tell(5, 'зал');
  const told = {work_date: '2026-03-09', room};
  const correction: Told = [[socket, qty, {is_correction: true}]];
  const day = dictate('2026-03-10T10:00:00.000Z', correction, [], told)();
  const {known} = toldBefore(db, day, day.start.items[0]!);
  const ofHall = known.filter(one => one.room === 'Зал');
  expect(ofHall.map(({is}) => is.qty)).toEqual(right);
});

test.each([13, null])(
  'a room that took several days is corrected by its sum, told as %s',
  was_qty => {
    const {db, socket, dictate, book} = openToldDays();
    const tell = (day: number, qty: number, room: string) =>
      book(dictate(`2026-03-0${day}T10:00:00.000Z`, [[socket, qty]], [], {room})());
    tell(5, 5, 'Двенадцатая');
    tell(7, 8, 'Двенадцатая');
    tell(7, 9, 'Третья');
    const told: Told = [[socket, 12, {is_correction: true, was_qty}]];
    const day = dictate('2026-03-10T10:00:00.000Z', told, [], {room: 'Двенадцатая'})();
    const {known} = toldBefore(db, day, day.start.items[0]!);
    expect(known.slice(0, 2)).toMatchObject([
      {qty: 8, is: {qty: 7}},
      {qty: 5, is: {qty: 4}},
    ]);
  },
);

test.each([
  ['of that day', null, {work_date: '2026-03-09'}],
  ['of some day', null, {}],
  ['of its room, with an old figure that is nearer to that of all rooms', 19, {room: 'Кухня'}],
])('the right figure %s is no sum of others', (_, was_qty, told) => {
  const {db, house, socket, work, dictate} = openToldDays();
  const rooms = [['2026-03-08', 12, 'Кухня'], ['2026-03-09', 8, 'Кухня'], ['2026-03-09', 14, 'Зал']] as const; // prettier-ignore
  for (const [work_date, qty, note] of was_qty ? rooms.slice(1) : rooms.slice(0, 2)) {
    work(house, socket, {work_date, note, items: [{object_work_id: socket, qty}]});
  }
  const right: Told = [[socket, 15, {is_correction: true, was_qty}]];
  const day = dictate('2026-03-10T10:00:00.000Z', right, [], told)();
  const [first] = toldBefore(db, day, day.start.items[0]!).known;
  expect(first).toMatchObject({qty: 8, is: {qty: 15}});
});

test.each([
  ['its day', 20, {work_date: '2026-03-09'}],
  ['its figure alone', 20, {}],
  ['its room, too', 20, {room: 'Туалет'}],
  ['its room alone', null, {room: 'Туалет'}],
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

const isLast = (day: number, qty: number) => ({clear: {day: `2026-03-0${day}`, is: {qty}}});

test.each<[string, rooms: string[], last: number, total: number, right: object | null]>([
  ['of a room', ['Кухня', 'Кухня', 'Кухня'], 15, 30, isLast(9, 12)],
  ['of days without a room', ['', '', 'Кухня'], 15, 30, isLast(9, 12)],
  ['without its room', ['Кухня', 'Кухня'], 15, 30, isLast(9, 12)],
  ['of two rooms', ['Кухня', 'Зал'], 15, 30, {known: [{is: {qty: 12}}, {is: {qty: 15}}], clear: undefined}], // prettier-ignore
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
    for (const line of [...told.start.items, ...told.start.writeoffs]) {
      expect(line.include).toBe(right === null);
      if (right) expect(toldBefore(db, told, line)).toMatchObject(right);
    }
  },
);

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

test('one of two cables that were laid as one work is corrected by its own figure', () => {
  const {db, socket, cable, tape, dictate, book} = openToldDays();
  book(dictate('2026-03-07T17:00:00.000Z', [[socket, 20]], [])());
  book(dictate('2026-03-08T17:00:00.000Z', [[socket, 75]], [[cable, 40], [tape, 35]])()); // prettier-ignore
  const wrong = {is_correction: true, was_qty: 35};
  const day = dictate('2026-03-10T17:00:00.000Z', [[socket, 25, wrong]], [[tape, 25, wrong]])();
  expect(toldBefore(db, day, day.start.items[0]!).clear).toMatchObject({qty: 75, is: {qty: 65}});
});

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
  const form = formToCorrect(db, day.start.writeoffs[0]!, evening, deps);
  expect(openWriteoff(db, evening.id, form.params)?.start.qty).toBe('4');
  const gone = [{...day.start.writeoffs[0]!, corrects: {record: evening.id}}];
  expect(openCorrections(db, gone)).toHaveLength(1);
  const material = {material_id: cable, qty: 4, object_id: day.object.id};
  updateWriteoff(db, evening.id, {...material, for_date: evening.day}, deps);
  expect(openCorrections(db, gone)).toEqual([]);
  const params = {editId: noon.id, lineId: noon.card, qty: '3', room: 'Зал'};
  const {entry} = openOutput(db, params, '2026-03-10')!.start;
  expect(entry).toMatchObject({qty: {[socket]: '5'}, wo: {[cable]: '3'}, note: 'Зал'});
});

test.each([
  ['кг', 30, 30],
  // What a sack holds only he knows: he types it in the record.
  ['мешок', 2, 25],
])('material that is corrected in «%s», %d of it, is to be %d кг', (unit, qty, right) => {
  const {db, material, buy, dictate, book} = openToldDays();
  const putty = material({name: 'Шпаклёвка', unit: 'кг'});
  buy(putty, 100, 25_00);
  book(dictate('2026-03-09T17:00:00.000Z', [], [[putty, 25, {unit: 'кг'}]])());
  const wrong: Told = [[putty, qty, {unit, is_correction: true, was_qty: 1}]];
  const day = dictate('2026-03-10T08:00:00.000Z', [], wrong)();
  const {known} = toldBefore(db, day, day.start.writeoffs[0]!);
  expect(known.map(one => [one.qty, one.is.qty])).toEqual([[25, right]]);
});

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

test.each([
  ['', 12],
  [' without its volume', 0],
])('another work takes the place of the wrong one%s, with the material of its record', (_, qty) => {
  const {db, deps, socket, breaker, cable, tape, dictate, book} = openToldDays();
  const used: Told = [[cable, 5], [tape, 1]]; // prettier-ignore
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 12]], used, {room: 'ванная'})());
  const [yesterday, today] = [{work_date: '2026-03-09'}, {work_date: '2026-03-10'}];
  const wrong = {is_correction: true, work_name: 'Розетка', ...yesterday};
  const told: Told = [[socket, 0, wrong], [breaker, qty, yesterday], [breaker, 3, today]]; // prettier-ignore
  const day = dictate('2026-03-10T17:00:00.000Z', told, [], {room: 'ванная'})();
  const [line] = day.start.items;
  expect(day.start.items).toMatchObject([{include: false, work_match: breaker}]);
  const right = toldBefore(db, day, line!).clear!;
  const {params} = formToCorrect(db, line!, right, deps);
  const opened = openOutput(db, params, '2026-03-10')!;
  expect(opened.start.entry).toMatchObject({
    qty: {[breaker]: '12'},
    wo: {[cable]: '5', [tape]: '1'},
  });
  const record = {corrects: {...line!.corrects, record: params.editId}};
  storeDraft(db, day.job.id, {...day.start, items: changedLine(day.start.items, line!.key, record)}, deps); // prettier-ignore
  deps.at('2026-03-10T18:00:00.000Z');
  save(db, opened, deps);
  expect(closeDone(db, day.job.id, deps)).toBe(true);
  expect(listOutputs(db).map(({note, total}) => [note, total])).toEqual([['Ванная', 3600_00]]);
});

test('a work of another room takes the place of none', () => {
  const {socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T17:00:00.000Z', [[socket, 12]], [], {room: 'ванная'})());
  const wrong = {is_correction: true, work_name: 'Розетка', room: 'ванная'};
  const told: Told = [[socket, 0, wrong], [breaker, 12, {room: 'кухня'}]]; // prettier-ignore
  const {start} = dictate('2026-03-10T17:00:00.000Z', told, [])();
  expect(start.items.map(({include}) => include)).toEqual([false, true]);
});

test('a correction that was left without saving stays open, whatever else its record gets', () => {
  const {db, deps, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 5], [breaker, 2]], [])()); // prettier-ignore
  const works = [socket, breaker].map((id): Told[0] => [id, 7, {is_correction: true}]);
  const day = dictate('2026-03-10T17:00:00.000Z', works, [])();
  const [record] = listOutputs(db);
  const gone = changedLine(day.start.items, 0, {corrects: {record: record!.id}});
  storeDraft(db, day.job.id, {...day.start, items: gone}, deps);
  const back = openDictation(db, day.job.id)!.start;
  storeDraft(db, day.job.id, {...back, items: changedLine(back.items, 1, {corrects: {record: record!.id}})}, deps); // prettier-ignore
  deps.at('2026-03-10T18:00:00.000Z');
  const items = [{object_work_id: socket, qty: 5}, {object_work_id: breaker, qty: 7}]; // prettier-ignore
  updateOutput(db, record!.id, {...record!, items, writeoffs: []}, deps);
  const left = openCorrections(db, openDictation(db, day.job.id)!.start.items);
  expect(left.map(({work_match}) => work_match)).toEqual([socket]);
});

test.each([
  ['none', 0, null],
  ['as much as stands there', 12, 10],
])('a room of new work takes no work along that is corrected to %s', (_, qty, was_qty) => {
  const {db, socket, breaker, dictate, book} = openToldDays();
  book(dictate('2026-03-09T10:00:00.000Z', [[socket, 12]], [], {room: 'кухня'})());
  const works: Told = [[breaker, 8], [socket, qty, {is_correction: true, was_qty}]]; // prettier-ignore
  const day = dictate('2026-03-10T17:00:00.000Z', works, [], {room: 'коридор'})();
  const [told] = toldBefore(db, day, day.start.items[1]!).known;
  expect(told!.is).toMatchObject({qty, room: 'Кухня'});
});

test('a room is the same one however it is called: none of its work was done, and it moves nowhere', () => {
  const {db, socket, dictate, book} = openToldDays();
  const tell = (room: string, qty: number) =>
    book(dictate('2026-03-09T10:00:00.000Z', [[socket, qty]], [], {room})());
  tell('26', 4);
  tell('кабинет 26', 12);
  tell('кабинет 28', 7);
  const find = (qty: number, was_qty: number | null) => {
    const told: Told = [[socket, qty, {is_correction: true, was_qty, room: '26'}]];
    const day = dictate('2026-03-10T17:00:00.000Z', told, [])();
    return toldBefore(db, day, day.start.items[0]!).known.map(({room, is}) => [
      room,
      is.room,
      is.qty,
    ]);
  };
  const [first, second] = find(0, null);
  expect([first, second]).toEqual([
    ['Кабинет 26', 'Кабинет 26', 0],
    ['26', '26', 0],
  ]);
  // The sum of the room.
  expect(find(15, 16)[0]).toEqual(['Кабинет 26', 'Кабинет 26', 11]);
});

type Days = ReturnType<typeof openToldDays>;

test.each<[string, (days: Days, record: string) => void]>([
  [
    "a crew's, whose pay goes with it",
    ({deps, db}, id) => {
      const origin = {request_id: uuid(1), member_id: uuid(2), created_at: deps.now()};
      addToJournal(db, origin, [{entity: 'outputs', id}]);
    },
  ],
  [
    'one with which material came from another object',
    ({db, deps, garage}, id) => {
      const saved = getOutputForEdit(db, id)!;
      const input = {...saved.output, ...asSaved(saved), object_id: garage};
      deps.at('2026-03-09T12:00:00.000Z');
      updateOutput(db, id, input, deps, planOutputMove(db, saved.items, garage));
    },
  ],
])('a record is not torn apart that is %s', (_, bind) => {
  const days = openToldDays();
  const {db, deps, garage, socket, breaker, cable, buy, dictate, book} = days;
  const works: Told = [[socket, 5], [breaker, 1]]; // prettier-ignore
  const first = dictate('2026-03-09T10:00:00.000Z', works, [[cable, 3]])();
  buy(cable, 10, 60_00, first.object.id);
  book(first);
  bind(days, listOutputs(db)[0]!.id);
  const [record] = listOutputs(db);
  const site = record!.object_id === garage ? 'Дом' : 'в гараже';
  const wrong: Told = [[socket, 0, {is_correction: true}]];
  const day = dictate('2026-03-10T10:00:00.000Z', wrong, [], {site})();
  const [line] = openCorrections(db, day.start.items);
  const [told] = toldBefore(db, day, line!).known;
  expect(told!.is.object_id).not.toBe(record!.object_id);
  deps.at('2026-03-10T11:00:00.000Z');
  expect(formToCorrect(db, line!, told!, deps).params).toEqual({editId: record!.id});
  expect(listOutputs(db)).toHaveLength(1);
});

test.each([
  ['called like it', 'Шпаклёвка финишная', {}, 50],
  ['that its norm asks for, however much it was', 'Эмаль', {goes: 0.25}, 50],
  ['that both norms ask for, by its own', 'Эмаль', {goes: 0.25, stays: 1}, 6],
  ['that both have saved on, in proportion', 'Эмаль', {goes: 2, stays: 8}, 30],
  ['called like the other work', 'Розетка белая', {}, 0],
  ['that the norm of the other work asks for', 'Шпаклёвка', {stays: 1}, 0],
  ['of which nothing tells', 'Эмаль', {}, 0],
])('a work that goes to another object takes material along %s', (_, name, norms, goes) => {
  const {db, deps, house, socket, workType, priced, material, buy, dictate, book} = openToldDays();
  const {work_type_id: sockets} = objectWorksByIds(db, [socket])[0]!;
  const types = {stays: sockets, goes: workType('Шпаклёвка стен')};
  const putty = priced(house, 350_00, types.goes);
  const walls = priced(house, 10_00, workType('Обеспыливание стен'));
  const card = material({name});
  buy(card, 100, 40_00);
  for (const [work, qty_per_unit] of Object.entries(norms)) {
    upsertNorm(db, {work_type_id: types[work as keyof typeof types], material_id: card, qty_per_unit}, deps); // prettier-ignore
  }
  const works: Told = [[socket, 4], [walls, 1], [putty, 24]]; // prettier-ignore
  book(dictate('2026-03-09T10:00:00.000Z', works, [[card, 50]])());
  const wrong: Told = [[putty, 0, {is_correction: true}]];
  const day = dictate('2026-03-10T10:00:00.000Z', wrong, [], {
    site: 'в гараже',
    work_date: '2026-03-09',
  })();
  const [line] = openCorrections(db, day.start.items);
  const {clear} = toldBefore(db, day, line!);
  deps.at('2026-03-10T11:00:00.000Z');
  const {params} = formToCorrect(db, line!, clear!, deps);
  const used = (id: string) => getOutputForEdit(db, id)!.writeoffs.map(({qty}) => qty);
  const [left] = listOutputs(db).filter(({id}) => id !== params.editId);
  expect([used(params.editId), used(left!.id)]).toEqual([[goes], [50 - goes]].map(qtys => qtys.filter(Boolean))); // prettier-ignore
  expect(openOutput(db, params, '2026-03-10')!.start.entry.wo).toEqual(goes ? {[card]: String(goes)} : {}); // prettier-ignore
});
