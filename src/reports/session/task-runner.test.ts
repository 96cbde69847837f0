/*
 * Drives an open report through the messages its screen would send, and checks the session, the
 * database and the calls made on a fake screen. `open` records two works, creates a draft of them
 * and opens a desk on it. `shown` reads the lines from the session and `stored` from the database,
 * so a difference between them is a change not yet saved. Drafts save themselves after a pause,
 * which the tests cross with faked timers, while sent reports wait for `editsKept`. What is done
 * directly on the database reaches an open desk through `reload`.
 */
import {afterEach, beforeEach, describe, expect, it, vi} from 'vitest';
import type {ReportLine} from '#/domain';
import {extraLine} from '#/domain';
import {reportDraft, startLines} from '#/reports/lines/draft-lines';
import type {EditedLine} from '#/reports/lines/edited-lines';
import {billedLines, withUid} from '#/reports/lines/edited-lines';
import {getReportModel} from '#/reports/lines/period-model';
import {changedReports} from '#/reports/lines/report-changes';
import {reportPayments} from '#/ledger/bills/billing';
import {objectMarkup, setObjectMarkup} from '#/ledger/bills/markup';
import {createCashOp} from '#/ledger/money/cash';
import {deleteOutput} from '#/ledger/output/output-edits';
import {createReport, getReportHead} from '#/reports/records/records';
import type {ReportFormat} from '#/reports/sending/sent-reports';
import {
  acceptReport,
  forgiveRest,
  sendAndAccept,
  sendReport,
  withdrawReport,
} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import type {ReportDesk} from './task-runner';
import {mayGrow, openReportDesk, reportSurroundings} from './task-runner';
import {billedModel, introText, unnamedPayment} from './transitions';

