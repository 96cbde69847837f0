/*
 * The tests change the books behind an open report desk and check what the desk shows, sends and
 * saves afterwards. open gives a draft and a way to open any number of desks on it, all over one
 * database and one clock. A desk learns of outside changes when it is reloaded or when its press
 * finds them, and the user's unsaved edits are laid over what was read anew. The clock matters,
 * since readAt separates work that a version has seen from work recorded after it.
 */
import {describe, expect, it, vi} from 'vitest';
import {extraLine, overrideLinePrice} from '#/domain';
import {getHomeMoney} from '#/ledger/money/home-money';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {addLine, replaceLine, withoutLine} from '#/reports/editor/line-changes';
import {startLines} from '#/reports/lines/draft-lines';
import type {EditedLine, UnsavedEdits} from '#/reports/lines/edited-lines';
import {billedLines} from '#/reports/lines/edited-lines';
import {createReport, deleteDraft, getReportHead} from '#/reports/records/records';
import {sendAndAccept, sendReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import type {ReportDesk, SeenReport} from './task-runner';
import {openReportDesk} from './task-runner';

const PERIOD = {from: '2026-03-10', to: '2026-04-05'};
const APRIL = {from: '2026-04-01', to: '2026-04-30'};

/** A draft of ten sockets and a panel, 4 400 ₽. */
function open() {
  const books = openReportBooks();
  const {db, deps, site, priced, work} = books;
  const socket = priced('Розетка', 350_00);
  work(socket, 10);
  work(priced('Щит', 900_00), 1);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const tellChanged = vi.fn();
  // Each call is another screen on the same report. returned carries unsaved edits from an earlier
  // one.
  const openScreen = (returned?: UnsavedEdits) =>
    openReportDesk(db, {objectId: site, id, returned}, deps, {...quietScreen(), tellChanged});
  let minute = 0;
  // Each call is one minute on from the last, so no two moments are equal; the count is good for
  // 59 calls in a test.
  const later = () => deps.at(`2026-04-05T09:${String(++minute).padStart(2, '0')}:00.000Z`);
  /** Work for 7 000 ₽, on another screen. */
  const workMore = () => {
    // A minute before and a minute after, so the record shares its time neither with an earlier
    // reading nor with the next one.
    later();
    work(socket, 20, '2026-04-05');
    later();
  };
  // Built from what press gave and not from the desk as it is now, so a test can change the books
  // between the press and the sending.
  const versionOf = ({session, readAt}: SeenReport) => ({
    ...{period: PERIOD, lines: billedLines(session), readAt},
    format: 'pdf' as const,
  });
  const send = (desk: ReportDesk) => {
    // press gives null if the books have changed since the desk last read them, so reload the desk
    // before calling this after such a change.
    sendReport(db, id, versionOf(desk.press()!), deps);
    desk.reload();
  };
  const head = () => getReportHead(db, id);
  return {...books, id, socket, tellChanged, openScreen, later, workMore, versionOf, send, head};
}

const bill = (desk: ReportDesk) =>
  billedLines(desk.session()).map(
    line => `${line.name} ${line.qty_billed} × ${line.price_billed / 100}`,
  );

const named = (desk: ReportDesk, name: string) =>
  desk.session().lines.find(line => line.name === name)!;

function edit(desk: ReportDesk, change: (lines: readonly EditedLine[]) => EditedLine[]): void {
  desk.tell({type: 'linesEdited', lines: change(desk.session().lines)});
}

function reprice(desk: ReportDesk, name: string, price: number): void {
  edit(desk, lines => replaceLine(lines, overrideLinePrice(named(desk, name), price)));
}

describe('work recorded while a report stands open', () => {
  it('is on the bill once its screen is back, and then in the debt and the revenue', () => {
    const {db, deps, id, site, openScreen, workMore, versionOf} = open();
    const desk = openScreen();
    workMore();
    desk.reload();
    expect(bill(desk)).toEqual(['Розетка 30 × 350', 'Щит 1 × 900']);
    sendAndAccept(db, id, versionOf(desk.press()!), deps);
    // 30 sockets at 350 ₽ and the panel at 900 ₽ are 11 400 ₽ of debt. The revenue of April has
    // only the 7 000 ₽ recorded on the fifth, as the rest was done earlier.
    expect(getObjectFinance(db, site)).toMatchObject({debt: 11_400_00, unbilled: 0});
    expect(getHomeMoney(db, APRIL)).toMatchObject({revenue: 7_000_00});
  });

  it('is shown before anything goes out', () => {
    const {openScreen, workMore, tellChanged} = open();
    const desk = openScreen();
    workMore();
    // The first press sends nothing: it takes in the new work and tells the new total, so the user
    // sees 11 400 ₽ before the customer does. The second finds nothing new and goes through, with
    // the later reading time.
    expect(desk.press()).toBeNull();
    expect(tellChanged.mock.calls).toEqual([[11_400_00]]);
    expect(desk.press()).toMatchObject({readAt: '2026-04-05T09:02:00.000Z'});
  });

  it('after the press is not billed yet, and stays to be billed', () => {
    const {db, deps, id, site, openScreen, workMore, versionOf, later} = open();
    const desk = openScreen();
    later();
    // The version is fixed at 09:01 and the work comes in at 09:02. The bill goes out for 4 400 ₽,
    // and its readAt keeps the later 7 000 ₽ from being taken as left out on purpose.
    const pressed = versionOf(desk.press()!);
    workMore();
    sendReport(db, id, pressed, deps);
    expect(getObjectFinance(db, site)).toMatchObject({debt: 4_400_00, unbilled: 7_000_00});

    desk.sent({...desk.session()});
    // Now that the report is sent, the desk finds the later work at the next press and holds back
    // again. Keeping the edits then brings that work into the bill and out of what is unbilled.
    expect(desk.press()).toBeNull();
    desk.tell({type: 'editsKept'});
    expect(getObjectFinance(db, site)).toMatchObject({debt: 11_400_00, unbilled: 0});
  });
});

it('edits of a sent report that the app ended with come back to it, and to no customer', () => {
  const {openScreen, send, workMore, head} = open();
  const ended = openScreen();
  send(ended);
  reprice(ended, 'Щит', 1_000_00);
  edit(ended, lines => addLine(lines, extraLine('Скидка', 'усл', 1, -500_00)));
  // Through JSON and back, as edits must survive being written down when the app ends; anything
  // that JSON drops would be missing here.
  const kept = JSON.parse(JSON.stringify(ended.unsaved())) as UnsavedEdits;
  workMore();

  const desk = openScreen(kept);
  expect(desk.session().dirty).toBe(true);
  // The edits come back on top of the work recorded in the meantime: 30 sockets from the books,
  // the panel's price and the discount from the user. The stored bill stays at 4 400 ₽ until he
  // keeps them.
  expect(bill(desk)).toEqual(['Розетка 30 × 350', 'Щит 1 × 1000', 'Скидка 1 × -500']);
  expect(head()).toMatchObject({total_billed: 4_400_00, edited_at: null});
  // Drops the edits, not the new work: the sockets stay at 30, and the panel goes back to 900 ₽.
  desk.tell({type: 'startedOver'});
  expect(desk.session().dirty).toBe(false);
  expect(bill(desk)).toEqual(['Розетка 30 × 350', 'Щит 1 × 900']);

  // Another screen with the same edits, as the last one has dropped them: 10 500, 1 000 and -500 ₽
  // are 11 000 ₽.
  openScreen(kept).tell({type: 'editsKept'});
  expect(head()).toMatchObject({total_billed: 11_000_00});
});

describe('a report that is open twice', () => {
  it('shows on both screens what is saved on one', () => {
    const {openScreen, send, later, head} = open();
    // Both are open before anything is changed, so the older one can know of the new dates and
    // price only by its reload.
    const [older, newer] = [openScreen(), openScreen()];
    later();
    newer.tell({type: 'datesTyped', to: '04.04.2026'});
    reprice(newer, 'Щит', 1_000_00);
    newer.saveNow();
    older.reload();
    expect(older.session()).toMatchObject({to: '04.04.2026', dirty: false});
    expect(bill(older)).toEqual(['Розетка 10 × 350', 'Щит 1 × 1000']);

    send(newer);
    // The same once more after sending, where edits are stored by editsKept and not by saveNow.
    edit(newer, lines => addLine(lines, extraLine('Доставка', 'усл', 1, 500_00)));
    newer.tell({type: 'editsKept'});
    older.reload();
    expect(older.session()).toMatchObject({dirty: false, head: {total_billed: 5_000_00}});
    expect(bill(older)).toEqual(['Розетка 10 × 350', 'Щит 1 × 1000', 'Доставка 1 × 500']);
    expect(head()).toEqual(older.session().head);
  });

  it('keeps what is typed on one, and takes all else from the other', () => {
    const {openScreen, send, workMore} = open();
    const first = openScreen();
    edit(first, lines => addLine(lines, extraLine('Доставка', 'усл', 1, 500_00)));
    send(first);
    const [older, newer] = [openScreen(), openScreen()];
    // The two screens edit different things. The older one changes the sockets' price and drops
    // the delivery, the newer one changes the panel and adds a line, and the newer one saves
    // first.
    reprice(older, 'Розетка', 400_00);
    edit(older, lines => withoutLine(lines, named(older, 'Доставка').uid));
    const {uid} = named(older, 'Розетка');

    reprice(newer, 'Щит', 1_000_00);
    edit(newer, lines => addLine(lines, extraLine('Вывоз', 'усл', 1, 300_00)));
    newer.tell({type: 'editsKept'});
    workMore();
    older.reload();
    expect(older.session().dirty).toBe(true);
    // The line must keep its uid through the reload, or whatever refers to it by uid would lose
    // it.
    expect(named(older, 'Розетка').uid).toBe(uid);
    // Each change has its place: the older screen's price and its removed delivery, the newer
    // one's panel and added line, and the quantity of 30 from the books.
    const merged = ['Розетка 30 × 400', 'Щит 1 × 1000', 'Вывоз 1 × 300'];
    expect(bill(older)).toEqual(merged);

    older.tell({type: 'editsKept'});
    newer.reload();
    expect([bill(newer), newer.session().dirty]).toEqual([merged, false]);
  });

  it('is gone on both once it is deleted on one', () => {
    const {db, deps, id, openScreen, tellChanged} = open();
    const desk = openScreen();
    // An unsaved edit, to show that it goes with the report and does not keep the desk dirty.
    reprice(desk, 'Щит', 1_000_00);
    deleteDraft(db, id, deps);
    expect(desk.press()).toBeNull();
    expect(desk.session()).toMatchObject({head: null, dirty: false});
    // press gives null here too, but there is no new total to tell.
    expect(tellChanged).not.toHaveBeenCalled();
  });
});
