/*
 * Checks the remarks that reportChecks makes about a report: open receipts and voice records,
 * lacking or unpriced material, promises to the customer, unbilled days, sent bills that no longer
 * match the books, and double entries. The tests fill their books through the ledger and report
 * functions, with some direct inserts, and compare the Russian texts or their number. Time is set
 * with deps.at, so the order of its calls decides what was told or entered before a bill was sent.
 * Amounts are in hundredths of a ruble.
 */
import {eq} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {stamp} from '#/db/deps';
import {materials, writeoffs} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import type {Period, ReportLine} from '#/domain';
import {extraLine} from '#/domain';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {acceptRepeated} from '#/ledger/dismissed-findings';
import {consumeJob, discardJob, enqueueJob, settleJob, takeJob} from '#/ledger/jobs/jobs';
import {ofOneOf} from '#/ledger/jobs/voice-output-result';
import {createCashOp} from '#/ledger/money/cash';
import {saveManualDraft} from '#/ledger/output/output-drafts';
import {addToPlace} from '#/ledger/stock/places';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {startLines} from '#/reports/lines/draft-lines';
import {createReport} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {noteOtherDevice} from '#/sync/capture/state';
import {openBooks} from '../../../tests/books/books';
import {openReportBooks} from '../../../tests/books/report-books';
import {openOwnerBooks, storeFeed} from '../../../tests/team/owner-books';
import {reportChecks} from './data-checks';

const TODAY = '2026-03-10';

it('asks for receipts and income that the report may lack', () => {
  const {db, deps, object, material} = openBooks();
  const [here, elsewhere] = [object(), object()];
  // A function, so that the same question can be put before and after the books are filled; the
  // first call shows that empty books give no remarks.
  const checks = () => reportChecks(db, here, {from: '2026-03-01', to: TODAY}, TODAY);
  expect(checks()).toEqual([]);

  const contexts = [here, null, elsewhere].map(object_id => JSON.stringify({object_id}));
  // Besides the three contexts with an object_id key there is a job without a context and one
  // whose context is not JSON. Five receipts go in and three are counted, and the broken context
  // must not throw.
  for (const context_json of [...contexts, null, 'обрыв']) {
    db.insert(llmJobs)
      .values({...stamp(deps), kind: 'receipt', context_json})
      .run();
  }
  for (const object_id of [here, elsewhere]) {
    const context = {kind: 'voice_output', object_id, ctx: {}} as const;
    enqueueJob(db, {payload_uri: null, context}, deps);
  }
  // The dates try both ends of 1 to 10 March: Анкер on the first day and Болт on the last are
  // named, Гайка on 28 February is not, and neither is Винт from the other object.
  for (const [name, object_id, for_date] of [
    ['Анкер', here, '2026-03-01'],
    ['Болт', here, '2026-03-10'],
    ['Винт', elsewhere, '2026-03-10'],
    ['Гайка', here, '2026-02-28'],
  ] as const) {
    const material_id = material({name});
    db.update(materials).set({stock_qty: -1}).where(eq(materials.id, material_id)).run();
    db.insert(writeoffs)
      .values({...stamp(deps), material_id, object_id, for_date, qty: 1, cost: 0})
      .run();
  }
  expect(checks()).toEqual([
    'Неразобранных записей голоса: 1 - работы по ним не в отчёте. Разберите в «Требует внимания».',
    'Неразобранных чеков: 3 - материал по ним не в отчёте. Разберите в «Требует внимания».',
    'Списано больше, чем пришло: Анкер, Болт - возможно, не внесён чек, списан не тот материал или его привёз заказчик.',
  ]);
});

it('tells which of the lacking materials the customer has brought', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [here, skirting, board] = [object(), material({name: 'Плинтус'}), material({name: 'ГКЛ'})];
  // Ten came for another object at no price, marked as the customer's, and four are used here. The
  // material counts as lacking on this object although more came in all than was used.
  buy(skirting, 10, 0, object(), {is_customer_supplied: true});
  const lacking = () => reportChecks(db, here, {from: '2026-03-01', to: TODAY}, TODAY);
  const use = (material_id: string) =>
    createManualWriteoff(db, {material_id, qty: 4, object_id: here}, deps);
  use(skirting);
  expect(lacking()).toEqual([
    expect.stringMatching(
      /^Списано больше, чем пришло: Плинтус\. Раньше его привозил заказчик: .*, а если купили вы, внесите чек\.$/,
    ),
  ]);
  // With a second lacking material the text must say which one the customer used to bring. The
  // names come in alphabetical order, ГКЛ first, though the skirting was used before it.
  use(board);
  expect(lacking()).toEqual([
    expect.stringMatching(
      /: ГКЛ, Плинтус\. «Плинтус» - раньше его привозил заказчик: .*\. Остальное - возможно, не внесён чек\.$/,
    ),
  ]);
});

