/*
 * Checks what is named as unsettled on an object: before it is closed through `whatWaits`,
 * afterwards through `leftBehind`, and through `changedBills` where a sent bill no longer fits the
 * records. Apart from the first table, which only builds a text, the tests fill books through
 * ledger and report calls and compare texts and routes; many then settle the matter and expect
 * silence. Sums are whole kopecks, so 350_00 is 350 ₽. Texts hold non-breaking spaces, hence the
 * replacing and the `\s` in patterns. Where a step must count as later, `deps.at` moves the clock.
 */
import {sql} from 'drizzle-orm';
import {expect, it, test} from 'vitest';
import type {Period, ReportLine} from '#/domain';
import {
  dayFrom,
  extraLine,
  formatPeriod,
  formatRub,
  markAdjusted,
  overrideLinePrice,
} from '#/domain';
import {readCash} from '#/entry/cash/cash-form';
import type {CashParams} from '#/entry/cash/open-cash';
import {newCash} from '#/entry/cash/open-cash';
import {reportPayments} from '#/ledger/bills/billing';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {hideFinding} from '#/ledger/dismissed-findings';
import type {JobContext} from '#/ledger/jobs/jobs';
import {enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {refundsAmong, returnToCustomer} from '#/ledger/money/refunds';
import {periodMoney} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {setObjectStatus} from '#/ledger/objects/objects';
import {deleteOutput} from '#/ledger/output/output-edits';
import {moveAllFromObject} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {leftOutBefore, startLines} from '#/reports/lines/draft-lines';
import type {NeverBilled} from '#/reports/lines/never-billed';
import {takeAsNotOwed} from '#/reports/lines/not-owed';
import {withPromises} from '#/reports/lines/told-of-customer';
import {billsOfRooms} from '#/reports/lines/room-prices';
import {materialInPrices, usedMaterial} from '#/reports/lines/waiting-material';
import {waitingRooms} from '#/reports/lines/waiting-rooms';
import {createReport, getReportHead, periodOf, saveSentEdits} from '#/reports/records/records';
import {billsToMend, changedReports} from '#/reports/lines/report-changes';
import {listObjectReports} from '#/reports/list/object-reports';
import {reportNote} from '#/reports/records/status-texts';
import {
  acceptVerbally,
  acceptReport,
  requestWithdrawal,
  saveSentReport,
  sendReport,
} from '#/reports/sending/sent-reports';
import {reportSurroundings} from '#/reports/session/task-runner';
import {reverseLocal} from '#/team/owner/inbox/reversal';
import {openReportBooks} from '../../../tests/books/report-books';
import {RECEIPT} from '../../../tests/server/receipts';
import {billingMember} from '../../../tests/team/billing-member';
import {openOwnerBooks, storeFeed} from '../../../tests/team/owner-books';
import {
  changedBills,
  leftBehind,
  unbilledText,
  waitingTexts,
  waysOn,
  whatWaits,
} from './what-waits';

/**
 * Handed over as today's date, while the clock of the books starts at nine on the same day. The
 * March days below are therefore past and the May ones still ahead.
 */
const TODAY = '2026-04-05';

const MARCH = {id: 'march', from: '2026-03-01', to: '2026-03-31'};
const VERSION = 'новую версию отчёта за 01.03.2026 - 31.03.2026';

// The columns are unbilled work, unbilled material, the bills to be sent anew, whether there is a
// next bill, and the ending of the text. With nothing due there is no text, even though a next
// bill could be made; with both a bill to mend and a next one, the advice names both.
test.each<[number, number, NeverBilled['versions'], boolean, string | null]>([
  [0, 0, [], true, null],
  [3_600_00, 0, [], true, 'работы на 3 600 ₽. Отправьте новый отчёт.'],
  [0, 500_00, [MARCH], false, `материал на 500 ₽. Отправьте ${VERSION}.`],
  [
    3_600_00,
    500_00,
    [MARCH],
    true,
    `работы на 3 600 ₽, материал на 500 ₽. Отправьте новый отчёт и ${VERSION}.`,
  ],
])(
  'names what the customer was never billed for: %i and %i',
  (work, material, versions, isNext, told) => {
    const text = unbilledText({
      work,
      perhaps: 0,
      material,
      due: work + material,
      received: 0,
      versions,
      takenOut: [],
      changes: [],
      next: isNext ? MARCH : null,
      ahead: null,
    })?.replaceAll('\u00a0', ' ');
    // Without a text the optional call leaves undefined, which becomes null here; `told &&` keeps
    // the table's null, so both sides can be compared with `toBe`.
    expect(text ?? null).toBe(told && `Заказчику не выставлено: ${told}`);
  },
);

it('names all that was begun on the object or is meant for it, with its sum and the way there', () => {
  const {db, deps, site, object, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  // Puts a job through the queue in order: stored, taken and, if a result is given, settled as
  // done. Without a result it stays taken, which stands here for a recording that isn't parsed
  // yet.
  const job = (context: Pick<JobContext, 'kind' | 'object_id'>, result?: object) => {
    const id = enqueueJob(db, {payload_uri: null, context: {ctx: {}, ...context}}, deps);
    takeJob(db, id, Date.parse(deps.now()));
    if (result) settleJob(db, id, {status: 'done', result_json: JSON.stringify(result)});
    return id;
  };
  expect(whatWaits(db, site, TODAY)).toEqual([]);

  const socket = priced('Розетка', 350_00);
  work(socket, 2);
  const heard = {transcript: '', work_date: null, writeoffs: [], buys: [], warnings: []};
  // No price was dictated, so the sum comes from the matched price line: 4 × 350 = 1 400 ₽. It
  // isn't booked yet and stays out of the 700 ₽ of recorded work.
  const items = [
    {work_match: socket, name: 'Розетка', unit: 'шт', qty: 4, price: null, confidence: 1},
  ];
  const dictated = job({kind: 'voice_output', object_id: site}, {...heard, items});
  job({kind: 'voice_output', object_id: site});
  const receipt = job({kind: 'receipt', object_id: site}, {...RECEIPT, total: 5_000_00});
  const bulb = {name: 'Лампа', unit: 'шт', qty: 3, who: 'self'} as const;
  const wish = addBuyItem(db, {...bulb, object_id: site}, deps);
  // Jobs for another object and a wish without one: they must neither show up below nor raise the
  // counts there.
  for (const kind of ['receipt', 'voice_output'] as const) job({kind, object_id: object('Дача')});
  addBuyItem(db, bulb, deps);

  const waiting = whatWaits(db, site, TODAY).map(({text, way}) => [
    text.replaceAll('\u00a0', ' '),
    way.route,
  ]);
  // The order is checked too. A draft, receipt or wish leads straight to its own form by id, while
  // the unparsed recording leads to the list of jobs.
  expect(waiting).toEqual([
    [
      'Заказчику не выставлено: работы на 700 ₽. Отправьте новый отчёт.',
      {pathname: '/report/[objectId]', params: {objectId: site}},
    ],
    [
      'Есть непроведённая выработка (1) на 1 400 ₽ - в деньги и отчёт она не вошла.',
      {pathname: '/confirm/voice/[id]', params: {id: dictated}},
    ],
    ['Не разобраны записи голоса: 1.', '/jobs'],
    [
      'Не проведены чеки: 1 на 5 000 ₽.',
      {pathname: '/confirm/receipt/[id]', params: {id: receipt}},
    ],
    ['Ещё в списке «Купить»: Лампа 3 шт.', {pathname: '/buy/edit', params: {id: wish}}],
  ]);
});

it('names what was spent for the customer after his last bill', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Розетка', 350_00), 2);
  const op = {kind: 'out', category: 'other', op_date: TODAY, object_id: site} as const;
  const period = {from: '2026-03-01', to: '2026-03-31'};
  const lines = startLines(db, site, period);
  saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  createCashOp(db, {...op, note: 'обед', amount: 600_00}, deps);
  expect(whatWaits(db, site, TODAY)).toEqual([]);
  createCashOp(db, {...op, note: 'вывоз мусора', amount: 3_000_00}, deps);
  const [waste, ...others] = whatWaits(db, site, TODAY);
  expect(waste?.text).toMatch(/^Расход «Вывоз мусора» на 3\s000\s₽ в отчёты не вошёл/);
  expect(others).toEqual([]);
});

it('says of a day to come why no bill takes it', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const cable = material();
  buy(cable, 10, 50_00);
  work(priced('Розетка', 350_00), 2, '2026-05-05');
  // Two units at 50 ₽ give the 100 ₽ of material. It is used a day after the work, yet one text
  // covers both and names 05.05.2026, the earlier of the two days.
  const used = {material_id: cable, qty: 2, object_id: site, for_date: '2026-05-06'};
  createManualWriteoff(db, used, deps);
  const told = () => whatWaits(db, site, TODAY).map(({text}) => text.replaceAll('\u00a0', ' '));
  expect(told()).toEqual([
    'Заказчику не выставлено: работы на 700 ₽, материал на 100 ₽. На 05.05.2026 уже есть записи: в отчёт они войдут, когда этот день наступит. Если дата ошибочна, исправьте её.',
  ]);
});

