import {expect, onTestFinished, test} from 'vitest';
import {followsRate} from '#/crews/money/desk-texts';
import {readReportCard} from '#/crews/money/report-card';
import type {Period} from '#/domain';
import {formatDate, localDay} from '#/domain';
import {listObjectReports, setCrewReportSum} from '#/reports/list/object-reports';
import {IN_REPORT} from '#/ledger/crews/guards';
import {brigadePotential} from '#/ledger/crews/potential';
import {getHomeMoney} from '#/ledger/money/home-money';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {startLines} from '#/reports/lines/draft-lines';
import {createReport, reportForPeriod} from '#/reports/records/records';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {billingMember, march} from '../../../../tests/team/billing-member';
import {openMemberBooks} from '../../../../tests/team/member-books';
import {NO_ROOM} from '#/team/member/membership';
import {composeBrigadeReport} from './compose';
import {keepReportDraft, queueBrigadeReport, retryBrigadeReport} from './queue';
import {acceptedLines} from './report-lines';

test('a report takes what the period brings the member, and holds it until it is withdrawn', async () => {
  const {db, deps, site, standIn, material_id, work, edit, buy, pass, draft} =
    await billingMember();
  // This record gets rejected below, so it shows up as `rejected: 1` and in no sum.
  work(1);
  await pass();
  standIn.crews.reject(standIn.crews.waiting()[0]!.id, 'Не сделано');
  const chasing = work(10);
  // Lies before the period and must be left out, or the total would grow by 5400_00.
  work(100, {work_date: '2026-02-28'});
  buy(11_00);
  createManualWriteoff(db, {object_id: site, material_id, qty: 1}, deps);
  const report = draft();
  // Three records wait: the work, the purchase and the write-off.
  expect(report.queue).toThrow('не отправлено 3. Нужна связь.');

  await pass();
  const composed = report.queue();
  // Ten units of work make 540_00 and three of material 33_00. The write-off is among the three
  // requests but adds no money.
  expect(composed).toMatchObject({works: 540_00, materials: 33_00, total: 573_00, rejected: 1});
  expect(composed.requestIds).toHaveLength(3);
  expect(report.head()).toMatchObject({format: 'brigade', total_billed: 573_00});
  expect(report.queue).toThrow('Отчёт уже отправлен заказчику');
  // The days overlap with the report just queued, which already holds their records.
  expect(draft(march(9, 10)).queue).toThrow('За период нет записей');
  expect(() => edit(chasing, 11)).toThrow(IN_REPORT);

  // No pass has run since queueing, so the report is withdrawn at once, and its records can be
  // edited again.
  expect(report.withdraw()).toBe('withdrawn');
  expect(report.head()).toMatchObject({sent_at: null, format: null});
  edit(chasing, 11);
});

test('a draft lists with the days and the sum that its screen shows', async () => {
  const {db, deps, site, material_id, work, buy} = await billingMember();
  // Worth 33_00; with 540_00 and 54_00 of work the list starts at 627_00. The write-off adds
  // nothing.
  buy(11_00);
  work(10, {writeoffs: [{material_id, qty: 2}]});
  work(1, {work_date: '2026-03-02'});
  const start = (period: Period) => startLines(db, site, period);
  const id = createReport(db, site, start, deps);
  const keep = (period: Period) => () => keepReportDraft(db, id, period, deps);
  const listed = () => listObjectReports(db, site).map(({period, billed}) => [period, billed]);

  setCrewReportSum((...of) => composeBrigadeReport(...of).total);
  // The sum function is set for the whole module, so it has to be cleared for the tests that
  // follow.
  onTestFinished(() => setCrewReportSum(null));
  expect(listed()).toEqual([[march(2, 10), 627_00]]);
  // Leaving out 2 March takes off its 54_00.
  keep(march(3, 10))();
  expect(listed()).toEqual([[march(3, 10), 573_00]]);
  work(1);
  // The new work shows without saving the draft again, since the sum is composed when the list is
  // read.
  expect(listed()).toEqual([[march(3, 10), 627_00]]);
  // Keeping the same days must write nothing, even though the records have changed since.
  expect(await tablesWrittenBy(db, keep(march(3, 10)))).toEqual([]);
});

test('what was accepted is billed as it was, and a change that came too late stops no report', async () => {
  const {db, site, standIn, work, edit, buy, pass, draft, finance} = await billingMember();
  const chasing = work(10);
  buy(11_00);
  await pass();
  for (const {id} of standIn.crews.waiting()) standIn.crews.accept(id);
  // Billed as it stands now, the work would make 648_00 instead of 540_00.
  edit(chasing, 12);
  await pass();

  const report = draft();
  const card = readReportCard(db, site, report.id, march(1, 10))!;
  expect(card).toMatchObject({canSend: true, totals: {works: 540_00, total: 573_00}});
  expect(card.totals!.notes.at(-1)!.text).toContain('Изменено после приёмки: 1.');
  // The late change has not reached the owner, yet nothing counts as unsynced: the accepted
  // request stands in for it.
  expect(report.queue()).toMatchObject({total: 573_00, unsynced: 0});
  expect(report.head().total_billed).toBe(573_00);
  await pass();
  expect((await report.accept()).total).toBe(573_00);
  await pass();
  expect(finance()).toMatchObject({debt: 573_00, unbilled: 0});
});

