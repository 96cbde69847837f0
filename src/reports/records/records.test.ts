/*
 * Pins down which days a report covers and how it is stored: the period of a new one, the draft to
 * go on with and the days it takes over, and what may be saved or deleted before and after
 * sending. Each test opens fresh books whose clock starts on 5 April 2026, fills them with helpers
 * and reads back the head of a report or the raw rows. Where the hour matters, `deps.at` moves the
 * clock before the call. Days are compared as text, and money is in kopecks.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {extraLine, factLines} from '#/domain';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {expectRefused} from '../../../tests/books/books';
import {
  continueDraft,
  createReport,
  deleteDraft,
  getReportHead,
  nextReportPeriod,
  withoutBegunDay,
  openDraft,
  overlappingReport,
  replaceReportLines,
  reportForPeriod,
  saveDraft,
  saveSentEdits,
} from './records';

const TODAY = '2026-04-05';
/**
 * Given to `report`, this makes it a sent one; without it the report is a draft.
 */
const SENT = {sent_at: '2026-04-01T09:00:00.000Z'};
const MARCH = {from: '2026-03-01', to: '2026-03-31'};
const GONE = 'Отчёт не найден - возможно, удалён';

/**
 * Three at 350.50 come to 1 051.50. The delivery adds 1 000.00 to what is billed but nothing to
 * the fact, which gives the totals 1_051_50 and 2_051_50 below.
 */
const [socket] = factLines([{name: 'Розетка', unit: 'шт', qty: 3, price: 350_50}]);
const delivery = extraLine('Доставка', 'усл', 1, 1_000_00);

function open() {
  const books = openBilledBooks(`${TODAY}T09:00:00.000Z`);
  // Deleted rows are read too, in the order they were inserted, so that a test sees what became of
  // old lines.
  const lines = () =>
    books.db.all(sql`
      select report_id, name, zone, is_stock, deleted_at from report_lines order by rowid`);
  return {...books, site: books.object(), lines};
}