// The second row puts a line of 1 500 ₽ in place of the bath for 3 500 ₽. The question still names
// the full 3 500 ₽: an own line isn't set off against what was taken out.
test.each<[string, ReportLine[]]>([
  ['refused or forgotten', []],
  ['replaced by an own line', [extraLine('Выезд', 'усл', 1, 1_500_00)]],
])(
  'asks once about work that was taken off a paid bill, before the object is closed: %s',
  (_, own) => {
    const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    work(priced('Розетка', 350_00), 2);
    const bath = priced('Ванна', 3_500_00);
    work(bath, 1);
    const id = createReport(db, site, period => startLines(db, site, period), deps);
    // `createReport` was given no period and has chosen one itself, so it is read back and both
    // sendings cover the same days.
    const {period_from: from, period_to: to} = getReportHead(db, id)!;
    const send = (qtyOfBath: number) => {
      const lines = startLines(db, site, {from, to}).filter(line => line.kind !== 'extra');
      const billed = lines.map(line => ({
        ...line,
        ...(line.name === 'Ванна' && {qty_billed: qtyOfBath, is_adjusted: true}),
      }));
      sendReport(db, id, {period: {from, to}, lines: [...billed, ...own], format: 'pdf'}, deps);
    };
    send(0);
    const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
    // The debt is read after sending, so the payment settles the bill exactly: 700 ₽ in the first
    // row, 700 + 1 500 = 2 200 ₽ in the second. What remains to ask about is the removed line
    // alone.
    const amount = getObjectFinance(db, site).debt;
    createCashOp(db, {...payment, amount, object_id: site}, deps);
    const before = whatWaits(db, site, TODAY).map(({text}) => text);
    expect(before.map(text => text.replaceAll('\u00a0', ' '))).toEqual([
      'Из отчётов убраны строки на 3 500 ₽. Проверьте, не должен ли заказчик за них заплатить.',
    ]);

    // Once the object is closed, the question isn't raised again. Even when the bath goes back on
    // the bill and 3 500 ₽ are open, nothing is reported as left behind.
    setObjectStatus(db, site, 'done', deps);
    expect(leftBehind(db, TODAY)).toEqual([]);
    send(1);
    expect(leftBehind(db, TODAY)).toEqual([]);
  },
);

// The last column is the day offered for the write-off. A bill up to 15 March with work on the
// 20th offers the 20th; without later work, or with a bill that runs up to today, today is
// offered.
test.each([
  ['no work was done since', '2026-03-15', [], TODAY],
  ['work was done since', '2026-03-15', ['2026-03-20'], '2026-03-20'],
  ['the bill goes up to today', TODAY, [], TODAY],
])(
  'leaves days already billed alone when what lies there is written off: %s',
  (_, to, since, date) => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    const socket = priced('Розетка', 350_00);
    for (const day of ['2026-03-10', ...since]) work(socket, 2, day);
    buy(material(), 20, 60_00, site);
    const period = {from: '2026-03-01', to};
    const lines = startLines(db, site, period);
    const id = createReport(db, site, () => lines, deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    expect(whatWaits(db, site, TODAY).map(({way}) => way.route)).toContainEqual({
      pathname: '/writeoff/new',
      params: {lying: site, date},
    });
  },
);

it('names what lies there once, where it is listed already', () => {
  const {db, site, material, buy} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  buy(material({name: 'Кабель'}), 100, 90_00, site);
  // The flag says that the dialog lists the material already, as the one for finishing an object
  // does. The sum of 100 × 90 = 9 000 ₽ stays in the text, and just the list in brackets goes.
  const told = (isLeftListed: boolean) => waitingTexts(whatWaits(db, site, TODAY), isLeftListed)[0];
  expect(told(false)).toMatch(/на 9\s000\s₽ \(Кабель 100\sм\): он не вошёл/);
  expect(told(true)).toMatch(/на 9\s000\s₽: он не вошёл/);
});

it('offers to write off what lies there, though another object lacks some of it', () => {
  const {db, deps, site, object, material, buy} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const screw = material({name: 'Саморез', unit: 'шт'});
  buy(screw, 100, 1_00, site);
  buy(material({name: 'Кабель'}), 100, 90_00, site);
  // Fifty screws are used on an object that never got any, while a hundred lie here. That shortage
  // must not hide the offer, and both materials share one button, since `waysOn` keeps one route
  // for each label.
  const used = {material_id: screw, qty: 50, object_id: object('Дача'), for_date: '2026-03-12'};
  createManualWriteoff(db, used, deps);
  const ways = waysOn(whatWaits(db, site, TODAY));
  expect([...ways.keys()]).toEqual(['Списать израсходованное']);
});

