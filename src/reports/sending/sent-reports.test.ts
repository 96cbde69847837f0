/*
 * Checks how sending, accepting and withdrawing move a report between draft, sent and accepted,
 * and which moves are refused. A test opens books, puts reports straight into the state it needs,
 * runs the operation and reads the report's head back from the database. The clock belongs to the
 * books: it stands at `NOW` until a test moves it with `deps.at`, and sending and acceptance times
 * are read from it. Where a link is involved, the queue of revocations is looked at too, since an
 * old link must be closed along with the change to the report.
 */
import {describe, expect, it, test} from 'vitest';
import {extraLine} from '#/domain';
import {openBills} from '#/ledger/bills/billing';
import {createCashOp} from '#/ledger/money/cash';
import type {Report} from '#/reports/records/records';
import {getReportHead, isCopy, saveReport, saveSentEdits} from '#/reports/records/records';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {expectRefused} from '../../../tests/books/books';
import {pendingLinkRevocations} from './link-revocations';
import type {ReportFormat} from './sent-reports';
import {
  acceptReport,
  acceptVerbally,
  MANUAL_ACCEPT,
  saveSentReport,
  sendAndAccept,
  sendReport,
  unacceptReport,
  VERBAL_ACCEPT,
  withdrawReport,
} from './sent-reports';

/**
 * Today for the books is 5 April, the last day of `APRIL`: that period can just be sent, while one
 * ending on 6 April lies in the future.
 */
const NOW = '2026-04-05T09:00:00.000Z';
const EARLIER = '2026-04-01T09:00:00.000Z';
/**
 * The two periods adjoin without sharing a day, so one object can have a sent report for each.
 */
const MARCH = {from: '2026-03-01', to: '2026-03-31'};
const APRIL = {from: '2026-04-01', to: '2026-04-05'};
const SENT = {sent_at: EARLIER, format: 'pdf'};
/**
 * The status matters more than the id: a new version or a withdrawal queues a revocation only for
 * an active link.
 */
const LINK = {link_id: 7, link_url: 'https://…/7', link_status: 'active', comments_json: '[]'};
const ACCEPTED = {accepted_at: EARLIER, accepted_by: 'Анна'};

/**
 * Amounts are in kopecks: 1_000_00 is 1000 roubles.
 */
const lines = [extraLine('Доставка', 'усл', 1, 1_000_00)];
const pdf = {period: MARCH, lines, format: 'pdf' as ReportFormat};

function open() {
  const books = openBilledBooks(NOW);
  const site = books.object();
  // Without arguments this is a March draft of the ordinary object. The values go straight into
  // the report, so a state can be set up that the sending rules themselves would refuse.
  const report = (values: Partial<Report> = {}, {from, to} = MARCH, object = site) =>
    books.report(object, [from, to], values);
  return {...books, site, report};
}

