import {beforeEach, describe, expect, it, test, vi} from 'vitest';
import type {ReportLine} from '#/domain';
import {buildReportModel, extraLine, factLines, inRoom} from '#/domain';
import {NONE_IN_PRICES} from '#/reports/lines/waiting-material';
import type {HandedOver} from '#/reports/records/handed-over';
import type {Report} from '#/reports/records/records';
import type {Ask} from '#/reports/session/questions';
import type {ReportSession} from '#/reports/session/transitions';
import {openSession} from '#/reports/session/transitions';
import {TOO_MUCH} from '../../../tests/books/books';
import type {AcceptanceSheet} from './acceptance';
import {acceptanceDate} from './acceptance';
import type {PressedReport, SendingSteps} from './sender';
import {reportSender} from './sender';
import type {SentVersion} from './sent-reports';

const TODAY = '2026-04-05';
/**
 * Has to come out unchanged in the version that is written.
 */
const READ_AT = '2026-04-05T09:00:00.000Z';
const MARCH = {from: '2026-03-01', to: '2026-03-31'};

/**
 * Dialog titles, messages of errors, opened reports and "document" for each file or link made, in
 * the order in which they occur.
 */
const happened: string[] = [];
const write = vi.fn();
const openSheet = vi.fn();
/** What the books hold until the user has answered. */
let waiting: HandedOver | null;
const link = vi.fn<SendingSteps['link']>();
let here = true;
let isCopy: boolean;
/** What waits for a new version. */
let others: string[];
let linesOfOthers: ReportLine[];
/** What the customer has paid for already. */
let paid: string[];
/** What the server says of the version before, while the document is made. */
let heard: {isAccepted: boolean} | null;

/** Notes every dialog and gives these answers, one after the other. */
function answering(...answers: string[]): Ask {
  return (title, message, buttons) => {
    // Of a dialog's message only these texts are noted, after its title, so tests that don't
    // concern them can compare bare titles.
    const told = ['Сервер не ответил', ...others].filter(text => message?.includes(text));
    happened.push([title, ...told].join(' '));
    const answer = answers.shift();
    // An answer that fits no button, such as an empty one, or a list that has run out leaves the
    // dialog open: no handler runs, as when the user has not answered yet.
    buttons?.find(button => button.text === answer)?.onPress?.();
  };
}

function senderOf(...answers: string[]) {
  return reportSender({
    ask: answering(...answers),
    openSheet,
    showError: error => happened.push((error as Error).message),
    // Without a word from the server the hearing fails and the acceptance reads as false, so the
    // sender must tell "not accepted" from "not known" by the failure alone.
    hearCustomer: () => (heard ? Promise.resolve() : Promise.reject(new Error('offline'))),
    isAccepted: () => heard?.isAccepted ?? false,
    isCopy: () => isCopy,
    isCurrent: () => here,
    openReport: id => happened.push(`opens ${id}`),
    otherBills: () => others,
    billsOfRooms: () => [{lines: linesOfOthers}],
    takenForPrices: () => NONE_IN_PRICES,
    chargedAlready: () => paid,
    // Gets a version to keep and null to forget it, so the variable shows at any moment whether a
    // question is still open.
    handOver: version => {
      waiting = version;
    },
    write,
    link,
  });
}

/**
 * A report of one work for 2 × 100.00 = 200.00, with a cable of the same quantity and price among
 * the lines as a material. The first argument makes it accepted already, the second makes its days
 * collide with the report "march".
 */
function pressed(accepted_at: string | null = null, overlap = false): PressedReport {
  const nobody = {name: '', phone: null};
  const work = {name: 'Розетка', unit: 'шт', qty: 2, price: 100_00};
  const model = buildReportModel({
    performer: nobody,
    customer: nobody,
    foreman: nobody,
    object: {name: 'Дом', address: null},
    period: MARCH,
    lines: [work],
    photos: [],
    generatedAt: '',
  });
  const head = {period_from: MARCH.from, period_to: MARCH.to, sent_at: null, accepted_at};
  const lines = [...factLines([work]), ...factLines([{...work, name: 'Кабель'}], 'material')];
  const session: ReportSession = {
    ...openSession(head as Report, TODAY).session,
    basis: {period: MARCH, zones: false},
    model,
    lines: lines.map((line, uid) => ({...line, uid})),
  };
  return {
    session,
    readAt: READ_AT,
    period: MARCH,
    overlap: overlap ? {...MARCH, id: 'march'} : null,
  };
}