test.each([false, true])(
  'names material that waits for its first receipt, and what it comes to once the object is closed; a tool: %s',
  is_reusable => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    const panel = material({name: 'Щит', unit: 'шт', is_reusable});
    // The panel is used before any purchase of it, so it has no price and can't be given a sum. A
    // reusable one is named without a quantity.
    work(priced('Розетка', 350_00), 2, '2026-03-10', {writeoffs: [{material_id: panel, qty: 1}]});
    const id = createReport(db, site, period => startLines(db, site, period), deps);
    const {period_from: from, period_to: to} = getReportHead(db, id)!;
    const period = {from, to};
    sendReport(db, id, {period, lines: startLines(db, site, period), format: 'pdf'}, deps);
    const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
    createCashOp(db, {...payment, amount: 700_00, object_id: site}, deps);
    const named = `Материал ещё без цены: Щит${is_reusable ? '' : ' 1 шт'}. Внесите чек`;
    const waiting = () =>
      whatWaits(db, site, TODAY).map(({text}) => text.replaceAll('\u00a0', ' '));
    expect(waiting()).toEqual([expect.stringContaining(named)]);
    setObjectStatus(db, site, 'done', deps);
    // While the price is unknown, the closed object stays silent. The receipt for 2 400 ₽ turns
    // the panel into a sum, and then it is named here too, even though it was used before the bill
    // was sent.
    expect(leftBehind(db, TODAY)).toEqual([]);
    buy(panel, 1, 2_400_00);
    expect(waiting()).toEqual([expect.stringContaining('материал на 2 400 ₽')]);
    expect(leftBehind(db, TODAY).map(({note}) => note.replaceAll('\u00a0', ' '))).toEqual([
      expect.stringContaining('материал на 2 400 ₽'),
    ]);
  },
);

// Work comes to 2 × 350 = 700 ₽ and material to 20 × 30 = 600 ₽, so 1 300 ₽ in all. A payment of
// exactly the work raises nothing, 1 000 ₽ leaves 300 ₽ open, and 1 300 ₽ covers the material
// without a bill. `isLeft` marks the case that is still named after closing.
test.each<[string, number, RegExp | null, isLeft: boolean]>([
  ['is all that is owed', 700_00, null, false],
  [
    'pays for some of the material, too',
    1_000_00,
    /работы на 700\s₽, материал на 600\s₽. Из этого уже получено 1\s000\s₽/,
    true,
  ],
  ['pays for all', 1_300_00, /Материал на 600\s₽ оплачен без отчёта/, false],
])(
  'names unbilled material of an object without a bill, before it is closed and after, where what was paid %s: %i',
  (_, amount, told, isLeft) => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    const pipe = material();
    buy(pipe, 20, 30_00);
    const writeoffs = [{material_id: pipe, qty: 20}];
    work(priced('Розетка', 350_00), 2, '2026-03-10', {writeoffs});
    const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
    createCashOp(db, {...payment, amount, object_id: site}, deps);
    const named: unknown[] = told ? [expect.stringMatching(told)] : [];
    // It may be the price that they have agreed on.
    const less: unknown[] = isLeft
      ? [expect.stringMatching(/на 300\s₽ меньше.*«Это цена за всё»/)]
      : [];
    expect(whatWaits(db, site, TODAY).map(({text}) => text)).toEqual([...named, ...less]);
    setObjectStatus(db, site, 'done', deps);
    // Of the two questions put for 1 000 ₽, the one about an agreed price belongs to the time
    // before closing; a closed object keeps the unbilled sums alone.
    expect(leftBehind(db, TODAY).map(({note}) => note)).toEqual(isLeft ? named : []);
  },
);

test.each([300_00, 1_500_00])(
  'names the %i that were paid beyond what is recorded before the object is closed, until a bill has them',
  beyond => {
    const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    work(priced('Смеситель', 1_200_00), 1, '2026-03-10');
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
    createCashOp(db, {...payment, amount: 1_200_00 + beyond, object_id: site}, deps);
    const texts = () => whatWaits(db, site, TODAY).map(({text}) => text.replaceAll('\u00a0', ' '));
    const named = (advice: string) =>
      expect.stringMatching(
        `на ${formatRub(beyond).replaceAll('\u00a0', ' ')} больше.* ${advice}`,
      ) as unknown;
    const atOnce = named('Если столько и договорились, нажмите');
    expect(texts()).toEqual([atOnce]);

    const period = {from: '2026-03-10', to: '2026-03-10'};
    const lines = startLines(db, site, period);
    const id = createReport(db, site, () => lines, deps);
    const send = (more: ReportLine[]) =>
      sendReport(db, id, {period, lines: [...lines, ...more], format: 'pdf'}, deps);
    // A draft changes nothing: the surplus can still be taken as the agreed price at one press.
    // Once the bill is sent without it, the advice is to add the sum there.
    expect(texts()).toEqual([atOnce]);
    send([]);
    expect(texts()).toEqual([named('добавьте их .*«Принят на словах»')]);
    send([extraLine('Округление', 'усл', 1, beyond)]);
    expect(texts()).toEqual([]);
  },
);

it('names a promise beside the work that was taken out of its bill, in the next one and at the end', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const promise = 'Заказчику обещано за кабель не брать';
  // The promise comes from the warnings in the raw answer stored with the dictated work, not from
  // a line of the bill.
  const told = {llm_raw: JSON.stringify({items: [{}], warnings: [promise]})};
  work(priced('Прокладка кабеля', 90_00, 'м'), 45, '2026-03-18', told);
  work(priced('Розетка', 350_00), 2, '2026-03-18');
  const period = {from: '2026-03-18', to: '2026-03-18'};
  // The unit picks out the cable, 45 × 90 = 4 050 ₽, which goes off the bill; the sockets of the
  // same day stay on it.
  const lines = startLines(db, site, period).map(line =>
    line.unit === 'м' ? markAdjusted({...line, qty_billed: 0}) : line,
  );
  saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  const left = withPromises(db, site, leftOutBefore(db, site, {from: TODAY}));
  const [offer] = waitingRooms(left, {lines: [], markup: {work: 0, material: 0}});
  const asked = whatWaits(db, site, TODAY).map(({text}) => text);
  const beside = `За 18.03.2026 надиктовано: ${promise}.`;
  expect(offer!.text).toContain(`45\u00a0м. ${beside} Если пора это выставить`);
  expect(asked.join()).toContain(`4\u00a0050\u00a0₽. ${beside} Проверьте`);

  // The next work is recorded after the bill went out, though for the same day. The closing
  // question must gather its promise too, next to the first one.
  deps.at(`${TODAY}T20:00:00.000Z`);
  const since = {llm_raw: JSON.stringify({items: [{}], warnings: ['Заказчику обещана скидка']})};
  work(priced('Плинтус', 200_00, 'м'), 1, '2026-03-18', since);
  const [last] = whatWaits(db, site, TODAY).filter(({text}) => text.includes('убраны'));
  expect(last!.text).toContain(`${beside} За 18.03.2026 надиктовано: Заказчику обещана скидка.`);
});

