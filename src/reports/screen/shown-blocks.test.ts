/*
 * Tests what the report screen shows in each state, by running the path from the books to the
 * view. viewOf fills a database, builds a draft, sends events through follow and hands the session
 * with its surroundings to reportView; a case overrides just the parts it is about. blocks boils
 * the view down to flat fields, so that a whole screen can be compared with DRAFT or VERSION plus
 * a few differences. Amounts in the cases are kopecks, while the expected texts are in rubles.
 */
import {describe, expect, it, test} from 'vitest';
import {setSetting} from '#/db/settings';
import {extraLine, factLines, inRoom, overrideLinePrice} from '#/domain';
import type {Template} from '#/reports/blanks/templates';
import {reportDraft} from '#/reports/lines/draft-lines';
import {getReportModel} from '#/reports/lines/period-model';
import type {ReportChange} from '#/reports/lines/report-changes';
import type {Report} from '#/reports/records/records';
import {
  getReportHead,
  replaceReportLines,
  reportForPeriod,
  reportSplitZones,
} from '#/reports/records/records';
import {VERBAL_ACCEPT} from '#/reports/sending/sent-reports';
import type {ReportSurroundings} from '#/reports/session/task-runner';
import {reportSurroundings} from '#/reports/session/task-runner';
import type {ReportSession, SessionEvent} from '#/reports/session/transitions';
import {follow, openSession, reportPeriod} from '#/reports/session/transitions';
import {openReportBooks} from '../../../tests/books/report-books';
import {SAMPLE_REPORT} from '../../../tests/books/sample-report';
import type {SendMeans} from './send-block';
import type {ReportView} from './shown-blocks';
import {reportView} from './shown-blocks';

const TODAY = '2026-04-05';
/**
 * Late evening in UTC on purpose of the date: the notes below expect 01.04.2026, so the day has to
 * be counted in local time. A date cut straight from this string would give 31 March.
 */
const SENT = {sent_at: '2026-03-31T22:30:00.000Z', format: 'pdf'};
const ACCEPTED = {...SENT, accepted_at: '2026-04-02T09:00:00.000Z'};

/**
 * What a case may replace. head, around, means and changes are laid over the values viewOf
 * prepares, whereas events go through the transitions like those of a user.
 */
interface State {
  head?: Partial<Report>;
  around?: Partial<ReportSurroundings>;
  events?: SessionEvent[];
  worked?: boolean;
  name?: string;
  checks?: string[];
  means?: Partial<SendMeans>;
  changes?: Partial<ReportSession>;
}

/**
 * The round trip through JSON drops undefined fields, and no-break spaces become plain ones, so
 * the expected texts can be typed with an ordinary space.
 */
const plain = (view: unknown) =>
  JSON.parse(JSON.stringify(view).replaceAll('\u00a0', ' ')) as unknown;

/** A report of two sockets at 100 ₽, on its screen. */
function viewOf({
  head = {},
  around = {},
  events = [],
  worked = true,
  name = 'Иван',
  checks = [],
  changes,
  means,
}: State) {
  const {db, deps, site, priced, work} = openReportBooks(`${TODAY}T09:00:00.000Z`);
  setSetting(db, 'profile_name', name, deps);
  const socket = priced('Розетка', 100_00);
  // Without this the period has no work: the draft comes to 0 ₽ and nothing is offered for
  // sending.
  if (worked) work(socket, 2, '2026-03-10');
  const period = {from: '2026-03-01', to: '2026-03-31'};
  const id = reportForPeriod(db, site, period, deps);
  const model = getReportModel(db, site, period, deps.now());
  const draft = reportDraft(db, site, period, model.rows, id);
  replaceReportLines(db, id, draft.lines, deps);

  // The overrides are laid over the head that was read, not written to the books, where the report
  // stays a draft. That is why the cases of a sent report give its payment through around as well.
  let {session} = openSession({...getReportHead(db, id)!, ...head}, TODAY);
  const zones = reportSplitZones(session.head);
  const basis = {period, zones};
  // The lines, the model and the period they belong to reach the session by this event, so it has
  // to come before the events of a case, which edit what it brought.
  const built: SessionEvent = {
    type: 'built',
    basis,
    model,
    draft,
    editedPlaces: new Set(),
    paid: 0,
  };
  for (const event of [built, ...events]) session = follow(session, event, TODAY).session;
  // Laid on after the last event and past the transitions, so a case can set fields directly, such
  // as paid, dropped or dirty, and no later step overwrites them.
  session = {...session, ...changes};
  // Taken after the events, because a typed date moves the period and the surroundings have to be
  // read for the days the screen then shows.
  const shownPeriod = reportPeriod(session, TODAY);
  const surroundings = {...reportSurroundings(db, session.head, shownPeriod), ...around};
  const atHand = {online: true, linking: false, templates: [], ...means};
  return plain(reportView(session, surroundings, checks, TODAY, atHand)) as ReportView;
}

