/*
 * Walks through the questions asked once a price has been corrected while the old one still stands
 * in recorded work, in sent reports or in the default price list. openMistyped builds an object
 * with work recorded at a wrong price; its correct() changes the price, calls askAboutOldPrice and
 * returns the dialog on show, if any. answer() then presses a button by its text, after which a
 * case compares the stored prices and the callbacks that ran. changeAllPrices sets up the question
 * about many prices at once, through askAboutOldPrices. The dialog on show is shared by all cases,
 * so each has to close what it opens.
 */
import {afterEach, describe, expect, it, vi} from 'vitest';
import {stamp} from '#/db/deps';
import {objectWorks, workTypes} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {buildBrigadeMap, saveBrigadeMap} from '#/ledger/crews/brigade-map';
import {createCashOp} from '#/ledger/money/cash';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput} from '#/ledger/output/output-edits';
import {getOutputDetails, listOutputs} from '#/ledger/output/outputs';
import {
  addKnownWorkToObject,
  addObjectWork,
  listObjectPrice,
  setObjectWorkPrice,
} from '#/ledger/prices/object-price-list';
import {listWorkTypes, setWorkTypePrice} from '#/ledger/prices/work-types';
import {recordNow} from '#/ledger/trash/versions';
import {startLines} from '#/reports/lines/draft-lines';
import {changedReports} from '#/reports/lines/report-changes';
import {createReport} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {closeDialog, currentDialog, shownButtons} from '#/ui/dialogs/app-alert';
import {openWorkBooks} from '../../../tests/books/work-books';
import {askAboutOldPrice, askAboutOldPrices, correctedSince, mistypedOnObjects} from './old-price';

/**
 * Amounts are in hundredths of a rouble: 8000_00 is 8000 ₽, which the dialogs show with
 * non-breaking spaces.
 */
const MISTYPED = 8000_00;
const PRICE = 800_00;

/** «Тёплый пол» was typed at ten times its price, and recorded on two days: 4 and 2 m². */
function openMistyped({alsoDefault = true} = {}) {
  const books = openWorkBooks();
  const {db, deps, object, work, material, buy, at} = books;
  const house = object();
  const floor = {name: 'Тёплый пол', unit: 'м²', price: MISTYPED, alsoDefault} as const;
  const line = addObjectWork(db, house, floor, deps);
  const cable = material();
  buy(cable, 100, 50);
  // The first record uses up 30 of the 100 bought, which lets a case see whether a correction
  // books the material twice.
  const writeoffs = [{material_id: cable, qty: 30}];
  const recorded = [
    work(house, line, {items: [{object_work_id: line, qty: 4}], writeoffs, note: 'Кухня'}),
    work(house, line, {items: [{object_work_id: line, qty: 2}], work_date: '2026-03-11'}),
  ];

  deps.at('2026-03-12T08:00:00.000Z');
  const offerOthers = vi.fn((askOn: () => void) => askOn());
  const openReports = vi.fn();
  const done = vi.fn();
  const correct = (price = PRICE, on = house) => {
    // The row is read before the price is written, since old_price must be what stood there until
    // now.
    const [listed] = listObjectPrice(db, on);
    setObjectWorkPrice(db, listed!.object_work_id, price, deps);
    const corrected = {...listed!, old_price: listed!.price, price};
    // Runs the write at once and reports success, so no case here covers a write that fails.
    const attempt = (write: () => void) => {
      write();
      return true;
    };
    askAboutOldPrice(db, corrected, {deps, attempt, offerOthers, openReports, done});
    return currentDialog();
  };
  const prices = () => ({
    default: listWorkTypes(db).map(type => type.default_price),
    work: listOutputs(db).map(({total}) => total),
  });
  return {
    ...books,
    house,
    line,
    recorded,
    offerOthers,
    openReports,
    done,
    correct,
    prices,
    cable: () => at(cable, null),
  };
}