it('asks for unfinished work of its own days, and of those that nobody has named', () => {
  const {db, deps, object} = openBooks();
  const draft = {note: 'Кухня', qty: {}, wo: {}, woOff: {}, woSwap: {}, extraWo: [], photos: []};
  // Each date gets an object of its own, so the draft of one case cannot answer for another. The
  // period is 5 to 10 March: the 4th and the 11th stay silent, while the 5th and a draft without a
  // date are asked about.
  const asks = (date: string | null) => {
    const site = object();
    saveManualDraft(db, site, {...draft, date}, deps);
    return reportChecks(db, site, {from: '2026-03-05', to: TODAY}, TODAY).length > 0;
  };
  expect(['2026-03-04', '2026-03-05', '2026-03-11', null].map(asks)).toEqual([
    false,
    true,
    false,
    true,
  ]);
});

it("names the crews' records of its days that wait to be accepted", async () => {
  const {db, house, work, writeoff} = openOwnerBooks();
  const pending = {status: 'pending'} as const;
  // Sums are written with non-breaking spaces; they become plain ones here, so that the expected
  // texts can be typed as usual.
  const checks = (from: string) =>
    reportChecks(db, house, {from, to: TODAY}, TODAY).map(text => text.replaceAll('\u00a0', ' '));
  // Three records are stored, two of them pending, and the text speaks of 1 worth 900 ₽. The
  // second period begins a day later, on 10 March, and finds nothing.
  await storeFeed(db, [work(), work(pending), writeoff({...pending, material_terms: 'member'})]);
  expect(checks('2026-03-09')).toEqual([
    expect.stringMatching(/^Записи бригад ждут приёмки: 1 на 900 ₽ - в отчёт не вошли/),
  ]);
  expect(checks('2026-03-10')).toEqual([]);
});

it.each([
  ['pieces that have no receipt', 22.5, 1],
  ['no waste that a norm has counted', 32.5, 0],
])('names %s, on this bill and the next one: of 32.55 m %d were bought', (_, bought, named) => {
  const {db, deps, object, material, buy} = openBooks();
  const skirting = material({name: 'Плинтус'});
  // The use is booked before the purchase, and the next call continues with the same material.
  // With 22.5 bought, 32.55 - 22.5 = 10.05 m are lacking and named; with 32.5 the gap is 0.05 m
  // and passes as waste. The second bill uses 50 and buys 50, so what it shows is the gap left by
  // the first.
  const missing = (day: string, qty: number, came: number) => {
    deps.at(`${day}T09:00:00.000Z`);
    const object_id = object();
    createManualWriteoff(db, {material_id: skirting, object_id, qty}, deps);
    buy(skirting, came, 110_00);
    return reportChecks(db, object_id, {from: '2026-03-01', to: TODAY}, TODAY).length;
  };
  expect([missing('2026-03-08', 32.55, bought), missing(TODAY, 50, 50)]).toEqual([named, named]);
});

it('names missing material only where it was used', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [first, second] = [object(), object()];
  let cable = material();
  const use = (object_id: string, qty: number) =>
    createManualWriteoff(db, {material_id: cable, object_id, qty}, deps);
  const month = {from: '2026-03-01', to: '2026-03-31'};
  const missing = () => [first, second].map(id => reportChecks(db, id, month, '2026-03-12').length);
  buy(cable, 10, 100);
  use(first, 5);
  // The first object took 5 of 10 while there was enough; the second then takes 20, which leaves
  // 10 - 5 - 20 = -15. The shortage belongs to the object that caused it.
  deps.at('2026-03-11T09:00:00.000Z');
  use(second, 20);
  expect(missing()).toEqual([0, 1]);
  deps.at('2026-03-12T08:00:00.000Z');
  const joined = material({name: 'Кабель медный'});
  // Merging must not move the shortage to the first object. That one is named too once it uses 1
  // more, with the stock already below zero. use reads cable at each call, so the new use goes to
  // the joined material.
  mergeMaterials(db, joined, cable, deps);
  expect(missing()).toEqual([0, 1]);
  cable = joined;
  deps.at('2026-03-12T09:00:00.000Z');
  use(first, 1);
  expect(missing()).toEqual([1, 1]);
});