beforeEach(() => {
  // Only the timers are faked, as the pause before a save depends on them. The date that the books
  // go by is set apart from this, through `deps.at`.
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout']});
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Covers both works that `open` records. The second is of 2 April, so a period that ends on 31
 * March leaves it out.
 */
const PERIOD = {from: '2026-03-10', to: '2026-04-05'};

/** A draft of two works on its screen. */
function open() {
  const books = openReportBooks();
  const {db, deps, site, priced, work} = books;
  // Two at 100 ₽ and one at 900 ₽ make 1 100 ₽, the sum that the totals below start from. Billing
  // 5 of the first instead gives 1 400 ₽.
  work(priced('Розетка', 100_00), 2, '2026-03-10');
  work(priced('Щит', 900_00), 1, '2026-04-02');
  const id = createReport(db, site, period => startLines(db, site, period), deps);

  const errors: string[] = [];
  const screen = {
    // Tells the desk by its result whether the write went through, and keeps the message, so a
    // test can check for a failed save without an exception reaching it.
    attempt(write: () => void) {
      try {
        write();
        return true;
      } catch (error) {
        errors.push((error as Error).message);
        return false;
      }
    },
    askToKeepEdits: vi.fn(),
    tellChanged: vi.fn(),
    closeLinks: vi.fn(),
    leave: vi.fn(),
    goBack: vi.fn(),
  };
  // Another visit to the same report: the new desk knows only what was stored.
  const openDesk = () => openReportDesk(db, {objectId: site, id}, deps, screen);
  const stored = () => {
    // The days come from the saved head and not from the session, so days that were typed but not
    // saved don't count here.
    const period = {from: getReportHead(db, id)!.period_from, to: getReportHead(db, id)!.period_to};
    const {rows} = getReportModel(db, site, period, deps.now());
    return reportDraft(db, site, period, rows, id).lines.map(bill);
  };
  const send = () => {
    const lines = billedLines(desk.session());
    sendReport(db, id, {period: PERIOD, lines, format: 'pdf'}, deps);
    // Hands over the session that the bill was made from. The desk compares by it, so this has to
    // be the state whose lines were sent.
    desk.tell({type: 'saved', as: desk.session()});
  };
  const desk = openDesk();
  return {...books, id, errors, screen, desk, openDesk, stored, send};
}

/**
 * Used for stored and shown lines alike, so that the two lists can be compared as text.
 */
const bill = ({name, qty_billed}: ReportLine) => `${name} ${qty_billed}`;
const shown = (desk: ReportDesk) => desk.session().lines.map(bill);

/** Bills another quantity of the first line. */
function change(desk: ReportDesk, qty_billed: number): void {
  const [first, ...others] = desk.session().lines as [EditedLine, ...EditedLine[]];
  // Only the first line is replaced, so tests that call this rely on «Розетка» standing first.
  desk.tell({type: 'linesEdited', lines: [{...first, qty_billed, is_adjusted: true}, ...others]});
}

describe('a draft', () => {
  it('saves itself a moment after the last change', () => {
    const {desk, db, id, stored, deps} = open();
    expect(shown(desk)).toEqual(['Розетка 2', 'Щит 1']);
    vi.advanceTimersByTime(5_000);
    const opened = getReportHead(db, id);
    deps.at('2026-04-05T10:00:00.000Z');
    change(desk, 7);
    // The second change starts the pause anew: 1 400 ms after the first nothing is written, and
    // the save comes 800 ms after the last, with 5 and not 7.
    vi.advanceTimersByTime(700);
    change(desk, 5);
    vi.advanceTimersByTime(700);
    expect(getReportHead(db, id)).toEqual(opened);
    vi.advanceTimersByTime(100);
    expect(stored()).toEqual(['Розетка 5', 'Щит 1']);
    expect(desk.session()).toMatchObject({dirty: false, head: {total_billed: 1_400_00}});
  });

  it('keeps a change while another day is typed', () => {
    const {desk, db, id, stored} = open();
    change(desk, 5);
    const {resetKey} = desk.session();
    // A day typed halfway leaves no period to show lines for, so the pending change is saved at
    // once under the old days, without waiting for the timer.
    desk.tell({type: 'datesTyped', to: '31.0'});
    expect(stored()).toEqual(['Розетка 5', 'Щит 1']);
    expect(desk.session()).toMatchObject({lines: [], model: null, dirty: false});
    expect(desk.session().resetKey).toBeGreaterThan(resetKey);

    // Eight digits are read as a full date. With the end on 31 March «Щит» drops out, and
    // «Розетка» still has the 5 typed before, which makes 500 ₽.
    desk.tell({type: 'datesTyped', to: '31032026'});
    expect(desk.session()).toMatchObject({to: '31.03.2026', dirty: true});
    expect(shown(desk)).toEqual(['Розетка 5']);
    vi.advanceTimersByTime(800);
    expect(getReportHead(db, id)).toMatchObject({period_to: MARCH.to, total_billed: 500_00});

    // Neither days in the wrong order nor the end typed next give any lines. The head keeps the
    // last days and the sum that were saved, even after the pause.
    desk.tell({type: 'datesTyped', from: '01.04.2026', to: '31.03.2026'});
    desk.tell({type: 'datesTyped', to: '06.04.2026'});
    expect(shown(desk)).toEqual([]);
    vi.advanceTimersByTime(800);
    expect(getReportHead(db, id)).toMatchObject({period_to: MARCH.to, total_billed: 500_00});
  });

  it('is saved on leaving, and not at all once it is deleted', () => {
    const {desk, db, id, stored, screen, openDesk} = open();
    change(desk, 5);
    // No timer is advanced here: leaving saves a draft by itself and asks nothing.
    desk.tell({type: 'leaving'});
    expect(screen.leave).toHaveBeenCalledOnce();
    expect(stored()).toEqual(['Розетка 5', 'Щит 1']);

    const again = openDesk();
    change(again, 6);
    // Deleted while a change still waits to be saved. Neither leaving nor the timer may write it
    // afterwards, or the save would meet a report that is gone.
    again.tell({type: 'deletionConfirmed'});
    expect(screen.goBack).toHaveBeenCalledOnce();
    again.tell({type: 'leaving'});
    vi.advanceTimersByTime(800);
    expect(screen.leave).toHaveBeenCalledTimes(2);
    expect(getReportHead(db, id)).toBeNull();
    expect(openDesk().session()).toMatchObject({head: null, model: null, lines: []});
  });

  it('is saved when it goes out of sight', () => {
    const {desk, stored, errors} = open();
    change(desk, 5);
    desk.saveNow();
    expect(stored()).toEqual(['Розетка 5', 'Щит 1']);
    // The pause that began with the change runs out after the save, and must bring no error.
    vi.advanceTimersByTime(800);
    expect(errors).toEqual([]);
  });

  describe('without a line', () => {
    const begin = () => {
      const books = openReportBooks();
      const {db, deps, site} = books;
      // Nothing is recorded in these books, so the draft starts with no lines.
      const id = createReport(db, site, period => startLines(db, site, period), deps);
      return {...books, id, desk: openReportDesk(db, {objectId: site, id}, deps, quietScreen())};
    };

    it('goes with its screen', () => {
      const {desk, db, id} = begin();
      // Going out of sight is not the end of the visit: the empty draft stays until its desk is
      // closed.
      desk.saveNow();
      expect(getReportHead(db, id)).not.toBeNull();
      desk.close();
      expect(getReportHead(db, id)).toBeNull();
    });

    // Each case gives the draft something worth keeping, be it only a day typed halfway. In the
    // last one the work is recorded without telling the desk, so closing can't go by the session
    // alone.
    it.each<[string, (books: ReturnType<typeof begin>) => void]>([
      [
        'a line of one’s own was typed',
        ({desk}) =>
          desk.tell({type: 'linesEdited', lines: [withUid(extraLine('Выезд', 'усл', 1, 5_00))]}),
      ],
      ['a text was typed', ({desk}) => desk.tell({type: 'introTyped', text: 'Добрый день'})],
      ['other days were typed', ({desk}) => desk.tell({type: 'datesTyped', from: '01.03.2026'})],
      ['a day is half typed', ({desk}) => desk.tell({type: 'datesTyped', from: '01.0'})],
      ['work has come meanwhile', ({priced, work}) => work(priced('Щит', 1_00), 1, '2026-04-05')],
    ])('stays when %s', (_, use) => {
      const begun = begin();
      begun.deps.at('2026-04-05T10:00:00.000Z');
      use(begun);
      begun.desk.close();
      expect(getReportHead(begun.db, begun.id)).not.toBeNull();
    });
  });

  it('loses no change when it can not be saved', () => {
    const {desk, db, id, deps, errors, stored} = open();
    change(desk, 5);
    // Sends the report without the desk knowing, so the desk goes on treating it as a draft and
    // its next save is refused.
    const sendBehind = () => sendReport(db, id, {period: PERIOD, lines: [], format: 'pdf'}, deps);
    sendBehind();
    // Another day first needs the change saved. As that fails, the lines of the old days stay on
    // the screen with the 5 in them.
    desk.tell({type: 'datesTyped', to: '01.04.2026'});
    expect(errors).toHaveLength(1);
    expect(shown(desk)).toEqual(['Розетка 5', 'Щит 1']);
    withdrawReport(db, id, deps);
    // The report is a draft again, so the change is saved under its old days. Only then does the
    // end of 1 April take effect, which hides «Щит» of 2 April.
    desk.reload();
    expect(stored()).toEqual(['Розетка 5', 'Щит 1']);
    expect(shown(desk)).toEqual(['Розетка 5']);
  });

  it('splits into zones with its changes', () => {
    const {desk, priced, work, db, id} = open();
    const lamp = priced('Лампа', 100_00);
    for (const note of ['Кухня', 'Зал']) work(lamp, 1, '2026-03-10', {note});
    const split = (on: boolean) => desk.tell({type: 'zonesSwitched', on});
    split(false);
    expect(shown(desk)).toEqual(['Розетка 2', 'Лампа 2', 'Щит 1']);
    change(desk, 5);
    // The lamps of the two rooms come apart into 1 and 1, and the 5 typed while they were joined
    // is kept: 500 + 200 + 900 ₽ make 1 600 ₽.
    split(true);
    expect(getReportHead(db, id)).toMatchObject({split_zones: 1, total_billed: 1_600_00});
    expect(shown(desk)).toEqual(['Лампа 1', 'Лампа 1', 'Розетка 5', 'Щит 1']);
  });
});

describe('a sent report', () => {
  it('is saved only on request, and asks before it is left', () => {
    const {desk, db, id, screen, send} = open();
    send();
    change(desk, 5);
    // Long enough for a draft to have saved itself several times over; the sent report must still
    // have its old sum.
    vi.advanceTimersByTime(5_000);
    desk.tell({type: 'leaving'});
    expect(screen.askToKeepEdits).toHaveBeenCalledOnce();
    expect(screen.leave).not.toHaveBeenCalled();
    expect(getReportHead(db, id)).toMatchObject({total_billed: 1_100_00, edited_at: null});

    desk.tell({type: 'editsKept', leaving: true});
    expect(screen.leave).toHaveBeenCalledOnce();
    expect(getReportHead(db, id)).toMatchObject({total_billed: 1_400_00});

    change(desk, 6);
    // Leaves without saving: the 6 would have made 1 500 ₽, but the sum stays at the 1 400 ₽ kept
    // before.
    desk.tell({type: 'editsDropped'});
    expect(screen.leave).toHaveBeenCalledTimes(2);
    expect(getReportHead(db, id)).toMatchObject({total_billed: 1_400_00});
  });

  it.each<[string, ReportFormat, typeof sendAndAccept]>([
    ['a file', 'pdf', sendReport],
    ['a word', 'verbal', sendAndAccept],
  ])(
    'given as %s may grow once the books change, until its new version is out',
    (_, format, give) => {
      const {desk, db, id, deps, priced, work} = open();
      const send = () => {
        give(db, id, {period: PERIOD, lines: billedLines(desk.session()), format}, deps);
        desk.tell({type: 'saved', as: desk.session()});
      };
      const state = () => {
        const head = getReportHead(db, id)!;
        // Two separate questions: whether the books differ from the saved report, and whether its
        // sum may still rise for the customer.
        const around = reportSurroundings(db, head, PERIOD);
        return {isChanged: around.change !== null, grows: mayGrow(head, around)};
      };
      send();
      expect(state()).toEqual({isChanged: false, grows: false});
      work(priced('Лампа', 100_00), 1, '2026-04-02');
      desk.reload();
      expect(state()).toEqual({isChanged: true, grows: true});
      // Saving takes the lamp into the report, so it no longer differs from the books. The
      // customer hasn't had this version yet, so it may grow until it is sent again.
      desk.tell({type: 'editsKept'});
      expect(state()).toEqual({isChanged: false, grows: true});
      send();
      expect(state()).toEqual({isChanged: false, grows: false});
    },
  );

  it.each([
    ['and lowered since', 1_200_00, true],
    ['but for a rest that was forgiven', 1_100_00, false],
  ])('may grow again where it was paid, %s: %d', (_, amount, grows) => {
    const {desk, db, id, deps, site, priced, work, send} = open();
    // With the lamp the bill is 1 200 ₽. Its record's id is kept for the case that deletes it.
    const lamp = work(priced('Лампа', 100_00), 1, '2026-04-02');
    desk.reload();
    send();
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-05'} as const;
    createCashOp(db, {...payment, amount, object_id: site}, deps);
    const state = () => {
      const head = getReportHead(db, id)!;
      return [head.total_billed, mayGrow(head, reportSurroundings(db, head, PERIOD))];
    };
    expect(state()).toEqual([1_200_00, false]);
    // Both ways bring the bill to 1 100 ₽. After 1 200 ₽ was paid, deleting the lamp lowers the
    // bill below the payment and it may grow again; after 1 100 ₽, the 100 ₽ forgiven are settled
    // and it may not.
    if (grows) deleteOutput(db, lamp, deps);
    else forgiveRest(db, id, deps);
    desk.reload();
    desk.tell({type: 'editsKept'});
    expect(state()).toEqual([1_100_00, grows]);
  });

  it('says whether the customer is to get another bill when it is left', () => {
    const {desk, db, id, priced, work, screen, send} = open();
    send();
    work(priced('Лампа', 100_00), 1, '2026-04-02');
    desk.reload();
    const lines = desk
      .session()
      .lines.map(line =>
        line.name === 'Лампа' ? {...line, qty_billed: 0, is_adjusted: true} : line,
      );
    // The lamp is listed but billed at zero, so the customer would owe the same 1 100 ₽ and needs
    // no other bill.
    desk.tell({type: 'linesEdited', lines});
    desk.tell({type: 'leaving'});
    expect(screen.askToKeepEdits).toHaveBeenLastCalledWith({isAlike: true});
    change(desk, 5);
    desk.tell({type: 'leaving'});
    expect(screen.askToKeepEdits).toHaveBeenLastCalledWith({isAlike: false});
    // Back at the 2 that were sent, with the lamp still at zero: saving this doesn't mark the
    // report as edited.
    change(desk, 2);
    desk.tell({type: 'editsKept'});
    expect(getReportHead(db, id)).toMatchObject({total_billed: 1_100_00, edited_at: null});
  });

  it.each<[string, boolean, (books: ReturnType<typeof open>) => void]>([
    ['taken back', true, () => {}],
    ['changed once more', true, ({desk}) => (change(desk, 4), desk.tell({type: 'editsKept'}))],
    ['accepted', false, ({db, id, deps}) => acceptReport(db, id, deps)],
  ])('that was changed and then %s is the one that the customer has: %j', (_, isHis, act) => {
    const books = open();
    const {desk, db, id, site, deps, screen, send} = books;
    send();
    change(desk, 5);
    desk.tell({type: 'editsKept'});
    expect(changedReports(db, site)).toMatchObject([{isSaved: true}]);
    deps.at('2026-04-05T12:00:00.000Z');
    act(books);
    desk.reload();
    // Returns to the quantity that was sent. Unless he accepted in between, the customer still has
    // that version and no new one is due. Once he has accepted, the version with 5 is the agreed
    // one, and going back to 2 is a change like any other.
    change(desk, 2);
    desk.tell({type: 'leaving'});
    // Spreading `false` adds nothing, so in the accepted case the call is expected without
    // `isBack`.
    const isBack = isHis && {isBack: true};
    expect(screen.askToKeepEdits).toHaveBeenLastCalledWith({isAlike: false, ...isBack});
    desk.tell({type: 'editsKept'});
    expect(getReportHead(db, id)!.edited_at === null).toBe(isHis);
    expect(changedReports(db, site)).toHaveLength(isHis ? 0 : 1);
  });

  it('needs no other version once a rest that was forgiven by mistake is owed again', () => {
    const {desk, db, id, deps, site, send} = open();
    send();
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-05'} as const;
    createCashOp(db, {...payment, amount: 1_000_00, object_id: site}, deps);
    forgiveRest(db, id, deps);
    desk.reload();
    // Forgiving the 100 ₽ left after a payment of 1 000 ₽ put a discount line into the report.
    // Without that line the bill is 1 100 ₽ again, just as it was sent.
    const lines = desk.session().lines.filter(({name}) => name !== 'Скидка');
    desk.tell({type: 'linesEdited', lines});
    desk.tell({type: 'editsKept'});
    expect(reportPayments(db, site).get(id)).toMatchObject({billed: 1_100_00, paid: 1_000_00});
    expect(changedReports(db, site)).toEqual([]);
  });

  it('stays when its changes can not be saved', () => {
    const {desk, db, id, deps, screen, errors, send} = open();
    send();
    change(desk, 5);
    // Withdrawn behind the desk, which still tries to save a sent report. The refusal has to keep
    // the screen open and the change unsaved, or it would be lost.
    withdrawReport(db, id, deps);
    desk.tell({type: 'editsKept', leaving: true});
    expect(errors).toEqual(['Это черновик - он сохраняется сам']);
    expect(screen.leave).not.toHaveBeenCalled();
    expect(desk.session().dirty).toBe(true);
  });

  it('taken back is a draft that saves the changes it had', () => {
    const {desk, db, id, deps, send, stored} = open();
    send();
    change(desk, 5);
    withdrawReport(db, id, deps);
    // The reload finds a draft, and with that the change left over from the sent report is saved
    // after the usual pause.
    desk.reload();
    vi.advanceTimersByTime(800);
    expect(stored()).toEqual(['Розетка 5', 'Щит 1']);
    expect(desk.session().dirty).toBe(false);
  });

  it('still has to save what was changed while the document was made', () => {
    const {desk, db, id, deps} = open();
    // The state at the press of the button. The document is made from its lines, while the user
    // already types the next change.
    const pressed = desk.session();
    change(desk, 5);
    const lines = billedLines(pressed);
    sendReport(db, id, {period: PERIOD, lines, format: 'pdf'}, deps);
    // Named as the saved state, so the head has the 1 100 ₽ that went out and the 5 typed since
    // still counts as unsaved.
    desk.tell({type: 'saved', as: pressed});
    expect(desk.session()).toMatchObject({dirty: true, head: {total_billed: 1_100_00}});
    expect(shown(desk)).toEqual(['Розетка 5', 'Щит 1']);
  });
});

describe('the text for the customer', () => {
  // Reads the text twice, from the field and from the bill as the customer gets it, since both
  // have to say the same. Non-breaking spaces become plain ones for the comparison.
  const texts = (desk: ReportDesk) =>
    [introText(desk.session()), billedModel(desk.session())?.intro].map(text =>
      text?.replaceAll('\u00a0', ' '),
    );
  const both = (text: string): unknown[] => Array(2).fill(expect.stringContaining(text));

  it('once composed follows the lines and the days', () => {
    const {desk} = open();
    desk.tell({type: 'introComposed'});
    expect(texts(desk)).toEqual(both('Итого: 1 100 ₽'));
    change(desk, 5);
    expect(texts(desk)).toEqual(both('Итого: 1 400 ₽'));
    // Only «Розетка» is left in these days: 5 at 100 ₽ is 500 ₽, in the line for works and in the
    // total.
    desk.tell({type: 'datesTyped', to: '31.03.2026'});
    expect(texts(desk)).toEqual(both('31.03.2026\nРаботы: 500 ₽\nИтого: 500 ₽'));
  });

  it('stays as it is once the user has typed in it', () => {
    const {desk} = open();
    desk.tell({type: 'introComposed'});
    desk.tell({type: 'introTyped', text: 'Как договорились'});
    change(desk, 5);
    expect(texts(desk)).toEqual(['Как договорились', 'Как договорились']);
  });

  it('follows them also where he has only added to it', () => {
    const {desk, openDesk} = open();
    desk.tell({type: 'introComposed'});
    // The composed part stands unchanged within what was typed, so its sums go on following the
    // lines, and the words added after it stay.
    desk.tell({type: 'introTyped', text: `${introText(desk.session())}\nСпасибо!`});
    change(desk, 5);
    desk.saveNow();
    for (const visit of [desk, openDesk()]) {
      expect(texts(visit)).toEqual(both('Работы: 1 400 ₽\nИтого: 1 400 ₽\nСпасибо!'));
    }
    const [text] = texts(desk);
    // Without a model there are no lines to count from, so the text shows the 1 100 ₽ that it was
    // typed with.
    expect(introText({...desk.session(), model: null}).replaceAll('\u00a0', ' ')).toBe(
      text!.replaceAll('1 400', '1 100'),
    );
  });

  it('names what was paid ahead, and what is left to pay of each version', () => {
    const {desk, db, deps, site, id, send, openDesk} = open();
    const pay = (amount: number, report_id?: string) => {
      const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-05'} as const;
      // With a `report_id` the payment is for that report; without one it is money paid for the
      // object, here before any bill was sent.
      createCashOp(db, {...payment, amount, object_id: site, report_id}, deps);
      desk.reload();
    };
    desk.tell({type: 'introTyped', text: 'Спасибо!'});
    pay(400_00);
    // Adds the sentence about the payment to the user's own words, and no payment is left unnamed:
    // 400 ₽ of 1 100 ₽ are paid, 700 ₽ remain.
    desk.tell({type: 'paymentNamed'});
    expect(unnamedPayment(desk.session())).toBeNull();
    expect(texts(desk)).toEqual(both('Спасибо!\nУже оплачено: 400 ₽, к оплате 700 ₽'));
    send();
    pay(700_00, id);
    // The sentence is counted anew and not added twice: 400 + 700 ₽ are paid, so 300 ₽ of the new
    // 1 400 ₽ remain. Composing the text again below keeps it.
    change(desk, 5);
    expect(texts(desk)).toEqual(both('Спасибо!\nУже оплачено: 1 100 ₽, к оплате 300 ₽'));
    desk.tell({type: 'editsKept'});
    expect(texts(openDesk())).toEqual(texts(desk));
    desk.tell({type: 'introComposed'});
    expect(texts(desk)).toEqual(both('Итого: 1 400 ₽\nУже оплачено: 1 100 ₽, к оплате 300 ₽'));
  });

  it('is there on the next visit, until the draft is deleted', () => {
    const {desk, openDesk} = open();
    desk.tell({type: 'introTyped', text: 'Как договорились'});
    expect(texts(openDesk())).toEqual(['Как договорились', 'Как договорились']);
    desk.tell({type: 'introComposed'});
    change(desk, 5);
    desk.saveNow();
    expect(texts(openDesk())).toEqual(both('Итого: 1 400 ₽'));
    // The text goes with the draft, so a desk opened on the same id starts with an empty one.
    desk.tell({type: 'deletionConfirmed'});
    expect(openDesk().session().intro).toEqual({typed: ''});
  });
});

describe('markups', () => {
  it('are kept with the object and price the lines', () => {
    const {desk, db, site} = open();
    desk.tell({type: 'markupPicked', section: 'work', percent: 10});
    expect(desk.session().lines.map(line => line.price_billed)).toEqual([110_00, 990_00]);
    expect(desk.session()).toMatchObject({markup: {work: 10, material: 0}, dirty: true});
    // The markup is in the object's record at once, while the prices it gave the lines still wait
    // to be saved with the draft.
    expect(objectMarkup(db, site)).toEqual({work: 10, material: 0});
  });

  it('picked on a sent report stay on it, whatever is recorded before they are saved', () => {
    const {desk, db, site, deps, priced, work, send} = open();
    const prices = () => desk.session().lines.map(line => line.price_billed);
    send();
    // Set on the object after the bill went out, so the sent prices must not follow it.
    setObjectMarkup(db, site, 'work', 20, deps);
    desk.reload();
    expect(prices()).toEqual([100_00, 900_00]);
    desk.tell({type: 'markupPicked', section: 'work', percent: 10});
    work(priced('Лампа', 50_00), 1, '2026-04-01');
    desk.reload();
    // The lamp recorded later gets the 10 percent picked on the report, 50 ₽ becoming 55 ₽, and
    // not the 20 set on the object before.
    expect(prices()).toEqual([110_00, 990_00, 55_00]);
  });

  it('and changes that no sum can hold are not taken', () => {
    const {desk, db, site} = open();
    const before = desk.session();
    change(desk, 1e20);
    desk.tell({type: 'markupPicked', section: 'work', percent: 501});
    // The very same session object, so the refused changes left no trace: neither a quantity too
    // large to count in whole kopecks nor a markup of 501 percent.
    expect(desk.session()).toBe(before);
    expect(objectMarkup(db, site)).toEqual({work: 0, material: 0});
  });
});