it('asks no more for the rest of a room’s price that the customer doesn’t owe', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const [bath, tiling] = [priced('Ванная под ключ', 85_000_00), priced('Плитка', 1_500_00)];
  work(bath, 1, '2026-03-10', {note: 'Ванная'});
  work(tiling, 10, '2026-03-10', {note: 'Кухня'});
  const period = {from: '2026-03-10', to: '2026-03-10'};
  // Sends the bill of the same day with another price for the bath and another quantity of tiles.
  // In full they are 85 000 ₽ and 10 × 1 500 = 15 000 ₽, so the second sending, with 30 000 ₽ and
  // no tiles, leaves out 55 000 ₽ and 15 000 ₽.
  const send = (price: number, tiles: number) => {
    const lines = startLines(db, site, period).map(line =>
      line.name === 'Плитка'
        ? markAdjusted({...line, qty_billed: tiles})
        : overrideLinePrice(line, price),
    );
    saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  };
  send(85_000_00, 10);
  deps.at(`${TODAY}T10:00:00.000Z`);
  send(30_000_00, 0);
  const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
  createCashOp(db, {...payment, amount: 30_000_00, object_id: site}, deps);

  const offered = () =>
    waitingRooms(leftOutBefore(db, site, {from: TODAY}), {
      lines: [],
      markup: {work: 0, material: 0},
    });
  const [ofKitchen, ofBath] = offered();
  expect([ofBath, ofKitchen].map(room => room?.text)).toEqual([
    expect.stringMatching(/убрано на 55\s000\s₽: Ванная под ключ/),
    expect.stringMatching(/убрано на 15\s000\s₽: Кухня/),
  ]);
  // Takes the bath alone as not owed. The kitchen must still be offered, and the closing question
  // below names its 15 000 ₽ instead of 70 000 ₽.
  takeAsNotOwed(db, ofBath!.left, deps);
  expect(offered()).toEqual([ofKitchen]);

  const [asked] = whatWaits(db, site, TODAY);
  expect(asked?.text).toMatch(/^Из отчётов убраны строки на 15\s000\s₽/);
  // One answer has to hold in both places: booked from the closing question, it ends the offer for
  // the next bill too.
  asked!.settle![0]!.book(db, deps);
  expect(whatWaits(db, site, TODAY)).toEqual([]);
  expect(offered()).toEqual([]);
  // Another sum is another question.
  deps.at(`${TODAY}T11:00:00.000Z`);
  // With the bath charged at 40 000 ₽, 45 000 ₽ are left out. What was waved off was 55 000 ₽, so
  // the bath is offered again, while the kitchen, whose sum is the same, stays settled.
  send(40_000_00, 0);
  expect(offered().map(({text}) => text)).toEqual([expect.stringMatching(/убрано на 45\s000\s₽/)]);
});

test.each(['nothing more', 'a draft that was begun'])(
  'work done for nothing after the last bill is free, and asked about no more: %s',
  begun => {
    const {db, deps, site, priced, work, material, buy} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    const putty = material({name: 'Шпаклёвка'});
    buy(putty, 10, 50_00);
    const puttying = priced('Шпаклёвка стен', 350_00, 'м²');
    work(puttying, 40, '2026-03-10');
    const period = {from: '2026-03-10', to: '2026-03-10'};
    const lines = startLines(db, site, period);
    saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12'} as const;
    createCashOp(db, {...payment, amount: 14_000_00, object_id: site}, deps);
    expect(whatWaits(db, site, TODAY)).toEqual([]);

    work(puttying, 3, TODAY, {writeoffs: [{material_id: putty, qty: 2}]});
    // The second run leaves a draft with its quantities at zero, so booking the free work has to
    // cope with a bill already begun; no draft may remain afterwards.
    if (begun !== 'nothing more') {
      const withoutWork = (days: Period) =>
        startLines(db, site, days).map(line => markAdjusted({...line, qty_billed: 0}));
      createReport(db, site, withoutWork, deps);
    }
    const [asked] = whatWaits(db, site, TODAY);
    expect(asked?.text).toMatch(/работы на 1\s050\s₽/);
    expect(asked!.settle!.map(({label}) => label)).toEqual(['Сделано бесплатно']);
    // On a finished object he is led there.
    setObjectStatus(db, site, 'done', deps);
    expect(leftBehind(db, TODAY)[0]?.note).toContain('верните объект в работу');
    setObjectStatus(db, site, 'active', deps);
    asked!.settle![0]!.book(db, deps);

    expect(whatWaits(db, site, TODAY)).toEqual([]);
    // The free work adds nothing to the billed sum, yet its putty is a cost: 14 000 − 2 × 50 = 13
    // 900 ₽. That cost falls into April, the month of the work, where no income stands against it,
    // hence the −100 ₽ below.
    expect(getObjectFinance(db, site)).toMatchObject({
      ...{billed: 14_000_00, margin: 13_900_00, debt: 0, unbilled: 0},
    });
    const april = periodMoney(db, {from: '2026-04-01', to: '2026-04-30'});
    expect(april).toMatchObject({margin: -100_00});
    expect([...reportPayments(db, site).values()].map(({status}) => status)).not.toContain('draft');
    expect(changedBills(db)).toEqual([]);
    setObjectStatus(db, site, 'done', deps);
    expect(leftBehind(db, TODAY)).toEqual([]);
  },
);

it.each(['its draft', 'the closing of the object'])(
  'material that the price of a billed room includes is asked about no more, as told in %s',
  place => {
    const {db, deps, site, priced, work, material, buy} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    const plaster = material({name: 'Штукатурка', unit: 'кг'});
    // 440 kg at 16 ₽ make 7 040 ₽. Written off after the room's bill was paid, they look like
    // unbilled material until someone says that the 85 000 ₽ include them.
    buy(plaster, 440, 16_00, site, {doc_date: '2026-03-05'});
    work(priced('Ванная под ключ', 85_000_00), 1, '2026-03-10', {note: 'Ванная'});
    const first = {from: '2026-03-10', to: '2026-03-10'};
    const lines = startLines(db, site, first);
    saveSentReport(db, {objectId: site, period: first, lines, format: 'pdf'}, deps);
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-12'} as const;
    createCashOp(db, {...payment, amount: 85_000_00, object_id: site}, deps);
    createManualWriteoff(db, {object_id: site, material_id: plaster, qty: 440}, deps);
    setObjectStatus(db, site, 'done', deps);
    expect(leftBehind(db, TODAY)[0]?.note).toMatch(/Если заказчик за это не должен/);
    setObjectStatus(db, site, 'active', deps);

    const [asked] = whatWaits(db, site, TODAY);
    expect(asked?.text).toMatch(/материал на 7\s040\s₽/);
    const [settle] = asked!.settle!;
    expect(settle?.label).toBe('Не выставлять материал');
    // Both ways must end alike. In the draft, `materialInPrices` gets the bill's lines, the lines
    // charged in the rooms' bills and the used material, and the lines it returns are accepted as
    // they are; at closing, one press books the same outcome.
    if (place === 'its draft') {
      const id = createReport(db, site, days => startLines(db, site, days), deps);
      const period = periodOf(getReportHead(db, id)!);
      const bill = {lines: startLines(db, site, period), includeMaterials: true};
      const charged = billsOfRooms(db, site).flatMap(one => one.lines);
      const without = materialInPrices({...bill, charged}, usedMaterial(db, site, period))!;
      acceptVerbally(db, {objectId: site, period, lines: without.lines}, deps);
    } else settle!.book(db, deps);

    expect(whatWaits(db, site, TODAY)).toEqual([]);
    expect(getObjectFinance(db, site)).toMatchObject({billed: 85_000_00, debt: 0, unbilled: 0});
    expect([...reportPayments(db, site).values()].map(({status}) => status)).not.toContain('draft');
    expect(changedBills(db)).toEqual([]);
    setObjectStatus(db, site, 'done', deps);
    expect(leftBehind(db, TODAY)).toEqual([]);
  },
);