describe('the next report', () => {
  // The period begins with the first work, or on the day after the latest sent report, and ends
  // today. Work of 2 March lies within a report till 31 March, so the next one begins on 1 April.
  // Work of tomorrow moves nothing, and null means that no day is left.
  it.each([
    ['nothing', [], [], {from: TODAY, to: TODAY}],
    ['work', ['2026-03-07', '2026-03-02'], [], {from: '2026-03-02', to: TODAY}],
    ['work of tomorrow', ['2026-04-06'], [], {from: TODAY, to: TODAY}],
    ['a report till April', ['2026-03-02'], ['2026-03-31'], {from: '2026-04-01', to: TODAY}],
    ['a report till yesterday', [], ['2026-04-04', '2026-03-31'], {from: TODAY, to: TODAY}],
    ['a report till today', [], [TODAY], null],
  ])('after %s', (_, worked, reportedTill, period) => {
    const {db, site, work, report} = open();
    for (const day of worked) work(site, day, 100);
    for (const to of reportedTill) report(site, ['2026-03-01', to], SENT);
    // This draft reaches till today in each case and must not shift the period: sent reports alone
    // close their days.
    report(site, ['2026-03-01', TODAY]);
    expect(nextReportPeriod(db, site, TODAY)).toEqual(period);
  });

  // At 8:30 the day has only begun and the report ends on 4 April, unless work of the 5th is
  // entered already. At 19:30 today is taken in even without work.
  it.each([
    ['in the morning', '08:30', '2026-04-03', '2026-04-04'],
    ['in the evening', '19:30', '2026-04-03', TODAY],
    ['after the first work of the day', '08:30', TODAY, TODAY],
  ])('ends %s with a day that is over', (_, time, worked, to) => {
    const {db, deps, site, work} = open();
    work(site, worked, 100);
    const days = {from: '2026-04-01', to: TODAY};
    // A time without a zone is read as local, so 8:30 is morning wherever the test runs.
    // `toISOString` then sets the clock to the same moment.
    const now = new Date(`${TODAY}T${time}`);
    expect(withoutBegunDay(db, site, days, now)).toEqual({...days, to});
    deps.at(now.toISOString());
    // `createReport` has to end the period by the same rule, with the hour from `deps`.
    const id = createReport(db, site, () => [], deps);
    expect(getReportHead(db, id)!.period_to).toBe(to);
  });

  it('begins with what a crew has bought for its owner', () => {
    const {db, crewObject, object, material, buy, work} = open();
    // The purchase of 2 March is older than the work of 7 March, but it moves the start only for
    // the crew object with its default terms. On an ordinary object, or with the terms `member`,
    // the work decides.
    const begins = [object(), crewObject(), crewObject({material_terms: 'member'})].map(id => {
      work(id, '2026-03-07', 100);
      buy(material(), 1, 700_00, id, {doc_date: '2026-03-02'});
      return nextReportPeriod(db, id, TODAY)?.from;
    });
    expect(begins).toEqual(['2026-03-07', '2026-03-02', '2026-03-07']);
  });

  // Each case gives the reports, then the expected start of the draft and its first open day. Of
  // two drafts the one changed last is taken. A draft that holds days of a sent report isn't
  // offered.
  it.each<[string, [from: string, to: string, sent?: object][], string | null, string | null]>([
    ['none', [['2026-03-01', '2026-03-31', SENT]], null, null],
    ['one till March', [['2026-03-01', '2026-03-31']], '2026-03-01', '2026-04-01'],
    ['one till today', [['2026-03-01', TODAY]], '2026-03-01', null],
    [
      'one of days that went out since',
      [
        ['2026-03-01', '2026-03-31'],
        ['2026-03-10', '2026-03-20', SENT],
      ],
      null,
      null,
    ],
    [
      'two',
      [
        ['2026-04-01', '2026-04-03'],
        ['2026-04-02', '2026-04-04', {updated_at: '2026-04-06T09:00:00.000Z'}],
      ],
      '2026-04-02',
      '2026-04-05',
    ],
  ])('goes on with a draft, if there is one: %s', (_, given, from, openSince) => {
    const {db, deps, site, report} = open();
    for (const [since, to, more] of given) report(site, [since, to], more);
    const draft = openDraft(db, site, TODAY);
    expect([draft?.period.from ?? null, draft?.openSince ?? null]).toEqual([from, openSince]);
    if (!draft) return;
    continueDraft(db, draft.id, deps);
    // The same draft is found again with its old start, now ending today, so no day is open after
    // it.
    expect(openDraft(db, site, TODAY)).toEqual({
      id: draft.id,
      period: {from, to: TODAY},
      openSince: null,
    });
  });

  // Work of 2 March turns up after the draft of 10 to 20 March was made. The start moves back to
  // it, but stops behind another report: on 6 March after a bill till the 5th, on 9 March after a
  // draft till the 8th. Where another draft overlaps its own days, the start stays on the 10th.
  it.each<[string, [from: string, to: string, sent?: object][], string]>([
    ['in the first', [], '2026-03-02'],
    ['after a bill', [['2026-03-01', '2026-03-05', SENT]], '2026-03-06'],
    ['after another draft', [['2026-03-03', '2026-03-08']], '2026-03-09'],
    ['beside a draft of its days', [['2026-03-03', '2026-03-20']], '2026-03-10'],
  ])('that goes on takes earlier work along that was entered late: %s', (_, others, from) => {
    const {db, deps, site, work, report} = open();
    for (const [since, to, more] of others) report(site, [since, to], more);
    const id = report(site, ['2026-03-10', '2026-03-20']);
    work(site, '2026-03-02', 100);
    continueDraft(db, id, deps);
    expect(getReportHead(db, id)).toMatchObject({period_from: from, period_to: TODAY});
  });

  // The later draft of 25 to 31 March stands in the way only if its days hold work. Then this one
  // ends on the 24th and has no open day; otherwise it runs on till today, and its first open day
  // is 21 March.
  it.each([
    ['with work', ['2026-03-28'], '2026-03-24', null],
    ['without any', [], TODAY, '2026-03-21'],
  ])('that goes on beside a later draft %s ends on %s', (_, worked, to, openSince) => {
    const {db, deps, site, work, report} = open();
    // The later `updated_at` makes `openDraft` choose this draft and not the one of later days.
    const id = report(site, ['2026-03-10', '2026-03-20'], {updated_at: `${TODAY}T10:00:00.000Z`});
    report(site, ['2026-03-25', '2026-03-31']);
    for (const day of ['2026-03-10', ...worked]) work(site, day, 100);
    expect(openDraft(db, site, TODAY)).toMatchObject({id, openSince});
    continueDraft(db, id, deps);
    expect(getReportHead(db, id)?.period_to).toBe(to);
  });

  it('that goes on begins with the first record once its mistyped month is put right', () => {
    const {db, deps, site, work, report} = open();
    // The start of 2 February has no record behind it. It moves forward to the work of 2 March, so
    // going on can shorten a period at its beginning too.
    const id = report(site, ['2026-02-02', '2026-03-20']);
    work(site, '2026-03-02', 100);
    continueDraft(db, id, deps);
    expect(getReportHead(db, id)?.period_from).toBe('2026-03-02');
  });

  it('that goes on in the morning leaves out the day that has only begun', () => {
    const {db, deps, site, work, report} = open();
    const id = report(site, ['2026-03-10', '2026-03-20']);
    work(site, '2026-03-10', 100);
    // The clock is moved before `continueDraft`, which takes the hour from it. With no work of 5
    // April the draft then ends on the 4th.
    deps.at(new Date(`${TODAY}T08:30`).toISOString());
    continueDraft(db, id, deps);
    expect(getReportHead(db, id)?.period_to).toBe('2026-04-04');
  });

  it('that goes on can be saved though its only record is of a day to come', () => {
    const {db, deps, site, work, report} = open();
    const id = report(site, ['2026-03-10', '2026-03-20']);
    // A period that followed this record would reach into the future, which `saveDraft` refuses.
    // The days that come out must pass its checks.
    work(site, '2026-12-02', 100);
    continueDraft(db, id, deps);
    const {period_from: from, period_to: to} = getReportHead(db, id)!;
    expect(() => saveDraft(db, id, {period: {from, to}, lines: []}, deps)).not.toThrow();
  });

  it('is stored with its lines, or not at all', () => {
    const {db, deps, site, work, lines} = open();
    work(site, '2026-03-02', 100);
    const id = createReport(db, site, () => [socket!, delivery], deps);
    expect(getReportHead(db, id)).toMatchObject({
      period_from: '2026-03-02',
      period_to: TODAY,
      total_fact: 1_051_50,
      total_billed: 2_051_50,
      sent_at: null,
      split_zones: 1,
    });
    expect(lines()).toMatchObject([{name: 'Розетка'}, {name: 'Доставка'}]);

    // Fails while the lines are being made, in the middle of `createReport`.
    const fail = () => {
      throw new Error('unreadable');
    };
    expect(() => createReport(db, site, fail, deps)).toThrow('unreadable');
    // The first report is still the only one: the failed call has left no head without lines.
    expect(db.all(sql`select id from reports`)).toEqual([{id}]);
  });

  it('is refused while the last one covers today', () => {
    const {db, deps, site, report} = open();
    report(site, [TODAY, TODAY], SENT);
    expectRefused(
      db,
      () => createReport(db, site, () => [], deps),
      'Последний отчёт уже закрывает период по сегодня - новый можно с завтрашнего дня. Поправить отправленный - откройте его в списке.',
    );
  });
});