function answer(text: string): void {
  const dialog = currentDialog()!;
  const button = dialog.buttons.find(shown => shown.text === text);
  if (!button) throw new Error(`No «${text}» in ${dialog.buttons.map(shown => shown.text).join()}`);
  closeDialog(dialog.id, button);
}

// Fails a case that leaves a question open, which would otherwise still be on show in the next
// one.
afterEach(() => {
  expect(currentDialog()).toBeNull();
});

describe('after the price of an object was corrected', () => {
  // The columns are the button, the default prices afterwards, the totals of the records, and how
  // often the price was offered to other objects. That offer comes only with a corrected default
  // price.
  it.each([
    ['Исправить записанную работу', [MISTYPED], [1600_00, 3200_00], 0],
    ['Исправить и прайс по умолчанию', [PRICE], [1600_00, 3200_00], 1],
    ['Оставить: новая цена на будущее', [MISTYPED], [16000_00, 32000_00], 0],
  ])('«%s» does so, and touches nothing else', (text, inDefault, work, told) => {
    const {db, correct, prices, offerOthers, done, recorded, cable, object, priced} =
      openMistyped();
    priced(object('Баня'), MISTYPED, listWorkTypes(db)[0]!.id);
    expect(correct()).toMatchObject({
      title: '«Тёплый пол»: старая цена осталась',
      message: [
        '8\u00a0000\u00a0₽ за м² ещё стоит здесь:',
        '• записанная работа, 6\u00a0м²: 48\u00a0000\u00a0₽, станет 4\u00a0800\u00a0₽',
        '• прайс по умолчанию, с него начнётся следующий объект',
      ].join('\n'),
    });
    answer(text);
    expect(prices()).toEqual({default: inDefault, work});
    expect(offerOthers).toHaveBeenCalledTimes(told);
    expect(done).toHaveBeenCalledOnce();
    // 100 bought less 30 used leaves 70: correcting a price must not use the cable up again.
    expect(cable()).toEqual([70, 0]);
    // Each record goes on as itself.
    const now = recorded.map(id => recordNow(db, 'output', id));
    expect(now.map(id => getOutputDetails(db, id).items.map(({qty}) => qty))).toEqual([[4], [2]]);
    expect(listOutputs(db).map(({note}) => note)).toEqual([null, 'Кухня']);
  });

  // Three of the four records have to stay: 4 m² fall into the billed days up to 10 March, 1 m² is
  // on another object, and 1 m² has its own price of 700 ₽. Only the 2 m² of 11 March go from 16
  // 000 ₽ to 1 600 ₽.
  it('asks of work in no bill that was sent, on this object and at the very price', () => {
    const {db, deps, house, line, object, priced, work, correct, prices} = openMistyped({
      alsoDefault: false,
    });
    const [other] = [object('Баня')];
    work(other, priced(other, MISTYPED, listObjectPrice(db, house)[0]!.work_type_id), {});
    work(house, line, {items: [{object_work_id: line, qty: 1, price: 700_00}]});
    const bill = {
      ...stamp(deps),
      object_id: house,
      sent_at: deps.now(),
      total_billed: 1,
      total_fact: 1,
    };
    db.insert(reports)
      .values({...bill, period_from: '2026-03-01', period_to: '2026-03-10'})
      .run();
    expect(correct()?.message).toContain('2\u00a0м²: 16\u00a0000\u00a0₽, станет 1\u00a0600\u00a0₽');
    answer('Исправить записанную работу');
    expect(prices().work.sort()).toEqual([1600_00, 32000_00, 700_00, MISTYPED].sort());
  });

  it.each([
    ['Исправить отправленный отчёт', [1600_00, 3200_00], 1],
    ['Оставить: новая цена на будущее', [16000_00, 32000_00], 0],
  ])('tells of a bill that went out at the old one: «%s»', (text, work, opened) => {
    const {db, deps, house, correct, prices, openReports, done} = openMistyped({
      alsoDefault: false,
    });
    const total = {total_billed: 48000_00, total_fact: 48000_00};
    const bill = {...stamp(deps), ...total, object_id: house, sent_at: deps.now()};
    const days = {period_from: '2026-03-01', period_to: '2026-03-11'};
    db.insert(reports)
      .values({...bill, ...days})
      .run();
    expect(correct()?.message).toBe(
      [
        '8\u00a0000\u00a0₽ за м² ещё стоит здесь:',
        '• отправленный отчёт за 01.03.2026 - 11.03.2026, 6\u00a0м²: 48\u00a0000\u00a0₽, станет 4\u00a0800\u00a0₽ только с новой версией',
      ].join('\n'),
    );
    answer(text);
    expect(prices().work).toEqual(work);
    expect(openReports.mock.calls.flat(2)).toHaveLength(opened);
    // The questions end in one of two ways: openReports takes over where the bill is to be
    // corrected, and done is called where nothing more follows.
    expect(done).toHaveBeenCalledTimes(1 - opened);
  });

  // The 1 m² has a day inside the billed period but was recorded after sending, so it is listed
  // beside the bill's 6 m². Correcting it leaves the billed records at 16 000 ₽ and 32 000 ₽.
  it('names the bill with what is in it, and beside it what was recorded since for its days', () => {
    const {db, deps, house, line, work, correct, prices} = openMistyped({alsoDefault: false});
    const days = {from: '2026-03-01', to: '2026-03-11'};
    const id = createReport(db, house, period => startLines(db, house, period), deps);
    sendReport(db, id, {period: days, lines: startLines(db, house, days), format: 'pdf'}, deps);
    deps.at('2026-03-12T09:00:00.000Z');
    work(house, line, {items: [{object_work_id: line, qty: 1}], work_date: '2026-03-11'});
    const message = correct()?.message;
    expect(message).toContain('• записанная работа, 1\u00a0м²: 8\u00a0000\u00a0₽');
    expect(message).toContain('11.03.2026, 6\u00a0м²: 48\u00a0000\u00a0₽');
    answer('Исправить записанную работу');
    expect(prices().work.sort()).toEqual([16000_00, 32000_00, PRICE].sort());
  });

  // Each row is a chain of answers with the prices it ends in. Correcting one place brings up the
  // next question about what is left, while a refusal ends the chain and keeps what was corrected
  // before it.
  it.each([
    [['Исправить прайс по умолчанию', 'Исправить отправленный отчёт'], [PRICE], [1600_00, 3200_00]],
    [['Исправить отправленный отчёт', 'Исправить прайс по умолчанию'], [PRICE], [1600_00, 3200_00]],
    [
      ['Исправить прайс по умолчанию', 'Оставить: новая цена на будущее'],
      [PRICE],
      [16000_00, 32000_00],
    ],
    [['Оставить: новая цена на будущее'], [MISTYPED], [16000_00, 32000_00]],
  ])(
    'asks about the bill and the default price until neither is left: %j',
    (answers, inDefault, work) => {
      const {db, deps, house, correct, prices, openReports, done} = openMistyped();
      const total = {total_billed: 48000_00, total_fact: 48000_00};
      const days = {period_from: '2026-03-01', period_to: '2026-03-11'};
      db.insert(reports)
        .values({...stamp(deps), ...total, ...days, object_id: house, sent_at: deps.now()})
        .run();
      correct();
      answers.forEach(answer);
      expect(prices()).toEqual({default: inDefault, work});
      const isBilledAnew = answers.includes('Исправить отправленный отчёт');
      expect(openReports).toHaveBeenCalledTimes(isBilledAnew ? 1 : 0);
      expect(done).toHaveBeenCalledTimes(isBilledAnew ? 0 : 1);
    },
  );

  // From 8000 ₽ to 800 ₽ counts as a slip and leads to the bill; from 8000 ₽ to 7000 ₽ counts as a
  // real change and finds no object.
  it.each([
    [PRICE, 'Дом'],
    [7000_00, null],
  ])(
    'a default price corrected to %d leads to the bills of the object that takes it over',
    (price, named) => {
      const {db, deps, house, line, prices, openReports} = openMistyped();
      const days = {from: '2026-03-01', to: '2026-03-11'};
      const id = createReport(db, house, period => startLines(db, house, period), deps);
      sendReport(db, id, {period: days, lines: startLines(db, house, days), format: 'pdf'}, deps);
      const [type] = listWorkTypes(db);
      const update = {work_type_id: type!.id, name: type!.name, old_price: MISTYPED, price};
      setWorkTypePrice(db, type!.id, price, deps);
      // No object is found until it has the new price itself: a change in the default list alone
      // is not yet a correction on the object.
      expect(mistypedOnObjects(db, update)).toEqual([]);
      setObjectWorkPrice(db, line, price, deps);
      const [found] = mistypedOnObjects(db, update);
      expect(found?.object_name ?? null).toBe(named);
      if (!found) return;
      const attempt = (write: () => void) => (write(), true);
      askAboutOldPrice(db, found, {deps, attempt, openReports, offerOthers: vi.fn()});
      expect(currentDialog()?.message).toContain('ещё стоит на «Дом»:\n• отправленный отчёт');
      answer('Исправить отправленный отчёт');
      expect(prices().work).toEqual([1600_00, 3200_00]);
    },
  );

  it('asks of the default price alone only where that was taken from this object', () => {
    const {db, deps, object, correct, prices, done} = openMistyped();
    const [type] = listWorkTypes(db);
    const sauna = object('Баня');
    addKnownWorkToObject(db, sauna, type!.id, MISTYPED, deps);
    // This object took the work from the default list, so its price doesn't put the default in
    // doubt, and it has no recorded work to ask about.
    expect(correct(PRICE, sauna)).toBeNull();
    for (const {id} of listOutputs(db)) deleteOutput(db, id, deps);
    expect(correct()?.message).not.toContain('записанная');
    answer('Исправить прайс по умолчанию');
    expect(prices().default).toEqual([PRICE]);
    expect(correct(900_00)?.message).toContain('по умолчанию');
    answer('Оставить: цена этого объекта');
    // The default is 800 ₽ by now and the object has 900 ₽, so going on to 950 ₽ leaves the old
    // price standing nowhere. done has run before and is cleared to count this call alone.
    done.mockClear();
    expect(correct(950_00)).toBeNull();
    expect(done).toHaveBeenCalledOnce();
  });
});