// The first refusal concerns the record itself, so the message names its day and asks the member
// to correct it. The second passes by itself, so its text is shown as it is.
test.each([
  [422, {detail: 'Нет такой работы.'}, 'Отчёт держит запись за 10.03.2026: Нет такой работы. И'],
  [409, {detail: {code: 'too_many_waiting', message: 'Полно'}}, NO_ROOM],
])(
  'a record that the server refuses with %i tells why the report has to wait',
  async (...refusal) => {
    const {db, site, standIn, work, pass, draft} = await billingMember();
    const [status, body, reason] = refusal;
    work(10);
    // The fault has to be in place before the pass that sends the record.
    standIn.faults.answer(/POST .*\/requests$/, status, body);
    await pass();
    const {id, queue} = draft();
    expect(queue).toThrow(reason);
    const {notes} = readReportCard(db, site, id, march(1, 10))!.totals!;
    // The card gives the same reason as the failed sending.
    expect(notes.at(-1)!.text).toContain(reason);
  },
);

test('a report goes out only with the sum that the member has agreed to', async () => {
  const {db, deps, work, pass, draft} = await billingMember();
  work(10);
  await pass();
  const {id} = draft();
  const queue = (seen: number) => queueBrigadeReport(db, id, brigadeReportWriter, deps, seen);
  // The member saw 500_00 while the records make 540_00, so he is asked to look again.
  expect(() => queue(500_00)).toThrow('Записи изменились: теперь в отчёте 540');
  expect(queue(540_00).total).toBe(540_00);
});

test('a report has room for 500 records', () => {
  const {db, deps, site, work, sent} = openMemberBooks();
  // Exactly 500 records fall on 9 March, and one more on the 10th takes the longer period over the
  // limit.
  for (let n = 0; n < 500; n++) work(1, {work_date: '2026-03-09'});
  work(1);
  sent(1, 'pending');
  const queue = (to: number) =>
    queueBrigadeReport(
      db,
      reportForPeriod(db, site, march(1, to), deps),
      brigadeReportWriter,
      deps,
    );
  expect(() => queue(10)).toThrow('В одном отчёте до 500 записей - разделите период');
  expect(queue(9).total).toBe(500 * 54_00);
});

test('what an accepted report lacks is billed with the next one, and counted once', async () => {
  const {db, deps, site, standIn, work, edit, pass, draft, queued, finance} = await billingMember();
  const faulty = work(1, {work_date: '2026-03-03'});
  work(10, {work_date: '2026-03-04'});
  const first = await queued(march(3, 5));
  await pass();
  // The rejected record leaves the first report with the ten units of 4 March only.
  standIn.crews.reject(standIn.crews.waiting()[0]!.id, 'Там два метра');
  await first.accept();
  await pass();

  deps.at('2026-03-11T09:00:00.000Z');
  // The corrected record is dated within the accepted report, so its two units have to wait for
  // the next one.
  edit(faulty, 2, {work_date: '2026-03-03'});
  const corrected = {revenue: 12 * 54_00, reported: 10 * 54_00, notReported: 2 * 54_00};
  expect(getHomeMoney(db, march(1, 31))).toMatchObject({...corrected, margin: corrected.revenue});
  expect(finance()).toMatchObject({billed: corrected.revenue, unbilled: 2 * 54_00});
  // This also falls on a day already reported and goes with the next report. The record of 2 March
  // below lies before any report and is only mentioned on the card.
  work(100, {work_date: '2026-03-05'});
  work(1000, {work_date: '2026-03-02'});
  // A report for earlier days takes nothing from the accepted period, because that period starts
  // later.
  expect(composeBrigadeReport(db, site, march(1, 1)).entries).toEqual([]);
  const next = readReportCard(db, site, draft(march(6, 10)).id, march(6, 10))!;
  // Formatted sums may hold other kinds of space, so all are made plain before comparing. The sum
  // is 1000 * 54 ₽.
  expect(next.totals!.notes.at(-1)!.text.replaceAll(/\s/g, ' ')).toBe(
    'Раньше, с 02.03.2026, есть записи без отчёта: 54 000 ₽. Сделайте отчёт и за те дни, а если дата ошибочна, исправьте её.',
  );
  const second = await queued(march(6, 10));
  await pass();
  // Two corrected units and the hundred that came late; the 1000 units of 2 March stay out.
  expect(second.row().total).toBe(102 * 54_00);
  await second.accept();
  await pass();

  // The first report billed 10 units and the second 102.
  const [billed, left] = [112 * 54_00, 1000 * 54_00];
  expect(finance()).toMatchObject({debt: billed, unbilled: left, billed: billed + left});
  expect(brigadePotential(db, site)).toBe(left);
  expect(getHomeMoney(db, march(1, 31))).toMatchObject({reported: billed, revenue: billed + left});
  // Although billed with the report for 6 to 10 March, the work counts as revenue on its own days.
  expect(getHomeMoney(db, march(6, 31)).revenue).toBe(0);
});