it('leads to a refund of what was paid beyond a bill before the object is closed', () => {
  const {db, deps, site, priced, work, material, buy} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Смеситель', 28_258_94), 1, '2026-03-10');
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  createCashOp(db, {...payment, amount: 40_000_00, object_id: site}, deps);
  const period = {from: '2026-03-10', to: '2026-03-10'};
  saveSentReport(
    db,
    {objectId: site, period, lines: startLines(db, site, period), format: 'pdf'},
    deps,
  );
  const waiting = whatWaits(db, site, TODAY);
  expect(waiting.map(({text}) => text)).toEqual([expect.stringMatching(/Если вернёте их/)]);
  expect(waiting[0]!.text).not.toContain('Он должен');
  // What lies there may have been put in, and he owes for it then.
  const meter = buy(material({name: 'Счётчик'}), 2, 1_600_00, site);
  const beside = whatWaits(db, site, TODAY);
  expect([...waysOn(beside).keys()]).toEqual(['Открыть отчёты', 'Списать израсходованное']);
  // Who leaves it there or takes it away is asked then.
  expect(beside.flatMap(({afterwards}) => afterwards ?? [])).toEqual(waiting);
  deletePurchase(db, meter, deps);
  // Follows the button as a user would: its parameters open a new cash entry, and that form, read
  // back untouched, must give a complete refund of 40 000 − 28 258,94 = 11 741,06 ₽.
  const {params} = waysOn(waiting).get('Внести возврат') as {params: CashParams};
  const {start, date} = newCash(db, params, TODAY);
  const refund = readCash(start, date, start)!;
  expect(refund).toMatchObject({kind: 'out', amount: 11_741_06, object_id: site});
  // He may keep the change.
  const given = {...refund, amount: 11_500_00};
  // A smaller sum still counts as a refund: 11 500 ₽ is recognised beside the exact one. The exact
  // one is booked next, which ends the matter.
  expect(refundsAmong(db, [refund, given])).toEqual([refund, given]);
  returnToCustomer(db, refund, deps);
  expect(whatWaits(db, site, TODAY)).toEqual([]);
});

it('names another object on which he owes what he has paid ahead here', () => {
  const {db, deps, object, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const his = {customer_name: 'Нина'};
  const [dacha, twin] = [object('Дача', his), object('Лесная дача', his)];
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  createCashOp(db, {...payment, amount: 15_000_00, object_id: dacha}, deps);
  // The same customer name ties the two objects together. 15 000 ₽ came in for the one without
  // work, while 13 879 ₽ of work on the other is unpaid, so the text points there.
  work(priced('Смеситель', 13_879_00, 'шт', twin), 1, '2026-03-10', {object_id: twin});
  const [waiting] = whatWaits(db, dacha, TODAY);
  expect(waiting!.text).toMatch(/Он должен 13\s879\s₽ на «Лесная дача»/);
});

it('leads a payment for two objects to each in its part', () => {
  const {db, deps, object, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const his = {customer_name: 'Игорь'};
  const [garage, house] = [object('Гараж', his), object('Садовая 5', his)];
  const done = (place: string, price: number) =>
    work(priced('Штукатурка', price, 'м²', place), 1, '2026-03-10', {object_id: place});
  // The payment of 40 500 ₽ is entered on the garage, whose work is 23 657,20 ₽. That leaves 16
  // 842,80 ₽ over, less than the 16 900 ₽ owed on the other object, so the advice moves the
  // surplus and not the whole debt.
  done(garage, 23_657_20);
  done(house, 16_900_00);
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  const pay = (object_id: string, amount: number) =>
    createCashOp(db, {...payment, object_id, amount}, deps);
  const both = pay(garage, 40_500_00);
  const texts = () =>
    [garage, house]
      .flatMap(id => whatWaits(db, id, TODAY).map(({text}) => text.replaceAll('\u00a0', ' ')))
      .filter(text => text.includes('Он должен'));
  expect(texts()).toEqual([
    expect.stringContaining(
      'Он должен 16 900 ₽ на «Садовая 5»: если платил и за то, уменьшите платёж 40 500 ₽ на 16 842,80 ₽ и внесите их туда.',
    ),
  ]);
  updateCashOp(db, both, {...payment, object_id: garage, amount: 23_657_20}, deps);
  pay(house, 16_842_80);
  expect(texts()).toEqual([]);
});

it('names what a crew has yet to report to the owner of the object', async () => {
  const {db, site, work, queued} = await billingMember();
  const texts = () => whatWaits(db, site, TODAY).map(({text}) => text.replaceAll('\u00a0', ' '));
  // The 540 ₽ are worded as not yet a debt, and the mention must vanish as soon as `queued` has
  // resolved.
  work(10);
  expect(texts()).toEqual(['Работы на 540 ₽ не вошли в отчёт заказчику: до отправки это не долг.']);
  await queued();
  expect(texts()).toEqual([]);
});

test('a part that was bought for a price for everything is written off on its day, whenever its receipt came', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Смеситель', 1_200_00), 1, '2026-03-10');
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  // 2 000 ₽ are paid for 1 200 ₽ of work. Booking the answer takes the 800 ₽ on top into one price
  // for everything, before the tap is bought.
  createCashOp(db, {...payment, amount: 2_000_00, object_id: site}, deps);
  const [paid] = whatWaits(db, site, TODAY);
  paid!.settle![0]!.book(db, deps);
  setObjectStatus(db, site, 'done', deps);
  const next = dayFrom(TODAY, 1);
  deps.at(`${next}T09:00:00.000Z`);
  buy(material({name: 'Кран', unit: 'шт'}), 1, 600_00, site, {doc_date: next});
  // The receipt is dated 6 April, but the write-off is offered for 10 March, the day of the work
  // and the payment.
  expect(leftBehind(db, next).map(({route}) => route)).toMatchObject([
    {params: {lying: site, date: '2026-03-10'}},
  ]);
});

// The room costs 180 000 ₽ and the shelf beside it 6 000 ₽. Paid 180 000 ₽, just the shelf is
// asked about; 186 000 ₽ fits both, so one text joins work and surplus; 200 000 ₽ exceeds both by
// 14 000 ₽, which gets a question of its own.
test.each([
  [180_000_00, [/ещё работ на 6\s000\s₽. Если/]],
  [186_000_00, [/ещё работ на 6\s000\s₽, и заказчик заплатил на 6\s000\s₽ больше/]],
  [200_000_00, [/на 14\s000\s₽ больше, чем записано/, /заплатил на 20\s000\s₽ больше/]],
])('of work beside a price for its room, paid on the spot with %i, asks once', (amount, told) => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Санузел под ключ', 180_000_00), 1, '2026-03-10', {note: 'Санузел'});
  work(priced('Полочка', 6_000_00), 1, '2026-03-10', {note: 'Санузел'});
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  createCashOp(db, {...payment, amount, object_id: site}, deps);
  expect(whatWaits(db, site, TODAY).map(({text}) => text)).toEqual(
    told.map(words => expect.stringMatching(words) as unknown),
  );
});