// The records are deleted first, so that only the default price is left to ask about. For the
// second round the object's price is put back to 8000 ₽, equal to the default again; now that a
// second object exists, the question must not come.
it('asks of a shipped default price that nobody has changed as long as there is one object', () => {
  const {db, deps, object, correct, line, recorded} = openMistyped();
  for (const id of recorded) deleteOutput(db, id, deps);
  db.update(workTypes).set({preset_key: 'floor'}).run();
  db.update(objectWorks).set({created_at: '2026-03-01T08:00:00.000Z'}).run();
  expect(correct(PRICE)?.message).toContain('по умолчанию');
  answer('Оставить: цена этого объекта');
  setObjectWorkPrice(db, line, MISTYPED, deps);
  object('Баня');
  expect(correct(PRICE)).toBeNull();
});

// The default list has the old price in all three cases, yet the first button must leave it alone
// and must not make a sent report differ from its records.
it.each<[string, {isDone?: boolean; isSent?: boolean}, string]>([
  ['recorded', {}, 'Исправить записанную работу'],
  ['billed', {isSent: true}, 'Оставить: новая цена на будущее'],
  ['in no record', {isDone: false}, 'Оставить: цена этого объекта'],
])(
  'answers first for this object alone where the work is %s',
  (_, {isDone = true, isSent = false}, first) => {
    const {db, deps, house, correct, prices, recorded} = openMistyped();
    if (!isDone) for (const id of recorded) deleteOutput(db, id, deps);
    const period = {from: '2026-03-01', to: '2026-03-11'};
    if (isSent) {
      const id = createReport(db, house, days => startLines(db, house, days), deps);
      sendReport(db, id, {period, lines: startLines(db, house, period), format: 'pdf'}, deps);
      const payment = {kind: 'in', category: 'customer_payment', amount: 48_000_00} as const;
      createCashOp(db, {...payment, op_date: '2026-03-12', object_id: house}, deps);
    }
    const dialog = correct()!;
    expect(shownButtons(dialog.buttons)[0]!.title).toBe(first);
    expect(dialog.message.includes('уже принял или оплатил')).toBe(isSent);
    answer(first);
    expect(prices().default).toEqual([MISTYPED]);
    expect(changedReports(db, house)).toEqual([]);
  },
);

