/*
 * Checks the life of a report link end to end: sending it, asking what the customer answered,
 * revoking it, and keeping two synced phones in agreement about it. The first two groups drive one
 * set of books through the helpers of openLinkedReport, and the third builds two phones of the
 * same owner on one test server. A typical case sends, lets the customer act on the server,
 * refreshes or syncs, then compares the report heads in the books with whether the address still
 * opens. Order matters throughout: a new link can leave the old one in a queue of revocations
 * until a flush, and the clocks are moved by hand so that rival versions get distinct times.
 */
import {describe, expect, it, test} from 'vitest';
import {extraLine, jsonBytes, localDay} from '#/domain';
import {parseComments} from '#/ledger/bills/link-comments';
import {storedLines} from '#/ledger/bills/stored-lines';
import {createOutput} from '#/ledger/output/outputs';
import {createReport, getReportHead, saveDraft, saveSentEdits} from '#/reports/records/records';
import type {Restore} from '../../../tests/backup/copies';
import {takeCopy} from '../../../tests/backup/copies';
import {SAMPLE_REPORT} from '../../../tests/books/sample-report';
import type {ControlledStandIn} from '../../../tests/server/controls';
import {crewOwner, OWNER} from '../../../tests/server/crew';
import {openLinkedReport} from '../../../tests/server/linked-report';
import {JPEG} from '../../../tests/server/pictures';
import {testStandIn} from '../../../tests/server/stand-in';
import {settledClashes} from '#/sync/pass/rivals/settled-clashes';
import {syncingPhone} from '../../../tests/sync/syncing-phone';
import {refreshLinkStatuses} from './link-answers';
import {flushLinkRevocations} from './link-closing';
import {keepLinksInUse, pendingLinkRevocations} from './link-revocations';
import {sendReportLink, shareText} from './report-links';
import type {SentVersion} from './sent-reports';
import {acceptReport, MANUAL_ACCEPT, requestWithdrawal, sendReport} from './sent-reports';

/**
 * Serves as both the dates and the billed period of a second report, so that one refresh has two
 * links to ask about.
 */
const APRIL = {from: '2026-04-01', to: '2026-04-05'};
/**
 * Requests are matched as method plus path, so the anchor at the start picks the calls that close
 * a link and leaves the POST that opens one alone.
 */
const REVOKING = /^DELETE \/reports/;
/**
 * Anchored at the end, because the id of the link stands somewhere before it and differs from test
 * to test.
 */
const ASKING = /status$/;