/**
 * The bill is fixed at 200 ₽, the worth of the two sockets, so only the status and the sum paid
 * vary.
 */
const paid = (status: 'sent' | 'accepted' | 'paid', amount: number) => ({
  payment: {status, billed: 200_00, paid: amount},
});
/**
 * Goes with a head whose total_billed is 150_00: the report holds 150 ₽ while the books now come
 * to 200 ₽.
 */
const CHANGE: ReportChange = {
  ...{id: 'march', period: {from: '2026-03-01', to: '2026-03-31'}},
  ...{inReport: 150_00, now: 200_00},
};
/**
 * Replaces the lines with two sockets at another price, which may also be lower. The price from
 * the books stays 100 ₽, so dearer(200_00) bills 400 ₽ against 200 ₽ by the books. Being an edit,
 * it also leaves the session with unsaved changes.
 */
const dearer = (price: number): SessionEvent => {
  const [line] = factLines([{name: 'Розетка', unit: 'шт', qty: 2, price: 100_00}]);
  return {type: 'linesEdited', lines: [{...overrideLinePrice(line!, price), uid: 1}]};
};

const SWITCHED_OFF: SessionEvent = {
  type: 'linesEdited',
  lines: factLines([{name: 'Розетка', unit: 'шт', qty: 2, price: 100_00}]).map(line => {
    // Only the billed quantity goes to 0; the 2 pieces of the fact stay, so the line is still
    // there but switched off.
    return {...line, qty_billed: 0, uid: 1};
  }),
};

/** The blocks of the screen, by what is in them. */
function blocks({title, head, period, contents, canEdit, drift, zones, send, ...view}: ReportView) {
  // For period, null means that the screen has no such block and an empty string that the block is
  // there without notes. A draft expects the second, a sent report the first. contents is true
  // only when the lines are both shown and open to editing.
  return {
    title,
    chip: head.status,
    sum: head.sum,
    buttons: head.buttons.map(button => button.action).join(),
    drift: drift !== null,
    period: period?.notes.map(note => note.text).join() ?? null,
    contents: contents !== null && canEdit,
    zones: zones !== null,
    send: [send.floating, ...send.tiles, send.blanks].flatMap(way => way?.title ?? []).join(),
    save: send.canSaveEdits,
    remove: view.canDelete,
  };
}

/**
 * The full screen of an untouched draft. Cases spread it and name what differs, so a field that
 * changes unexpectedly fails them too. In send the floating button comes first, then the tiles,
 * then the blanks.
 */
const DRAFT = {
  title: 'Черновик отчёта',
  chip: 'draft',
  sum: '200 ₽',
  buttons: '',
  drift: false,
  period: '',
  contents: true,
  zones: false,
  send: 'PDF,Ссылкой,Excel,Принят на словах',
  save: false,
  remove: true,
};
/**
 * What sending changes: the period can no longer be chosen, the draft can't be deleted, and the
 * titles speak of a new version. Accepting by word of mouth is gone from the ways of sending, as
 * the head now has its own accept button.
 */
const VERSION = {
  ...DRAFT,
  title: 'Отчёт',
  chip: 'sent',
  buttons: 'accept,pay,withdraw',
  period: null,
  send: 'PDF · новая версия,Ссылкой (новая версия),Excel',
  remove: false,
};
const templates = [{id: 'act', name: 'Акт'} as Template];
/**
 * Dates that can't be used leave no lines, hence no sum and nothing to send, though the draft
 * itself can still be deleted.
 */
const NOTHING = {sum: '0 ₽', contents: false, send: ''};

