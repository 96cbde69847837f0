/*
 * These tests look at the time between asking the server for a report's link and getting the
 * answer. linking opens a report and stops the server's answer midway; a test then does something
 * to the report, releases the answer and awaits the link. If the report has changed in a way the
 * link does not carry, the link has to be cancelled and revoked, and the change stays. Otherwise
 * the report is stored as sent by that link.
 */
import {describe, expect, it} from 'vitest';
import {overrideLinePrice} from '#/domain';
import {startLines} from '#/reports/lines/draft-lines';
import {billedLines} from '#/reports/lines/edited-lines';
import {createReport, deleteDraft, getReportHead} from '#/reports/records/records';
import {pendingLinkRevocations} from '#/reports/sending/link-revocations';
import {isLinkUnderWay} from '#/reports/sending/links-under-way';
import {sendReportLink} from '#/reports/sending/report-links';
import {sendAndAccept, sendReport, withdrawReport} from '#/reports/sending/sent-reports';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import type {ReportDesk} from './task-runner';
import {openReportDesk} from './task-runner';
import {billedModel} from './transitions';

const MAKING = 'POST /reports';
const CANCELLED = 'Пока готовилась ссылка, отчёт изменился, и она отменена';
const PERIOD = {from: '2026-03-10', to: '2026-04-05'};

/** A draft of 350 ₽ on its screen, and a server that holds the answer to the link. */
async function linking({sent = false} = {}) {
  const books = openReportBooks();
  const {db, deps, site, priced, work} = books;
  work(priced('Розетка', 350_00), 1);
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const standIn = testStandIn(deps);
  const {client} = await testPhone(standIn, {contents: {db, deps}});
  const openScreen = () => openReportDesk(db, {objectId: site, id}, deps, quietScreen());
  const press = (desk: ReportDesk) => {
    // What was on the screen at the press is what the link carries. The same session goes to
    // desk.linked, so the desk can tell later typing from what was sent.
    const pressed = desk.session();
    const version = {
      reportId: id,
      period: PERIOD,
      lines: billedLines(pressed),
      model: billedModel(pressed)!,
      photo: (uri: string) => ({uri, name: 'photo.jpg', type: 'image/jpeg'}),
    };
    return desk.linked(pressed, () => sendReportLink(db, client, version, deps));
  };
  const version = () => ({period: PERIOD, lines: billedLines(desk.session())});
  const desk = openScreen();
  // Sent as a PDF first, so the link is a new version of a report the customer already has.
  if (sent) {
    sendReport(db, id, {...version(), format: 'pdf'}, deps);
    desk.reload();
  }
  // The hold has to be in place before the press, or the answer could come through. Waiting for
  // arrived then makes sure that the server has the request before a test goes on.
  const answer = standIn.faults.hold(MAKING);
  const link = press(desk);
  await answer.arrived;
  const head = () => getReportHead(db, id);
  const revoked = async (link: number) => (await client.reportLinkStatus(link)).status;
  // The link is given back inside an object and still pending. Returned on its own, the async
  // function would wait for it, and it cannot settle before the answer is released.
  return {...books, id, standIn, desk, answer, link, openScreen, press, head, version, revoked};
}

type Linking = Awaited<ReturnType<typeof linking>>;

function reprice(desk: ReportDesk, price: number): void {
  const [line] = desk.session().lines;
  desk.tell({type: 'linesEdited', lines: [overrideLinePrice(line!, price)]});
}

/**
 * A row holds what happens meanwhile, whether the report was sent before, the act itself, and what
 * must be in the stored report afterwards, with null for a report that is gone.
 */
