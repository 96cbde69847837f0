/*
 * Asks before a sent report is withdrawn, records the withdrawal, and then closes retired links in
 * the background. The caller's after runs twice: at once when the withdrawal is recorded, and
 * again when the closing has ended, as the report may have changed by then.
 */
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {Period} from '#/domain';
import {getReportHead} from '#/reports/records/records';
import {closeRetiredLinks} from '#/reports/sending/close-links';
import {isLinkLost} from '#/reports/sending/link-answers';
import type {LinkCloser} from '#/reports/sending/link-closing';
import {pendingLinkRevocations} from '#/reports/sending/link-revocations';
import {requestWithdrawal, staysAccepted} from '#/reports/sending/sent-reports';
import {
  askToWithdraw,
  tellAcceptedMeanwhile,
  tellLinkLost,
  tellLinkStaysOpen,
} from '#/reports/session/questions';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';

interface WithdrawnReport {
  id: string;
  period: Period;
  /** Whether it went out as a link. */
  isLink: boolean;
  /** Whether nothing went out. */
  isVerbal: boolean;
}

/** Makes a sent report a draft again, if the user agrees; he may have left its screen by then. */
export function confirmWithdraw(
  db: Database,
  {id, ...report}: WithdrawnReport,
  after: () => void,
  client: LinkCloser,
): void {
  askToWithdraw(appAlert, report, () => {
    if (!attempt(() => requestWithdrawal(db, id, seedDeps))) return;
    void closeRetiredLinks(db, client, seedDeps).then(hasEnded => {
      // Read anew, because the customer may have accepted while the links were being closed. At
      // most one message is shown: acceptance comes first, then a lost link, then a link that is
      // still open.
      const head = getReportHead(db, id);
      if (head?.accepted_at && staysAccepted(head))
        tellAcceptedMeanwhile(appAlert, head.accepted_by, head.accepted_at);
      else if (head && isLinkLost(head)) tellLinkLost(appAlert);
      else if (hasEnded && pendingLinkRevocations(db, id) > 0) tellLinkStaysOpen(appAlert);
      after();
    });
    after();
  });
}