describe('the screen of', () => {
  // Each row is a name, a state and the whole expected screen. The typed 01.02.2026 lies before
  // the start of the period and 06.04.2026 is the day after TODAY, so both are refused. With 100 ₽
  // paid, the payment button is expected where the stored 150 ₽ has fallen behind the books or
  // edited_at is set, and not where the report stands as it went out.
  it.each<[string, State, object]>([
    ['a draft', {}, DRAFT],
    ['a draft of nobody', {name: ''}, {...DRAFT, buttons: 'name'}],
    ['a draft with zones', {around: {zones: 2}}, {...DRAFT, zones: true}],
    [
      'a draft without a period',
      {events: [{type: 'datesTyped', to: '01.02.2026'}]},
      {...DRAFT, ...NOTHING, period: 'Проверьте даты периода.'},
    ],
    [
      'a draft for tomorrow',
      {events: [{type: 'datesTyped', to: '06.04.2026'}]},
      {
        ...DRAFT,
        ...NOTHING,
        period: 'Отчёт за будущее нельзя: «По» - не позже сегодня (05.04.2026).',
      },
    ],
    [
      'a draft for days already reported',
      {around: {overlap: {id: 'sent', from: '2026-03-01', to: '2026-03-02'}}},
      {
        ...DRAFT,
        period:
          'Пересекается с отправленным отчётом за 01.03.2026 - 02.03.2026: отчёты идут подряд. Записанное позже за его дни отправьте новой версией того отчёта.',
      },
    ],
    [
      'a draft with blanks',
      {means: {templates}},
      {...DRAFT, send: `${DRAFT.send},Бланки заказчиков`},
    ],
    [
      'a draft without a network',
      {means: {online: false, templates}},
      {...DRAFT, send: 'PDF,Принят на словах'},
    ],
    ['a draft without work', {worked: false, means: {templates}}, {...DRAFT, sum: '0 ₽', send: ''}],
    ['a sent report', {head: SENT, around: paid('sent', 0)}, VERSION],
    [
      'a sent report that the books have left behind',
      {head: {...SENT, total_billed: 150_00}, around: {...paid('sent', 0), change: CHANGE}},
      {...VERSION, drift: true},
    ],
    [
      'a sent report with changes',
      {head: SENT, around: paid('sent', 0), events: [dearer(200_00)]},
      {...VERSION, sum: '400 ₽', save: true},
    ],
    [
      'one that he has paid in part since',
      {
        head: {...SENT, total_billed: 150_00},
        around: {...paid('sent', 100_00), change: CHANGE},
        changes: {paid: 100_00},
      },
      {...VERSION, drift: true, buttons: 'payment,accept,pay,withdraw'},
    ],
    [
      'one whose changes are saved',
      {
        head: {...SENT, total_billed: 200_00, edited_at: '2026-04-02T09:00:00.000Z'},
        around: paid('sent', 100_00),
        changes: {paid: 100_00},
      },
      {...VERSION, buttons: 'payment,accept,pay,withdraw'},
    ],
    [
      'one that is paid in part and stands',
      {
        head: {...SENT, total_billed: 200_00},
        around: paid('sent', 100_00),
        changes: {paid: 100_00},
      },
      VERSION,
    ],
    [
      'an accepted report',
      {head: {...ACCEPTED, accepted_by: VERBAL_ACCEPT}, around: paid('accepted', 0)},
      {...VERSION, chip: 'accepted', buttons: 'pay,unaccept'},
    ],
    [
      'a report accepted by its link',
      {head: {...ACCEPTED, accepted_by: 'Анна'}, around: paid('accepted', 0)},
      {...VERSION, chip: 'accepted', buttons: 'pay'},
    ],
    [
      'a report that is being taken back',
      {head: SENT, around: {...paid('sent', 0), withdrawing: true}},
      {...VERSION, buttons: 'accept,pay'},
    ],
    [
      'a paid report that nobody accepted',
      {head: SENT, around: paid('paid', 200_00)},
      {...VERSION, chip: 'paid', buttons: 'accept,withdraw'},
    ],
  ])('%s', (_, state, expected) => {
    expect(blocks(viewOf(state))).toEqual(expected);
  });
});