describe('sending a link', () => {
  it('makes the bill a debt, and takes the first twelve photos along', async () => {
    const {db, standIn, send, head} = await openLinkedReport();
    const url = await send({photos: Array<string>(20).fill('wall.jpg')});
    const link = {link_url: url, link_status: 'active'};
    // The amount is the plain number 100000, grouped so that its last two digits stand apart; 5_00
    // further down is 500 in the same unit.
    expect(head()).toMatchObject({format: 'link', total_billed: 1_000_00, ...link});
    // A first link replaces none, so nothing may be queued for closing.
    expect(pendingLinkRevocations(db)).toBe(0);
    // Twenty photos went in and the page shows twelve, so the limit cuts the list instead of
    // refusing the bill.
    expect((await (await standIn.fetch(url)).text()).match(/<img/g)).toHaveLength(12);
  });

  it('names the photos that can not be read, and goes without them if it may', async () => {
    const {files, standIn, send, head} = await openLinkedReport();
    const before = head();
    // From here one of the two photos is readable and the other is not, which tells a partial
    // failure from a total one.
    files.delete('wall.jpg');
    files.set('door.jpg', JPEG);
    const photos = ['door.jpg', 'wall.jpg'];
    // Without a second argument an unreadable photo stops the sending. The message counts from one
    // in the order given: wall.jpg is the second of two.
    await expect(send({photos})).rejects.toThrow('фото 2 из 2');
    // The second argument is asked whether to go on without the unreadable photos. Rejecting means
    // no, and its own error reaches the caller unchanged.
    await expect(send({photos}, () => Promise.reject(new Error('No')))).rejects.toThrow('No');
    expect(head()).toEqual(before);

    const named: unknown[] = [];
    // Resolving means yes. push returns the new length, and void drops it, so the promise carries
    // no value. The list gets one entry per call, hence the nested array expected below: one call,
    // naming one photo.
    const url = await send({photos}, uris => Promise.resolve(void named.push(uris)));
    expect(named).toEqual([['wall.jpg']]);
    expect((await (await standIn.fetch(url)).text()).match(/<img/g)).toHaveLength(1);
  });

  it('anew drops the answers and closes the old one, at the latest with the next flush', async () => {
    const {db, deps, client, standIn, id, send, head, refresh, opens} = await openLinkedReport();
    const first = await send();
    await standIn.acceptLink(first, 'Анна');
    // Brings the acceptance into the books before the next send. An acceptance not yet heard of
    // would make that send refuse, as the table further down shows, and there would be no stored
    // answer to drop.
    await refresh();
    const second = await send();
    expect(head()).toMatchObject({accepted_at: null, accepted_by: null, comments_json: null});
    expect(await opens(first)).toBe(false);

    // Loses the request that should close the second link. The third send must succeed regardless,
    // leaving one revocation queued and the second link still open until the flush repeats the
    // request.
    standIn.faults.dropRequest(REVOKING);
    const third = await send();
    expect([pendingLinkRevocations(db, id), await opens(second)]).toEqual([1, true]);
    await flushLinkRevocations(db, client, deps);
    expect([await opens(second), await opens(third)]).toEqual([false, true]);
  });

  it('changes nothing when the server fails', async () => {
    const {standIn, send, head} = await openLinkedReport();
    const before = head();
    // The report is posted before the books are touched, so losing that request has to leave the
    // head exactly as it was.
    standIn.faults.dropRequest('POST /reports');
    await expect(send()).rejects.toMatchObject({kind: 'network'});
    expect(head()).toEqual(before);
  });

  // Each row gives the end of the test's name, what happens between the two sends, and the error
  // expected from the second one.
  it.each<[string, (standIn: ControlledStandIn, url: string) => unknown, object]>([
    [
      'the customer has accepted the old one unheard',
      (standIn, url) => standIn.acceptLink(url, 'Анна'),
      {message: expect.stringContaining('отчёт изменился, и она отменена') as string},
    ],
    [
      'the server can not say whether he has',
      ({faults}) => faults.dropRequest(ASKING),
      {kind: 'network'},
    ],
  ])('anew waits for the user while %s', async (_, happens, refusal) => {
    const {standIn, send, head, refresh, opens} = await openLinkedReport();
    const url = await send();
    // One row returns a promise and the other does not; await takes both.
    await happens(standIn, url);
    // The changed price would show up in the total if the refused send had written anything, so
    // the old total and the old address together prove that it stopped in time.
    await expect(send({price: 5_00})).rejects.toMatchObject(refusal);
    expect(head()).toMatchObject({link_url: url, total_billed: 1_000_00});
    expect(await opens(url)).toBe(true);
    // Once the answer is in the books the user has had a chance to see it, and the very same send
    // goes through. The send is awaited before head() is read, so the comparison is with the new
    // address.
    await refresh();
    expect(await send({price: 5_00})).toBe(head().link_url);
  });

  it('that the books refuse closes the new link and keeps the old', async () => {
    const {client, site, report, send, head, opens} = await openLinkedReport();
    const url = await send();
    const before = head();
    // A second report, already sent, takes 31 March to 2 April at the same site. The server knows
    // nothing of the overlap, so the refusal comes from the books after the new link was opened.
    report(site, ['2026-03-31', '2026-04-02'], {sent_at: before.sent_at});
    await expect(send({price: 5_00})).rejects.toThrow('Период пересекается');
    expect(head()).toEqual(before);
    expect(await opens(url)).toBe(true);
    // Relies on the test server numbering links one after another: the id after the old one
    // belongs to the link just opened, which must have been revoked again.
    expect(await client.reportLinkStatus(before.link_id! + 1)).toMatchObject({status: 'revoked'});
  });
});

