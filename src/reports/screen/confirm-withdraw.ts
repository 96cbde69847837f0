import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {Period} from '#/domain';
import {withdrawReport} from '#/reports/sending/sent-reports';
import {askToWithdraw} from '#/reports/session/questions';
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
): void {
  askToWithdraw(appAlert, report, () => {
    if (attempt(() => withdrawReport(db, id, seedDeps))) after();
  });
}