it.each(['recorded', 'typed'])(
  'names work that was paid beside the %s price of its room, and leads to the bill that has left it out',
  price => {
    const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    const period = {from: '2026-03-10', to: '2026-03-16'};
    const isTyped = price === 'typed';
    if (!isTyped) work(priced('Ванная под ключ', 90_000_00), 1, period.from, {note: 'Ванная'});
    work(priced('Укладка плитки', 1_800_00, 'м²'), 5, period.from, {note: 'Ванная'});
    work(priced('Ниша под плитку', 5_000_00), 1, period.to, {note: 'Ванная'});
    const begun = startLines(db, site, period);
    const bath = {...extraLine('Ванная под ключ', 'компл', 1, 90_000_00), zone: 'Ванная'};
    // The room's price reaches the bill in two ways: as recorded work, beside which `startLines`
    // leaves the other jobs of the room switched off, or as a line typed in, where the test sets
    // them to zero. Both bills come to 90 000 ₽, so the payment is 5 000 ₽ over, exactly the price
    // of the niche; the tiles at 5 × 1 800 = 9 000 ₽ don't fit and aren't named.
    const lines = isTyped ? [...begun.map(line => ({...line, qty_billed: 0})), bath] : begun;
    const bill = {objectId: site, period, format: 'pdf'} as const;
    const id = saveSentReport(db, {...bill, lines}, deps);
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-17'} as const;
    createCashOp(db, {...payment, amount: 95_000_00, object_id: site}, deps);
    expect(whatWaits(db, site, TODAY)).toEqual([
      expect.objectContaining({
        text: expect.stringMatching(
          /на 5\s000\s₽ больше, чем должен. Возможно, эти деньги за работу «Ниша под плитку»: в отчёте за 10.03.2026 - 16.03.2026 она выключена/,
        ) as unknown,
        way: expect.objectContaining({
          route: {pathname: '/report/[objectId]/[id]', params: {objectId: site, id}},
        }) as unknown,
      }),
    ]);

    const withNiche = lines.map(line =>
      line.name === 'Ниша под плитку' ? {...line, qty_billed: 1} : line,
    );
    // Saving for the same days takes the place of the earlier bill: 90 000 + 5 000 = 95 000 ₽ are
    // billed, not two bills added up.
    saveSentReport(db, {...bill, lines: withNiche}, deps);
    expect(getObjectFinance(db, site)).toMatchObject({billed: 95_000_00, debt: 0});
    expect(whatWaits(db, site, TODAY)).toEqual([]);
  },
);

it('names a visit that was paid after the flat was done at one price', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const pay = (amount: number, op_date: string) => {
    const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
    createCashOp(db, {...payment, amount, op_date}, deps);
  };
  const period = {from: '2026-03-10', to: '2026-03-10'};
  work(priced('Ремонт квартиры под ключ', 150_000_00), 1, period.from);
  const lines = startLines(db, site, period);
  const id = createReport(db, site, () => lines, deps, period);
  sendReport(db, id, {period, lines, format: 'pdf'}, deps);
  pay(150_000_00, period.to);
  // 60 × 350 = 21 000 ₽ of painting after the paid bill stays unnamed on the closed object while
  // no money has come in since. The 3 000 ₽ paid for the tap change that: then the work since the
  // bill is named in full, 21 000 + 3 000 = 24 000 ₽.
  work(priced('Покраска', 350_00, 'м²'), 60, '2026-03-12');
  setObjectStatus(db, site, 'done', deps);
  expect(leftBehind(db, TODAY)).toEqual([]);
  work(priced('Замена смесителя', 3_000_00), 1, '2026-03-20');
  pay(3_000_00, '2026-03-20');
  expect(leftBehind(db, TODAY).map(({note}) => note)).toEqual([
    expect.stringMatching(/работ на 24\s000\s₽, и заказчик заплатил на 3\s000\s₽ больше/),
  ]);
});

it('asks for dear material before an object is closed whose work was paid week by week without a bill', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const tile = material({name: 'Плитка'});
  buy(tile, 100, 1_500_00);
  const laying = priced('Укладка', 1_500_00);
  // Each turn adds 20 × 1 500 = 30 000 ₽ of work, paid in full, and uses 50 × 1 500 = 75 000 ₽ of
  // tile. The payments match the work exactly, as in the earlier case with 600 ₽ of pipe, where
  // nothing is asked; here the material comes to 150 000 ₽, far more than the work, and must be
  // named.
  for (const op_date of ['2026-03-10', '2026-03-17']) {
    work(laying, 20, op_date, {writeoffs: [{material_id: tile, qty: 50}]});
    const payment = {kind: 'in', category: 'customer_payment', amount: 30_000_00} as const;
    createCashOp(db, {...payment, op_date, object_id: site}, deps);
  }
  expect(whatWaits(db, site, TODAY).map(({text}) => text)).toEqual([
    expect.stringMatching(/материал на 150\s000\s₽. Из этого уже получено 60\s000\s₽/),
  ]);
});

it('names material that was written off after the last bill of a closed object', () => {
  const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const pipe = material();
  buy(pipe, 20, 60_00);
  work(priced('Розетка', 350_00), 2);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  const send = () =>
    sendReport(
      db,
      id,
      {period: {from, to}, lines: startLines(db, site, {from, to}), format: 'pdf'},
      deps,
    );
  send();
  setObjectStatus(db, site, 'done', deps);
  deps.at(`${TODAY}T10:00:00.000Z`);
  expect(leftBehind(db, TODAY)).toEqual([]);
  // Dated into days that are billed already, 20 × 60 = 1 200 ₽. It still counts as unbilled, since
  // the sent bill doesn't hold it, until `send` reads the lines anew.
  createManualWriteoff(db, {material_id: pipe, qty: 20, object_id: site, for_date: from}, deps);
  expect(leftBehind(db, TODAY)).toMatchObject([
    {note: expect.stringMatching(/^Заказчику не выставлено: материал на 1\s200\s₽/) as unknown},
  ]);
  deps.at(`${TODAY}T11:00:00.000Z`);
  send();
  expect(leftBehind(db, TODAY)).toEqual([]);
});