/** The customer doesn't pay for the cable. */
const STORED = [
  {name: 'Розетка', qty_billed: 2},
  {name: 'Кабель', qty_billed: 0},
];

/**
 * Stands for the making of a file and, by default, of a link too, so "document" in the list means
 * that either went out.
 */
const make = (): Promise<void> => {
  happened.push('document');
  return Promise.resolve();
};

beforeEach(() => {
  happened.length = 0;
  write.mockReset();
  openSheet.mockReset();
  link.mockReset().mockImplementation(make);
  here = true;
  isCopy = false;
  others = [];
  linesOfOthers = [];
  paid = [];
  waiting = null;
  heard = {isAccepted: false};
});

describe('a document', () => {
  it('is not made of lines that the books would refuse', async () => {
    // The refusal is the only thing noted: the lines are checked before the document is made, and
    // not when the books are written.
    const report = pressed();
    const lines = report.session.lines.map(line => ({...line, qty_billed: 460123456789}));
    await senderOf('Да').sendDocument('pdf', make, {
      ...report,
      session: {...report.session, lines},
    });
    expect(happened).toEqual([TOO_MUCH]);
  });

  // The second question comes only if the server reports an acceptance, and only after the user
  // has said that the document arrived. "Нет" writes nothing; otherwise the answer decides whether
  // the acceptance outlives the new version.
  it.each([
    ['Да', false, undefined, {keepAccepted: false}],
    ['Нет', false, undefined, null],
    ['Да', true, 'Оставить принятым', {keepAccepted: true}],
    ['Да', true, 'Пусть примет заново', {keepAccepted: false}],
  ])('got there: %s; accepted by then: %s; then %s', async (answer, accepted, then, sent) => {
    const report = pressed();
    heard = {isAccepted: accepted};
    await senderOf(answer, then ?? '').sendDocument('pdf', make, report);
    const questions = accepted ? ['Заказчик принял прошлую версию'] : [];
    expect(happened).toEqual(['document', 'Отправили заказчику?', ...questions]);
    if (!sent) return expect(write).not.toHaveBeenCalled();
    const lines = STORED.map(line => expect.objectContaining(line) as unknown);
    const version = {format: 'pdf', period: MARCH, lines, readAt: READ_AT, ...sent};
    expect(write.mock.calls).toEqual([[version, report.session]]);
  });

  it('that the customer has lost goes out once more, and the bill stays as it is', async () => {
    // A copy changes nothing in the books, so there is nothing to confirm or to keep waiting, even
    // though the customer has accepted.
    isCopy = true;
    heard = {isAccepted: true};
    await senderOf().sendDocument('pdf', make, pressed());
    expect(happened).toEqual(['document']);
    expect([write.mock.calls, waiting]).toEqual([[], null]);
  });

  it('says when nobody knows whether the version before was accepted', async () => {
    // A silent server doesn't hold the document back; the question merely says so.
    heard = null;
    await senderOf('Нет').sendDocument('pdf', make, pressed());
    expect(happened).toEqual(['document', 'Отправили заказчику? Сервер не ответил']);
  });

  it('names the bills that still wait for a new version', async () => {
    others = ['Отчёт за февраль ждёт новой версии.'];
    const {sendDocument, acceptVerbally} = senderOf('Нет');
    await sendDocument('pdf', make, pressed());
    expect(happened).toEqual(['document', `Отправили заказчику? ${others[0]}`]);
    acceptVerbally(pressed());
    const [sheet] = openSheet.mock.lastCall as [AcceptanceSheet];
    expect(sheet.warning).toContain(others[0]);
  });

  it('is not made for days already reported, whose report takes what was late', async () => {
    const answer = 'Открыть отчёт за 01.03.2026 - 31.03.2026';
    // The answer is the button that leads to the other report. No document is made on the way
    // there.
    await senderOf(answer).sendDocument('pdf', make, pressed(null, true));
    expect(happened).toEqual(['Период пересекается', 'opens march']);
  });

  it('that fails is told, and the next press works again', async () => {
    const {sendDocument} = senderOf();
    // The failure goes to showError and sendDocument still resolves. The second press proves that
    // a failed sending doesn't leave the sender busy.
    await sendDocument('pdf', () => Promise.reject(new Error('no space left')), pressed());
    expect(happened).toEqual(['no space left']);
    await sendDocument('pdf', make, pressed());
    expect(happened.slice(1)).toEqual(['document', 'Отправили заказчику?']);
  });

  it('is made once for two quick presses', async () => {
    const {sendDocument} = senderOf();
    // The second press comes while the first is under way and is dropped, not queued: one
    // document, one question.
    await Promise.all([sendDocument('pdf', make, pressed()), sendDocument('pdf', make, pressed())]);
    expect(happened).toEqual(['document', 'Отправили заказчику?']);
  });

  it.each<[string, () => Promise<void>, boolean]>([
    ['Нет', make, false],
    ['', make, true],
    ['', () => Promise.reject(new Error('no space left')), false],
  ])('is asked about for as long as nobody has answered: "%s"', async (answer, hand, isWaiting) => {
    const {sendDocument, askAgain} = senderOf(answer, 'Да');
    const report = pressed();
    // The version must be handed over before the document is made, or the question would be lost
    // if the app closed in between. A plain "Нет" and a failed document both take it back; only
    // silence leaves it waiting.
    await sendDocument('pdf', () => (expect(waiting).not.toBeNull(), hand()), report);
    expect(waiting !== null).toBe(isWaiting);
    if (!waiting) return;
    // Asks from what was kept and makes no second document, then writes that version with the
    // answer to the acceptance added.
    await askAgain(waiting, report.session);
    expect(happened).toEqual(['document', 'Отправили заказчику?', 'Отправили заказчику?']);
    expect(write).toHaveBeenCalledWith({...waiting, keepAccepted: false}, report.session);
  });

  it('that is ready after its screen has gone asks nothing', async () => {
    const sending = senderOf('Да').sendDocument('pdf', make, pressed());
    // The sending has begun by now, so the document is still made; the sender looks whether its
    // screen is current again before it asks.
    here = false;
    await sending;
    expect(happened).toEqual(['document']);
    expect(write).not.toHaveBeenCalled();
  });
});