// Both ends belong to a report, so a period that ends on 1 March meets it, while one that begins
// on the 11th doesn't.
test.each([
  ['2026-03-10', '2026-03-15', true],
  ['2026-02-01', '2026-03-01', true],
  ['2026-03-02', '2026-03-03', true],
  ['2026-03-11', '2026-03-15', false],
])('%s to %s meets the report of 1 to 10 March: %s', (from, to, meets) => {
  const {db, site, object, report} = open();
  const sent = report(site, ['2026-03-01', '2026-03-10'], SENT);
  // A draft and a sent report of another object both cover 11 to 15 March, and neither may count.
  report(site, ['2026-03-11', '2026-03-20']);
  report(object(), ['2026-03-11', '2026-03-20'], SENT);
  const expected = meets ? {id: sent, from: '2026-03-01', to: '2026-03-10'} : null;
  expect(overlappingReport(db, site, {from, to})).toEqual(expected);
  // With its own id as the last argument a report is left out, so it doesn't meet itself.
  expect(overlappingReport(db, site, {from, to}, sent)).toBeNull();
});

test('the report of exact days is a sent one, else the last changed, else a new one', () => {
  const {db, deps, site, report} = open();
  const days: [string, string] = [MARCH.from, MARCH.to];
  // Sent, but a day short of the month: the days have to match exactly.
  report(site, [MARCH.from, '2026-03-30'], SENT);
  const fresh = reportForPeriod(db, site, MARCH, deps);
  expect(getReportHead(db, fresh)).toMatchObject({sent_at: null, split_zones: null});
  // Changed a day later than the fresh draft, so it is preferred to it.
  const changed = report(site, days, {updated_at: '2026-04-06T09:00:00.000Z'});
  expect(reportForPeriod(db, site, MARCH, deps)).toBe(changed);
  // Its `updated_at` is older than that of the draft before, which shows that being sent outweighs
  // a later change.
  const sent = report(site, days, {...SENT, updated_at: '2026-04-01T09:00:00.000Z'});
  expect(reportForPeriod(db, site, MARCH, deps)).toBe(sent);
});