describe('asking after the links of an object', () => {
  it('brings acceptance and comments, and ends when the link has', async () => {
    const {deps, standIn, send, head, refresh} = await openLinkedReport();
    // The result counts the reports that got an answer; with no link sent yet there is nothing to
    // ask.
    expect(await refresh()).toBe(0);
    const url = await send();
    await standIn.commentOnLink(url, 'Анна', 'Спасибо');
    await standIn.acceptLink(url, 'Анна');
    // Taken before the clock moves, so that the check below tells the time of the acceptance from
    // the time at which the phone heard of it.
    const accepted_at = deps.now();
    // Late enough for the link to have run out. The first refresh still collects the answers along
    // with the expired status, and the second sends no request, since a link that has ended is not
    // asked after again.
    deps.at('2026-05-05T09:00:00.000Z');
    expect([await refresh(), await refresh()]).toEqual([1, 0]);
    expect(standIn.requests(ASKING)).toHaveLength(1);
    expect(head()).toMatchObject({accepted_by: 'Анна', accepted_at, link_status: 'expired'});
    expect(parseComments(head().comments_json)).toMatchObject([{author: 'Анна', text: 'Спасибо'}]);
  });

  it('stores the newest comments that a synced record can hold, whatever the server sends', async () => {
    const {standIn, send, head, refresh} = await openLinkedReport();
    await send();
    // Each text holds 2000 Cyrillic letters of two bytes in UTF-8, so forty comments come to about
    // 160000 bytes, far above the 65536 checked below. The seconds run from 10 to 49, which keeps
    // them two digits wide and in ascending order.
    const comments = Array.from({length: 40}, (_, n) => ({
      ...{author: 'Анна', text: `${n}: ${'я'.repeat(2000)}`},
      created_at: `2026-04-05T09:00:${n + 10}Z`,
    }));
    const unanswered = {accepted_by: null, accepted_at: null};
    // Replaces the server's answer, so that the limit has to be kept by the phone and not by the
    // server.
    standIn.faults.answer(ASKING, 200, {status: 'active', ...unanswered, comments});
    await refresh();
    const stored = parseComments(head().comments_json);
    // Compares with the tail of the list: the oldest comments are the ones to go. An empty result
    // would fail too, since slice(-0) returns all forty.
    expect(stored).toEqual(comments.slice(-stored.length));
    // About sixteen such comments can fit at most, so more than ten shows that the trimming does
    // not throw away much more than it must.
    expect(stored.length).toBeGreaterThan(10);
    expect(jsonBytes(head())).toBeLessThan(65_536);
  });

  it('goes on after one that fails', async () => {
    const {standIn, site, report, send, refresh} = await openLinkedReport();
    await send();
    await send({reportId: report(site, [APRIL.from, APRIL.to]), period: APRIL});
    // The answer lacks the comments and other fields, so one of the two reports fails. The refresh
    // must neither throw nor stop there, and counts the other one.
    standIn.faults.answer(ASKING, 200, {status: 'accepted'});
    expect(await refresh()).toBe(1);
  });

  it('keeps an acceptance that was marked while the answer was on its way', async () => {
    const {db, deps, standIn, id, send, head, refresh} = await openLinkedReport();
    await standIn.commentOnLink(await send(), 'Анна', 'Спасибо');
    // Keeps the answer back after the request has reached the server, which opens a gap in which
    // the books can change.
    const answer = standIn.faults.hold(ASKING);
    // Deliberately not awaited: it can not finish before the answer is released. Waiting for
    // arrived first makes sure that the question went out before the acceptance was marked.
    const asking = refresh();
    await answer.arrived;
    acceptReport(db, id, deps);
    answer.release();
    await asking;
    // The late answer knows of no acceptance, yet it may not blank the one marked by hand. Its
    // comment is still stored, so the answer is merged and not thrown away as a whole.
    expect(head().accepted_by).toBe(MANUAL_ACCEPT);
    expect(parseComments(head().comments_json)).toHaveLength(1);
  });

  it('leaves a report alone that has another link by then', async () => {
    const {standIn, send, head, refresh} = await openLinkedReport();
    await standIn.commentOnLink(await send(), 'Анна', 'Спасибо');
    const answer = standIn.faults.hold(ASKING);
    const asking = refresh();
    await answer.arrived;
    // The report now has a new link, while the held answer speaks of the old one. Writing it would
    // put the old link's comment on the new version.
    await send();
    const renewed = head();
    answer.release();
    await asking;
    expect(head()).toEqual(renewed);
  });
});