describe('a doubtful bill', () => {
  function mistyped(): PressedReport {
    const report = pressed();
    // Ten times the price of 100.00 that the lines started with.
    const lines = report.session.lines.map(line => ({...line, price_billed: 1_000_00}));
    return {...report, session: {...report.session, lines}};
  }
  // Links and acceptances give back no promise to wait for here; setImmediate fires once the
  // promise callbacks already due have run.
  const settled = () => new Promise(setImmediate);
  // An advance of 150.00 against a bill of 200.00.
  const paidAhead = (): PressedReport => {
    const report = pressed();
    return {...report, session: {...report.session, paid: 150_00}};
  };

  it.each<[string, (sender: ReturnType<typeof senderOf>) => unknown]>([
    ['a document', ({sendDocument}) => sendDocument('pdf', make, mistyped())],
    ['a link that names no advance', ({sendLink}) => sendLink(paidAhead())],
    ['a link', ({sendLink}) => sendLink(mistyped())],
    ['a word', ({acceptVerbally}) => acceptVerbally(mistyped())],
    [
      'a link with work that was paid for',
      ({sendLink}) => {
        paid = ['Работы заказчик уже оплатил.'];
        sendLink(pressed());
      },
    ],
  ])('goes out as %s only once it is called right, which is asked once', async (_, send) => {
    // The first answer sends the user back to correct, the second lets the bill out. Both belong
    // to one sender, which has to remember the approval.
    const sender = senderOf('Исправить', 'Всё верно');
    const wentOut = () => happened.includes('document') || openSheet.mock.calls.length > 0;
    const asked = () => happened.filter(title => title === 'Проверьте отчёт').length;
    await send(sender);
    await settled();
    expect([asked(), wentOut()]).toEqual([1, false]);
    // Each press builds its report anew, so the approval can't depend on getting the same object.
    // The count stays at 2 on the second pass: one question before the correction, one before the
    // approval, none after.
    for (let press = 0; press < 2; press++) {
      await send(sender);
      await settled();
      expect([asked(), wentOut()]).toEqual([2, true]);
    }
  });

  it('is none for the advance where its text goes nowhere', async () => {
    // The same advance does raise the question for a link, so the doubt depends on the format and
    // not on the report alone.
    await senderOf().sendDocument('excel', make, paidAhead());
    expect(happened[0]).toBe('document');
  });

  it('goes out once more without a question when the customer has lost it', async () => {
    isCopy = true;
    await senderOf().sendDocument('pdf', make, mistyped());
    expect(happened).toEqual(['document']);
  });
});