test('only days that no report has are offered for one', async () => {
  const {db, site, work, pass, draft, queued} = await billingMember();
  work(1, {work_date: '2026-03-04'});
  await queued(march(3, 5));
  await pass();
  // This day belongs to the report already under way, so the card must not offer it as unreported.
  work(10, {work_date: '2026-03-05'});
  const said = () => {
    const card = readReportCard(db, site, draft(march(8, 10)).id, march(8, 10))!;
    return card.totals!.notes.map(({text}) => text).join();
  };
  expect(said()).not.toContain('Раньше');
  // No report covers 7 March, so these 100 units are offered.
  work(100, {work_date: '2026-03-07'});
  expect(said()).toMatch(/Раньше, с 07.03.2026, есть записи без отчёта: 5\s400\s₽/);
});

test('the card follows the report from the draft to its acceptance', async () => {
  const {db, site, standIn, work, pass, draft} = await billingMember();
  work(10);
  const report = draft();
  const card = (period = march(1, 10)) => readReportCard(db, site, report.id, period)!;
  const said = () => [...card().notes, ...card().totals!.notes].map(({text}) => text).join('\n');
  expect(said()).toContain('Ещё не дошли до заказчика: 1.');
  expect(card()).toMatchObject({canSend: false, period: march(1, 10)});
  await pass();
  expect(card()).toMatchObject({canSend: true, totals: {total: 540_00}});
  // The only record is of 10 March, so these days have nothing to send.
  expect(card(march(1, 9))).toMatchObject({canSend: false, period: march(1, 9)});
  // A period that ends before it starts has no totals at all.
  expect(card(march(10, 1))).toMatchObject({canSend: false, totals: null});

  report.queue();
  await pass();
  await report.sendBack('Не весь месяц');
  await pass();
  // A report that was sent back can be sent again, and the owner's reason stays in view.
  expect(card()).toMatchObject({canSend: true, notes: [{text: 'Заказчик вернул: Не весь месяц'}]});

  report.queue();
  standIn.faults.answer(/POST .*\/reports$/, 409, {detail: 'Запись занята'});
  await pass();
  // A refused report keeps waiting and shows the server's reason; it can be retried or withdrawn.
  expect(said()).toContain('Статус: ждёт связи\nНе отправлено: Запись занята');
  expect(card()).toMatchObject({isDraft: false, canWithdraw: true, canRetry: true});
  retryBrigadeReport(db, report.id);
  await pass();
  const {accepted_at} = await report.accept();
  await pass();
  // After the acceptance the status is all that the card says: no earlier error or note remains.
  expect(said()).toBe(`Статус: принят заказчиком ${formatDate(localDay(accepted_at!))}`);
  expect(card()).toMatchObject({canWithdraw: false, totals: {label: 'Заказчик должен'}});
  expect(report.withdraw).toThrow('Заказчик уже принял отчёт');
});

test.each([false, true])(
  'a report speaks of a rate that may change while its work waits; accepted: %j',
  async isAccepted => {
    const {db, site, owner, space, standIn, work, pass, draft} = await billingMember();
    work(10);
    const report = draft();
    const speaksOfRate = () =>
      readReportCard(db, site, report.id, march(1, 10))!.totals!.notes.some(({text}) =>
        text.includes('ставка может поменяться'),
      );
    expect(speaksOfRate()).toBe(true);
    await pass();
    if (isAccepted) for (const {id} of standIn.crews.waiting()) standIn.crews.accept(id);
    await pass();
    // Work that waits still follows the rate, while accepted work has its price fixed.
    expect(speaksOfRate()).toBe(!isAccepted);
    report.queue();
    await pass();
    const [received] = await owner.team.memberReports(space);
    // The owner's side must judge the received report as the member's card does.
    expect([speaksOfRate(), followsRate(received!)]).toEqual([!isAccepted, !isAccepted]);
  },
);

/**
 * One group in the shape that the owner's stored groups have, with a single line.
 */
const group = (kind: string, line: object, counted = true) => ({kind, counted, lines: [line]});

// A blank name, a missing unit and a missing price get defaults, texts are trimmed, and '2.5'
// becomes a number. A group that isn't counted gives no lines. In the last case one group without
// `lines` voids the good group beside it, too.
test.each([
  [[group('work', {name: ' ', qty: '2.5'})], [['work', 'Работа', 'шт', 2.5, 0]]],
  [[group('purchase', {unit: ' м', qty: 3, price: 7})], [['material', 'Материал', 'м', 3, 7]]],
  [[group('work', {qty: 1}, false)], []],
  [[group('work', {qty: 1}), {kind: 'work'}], []],
])('the owner’s groups %j give the lines %j', (groups, lines) => {
  expect(
    acceptedLines(JSON.stringify(groups)).map(line => [
      ...[line.kind, line.name, line.unit],
      ...[line.qty_billed, line.price_billed],
    ]),
  ).toEqual(lines);
});
