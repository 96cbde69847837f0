import {expect, test} from 'vitest';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {sentReportWarning} from './sent-report-warning';

test('a record is in the sent report of its day', () => {
  const {db, object, report} = openBilledBooks();
  const site = object();
  report(site, ['2026-02-01', '2026-02-28']);
  report(site, ['2026-03-01', '2026-03-15'], {sent_at: '2026-03-16T09:00:00.000Z'});
  expect(sentReportWarning(db, site, '2026-03-15')).toBe(
    'Запись входит в отправленный отчёт за 01.03.2026 - 15.03.2026. Правка изменит учёт, но не отчёт и не долг - после неё откройте отчёт и отправьте новую версию (на карточке объекта появится напоминание).',
  );
  for (const [objectId, day] of [
    [site, '2026-03-16'],
    [site, '2026-02-10'],
    [object('Дача'), '2026-03-15'],
    [null, '2026-03-15'],
  ] as const) {
    expect(sentReportWarning(db, objectId, day)).toBeNull();
  }
});