it('names material whose price is still to come, be it from another device', () => {
  const {db, deps, object, material} = openBooks();
  const [site, sealing] = [object(), material({name: 'Гидроизоляция', unit: 'кг'})];
  // As when another device's warehouse has brought it.
  addToPlace(db, sealing, site, {own: 20}, deps);
  db.update(materials).set({stock_qty: 20}).where(eq(materials.id, sealing)).run();
  const checks = (from = TODAY) =>
    reportChecks(db, site, {from, to: from}, TODAY).map(text => text.replaceAll('\u00a0', ' '));
  expect(checks()).toEqual([]);
  // Material that merely lies on the site is not named; once 14 of the 20 kg are used, those 14
  // are. A period of 1 March alone, without that use, stays silent.
  createManualWriteoff(db, {material_id: sealing, object_id: site, qty: 14}, deps);
  const named = 'Материал ещё без цены: Гидроизоляция 14 кг. ';
  expect(checks()).toEqual([`${named}Внесите чек.`]);
  expect(checks('2026-03-01')).toEqual([]);
  noteOtherDevice(db, deps.now(), deps.now());
  expect(checks()).toEqual([expect.stringContaining(`${named}Если закупка внесена на другом`)]);
});

it.each([
  ['Под ключ', [expect.stringMatching(/08\.03\.2026 11\s500\s₽ выставлены вашей строкой/)]],
  ['Доставка', []],
  // They are named beside the work that they stand for.
  ['Кухня под ключ', []],
  ['Ремонт квартиры на Садовой, первая часть из трёх', []],
])('says that a price billed before the work began stands beside the work: %s', (name, notes) => {
  const {db, deps, site, priced, work} = openReportBooks('2026-03-10T09:00:00.000Z');
  const bill = (period: Period, lines: ReportLine[]) => {
    const id = createReport(db, site, () => lines, deps, period);
    sendReport(db, id, {period, lines, format: 'pdf'}, deps);
  };
  const [first, second, third] = ['2026-03-08', '2026-03-09', '2026-03-10'].map(day => {
    return {from: day, to: day};
  });
  bill(first!, [extraLine(name, 'усл', 1, 11_500_00)]);
  deps.at('2026-03-10T10:00:00.000Z');
  // Entered an hour after the bill was sent, for the following day, with a note that one of the
  // cases repeats in the name of its price.
  work(priced('Розетка', 350_00), 2, second!.from, {note: 'Кухня'});
  expect(reportChecks(db, site, second!, TODAY)).toEqual(notes);
  expect(reportChecks(db, site, second!, TODAY, false)).toEqual([]);
  bill(second!, startLines(db, site, second!));
  expect(reportChecks(db, site, third!, TODAY)).toEqual([]);
});

it('repeats what was promised to the customer while another one’s work was told', () => {
  const {db, object, site, priced, work} = openReportBooks('2026-03-10T09:00:00.000Z');
  const cafe = object('Кафе на Мира', {customer_name: 'Марат'});
  const open = ofOneOf('Обещана скидка 5 %', ['Дом', 'Кафе на Мира']);
  const warnings = ['Марату обещана скидка 1000 ₽', open];
  work(priced('Розетка', 350_00), 1, TODAY, {llm_raw: JSON.stringify({warnings})});
  // Keeps what follows the phrase that introduces a told remark; a text without it gives an empty
  // array, which flatMap drops.
  const told = (id: string) =>
    reportChecks(db, id, {from: TODAY, to: TODAY}, TODAY).flatMap(text => text.split('надиктовано: ')[1] ?? []); // prettier-ignore
  expect([cafe, site].map(told)).toEqual(warnings.map(text => [text]));
  // Its work has gone to its right object since.
  const promised = {warnings: ['Обещана скидка 500 ₽'], site: 'у Марата'};
  // This work is booked on the default object, but its answer names the other customer, so the
  // promise is added to the café's bill and the counts become 2 and 1.
  work(priced('Плинтус', 200_00), 1, TODAY, {llm_raw: JSON.stringify(promised)});
  expect([cafe, site].map(id => told(id).length)).toEqual([2, 1]);
});

