/*
 * A report sent as a link from one phone is followed on another that received a copy of its books.
 * onNewPhone sends from the old phone, copies the books and, unless told otherwise, asks the
 * server about open links once. The tests then act on the new phone's books and compare the
 * report's head, the queue of links to close and the page itself.
 */
import {expect, it} from 'vitest';
import {getReportHead} from '#/reports/records/records';
import {takeCopy} from '../../../tests/backup/copies';
import {openLinkedReport} from '../../../tests/server/linked-report';
import {testPhone} from '../../../tests/server/phone';
import {refreshLinkStatuses} from './link-answers';
import {flushLinkRevocations} from './link-closing';
import {pendingLinkRevocations} from './link-revocations';
import {acceptReport, MANUAL_ACCEPT, requestWithdrawal, sendReport} from './sent-reports';

const NUMBER = '+79000000001';

/** The books of a phone that is gone, on a new one that has looked at its open links or not yet. */
async function onNewPhone({signedIn = false, looks = true} = {}) {
  const old = await openLinkedReport();
  const {standIn, deps, id} = old;
  // Signing in has to come before the link is sent, so that the link belongs to the account and
  // not to this phone alone.
  if (signedIn) {
    const {signIn} = await testPhone(standIn, {contents: old});
    await signIn(NUMBER);
  }
  const url = await old.send();
  const phone = await testPhone(standIn, {contents: {deps}});
  // Copied after sending, so the new books already hold the link.
  takeCopy(old.db)(phone.db);
  const look = () => refreshLinkStatuses(phone.db, phone.client);
  if (looks) await look();
  const head = () => getReportHead(phone.db, id)!;
  // The later spread wins: db and client are those of the new phone.
  return {...old, ...phone, url, look, head};
}

it('a link that only the old phone can ask after is not taken for one that works', async () => {
  const {db, deps, id, head, url} = await onNewPhone();
  expect(head()).toMatchObject({format: 'link', link_url: url, link_status: null});
  acceptReport(db, id, deps);
  expect(head()).toMatchObject({accepted_by: MANUAL_ACCEPT});
});

type NewPhone = Awaited<ReturnType<typeof onNewPhone>>;

it.each<[string, (phone: NewPhone) => void, object]>([
  ['taken back', ({db, id, deps}) => requestWithdrawal(db, id, deps), {sent_at: null}],
  [
    'sent anew',
    ({db, id, deps}) => {
      const {period_from: from, period_to: to} = getReportHead(db, id)!;
      sendReport(db, id, {period: {from, to}, lines: [], format: 'pdf'}, deps);
    },
    {format: 'pdf'},
  ],
])('its report is %s at once, and nobody asks in vain to close it', async (_, act, after) => {
  const phone = await onNewPhone();
  act(phone);
  // With link_id gone and nothing queued, no later flush has this link to ask about.
  expect(phone.head()).toMatchObject({...after, link_id: null});
  expect(pendingLinkRevocations(phone.db)).toBe(0);
});

it('taken back before anybody knew, its report goes on until the user has heard of it', async () => {
  const {db, client, deps, id, head, url, opens} = await onNewPhone({looks: false});
  requestWithdrawal(db, id, deps);
  await flushLinkRevocations(db, client, deps);
  // The flush couldn't close the link, so the report is out again, now with an unknown status, and
  // the page still opens. The second withdrawal needs no flush.
  expect(head()).toMatchObject({format: 'link', link_status: null});
  expect([pendingLinkRevocations(db), await opens(url)]).toEqual([0, true]);
  requestWithdrawal(db, id, deps);
  expect(head()).toMatchObject({sent_at: null});
});

it('the account that sent it gives it back', async () => {
  const phone = await onNewPhone({signedIn: true});
  const {db, client, deps, id, standIn, url, head, look, opens} = phone;
  expect(head()).toMatchObject({link_status: null});
  await phone.signIn(NUMBER);
  await standIn.commentOnLink(url, 'Нина', 'Розеток три, а не четыре');
  await look();
  expect(head()).toMatchObject({link_status: 'active'});
  expect(head().comments_json).toContain('Розеток три');
  // Now that the account may ask for it, withdrawing goes through the queue and the flush really
  // closes the page.
  requestWithdrawal(db, id, deps);
  await flushLinkRevocations(db, client, deps);
  expect(await opens(url)).toBe(false);
});