// The buttons are those of a cut from 8000 ₽ to 800 ₽, but a rise to 9000 ₽ puts leaving the work
// first.
it('leaves the work done before a raise first: the old price may have been agreed on for one room', () => {
  const {correct, prices} = openMistyped();
  expect(shownButtons(correct(9000_00)!.buttons).map(({title}) => title)).toEqual([
    'Оставить: новая цена на будущее',
    'Исправить записанную работу',
    'Исправить и прайс по умолчанию',
  ]);
  answer('Оставить: новая цена на будущее');
  expect(prices().work).toEqual([16000_00, 32000_00]);
});

it('names the crews on the object, whose pay may be a share of the price', () => {
  const {db, deps, house, correct} = openMistyped();
  // The second crew is only invited. The pattern wants a full stop right after the first name, so
  // it fails if the invited crew is named as well.
  const crew = (name: string, invite = false) => ({id: name, name, objects: [house], invite});
  saveBrigadeMap(db, buildBrigadeMap([crew('Сергей'), crew('Коля', true)]), deps);
  expect(correct()?.message).toMatch(
    /оплата за ещё не принятую работу: «Сергей»\. За принятую останется прежней/,
  );
  answer('Исправить записанную работу');
});

// The bill went out at 8000 ₽. Correcting it reprices the records to 800 ₽, but no new version is
// sent, so putting 8000 ₽ back makes records and bill agree again. Only the records, 6 × 800 = 4
// 800 ₽, are left to ask about.
it('speaks of no bill that went out at the very price that is put back', () => {
  const {db, deps, house, correct, openReports} = openMistyped({alsoDefault: false});
  const days = {from: '2026-03-01', to: '2026-03-11'};
  const id = createReport(db, house, period => startLines(db, house, period), deps);
  const lines = startLines(db, house, days);
  sendReport(db, id, {period: days, lines, format: 'pdf'}, deps);
  expect(correct()?.message).toContain('отправленный отчёт');
  answer('Исправить отправленный отчёт');
  expect(openReports).toHaveBeenCalled();
  expect(correct(MISTYPED)?.message).toBe(
    [
      '800\u00a0₽ за м² ещё стоит здесь:',
      '• записанная работа, 6\u00a0м²: 4\u00a0800\u00a0₽, станет 48\u00a0000\u00a0₽',
    ].join('\n'),
  );
  answer('Исправить записанную работу');
  expect(changedReports(db, house)).toEqual([]);
});