it('repeats what was promised to a customer by his short name, once that was told with the full one', () => {
  const {db, deps, object, site, priced, work} = openReportBooks('2026-03-10T09:00:00.000Z');
  const his = object('Ленина 51', {customer_name: 'Сергей Викторович'});
  const context = {kind: 'voice_output', object_id: his, ctx: {today: TODAY}} as const;
  const id = enqueueJob(db, {payload_uri: null, context}, deps);
  takeJob(db, id, 0);
  // This answer holds no promise; it ties the short name that was heard to the object on which the
  // job is consumed. The later work is kept elsewhere, and its promise to the short name still
  // reaches that customer's bill.
  const answer = {items: [{}], warnings: [], site: 'у Серёги (Сергея)'};
  settleJob(db, id, {status: 'done', result_json: JSON.stringify(answer)});
  consumeJob(db, id, deps);
  const warnings = ['Серёге обещана скидка 5 %'];
  work(priced('Розетка', 350_00), 1, TODAY, {llm_raw: JSON.stringify({warnings, site: 'у Ани'})});
  const told = (id: string) => reportChecks(db, id, {from: TODAY, to: TODAY}, TODAY);
  expect([his, site].map(told)).toEqual([[`За 10.03.2026 надиктовано: ${warnings[0]}`], []]);
});

it('repeats a promise on the bill of the object on which its work was kept, whatever name was heard', () => {
  const {db, deps, object, site, priced, work} = openReportBooks('2026-03-10T09:00:00.000Z');
  const [arina, marina] = ['Арина', 'Марина'].map(name => object(name, {customer_name: name}));
  const promise = 'Заказчику обещана скидка 5 %';
  const tell = (object_id: string, heard: string) => {
    const context = {kind: 'voice_output', object_id, ctx: {today: TODAY}} as const;
    const id = enqueueJob(db, {payload_uri: null, context}, deps);
    // The job is enqueued, taken, settled and consumed in this order, and the same answer is then
    // stored with the work. The promise still appears once, not once for the job and again for the
    // work.
    takeJob(db, id, 0);
    const llm_raw = JSON.stringify({items: [{}], warnings: [promise], site: heard});
    settleJob(db, id, {status: 'done', result_json: llm_raw});
    consumeJob(db, id, deps);
    work(priced('Розетка', 350_00, 'шт', object_id), 1, TODAY, {llm_raw, object_id});
  };
  const told = () =>
    [arina!, marina!, site].map(id => reportChecks(db, id, {from: TODAY, to: TODAY}, TODAY).length);
  tell(arina!, 'у Марины');
  expect(told()).toEqual([1, 0, 0]);
  tell(marina!, 'у Марины');
  expect(told()).toEqual([1, 1, 0]);
});

it('repeats what was promised to the customer without work, unless that was discarded', () => {
  const {db, deps, site} = openReportBooks('2026-03-10T09:00:00.000Z');
  // Answers 0 and 1 have no items, 2 has a correction and 3 an ordinary item. 0, 2 and 3 are
  // consumed and 1 is discarded, yet only 0 and 2 are repeated at first, since 3 told of work.
  const [discount, other, ...booked] = [[], [], [{is_correction: true}], [{}]].map((items, i) => {
    const context = {kind: 'voice_output', object_id: site, ctx: {today: TODAY}} as const;
    const id = enqueueJob(db, {payload_uri: null, context}, deps);
    takeJob(db, id, 0);
    const warnings = [`Обещана скидка ${i} %`];
    settleJob(db, id, {status: 'done', result_json: JSON.stringify({items, warnings})});
    return id;
  });
  for (const id of [discount!, ...booked]) consumeJob(db, id, deps);
  discardJob(db, other!, deps);
  const told = reportChecks(db, site, {from: TODAY, to: TODAY}, TODAY);
  expect(told).toEqual([0, 2].map(i => `За 10.03.2026 надиктовано: Обещана скидка ${i} %`));
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  consumeJob(db, other!, deps);
  expect(reportChecks(db, site, {from: TODAY, to: TODAY}, TODAY)).toHaveLength(3);
});

