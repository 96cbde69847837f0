import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {ReportLine, ReportModel} from '#/domain';
import {formatPeriod} from '#/domain';
import {storedLines} from '#/ledger/bills/stored-lines';
import type {ReportContent} from '#/reports/records/records';
import {getReportHead, saveReport} from '#/reports/records/records';
import type {GoWithout} from '#/reports/session/questions';
import type {KeloClient} from '#/server/client/kelo-client';
import type {FileRef} from '#/server/client/requests';
import {UnreadableFiles} from '#/server/files/unreadable-files';
import type {ReportLink} from '#/server/formats/reports';
import {hearCustomer} from './link-answers';
import type {LinkCloser} from './link-closing';
import {flushLinkRevocations} from './link-closing';
import {isBeingWithdrawn, queueLinkRevocation, unqueueLinkRevocation} from './link-revocations';
import {withLinkUnderWay} from './links-under-way';
import {sendInTx} from './sent-reports';

/** A PDF takes as many: more would make it too large to send. */
export const MAX_LINK_PHOTOS = 12;

const OVERTAKEN =
  'Пока готовилась ссылка, отчёт изменился, и она отменена. Если она ещё нужна, отправьте её заново.';

interface LinkedVersion extends ReportContent {
  reportId: string;
  /** What the customer's page shows. */
  model: ReportModel;
  photo: (uri: string) => FileRef;
  goWithout?: GoWithout;
}

interface StoredState {
  standing: string;
  lines: string;
}

/** What a link would overwrite: how the report stands, and the lines that the books hold of it. */
function storedState(db: Database, id: string): StoredState {
  const head = getReportHead(db, id);
  const standing = head && [
    ...[head.period_from, head.period_to, head.split_zones],
    ...[head.sent_at, head.accepted_at, head.link_id, isBeingWithdrawn(db, head)],
  ];
  return {
    standing: JSON.stringify(standing),
    lines: billOf(storedLines(db, id)),
  };
}

function billOf(lines: readonly ReportLine[]): string {
  return JSON.stringify(
    lines.map(({kind, zone = '', name, unit, qty_billed, price_billed}) => [
      ...[kind, zone, name, unit, qty_billed, price_billed],
    ]),
  );
}

/**
 * Puts the report on the server and marks it sent; gives the address for the customer. Photos can
 * take a minute, and a report that has changed by then keeps the change and not the link.
 */
export function sendReportLink(
  db: Database,
  client: LinkCloser & Pick<KeloClient, 'createReportLink'>,
  {reportId, model, photo, goWithout, ...content}: LinkedVersion,
  deps: ServiceDeps,
): Promise<string> {
  return withLinkUnderWay(db, reportId, async () => {
    const pressed = storedState(db, reportId);
    const {id, url} = await createLink(client, {model, photo, goWithout});
    // Meanwhile the customer may have accepted the version that this one would replace.
    const [heard] = await Promise.allSettled([hearCustomer(db, client, reportId)]);
    // Until the report holds it, the link is one that must not stay open.
    queueLinkRevocation(db, id, reportId, deps);
    try {
      if (heard.status === 'rejected') throw heard.reason;
      db.transaction(tx => {
        const now = storedState(tx, reportId);
        // Edits that were sent with the link may have been saved on leaving the screen.
        const isAsPressed = now.lines === pressed.lines || now.lines === billOf(content.lines);
        if (now.standing !== pressed.standing || !isAsPressed) throw new DomainError(OVERTAKEN);
        sendInTx(tx, reportId, {...content, format: 'link'}, deps);
        const unanswered = {accepted_by: null, accepted_at: null, comments_json: null};
        const link = {link_id: id, link_url: url, link_status: 'active' as const};
        saveReport(tx, reportId, {...link, ...unanswered}, deps);
        unqueueLinkRevocation(tx, id);
      });
    } finally {
      // What it leaves stays queued, and says nothing about the sending.
      await flushLinkRevocations(db, client, deps).catch(console.warn);
    }
    return url;
  });
}

async function createLink(
  client: Pick<KeloClient, 'createReportLink'>,
  {model, photo, goWithout}: Pick<LinkedVersion, 'model' | 'photo' | 'goWithout'>,
): Promise<ReportLink> {
  try {
    const photos = model.photos.slice(0, MAX_LINK_PHOTOS).map(uri => photo(uri));
    return await client.createReportLink(model, photos);
  } catch (error) {
    if (!goWithout || !(error instanceof UnreadableFiles)) throw error;
    const unread = error.files.map(({uri}) => uri);
    await goWithout(unread);
    const photos = model.photos.filter(uri => !unread.includes(uri));
    return createLink(client, {model: {...model, photos}, photo, goWithout});
  }
}

/** The message that carries a link to the customer. */
export function shareText({object, period}: ReportModel, url: string): string {
  return `Отчёт о работах: ${object.name}, ${formatPeriod(period)}\n${url}`;
}
