/*
 * Checks the one-line note of a report in lists: each row lays a few changed fields over one sent,
 * unpaid report and compares the whole string, so the order of the parts counts too.
 */
import {expect, it} from 'vitest';
import type {ReportListItem} from '#/reports/list/object-reports';
import {reportNote} from './status-texts';

const sent: ReportListItem = {
  id: 'march',
  period: {from: '2026-03-01', to: '2026-03-31'},
  billed: 5_000_00,
  format: 'pdf',
  status: 'sent',
  paid: 0,
  // Half past one in Moscow, on the next day.
  at: '2026-03-31T22:30:00.000Z',
  accepted_by: null,
  accepted_at: null,
  edited: false,
  returned: false,
};

// An unknown format such as "fax" is printed as it stands; "constructor" would find an inherited
// property if the label lookup didn't ask for own keys. With 0 billed, an edited report advises
// cancelling, since the payment part and resending both need a sum.
it.each<[Partial<ReportListItem>, string]>([
  [{status: 'draft', format: null}, 'сохранён 01.04.2026'],
  [{}, 'отправлен 01.04.2026 PDF · ждём оплату 5 000 ₽'],
  [
    {status: 'accepted', format: 'link', accepted_by: 'Анна', paid: 2_000_00, edited: true},
    'отправлен 01.04.2026 ссылкой · принят: Анна · оплачено 2 000 ₽ из 5 000 ₽, осталось 3 000 ₽ · изменён после отправки - отправьте новую версию',
  ],
  [{status: 'paid', format: 'fax', paid: 5_000_00}, 'отправлен 01.04.2026 fax'],
  [{billed: 0, format: null}, 'отправлен 01.04.2026'],
  [
    {billed: 0, edited: true},
    'отправлен 01.04.2026 PDF · изменён после отправки - отмените отправку',
  ],
  [
    {status: 'paid', paid: 5_000_00, anew: 4_500_00},
    'отправлен 01.04.2026 PDF · учёт изменился - отправьте новую версию',
  ],
  [{format: 'constructor', billed: 0}, 'отправлен 01.04.2026 constructor'],
  [{format: 'brigade'}, 'отправлен 01.04.2026 заказчику · ждёт приёмки владельцем - ещё не долг'],
])('%o reads «%s»', (values, note) => {
  // Non-breaking spaces become plain ones, so the expected notes can be typed with ordinary
  // spaces.
  expect(reportNote({...sent, ...values}).replaceAll('\u00a0', ' ')).toBe(note);
});