it('repeats in the draft what was told of the customer, until that is sent', () => {
  const {db, deps, site, priced, work} = openReportBooks('2026-03-10T09:00:00.000Z');
  const tiles = priced('Плитка', 1_500_00, 'м²');
  const [days, discount] = [{from: '2026-03-09', to: TODAY}, 'Обещана скидка 5 %'];
  const tell = (day: string, llm_raw: string | null) => work(tiles, 1, day, {llm_raw});
  const answer = (...warnings: unknown[]) => JSON.stringify({warnings});
  const wish = 'Заказчик просил добавить розетку';
  // Told for the day before the period, and still repeated, as no sent report has covered it.
  tell('2026-03-08', answer(wish));
  // Of these three remarks only the discount is repeated; the one about unclear speech and the
  // customer's promise to pay are left out.
  tell(
    '2026-03-09',
    answer('Не расслышал конец фразы', 'Заказчик обещал платёж в среду', discount),
  );
  tell('2026-03-09', answer('Заказчик обещал остальное в понедельник'));
  tell('2026-03-09', answer('Заказчику прощён остаток долга 4 500 ₽'));
  // One telling of several days has its remarks in each.
  tell(TODAY, answer(discount, 5));
  deleteOutput(db, tell(TODAY, answer('Заказчик платит наличными')), deps);
  // A missing answer, one without warnings and one that is not JSON must neither add a remark nor
  // break the check.
  [null, '{}', 'обрыв'].forEach(damaged => tell(TODAY, damaged));
  const told = () =>
    reportChecks(db, site, days, TODAY).filter(text => text.includes('надиктовано'));
  expect(told()).toEqual([
    `За 08.03.2026 надиктовано: ${wish}`,
    `За 09.03.2026 надиктовано: ${discount}`,
  ]);
  const lines = startLines(db, site, days);
  const id = createReport(db, site, () => lines, deps, days);
  sendReport(db, id, {period: days, lines, format: 'pdf'}, deps);
  expect(told()).toEqual([]);
});

it('repeats in the next bill what was told before its days, and in no later one', () => {
  const {db, deps, site, priced, work} = openReportBooks('2026-03-02T18:00:00.000Z');
  const putty = priced('Шпаклёвка стен', 300_00, 'м²');
  const tell = (at: string, text: string) => {
    deps.at(at);
    const context = {kind: 'voice_output', object_id: site, ctx: {today: at.slice(0, 10)}} as const;
    const id = enqueueJob(db, {payload_uri: null, context}, deps);
    takeJob(db, id, 0);
    settleJob(db, id, {status: 'done', result_json: JSON.stringify({items: [], warnings: [text]})});
    consumeJob(db, id, deps);
  };
  const told = (day: string) =>
    reportChecks(db, site, {from: day, to: day}, day).flatMap(text => text.split('надиктовано: ')[1] ?? []); // prettier-ignore
  const send = (at: string, id: string, day: string) => {
    deps.at(at);
    const period = {from: day, to: day};
    sendReport(db, id, {period, lines: startLines(db, site, period), format: 'pdf'}, deps);
  };
  const draft = (day: string) => createReport(db, site, () => [], deps, {from: day, to: day});

  const [price, wish] = ['Заказчик: за всё 60 000 ₽', 'Заказчик просил розетку'];
  const [discount, present] = ['Обещана скидка 5 %', 'Обещана скидка 500 ₽'];
  tell('2026-03-02T18:00:00.000Z', price);
  deps.at('2026-03-04T15:00:00.000Z');
  work(putty, 50, '2026-03-04');
  expect(told('2026-03-04')).toEqual([price]);
  const first = draft('2026-03-04');
  // Told after the draft was made but before it was sent, so it joins the earlier remark in the
  // same bill.
  tell('2026-03-04T16:00:00.000Z', wish);
  expect(told('2026-03-04')).toEqual([price, wish]);
  send('2026-03-04T17:00:00.000Z', first, '2026-03-04');
  expect(told('2026-03-05')).toEqual([]);

  // The bill of 4 March went out at 17:00 and this is told at 18:30, so it waits for the next
  // day's bill.
  tell('2026-03-04T18:30:00.000Z', discount);
  expect([told('2026-03-04'), told('2026-03-05')]).toEqual([[], [discount]]);
  const second = draft('2026-03-05');
  send('2026-03-05T17:00:00.000Z', second, '2026-03-05');
  expect(told('2026-03-06')).toEqual([]);

  tell('2026-03-06T08:00:00.000Z', present);
  // The bill of 5 March is sent a second time after the new promise. That must not use the promise
  // up: it still stands in the bill of 6 March.
  send('2026-03-06T09:00:00.000Z', second, '2026-03-05');
  expect(told('2026-03-06')).toEqual([present]);
});