describe('the head', () => {
  // Here the notes are checked word for word. An advance of 150 ₽ on 200 ₽ leaves 50 ₽ to pay, and
  // the hint to mention it goes once intro is composed. A link with link_url but a null
  // link_status counts as sent by another phone. An edited report worth 0 ₽ is to be withdrawn,
  // not sent again.
  it.each<[State, string[]]>([
    [{}, ['Черновик сохраняется сам. В долг заказчика войдёт, когда отправите.']],
    [
      {events: [SWITCHED_OFF], changes: {dirty: false}},
      ['Черновик сохраняется сам. Если выставлять нечего, нажмите «Закрыть на 0 ₽».'],
    ],
    [
      {changes: {paid: 150_00}},
      [
        'Аванс 150 ₽, к оплате 50 ₽. Отчёт на всю сумму: напишите об этом в «Тексте для заказчика».',
        'Черновик сохраняется сам. В долг заказчика войдёт, когда отправите.',
      ],
    ],
    [
      {changes: {paid: 150_00, intro: 'composed'}},
      [
        'Аванс 150 ₽, к оплате 50 ₽.',
        'Черновик сохраняется сам. В долг заказчика войдёт, когда отправите.',
      ],
    ],
    [{events: [dearer(1)]}, ['Сохраняю…']],
    [
      {events: [dearer(1)], name: ''},
      ['Сохраняю…', 'Укажите своё имя в «Ещё → Профиль» - оно попадёт в шапку отчёта.'],
    ],
    [
      {
        head: {...ACCEPTED, format: 'link', accepted_by: 'Анна', edited_at: ACCEPTED.accepted_at},
        around: paid('accepted', 50_00),
      },
      [
        'отправлен 01.04.2026 ссылкой · принят: Анна',
        'оплачено 50 ₽ из 200 ₽, осталось 150 ₽',
        'Изменён после отправки - заказчику ушла прежняя версия. Отправьте новую.',
      ],
    ],
    [
      {
        head: {...SENT, format: 'verbal'},
        around: {...paid('sent', 0), overlap: {id: 'sent', from: '2026-03-01', to: '2026-03-02'}},
      },
      [
        'отправлен 01.04.2026 на словах',
        'ждём оплату 200 ₽',
        'За эти дни отправлен ещё один отчёт, за 01.03.2026 - 02.03.2026: общие дни заказчик оплачивает один раз. Отмените отправку лишнего.',
      ],
    ],
    [
      {
        head: {...ACCEPTED, format: 'verbal', accepted_by: VERBAL_ACCEPT},
        around: {payment: null, overlap: {id: 'sent', from: '2026-03-01', to: '2026-03-02'}},
      },
      [
        'отправлен 01.04.2026 на словах · принят: на словах',
        'За эти дни отправлен ещё один отчёт, за 01.03.2026 - 02.03.2026: общие дни заказчик оплачивает один раз. Если лишний этот, снимите приёмку и отмените отправку, иначе откройте второй и отмените его отправку.',
      ],
    ],
    [
      {
        head: {...SENT, edited_at: SENT.sent_at, total_billed: 0},
        around: {payment: {status: 'sent', billed: 0, paid: 0}},
      },
      [
        'отправлен 01.04.2026 PDF',
        'Изменён после отправки - заказчику ушла прежняя версия. Отмените отправку.',
      ],
    ],
    [
      {
        head: {...SENT, format: 'link', link_url: 'https://…/r/1', link_status: null},
        around: paid('sent', 0),
      },
      [
        'отправлен 01.04.2026 ссылкой',
        'ждём оплату 200 ₽',
        'Ссылку отправил другой телефон: ответ заказчика сюда не придёт, и закрыть её отсюда нельзя. Согласие отметьте кнопкой «Заказчик принял», а об отмене и новой версии предупредите его сами.',
      ],
    ],
    [
      {head: SENT, around: paid('sent', 195_00)},
      ['отправлен 01.04.2026 PDF', 'оплачено 195 ₽ из 200 ₽, осталось 5 ₽'],
    ],
  ])('of %o', (state, notes) => {
    // The whole list is compared, so an extra note or another order fails as well.
    expect(viewOf(state).head.notes.map(note => note.text)).toEqual(notes);
  });

  // A bill of 10 000 ₽, large enough for a tenth of it to exceed a hundred rubles, so that the two
  // limits on forgiving can be told apart.
  const largePaid = (sum: number) => ({
    payment: {status: 'sent' as const, billed: 10_000_00, paid: sum},
  });
  // Of 10 000 ₽, a rest of 1 000 ₽ is exactly a tenth and may be forgiven, while 1 100 ₽ may not.
  // A rest of 50 ₽ out of 200 ₽ is a quarter of the bill but less than a hundred rubles, so it
  // may. Where nothing has been paid, or the lines or the report changed since, the offer is
  // withheld.
  it.each<[string, State, offered: string[]]>([
    ['a tenth', {around: largePaid(9_000_00)}, ['Простить 1 000 ₽']],
    ['more than that', {around: largePaid(8_900_00)}, []],
    ['less than a hundred', {around: paid('sent', 150_00)}, ['Простить 50 ₽']],
    ['a bill that nobody has paid', {around: paid('sent', 0)}, []],
    [
      'late work that the customer has yet to read of',
      {head: {...SENT, edited_at: SENT.sent_at, accepted_at: null}, around: largePaid(9_000_00)},
      [],
    ],
    [
      'a rest that other lines change',
      {around: paid('sent', 195_00), events: [dearer(900_00)]},
      [],
    ],
  ])('offers to forgive %s: %o', (_, state, offered) => {
    // A state with a head of its own replaces SENT entirely, so such a case has to spread SENT
    // itself.
    const titles = viewOf({head: SENT, ...state}).head.buttons.map(({title}) => title);
    expect(titles.filter(title => title.startsWith('Простить'))).toEqual(offered);
  });

  it('offers to pay what is left of the stored bill', () => {
    // The edited lines come to 1 800 ₽, yet the rest is taken from the stored bill: 200 ₽ less
    // 50,50 ₽ is 149,50 ₽.
    const view = viewOf({head: SENT, around: paid('sent', 50_50), events: [dearer(900_00)]});
    expect(view.head.buttons[1]).toMatchObject({title: 'Провести оплату 149,50 ₽'});
    // The same sum in the form for an input field: no currency sign and no trailing zero.
    expect(view.outstanding).toBe('149,5');
  });
});

