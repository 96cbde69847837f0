import {extraLine} from '#/domain';
import {getReportHead} from '#/reports/records/records';
import {refreshLinkStatuses} from '#/reports/sending/link-answers';
import {sendReportLink} from '#/reports/sending/report-links';
import type {GoWithout} from '#/reports/session/questions';
import {openBilledBooks} from '../books/billed-books';
import {SAMPLE_REPORT} from '../books/sample-report';
import {testPhone} from './phone';
import {JPEG} from './pictures';
import {testStandIn} from './stand-in';

const MARCH = {from: '2026-03-01', to: '2026-03-31'};

/** A report on March that can be sent as a link, and what the server and its customer do with it. */
export async function openLinkedReport() {
  const books = openBilledBooks('2026-04-05T09:00:00.000Z');
  const {db, deps} = books;
  // The books' deps also serve as the server's clock, so both sides read the same time.
  const standIn = testStandIn(deps);
  const {client, files} = await testPhone(standIn, {contents: {db, deps}});
  // An upload finds its bytes here by address; a photo under another address makes the client
  // throw until the test adds it.
  files.set('wall.jpg', JPEG);
  const site = books.object();
  const id = books.report(site, [MARCH.from, MARCH.to]);
  const send = (
    {reportId = id, period = MARCH, photos = [] as string[], price = 1_000_00} = {},
    goWithout?: GoWithout,
  ) => {
    const model = {...SAMPLE_REPORT, photos};
    const lines = [extraLine('Доставка', 'усл', 1, price)];
    const photo = (uri: string) => ({uri, name: 'photo.jpg', type: 'image/jpeg'});
    const version = {reportId, period, lines, model, photo, goWithout};
    return sendReportLink(db, client, version, deps);
  };
  return {
    ...books,
    standIn,
    client,
    files,
    site,
    id,
    send,
    // Reads the report made above, even after `send` was given another `reportId`.
    head: () => getReportHead(db, id)!,
    refresh: () => refreshLinkStatuses(db, client, site),
    opens: async (url: string) => (await standIn.fetch(url)).ok,
  };
}