describe('sending', () => {
  it('makes the bill a debt, and a new version keeps the days of the first', () => {
    const {db, deps, report} = open();
    // The draft is for April but goes out for March: until a report is sent, the days given with
    // the version count, not its own.
    const id = report({}, APRIL);
    sendReport(db, id, pdf, deps);
    const sent = {period_from: MARCH.from, period_to: MARCH.to, sent_at: NOW, format: 'pdf'};
    expect(getReportHead(db, id)).toMatchObject({...sent, total_billed: 1_000_00});

    // Now it has been sent, so the April days passed here are ignored and March stays. The sending
    // time and the total do change: with no lines the bill falls to 0.
    deps.at('2026-04-06T09:00:00.000Z');
    sendReport(db, id, {...pdf, period: APRIL, lines: []}, deps);
    expect(getReportHead(db, id)).toMatchObject({...sent, sent_at: deps.now(), total_billed: 0});
  });

  it.each(['sent', 'saved and sent'])(
    'of a bill that was paid begins the delay anew once more is %s',
    how => {
      const {db, deps, site, report} = open();
      const id = report();
      sendReport(db, id, pdf, deps);
      // This pays the first bill in full, so nothing is owed until the larger version goes out.
      const payment = {kind: 'in', category: 'customer_payment', amount: 1_000_00} as const;
      createCashOp(db, {...payment, object_id: site, op_date: '2026-04-06'}, deps);
      deps.at('2026-06-10T09:00:00.000Z');
      const more = [extraLine('Доставка', 'усл', 1, 6_000_00)];
      // In this case the stored lines already bill 6000 before the second sending, which must
      // still start the delay.
      if (how !== 'sent') saveSentEdits(db, id, more, deps);
      sendReport(db, id, {...pdf, lines: more}, deps);
      // 6000 billed less 1000 paid leaves 5000, owed since the second sending in June and not
      // since April.
      expect(openBills(db, [site]).get(site)).toMatchObject([{since: deps.now(), rest: 5_000_00}]);
    },
  );

  // Rows differ from a plain repeat in one respect. The two link rows keep the format "pdf" and
  // differ only in the link's status, so that is what decides between them.
  it.each<[string, boolean, Partial<Report>?, number?]>([
    ['the bill that went out', true],
    ['another price', false, {}, 900_00],
    ['what was changed after it went out', false, {edited_at: NOW}],
    ['what was agreed on by word', false, {format: 'verbal'}],
    ['what the customer has as a link', true, {...LINK, link_status: 'active'}],
    ['what he had under a link that is closed', false, {...LINK, link_status: 'revoked'}],
    ['a draft', false, {sent_at: null}],
  ])('is no new version where it is %s: %s', (_, expected, values = {}, price = 1_000_00) => {
    const {db, deps, report} = open();
    const id = report();
    sendReport(db, id, pdf, deps);
    // Written after the sending, because sending would itself reset `edited_at`, the format and
    // the link.
    saveReport(db, id, values, deps);
    expect(isCopy(db, id, [extraLine('Доставка', 'усл', 1, price)])).toBe(expected);
  });

  // Format and kind of object must match both ways: "brigade" goes only with a crew object, and a
  // crew object takes nothing else.
  it.each([
    ['an ordinary object', 'brigade', 'Это не объект бригады'],
    [
      'a crew object',
      'pdf',
      'На объекте бригады отчёт отправляется заказчику: «Отправить заказчику»',
    ],
  ])('on %s does not go as %s', (kind, format, message) => {
    const {db, deps, site, crewObject, report} = open();
    const id = report({}, MARCH, kind === 'a crew object' ? crewObject() : site);
    const version = {...pdf, format: format as ReportFormat};
    expectRefused(db, () => sendReport(db, id, version, deps), message);
  });

  // In turn: a period that ends tomorrow, one that ends before it begins, and one that shares just
  // 31 March with the report already sent.
  it.each([
    [{from: '2026-04-05', to: '2026-04-06'}, /^Отчёт за будущее нельзя/],
    [{from: '2026-04-05', to: '2026-04-04'}, /^Проверьте даты периода$/],
    [
      {from: '2026-03-31', to: '2026-04-05'},
      /^Период пересекается с отчётом за 01\.03\.2026 - 31\.03\.2026\. Отчёты идут подряд: выберите период после него\.$/,
    ],
  ])('for %o is refused', (period, message) => {
    const {db, deps, report} = open();
    report(SENT);
    const id = report({...LINK}, APRIL);
    expect(() => sendReport(db, id, {...pdf, period}, deps)).toThrow(message);
    // A refused sending must leave the draft and its link alone. Were the link retired all the
    // same, the customer would lose it and get nothing in its place.
    expect(getReportHead(db, id)).toMatchObject({sent_at: null, ...LINK});
    expect(pendingLinkRevocations(db)).toBe(0);
  });

  it('still tests the days of a new version against the other reports', () => {
    const {db, deps, report} = open();
    const id = report(SENT);
    // This overlaps the first report on 31 March. The days tested are the report's own, as it has
    // been sent before, so a sent report isn't exempt from the test.
    report(SENT, {from: '2026-03-31', to: '2026-04-01'});
    expect(() => sendReport(db, id, {...pdf, period: APRIL}, deps)).toThrow(
      '31.03.2026 - 01.04.2026',
    );
  });

  // Acceptance survives only when asked for, and leaving the flag out means no. The link fields
  // are cleared for any format but "link"; the old active link is queued for revocation in all
  // three cases.
  it.each([
    ['pdf', true, ACCEPTED, {link_id: null, link_url: null, link_status: null}],
    ['pdf', undefined, {accepted_at: null, accepted_by: null}, {comments_json: null}],
    ['link', false, {accepted_at: null, accepted_by: null}, LINK],
  ])('as %s, acceptance kept: %s', (format, keepAccepted, acceptance, link) => {
    const {db, deps, report} = open();
    const id = report({...SENT, ...LINK, ...ACCEPTED, edited_at: EARLIER});
    sendReport(db, id, {...pdf, format: format as ReportFormat, keepAccepted}, deps);
    expect(getReportHead(db, id)).toMatchObject({...acceptance, ...link, edited_at: null, format});
    expect(pendingLinkRevocations(db, id)).toBe(1);
  });
});