describe('a link', () => {
  // Colliding days come first: in the last row the acceptance isn't even asked about. A link that
  // has gone out brings no "Отправили заказчику?" and no write by the sender.
  it.each([
    [null, false, '', ['document']],
    [TODAY, false, 'Отправить новую версию', ['Отчёт уже принят', 'document']],
    [TODAY, false, 'Отмена', ['Отчёт уже принят']],
    [TODAY, true, 'Отправить новую версию', ['Период пересекается']],
  ])('accepted before: %s; overlap: %s; %s', async (accepted, overlap, answer, expected) => {
    senderOf(answer).sendLink(pressed(accepted, overlap));
    await new Promise(setImmediate);
    expect(happened).toEqual(expected);
    expect(write).not.toHaveBeenCalled();
  });

  it('keeps every other way waiting until it has ended', async () => {
    const {sendLink, sendDocument, acceptVerbally} = senderOf();
    // Fails once; later calls fall back to make. The three presses that follow meet a link still
    // under way and leave no trace, so the single "document" belongs to the press after the
    // failure.
    link.mockRejectedValueOnce(new Error('offline'));
    sendLink(pressed());
    sendLink(pressed());
    acceptVerbally(pressed());
    await sendDocument('excel', make, pressed());
    await new Promise(setImmediate);
    sendLink(pressed());
    expect(happened).toEqual(['offline', 'document']);
    expect(openSheet).not.toHaveBeenCalled();
  });
});

describe('an acceptance in words', () => {
  it('names the sum and what is left out of it', () => {
    const report = pressed();
    senderOf().acceptVerbally(report);
    const [sheet, version, session] = openSheet.mock.lastCall as [
      AcceptanceSheet,
      SentVersion,
      unknown,
    ];
    // Sums are written with no-break spaces, replaced here so that the expected text can be typed
    // plainly. The 200 ₽ are the sockets alone; the cable's 200 ₽ appear only in the warning.
    expect(sheet.text.replaceAll('\u00a0', ' ')).toBe(
      '01.03.2026 - 31.03.2026: 200 ₽.\n\nОтчёт проведётся без файла - сразу в долг заказчика и отмечен принятым.',
    );
    expect(sheet.warning?.replaceAll('\u00a0', ' ')).toBe(
      'Материал по факту (1 поз., 200 ₽ по закупке) в отчёт не включён - заказчику он не продаётся, в марже останется только расходом.',
    );
    expect(version).toMatchObject({format: 'verbal', period: MARCH, lines: STORED});
    // The very session that was pressed, not a copy of it.
    expect(session).toBe(report.session);
  });

  it('says what is still to come of the price for a room only while the first half goes out', () => {
    // Half of a 35 000 ₽ price, so 17 500 ₽ remain to be billed.
    const half = inRoom(extraLine('Зал под ключ', 'усл', 0.5, 35_000_00), 'Зал');
    const report = pressed();
    const session = {...report.session, lines: [{...half, uid: 1}]};
    // First no other bill holds the room, then one holds the other half. 0.5 + 0.5 makes the whole
    // price, and the warning goes.
    const warnings = [[], [half]].map(lines => {
      linesOfOthers = lines;
      senderOf().acceptVerbally({...report, session});
      return (openSheet.mock.lastCall as [AcceptanceSheet])[0].warning;
    });
    expect(warnings).toEqual([expect.stringMatching(/не вошло 17\s500/), null]);
  });

  it('waits for a document that is being made, and for free days', async () => {
    const {sendDocument, acceptVerbally} = senderOf();
    const sending = sendDocument('pdf', make, pressed());
    // Dropped because the document is still being made; the later call gets as far as the check of
    // the days and stops there.
    acceptVerbally(pressed());
    await sending;
    acceptVerbally(pressed(null, true));
    expect(openSheet).not.toHaveBeenCalled();
    expect(happened.at(-1)).toBe('Период пересекается');
  });
});

// Today is the last day allowed. A day that the calendar lacks is refused and not rolled over into
// March, and the year needs four digits.
test.each([
  ['05.04.2026', TODAY],
  ['06.04.2026', null],
  ['31.02.2026', null],
  ['05.04.20', null],
])('accepted on %s: %s', (text, date) => {
  expect(acceptanceDate(text, TODAY)).toBe(date);
});