it('asks nothing of a raise after the customer has paid at the old price', () => {
  const {db, deps, house, correct} = openMistyped({alsoDefault: false});
  const period = {from: '2026-03-01', to: '2026-03-11'};
  const id = createReport(db, house, days => startLines(db, house, days), deps);
  sendReport(db, id, {period, lines: startLines(db, house, period), format: 'pdf'}, deps);
  expect(correct(9000_00)?.message).toContain('отправленный отчёт');
  answer('Оставить: новая цена на будущее');
  // Going back to 8000 ₽ opens no dialog, as the work was left at that price and none has 9000 ₽.
  // The payment then covers the whole bill, 6 × 8000 ₽, and the same raise asks nothing.
  correct(MISTYPED);
  const payment = {kind: 'in', category: 'customer_payment', amount: 48_000_00} as const;
  createCashOp(db, {...payment, op_date: '2026-03-12', object_id: house}, deps);
  expect(correct(9000_00)).toBeNull();
});

// The bill has 12 000 ₽ typed over the recorded 8000 ₽. Raising the price to 12 000 ₽ brings the
// records up to what was billed, so the report doesn't count as changed and the billed sum stays.
it('speaks of no bill on which another price was typed, and asks for no new version of it', () => {
  const {db, deps, house, correct} = openMistyped({alsoDefault: false});
  const days = {from: '2026-03-01', to: '2026-03-11'};
  const id = createReport(db, house, period => startLines(db, house, period), deps);
  const lines = startLines(db, house, days).map(line =>
    line.kind === 'work' ? {...line, price_billed: 12_000_00, price_overridden: true} : line,
  );
  sendReport(db, id, {period: days, lines, format: 'pdf'}, deps);
  const revenue = getObjectFinance(db, house).billed;
  expect(correct(12_000_00)?.message).not.toContain('отчёт');
  answer('Исправить записанную работу');
  expect(changedReports(db, house)).toEqual([]);
  expect(getObjectFinance(db, house).billed).toBe(revenue);
});