describe('acceptance', () => {
  // Today or no date gives the present moment, an earlier day its local noon, which is 09:00 UTC
  // here. The last day of the period is still allowed, the day before it isn't. 31 April doesn't
  // exist and is refused as a malformed date before it is compared with today.
  it.each([
    [undefined, NOW],
    ['2026-04-05', NOW],
    ['2026-04-04', '2026-04-04T09:00:00.000Z'],
    ['2026-03-31', '2026-03-31T09:00:00.000Z'],
    ['2026-03-30', 'Дата приёмки - не раньше конца периода (31.03.2026)'],
    ['2026-04-06', 'Дата приёмки - не позже сегодня'],
    ['2026-04-31', 'Проверьте дату приёмки: ДД.ММ.ГГГГ'],
  ])('on %s: %s', (date, result) => {
    const {db, deps, report} = open();
    const id = report(SENT);
    const accept = () => acceptReport(db, id, deps, MANUAL_ACCEPT, date);
    // A result ending in "Z" is the expected moment; the others are the texts of refusals.
    if (!result.endsWith('Z')) return expectRefused(db, accept, result);
    accept();
    const accepted = {accepted_at: result, accepted_by: MANUAL_ACCEPT};
    expect(getReportHead(db, id)).toMatchObject(accepted);
  });

  it('stays as it was recorded first', () => {
    const {db, deps, report} = open();
    // A name already on the report wins over the signature passed in, here the default one.
    const named = report({...SENT, accepted_by: 'Анна'});
    acceptReport(db, named, deps);
    expect(getReportHead(db, named)).toMatchObject({accepted_at: NOW, accepted_by: 'Анна'});
    deps.at('2026-04-06T09:00:00.000Z');
    // An accepted report returns before the date is read, so even this unusable date raises
    // nothing.
    acceptReport(db, named, deps, VERBAL_ACCEPT, 'no date');
    expect(getReportHead(db, named)).toMatchObject({accepted_at: NOW, accepted_by: 'Анна'});
  });

  it('is for sent reports, and those to an owner are his to accept', () => {
    const {db, deps, report} = open();
    const draft = report();
    const toOwner = report({...SENT, format: 'brigade'}, APRIL);
    const notSent = 'Принять можно только отправленный отчёт';
    expectRefused(db, () => acceptReport(db, draft, deps), notSent);
    // An unknown id is answered like a draft.
    expectRefused(db, () => acceptReport(db, 'gone', deps), notSent);
    expectRefused(db, () => acceptReport(db, toOwner, deps), 'Отчёт принимает заказчик');
  });

  it('in words happens with the sending or not at all', () => {
    const {db, deps, site, report} = open();
    const id = report();
    const verbal = {...pdf, format: 'verbal' as const};
    // The date is tested only after the sending has been written, so the refusal has to undo that
    // as well: both run in one transaction.
    expectRefused(
      db,
      () => sendAndAccept(db, id, verbal, deps, VERBAL_ACCEPT, '2026-03-30'),
      'Дата приёмки - не раньше конца периода (31.03.2026)',
    );
    // The draft for the same object and days is used again, hence the same id.
    expect(acceptVerbally(db, {objectId: site, period: MARCH, lines}, deps)).toBe(id);
    const accepted = {format: 'verbal', accepted_at: NOW, accepted_by: VERBAL_ACCEPT};
    expect(getReportHead(db, id)).toMatchObject({...accepted, total_billed: 1_000_00});
  });

  // A link blocks taking back only if the signature isn't one the user records himself. In the
  // first row the link is there but the acceptance was by word, so it can go.
  it.each([
    [{...ACCEPTED, accepted_by: VERBAL_ACCEPT, ...LINK}, null],
    [ACCEPTED, null],
    [{...ACCEPTED, ...LINK}, 'Заказчик принял по ссылке - снять можно, только отменив отправку'],
    [{...ACCEPTED, format: 'brigade'}, 'Приёмку отчёта бригады снимает только заказчик'],
  ])('%o is taken back: %s', (values, refusal) => {
    const {db, deps, report} = open();
    const id = report({...SENT, ...values});
    const takeBack = () => unacceptReport(db, id, deps);
    if (refusal) return expectRefused(db, takeBack, refusal);
    takeBack();
    expect(getReportHead(db, id)).toMatchObject({accepted_at: null, accepted_by: null, ...SENT});
  });
});