it('names the bill of a closed object whose charge stands for an expense that is gone', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Розетка', 350_00), 2);
  const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id: site} as const;
  const waste = createCashOp(db, {...op, note: 'Вывоз мусора', amount: 3_000_00}, deps);
  const period = {from: '2026-03-01', to: '2026-03-31'};
  // The extra line bears the note and the sum of the expense, so the bill comes to 700 + 3 000 = 3
  // 700 ₽ and nothing is left over. With the expense gone, the records support 700 ₽, and the
  // difference is named although the object is closed.
  const lines = [...startLines(db, site, period), extraLine('Вывоз мусора', 'усл', 1, 3_000_00)];
  saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  setObjectStatus(db, site, 'done', deps);
  expect(leftBehind(db, TODAY)).toEqual([]);
  deps.at(`${TODAY}T10:00:00.000Z`);
  deleteCashOp(db, waste, deps);
  const [changed] = leftBehind(db, TODAY);
  expect(changed?.note).toMatch(/В отчёте 3\s700\s₽, сейчас по учёту 700\s₽/);
});

it('names material whose receipt came after the object was closed, until it is taken away', () => {
  const {db, deps, site, object, material, buy} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const box = material();
  // The same material lies on another object from the start, which must not count for this one.
  buy(box, 12, 45_00, object('Дача'));
  setObjectStatus(db, site, 'done', deps);
  const told = () => leftBehind(db, TODAY).map(({title, route}) => [title, route]);
  expect(told()).toEqual([]);
  buy(box, 12, 45_00, site);
  const params = {lying: site, date: TODAY};
  expect(told()).toEqual([['Дом', {pathname: '/writeoff/new', params}]]);
  moveAllFromObject(db, site, null, TODAY, deps);
  expect(told()).toEqual([]);
});

it('leaves alone what the user has hidden on a closed object, until it comes to another sum', () => {
  const {db, deps, site, material, buy} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const socket = material();
  setObjectStatus(db, site, 'done', deps);
  buy(socket, 1, 750_00, site);
  const [left] = leftBehind(db, TODAY);
  // What is hidden must be tied to its sum: 750 ₽ stay hidden, but a second socket makes it 1 500
  // ₽ and the entry shows again.
  hideFinding(db, left!.key, deps);
  expect(leftBehind(db, TODAY)).toEqual([]);
  buy(socket, 1, 750_00, site);
  expect(leftBehind(db, TODAY)).toMatchObject([
    {note: expect.stringMatching(/1\s500\s₽/) as unknown},
  ]);
});

it('names two bills that two devices have sent for the same days, until one is taken back', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Розетка', 350_00), 2);
  const lines = startLines(db, site, {from: '2026-03-01', to: '2026-03-20'});
  const send = (from: string, to: string) =>
    saveSentReport(db, {objectId: site, period: {from, to}, lines, format: 'pdf'}, deps);
  const [first, other] = [send('2026-03-01', '2026-03-20'), send('2026-03-21', '2026-03-31')];
  // Makes the bills overlap by writing straight to the table: the other now runs from 1 to 31
  // March and contains the days of the first.
  db.run(sql`update reports set period_from = '2026-03-01' where id = ${other}`);
  const [told, ...others] = changedBills(db);
  expect(told!.note).toMatch(
    /отправлено два отчёта.+01.03.2026 - 31.03.2026.+отмените отправку.+долг .+ неверным/,
  );
  expect(others).toEqual([]);
  expect(whatWaits(db, site, TODAY).map(({text}) => text)).toContain(told!.note);
  // Another device has stored them the other way round, and names the same one.
  db.run(sql`update reports set rowid = -rowid`);
  // Negative row ids turn the stored order round, so the choice between the two bills must not
  // lean on it.
  expect(changedBills(db)).toEqual([told]);
  const superfluous = () => billsToMend(db, site).map(({id}) => id);
  expect(superfluous()).toEqual([first]);
  // Acceptance moves the choice: the first bill is no longer the one to take back, the other is.
  // Asking for the withdrawal of that one ends the matter.
  acceptReport(db, first, deps);
  expect(superfluous()).toEqual([other]);
  requestWithdrawal(db, other, deps);
  expect(changedBills(db)).toEqual([]);
});