describe('on two devices of the owner', () => {
  // Sends one bill of 100_00 as a link from the first phone and lets the second phone sync it, so
  // both start from the same version. The returned helpers take a phone, and heads() lists the
  // first phone's books before the second's.
  async function openTwo() {
    const standIn = testStandIn();
    const owner = await crewOwner(standIn);
    const {db, deps, client, house, push} = owner;
    const lines = [extraLine('Доставка', 'усл', 1, 100_00)];
    const reportId = createReport(db, house.id, () => lines, deps);
    const {period_from: from, period_to: to} = getReportHead(db, reportId)!;
    const model = {...SAMPLE_REPORT, photos: []};
    // The model has no photos, so the photo callback has nothing to deliver and an empty object
    // will do.
    const bill = {reportId, period: {from, to}, lines, model, photo: () => ({}) as never};
    const url = await sendReportLink(db, client, bill, deps);
    // Has to come before the second phone's sync, or that phone would not receive the report.
    await push();
    const second = await syncingPhone(standIn);
    await second.sync();
    // Sets both clocks to the first phone's time plus a minute. That orders the next change after
    // the earlier ones, and it also undoes any difference between the two clocks.
    const passMinute = () => {
      const now = new Date(Date.parse(deps.now()) + 60_000).toISOString();
      for (const phone of [owner, second]) phone.deps.at(now);
    };
    const look = (phone: typeof second) => {
      // Time passes before the question, so what is heard gets a later time than the edits made so
      // far. Several tests below depend on that: a later reading must not beat an earlier edit.
      passMinute();
      return refreshLinkStatuses(phone.db, phone.client, house.id);
    };
    const flush = (phone: typeof second) =>
      flushLinkRevocations(phone.db, phone.client, phone.deps);
    const heads = () => [db, second.db].map(books => getReportHead(books, reportId));
    const opens = async (link: string) => (await standIn.fetch(link)).ok;
    const phones = {standIn, owner, second, passMinute, look, flush};
    return {...phones, reportId, bill, url, heads, opens};
  }

  /** A new phone that has looked at the links before anybody signs in. */
  async function foundCopy(
    {standIn, owner, reportId}: Awaited<ReturnType<typeof openTwo>>,
    restore: Restore,
  ) {
    const found = await syncingPhone(standIn);
    // Signs out before the copy goes in, so the restored books are first used without a session.
    await found.client.authLogout();
    restore(found.db);
    found.deps.at(owner.deps.now());
    // Without an object id the question is not limited to one object. Signed out, the phone can
    // not learn the state of the link, and the status in its books becomes null instead of staying
    // active.
    await refreshLinkStatuses(found.db, found.client);
    expect(getReportHead(found.db, reportId)).toMatchObject({link_status: null});
    return found;
  }

  it('an acceptance that both have heard of is no clash', async () => {
    const {standIn, owner, second, url, look, heads} = await openTwo();
    await standIn.acceptLink(url, 'Анна');
    for (const phone of [owner, second]) await look(phone);
    // The first phone syncs twice, because what the second one pushes can reach it only on a later
    // pass.
    for (const phone of [owner, second, owner]) expect((await phone.sync()).kind).toBe('done');
    expect(heads()).toMatchObject([{accepted_by: 'Анна'}, {accepted_by: 'Анна'}]);
  });

  it('a look at the object undoes no withdrawal', async () => {
    const {owner, second, reportId, look, heads} = await openTwo();
    requestWithdrawal(second.db, reportId, second.deps);
    // The request alone only notes the wish; the flush closes the link on the server and takes the
    // bill back.
    await flushLinkRevocations(second.db, second.client, second.deps);
    expect((await second.sync()).kind).toBe('done');
    // The first phone has not synced and still believes the report is sent. Its look finds a
    // closed link and is later than the withdrawal, but it may not bring the bill back.
    await look(owner);
    for (const phone of [owner, second]) expect((await phone.sync()).kind).toBe('done');
    expect(heads()).toMatchObject([{sent_at: null}, {sent_at: null}]);
  });

  it('a withdrawal that waits for the network undoes no later version', async () => {
    const {owner, second, reportId, look, heads} = await openTwo();
    // Noted but not flushed, as if the phone were offline. By the time its flush runs, the other
    // phone has sent a PDF over the link, and the withdrawal must not hit that newer version.
    requestWithdrawal(owner.db, reportId, owner.deps);
    await look(second);
    const lines = [extraLine('Доставка', 'усл', 1, 200_00)];
    const {period_from: from, period_to: to} = heads()[1]!;
    sendReport(second.db, reportId, {period: {from, to}, lines, format: 'pdf'}, second.deps);
    await flushLinkRevocations(second.db, second.client, second.deps);
    await second.sync();
    await look(second);
    await flushLinkRevocations(owner.db, owner.client, owner.deps);
    for (const phone of [owner, second]) await phone.sync(true);
    const latest = {format: 'pdf', total_billed: 200_00};
    expect(heads()).toMatchObject([latest, latest]);
  });

  it('an acceptance that one has heard of undoes no edit on the other', async () => {
    const {standIn, owner, second, reportId, url, look, heads} = await openTwo();
    second.deps.at('2026-03-10T09:00:30.000Z');
    saveSentEdits(second.db, reportId, [extraLine('Доставка', 'усл', 1, 200_00)], second.deps);
    await standIn.acceptLink(url, 'Анна');
    await look(owner);
    // After these passes just the edit is asserted. The acceptance is required on both phones only
    // after the first phone has looked again.
    for (const phone of [second, owner, second]) await phone.sync(true);
    expect(heads()).toMatchObject([{total_billed: 200_00}, {total_billed: 200_00}]);
    await look(owner);
    for (const phone of [owner, second]) expect((await phone.sync()).kind).toBe('done');
    const edited = {total_billed: 200_00, accepted_by: 'Анна'};
    expect(heads()).toMatchObject([edited, edited]);
  });

  it('an acceptance outlasts a copy that was made before it', async () => {
    const {standIn, owner, second, url, look, heads} = await openTwo();
    // The copy is taken before the acceptance. Restoring it makes the first phone forget something
    // the server already has, and the next sync must bring that back instead of pushing the older
    // state over it.
    const restore = takeCopy(owner.db);
    await standIn.acceptLink(url, 'Анна');
    await look(owner);
    await owner.sync();
    restore();
    for (const phone of [owner, second]) expect((await phone.sync()).kind).toBe('done');
    expect(heads()).toMatchObject([{accepted_by: 'Анна'}, {accepted_by: 'Анна'}]);
  });

  // Each row gives a name, what the first phone hears after the copy was made, and what all three
  // phones must show in the end.
  it.each<[string, (story: Awaited<ReturnType<typeof openTwo>>) => unknown, object]>([
    ['no word yet', () => {}, {link_status: 'active', accepted_by: null}],
    [
      'an acceptance',
      async ({standIn, owner, url, look}) => {
        await standIn.acceptLink(url, 'Анна');
        await look(owner);
      },
      {accepted_by: 'Анна'},
    ],
    [
      'a comment',
      async ({standIn, owner, url, look}) => {
        await standIn.commentOnLink(url, 'Анна', 'Спасибо');
        await look(owner);
      },
      {link_status: 'active', comments_json: expect.stringContaining('Спасибо') as string},
    ],
  ])(
    'books from a copy, signed in later, undo nothing that was heard: %s',
    async (_, hear, after) => {
      const two = await openTwo();
      const {owner, second, reportId, heads} = two;
      // Must precede hear(): the copy is meant to know less than the server does.
      const restore = takeCopy(owner.db);
      await hear(two);
      await owner.sync();
      const found = await foundCopy(two, restore);
      await found.signIn(OWNER);
      for (const phone of [found, owner, second]) expect((await phone.sync()).kind).toBe('done');
      const all = [...heads(), getReportHead(found.db, reportId)];
      expect(all).toMatchObject([after, after, after]);
    },
  );

  it('a link taken back in books from a copy is closed once they are signed in', async () => {
    const two = await openTwo();
    const {owner, reportId, url, flush, opens} = two;
    const found = await foundCopy(two, takeCopy(owner.db));
    // The withdrawal is noted while signed out, when nothing can be closed on the server. It has
    // to survive the sign-in and the sync, so that the flush after them can carry it out.
    found.deps.at('2026-03-11T09:00:00.000Z');
    requestWithdrawal(found.db, reportId, found.deps);
    await found.signIn(OWNER);
    expect((await found.sync()).kind).toBe('done');
    await flush(found);
    expect(getReportHead(found.db, reportId)).toMatchObject({sent_at: null});
    expect(await opens(url)).toBe(false);
  });

  it('a look at the object undoes no edit of the bill', async () => {
    const {owner, second, reportId, look, heads} = await openTwo();
    const edited = [extraLine('Доставка', 'усл', 1, 200_00)];
    saveSentEdits(second.db, reportId, edited, second.deps);
    // Happens before the edit was synced, so the first phone stores its reading, a minute later,
    // on top of the old bill. The edit still has to win on both.
    await look(owner);
    for (const phone of [second, owner]) expect((await phone.sync()).kind).toBe('done');
    expect(heads()).toMatchObject([{total_billed: 200_00}, {total_billed: 200_00}]);
  });

  it('of two new links the later one alone stays open', async () => {
    const {owner, second, bill, passMinute, flush, heads, opens} = await openTwo();
    passMinute();
    // Both phones replace the same first link without knowing of each other; the minute between
    // them makes the second phone's link the later one.
    const earlier = await sendReportLink(owner.db, owner.client, bill, owner.deps);
    passMinute();
    const later = await sendReportLink(second.db, second.client, bill, second.deps);
    for (const phone of [owner, second, owner]) await phone.sync(true);
    // Both phones flush, whichever of them holds the revocation of the link that lost.
    for (const phone of [owner, second]) await flush(phone);
    expect(heads()).toMatchObject([{link_url: later}, {link_url: later}]);
    expect([await opens(earlier), await opens(later)]).toEqual([false, true]);
  });

  it('a retired link that comes back with a later edit withdraws nothing', async () => {
    const {owner, second, reportId, bill, url, passMinute, flush, heads} = await openTwo();
    passMinute();
    // Going over to PDF queues the link for closing. The second phone, unaware of it, then edits
    // the version that still has the link, and its later edit wins. The queued revocation must
    // lapse, or the flush would close a link in use again.
    sendReport(owner.db, reportId, {...bill, format: 'pdf'}, owner.deps);
    passMinute();
    const edited = [extraLine('Доставка', 'усл', 1, 200_00)];
    saveSentEdits(second.db, reportId, edited, second.deps);
    for (const phone of [owner, second, owner]) await phone.sync(true);
    await flush(owner);
    for (const phone of [owner, second]) expect((await phone.sync()).kind).toBe('done');
    const sent = {format: 'link', link_url: url, total_billed: 200_00};
    expect(heads()).toMatchObject([sent, sent]);
  });

  it('a link that was retired after a copy is closed all the same', async () => {
    const {owner, reportId, bill, url, passMinute, flush, heads, opens} = await openTwo();
    const restore = takeCopy(owner.db);
    passMinute();
    sendReport(owner.db, reportId, {...bill, format: 'pdf'}, owner.deps);
    await owner.sync();
    restore();
    // Runs while the restored books still show the link as the report's own. The sync after it
    // brings back the PDF version, and the link must end up closed although the copy dates from
    // before it was retired.
    keepLinksInUse(owner.db);
    await owner.sync();
    await flush(owner);
    expect(heads()[0]).toMatchObject({format: 'pdf', link_id: null});
    expect(await opens(url)).toBe(false);
  });

  it('a copy undoes no withdrawal by a phone whose clock is behind', async () => {
    const {owner, reportId, flush, heads} = await openTwo();
    const restore = takeCopy(owner.db);
    // Puts the withdrawal at an earlier time than the version in the copy. Going by the clock
    // alone, the restored copy would look newer and send the bill again.
    owner.deps.at('2026-03-09T08:00:00.000Z');
    requestWithdrawal(owner.db, reportId, owner.deps);
    await flush(owner);
    await owner.sync();
    restore();
    expect((await owner.sync()).kind).toBe('done');
    expect(heads()[0]).toMatchObject({sent_at: null});
  });

  it('a withdrawal on one that is signed out waits for what the customer has said', async () => {
    const {standIn, second, reportId, url, flush, heads} = await openTwo();
    await standIn.acceptLink(url, 'Анна');
    await second.client.authLogout();
    requestWithdrawal(second.db, reportId, second.deps);
    // Signed out, the phone can not ask whether the customer has accepted, so the withdrawal is
    // held back. After the sign-in the flush learns of the acceptance, stores it and leaves the
    // bill sent.
    await flush(second);
    expect(heads()[1]).toMatchObject({format: 'link', accepted_at: null});
    await second.signIn(OWNER);
    await flush(second);
    expect(heads()[1]).toMatchObject({format: 'link', accepted_by: 'Анна'});
  });

  it('different answers of the customer are no clash', async () => {
    const {standIn, owner, second, reportId, url, passMinute, look, heads} = await openTwo();
    await standIn.commentOnLink(url, 'Анна', 'Спасибо');
    passMinute();
    // One phone holds an acceptance marked by hand and the other a comment. These are different
    // fields of the same record, and both have to survive the syncs without a clash.
    acceptReport(owner.db, reportId, owner.deps);
    await look(second);
    for (const phone of [owner, second, owner]) expect((await phone.sync()).kind).toBe('done');
    expect(heads()).toMatchObject([{accepted_by: MANUAL_ACCEPT}, {accepted_by: MANUAL_ACCEPT}]);
    await look(owner);
    expect(parseComments(heads()[0]!.comments_json)).toHaveLength(1);
  });

  it.each<[string, (desk: Awaited<ReturnType<typeof openTwo>>) => unknown, object]>([
    [
      'sends a new version',
      async ({owner, bill}) => {
        const lines = [extraLine('Доставка', 'усл', 1, 200_00)];
        await sendReportLink(owner.db, owner.client, {...bill, lines}, owner.deps);
      },
      {total_billed: 200_00, link_status: 'active', comments_json: null},
    ],
    [
      'takes the bill back',
      ({owner, reportId, flush}) => {
        requestWithdrawal(owner.db, reportId, owner.deps);
        return flush(owner);
      },
      {sent_at: null},
    ],
  ])('what one has read of the customer stops nobody when the other %s', async (_, acts, after) => {
    const two = await openTwo();
    const {standIn, owner, second, url, passMinute, look, heads} = two;
    // Two readings with no sync between them, so the second phone changes its record twice before
    // the other phone's version arrives.
    for (const word of ['Добрый день', 'Спасибо']) {
      await standIn.commentOnLink(url, 'Анна', word);
      await look(second);
    }
    passMinute();
    await acts(two);
    for (const phone of [owner, second, owner]) {
      // Nothing may stay pending: a reading that lost to the new version has to be dropped, not
      // kept for another try.
      expect(await phone.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
    }
    expect(heads()).toMatchObject([after, after]);
  });

  it('what one has read of the customer reaches the other', async () => {
    const {standIn, owner, second, url, look, heads} = await openTwo();
    await standIn.acceptLink(url, 'Анна');
    await look(second);
    for (const phone of [second, owner]) await phone.sync();
    expect(heads()[0]).toMatchObject({accepted_by: 'Анна'});
  });

  it('a change of the bill on both is told, whatever was read of the customer', async () => {
    const {standIn, owner, second, reportId, url, passMinute, look} = await openTwo();
    const edit = ({db, deps}: typeof second, price: number) =>
      saveSentEdits(db, reportId, [extraLine('Доставка', 'усл', 1, price)], deps);
    await standIn.commentOnLink(url, 'Анна', 'Спасибо');
    await look(second);
    // The bill itself is edited between two readings of the comments. The second reading must not
    // make the record look as if nothing but customer data had changed.
    edit(second, 300_00);
    await standIn.commentOnLink(url, 'Анна', 'Жду');
    await look(second);
    passMinute();
    edit(owner, 200_00);
    await owner.sync();
    // Meets the first phone's 200_00 with its own unsent 300_00. Two different bills are a true
    // clash, so it is listed for the user on this phone.
    await second.sync();
    expect(settledClashes(second.db)).toMatchObject([{entity: 'reports', id: reportId}]);
  });

  /** Its bill is one for a room in which work was done. */
  function inRoomOf({owner, bill}: Awaited<ReturnType<typeof openTwo>>, zone: string) {
    // Has to run before the draft is created, because the draft is made from the lines returned
    // here. They carry the same room as the note of the work recorded for today.
    const {db, deps, garage} = owner;
    const work = {object_id: garage.id, work_date: localDay(deps.now()), note: zone, writeoffs: []};
    createOutput(db, {...work, items: [{object_work_id: garage.socket, qty: 1}]}, deps);
    return {...bill, lines: bill.lines.map(line => ({...line, zone}))};
  }

  // Changes only the order in which the phones sync. The sending itself keeps its order, so the
  // outcome must not depend on who reaches the server first.
  describe.each(['the one with the link', 'the other'])('when %s sends first', first => {
    /** One has sent the draft as a link, and the other, later, a document of it. */
    async function sendBoth({
      accepts = false,
      room,
      ...version
    }: Partial<SentVersion> & {accepts?: boolean; room?: string}) {
      const two = await openTwo();
      const {standIn, owner, second, passMinute} = two;
      const bill = room ? inRoomOf(two, room) : two.bill;
      // Uses the garage, so that the link opened at the house by openTwo plays no part.
      const id = createReport(owner.db, owner.garage.id, () => bill.lines, owner.deps);
      for (const phone of [owner, second]) await phone.sync();
      const {period_from: from, period_to: to} = getReportHead(owner.db, id)!;
      const draft = {...bill, reportId: id, period: {from, to}};
      passMinute();
      const url = await sendReportLink(owner.db, owner.client, draft, owner.deps);
      if (accepts) {
        await standIn.acceptLink(url, 'Анна');
        passMinute();
        // Asks directly, because look() is bound to the house.
        await refreshLinkStatuses(owner.db, owner.client, owner.garage.id);
      }
      passMinute();
      // The version is spread last, so a row can replace the lines or the format; with none given
      // it is a PDF of the same bill, a minute or more after the link.
      sendReport(second.db, id, {...draft, format: 'pdf', ...version}, second.deps);
      const order = first === 'the other' ? [second, owner, second] : [owner, second, owner];
      for (const phone of order) expect((await phone.sync()).kind).toBe('done');
      for (const phone of [owner, second]) await two.flush(phone);
      const heads = [owner, second].map(({db}) => getReportHead(db, id));
      const lines = [owner, second].map(({db}) => storedLines(db, id));
      return {...two, url, heads, lines};
    }

    it.each([false, true])('a PDF of the same bill closes no link; accepted: %s', async accepts => {
      const {heads, lines, url, opens} = await sendBoth({accepts});
      const link = {format: 'link', link_url: url, accepted_by: accepts ? 'Анна' : null};
      expect(heads).toMatchObject([link, link]);
      // Each phone stored the lines on its own when sending; merged, there must still be one and
      // not two.
      expect(lines.map(({length}) => length)).toEqual([1, 1]);
      expect(await opens(url)).toBe(true);
    });

    it('a PDF of the same bill by rooms closes no link', async () => {
      const {url, opens} = await sendBoth({room: 'Кухня'});
      expect(await opens(url)).toBe(true);
    });

    // Each row changes one thing against the link: the sum, the words or the format. Any of them
    // makes the later document a different statement, so it replaces the link, which then has to
    // be closed.
    it.each<[string, Partial<SentVersion>]>([
      ['a PDF with another sum', {lines: [extraLine('Доставка', 'усл', 1, 200_00)]}],
      ['a PDF with other words', {lines: [extraLine('Вывоз мусора', 'усл', 1, 100_00)]}],
      ['what was accepted on the spot', {format: 'verbal'}],
    ])('%s stands instead of the link', async (_, version) => {
      const {heads, lines, url, opens} = await sendBoth(version);
      const sent = {format: version.format ?? 'pdf', link_id: null};
      expect(heads).toMatchObject([sent, sent]);
      expect(lines[0]).toEqual(lines[1]);
      expect(await opens(url)).toBe(false);
    });

    it.each(['link', 'pdf'] as const)(
      'a later edit of what went out before as a %s closes no link that was opened since',
      async format => {
        const {owner, second, reportId, bill, passMinute, flush, heads, opens} = await openTwo();
        passMinute();
        // In the link case the report keeps the link from openTwo, which the new one below
        // replaces; in the PDF case it first loses its link and is opened anew.
        if (format === 'pdf') sendReport(owner.db, reportId, {...bill, format}, owner.deps);
        for (const phone of [owner, second]) await phone.sync();
        passMinute();
        const url = await sendReportLink(owner.db, owner.client, bill, owner.deps);
        passMinute();
        const edited = [extraLine('Доставка', 'усл', 1, 200_00)];
        // The second phone has not heard of the new link, so it edits the version from before it.
        // Although later by the clock, the edit loses: the total stays 100_00 and edited_at stays
        // null.
        saveSentEdits(second.db, reportId, edited, second.deps);
        const order = first === 'the other' ? [second, owner, second] : [owner, second, owner];
        for (const phone of order) expect((await phone.sync()).kind).toBe('done');
        for (const phone of [owner, second]) await flush(phone);
        const asSent = {link_url: url, edited_at: null, total_billed: 100_00};
        expect(heads()).toMatchObject([asSent, asSent]);
        for (const {db} of [owner, second]) expect(storedLines(db, reportId)).toHaveLength(1);
        // The phone that syncs second is the one that meets the rival version, so it is the one
        // that has to report the lost edit.
        expect(settledClashes(order[1]!.db)).toMatchObject([{entity: 'reports', id: reportId}]);
        expect(await opens(url)).toBe(true);
      },
    );
  });

  it('a bill that both have sent on paper stays accepted', async () => {
    const {owner, second, bill, passMinute} = await openTwo();
    const id = createReport(owner.db, owner.garage.id, () => bill.lines, owner.deps);
    for (const phone of [owner, second]) await phone.sync();
    const {period_from: from, period_to: to} = getReportHead(owner.db, id)!;
    for (const {db, deps} of [owner, second]) {
      passMinute();
      sendReport(db, id, {period: {from, to}, lines: bill.lines, format: 'pdf'}, deps);
      // Only the first phone marks the acceptance, while the second sends the same bill a minute
      // later without one. The later version must not wipe the acceptance out.
      if (db === owner.db) acceptReport(db, id, deps);
    }
    for (const phone of [owner, second, owner]) await phone.sync();
    for (const {db} of [owner, second]) {
      expect(getReportHead(db, id)).toMatchObject({accepted_by: MANUAL_ACCEPT});
      expect(storedLines(db, id)).toHaveLength(1);
    }
  });

  it('the lines that both give an empty draft are not doubled', async () => {
    const {owner, second} = await openTwo();
    const draft = createReport(owner.db, owner.garage.id, () => [], owner.deps);
    for (const phone of [owner, second]) await phone.sync();
    const {period_from: from, period_to: to} = getReportHead(owner.db, draft)!;
    const content = {period: {from, to}, lines: [extraLine('Доставка', 'усл', 1, 100_00)]};
    // Each phone adds the same line to the empty draft by itself, so the sync has to recognise the
    // two as one.
    for (const phone of [owner, second]) saveDraft(phone.db, draft, content, phone.deps);
    for (const phone of [owner, second, owner]) await phone.sync(true);
    for (const phone of [owner, second]) expect(storedLines(phone.db, draft)).toHaveLength(1);
  });
});

test('the message names the object and the days above the link', () => {
  // The address gets a line of its own, after the name of the object and the first and last day of
  // the period.
  expect(shareText(SAMPLE_REPORT, 'https://…/r/1')).toBe(
    'Отчёт о работах: Квартира, 01.03.2025 - 31.03.2025\nhttps://…/r/1',
  );
});