describe('withdrawal', () => {
  it('makes a draft again that can be sent for other days', () => {
    const {db, deps, site, report} = open();
    const id = saveSentReport(db, {...pdf, objectId: site}, deps);
    expect(withdrawReport(db, id, deps)).toBeNull();
    // Withdrawal leaves the lines, the days and the total in place, and clears only what made the
    // report sent.
    expect(getReportHead(db, id)).toMatchObject({
      sent_at: null,
      format: null,
      period_to: MARCH.to,
      total_billed: 1_000_00,
    });
    // As a draft it takes new days again, unlike a new version of a sent report.
    sendReport(db, id, {...pdf, period: APRIL}, deps);
    expect(getReportHead(db, id)).toMatchObject({period_from: APRIL.from});

    const linked = report({...SENT, ...LINK});
    expect(withdrawReport(db, linked, deps)).toBe(7);
    expect(pendingLinkRevocations(db, linked)).toBe(1);
    // An expired link can't be opened any more, so there is none to return.
    const expired = report({...SENT, ...LINK, link_status: 'expired'});
    expect(withdrawReport(db, expired, deps)).toBeNull();

    // Accepted, but with nothing billed: such a report may be withdrawn without taking the
    // acceptance back first.
    const emptied = report({...SENT, ...LINK, ...ACCEPTED, total_billed: 0}, APRIL);
    expect(withdrawReport(db, emptied, deps)).toBe(7);
    expect(getReportHead(db, emptied)).toMatchObject({sent_at: null, accepted_at: null});
  });

  // A total of one kopeck is enough for an acceptance to block the withdrawal, in contrast to the
  // zero total above.
  test.each([
    [{}, 'Отчёт ещё не отправлен'],
    [{...SENT, ...ACCEPTED, total_billed: 1}, 'Отчёт принят - сначала снимите приёмку.'],
    [{...SENT, format: 'brigade'}, 'Отчёт у заказчика - отзовите его кнопкой «Отозвать отчёт»'],
    [{deleted_at: EARLIER}, 'Отчёт не найден - возможно, удалён'],
  ])('of %o is refused', (values, message) => {
    const {db, deps, report} = open();
    const id = report(values);
    expectRefused(db, () => withdrawReport(db, id, deps), message);
  });
});