/** «Работа 0» at 500 ₽ and «Работа 1» at 600 ₽ are recorded; then all prices change to so many hundredths. */
function changeAllPrices(share: number) {
  const {db, deps, object, work} = openWorkBooks();
  const house = object();
  // The third work changes its price too but is not recorded, so it must add nothing to the sums.
  const [socket, lamp] = [500_00, 600_00, 100_00].map((price, at) =>
    addObjectWork(db, house, {name: `Работа ${at}`, unit: 'шт', price}, deps),
  ) as [string, string];
  const both = [socket, lamp].map(object_work_id => ({object_work_id, qty: 1}));
  work(house, socket, {items: both, work_date: '2026-03-11'});
  work(house, lamp);
  // Taken before the loop, since correctedSince needs the old prices to compare with.
  const before = listObjectPrice(db, house);
  for (const {object_work_id, price} of before)
    setObjectWorkPrice(db, object_work_id, (price * share) / 100, deps);
  const attempt = (write: () => void) => (write(), true);
  askAboutOldPrices(db, correctedSince(db, house, before), {deps, attempt});
  return db;
}

// At 70 hundredths 500 ₽ becomes 350 ₽ and 600 ₽ becomes 420 ₽. The record with both works goes
// from 1 100 ₽ to 770 ₽ and the other from 600 ₽ to 420 ₽, together from 1 700 ₽ to 1 190 ₽.
it.each([
  ['Исправить записанную работу', [770_00, 420_00]],
  ['Оставить: новые цены на будущее', [1_100_00, 600_00]],
])('asks once about all work recorded before a discount was agreed on: «%s»', (text, totals) => {
  const db = changeAllPrices(70);
  expect(currentDialog()?.message.replaceAll('\u00a0', ' ')).toBe(
    'Без отчёта записано на 1 700 ₽, по новым ценам станет 1 190 ₽.',
  );
  answer(text);
  expect(listOutputs(db).map(({total}) => total)).toEqual(totals);
});

it.each([
  ['a discount', 70, 'Исправить записанную работу'],
  ['a raise', 110, 'Оставить: новые цены на будущее'],
])('after %s of all prices the likely answer comes first', (_, share, first) => {
  changeAllPrices(share);
  const {id, buttons} = currentDialog()!;
  const [likely] = shownButtons(buttons);
  expect(likely).toMatchObject({title: first, kind: 'primary'});
  // Closed without a button, as the order of the answers is all that matters here.
  closeDialog(id);
});