test('the contents say what differs from the books and what to look at', () => {
  const delivery = {...extraLine('Доставка', 'усл', 1, 50_00), uid: 2};
  const [socket] = (dearer(90_00) as Extract<SessionEvent, {type: 'linesEdited'}>).lines;
  const used = factLines([{name: 'Клей', unit: 'кг', qty: 1, price: 70_00}], 'material');
  const glue = {...used[0]!, uid: 3};
  // The materials are switched off after the lines are in, so the glue is among them but must not
  // be billed.
  const events: SessionEvent[] = [
    {type: 'linesEdited', lines: [socket!, delivery, glue]},
    {type: 'materialsSwitched', on: false},
  ];
  const changes = {dropped: [{name: 'Лампа', unit: 'шт', qty: 8}]};
  // Two sockets at 90 ₽ and the delivery at 50 ₽ make 230 ₽, against 200 ₽ by the books, hence +30
  // ₽. The glue is missing from both the rows and the total and comes back only as a warning with
  // its 70 ₽. The outside checks stand last among the notes.
  expect(viewOf({events, changes, checks: ['Мало кабеля']}).contents).toEqual({
    empty: null,
    sections: [
      {
        title: 'Работы',
        subtotal: '230 ₽',
        rows: [
          {text: 'Розетка: 2 шт × 90 ₽', amount: '180 ₽'},
          {text: 'Доставка: 1 усл × 50 ₽', amount: '50 ₽'},
        ],
      },
    ],
    total: '230 ₽',
    notes: [
      {text: 'по факту 200 ₽ · в отчёте 230 ₽ · +30 ₽'},
      {
        text: '«Лампа»: строки отчёта изменились, поэтому прежний объём 8 шт снят. Проверьте объёмы.',
        warning: true,
      },
      {
        text: 'Материал по факту (1 поз., 70 ₽ по закупке) в отчёт не включён - заказчику он не продаётся, в марже останется только расходом.',
        warning: true,
      },
      {text: 'Мало кабеля', warning: true},
    ],
  });
});

