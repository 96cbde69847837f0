import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {Period} from '#/domain';
import {closeRetiredLinks} from '#/reports/sending/close-links';
import type {LinkRevoker} from '#/reports/sending/link-revocations';
import {pendingLinkRevocations} from '#/reports/sending/link-revocations';
import {withdrawReport} from '#/reports/sending/sent-reports';
import {askToWithdraw, tellLinkStaysOpen} from '#/reports/session/questions';
import {keloClient} from '#/server/clients';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';

interface WithdrawnReport {
  id: string;
  period: Period;
  /** Whether it went out as a link. */
  isLink: boolean;
}

/** Makes a sent report a draft again, if the user agrees; he may have left its screen by then. */
export function confirmWithdraw(
  db: Database,
  {id, ...report}: WithdrawnReport,
  after: () => void,
  client: LinkRevoker = keloClient(),
): void {
  askToWithdraw(appAlert, report, () => {
    if (!attempt(() => withdrawReport(db, id, seedDeps))) return;
    void closeRetiredLinks(db, client).then(hasEnded => {
      if (hasEnded && pendingLinkRevocations(db, id) > 0) tellLinkStaysOpen(appAlert);
    });
    after();
  });
}