it('names work of days before the bill that none has, be it before the first one', () => {
  const {db, site, work, socket, next} = billedDay();
  const checks = () =>
    reportChecks(db, site, next, TODAY).map(text => text.replaceAll('\u00a0', ' '));
  // Work on the bill's own day gives no remark. Four sockets on 10 February, before the first
  // billed day, do: 4 × 350 = 1 400 ₽.
  work(socket, 1, next.from);
  expect(checks()).toEqual([]);
  work(socket, 4, '2026-02-10');
  expect(checks()).toEqual([
    expect.stringMatching(/^Раньше, с 10.02.2026, есть записи без отчёта: 1 400 ₽/),
  ]);
});

it.each<[string, (bill: BilledDay) => void]>([
  [
    'is given another date',
    ({db, deps, day, next}) => {
      // Everything but the date goes back as it was read, so the day's two sockets move to 10
      // March and nothing else changes.
      const {output, items, writeoffs} = getOutputForEdit(db, day)!;
      updateOutput(db, day, {...output, work_date: next.from, items, writeoffs}, deps);
    },
  ],
  [
    'is deleted, and entered anew',
    ({db, deps, day, socket, work, next}) => {
      deleteOutput(db, day, deps);
      work(socket, 2, next.from);
    },
  ],
])('says that a sent bill still holds a day that %s', (_, happen) => {
  const bill = billedDay();
  const {db, site, next} = bill;
  const checks = () => reportChecks(db, site, next, TODAY).join().replaceAll('\u00a0', ' ');
  expect(checks()).toBe('');
  // Both cases take two sockets out of the billed days. The sent bill holds 5 × 350 = 1 750 ₽, the
  // books now 3 × 350 = 1 050 ₽, and the two turn up in the next bill's lines.
  happen(bill);
  expect(startLines(db, site, next)).toMatchObject([{qty_billed: 2}]);
  expect(checks()).toContain(
    '09.03.2026 ждёт новой версии: в нём 1 750 ₽, сейчас по учёту 1 050 ₽',
  );
});

type BilledDay = ReturnType<typeof billedDay>;

/** Three sockets on one day and two on the next are billed, and another bill is begun. */
function billedDay() {
  const books = openReportBooks('2026-03-10T09:00:00.000Z');
  const {db, deps, site, priced, work} = books;
  const socket = priced('Розетка', 350_00);
  work(socket, 3, '2026-03-08');
  const day = work(socket, 2, '2026-03-09');
  const period = {from: '2026-03-08', to: '2026-03-09'};
  const lines = startLines(db, site, period);
  const id = createReport(db, site, () => lines, deps, period);
  sendReport(db, id, {period, lines, format: 'pdf'}, deps);
  deps.at('2026-03-10T10:00:00.000Z');
  return {...books, socket, day, next: {from: TODAY, to: TODAY}};
}

it('names work and payments that two devices have entered, until the user says that both are right', () => {
  const {db, deps, site, priced, work} = openReportBooks();
  const tiling = priced('Плитка', 1_500_00, 'м²');
  const payment = {kind: 'in', category: 'customer_payment', amount: 20_000_00} as const;
  // Both passes enter the same four records. The work of 20 February lies before the period, and
  // the payment of category other is not named, so two pairs remain: 12 × 1 500 = 18 000 ₽ of work
  // and the 20 000 ₽ that the customer paid.
  for (const _device of ['phone', 'desk']) {
    work(tiling, 12, '2026-03-05');
    work(tiling, 3, '2026-02-20');
    createCashOp(db, {...payment, op_date: '2026-03-05', object_id: site}, deps);
    createCashOp(db, {...payment, category: 'other', op_date: TODAY, object_id: site}, deps);
  }
  const told = () =>
    reportChecks(db, site, {from: '2026-03-01', to: TODAY}, TODAY)
      .map(text => text.replaceAll('\u00a0', ' '))
      .filter(text => text.startsWith('Записано'));
  expect(told()).toEqual([
    expect.stringMatching(
      /^Записано 2 раза: Выработка 18 000 ₽, 05\.03\.2026\. .*с двух устройств/,
    ),
    expect.stringMatching(/^Записано 2 раза: Оплата заказчика 20 000 ₽, 05\.03\.2026/),
  ]);
  // A pair is dismissed by its date, object and amount, so the amounts given here must equal the
  // booked ones.
  const accept = (amount: number) =>
    acceptRepeated(db, {date: '2026-03-05', object_id: site, amount}, deps);
  [18_000_00, 20_000_00].forEach(accept);
  expect(told()).toEqual([]);
});