describe('a draft', () => {
  it('is saved with other days and lines in place of its old ones', () => {
    const {db, deps, site, report, lines} = open();
    const id = report(site, ['2026-03-05', '2026-03-06'], {}, [{name: 'Старое', qty: 1, price: 1}]);
    const kitchen = {...socket!, zone: 'Кухня'};
    const drill = {...delivery, kind: 'material' as const, stock: true};
    saveDraft(db, id, {period: MARCH, lines: [kitchen, drill]}, deps);
    // The old line stays in the table with a deletion stamp from the clock, and the new ones
    // follow it. The flag `stock` of a line is stored as 1 in `is_stock`.
    expect(lines()).toEqual([
      {report_id: id, name: 'Старое', zone: null, is_stock: 0, deleted_at: deps.now()},
      {report_id: id, name: 'Розетка', zone: 'Кухня', is_stock: 0, deleted_at: null},
      {report_id: id, name: 'Доставка', zone: null, is_stock: 1, deleted_at: null},
    ]);
    const days = {period_from: MARCH.from, period_to: MARCH.to};
    expect(getReportHead(db, id)).toMatchObject({...days, total_billed: 2_051_50});
  });

  // A start after the end is refused, and so are days that don't exist: 2026 has no 29 February,
  // and an empty start is no day. The last case ends one day after today.
  it.each([
    ['2026-03-31', '2026-03-01', 'Проверьте даты периода'],
    ['2026-02-29', '2026-03-01', 'Проверьте даты периода'],
    ['', '2026-03-01', 'Проверьте даты периода'],
    ['2026-03-01', '2026-04-06', 'Отчёт за будущее нельзя: период - не позже сегодняшнего дня.'],
  ])('is not saved for %s to %s', (from, to, message) => {
    const {db, deps, site, report} = open();
    const id = report(site, [TODAY, TODAY]);
    expectRefused(db, () => saveDraft(db, id, {period: {from, to}, lines: []}, deps), message);
  });

  it('goes without the payments made for it, also those in the trash', () => {
    const {db, deps, site, report, payment} = open();
    const id = report(site, [TODAY, TODAY], {}, [{qty: 1, price: 1}]);
    payment(site, 500, id);
    payment(site, 700, id);
    // Puts the payment of 700 in the trash, so that one of each kind hangs on the draft.
    db.run(sql`update cash_ops set deleted_at = created_at where amount = 700`);
    deleteDraft(db, id, deps);
    // Both payments keep their amounts and lose only the link. If the one in the trash kept it, it
    // would point at a report that is gone.
    expect(db.all(sql`select amount, report_id from cash_ops`)).toEqual([
      {amount: 500, report_id: null},
      {amount: 700, report_id: null},
    ]);
    expect(getReportHead(db, id)).toBeNull();
    expect(db.all(sql`select id from report_lines where deleted_at is null`)).toEqual([]);
    // A deleted draft counts as missing, so a second deletion and a late save get the same answer.
    expectRefused(db, () => deleteDraft(db, id, deps), GONE);
    expectRefused(db, () => saveDraft(db, id, {period: MARCH, lines: []}, deps), GONE);
  });
});

test('a sent report is saved by its own button only, and its debt follows', () => {
  const {db, deps, site, report} = open();
  const draft = report(site, [TODAY, TODAY]);
  // Accepted as well as sent, to show further down that an edit leaves the acceptance in place.
  const sent = report(site, ['2026-03-01', '2026-03-31'], {...SENT, accepted_at: SENT.sent_at});
  expectRefused(
    db,
    () => saveDraft(db, sent, {period: MARCH, lines: []}, deps),
    'Отчёт уже отправлен - правки сохраняются кнопкой «Сохранить изменения»',
  );
  expectRefused(
    db,
    () => deleteDraft(db, sent, deps),
    'Отчёт отправлен - сначала отмените отправку',
  );
  expectRefused(db, () => saveSentEdits(db, draft, [], deps), 'Это черновик - он сохраняется сам');
  saveSentEdits(db, sent, [socket!], deps);
  expect(getReportHead(db, sent)).toMatchObject({
    ...SENT,
    accepted_at: SENT.sent_at,
    edited_at: deps.now(),
    total_billed: 1_051_50,
  });
  // The first stamp is kept aside and the clock moved on by an hour, so that a new stamp would be
  // seen.
  const {edited_at} = getReportHead(db, sent)!;
  deps.at(`${TODAY}T10:00:00.000Z`);
  // The customer's version bills these three already.
  saveSentEdits(db, sent, [{...socket!, qty_fact: 2}], deps);
  // Two pieces make a fact of 701.00, but the billed quantity is still three. What the customer
  // owes hasn't changed, so `edited_at` keeps its first value.
  expect(getReportHead(db, sent)).toMatchObject({edited_at, total_fact: 701_00});
  // The last argument sets the billed total in place of the sum of the lines, here 900.00 and not
  // 1 051.50.
  replaceReportLines(db, sent, [socket!], deps, 900_00);
  expect(getReportHead(db, sent)).toMatchObject({total_fact: 1_051_50, total_billed: 900_00});
});