test.each(['active', 'done'] as const)(
  'names the bill of an object that is %s once billed records are gone, until a new version is out',
  status => {
    const {db, deps, site, material, buy, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
    const pipe = material();
    buy(pipe, 20, 60_00);
    const sockets = work(priced('Розетка', 350_00), 2);
    const lamps = work(priced('Светильник', 600_00), 10);
    const used = {material_id: pipe, qty: 20, object_id: site, for_date: '2026-03-10'};
    const laid = createManualWriteoff(db, used, deps);
    const id = createReport(db, site, period => startLines(db, site, period), deps);
    const {period_from: from, period_to: to} = getReportHead(db, id)!;
    let hour = 10;
    // Sends the current lines and then moves the clock on by an hour, to 11:00 after the first
    // sending, so that later changes to the records come after it.
    const send = () => {
      const lines = startLines(db, site, {from, to});
      sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
      deps.at(`${TODAY}T${++hour}:00:00.000Z`);
    };
    const told = () => {
      // The status decides which list names the bill: `leftBehind` for a closed object,
      // `changedBills` for an open one. The list that doesn't apply has to be empty at each step.
      const [closed, open] = [leftBehind(db, TODAY), changedBills(db)];
      expect(status === 'done' ? open : closed).toEqual([]);
      return [...closed, ...open].map(({note}) => note.replaceAll('\u00a0', ' '));
    };
    send();
    setObjectStatus(db, site, status, deps);
    expect(told()).toEqual([]);
    // 700 ₽ of sockets, 6 000 ₽ of lamps and 1 200 ₽ of pipe were billed, 7 900 ₽ in all. Without
    // the lamps 1 900 ₽ remain.
    deleteOutput(db, lamps, deps);
    expect(told()).toEqual([
      expect.stringContaining(
        'В отчёте 7 900 ₽, сейчас по учёту 1 900 ₽. Долг считается по отчёту',
      ),
    ]);
    // The edits bring the stored bill in line with the records, but the customer hasn't got them
    // yet. So the text speaks of his older version, and `change` has nothing left to show.
    saveSentEdits(db, id, startLines(db, site, {from, to}), deps);
    expect(told()).toEqual([expect.stringContaining('У заказчика прежняя версия')]);
    expect(reportSurroundings(db, getReportHead(db, id), null).change).toBeNull();
    send();
    expect(told()).toEqual([]);
    deleteWriteoff(db, laid, deps);
    expect(told()).toEqual([
      expect.stringMatching(/В отчёте 1 900 ₽, сейчас по учёту 700 ₽.+пришлите заказчику новую/),
    ]);
    // The last billed record goes and the records stand at 0 ₽, so the advice turns from sending a
    // new version to taking the bill back.
    deleteOutput(db, sockets, deps);
    expect(told()).toEqual([
      expect.stringMatching(/сейчас по учёту 0 ₽. Долг считается по отчёту - отмените отправку/),
    ]);
  },
);

it('calls for no withdrawal of a bill while a crew corrects its work, and waits for that', async () => {
  const {db, deps, house, work, apply} = openOwnerBooks();
  const day = '2026-03-09';
  const request = work();
  await apply(request);
  const id = createReport(db, house, period => startLines(db, house, period), deps);
  const period = {from: day, to: day};
  const lines = startLines(db, house, period);
  sendReport(db, id, {period, lines, format: 'link'}, deps);
  // Three places advise on the same bill: the list of changed bills, the question before closing
  // and the note in the list of bills. The filter keeps the two kinds of advice at issue, to
  // withdraw or to wait, and the three must agree.
  const told = () => {
    const [report] = listObjectReports(db, house);
    const [change] = changedReports(db, house);
    return [
      ...changedBills(db).map(({note}) => note),
      ...whatWaits(db, house, day).map(({text}) => text),
      reportNote({...report!, anew: change?.now, crewsWait: change?.crewsWait}),
    ].filter(text => /отмените отправку|записи бригад/.test(text));
  };
  expect(told()).toEqual([]);
  await reverseLocal(db, request.id, 0, deps);
  const withdraw = expect.stringMatching(/- отмените отправку/) as string;
  expect(told()).toEqual([withdraw, withdraw, withdraw]);
  // A pending request for 9 March, the billed day, may still change its work, so withdrawing is
  // put off. Dated 10 March, the same request lies outside the bill and the advice to withdraw
  // returns.
  await storeFeed(db, [{...request, status: 'pending'}]);
  const wait = expect.stringMatching(/когда разберёте записи бригад за эти дни/) as string;
  expect(told()).toEqual([wait, wait, wait]);
  await storeFeed(db, [{...request, status: 'pending', date: '2026-03-10'}]);
  expect(told()).toEqual([withdraw, withdraw, withdraw]);
});

it('asks whether the last two hundred roubles were let go, and no longer once they are a discount', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Щит', 45_200_00), 1);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const {period_from: from, period_to: to} = getReportHead(db, id)!;
  const send = (more: ReportLine[]) => {
    const lines = [...startLines(db, site, {from, to}), ...more];
    sendReport(db, id, {period: {from, to}, lines, format: 'pdf'}, deps);
  };
  const pay = (amount: number) =>
    createCashOp(
      db,
      {kind: 'in', category: 'customer_payment', amount, op_date: TODAY, object_id: site},
      deps,
    );
  const told = () => whatWaits(db, site, TODAY).map(({text}) => text.replaceAll('\u00a0', ' '));
  const openBill = [
    `Открыть отчёт за ${formatPeriod({from, to})}`,
    {pathname: '/report/[objectId]/[id]', params: {objectId: site, id}},
  ];
  send([]);
  // 25 200 ₽ are still open here, and nothing is asked. After the next payment 45 200 − 45 000 =
  // 200 ₽ remain, and those are asked about.
  pay(20_000_00);
  expect(told()).toEqual([]);
  pay(25_000_00);
  expect(told()).toEqual([expect.stringContaining('осталось 200 ₽. Если 200 ₽ простили')]);
  expect([...waysOn(whatWaits(db, site, TODAY))]).toEqual([openBill]);
  // While further work waits to be billed, the rest of 200 ₽ isn't asked about. Deleting that work
  // restores the books before the discount is tried.
  const later = work(priced('Лампа', 50_00), 1);
  expect(told().filter(text => text.includes('простили'))).toEqual([]);
  deleteOutput(db, later, deps);
  send([extraLine('Скидка', 'усл', 1, -200_00)]);
  expect(told()).toEqual([]);
});

it('measures a bargain on the last bill by the whole job, and lets it go with one press', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
  const bills = Object.entries({'2026-03-10': 45_000_00, '2026-03-20': 15_000_00});
  for (const [day, price] of bills) {
    work(priced(`Работа ${day}`, price), 1, day);
    const period = {from: day, to: day};
    const lines = startLines(db, site, period);
    saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  }
  // Each call adds a payment, so the open rest of the 60 000 ₽ goes 15 000, 9 000, 2 000 ₽. Just
  // the last is asked about: it is over 13% of the last bill, but little more than 3% of the whole
  // job.
  const waiting = (amount: number) => {
    createCashOp(db, {...payment, amount, object_id: site}, deps);
    return whatWaits(db, site, TODAY);
  };
  expect(waiting(45_000_00)).toEqual([]);
  expect(waiting(6_000_00)).toEqual([]);
  const [rest, ...others] = waiting(7_000_00);
  expect(others).toEqual([]);
  expect(rest!.text.replaceAll('\u00a0', ' ')).toContain('осталось 2 000 ₽. Если 2 000 ₽ простили');
  // The rest comes off the bills and isn't booked as paid: 60 000 − 2 000 = 58 000 ₽ billed.
  rest!.settle![0]!.book(db, deps);
  expect(whatWaits(db, site, TODAY)).toEqual([]);
  expect(getObjectFinance(db, site)).toMatchObject({debt: 0, billed: 58_000_00});
});

it('asks of each rest of a round sum whether it was let go', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  const board = priced('Щит', 1_060_00);
  const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
  // The callback writes to the same books on each turn, so the second count includes the rest of
  // the first day. Each payment is tied to its own bill by `report_id` and leaves 1 060 − 1 000 =
  // 60 ₽ there.
  const told = ['2026-03-10', '2026-03-20'].map(day => {
    work(board, 1, day);
    const period = {from: day, to: day};
    const lines = startLines(db, site, period);
    const report_id = saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
    createCashOp(db, {...payment, amount: 1_000_00, object_id: site, report_id}, deps);
    return whatWaits(db, site, TODAY).filter(({text}) => text.includes('простили')).length;
  });
  expect(told).toEqual([1, 2]);
});

it('asks once about a rest that may be a bargain or let go', () => {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  work(priced('Щит', 45_000_00), 1, TODAY);
  const period = {from: TODAY, to: TODAY};
  const lines = startLines(db, site, period);
  acceptVerbally(db, {objectId: site, period, lines}, deps);
  const payment = {kind: 'in', category: 'customer_payment', op_date: TODAY} as const;
  createCashOp(db, {...payment, amount: 43_000_00, object_id: site}, deps);
  const waiting = whatWaits(db, site, TODAY);
  // The open 45 000 − 43 000 = 2 000 ₽ would fit both readings. The nested array demands one
  // matter with one button, so the two questions can't stand side by side.
  expect(waiting.map(({settle}) => settle!.map(({label}) => label))).toEqual([['Это цена за всё']]);
});
