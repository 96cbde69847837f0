/*
 * Checks when a change to a record calls for a warning about a report that has gone out, and what
 * advice it carries. Each test fills its own books with reports that differ in sent_at,
 * accepted_at and lines, then compares the text or null that comes back. Where the advice differs
 * the whole text is matched, so rewording it means changing it here too.
 */
import {expect, test} from 'vitest';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {sentReportWarning} from './sent-report-warning';

// The day asked for is the last of the period, which still belongs to it. With no purchase and no
// agreement, the advice to send a new version comes without a condition.
test('a record is in the sent report of its day', () => {
  const {db, object, report} = openBilledBooks();
  const site = object();
  report(site, ['2026-02-01', '2026-02-28']);
  report(site, ['2026-03-01', '2026-03-15'], {sent_at: '2026-03-16T09:00:00.000Z'});
  expect(sentReportWarning(db, site, '2026-03-15')).toBe(
    'Запись входит в отправленный отчёт за 01.03.2026 - 15.03.2026. Правка изменит учёт, но не отчёт и не долг - после неё откройте отчёт и отправьте новую версию (на карточке объекта появится напоминание).',
  );
  // In turn: the day after the period, a day of the February report that was given no sent_at, the
  // same day on another object, and a record without an object.
  for (const [objectId, day] of [
    [site, '2026-03-16'],
    [site, '2026-02-10'],
    [object('Дача'), '2026-03-15'],
    [null, '2026-03-15'],
  ] as const) {
    expect(sentReportWarning(db, objectId, day)).toBeNull();
  }
});

// Once accepted_at is set, the advice depends on whether the works or the sum change, instead of
// following from the edit itself.
test('no new version is promised for a price to which the customer has agreed', () => {
  const {db, object, report} = openBilledBooks();
  const site = object();
  const sent_at = '2026-03-16T09:00:00.000Z';
  report(site, ['2026-03-01', '2026-03-15'], {sent_at, accepted_at: sent_at});
  expect(sentReportWarning(db, site, '2026-03-15')).toBe(
    'Запись входит в отправленный отчёт за 01.03.2026 - 15.03.2026. Правка изменит учёт, но не отчёт и не долг. Заказчик его уже принял или оплатил. Если изменятся работы или сумма, откройте отчёт и отправьте новую версию (на карточке объекта появится напоминание).',
  );
});

// Both purchases are for the same object, but the report's only line has the cable as its source,
// so the pipe isn't held by it.
test('a purchase is in the sent report only with material that it bills', () => {
  const {db, object, material, buy, report} = openBilledBooks();
  const [site, cable] = [object(), material()];
  const [billed, lying] = [cable, material({name: 'Труба'})].map(id => buy(id, 5, 100, site));
  const line = {kind: 'material', source_id: cable, qty: 2, price: 100} as const;
  report(site, ['2026-03-01', '2026-03-15'], {sent_at: '2026-03-16T09:00:00.000Z'}, [line]);
  expect(sentReportWarning(db, site, '2026-03-10', billed)).toContain('Запись входит');
  expect(sentReportWarning(db, site, '2026-03-10', lying)).toBeNull();
});

// The same purchase is tried against a report merely sent and one also accepted. A purchase is in
// a report only by its price, so after agreement nothing is left to warn of.
test('a purchase asks for a new version only if its price changes, and for none once that is agreed', () => {
  const sent_at = '2026-03-16T09:00:00.000Z';
  const warnings = [{sent_at}, {sent_at, accepted_at: sent_at}].map(state => {
    const {db, object, material, buy, report} = openBilledBooks();
    const [site, cable] = [object(), material()];
    const line = {kind: 'material', source_id: cable, qty: 2, price: 100} as const;
    report(site, ['2026-03-01', '2026-03-15'], state, [line]);
    return sentReportWarning(db, site, '2026-03-10', buy(cable, 5, 100, site));
  });
  expect(warnings).toEqual([
    'Запись входит в отправленный отчёт за 01.03.2026 - 15.03.2026. Правка изменит учёт, но не отчёт и не долг. Если изменится цена израсходованного, откройте отчёт и отправьте новую версию (на карточке объекта появится напоминание).',
    null,
  ]);
});