test.each<[string, Partial<Report>, boolean]>([
  ['that has gone out', {}, false],
  [
    'saved by the books, with its new version yet to go out',
    {edited_at: `${TODAY}T08:00:00Z`},
    true,
  ],
])('a price for a room beside its work is doubted on a bill %s', (_, edited, isDoubted) => {
  // The socket lies in the same room as the 900 ₽ price below, so the customer may be charged for
  // it twice. That shared zone is what raises the doubt.
  const [socket] = factLines([{name: 'Розетка', unit: 'шт', qty: 2, price: 100_00, zone: 'Кухня'}]);
  const price = inRoom(extraLine('Кухня под ключ', 'усл', 1, 900_00), 'Кухня');
  // The lines are set past the transitions, so they do not count as an edit by the user. Only
  // edited_at then tells the two cases apart: a bill as it was sent raises no doubt, one saved
  // since does.
  const changes = {lines: [socket!, price].map((line, uid) => ({...line, uid}))};
  const {contents} = viewOf({head: {...SENT, ...edited}, around: paid('sent', 0), changes});
  const doubts = contents!.notes.filter(({text}) => text.startsWith('Строка «Кухня под ключ»'));
  expect(doubts).toHaveLength(isDoubted ? 1 : 0);
});

// The columns are the share of the work still billed, the sum of an own line beside it, and the
// expected note. The amounts follow the 100 ₽ of the books, not the 90 ₽ of the edited line: with
// half billed, one socket of two is left out, which is 100 ₽.
test.each<[string, number, number, string | null]>([
  [
    'all',
    0,
    0,
    'В отчёт не вошло 200 ₽. Новый отчёт предложит это добавить, если этого нет в других.',
  ],
  [
    'a part',
    0.5,
    0,
    'В отчёт не вошло 100 ₽. Новый отчёт предложит это добавить, если этого нет в других.',
  ],
  [
    'all beside a charge of its own',
    0,
    150_00,
    'Из отчёта убрано на 200 ₽: Розетка. Если ваша строка этого не заменяет, верните убранное.',
  ],
  ['nothing', 1, 150_00, null],
])('the contents name work that was taken out in full: %s', (_, part, own, text) => {
  const {lines} = dearer(90_00) as Extract<SessionEvent, {type: 'linesEdited'}>;
  const left = lines.map(line => ({...line, qty_billed: line.qty_fact * part}));
  const agreed = own > 0 ? [{...extraLine('Под ключ', 'усл', 1, own), uid: 99}] : [];
  const events: SessionEvent[] = [{type: 'linesEdited', lines: [...left, ...agreed]}];
  const {notes = [], empty} = viewOf({events}).contents ?? {};
  // The contents count as empty only when nothing at all is billed; an own line of 150 ₽ is enough
  // to fill them.
  expect(empty).toBe(part === 0 && own === 0 ? 'Все строки выключены.' : null);
  const told = notes.filter(note => /убран|не вошло/i.test(note.text)).map(note => note.text);
  // Other notes, such as the difference from the books, are filtered out before this, and the
  // comparison of the whole list proves that no second note about removed work appears.
  expect(told.map(note => note.replaceAll('\u00a0', ' '))).toEqual(text === null ? [] : [text]);
});

// Three ways to lose the screen: no head, a failure kept in the session, and an error thrown while
// the view is worked out. In the last, 1e11 units at 1e10 kopecks make 1e21, beyond the integers a
// number holds exactly, and the message of the money check becomes the hint.
test.each<[string, string, Partial<ReportSession>]>([
  ['Отчёт не найден', 'Возможно, черновик удалён.', {head: null}],
  ['Отчёт недоступен', 'Объект не найден', {failure: 'Объект не найден'}],
  [
    'Отчёт недоступен',
    'Деньги должны быть целыми копейками, получено: 1e+21',
    {lines: [{...extraLine('Доставка', 'усл', 1e11, 1e10), uid: 1}]},
  ],
])('«%s» stands in place of the screen: %s', (title, hint, changes) => {
  // Nothing but the empty notice may be in the view, so no button remains that would act on a
  // report that can't be shown.
  expect(viewOf({changes})).toEqual({empty: {title, hint}});
});

// Checks both sides of the limit: twelve photos pass without a word, the thirteenth brings the
// note.
test.each([
  [12, null],
  [13, 'Фото за период 13, заказчик увидит первые 12.'],
])('of %i photos the customer gets twelve, and the user is told', (count, note) => {
  const model = {...SAMPLE_REPORT, photos: Array<string>(count).fill('wall.jpg')};
  // viewOf is online with no link in the making by default, so the note about photos is the only
  // one that can be here, and without it the joined text turns into null.
  expect(viewOf({changes: {model}}).send.note).toBe(note);
});