const STORIES: [string, boolean, (crossing: Linking) => void, object | null][] = [
  [
    'a new price',
    false,
    ({openScreen}) => {
      // A second screen of the same report, whose leaving saves the new price while the first one
      // still waits for its link.
      const again = openScreen();
      reprice(again, 400_00);
      again.tell({type: 'leaving'});
    },
    {sent_at: null, total_billed: 400_00},
  ],
  [
    'an acceptance in words',
    false,
    ({db, id, deps, version}) =>
      sendAndAccept(db, id, {...version(), format: 'verbal'}, deps, 'на словах'),
    {format: 'verbal', accepted_by: 'на словах', link_id: null},
  ],
  ['a withdrawal', true, ({db, id, deps}) => withdrawReport(db, id, deps), {sent_at: null}],
  ['a deletion', false, ({db, id, deps}) => deleteDraft(db, id, deps), null],
];

describe('while a link is on its way', () => {
  it.each(STORIES)('%s stays, and the link is revoked', async (_, sent, cross, expected) => {
    const crossing = await linking({sent});
    const {db, answer, link, head, revoked} = crossing;
    // Done between the request and its answer, so the stored report no longer matches the pressed
    // version when the link arrives.
    cross(crossing);
    answer.release();
    await expect(link).rejects.toThrow(CANCELLED);
    if (expected) expect(head()).toMatchObject(expected);
    else expect(head()).toBeNull();
    // The server did make the link, so cancelling on the phone is not enough: it must be revoked
    // there, with no revocation left waiting here.
    expect([await revoked(1), pendingLinkRevocations(db)]).toEqual(['revoked', 0]);
  });

  it('no other screen of the report makes a second', async () => {
    const {db, id, standIn, answer, link, openScreen, press, head} = await linking();
    expect(isLinkUnderWay(db, id)).toBe(true);
    // The mark of a link under way belongs to the report and not to the desk, so a screen opened
    // later is refused as well. The single request counted below shows that it never reached the
    // server.
    await expect(press(openScreen())).rejects.toThrow('Ссылка на этот отчёт уже готовится');
    answer.release();
    const link_url = await link;
    expect(head()).toMatchObject({format: 'link', link_url});
    expect(standIn.requests(MAKING)).toHaveLength(1);
    // Cleared once the link is stored, or the report could not be sent by link again.
    expect(isLinkUnderWay(db, id)).toBe(false);
  });

  it('what is typed as it arrives are unsaved edits of a sent report', async () => {
    const {desk, answer, link, head} = await linking();
    // Typed on the screen that waits, and not saved. Unlike a saved price it does not cancel the
    // link: the report goes out at 350 ₽, and 400 ₽ stay on the screen as an edit.
    reprice(desk, 400_00);
    answer.release();
    await link;
    expect(head()).toMatchObject({format: 'link', total_billed: 350_00});
    expect(desk.session()).toMatchObject({dirty: true, lines: [{price_billed: 400_00}]});
  });

  it('the edits that it carries can be saved', async () => {
    const {desk, answer, link, press, head, standIn} = await linking({sent: true});
    answer.release();
    await link;
    // Changed before the second press, so this link carries the 400 ₽ itself.
    reprice(desk, 400_00);
    const next = standIn.faults.hold(MAKING);
    const renewed = press(desk);
    await next.arrived;
    // Saves just what the link under way carries, so the link still holds when it arrives.
    // edited_at is null at the end because the customer's version and the stored one are the same.
    desk.tell({type: 'editsKept', leaving: true});
    next.release();
    const link_url = await renewed;
    expect(head()).toMatchObject({total_billed: 400_00, link_url, edited_at: null});
  });
});

it('a link whose answer is lost leaves the report to be sent again', async () => {
  const {desk, answer, link, press, head, standIn} = await linking();
  answer.release();
  await link;
  // The report with its first link in place, to compare with after the failure.
  const before = head();
  // The request fails for the phone as a network error. The stored report must stay as it was, and
  // the mark of a link under way must be gone, or the next press would be refused.
  standIn.faults.loseAnswer(MAKING);
  await expect(press(desk)).rejects.toMatchObject({kind: 'network'});
  expect(head()).toEqual(before);
  const link_url = await press(desk);
  expect(head()).toMatchObject({link_url});
});
